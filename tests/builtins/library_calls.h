// The start of a test of functions that need no running game.
#pragma once

#include "support/function_cases.h"
#include "support/game_program.h"

// A game with nothing in it but the functions of the engine.
class Library : public testing::Test {
  protected:
    Program program{std::vector<packer::Script>{}};
};
