// Where engine code enters the interpreter, and the memory that all interpreted functions share.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <new>

#include "core/consoles.h"
#include "core/profiler_marks.h"
#include "host/desktop/dialogs.h"
#include "host/desktop/events.h"
#include "host/os/crashes.h"
#include "host/os/process.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/reports/error_report.h"
#include "script/reports/out_of_memory.h"
#include "script/upcalls.h"
#include "value/ref_array.h"
#include "vm/builtin_arguments.h"
#include "vm/frame.h"
#include "vm/interpreter.h"
#include "vm/run.h"
#include "vm/upcalls.h"

VMExecFrame* VM_CurrentFrame = nullptr;
VMValueStack VM_Stack;
bool VM_TraceCalls = false;

// --- memory -----------------------------------------------------------------------------------------------

namespace {

// Address space, not memory: the system provides what is really used. Deep recursion of game code ends here.
constexpr size_t STACK_VALUES = size_t{256} << 20 >> 4;
constexpr size_t BUILTIN_VALUES = size_t{64} << 20 >> 4;

// What engine code needs when interpreted code calls it, with some room to report an error.
constexpr size_t NATIVE_RESERVE = 256 * 1024;

RValue* ReserveValues(size_t count) {
    auto* values = static_cast<RValue*>(Host_ReserveMemory(count * sizeof(RValue)));
    if (!values) throw std::bad_alloc();
    return values;
}

void PrepareStack() {
    if (VM_Stack.low) return;
    VM_Stack.low = ReserveValues(STACK_VALUES);
    VM_Stack.high = VM_Stack.low + STACK_VALUES;
}

} // namespace

void VMBuiltinArguments::MakeReady(int places) {
    if (!area.next) {
        area.next = area.ready = ReserveValues(BUILTIN_VALUES);
        area.end = area.next + BUILTIN_VALUES;
    }
    if (area.end - area.next < places) VM_ReportStackOverflow(Function_CurrentName());
    while (area.ready < area.next + places)
        *area.ready++ = RValue::Undefined();
}

void VM_ReportStackOverflow(const char* name) {
    const std::string running = name ? name : "", circle = VM_DescribeCircle();
    static constexpr char NOTICE[] = "Stack Overflow detected!!! exiting...";
    puts(NOTICE);
    fflush(stdout);
    OutputConsole.Output("%s", circle.c_str());
    Host_WriteToDebugger(NOTICE);
    Error_SaveFiles();
    if (Host_DialogsAllowed()) {
        Host_ShowMessage(
            {.caption = "Stack overflow...", .text = running + (circle.empty() ? "" : "\n\n" + circle)});
    } else {
        try {
            Error_Raise("Stack overflow detected - %s", running.c_str());
        } catch (const WZZVLException& error) {
            OutputConsole.Output("%s\n", error.what()); // no handler of the game could go on from here
        }
    }
    Host_ReportAsCrash(); // the call stack shows the circle
    Host_Exit(1);
}

// --- runs -------------------------------------------------------------------------------------------------

void VM_ServeWindow() {
    Runner_ProcessMessages();
    Runner_EndHangingGame();
}

namespace {

void RunSteps(VMExecFrame& frame, const VMStep* step) {
    try {
        VM_RunSteps(frame, step);
    } catch (const std::bad_alloc&) {
        Error_RaiseOutOfMemory();
    }
}

} // namespace

VMRun::VMRun(RValue* result, int argumentCount, RValue* arguments)
    : given(arguments), givenCount(argumentCount), areaBefore(VM_ArgumentArea), countBefore(VM_ArgumentCount),
      ownerBefore(CurrentArrayOwner) {
    frame.caller = VM_CurrentFrame;
    frame.result = result;
    frame.frameChain = frame.caller ? frame.caller->frameChain : &Frame_Chain();
    frame.watchers = {.debugger = Debug_IsConnected(), .profiler = ProfilerEnabled};
}

RValue* VMRun::PlaceArguments(const CCode* entry) {
    PrepareStack();
    RValue* top = VM_Stack.high;
    for (const VMExecFrame* outer = frame.caller; outer && top == VM_Stack.high; outer = outer->caller)
        if (outer->record) top = outer->record->Slots() - outer->record->function->slotCount;
    if (top - VM_Stack.low < givenCount) VM_ReportStackOverflow(entry ? entry->Name() : "");
    RValue* place = top - givenCount;
    for (int i = 0; i < givenCount; ++i)
        VM_CopyValue(place[i], given[i]);
    return place;
}

void VMRun::Run(const VMCallee& callee) {
    RValue* arguments = PlaceArguments(callee.entry);
    VM_CurrentFrame = &frame;
    const VMFunction& function = *callee.function;
    if (givenCount >= function.argumentCount && !function.localsInObject && VM_HasRoom(function, arguments))
        VM_PushRecord(frame, function, callee.entry, callee.self, callee.other, arguments, givenCount);
    else
        VM_EnterFunction(frame, callee, arguments, givenCount);
    const VMStep* step = frame.record->step;
    while (step)
        step = RunUntilHandler(step);
}

// The step where the run goes on after an exception, or null when it is over.
const VMStep* VMRun::RunUntilHandler(const VMStep* step) {
    try {
        RunSteps(frame, step);
    } catch (const WZZVLException& exception) {
        if (!VM_HasExceptionHandler()) throw;
        Exception_RethrowIntoVM(exception.Value());
    } catch (VMCodeEnded) {
        return nullptr;
    } catch (VMUnwinding) { // as if the exception had been thrown in this run
    }
    if (!ExceptionInFlight.unwinding) return nullptr;
    if (ExceptionInFlight.resumeFrame != &frame) throw VMUnwinding{};
    frame.record->step = VM_Resume(frame);
    VM_CountBranch(); // loops may lead through a handler
    return frame.record->step;
}

VMRun::~VMRun() {
    if (!frame.record) return;
    while (!frame.finished)
        VM_LeaveFunction(frame, frame.record->step);

    // What was given belongs to the caller, with everything that the function wrote into it.
    RValue* arguments = frame.record->arguments;
    for (int i = 0; i < givenCount; ++i)
        VM_CopyValue(given[i], arguments[i]);
    for (int i = givenCount; i < frame.record->argumentCount; ++i)
        RValue_Free(arguments[i]);
    VM_CurrentFrame = frame.caller;
    VM_ArgumentArea = areaBefore;
    VM_ArgumentCount = countBefore;
    CurrentArrayOwner = ownerBefore;
    if (!VM_CurrentFrame) VM_DeleteRetiredCode();
}

[[gnu::flatten]] void VM_ExecCall(CCode* code, WZObjectBase* self, WZObjectBase* other, RValue* result,
                                  WZObjectBase* locals, int argc, RValue* args) {
    if (!code->buffer || code->buffer->size == 0) return;
    if (ExceptionInFlight.unwinding) return; // a destructor calls, and could take no second exception
    if (Host_StackBytesLeft() < NATIVE_RESERVE) VM_ReportStackOverflow(code->Name());
    if (VM_TraceCalls) DebugConsole.Output("script = %s\n", code->Name());
    VMRun run(result, argc, args);
    VMFunction* function = VM_FunctionOf(*code, locals, run.Watchers());
    if (!function) return;
    run.Run({.entry = code, .function = function, .self = self, .other = other, .locals = locals});
}
