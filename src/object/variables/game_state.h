// What game code keeps in the engine's own variables for the whole game: score, lives and health with their
// captions, and the sprite that is drawn as the mouse cursor. Saved games carry them along.
#pragma once

#include <cstdint>

#include "value/scoped_value.h"

struct GameState {
    int32_t score = 0;
    int32_t lives = -1;
    double health = 100;
    bool showScore = true;
    bool showScoreWritten = false; // the game has set show_score itself
    bool showLives = false;
    bool showHealth = false;
    ScopedValue captionScore, captionLives; // strings, or undefined
    ScopedValue captionHealth{"Health: "};
    int32_t cursorSprite = -1;
    int32_t drawCount = 0; // frames drawn so far, and the frame that the cursor's sprite shows
    int32_t transitionKind = 0;
};
extern GameState Game;
