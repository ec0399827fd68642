// Functions for grids and vertices have two forms: one that tells game code what it does wrong, and a faster
// one for games that are finished.
#pragma once

void Code_SetReleaseMode(bool validating);
