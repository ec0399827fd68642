// Large JSON texts beside json-c alone, and large grids and priority queues as game code uses them.
#include <benchmark/benchmark.h>
#include <json-c/json.h>

#include <queue>
#include <random>

#include "data/structures/ds_lookup.h"
#include "files/formats/json.h"
#include "support/played_game.h"
#include "value/collector/collector.h"

namespace {

packer::GameBuilder GameWithStep(const std::string& code = "exit.i") {
    packer::GameBuilder game;
    game.objects = {{.name = "obj", .events = {{"Step", code}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    return game;
}

// 10 MB of records, as a large save has them.
std::string LargeJson() {
    std::string text = "{\"records\": [";
    for (int i = 0; text.size() < 10'000'000; ++i)
        text += "{\"name\": \"creature " + std::to_string(i) + "\", \"health\": " + std::to_string(i % 100) +
                ", \"place\": [" + std::to_string(i / 7.0) + ", " + std::to_string(i / 3.0) +
                "], \"awake\": true, \"says\": \"Who goes there?\"},";
    text.back() = ']';
    return text + "}";
}

// json-c's tree is freed within the time of each side; the game's values are freed outside of it.
void JsonParse(benchmark::State& state) {
    PlayedGame game(GameWithStep());
    const std::string text = LargeJson();
    for (auto _ : state) {
        ScopedValue value;
        Json_TextToValue(text.c_str(), value);
        state.PauseTiming();
        value = ScopedValue();
        GC_CollectGenerations(3);
        state.ResumeTiming();
    }
}
BENCHMARK(JsonParse)->Unit(benchmark::kMillisecond);

void JsonDecode(benchmark::State& state) {
    PlayedGame game(GameWithStep());
    const std::string text = LargeJson();
    for (auto _ : state) {
        const int map = Json_Decode(text.c_str());
        state.PauseTiming();
        DsMap_Destroy(map);
        state.ResumeTiming();
    }
}
BENCHMARK(JsonDecode)->Unit(benchmark::kMillisecond);

void PeerJsonParse(benchmark::State& state) {
    const std::string text = LargeJson();
    for (auto _ : state)
        json_object_put(json_tokener_parse(text.c_str()));
}
BENCHMARK(PeerJsonParse)->Unit(benchmark::kMillisecond);

void JsonWrite(benchmark::State& state, bool ofMaps) {
    PlayedGame game(GameWithStep());
    ScopedValue value;
    if (ofMaps) {
        value = ScopedValue::Owning(DS_Marked(RValue::Real(Json_Decode(LargeJson().c_str())), DS_OWNS_MAP));
    } else {
        Json_TextToValue(LargeJson().c_str(), value);
    }
    for (auto _ : state)
        benchmark::DoNotOptimize(Json_FromValue(value));
}
BENCHMARK_CAPTURE(JsonWrite, structs, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JsonWrite, maps, true)->Unit(benchmark::kMillisecond);

void PeerJsonWrite(benchmark::State& state) {
    json_object* tree = json_tokener_parse(LargeJson().c_str());
    for (auto _ : state)
        benchmark::DoNotOptimize(json_object_to_json_string(tree));
    json_object_put(tree);
}
BENCHMARK(PeerJsonWrite)->Unit(benchmark::kMillisecond);

void GridSum(benchmark::State& state) {
    CDS_Grid grid;
    grid.SetSize(1000, 1000);
    for (auto _ : state)
        benchmark::DoNotOptimize(grid.Sum(DsGridArea::Region(0, 0, 999, 999)));
}
BENCHMARK(GridSum)->Unit(benchmark::kMillisecond);

void GridReadByGameCode(benchmark::State& state) {
    auto count = [](const std::string& name, const std::string& body) {
        return "push.i.e 0\npop.v.i self." + name + "\n" + name + ":\n" + body + "push.v self." + name +
               "\npush.i.e 1\nadd.i.v\npop.v.v self." + name + "\npush.v self." + name +
               "\npush.i.e 1000\nset.i.v <\nbt " + name + "\n";
    };
    const char* read =
        "push.v self.row\npush.v self.column\npush.i.e 0\nconv.i.v\ncall.i ds_grid_get 3\npopz.v\n";
    PlayedGame game(GameWithStep(count("row", count("column", read))));
    DsGrid_Create(1000, 1000);
    for (auto _ : state)
        game.Frames(1);
}
BENCHMARK(GridReadByGameCode)->Unit(benchmark::kMillisecond);

void PriorityFillAndEmpty(benchmark::State& state) {
    std::minstd_rand random;
    for (auto _ : state) {
        CDS_Priority queue;
        for (int i = 0; i < state.range(0); ++i)
            queue.Add(RValue::Real(i), RValue::Real(double(random() % 1000)));
        while (!queue.IsEmpty())
            benchmark::DoNotOptimize(queue.DeleteMin());
    }
}
BENCHMARK(PriorityFillAndEmpty)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

void PeerPriorityFillAndEmpty(benchmark::State& state) {
    std::minstd_rand random;
    for (auto _ : state) {
        std::priority_queue<std::pair<double, double>> queue;
        for (int i = 0; i < state.range(0); ++i)
            queue.push({double(random() % 1000), i});
        while (!queue.empty())
            queue.pop();
    }
}
BENCHMARK(PeerPriorityFillAndEmpty)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

} // namespace
