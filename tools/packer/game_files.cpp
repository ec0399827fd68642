#include "packer/game_files.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <unistd.h>

#include "packer/chunks/game_packer.h"
#include "packer/data_writer.h"

namespace packer {

namespace {

struct Output {
    std::filesystem::path path;
    std::vector<uint8_t> bytes;
};

bool IsOneOf(const std::vector<std::string>& files, const std::filesystem::path& path) {
    std::error_code unreadable;
    return std::ranges::any_of(
        files, [&](const std::string& file) { return std::filesystem::equivalent(path, file, unreadable); });
}

bool Holds(const std::filesystem::path& path, const std::vector<uint8_t>& bytes) {
    std::ifstream stream(path, std::ios::binary);
    return std::vector<uint8_t>(std::istreambuf_iterator<char>(stream), {}) == bytes;
}

// A streamed sound may go by the name of another one's file.
void CheckPlace(const Output& output, const std::vector<std::string>& sources) {
    std::error_code unreadable;
    for (const std::string& source : sources)
        if (std::filesystem::equivalent(output.path, source, unreadable) && !Holds(source, output.bytes))
            throw PackError("Packing would replace " + output.path.string() +
                            ", of which the game is made: pack it into another folder");
}

// Written beside its place first: whoever starts the game meanwhile finds the old file or the new one, whole.
void WriteFile(const std::filesystem::path& path, const std::vector<uint8_t>& bytes) {
    const std::filesystem::path unfinished = path.string() + ".part";
    std::ofstream stream(unfinished, std::ios::binary);
    stream.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    stream.close();
    if (!stream || std::rename(unfinished.c_str(), path.c_str()) != 0) {
        const std::string reason = std::strerror(errno);
        std::error_code missing;
        std::filesystem::remove(unfinished, missing); // it may be what fills the disk
        throw PackError("Cannot write " + path.string() + ": " + reason);
    }
}

// Error reports would quote the lines of the game as it was.
void RemoveOldLines(const std::filesystem::path& debugFile) {
    if (unlink(debugFile.c_str()) == 0 || errno == ENOENT) return;
    throw PackError("The game is packed, but its error reports will quote old lines: cannot remove " +
                    debugFile.string() + ": " + std::strerror(errno));
}

} // namespace

void WriteGameFiles(const GameBuilder& game, const std::filesystem::path& dataFile, GameCheck check) {
    GamePacker packer(game);
    std::vector<uint8_t> packed = packer.Pack();
    if (check) check(packed, packer.Code());
    std::vector<Output> outputs;
    for (SideFile& file : game.PackSideFiles())
        outputs.push_back({dataFile.parent_path() / file.name, std::move(file.bytes)});
    const auto debugFile = std::filesystem::path(dataFile).replace_extension(".wzdebug");
    const bool hasLines = game.debugInformation && game.compiledFunctions.empty() && debugFile != dataFile;
    if (hasLines) outputs.push_back({debugFile, packer.PackDebugInformation()});
    outputs.push_back({dataFile, std::move(packed)});
    for (const Output& output : outputs)
        CheckPlace(output, game.sources);
    for (const Output& output : outputs)
        WriteFile(output.path, output.bytes);
    if (std::ranges::find(outputs, debugFile, &Output::path) == outputs.end() &&
        !IsOneOf(game.sources, debugFile))
        RemoveOldLines(debugFile);
}

} // namespace packer
