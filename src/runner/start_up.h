// How a game comes up and goes down: the start and the end of every module, in the orders that they need. The
// program runs these routines one after the other for each game that it plays. Whoever builds a module enters
// its start and its end here; its settings go back by themselves (core/start_value.h).
#pragma once

void Runner_EarlyInit();    // what needs no game yet
bool Runner_Init();         // up to the first room. False, after a message, when there is nothing to play
void Runner_Shutdown();     // everything that belongs to the game, its window included
void Runner_ResetGlobals(); // the next game in this process begins like the first one
