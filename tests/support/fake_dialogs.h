// Answers dialogs in the player's place, for tests. While one lives, no dialog appears: each takes the next
// answer, or is cancelled when there is none left, and leaves a line in `asked`.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "host/desktop/dialogs.h"

class HostFakeDialogs : public HostDialogs {
  public:
    HostFakeDialogs();
    ~HostFakeDialogs() override;
    HostFakeDialogs(const HostFakeDialogs&) = delete;
    HostFakeDialogs& operator=(const HostFakeDialogs&) = delete;

    int ShowMessage(const HostMessage& message) override;
    HostAnswer Ask(const HostQuestion& question) override;

    std::deque<int> buttons;        // for Host_ShowMessage
    std::deque<HostAnswer> answers; // for Host_Ask and Host_OpenDialog
    std::vector<std::string> asked; // "caption: text"
};
