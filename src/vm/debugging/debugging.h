// What a debugger sees of running bytecode and how it steers it: the calls in progress, pausing, stepping by
// lines, and code of its own that runs inside the paused function. Breakpoints themselves stand in the code,
// see upcalls.h.
#pragma once

#include <cstdint>
#include <span>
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
    const char* source = nullptr;
    int depth = 0; // VM_CallDepth at that moment
};
extern VMStepRequest VM_Step;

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
std::vector<VMCallView> VM_Calls(); // innermost first

// Makes `locals` a struct that holds copies of the function's local variables.
void VM_CopyLocals(const VMCallView& call, RValue& locals);

// The texts of the debugger's code that is running.
extern std::span<const char* const> VM_DebugStrings;

// Runs code of the debugger in the place of the innermost function, whose locals it may read and write.
// `strings` is what its ".ds" pushes refer to. `result` stays as it is when the code leaves no value.
void VM_RunDebugCode(VMBuffer& code, std::span<const char* const> strings, WZObjectBase* self,
                     WZObjectBase* other, RValue& result);
