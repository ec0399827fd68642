// A day at the fair, a little game that uses everything at once. The visitor enters by the pad, saves and
// loads at the camp, and stays on the fairground until all its attractions have been seen; then the game
// restarts in the midst of them, or ends after its last day. What it has seen it says on lines that begin
// with "* ".
#pragma once

#include <string>
#include <vector>

#include "packer/game_builder.h"

// In alphabetical order: some come from other threads, whenever they are ready.
inline const std::vector<std::string> SIGHTS = {"bell",   "collision", "effect",    "liquid",  "load",
                                                "music",  "pad",       "particles", "request", "sequence",
                                                "shader", "skeleton",  "socket"};

struct Visit {
    std::string name;
    int days = 1;
    int exitCode = 0;
    int port = 0; // of the kiosk, where global.port starts out; see ServeAtKiosk
};

packer::GameBuilder Fair(const Visit& visit);

// The kiosk answers every order with this, but for one of WAITING_ORDER, which it never answers.
constexpr char KIOSK_ANSWER[] = "candyfloss", WAITING_ORDER[] = "/later";
