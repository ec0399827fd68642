// The life of the program: it reads its command line, plays a game from the first room to the end, and, when
// it was asked for another game after this one, starts over in the same process.
#pragma once

// Everything between Host_Start and Host_Stop. Answers what the process ends with: the game's own exit code,
// or 1 when a game could not start.
int Runner_Main();

extern int ExitCode; // a game may choose it when it ends itself
