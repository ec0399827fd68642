// zorvane-packer DESCRIPTION DATAFILE: packs the game that a text file describes.
#include <cstdio>
#include <exception>

#include "packer/checks/code_check.h"
#include "packer/data_writer.h"
#include "packer/description/description.h"
#include "packer/game_files.h"

int main(int argumentCount, char** arguments) {
    if (argumentCount != 3) {
        std::fputs("Usage: zorvane-packer DESCRIPTION DATAFILE\n", stderr);
        return 2;
    }
    try {
        const packer::GameBuilder game = packer::ReadDescription(arguments[1]);
        if (game.rooms.empty()) throw packer::PackError("A game needs a [room] to begin in");
        packer::WriteGameFiles(game, arguments[2], packer::CheckCode);
        return 0;
    } catch (const std::exception& fault) {
        std::fprintf(stderr, "%s\n", fault.what());
        return 1;
    }
}
