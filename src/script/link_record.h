// The link record: how a game that was compiled ahead of time hands its functions, and the names it refers
// to, to the engine. The game fills the record once at start; loading the data file writes the ids of the
// names back into it. A program without a compiled game leaves the record empty and runs the bytecode of its
// data file.
#pragma once

#include <cstdint>

struct RValue;
class CInstance;

// Event functions take the first form; functions whose names begin with "zvl_Script" or "zvl_GlobalScript"
// the second. `args` points to pointers to the values.
using CompiledEvent = void (*)(CInstance* self, CInstance* other);
using CompiledRoutine = void (*)(CInstance* self, CInstance* other, RValue& result, int argc, RValue** args);

struct LinkedCodeEntry {
    const char* name;
    int32_t id; // 100000 + the entry's index, until loading finds the function's real id
};

struct LinkedEvent {
    const char* name;
    void (*function)(); // CompiledEvent or CompiledRoutine, as the name tells
    LinkedCodeEntry* codeEntry;
};

struct LinkedVariableRef {
    const char* name;
    int32_t id; // -1 until linked
};

struct LinkedFunctionRef {
    const char* name;
    int32_t id; // 0 until linked, -1 when no such function exists
};

// One running function, for call stacks: compiled functions push their own on entry, the interpreter pushes
// one for each built-in function that it calls. A negative line means that none applies.
struct CompiledFrame {
    CompiledFrame* next; // the caller's
    const char* name;
    int32_t line;
};

struct GameLinkRecord {
    const uint8_t* embeddedData = nullptr; // a data file held in memory, or null
    uint32_t embeddedSize = 0;
    int32_t instanceVariableCount = 0; // that many of the references below are the game's own variables
    int32_t globalVariableCount = 0;
    int32_t codeEntryCount = 0;
    LinkedVariableRef** variables = nullptr; // ends with a null pointer
    LinkedFunctionRef** functions = nullptr; // ends with a null pointer
    LinkedEvent* events = nullptr;
    CompiledFrame** frameChain = nullptr; // where the compiled code keeps its innermost frame
};

extern GameLinkRecord LinkRecord;

inline bool Game_IsCompiled() { return LinkRecord.events != nullptr; }
