// Running functions. All interpreted code shares one value stack that grows downwards and never moves. A
// function owns a stretch of it: its arguments, which the caller put there, below them its call record, then
// its locals and intermediate values. Functions call each other without leaving the interpreter's loop;
// whenever engine code calls into game code, a new run of the loop begins, with a VMExecFrame of its own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "script/code.h"
#include "script/link_record.h"
#include "value/scoped_value.h"
#include "vm/decoded_code.h"
#include "vm/steps/quick_values.h"
#include "vm/steps/steps.h"

class VMOuterBuiltin;

// Base of what some functions make with `new` on every call.
template<class Record> class VMRecycled {
#ifdef ZORVANE_BLOCK_POOLS
  public:
    static void* operator new(size_t size) {
        return spare ? std::exchange(spare, *static_cast<void**>(spare)) : ::operator new(size);
    }
    static void operator delete(void* block) { *static_cast<void**>(block) = std::exchange(spare, block); }

  private:
    static inline void* spare = nullptr; // chained through their first bytes
#endif
};

// An open try block.
struct VMTryRecord : VMRecycled<VMTryRecord> {
    VMTryRecord* outer;
    WZObjectBase* self; // with-blocks inside change both
    WZObjectBase* other;
    int stackSlot;         // where a handler finds the exception; everything below is abandoned
    const VMStep* onCatch; // null for none, and once an exception has gone there
    const VMStep* onFinally;
    int finallyEnd; // the position of the call that ends the finally block
};

// An exception that has entered a finally block, and goes on at its end. After a jump out of the block it
// lies here without effect until the statement runs again.
struct VMWaitingException {
    int finallyEnd;
    ScopedValue value;
};

// What only some functions need.
struct VMCallExtras : VMRecycled<VMCallExtras> {
    VMTryRecord* tries = nullptr;
    std::vector<VMWaitingException> waiting;
    WZObjectBase* locals = nullptr; // the struct that holds them, for functions that need one
    bool ownsLocals = false;
    // The self of the call, if it inherits from the function's statics meanwhile, and what it inherited from.
    WZObjectBase* heir = nullptr;
    WZObjectBase* prototype = nullptr;
};

constexpr uint32_t VM_CALL_MARKER = 0xAABBCCDD;

struct alignas(16) VMCallRecord {
    uint32_t marker;
    int32_t argumentCount;
    RValue* arguments;
    VMCallRecord* caller; // null for the first function of a run
    const VMFunction* function;
    const VMStep* step; // that runs, or that called the next function
    WZObjectBase* self;
    WZObjectBase* other;
    CCode* entry;          // null for a debugger's code
    VMCallExtras* extras;  // null for most
    VMOuterBuiltin* outer; // the built-in function between it and its caller; null for most

    RValue* Slots() { return reinterpret_cast<RValue*>(this); }
    // A place as steps name it, in halves of a value: the processor adds those without extra work.
    RValue& Slot(int place) { return *reinterpret_cast<RValue*>(reinterpret_cast<int64_t*>(this) + place); }
    RValue& Local(int index) { return Slots()[-1 - index]; }
    WZObjectBase* LocalsObject() const { return extras ? extras->locals : nullptr; }
    VMCallExtras& Extras() {
        if (!extras) extras = new VMCallExtras;
        return *extras;
    }
};
constexpr int VM_RECORD_SLOTS = sizeof(VMCallRecord) / sizeof(RValue);

// Every function has at least so many slots, which a call empties without asking how many are locals.
constexpr int VM_FIRST_LOCALS = 4;

// One run of the interpreter's loop.
struct VMExecFrame {
    VMExecFrame* caller = nullptr;
    VMCallRecord* record = nullptr; // the innermost function
    RValue* result = nullptr;       // may be null
    CompiledFrame** frameChain = nullptr;
    VMWatchers watchers;
    bool finished = false;      // the first function has returned, and only its arguments are left
    int32_t faultPosition = -1; // of an error that belongs to an earlier instruction than the one that runs
};
extern VMExecFrame* VM_CurrentFrame; // null while no interpreted code runs

// --- the value stack ---
struct VMValueStack {
    RValue* low = nullptr; // no function's slots may reach below
    RValue* high = nullptr;
};
extern VMValueStack VM_Stack;

// --- the loop (interpreter.cpp) ---

// Runs until the run's first function returns, or an exception is on its way to a handler.
void VM_RunSteps(VMExecFrame& frame, const VMStep* step);
const void* VM_LabelOf(VMStepKind kind);
void VM_CountBranch(); // that the loop did not take itself. Every few thousand of them the window is served
void VM_ServeWindow();
extern const VMStep VM_StopStep; // what a handler answers to leave the loop

// --- entering and leaving functions (calls.cpp) ---

// What a call brings besides its arguments, which lie on the value stack already.
struct VMCallee {
    CCode* entry = nullptr;
    VMFunction* function = nullptr;
    WZObjectBase* self = nullptr;
    WZObjectBase* other = nullptr;
    WZObjectBase* locals = nullptr; // for functions that keep them in a struct; null makes one
    bool ownsLocals = false;        // nobody but the function needs that struct
    bool swapsPrototype = false;    // self inherits from the function's statics while it runs
};
// Adds the arguments that the function declares and the caller did not give. The new record is the frame's
// innermost afterwards.
VMCallRecord& VM_EnterFunction(VMExecFrame& frame, const VMCallee& callee, RValue* arguments,
                               int argumentCount);
// What a plain call needs of that: the arguments are complete, and the function has no extras.
inline bool VM_HasRoom(const VMFunction& function, const RValue* arguments) {
    return arguments - VM_RECORD_SLOTS - function.slotCount >= VM_Stack.low;
}
inline void VM_CompleteArguments(const VMFunction& function, RValue*& arguments, int& count) {
    const int missing = function.argumentCount - count;
    if (missing <= 0) [[likely]]
        return;
    arguments -= missing;
    for (int index = 0; index < count; ++index)
        VM_CopyValue(arguments[index], arguments[index + missing]);
    while (count < function.argumentCount)
        arguments[count++] = RValue::Undefined();
}
inline void VM_MakeInnermost(VMExecFrame& frame, VMCallRecord& record) {
    frame.record = &record;
    VM_ArgumentArea = record.arguments;
    VM_ArgumentCount = record.argumentCount;
    CurrentArrayOwner = Array_OwnerMark(record.self);
}
inline VMCallRecord& VM_PushRecord(VMExecFrame& frame, const VMFunction& function, CCode* entry,
                                   WZObjectBase* self, WZObjectBase* other, RValue* arguments,
                                   int argumentCount) {
    auto* record = new (arguments - VM_RECORD_SLOTS) VMCallRecord{.marker = VM_CALL_MARKER,
                                                                  .argumentCount = argumentCount,
                                                                  .arguments = arguments,
                                                                  .caller = frame.record,
                                                                  .function = &function,
                                                                  .step = function.steps.data(),
                                                                  .self = self,
                                                                  .other = other,
                                                                  .entry = entry,
                                                                  .extras = nullptr,
                                                                  .outer = nullptr};
    for (int local = 0; local < VM_FIRST_LOCALS; ++local)
        record->Local(local).kind = VALUE_UNSET;
    for (int local = VM_FIRST_LOCALS; local < function.localCount; ++local)
        record->Local(local).kind = VALUE_UNSET;
    VM_MakeInnermost(frame, *record);
    return *record;
}
// Makes self inherit from the statics of the function that was just entered, until it is left.
void VM_InheritStatics(VMCallRecord& record);
// Lets go of the intermediate values that exist while the step runs, from that slot downwards.
void VM_AbandonValues(VMCallRecord& record, const VMStep* step, int highestSlot);
// Lets go of everything that the innermost function holds. `abandoned` is null when it returned, else the
// step that will never be finished.
void VM_LeaveFunction(VMExecFrame& frame, const VMStep* abandoned);
// When the run's first function has returned and let go of its locals. Its arguments go back to whoever gave
// them.
inline void VM_FinishRun(VMExecFrame& frame, const RValue& result, bool keepsResult) {
    frame.finished = true;
    if (!frame.result || keepsResult) return;
    RValue_Free(*frame.result);
    VM_CopyValue(*frame.result, result);
}
// Which functions call each other without end, as lines of a report; empty when none comes twice.
std::string VM_DescribeCircle();
// Ends the process, with a word to the player or the log.
[[noreturn]] void VM_ReportStackOverflow(const char* name);
// The entry's code in the form that fits the call, translated if need be. Null when there is nothing to run.
VMFunction* VM_TranslateEntry(CCode& entry, const WZObjectBase* locals, VMWatchers watchers);
inline VMFunction* VM_FunctionOf(CCode& entry, const WZObjectBase* locals, VMWatchers watchers) {
    VMFunction* usual = locals || watchers.Any() ? nullptr : entry.buffer->usualForm;
    return usual ? usual : VM_TranslateEntry(entry, locals, watchers);
}

// The value in a slot, taken out of it when the step is its last reader.
inline ScopedValue VM_TakeOperand(VMCallRecord& record, int slot, bool isLastReader) {
    if (!isLastReader) return ScopedValue::CopyOf(record.Slot(slot));
    ScopedValue taken;
    VM_CopyValue(taken, record.Slot(slot));
    record.Slot(slot) = RValue::Undefined();
    return taken;
}
// Puts a value that is counted already into a, be that an intermediate value or a variable.
inline void VM_PutResult(VMCallRecord& record, const VMStep* step, const RValue& value) {
    RValue& place = record.Slot(step->a);
    if (step->flags & VMSTEP_TO_LOCAL) {
        VM_ClaimArray(value);
        VM_Drop(place);
    }
    VM_CopyValue(place, value);
}

// --- errors (exceptions.cpp) ---

// Reports the variables that were read before this step and have no value.
void VM_CheckPendingReads(VMExecFrame& frame, const VMStep* step);
inline void VM_CheckReads(VMExecFrame& frame, const VMStep* step) {
    if (step->flags & VMSTEP_HAS_READS) VM_CheckPendingReads(frame, step);
}
[[noreturn]] void VM_ReportUnset(VMExecFrame& frame, int position);
// The step where the handler goes on that an exception was sent to.
const VMStep* VM_Resume(VMExecFrame& frame);
void VM_FreeTries(VMCallExtras& extras);
