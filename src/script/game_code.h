// What the data file tells the script layer: texts, code entries, the counts that size variable tables, and
// the debug information. The runner's chunk readers fill it; code entries and the interpreter read it.
// Everything in here was checked against the file's bounds when it was filled.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "value/scoped_value.h"

struct CodeEntryRecord {
    const char* name = "";
    uint8_t* code = nullptr; // in the data file, whose references are resolved in place; null for no entry
    uint32_t size = 0;       // of the whole stream, also for entries that share it
    uint16_t localCount = 0;
    uint16_t argumentWord = 0;
    uint32_t startOffset = 0; // of this entry within its stream
};

struct GameCodeTables {
    int bytecodeVersion = 0;
    bool hasBytecode = false;         // a CODE chunk was met and no compiled game is linked
    std::vector<const char*> strings; // texts by the numbers that bytecode uses
    // Their values, once code uses them. One record for all functions, so that keys are mostly known at a
    // glance.
    std::vector<ScopedValue> stringValues;
    std::vector<CodeEntryRecord> entries;
    std::vector<int32_t> globalScripts;  // code entries to run once before the first room
    std::vector<int32_t> gameEndScripts; // code entries to run once before the game ends
    int globalVariableCount = 1;
    int structSlotCount = 2; // of new structs; a struct without slots has no variables at all
    int maxLocalCount = 1;   // the slot count of "Locals" objects

    // From the debug information; empty without it.
    std::vector<const char*> sources;                 // by code index, may hold null
    std::vector<std::span<const int32_t>> lineTables; // by code index, may be empty
};

extern GameCodeTables GameCode;

// The line table of a code entry, empty when the debug information has none.
std::span<const int32_t> Code_GetDebugLineTable(int codeIndex);
