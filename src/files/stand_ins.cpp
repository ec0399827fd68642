// Holds the place of the save area: nothing can be saved yet.
#include "core/consoles.h"
#include "files/load_save.h"

bool LoadSave_WriteFile(const char* name, const void*, size_t) {
    OutputConsole.Output("Files cannot be saved yet: %s\n", name);
    return false;
}
