// Holds the place of the debugger link and the debug overlay: no debugger can connect yet and nothing is shown.
#include <string>

#include "core/consoles.h"
#include "script/upcalls.h"

bool Debug_IsConnected() { return false; }
bool Debug_IsEvaluating() { return false; }
void Debug_ShowError(const std::string&) {}
void Debug_WaitForConnection() {}
