// Holds the place of the debugger link, the profiler and the debug overlay: no debugger can connect yet and
// nothing is measured or shown.
#include <string>

#include "core/consoles.h"
#include "core/profiler_marks.h"
#include "script/upcalls.h"

bool ProfilerEnabled = false;
void Profiler_Push(int, int) {}
void Profiler_Pop() {}

bool Debug_IsConnected() { return false; }
bool Debug_IsEvaluating() { return false; }
void Debug_ShowError(const std::string&) {}
void Debug_WaitForConnection() {}
