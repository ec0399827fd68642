// What the debugger must know of a game before it can name anything: its code and where that lies in memory,
// its objects, scripts, rooms and timelines, and the names of functions and variables.
#pragma once

class DebugReply;

void Debug_WriteCodeBuffers(DebugReply& reply);
void Debug_WriteDebugInformation(DebugReply& reply); // the file that came with the game
