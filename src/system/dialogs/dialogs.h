// What a game asks its player. Modal dialogs stop the game until they are answered. Asynchronous ones answer
// an id at once and end as a "Dialog" event; they are shown one at a time, the oldest first. Where nobody can
// see a dialog, it is cancelled.
#pragma once

#include <optional>
#include <string>

// --- modal ---
bool Question_Show(const std::string& text);
std::optional<std::string> InputQuery_Show(const std::string& prompt, const std::string& initial);

struct FileDialog {
    std::string filter; // "Texts|*.txt|Tables|*.csv;*.tsv"
    std::string name, folder, title;
};
// The game may use the chosen file from now on, wherever it lies. Empty when none was chosen.
std::string FileDialog_Open(const FileDialog& dialog);
std::string FileDialog_Save(const FileDialog& dialog);

// As much of a text as an edit box takes, cut behind a whole character.
std::string Dialog_FitEntry(const std::string& text);

// --- asynchronous ---
enum class DialogKind { input, question, message, login };

// For a login the two texts are the user name and the password to start with.
int DialogAsync_Start(DialogKind kind, const std::string& text, const std::string& initial = "");
void DialogAsync_Update(); // once a frame. An open dialog closes when its request is freed
