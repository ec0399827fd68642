// The report of a failure in game code: which event of which object, the message, script and line, the call
// stack. Error_ReportFatal builds it and throws it; Error_Show shows one that nothing caught, in the
// code-error dialog where there is a display, and ends the game when it has to.
#pragma once

#include <string>

class RefString;

[[noreturn]] void Error_ReportFatal(const char* message);
void Error_Show(const char* text, bool abort);
// Lays the text out and shows it. True when the player chose to abort.
bool Error_FormatDialogText(const char* text, bool allowIgnore);

// What the code-error dialog shows. Copy and Clear work on this text.
struct ErrorFormRecord {
    std::string text;
    bool allowIgnore = false;
};
// 1: abort, 0: ignore.
int ErrorDialog_Show(ErrorFormRecord& record);
void ErrorForm_Init();

extern bool ErrorOccurred;            // game code reads and writes it as error_occurred
extern std::string ErrorLast;         // error_last
extern bool ErrorAborting;            // nothing more is shown once the game ends for an error
extern bool ErrorDialogsEnabled;      // "-noerrors" clears it
extern bool GameOptions_AbortOnError; // set by the data file's options
extern bool BreakOnError;             // stop in an attached debugger before the dialog opens
