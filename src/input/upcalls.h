// What input expects of the floors above it.
#pragma once

// --- runner

void Runner_ProcessMessages(); // takes in what the window has to tell
