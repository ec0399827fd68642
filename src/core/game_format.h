// What the game's data file says about the kind of game, for code on every floor.
#pragma once

// Newer games have rooms made of layers, cameras, and a speed of their own for the whole game. Set from the
// data file's header, before anything else of it is read.
extern bool LayersEnabled;
