// The picture that a game may show while it starts: "splash.png" beside its data file, or the program's own.
#pragma once

void Splash_Show(); // for two seconds, if the game has one
