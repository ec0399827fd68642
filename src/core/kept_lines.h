// What a thread writes to the consoles while others are at work, kept until it is its turn.
#pragma once

#include <string>
#include <vector>

#include "core/consoles.h"

struct KeptLine {
    TConsole* console;
    std::string text;
};
using KeptLines = std::vector<KeptLine>;

void Console_Keep(KeptLines* lines); // of this thread, from now on; null: they are printed at once again
void Console_Print(const KeptLines& lines);
