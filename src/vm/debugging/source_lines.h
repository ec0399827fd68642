// From a place in the bytecode to the line of source that it came from, for error reports, call stacks and
// the debugger. Only games that ship debug information have line tables and sources.
#pragma once

#include <cstdint>
#include <string>

class VMBuffer;

// One entry of a line table: code from this byte offset on came from this character of the source.
struct LineTableEntry {
    int32_t codeOffset;
    int32_t sourceOffset;
};

// The last entry at or before the offset; null without a table, or when the table begins further on.
const LineTableEntry* Debug_FindLineEntry(const VMBuffer* lineTable, int codeOffset);

// Counted from 1, or as the source's own "#line NAME NUMBER" marks say, whose name goes to `name` when there
// is one. -1 when entry or source are null. The source text must stay where it is for the rest of the run.
int Debug_GetSourceLine(const LineTableEntry* entry, const char* source, std::string* name = nullptr);

// The line's text, cut at 255 bytes, or "<unknown source line>". Overwritten by the next call.
const char* Debug_GetSourceLineText(const LineTableEntry* entry, const char* source);

// A source is split into lines once. Whoever frees source texts calls this.
void Debug_ForgetSourceLines();
