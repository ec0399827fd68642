// The link to a debugger, as the floors above see it.
#pragma once

void Debug_Tick(); // serves the link once
void Debug_PostEvent(int kind, const char* format, ...) __attribute__((format(printf, 2, 3)));
