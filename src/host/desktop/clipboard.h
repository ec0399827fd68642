// The desktop's clipboard, as text. Main thread only; without a display it is always empty.
#pragma once

#include <string>

bool Host_ClipboardHasText();
std::string Host_GetClipboardText();
bool Host_SetClipboardText(const std::string& text);
