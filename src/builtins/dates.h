// Dates of game code: days since 30 December 1899, with the time of day as fraction. Dates before 1970 are
// refused. The game decides whether the calendar shows local time or UTC.
#pragma once

#include <cstdint>
#include <ctime>

extern bool Date_UseLocalTime;

std::tm Date_CurrentTime(); // by the calendar that the game has chosen

double Date_FromSeconds(int64_t secondsSince1970);
bool Date_ToSeconds(double date, int64_t& secondsSince1970); // false for a date that is refused
