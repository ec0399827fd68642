// Sorting arrays and taking long texts apart, as game code asks for it, beside the C++ library at the same
// work.
#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include "support/game_program.h"
#include "value/ref_array.h"

namespace {

constexpr int COUNT = 100'000;

const std::vector<double>& Numbers() {
    static const std::vector<double> numbers = [] {
        std::mt19937 random(1);
        std::vector<double> filled(COUNT);
        for (double& number : filled)
            number = random() / 1000.0;
        return filled;
    }();
    return numbers;
}
const std::vector<std::string>& Texts() {
    static const std::vector<std::string> texts = [] {
        std::vector<std::string> filled;
        for (double number : Numbers())
            filled.push_back("player " + std::to_string(number));
        return filled;
    }();
    return texts;
}
RValue ToValue(double number) { return RValue::Real(number); }
RValue ToValue(const std::string& text) { return RValue::String(text.c_str()); }

Program& Game() {
    static Program game(
        {{"by_difference", "arguments 2\npush.v slot.0\npush.v slot.1\nsub.v.v\nret.v"}, {"by_text", R"(
            arguments 2
                push.v slot.0
                push.v slot.1
                set.v.v <
                bt less
                push.i.e 1
                conv.i.v
                ret.v
            less:
                push.i.e -1
                conv.i.v
                ret.v)"}});
    return game;
}

// Looked up once, as the loading of a game does it.
class BuiltIn {
  public:
    explicit BuiltIn(const char* name) { Code_Function_Find(name, id); }

    template<class... Argument> ScopedValue operator()(const Argument&... arguments) const {
        RValue* pointers[] = {const_cast<Argument*>(&arguments)...};
        ScopedValue result;
        Function_CallBuiltin(nullptr, nullptr, result, sizeof...(arguments), id, pointers);
        return result;
    }

  private:
    int id = -1;
};

// `order`: true, or the number of a script.
template<class Element>
void SortArray(benchmark::State& state, const std::vector<Element>& elements, const RValue& order) {
    const BuiltIn sort("array_sort");
    for (auto _ : state) {
        state.PauseTiming();
        ScopedValue array;
        static_cast<RValue&>(array) = RValue::Array(RefDynamicArrayOfRValue_Create());
        for (const Element& element : elements) {
            const ScopedValue value = ScopedValue::Owning(ToValue(element));
            array.array->Push(value);
        }
        state.ResumeTiming();
        sort(array, order);
        state.PauseTiming();
        array.array->SetLength(0);
        state.ResumeTiming();
    }
}
template<class Element, class Order>
void SortVector(benchmark::State& state, const std::vector<Element>& elements, Order order) {
    for (auto _ : state) {
        state.PauseTiming();
        std::vector<Element> copy = elements;
        state.ResumeTiming();
        std::sort(copy.begin(), copy.end(), order);
        benchmark::DoNotOptimize(copy.data());
    }
}

void SortNumbers(benchmark::State& state) {
    Game();
    SortArray(state, Numbers(), RValue::Bool(true));
}
void SortNumbersVector(benchmark::State& state) { SortVector(state, Numbers(), std::less<>()); }
void SortTexts(benchmark::State& state) {
    Game();
    SortArray(state, Texts(), RValue::Bool(true));
}
void SortTextsVector(benchmark::State& state) { SortVector(state, Texts(), std::less<>()); }
void SortNumbersByScript(benchmark::State& state) {
    Game();
    SortArray(state, Numbers(), RValue::Real(Script_FindByName("by_difference")));
}
void SortTextsByScript(benchmark::State& state) {
    Game();
    SortArray(state, Texts(), RValue::Real(Script_FindByName("by_text")));
}
// The peer of a script: a function that the library cannot look into.
void SortNumbersByFunctionVector(benchmark::State& state) {
    bool (*volatile order)(double, double) = [](double a, double b) { return a < b; };
    SortVector(state, Numbers(), order);
}
BENCHMARK(SortNumbers)->Unit(benchmark::kMillisecond);
BENCHMARK(SortNumbersVector)->Unit(benchmark::kMillisecond);
BENCHMARK(SortTexts)->Unit(benchmark::kMillisecond);
BENCHMARK(SortTextsVector)->Unit(benchmark::kMillisecond);
BENCHMARK(SortNumbersByScript)->Unit(benchmark::kMillisecond);
BENCHMARK(SortTextsByScript)->Unit(benchmark::kMillisecond);
BENCHMARK(SortNumbersByFunctionVector)->Unit(benchmark::kMillisecond);

// --- long texts --------------------------------------------------------------------------------------------

constexpr int WORDS = 10'000;

std::string Line(const char* separator) {
    std::string line;
    for (int i = 0; i < WORDS; ++i)
        line += (i ? separator : "") + std::to_string(i * 7);
    return line;
}

// Game code has no function that splits a text: it looks for the next separator from where it was, and copies
// what lies between.
void SplitText(benchmark::State& state) {
    Game();
    const BuiltIn find("string_pos_ext"), copy("string_copy");
    const ScopedValue text(Line(",").c_str()), separator(",");
    for (auto _ : state) {
        double start = 0;
        for (int words = 1; words < WORDS; ++words) {
            const ScopedValue found = find(separator, text, RValue::Real(start));
            const double length = found.real - start - 1;
            benchmark::DoNotOptimize(copy(text, RValue::Real(start + 1), RValue::Real(length)));
            start = found.real;
        }
    }
}
void SplitTextString(benchmark::State& state) {
    const std::string text = Line(",");
    for (auto _ : state) {
        size_t start = 0;
        for (int words = 1; words < WORDS; ++words) {
            const size_t found = text.find(',', start);
            benchmark::DoNotOptimize(text.substr(start, found - start));
            start = found + 1;
        }
    }
}
BENCHMARK(SplitText)->Unit(benchmark::kMicrosecond);
BENCHMARK(SplitTextString)->Unit(benchmark::kMicrosecond);

void JoinText(benchmark::State& state) {
    Game();
    ScopedValue piece("piece"), separator(", ");
    for (auto _ : state) {
        ScopedValue text("");
        for (int words = 0; words < WORDS; ++words) {
            text += piece;
            text += separator;
        }
        benchmark::DoNotOptimize(RValue_GetText(text));
    }
}
void JoinTextString(benchmark::State& state) {
    for (auto _ : state) {
        std::string text;
        for (int words = 0; words < WORDS; ++words)
            text.append("piece").append(", ");
        benchmark::DoNotOptimize(text.data());
    }
}
BENCHMARK(JoinText)->Unit(benchmark::kMicrosecond);
BENCHMARK(JoinTextString)->Unit(benchmark::kMicrosecond);

void ReplaceEverySeparator(benchmark::State& state) {
    Game();
    const BuiltIn replace("string_replace_all");
    const ScopedValue text(Line(",").c_str()), separator(","), with("; ");
    for (auto _ : state)
        benchmark::DoNotOptimize(replace(text, separator, with));
}
void ReplaceEverySeparatorString(benchmark::State& state) {
    const std::string text = Line(",");
    for (auto _ : state) {
        std::string out;
        size_t start = 0;
        for (size_t found; (found = text.find(',', start)) != text.npos; start = found + 1)
            out.append(text, start, found - start).append("; ");
        benchmark::DoNotOptimize(out.append(text, start));
    }
}
BENCHMARK(ReplaceEverySeparator)->Unit(benchmark::kMicrosecond);
BENCHMARK(ReplaceEverySeparatorString)->Unit(benchmark::kMicrosecond);

} // namespace
