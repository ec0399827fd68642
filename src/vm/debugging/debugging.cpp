// The debugger's side of the interpreter. While it is connected, functions are translated with a step in
// front of every instruction that asks whether to go on.
#include "vm/debugging/debugging.h"

#include <cstring>

#include "core/time/timing.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/game_code.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "vm/debugging/source_lines.h"
#include "vm/frame.h"
#include "vm/run.h"
#include "vm/steps/step_handlers.h"
#include "vm/upcalls.h"

bool VM_PauseRequested = false;
VMStepRequest VM_Step;
std::span<const char* const> VM_DebugStrings;

namespace {

constexpr int INSTRUCTIONS_PER_POLL = 20000;
constexpr int64_t MICROSECONDS_PER_TICK = 500000;

// Long scripts must not leave the debugger waiting.
void Poll() {
    static int instructions = 0;
    if (!Debug_IsConnected() || !Debug_IsPolling() || ++instructions <= INSTRUCTIONS_PER_POLL) return;
    instructions = 0;
    if (Timing_Time() - Debug_LastTick() > MICROSECONDS_PER_TICK) Debug_Tick();
}

bool StepEndsHere(const VMCallRecord& record, int position) {
    if (VM_Step.kind < 0 || !record.entry || !record.entry->source) return false;
    const char* source = record.entry->source;
    const LineTableEntry* entry = Debug_FindLineEntry(record.entry->lineTable.get(), position);
    const bool otherSource = source != VM_Step.source;
    if (!otherSource && Debug_GetSourceLine(entry, source) == VM_Step.line) return false;
    if (VM_Step.kind == VMSTEPPING_INTO) return true;
    return VM_CallDepth() <= VM_Step.depth && (VM_Step.kind != VMSTEPPING_OUT || otherSource);
}

void Stop() {
    Profiler_SetPaused(true);
    // The debugger works on the game's own instructions.
    Breakpoints_Unpatch();
    if (Debug_IsConnected()) Debug_PausedLoop();
    Breakpoints_Apply();
}

bool BreaksAt(const uint8_t* place) {
    uint32_t word;
    memcpy(&word, place, sizeof(word));
    return word == VM_BREAK_WORD && Breakpoint_ShouldStop(place);
}

} // namespace

const VMStep* VM_TraceStep(VMExecFrame& frame, const VMStep* step) {
    const VMCallRecord& record = *frame.record;
    const int position = record.function->OriginOf(step).position;
    Poll();
    const bool stepEnds = StepEndsHere(record, position);
    if (VM_PauseRequested || stepEnds) {
        VM_PauseRequested = false;
        VM_Step.kind = VMSTEPPING_NONE;
        Stop();
    } else if (BreaksAt(record.function->code->source + position)) {
        Stop();
    }
    return step + 1;
}

// --- what is running --------------------------------------------------------------------------------------

int VM_CallDepth() {
    int depth = 0;
    for (const VMExecFrame* frame = VM_CurrentFrame; frame; frame = frame->caller)
        for (const VMCallRecord* record = frame->record; record; record = record->caller)
            ++depth;
    return depth;
}

std::vector<VMCallView> VM_Calls() {
    std::vector<VMCallView> calls;
    for (const VMExecFrame* frame = VM_CurrentFrame; frame; frame = frame->caller)
        for (const VMCallRecord* record = frame->record; record; record = record->caller)
            calls.push_back({.entry = record->entry,
                             .code = record->function->code->source,
                             .position = record->function->OriginOf(record->step).position,
                             .self = record->self,
                             .other = record->other,
                             .arguments = record->arguments,
                             .argumentCount = record->argumentCount,
                             .beginsRun = !record->caller,
                             .record = record});
    return calls;
}

namespace {

void CopyToStruct(VMCallRecord& record, WZObjectBase* locals) {
    OwnerScope owner(locals);
    for (size_t i = 0; i < record.function->localIds.size(); ++i) {
        const RValue& value = record.Local(static_cast<int>(i));
        if (value.kind != VALUE_UNSET)
            RValue_Assign(locals->GetOrAddVar(record.function->localIds[i]), value);
    }
}

void CopyFromStruct(VMCallRecord& record, const WZObjectBase* locals) {
    for (size_t i = 0; i < record.function->localIds.size(); ++i)
        if (const RValue* value = locals->FindVar(record.function->localIds[i]))
            RValue_Assign(record.Local(static_cast<int>(i)), *value);
}

} // namespace

void VM_CopyLocals(const VMCallView& call, RValue& locals) {
    auto& record = const_cast<VMCallRecord&>(*call.record);
    WZObjectBase* copy = Locals_Create(std::max(GameCode.maxLocalCount, 1));
    locals = RValue::Object(copy);
    CopyToStruct(record, copy);
    const WZObjectBase* object = record.LocalsObject();
    if (!object || !object->Variables()) return;
    OwnerScope owner(copy);
    for (const VariableMap::Entry& entry : *object->Variables())
        RValue_Assign(copy->GetOrAddVar(entry.key), *entry.value);
}

// --- code of the debugger's own ---------------------------------------------------------------------------

void VM_RunDebugCode(VMBuffer& code, std::span<const char* const> strings, WZObjectBase* self,
                     WZObjectBase* other, RValue& result) {
    struct Strings {
        explicit Strings(std::span<const char* const> strings) : before(VM_DebugStrings) {
            VM_DebugStrings = strings;
        }
        ~Strings() { VM_DebugStrings = before; }
        std::span<const char* const> before;
    } visible(strings);

    code.Prepare();
    VMFunction* function =
        code.decoded ? code.decoded->FunctionAt(0, 0, VMLocalsPlace::IN_OBJECT, false) : nullptr;
    if (!function) return;
    VMCallRecord* paused = VM_CurrentFrame ? VM_CurrentFrame->record : nullptr;
    WZObjectBase* existing = paused ? paused->LocalsObject() : nullptr;
    WZObjectBase* locals = existing ? existing : Locals_Create(std::max(GameCode.maxLocalCount, 1));
    if (paused && !existing) CopyToStruct(*paused, locals);
    {
        VMRun run(&result, VM_ArgumentCount, VM_ArgumentArea);
        run.Run({.function = function, .self = self, .other = other, .locals = locals});
    }
    if (existing) return;
    if (paused) CopyFromStruct(*paused, locals);
    WZObjectBase::Dispose(locals);
}
