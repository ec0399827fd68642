// Message boxes and the desktop's dialogs. Without a display, while dialogs are not allowed, or where the
// desktop has no dialog program, every dialog answers as cancelled at once and its text goes to the log. So
// do those that wait for the player when the program is asked to end. Main thread only. Tests answer dialogs
// themselves (tests/support).
#pragma once

#include <memory>
#include <string>
#include <vector>

bool Host_CanShowDialogs(); // the player will see them

struct HostMessage {
    std::string caption;
    std::string text;
    std::vector<std::string> buttons = {"OK"}; // up to four; the first is the one for the Enter key
    int escape = -1;                           // the button for the Escape key; -1: the last
};
int Host_ShowMessage(const HostMessage& message); // the button's place in the list; -1 when cancelled

enum class HostQuestionKind { message, yesNo, text, password, openFile, saveFile };

struct HostFileFilter {
    std::string description;
    std::string patterns; // "*.txt;*.csv"
};

struct HostQuestion {
    HostQuestionKind kind = HostQuestionKind::text;
    std::string caption;
    std::string text;
    std::string initial; // text, password or file name to start with
    std::string folder;  // where a file dialog starts; empty: the current one
    std::vector<HostFileFilter> filters;
};

struct HostAnswer {
    bool accepted = false;
    std::string text; // what was entered, or the full path of the file
};

HostAnswer Host_Ask(const HostQuestion& question); // returns when the dialog is closed

// A dialog that stays open while the game goes on. Destroying it closes it.
class HostDialog {
  public:
    virtual ~HostDialog() = default;
    virtual bool Finished(HostAnswer& answer) = 0; // fills the answer once the dialog is closed
};
std::unique_ptr<HostDialog> Host_OpenDialog(const HostQuestion& question);

// Somebody who answers in the player's place.
class HostDialogs {
  public:
    virtual ~HostDialogs() = default;
    virtual int ShowMessage(const HostMessage& message) = 0;
    virtual HostAnswer Ask(const HostQuestion& question) = 0;
};
void Host_ReplaceDialogs(HostDialogs* dialogs); // null: the desktop's again
