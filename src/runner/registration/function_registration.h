// Registers every built-in function: walks the fixed order and puts the folders' routines behind the names.
#pragma once

struct GameTraits {
    bool layers = false; // room layers, cameras, sequences
    bool store = false;  // sold through a store that checks the program
};

// The camera functions get their ids before a game is known, all others once its header has been read.
void Camera_RegisterFunctions();
void InitZVLFunctions(const GameTraits& game);
