#include <algorithm>

#include "core/threads.h"
#include "host/desktop/clipboard.h"
#include "host/desktop/dialogs.h"
#include "host/desktop/events.h"
#include "host/os/process.h"
#include "script/reports/error_report.h"
#include "script/upcalls.h"

namespace {

// Messages that led to the error are still on their way; what they change should be seen behind the dialog.
void LetWindowSettle() {
    constexpr int MILLISECONDS = 100;
    for (int round = 0; round < 2; ++round) {
        Thread_Sleep(MILLISECONDS);
        Runner_ProcessMessages();
    }
}

HostMessage Compose(const ErrorFormRecord& record) {
    HostMessage message;
    message.caption = "Code Error";
    message.text = record.text.empty() ? " " : record.text;
    std::erase(message.text, '\r');
    message.buttons = {"Abort", "Copy", "Clear"};
    message.escape = 0;
    if (record.allowIgnore) {
        message.buttons.insert(message.buttons.begin() + 1, "Ignore");
        message.escape = 1;
    }
    return message;
}

} // namespace

bool ErrorDialog_Show(ErrorFormRecord& record) {
    if (BreakOnError) Host_BreakIntoDebugger();
    if (!Host_CanShowDialogs()) return false; // the log has the text
    LetWindowSettle();
    while (true) {
        const HostMessage message = Compose(record);
        const int button = Host_ShowMessage(message);
        const std::string choice = button >= 0 ? message.buttons[button] : "Ignore";
        if (choice == "Copy") {
            if (!record.text.empty()) Host_KeepClipboardText(record.text);
        } else if (choice == "Clear") {
            record.text.clear();
        } else {
            return choice == "Abort";
        }
    }
}
