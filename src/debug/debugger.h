// The link to a debugging tool, as the floors above see it. The tool connects over TCP, stops the game, looks
// into it and changes it. It needs no login and runs code, so the link is off unless it is asked for, and
// only this machine can reach it.
#pragma once

#include "core/debug_event_kinds.h"

// Port 0 lets the system choose. With `wait`, no game code runs before a debugger has sent its breakpoints.
void Debug_InitRemoteInterface(int port, bool wait);
void Debug_Shutdown(); // before the game's code goes
int Debug_GetPort();   // -1 while the link is off
bool Debug_IsConnected();

extern bool DebuggerPause; // frames then serve the sound and the debugger alone
void Debug_EnterMainLoop();
void Debug_Tick(); // serves the link once

// For the tool's list of what has happened. Older games, and those whose header says that they are not for
// debugging, have no such list.
void Debug_PostEvent(DebugEventKind kind, const char* format, ...) __attribute__((format(printf, 2, 3)));

// From the debugger's wish for a restart until the old game has ended, nothing stops or ends the game.
bool Debug_IsRestartPending();
void Debug_RestoreBreakpointsIfPending();

// While a modal dialog holds the main thread, another one serves a connected debugger.
void Debug_StartThread();
void Debug_StopThread();
