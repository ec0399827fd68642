// Folders with thousands of files: unpacking them, looking for one, saving another. Python unpacks the same
// archive, its start included, where it is installed.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "files/formats/zip_archives.h"
#include "files/load_save.h"
#include "files/sandbox.h"
#include "support/own_folder.h"
#include "support/played_game.h"
#include "support/zip_archive.h"

namespace fs = std::filesystem;

namespace {

class FilesOfAGame {
  public:
    explicit FilesOfAGame(int count, int folders = 1) {
        std::vector<ZipEntry> entries;
        for (int i = 0; i < count; ++i)
            entries.push_back(
                {"part" + std::to_string(i % folders) + "/File" + std::to_string(i), std::string(300, 'x')});
        std::ofstream(archive, std::ios::binary) << Zip(entries);
    }
    void Unpack() const { Unzip_Extract(archive, LoadSave_ResolveSavePath("out")); }
    void Remove() const { fs::remove_all(LoadSave_ResolveSavePath("out")); }

  private:
    OwnFolder folder;
    PlayedGame game{packer::GameBuilder{.name = "Files", .rooms = {{.name = "room"}}}};

  public:
    const std::string archive = folder.path / "pack.zip";
};

void Unpack(benchmark::State& state) {
    const FilesOfAGame files(int(state.range(0)), int(state.range(1)));
    for (auto _ : state) {
        files.Unpack();
        state.PauseTiming();
        files.Remove();
        state.ResumeTiming();
    }
}
BENCHMARK(Unpack)->Args({2000, 20})->Args({8000, 1})->Args({32000, 1})->Unit(benchmark::kMillisecond);

void PeerUnpack(benchmark::State& state) {
    const FilesOfAGame files(int(state.range(0)), int(state.range(1)));
    const std::string target = LoadSave_ResolveSavePath("out");
    const std::string command = "python3 -m zipfile -e '" + files.archive + "' '" + target + "'";
    for (auto _ : state) {
        if (std::system(command.c_str()) != 0) return state.SkipWithError("there is no Python");
        state.PauseTiming();
        files.Remove();
        state.ResumeTiming();
    }
}
BENCHMARK(PeerUnpack)
    ->Args({2000, 20})
    ->Args({8000, 1})
    ->Args({32000, 1})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void LookForAMissingFile(benchmark::State& state) {
    const FilesOfAGame files(int(state.range(0)));
    files.Unpack();
    for (auto _ : state)
        benchmark::DoNotOptimize(LoadSave_FindFile("out/part0/missing"));
}
BENCHMARK(LookForAMissingFile)->Arg(50)->Arg(32000)->Unit(benchmark::kMicrosecond);

void SaveANewPicture(benchmark::State& state) {
    const FilesOfAGame files(int(state.range(0)));
    files.Unpack();
    int count = 0;
    for (auto _ : state)
        LoadSave_WriteQuickly(("out/part0/new" + std::to_string(++count)).c_str(), "x", 1);
}
BENCHMARK(SaveANewPicture)->Arg(50)->Arg(32000)->Unit(benchmark::kMicrosecond);

} // namespace
