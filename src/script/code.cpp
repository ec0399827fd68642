#include "script/code.h"

#include <cstring>
#include <unordered_map>

#include "core/profiler_marks.h"
#include "script/builtin_row.h"
#include "script/errors.h"
#include "script/game_code.h"
#include "script/upcalls.h"

CCode* CodeChain = nullptr;
int CodeChainCount = 0;
RValue* VM_ArgumentArea = nullptr;
int VM_ArgumentCount = 0;
bool Code_ExecutionOff = false;
GameLinkRecord LinkRecord;
GameCodeTables GameCode;

namespace {

constexpr uint32_t CONSTRUCTOR_MARK = 0x80000000;
constexpr int FIRST_VERSION_WITH_SHARED_STREAMS = 15;

std::vector<std::unique_ptr<CCode>>& CodeList() {
    static std::vector<std::unique_ptr<CCode>> list;
    return list;
}

// Decoded streams by the address of their code. An entry dies with the last buffer that uses it. The map
// itself outlives every static that may hold code.
std::unordered_map<const uint8_t*, std::weak_ptr<DecodedCode>>& DecodedStreams() {
    static auto& streams = *new std::unordered_map<const uint8_t*, std::weak_ptr<DecodedCode>>;
    return streams;
}

bool BeginsWith(const char* text, const char* start) {
    return std::strncmp(text, start, std::strlen(start)) == 0;
}

} // namespace

// --- instruction streams -----------------------------------------------------------------------------------

VMBuffer::~VMBuffer() { ReleaseDecoded(); }

void VMBuffer::Prepare(const CCode* entry) {
    if (decoded) return;
    std::weak_ptr<DecodedCode>& shared = DecodedStreams()[code];
    decoded = shared.lock();
    if (!decoded) {
        decoded = VM_Decode(*this, entry);
        shared = decoded;
    }
}

void VMBuffer::ReleaseDecoded() {
    if (!decoded) return;
    usualForm = nullptr;
    decoded.reset();
    auto stream = DecodedStreams().find(code);
    if (stream != DecodedStreams().end() && stream->second.expired()) DecodedStreams().erase(stream);
}

// --- code entries ------------------------------------------------------------------------------------------

CCode::CCode(uint32_t indexAndMark)
    : next(CodeChain), index(static_cast<int32_t>(indexAndMark & ~CONSTRUCTOR_MARK)) {
    if (Game_IsCompiled())
        TakeCompiledEntry();
    else
        TakeBytecode(indexAndMark & CONSTRUCTOR_MARK);
    if (next) next->previous = this;
    CodeChain = this;
    ++CodeChainCount;
}

void CCode::TakeCompiledEntry() {
    source = "";
    if (index >= LinkRecord.codeEntryCount) return;
    compiled = &LinkRecord.events[index];
    name = compiled->name;
    isScript = BeginsWith(name, "zvl_Script") || BeginsWith(name, "zvl_GlobalScript");
}

void CCode::TakeBytecode(uint32_t constructorMark) {
    source = "";
    flags = constructorMark;
    if (index >= static_cast<int32_t>(GameCode.entries.size())) return;
    const CodeEntryRecord& entry = GameCode.entries[index];
    if (!entry.code) return;
    name = entry.name;
    buffer = std::make_unique<VMBuffer>();
    buffer->size = entry.size;
    buffer->code = entry.code;
    buffer->localCount = entry.localCount;
    buffer->argumentWord = entry.argumentWord;
    if (GameCode.bytecodeVersion >= FIRST_VERSION_WITH_SHARED_STREAMS) {
        localCount = entry.localCount;
        argumentCount = entry.argumentWord & 0x1fff;
        flags |= entry.argumentWord >> 13;
        startOffset = static_cast<int32_t>(entry.startOffset);
    }
    if (index < static_cast<int32_t>(GameCode.sources.size())) source = GameCode.sources[index];
    TakeLineTable();
}

void CCode::TakeLineTable() {
    const std::span<const int32_t> table = Code_GetDebugLineTable(index);
    if (table.empty()) return;
    lineTable = std::make_unique<VMBuffer>();
    lineTable->code = reinterpret_cast<uint8_t*>(const_cast<int32_t*>(table.data()));
    lineTable->size = static_cast<int64_t>(table.size_bytes());
}

CCode::~CCode() {
    (previous ? previous->next : CodeChain) = next;
    if (next) next->previous = previous;
    --CodeChainCount;
}

std::span<const int32_t> Code_GetDebugLineTable(int codeIndex) {
    if (codeIndex < 0 || codeIndex >= static_cast<int>(GameCode.lineTables.size())) return {};
    return GameCode.lineTables[codeIndex];
}

int Code_AddCode(int index) {
    const bool gameHasCode = Game_IsCompiled() || GameCode.hasBytecode;
    CodeList().push_back(gameHasCode && index != -1 ? std::make_unique<CCode>(index) : nullptr);
    return static_cast<int>(CodeList().size()) - 1;
}

CCode* Code_GetCode(int position) {
    const bool exists = position >= 0 && position < static_cast<int>(CodeList().size());
    return exists ? CodeList()[position].get() : nullptr;
}

void Code_FreeList() { CodeList().clear(); }

// --- running -----------------------------------------------------------------------------------------------

namespace {

void RunCompiled(WZObjectBase* self, WZObjectBase* other, const CCode& code, RValue& result) {
    CInstance* caller = Object_AsCaller(self);
    CInstance* callerOther = Object_AsCaller(other);
    if (code.isScript)
        reinterpret_cast<CompiledRoutine>(code.compiled->function)(caller, callerOther, result, 0, nullptr);
    else
        reinterpret_cast<CompiledEvent>(code.compiled->function)(caller, callerOther);
}

} // namespace

bool Code_Run(WZObjectBase* self, WZObjectBase* other, CCode* code, RValue& result) {
    if (Code_ExecutionOff) return true;
    ErrorPending = false;
    if (code->compiled) {
        RunCompiled(self, other, *code, result);
    } else if (code->buffer && code->buffer->size > 0) {
        ProfilerMark mark(PROFILER_CODE, code->index);
        VM_ExecCall(code, self, other, &result, nullptr, VM_ArgumentCount, VM_ArgumentArea);
        if (ExceptionInFlight.thrown && !VM_RunningEntry())
            Exception_Forget(); // code that left its catch block early
    }
    return true;
}
