// In these tests a function takes the place of the game's instances: every asynchronous event is handed to
// it.
#pragma once

#include <functional>

inline std::function<void(int kind)> GameEvent;
