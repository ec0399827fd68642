// Breakpoints stand in the game's code itself, as a break word over an instruction. While the link is served
// the game's own words are back, so a command never sees a patched stream.
#pragma once

class ByteReader;

// The debugger's list of places to set and to clear. What is no instruction of the game is left out.
void Debug_SetBreakpoints(ByteReader& request);
void Breakpoints_Clear(); // while they are not in the code

void Breakpoints_Unpatch();
void Breakpoints_Apply(); // unless a restart is pending
