// The interpreter and Lua 5.4 at the same work, in one process: what decides how much a game can do in a
// frame. The programs are written as each language's compiler gets them from everyday code.
#include "lua_peer.h"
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

} // namespace

int main(int argc, char** argv) {
    std::vector<packer::Script> scripts;
    for (size_t i = 0; i < std::size(WORKS); ++i)
        scripts.push_back({"work" + std::to_string(i), WORKS[i].listing});
    Program program(scripts, {{"native_larger", Larger}, {"native_length", Length}});
    LuaPeer lua;
    lua_register(lua.state, "native_larger", LuaLarger);
    for (size_t i = 0; i < std::size(WORKS); ++i) {
        const Work& work = WORKS[i];
        const auto ours = [&, i] {
            return program.Call("work" + std::to_string(i), {RValue::Real(work.amount)}).real;
        };
        const std::string chunk = "return function() local n = " + std::to_string(std::lround(work.amount)) +
                                  " " + work.lua + " end";
        if (!lua.Compare(work.name, ours, chunk)) return 1;
    }
    lua.Run(argc, argv);
}
