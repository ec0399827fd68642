// The desktop's clipboard, as text. Main thread only; without a display it is always empty.
#pragma once

#include <string>

bool Host_ClipboardHasText();
std::string Host_GetClipboardText();
bool Host_SetClipboardText(const std::string& text);
void Host_KeepClipboardText(const std::string& text); // also when this program ends
