// Scripts: the named functions of a game. The data file's SCPT chunk fills the table, preparation binds each
// script to its code and runs the game's global initialisation once before the first room. Wherever a routine
// takes a script, its index and its id (100000 + index) both do.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "script/link_record.h"

struct RValue;
struct VMFunction;
struct VMStep;
class ByteReader;
class CCode;
class WZObjectBase;

// The interpreter's note: what a call of a script found the last time it looked for the code.
struct VMCallTarget {
    uint32_t generation = 0; // of all decoded code; 0 is no generation
    bool isConstructor = false;
    int64_t mostSlots = 0; // that a call takes of the value stack, below the arguments that it brings
    const VMFunction* function = nullptr;
    const VMStep* firstStep = nullptr;
    CCode* entry = nullptr;
};

class CScript {
  public:
    explicit CScript(const char* name);
    virtual ~CScript();

    // Binds the script to its code; false when the game has none at all. An entry that does not exist answers
    // undefined.
    bool Prepare();

    mutable VMCallTarget target;
    std::unique_ptr<CCode> code;           // null until prepared, and always in a compiled game
    const LinkedEvent* compiled = nullptr; // compiled games
    WZObjectBase* statics = nullptr;       // the static variables, shared with the code entry
    uint32_t codeIndex = 0;                // the top bit marks a constructor
    int globalVariable = -1;               // the id of its bare name, once `new` has looked for it
    std::string name;                      // as stored: mostly "zvl_Script_" and the bare name
};

struct ArgumentList {
    int count;
    RValue* values;
};

void Script_Init();
bool Script_Load(ByteReader chunk, const ByteReader& file);
bool Script_Prepare();
void Script_RunGameEndCode(); // what the game wants to run before it ends, once
void Script_Free();

namespace script_detail {
extern std::vector<std::unique_ptr<CScript>> Scripts; // empty places are null
}
inline int Script_Count() { return static_cast<int>(script_detail::Scripts.size()); }
inline CScript* Script_Get(int index) {
    return static_cast<size_t>(index) < script_detail::Scripts.size() ? script_detail::Scripts[index].get()
                                                                      : nullptr;
}
bool Script_Exists(int script);
int Script_FindIndex(const char* storedName);
// An id, or -1. Takes the bare name as well as the stored one.
int Script_FindByName(const char* name);
CScript* Script_FindByCompiledFunction(CompiledRoutine routine);
CScript* Script_FindByCodeIndex(int codeIndex);
// The bare name, "<undefined>" for a missing script.
const char* Script_GetName(int script);
// A stored name without its prefix, if it has one.
const char* Script_BareName(const char* storedName);

// False when there is no such script. The values of the list are released by the run.
bool Script_Perform(int script, WZObjectBase* self, WZObjectBase* other, int argc, RValue& result,
                    ArgumentList& arguments);
