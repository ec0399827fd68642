// What a debugger sees of running bytecode and how it steers it: the calls in progress, pausing, stepping by
// lines, and code of its own that runs inside the paused function. Breakpoints themselves stand in the code,
// see upcalls.h.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "value/rvalue.h"

class CCode;
class VMBuffer;
class WZObjectBase;
struct VMCallRecord;

// Stops before the next instruction, also in a script that never comes to an end.
extern bool VM_PauseRequested;

enum VMStepping { VMSTEPPING_NONE = -1, VMSTEPPING_INTO = 0, VMSTEPPING_OVER = 1, VMSTEPPING_OUT = 2 };
struct VMStepRequest {
    int kind = VMSTEPPING_NONE;
    int line = -1; // where the step began
    int code = -1; // the entry's index
    int depth = 0; // VM_CallDepth at that moment
};
extern VMStepRequest VM_Step;
void VM_BeginStep(int kind); // from where the innermost function stands

// How many functions are running, over all nested runs of the interpreter.
int VM_CallDepth();

// One running function.
struct VMCallView {
    CCode* entry = nullptr;        // null for a debugger's own code
    const uint8_t* code = nullptr; // the instruction stream
    int position = 0;              // of the instruction that runs, in bytes
    WZObjectBase* self = nullptr;
    WZObjectBase* other = nullptr;
    const RValue* arguments = nullptr;
    int argumentCount = 0;
    bool beginsRun = false; // the engine called it, not another interpreted function
    const VMCallRecord* record = nullptr;
};
// Innermost first, as many as there is room for. Answers their number. Takes no memory.
size_t VM_Calls(std::span<VMCallView> room);

// The function's local variables that have a value, with their ids.
std::vector<std::pair<int, const RValue*>> VM_Locals(const VMCallView& call);

// The texts of the debugger's code that is running.
extern std::span<const char* const> VM_DebugStrings;

// Runs code of the debugger in the place of the innermost function, whose locals it may read and write.
// `strings` is what its ".ds" pushes refer to. `result` stays as it is when the code leaves no value.
// Nothing stops in it, and no handler of the game gets its exceptions. False when it had to be cut short: it
// did not come to an end, or made a call on another thread than the main thread.
bool VM_RunDebugCode(VMBuffer& code, std::span<const char* const> strings, WZObjectBase* self,
                     WZObjectBase* other, RValue& result);
