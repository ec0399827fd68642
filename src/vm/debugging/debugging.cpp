// The debugger's side of the interpreter. While it is connected, functions are translated with a step in
// front of every instruction that asks whether to go on.
#include "vm/debugging/debugging.h"

#include <cstring>

#include "core/scoped_change.h"
#include "core/time/timing.h"
#include "host/os/process.h"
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
    if (++instructions <= INSTRUCTIONS_PER_POLL) return;
    instructions = 0;
    if (Timing_Time() - Debug_LastTick() > MICROSECONDS_PER_TICK) Debug_Tick();
}

int LineAt(const CCode& entry, int position) {
    return Debug_GetSourceLine(Debug_FindLineEntry(entry.lineTable.get(), position), entry.source);
}

bool StepEndsHere(const VMCallRecord& record, int position) {
    if (VM_Step.kind < 0 || !record.entry || !record.entry->source || !record.entry->lineTable) return false;
    const bool otherCode = record.entry->index != VM_Step.code;
    if (!otherCode && LineAt(*record.entry, position) == VM_Step.line) return false;
    if (VM_Step.kind == VMSTEPPING_INTO) return true;
    const int depth = VM_CallDepth();
    return depth < VM_Step.depth || (depth == VM_Step.depth && (VM_Step.kind != VMSTEPPING_OUT || otherCode));
}

bool BreaksAt(const uint8_t* place) {
    uint32_t word;
    memcpy(&word, place, sizeof(word));
    return word == VM_BREAK_WORD && Breakpoint_ShouldStop(place);
}

// While the debugger's own code runs, with all that it calls. Nobody could pause that, so it has bounds.
struct DebugRun {
    int instructionsLeft = 5'000'000;
    bool cutShort = false;
};
DebugRun* CurrentDebugRun = nullptr;

// Beside a dialog the main thread holds locks that functions need, and only it can draw.
bool MayCall(const VMCallRecord& record) {
    constexpr size_t SPARE_BYTES = 1 << 20; // a stack that ran out would end the process
    return Host_IsMainThread() && Host_StackBytesLeft() > SPARE_BYTES &&
           (record.arguments - VM_Stack.low) * sizeof(RValue) > SPARE_BYTES;
}

void CheckDebugRun(const VMCallRecord& record, int position) {
    const uint8_t opcode = record.function->code->At(position).Opcode();
    const bool calls = opcode == VMOP_CALL || opcode == VMOP_CALL_VALUE;
    DebugRun& run = *CurrentDebugRun;
    run.cutShort = run.cutShort || --run.instructionsLeft < 0 || (calls && !MayCall(record));
    if (run.cutShort) throw VMCodeEnded{};
}

} // namespace

const VMStep* VM_TraceStep(VMExecFrame& frame, const VMStep* step) {
    const VMCallRecord& record = *frame.record;
    const int position = record.function->OriginOf(step).position;
    if (CurrentDebugRun) {
        CheckDebugRun(record, position);
        return step + 1;
    }
    Poll();
    if (std::exchange(VM_PauseRequested, false) || StepEndsHere(record, position) ||
        BreaksAt(record.function->code->source + position))
        Debug_PausedLoop();
    return step + 1;
}

void VM_BeginStep(int kind) {
    VM_Step = {.kind = kind, .depth = VM_CallDepth()};
    VMCallView call;
    if (VM_Calls({&call, 1}) == 0 || !call.entry) return;
    VM_Step.code = call.entry->index;
    VM_Step.line = LineAt(*call.entry, call.position);
}

// --- what is running --------------------------------------------------------------------------------------

int VM_CallDepth() {
    int depth = 0;
    for (const VMExecFrame* frame = VM_CurrentFrame; frame; frame = frame->caller)
        for (const VMCallRecord* record = frame->record; record; record = record->caller)
            ++depth;
    return depth;
}

size_t VM_Calls(std::span<VMCallView> room) {
    size_t count = 0;
    for (const VMExecFrame* frame = VM_CurrentFrame; frame; frame = frame->caller)
        for (const VMCallRecord* record = frame->record; record; record = record->caller) {
            if (count == room.size()) return count;
            room[count++] = {.entry = record->entry,
                             .code = record->function->code->source,
                             .position = record->function->OriginOf(record->step).position,
                             .self = record->self,
                             .other = record->other,
                             .arguments = record->arguments,
                             .argumentCount = record->argumentCount,
                             .beginsRun = !record->caller,
                             .record = record};
        }
    return count;
}

std::vector<std::pair<int, const RValue*>> VM_Locals(const VMCallView& call) {
    auto& record = const_cast<VMCallRecord&>(*call.record);
    std::vector<std::pair<int, const RValue*>> locals;
    for (size_t i = 0; i < record.function->localIds.size(); ++i)
        locals.emplace_back(record.function->localIds[i], &record.Local(static_cast<int>(i)));
    if (const WZObjectBase* object = record.LocalsObject(); object && object->Variables())
        for (const VariableMap::Entry& entry : *object->Variables())
            locals.emplace_back(entry.key, entry.value);
    std::erase_if(locals, [](const auto& local) { return local.second->kind == VALUE_UNSET; });
    return locals;
}

// --- code of the debugger's own ---------------------------------------------------------------------------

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

bool VM_RunDebugCode(VMBuffer& code, std::span<const char* const> strings, WZObjectBase* self,
                     WZObjectBase* other, RValue& result) {
    DebugRun bounds;
    const ScopedChange literals(VM_DebugStrings, strings);
    const ScopedChange running(CurrentDebugRun, &bounds);

    code.Prepare();
    VMFunction* function =
        code.decoded ? code.decoded->FunctionAt(0, 0, VMLocalsPlace::inObject, {.debugger = true}) : nullptr;
    if (!function) return false;
    VMCallRecord* paused = VM_CurrentFrame ? VM_CurrentFrame->record : nullptr;
    WZObjectBase* existing = paused ? paused->LocalsObject() : nullptr;
    WZObjectBase* locals = existing ? existing : Locals_Create(std::max(GameCode.maxLocalCount, 1));
    if (paused && !existing) CopyToStruct(*paused, locals);
    {
        VMRun run(&result, VM_ArgumentCount, VM_ArgumentArea);
        run.Run({.function = function, .self = self, .other = other, .locals = locals});
    }
    if (paused && !existing) CopyFromStruct(*paused, locals);
    if (!existing) WZObjectBase::Dispose(locals);
    return !bounds.cutShort;
}
