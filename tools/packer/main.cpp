// zorvane-packer DESCRIPTION DATAFILE: packs the game that a text file describes.
#include <cstdio>
#include <exception>
#include <filesystem>
#include <fstream>

#include "packer/data_writer.h"
#include "packer/description/description.h"

namespace {

// Written beside its place first: whoever starts the game meanwhile finds the old file or the new one, whole.
void WriteFile(const std::filesystem::path& path, const std::vector<uint8_t>& bytes) {
    const std::filesystem::path unfinished = path.string() + ".part";
    std::ofstream stream(unfinished, std::ios::binary);
    stream.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    stream.close();
    if (!stream) throw packer::PackError("Cannot write " + unfinished.string());
    std::filesystem::rename(unfinished, path);
}

} // namespace

int main(int argumentCount, char** arguments) {
    if (argumentCount != 3) {
        std::fputs("Usage: zorvane-packer DESCRIPTION DATAFILE\n", stderr);
        return 2;
    }
    try {
        const packer::GameBuilder game = packer::ReadDescription(arguments[1]);
        if (game.rooms.empty()) throw packer::PackError("A game needs a [room] to begin in");
        const std::filesystem::path dataFile = arguments[2];
        for (const packer::SideFile& file : game.PackSideFiles())
            WriteFile(dataFile.parent_path() / file.name, file.bytes);
        const auto debugFile = std::filesystem::path(dataFile).replace_extension(".wzdebug");
        if (game.debugInformation) WriteFile(debugFile, game.PackDebugInformation());
        WriteFile(dataFile, game.Pack());
        return 0;
    } catch (const std::exception& fault) {
        std::fprintf(stderr, "%s\n", fault.what());
        return 1;
    }
}
