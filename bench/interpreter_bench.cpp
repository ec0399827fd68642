// The interpreter and Lua 5.4 at the same work, in one process: what decides how much a game can do in a
// frame. The programs are written as each language's compiler gets them from everyday code.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <lua.hpp>
#include <map>
#include <string>

#include "support/game_program.h"
#include "value/arguments.h"

namespace {

struct Work {
    const char* name;
    double amount;
    const char* listing; // gets the amount as its argument
    const char* lua;     // the body of a function of `n`
};

const Work WORKS[] = {
    {"a loop with local arithmetic", 1e6, R"(
        arguments 1
            push.i.e 0
            pop.v.i local.total
            push.i.e 0
            pop.v.i local.i
        next:
            push.l.v local.i
            push.v slot.0
            set.v.v <
            bf end
            push.l.v local.total
            push.l.v local.i
            push.i.e 3
            mul.i.v
            add.v.v
            push.l.v local.i
            push.d 0.5
            mul.d.v
            sub.v.v
            pop.v.v local.total
            push.l.v local.i
            push.i.e 1
            add.i.v
            pop.v.v local.i
            b next
        end:
            push.l.v local.total
            ret.v)",
     "local total = 0 for i = 0, n - 1 do total = total + i * 3 - i * 0.5 end return total"},

    {"recursive calls (fib 30)", 30, R"(
        arguments 1
            push.v slot.0
            push.i.e 2
            set.i.v <
            bf again
            push.v slot.0
            ret.v
        again:
            push.v slot.0
            push.i.e 1
            sub.i.v
            call.i work1 1
            push.v slot.0
            push.i.e 2
            sub.i.v
            call.i work1 1
            add.v.v
            ret.v)",
     "local function fib(n) if n < 2 then return n end return fib(n - 1) + fib(n - 2) end return fib(n)"},

    {"built-in calls", 1e6, R"(
        arguments 1
            push.i.e 0
            pop.v.i local.total
            push.i.e 0
            pop.v.i local.i
        next:
            push.l.v local.i
            push.v slot.0
            set.v.v <
            bf end
            push.l.v local.total
            push.l.v local.i
            push.i.e 500
            conv.i.v
            call.i native_larger 2
            add.v.v
            pop.v.v local.total
            push.l.v local.i
            push.i.e 1
            add.i.v
            pop.v.v local.i
            b next
        end:
            push.l.v local.total
            ret.v)",
     "local total = 0 for i = 0, n - 1 do total = total + native_larger(500, i) end return total"},

    {"array writes and reads", 1e6, R"(
        arguments 1
            push.i.e 0
            pop.v.i local.total
            push.i.e 0
            pop.v.i local.i
        next:
            push.l.v local.i
            push.v slot.0
            set.v.v <
            bf end
            push.l.v local.i
            push.l.v local.i
            push.i.e 1000
            mod.i.v
            conv.v.i
            pop.v.v local.list[]
            push.l.v local.total
            push.l.v local.list
            push.l.v local.i
            push.i.e 1000
            mod.i.v
            conv.v.i
            pushaf
            add.v.v
            pop.v.v local.total
            push.l.v local.i
            push.i.e 1
            add.i.v
            pop.v.v local.i
            b next
        end:
            push.l.v local.total
            ret.v)",
     "local total, list = 0, {} for i = 0, n - 1 do list[i % 1000] = i total = total + list[i % 1000] end "
     "return total"},

    {"struct member access", 1e6, R"(
        arguments 1
            call.i @@NewObject@@ 0
            pop.v.v local.p
            push.i.e 0
            conv.i.v
            push.l.v local.p
            pop.v.v value.speed
            push.i.e 0
            conv.i.v
            push.l.v local.p
            pop.v.v value.distance
            push.i.e 0
            pop.v.i local.i
        next:
            push.l.v local.i
            push.v slot.0
            set.v.v <
            bf end
            push.l.v local.p
            push.v value.speed
            push.i.e 1
            add.i.v
            push.l.v local.p
            pop.v.v value.speed
            push.l.v local.p
            push.v value.distance
            push.l.v local.p
            push.v value.speed
            add.v.v
            push.l.v local.p
            pop.v.v value.distance
            push.l.v local.i
            push.i.e 1
            add.i.v
            pop.v.v local.i
            b next
        end:
            push.l.v local.p
            push.v value.distance
            ret.v)",
     "local p = {speed = 0, distance = 0} "
     "for i = 0, n - 1 do p.speed = p.speed + 1 p.distance = p.distance + p.speed end return p.distance"},

    {"text building", 1e5, R"(
        arguments 1
            push.s ""
            pop.v.s local.text
            push.i.e 0
            pop.v.i local.i
        next:
            push.l.v local.i
            push.v slot.0
            set.v.v <
            bf end
            push.l.v local.i
            push.i.e 200
            mod.i.v
            push.i.e 0
            set.i.v ==
            bf longer
            push.s ""
            pop.v.s local.text
        longer:
            push.l.v local.text
            push.s "piece, "
            add.s.v
            pop.v.v local.text
            push.l.v local.i
            push.i.e 1
            add.i.v
            pop.v.v local.i
            b next
        end:
            push.l.v local.text
            call.i native_length 1
            ret.v)",
     "local text = '' for i = 0, n - 1 do if i % 200 == 0 then text = '' end text = text .. 'piece, ' end "
     "return #text"},
};

// --- the functions behind both languages ---

void Larger(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(std::max(Arg_GetReal(args, 0), Arg_GetReal(args, 1)));
}
void Length(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(static_cast<double>(strlen(Arg_GetString(args, 0))));
}
int LuaLarger(lua_State* lua) {
    lua_pushnumber(lua, std::max(luaL_checknumber(lua, 1), luaL_checknumber(lua, 2)));
    return 1;
}

// --- both languages ---

Program& Scripts() {
    std::vector<packer::Script> scripts;
    for (size_t i = 0; i < std::size(WORKS); ++i)
        scripts.push_back({"work" + std::to_string(i), WORKS[i].listing});
    static Program program(scripts, {{"native_larger", Larger}, {"native_length", Length}});
    return program;
}

double RunScript(size_t work) {
    static Program& program = Scripts();
    return program.Call("work" + std::to_string(work), {RValue::Real(WORKS[work].amount)}).real;
}

double RunLua(size_t work) {
    static lua_State* lua = [] {
        lua_State* state = luaL_newstate();
        luaL_openlibs(state);
        lua_register(state, "native_larger", LuaLarger);
        for (size_t i = 0; i < std::size(WORKS); ++i) {
            const std::string body = "function work" + std::to_string(i) + "(n) " + WORKS[i].lua + " end";
            if (luaL_dostring(state, body.c_str())) std::fprintf(stderr, "%s\n", lua_tostring(state, -1));
        }
        return state;
    }();
    lua_getglobal(lua, ("work" + std::to_string(work)).c_str());
    lua_pushinteger(lua, static_cast<lua_Integer>(WORKS[work].amount));
    lua_call(lua, 1, 1);
    const double answer = lua_tonumber(lua, -1);
    lua_pop(lua, 1);
    return answer;
}

// Prints the usual table and remembers the best time of each program for the ratios.
class RatioReporter : public benchmark::ConsoleReporter {
  public:
    void ReportRuns(const std::vector<Run>& runs) override {
        ConsoleReporter::ReportRuns(runs);
        for (const Run& run : runs)
            if (run.run_type == Run::RT_Iteration) Keep(run.benchmark_name(), run.GetAdjustedRealTime());
    }
    void Finalize() override {
        std::printf("\n%-32s %9s %9s %6s\n", "best times in ms", "here", "Lua", "ratio");
        for (const Work& work : WORKS) {
            const double ours = best[work.name], theirs = best[std::string(work.name) + " - Lua"];
            if (ours > 0 && theirs > 0)
                std::printf("%-32s %9.2f %9.2f %6.2f\n", work.name, ours, theirs, ours / theirs);
        }
    }

  private:
    void Keep(std::string name, double time) {
        name = name.substr(0, name.find("/"));
        const auto [entry, isNew] = best.try_emplace(name, time);
        if (!isNew) entry->second = std::min(entry->second, time);
    }

    std::map<std::string, double> best;
};

} // namespace

int main(int argc, char** argv) {
    for (size_t i = 0; i < std::size(WORKS); ++i) {
        if (RunScript(i) != RunLua(i)) {
            std::fprintf(stderr, "%s: %g here, %g in Lua\n", WORKS[i].name, RunScript(i), RunLua(i));
            return 1;
        }
        const auto add = [](const std::string& name, double (*run)(size_t), size_t work) {
            benchmark::RegisterBenchmark(name.c_str(),
                                         [run, work](benchmark::State& state) {
                                             for (auto _ : state)
                                                 benchmark::DoNotOptimize(run(work));
                                         })
                ->Unit(benchmark::kMillisecond)
                ->MinTime(0.02)
                ->Repetitions(20)
                ->ReportAggregatesOnly(false);
        };
        add(WORKS[i].name, RunScript, i);
        add(std::string(WORKS[i].name) + " - Lua", RunLua, i);
    }
    benchmark::Initialize(&argc, argv);
    RatioReporter reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
}
