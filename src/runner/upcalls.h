// What the runner expects of the program that it is linked into.
#pragma once

struct GameLinkRecord;

// Describes the game that is compiled into the program. Without one the record stays empty, and the data
// file's own bytecode runs. Answers 0.
int Game_FillLinkRecord(GameLinkRecord& record);
