// Holds the place of the save area and the file sandbox: nothing can be saved or read yet.
#include "core/consoles.h"
#include "files/load_save.h"

bool LoadSave_WriteFile(const char* name, const void*, size_t) {
    OutputConsole.Output("Files cannot be saved yet: %s\n", name);
    return false;
}

std::optional<std::vector<uint8_t>> LoadSave_ReadSaveFile(const char*) { return {}; } // nothing was saved
std::optional<std::vector<uint8_t>> LoadSave_ReadFile(const char* name) {
    OutputConsole.Output("Files of the game's folder cannot be read yet: %s\n", name);
    return {};
}
