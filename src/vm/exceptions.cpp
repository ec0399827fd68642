// Errors of instructions, and the way of an exception to its handler. Every function keeps the try blocks
// that are open in it; the nearest one takes the exception. All runs of the interpreter between the throw and
// that handler end first, and VMUnwinding stops the engine code that stands between them.
#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "core/scoped_change.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/reports/error_report.h"
#include "script/upcalls.h"
#include "script/variables.h"
#include "value/ref_array.h"
#include "vm/debugging/debugging.h"
#include "vm/debugging/source_lines.h"
#include "vm/frame.h"
#include "vm/operators/operators.h"
#include "vm/run.h"

// --- reports ----------------------------------------------------------------------------------------------

void VM_Error(const char* format, ...) {
    if (ErrorsSuppressed) {
        ErrorPending = true;
        throw VMCodeEnded{};
    }
    char text[1024];
    va_list values;
    va_start(values, format);
    vsnprintf(text, sizeof(text), format, values);
    va_end(values);
    Error_ReportFatal(text);
}

void VM_ReportUnset(VMExecFrame& frame, int position) {
    const VMCallRecord& record = *frame.record;
    const VMInstruction instruction = record.function->code->At(position);
    const uint32_t operand =
        instruction.OperandSize() > 0 ? record.function->code->Operand(position) : VMREF_ID;
    const int id = static_cast<int>(operand & VMREF_ID);
    const char* name = Code_Variable_GetName(id);

    const ScopedChange place(frame.faultPosition, position);
    if (instruction.Opcode() == VMOP_PUSH_LOCAL)
        VM_Error("local variable %s(%d) not set before reading it.", name, id);
    if (instruction.Opcode() == VMOP_PUSH_GLOBAL)
        VM_Error("global variable name '%s' index (%d) not set before reading it.", name, id);
    VM_Error("Variable %s.%s(%d, %d) not set before reading it.",
             Variable_ObjectKindName(record.self, record.other, instruction.Short()), name, id, WHOLE_VALUE);
}

void VM_CheckPendingReads(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const auto& reads = record.function->pendingReads;
    const int index = static_cast<int>(step - record.function->steps.data());
    auto read = std::lower_bound(reads.begin(), reads.end(), index,
                                 [](const VMPendingRead& entry, int wanted) { return entry.step < wanted; });
    for (; read != reads.end() && read->step == index; ++read)
        if (record.Slot(read->slot).kind == VALUE_UNSET) VM_ReportUnset(frame, read->position);
}

namespace {

void AppendCaller(std::string& text, const VMCallView& call) {
    if (!call.entry) return; // a debugger's
    const int line = Debug_GetSourceLine(Debug_FindLineEntry(call.entry->lineTable.get(), call.position),
                                         call.entry->source);
    text.append(" called from ").append(call.entry->Name());
    if (line >= 0) text.append(" (line ").append(std::to_string(line)).append(")");
    text += '\n';
}

// Some games catch hundreds of errors in a frame, so this is one text and not many.
std::string DescribeCallers() {
    VMCallView calls[20]; // whoever has more of them, is lost in a recursion
    const size_t count = VM_Calls(calls);
    std::string callers;
    callers.reserve(count * 64);
    for (const VMCallView& call : std::span(calls, count).subspan(std::min<size_t>(count, 1)))
        AppendCaller(callers, call);
    return callers;
}

} // namespace

std::string VM_DescribeCircle() {
    constexpr size_t LONGEST = 100, MOST_TO_NAME = 10;
    VMCallView calls[LONGEST];
    const size_t count = VM_Calls(calls);
    // The innermost functions may have no part in it.
    for (size_t first = 0; first < count; ++first) {
        size_t last = first + 1;
        while (last < count && calls[last].entry != calls[first].entry)
            ++last;
        if (last == count || !calls[first].entry) continue;
        // Its own line is where it was when there was no room left, not where it goes on in the circle.
        std::string circle = "Functions call each other without end:\n ";
        circle.append(calls[first].entry->Name()).append("\n");
        for (size_t i = first + 1; i <= std::min(last, first + MOST_TO_NAME); ++i)
            AppendCaller(circle, calls[i]);
        return circle;
    }
    return "";
}

bool VM_DescribeRunningCode(RunningCode& out) {
    if (!VM_CurrentFrame) return false;
    const VMCallRecord& record = *VM_CurrentFrame->record;
    const int fault = VM_CurrentFrame->faultPosition;
    out.code = record.entry;
    out.self = record.self;
    if (!record.entry) return true;
    out.name = record.entry->Name();
    const int position = fault >= 0 ? fault : record.function->OriginOf(record.step).position;
    const LineTableEntry* entry = Debug_FindLineEntry(record.entry->lineTable.get(), position);
    out.line = Debug_GetSourceLine(entry, record.entry->source, &out.script);
    out.lineText = Debug_GetSourceLineText(entry, record.entry->source);
    out.callers = DescribeCallers();
    return true;
}

CCode* VM_RunningEntry() { return VM_CurrentFrame ? VM_CurrentFrame->record->entry : nullptr; }

// --- finding a handler ------------------------------------------------------------------------------------

namespace {

// Where the exception in flight will go.
struct Destination {
    VMExecFrame* frame = nullptr;
    VMCallRecord* record = nullptr;
    VMTryRecord* block = nullptr;
} Chosen;

void CheckMarker(const VMCallRecord& record) {
    if (record.marker != VM_CALL_MARKER) __builtin_trap(); // the value stack is overwritten
}

Destination FindHandler() {
    for (VMExecFrame* frame = VM_CurrentFrame; frame; frame = frame->caller) {
        if (frame->finished) continue;
        for (VMCallRecord* record = frame->record; record; record = record->caller) {
            CheckMarker(*record);
            VMTryRecord* block = record->extras ? record->extras->tries : nullptr;
            for (; block; block = block->outer)
                if (block->onCatch || block->onFinally) return {frame, record, block};
            if (!record->entry)
                return {}; // a debugger's code: the game that stands behind it has no part in it
        }
    }
    return {};
}

} // namespace

bool VM_HasExceptionHandler() { return FindHandler().frame != nullptr; }

bool VM_UnwindToHandler() {
    const Destination destination = FindHandler();
    if (!destination.frame) return false;
    Chosen = destination;
    ExceptionInFlight.resumeFrame = destination.frame;
    ExceptionInFlight.unwinding = true;
    return true;
}

void VM_LeaveEngineCode() { throw VMUnwinding{}; }

// --- going on there ---------------------------------------------------------------------------------------

namespace {

void DropTry(VMCallExtras& extras) {
    const VMTryRecord* block = extras.tries;
    extras.tries = block->outer;
    delete block;
}

} // namespace

const VMStep* VM_Resume(VMExecFrame& frame) {
    while (frame.record != Chosen.record)
        VM_LeaveFunction(frame, frame.record->step);
    VMCallRecord& record = *frame.record;
    VMTryRecord& block = *Chosen.block;
    const bool inFinally = !block.onCatch;
    VMCallExtras& extras = *record.extras;
    VM_AbandonValues(record, record.step, block.stackSlot);
    while (extras.tries != &block)
        DropTry(extras);
    record.self = block.self;
    record.other = block.other;
    RValue_CopyConstruct(record.Slot(block.stackSlot), ExceptionInFlight.value);
    ExceptionInFlight.unwinding = false;
    VM_ArgumentArea = record.arguments;
    VM_ArgumentCount = record.argumentCount;

    if (inFinally) extras.waiting.push_back({block.finallyEnd, ScopedValue::CopyOf(ExceptionInFlight.value)});

    // A second exception must not come to the same handler again.
    const VMStep* handler = inFinally ? block.onFinally : block.onCatch;
    (inFinally ? block.onFinally : block.onCatch) = nullptr;
    record.step = handler;
    return handler;
}

// --- try blocks, as the compiler's calls open and close them ----------------------------------------------

namespace {

// Null for a position of -1.
const VMStep* HandlerAt(const VMCallRecord& record, int position) {
    if (position == -1) return nullptr;
    const VMFunction& function = *record.function;
    const int openedBy = static_cast<int>(record.step - function.steps.data());
    for (const VMHandlerEntry& entry : function.handlers)
        if (entry.openedBy == openedBy && entry.position == position) return &function.steps[entry.step];
    Error_Raise("a try block was opened from outside of the code that it stands in");
    return nullptr;
}

} // namespace

void VM_OpenTry(int catchPosition, int finallyPosition) {
    if (!VM_CurrentFrame) return;
    VMCallRecord& record = *VM_CurrentFrame->record;
    const VMStep* onCatch = HandlerAt(record, catchPosition);
    const VMStep* onFinally = HandlerAt(record, finallyPosition);
    const int finallyEnd = onFinally ? record.function->code->FinallyEnd(finallyPosition) : -1;
    VMCallExtras& extras = record.Extras();
    std::erase_if(extras.waiting,
                  [=](const VMWaitingException& left) { return left.finallyEnd == finallyEnd; });
    extras.tries = new VMTryRecord{.outer = extras.tries,
                                   .self = record.self,
                                   .other = record.other,
                                   .stackSlot = record.step->a,
                                   .onCatch = onCatch,
                                   .onFinally = onFinally,
                                   .finallyEnd = finallyEnd};
}

void VM_CloseTry() {
    VMCallRecord* record = VM_CurrentFrame ? VM_CurrentFrame->record : nullptr;
    if (!record || !record->extras || !record->extras->tries) return;
    VMCallExtras& extras = *record->extras;
    const VMTryRecord* block = extras.tries;
    record->self = block->self;
    record->other = block->other;
    DropTry(extras);
}

bool VM_LeaveFinally() {
    VMCallRecord* record = VM_CurrentFrame ? VM_CurrentFrame->record : nullptr;
    if (!record || !record->extras) return false;
    std::vector<VMWaitingException>& waiting = record->extras->waiting;
    const int position = record->function->OriginOf(record->step).position;
    const auto entered = std::ranges::find(waiting, position, &VMWaitingException::finallyEnd);
    if (entered == waiting.end()) return false;
    RValue_Assign(ExceptionInFlight.value, entered->value);
    ExceptionInFlight.thrown = true;
    waiting.erase(entered);
    return true;
}

void VM_FreeTries(VMCallExtras& extras) {
    while (extras.tries)
        DropTry(extras);
}
