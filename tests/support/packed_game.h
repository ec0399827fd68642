// A little game, packed, as the readers of its chunks get to see it.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <vector>

#include "core/byte_reader.h"
#include "packer/game_builder.h"

struct PackedGame {
    std::vector<uint8_t> bytes; // must live as long as what was read from it

    explicit PackedGame(const packer::GameBuilder& game) : PackedGame(game.Pack()) {}
    explicit PackedGame(std::vector<uint8_t> file) : bytes(std::move(file)) {}

    ByteReader File() const { return {bytes, "game"}; }

    // The contents of a chunk. Offsets in it count from the file's beginning.
    ByteReader Chunk(const std::string& id) const {
        ByteReader file = File();
        for (file.Seek(8); !file.AtEnd();) {
            const std::string found(file.ReadText(4));
            const uint32_t length = file.ReadUInt32();
            if (found == id) return file.Range(file.Position(), length, id);
            file.Skip(length);
        }
        throw std::runtime_error("The game has no chunk " + id);
    }
};
