// Runs work beside the same work in Lua 5.4, and tells in the end how the best times compare. They are the
// processor's time for the whole process, so that the collector thread counts and a busy machine does not.
#pragma once

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdio>
#include <functional>
#include <lua.hpp>
#include <map>
#include <ostream>
#include <string>
#include <vector>

class LuaPeer : private benchmark::ConsoleReporter {
  public:
    LuaPeer() : ConsoleReporter(OO_None), state(luaL_newstate()) { luaL_openlibs(state); }
    ~LuaPeer() override { lua_close(state); }

    // The chunk answers the function that does the work. False when the two do not come to the same number.
    bool Compare(const std::string& name, const std::function<double()>& ours, const std::string& chunk) {
        if (luaL_dostring(state, chunk.c_str())) std::fprintf(stderr, "%s\n", lua_tostring(state, -1));
        const auto theirs = [this, function = luaL_ref(state, LUA_REGISTRYINDEX)] {
            lua_rawgeti(state, LUA_REGISTRYINDEX, function);
            lua_call(state, 0, 1);
            const double answer = lua_tonumber(state, -1);
            lua_pop(state, 1);
            return answer;
        };
        const double ourAnswer = ours(), theirAnswer = theirs();
        if (ourAnswer != theirAnswer)
            std::fprintf(stderr, "%s: %g here, %g in Lua\n", name.c_str(), ourAnswer, theirAnswer);
        Register(name, ours);
        Register(name + " - Lua", theirs);
        names.push_back(name);
        return ourAnswer == theirAnswer;
    }

    void Run(int argc, char** argv) {
        benchmark::Initialize(&argc, argv);
        benchmark::RunSpecifiedBenchmarks(this);
    }

    lua_State* const state;

  private:
    static void Register(const std::string& name, std::function<double()> work) {
        const auto measure = [work](benchmark::State& runs) {
            for (auto _ : runs)
                benchmark::DoNotOptimize(work());
        };
        benchmark::RegisterBenchmark(name.c_str(), measure)
            ->Unit(benchmark::kMillisecond)
            ->MeasureProcessCPUTime()
            ->MinTime(0.02)
            ->Repetitions(10);
    }

    void ReportRuns(const std::vector<benchmark::BenchmarkReporter::Run>& runs) override {
        ConsoleReporter::ReportRuns(runs);
        for (const auto& run : runs) {
            if (run.run_type != run.RT_Iteration) continue;
            double& time = best.try_emplace(run.run_name.function_name, HUGE_VAL).first->second;
            time = std::min(time, run.GetAdjustedCPUTime());
        }
    }
    void Finalize() override {
        PrintRow("\n%-34s %9s %9s %6s\n", "best times in ms", "here", "Lua", "ratio");
        double logarithms = 0, compared = 0;
        for (const std::string& name : names) {
            const double ours = best[name], theirs = best[name + " - Lua"];
            if (ours <= 0 || theirs <= 0) continue;
            PrintRow("%-34s %9.2f %9.2f %6.2f\n", name.c_str(), ours, theirs, ours / theirs);
            logarithms += std::log(ours / theirs);
            ++compared;
        }
        if (compared > 0) PrintRow("%-54s %6.2f\n", "geometric mean", std::exp(logarithms / compared));
    }
    void PrintRow(const char* format, auto... cells) {
        char row[200];
        std::snprintf(row, sizeof row, format, cells...);
        GetOutputStream() << row;
    }

    std::vector<std::string> names;
    std::map<std::string, double> best;
};
