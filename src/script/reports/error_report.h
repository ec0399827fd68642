// The report of a failure in game code: which event of which object, the message, script and line, the call
// stack. Error_ReportFatal builds it and throws it; Error_Show shows one that nothing caught, in the
// code-error dialog where there is a display, and ends the game when it has to.
#pragma once

#include <string>

[[noreturn]] void Error_ReportFatal(const char* message);
void Error_Show(const char* text, bool abort);
// For whoever ends the process before the game has come to its end: what the game has saved is on the disk
// then, and what it has left open is lost. Only the first call does anything, and none fails.
void Error_SaveFiles();

// What the code-error dialog shows. Copy and Clear work on this text.
struct ErrorFormRecord {
    std::string text;
    bool allowIgnore = false;
};

std::string Error_LayOutText(const char* text);
// Shows the text in the dialog, or in the debugger when one is connected. True when the player chose to
// abort.
bool Error_FormatDialogText(const char* text, bool allowIgnore);
bool ErrorDialog_Show(ErrorFormRecord& record);

extern bool ErrorOccurred;            // game code reads and writes it as error_occurred
extern std::string ErrorLast;         // error_last
extern bool ErrorAborting;            // the game is ending for an error: nothing more is shown
extern bool ErrorDialogsEnabled;      // "-noerrors" clears it
extern bool GameOptions_AbortOnError; // the game's options: no error can be ignored
extern bool BreakOnError;             // stop in an attached debugger before the dialog opens
