// Tests that play every game twice: with layers, and as games of the older kind without.
#pragma once

#include <gtest/gtest.h>

#include "packer/game_builder.h"

class GamesOfBothKinds : public testing::TestWithParam<bool> {
  protected:
    bool Layers() const { return GetParam(); }
    packer::Room RoomWith(const char* name, std::vector<packer::Instance> instances) const {
        packer::Room room{.name = name, .width = 100, .height = 100};
        if (Layers())
            room.layers = {{.name = "Instances", .instances = std::move(instances)}};
        else
            room.instances = std::move(instances);
        return room;
    }
};
constexpr auto KindName = [](const testing::TestParamInfo<bool>& info) {
    return info.param ? "WithLayers" : "WithoutLayers";
};
