// What motion expects of the floors above it.
#pragma once

// --- room

bool Room_GetCurrentSize(int& width, int& height); // false without a room
