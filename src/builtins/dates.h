// The calendar that game code sees. Its functions are in dates_builtins.cpp.
#pragma once

#include <ctime>

extern bool Date_UseLocalTime; // the game's choice; without it the calendar shows UTC

std::tm Date_CurrentTime();
