// What has to go on in a process of its own: this program, started once more with another task. Used only in
// this folder.
#pragma once

#include <optional>
#include <string>

#include "host/desktop/dialogs.h"

// The engine waits, but its window stays alive. Answers as Host_ShowMessage does, and nothing when the box
// could not be shown: its letters come from the X server, which may have none. The message names its button
// for the Escape key.
std::optional<int> Helper_ShowMessage(const HostMessage& message);

void Helper_KeepClipboardText(const std::string& text); // until something else is copied
