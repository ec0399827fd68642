#include "vm/decoded_code.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "script/builtin_functions.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/game_code.h"
#include "script/upcalls.h"
#include "value/conversions.h"
#include "vm/debugging/source_lines.h"
#include "vm/frame.h"
#include "vm/upcalls.h"

uint32_t VM_CodeGeneration = 1;

namespace {

constexpr uint32_t DAMAGED_WORD = 0xFFFF8000; // a break instruction of a kind that nobody knows

bool IsKnownOpcode(uint8_t opcode) {
    switch (opcode) {
    case VMOP_POP_KEY:
    case VMOP_CONV:
    case VMOP_MUL:
    case VMOP_DIV:
    case VMOP_REM:
    case VMOP_MOD:
    case VMOP_ADD:
    case VMOP_SUB:
    case VMOP_AND:
    case VMOP_OR:
    case VMOP_XOR:
    case VMOP_NEG:
    case VMOP_NOT:
    case VMOP_SHL:
    case VMOP_SHR:
    case VMOP_SET:
    case VMOP_POP:
    case VMOP_PUSH_KEY:
    case VMOP_PUSH_SHORT:
    case VMOP_DUP:
    case VMOP_CALL_VALUE:
    case VMOP_RET:
    case VMOP_EXIT:
    case VMOP_DISCARD:
    case VMOP_BRANCH:
    case VMOP_BRANCH_TRUE:
    case VMOP_BRANCH_FALSE:
    case VMOP_PUSH_ENV:
    case VMOP_POP_ENV:
    case VMOP_PUSH:
    case VMOP_PUSH_LOCAL:
    case VMOP_PUSH_GLOBAL:
    case VMOP_PUSH_BUILTIN:
    case VMOP_CALL:
    case VMOP_BREAK:
        return true;
    default:
        return false;
    }
}

bool Branches(uint8_t opcode) { return opcode >= VMOP_BRANCH && opcode <= VMOP_POP_ENV; }

} // namespace

void VM_ReportDamage(const VMDamage& damage, const CCode* entry) {
    std::string place;
    if (entry) {
        place = std::string(" of ") + entry->Name();
        const LineTableEntry* found = Debug_FindLineEntry(entry->lineTable.get(), damage.position);
        const int line = Debug_GetSourceLine(found, entry->source);
        if (line >= 0) place += " (line " + std::to_string(line) + ")";
    }
    Error_Raise("The game's code is damaged: %s at byte %d%s", damage.what, damage.position, place.c_str());
}

DecodedCode::DecodedCode(const uint8_t* code, int64_t size) : source(code) {
    ReadWords(size);
    begins.resize(words.size());
    targets.resize(words.size() + 1);
    MarkInstructions();
    FindFinallyEnds();
}

void DecodedCode::ReadWords(int64_t size) {
    if (size < 0 || size % 4 != 0 || size > INT32_MAX)
        throw VMDamage{"a length that is no number of words", 0};
    words.resize(size / 4);
    if (size > 0) memcpy(words.data(), source, size);
    for (size_t i = 0; i < words.size(); ++i)
        if (words[i] == VM_BREAK_WORD) Breakpoint_FindCovered(source + i * 4, words[i]);
}

void DecodedCode::MarkInstructions() {
    std::vector<int> branches;
    for (int position = 0; position < Size(); position = Next(position)) {
        if (const char* fault = FaultAt(position)) Replace(position, fault);
        begins[position / 4] = true;
        if (Branches(At(position).Opcode())) branches.push_back(position);
    }
    for (int position : branches) {
        // The break form of popenv has no target.
        const VMInstruction instruction = At(position);
        if (instruction.Opcode() == VMOP_POP_ENV && (instruction.word >> 16 & 0xFF) == 0xF0) continue;
        const int64_t target = int64_t{position} + instruction.BranchBytes();
        if (target < 0 || target > Size() || (target < Size() && !begins[target / 4])) {
            Replace(position, "a branch to where no instruction begins");
            continue;
        }
        targets[target / 4] = true;
        // The translator lets several conditions share one branch, so the ways join behind it too.
        if (instruction.IsConditionalBranch()) targets[position / 4 + 1] = true;
    }
}

const char* DecodedCode::FaultAt(int position) const {
    const VMInstruction instruction = At(position);
    if (!IsKnownOpcode(instruction.Opcode())) return "an unknown instruction";
    if (Next(position) > Size()) return "an instruction without its operand";
    const bool pushesText = instruction.Opcode() == VMOP_PUSH && instruction.FirstType() == VMTYPE_STRING;
    return pushesText && Operand(position) >= GameCode.strings.size() ? "a text that does not exist"
                                                                      : nullptr;
}

// The code may never come there. Where it does, the instruction that stands there now is the error.
void DecodedCode::Replace(int position, const char* fault) {
    for (const int end = std::min(Next(position), Size()); position < end; position += 4) {
        words[position / 4] = DAMAGED_WORD;
        damages[position] = fault; // a branch may lead to its operand
    }
}

const char* DecodedCode::DamageAt(int position) const {
    const auto known = damages.find(position);
    return known == damages.end() ? nullptr : known->second;
}

bool DecodedCode::IsInstruction(int position) const {
    return position >= 0 && position < Size() && position % 4 == 0 && begins[position / 4];
}

bool DecodedCode::Calls(int position, const char* builtin) const {
    const VMInstruction instruction = At(position);
    return instruction.Opcode() == VMOP_CALL && instruction.FirstType() == VMTYPE_INT32 &&
           Operand(position) < BuiltinFunctions.size() && BuiltinFunctions[Operand(position)].name == builtin;
}

bool DecodedCode::OpensTry(int position) const {
    return Calls(position, "@@try_hook@@") && At(position).Short() == 2;
}

// Try statements nest like brackets. The first "@@finish_finally@@" behind a finally position closes the
// innermost one. Any before that position ends the normal way's own copy of the code, which no exception
// enters. Counting calls as they run would not do: such a copy need not have one.
void DecodedCode::FindFinallyEnds() {
    std::vector<int> open;
    // The last two that were pushed: the positions of finally and catch.
    std::array<int, 2> numbers = {-1, -1};
    for (int position = 0; position < Size(); position = Next(position)) {
        if (const std::optional<int> number = PushedNumber(position)) {
            numbers = {numbers[1], *number};
        } else if (OpensTry(position)) {
            // A catch block may hook the position of its own statement again.
            if (numbers[0] > position && (open.empty() || open.back() != numbers[0]))
                open.push_back(numbers[0]);
        } else if (!open.empty() && open.back() <= position && Calls(position, "@@finish_finally@@")) {
            finallyEnds.emplace(open.back(), position);
            open.pop_back();
        }
    }
}

std::optional<int> DecodedCode::PushedNumber(int position) const {
    const VMInstruction instruction = At(position);
    const bool pushes = instruction.Opcode() == VMOP_PUSH;
    const int type = instruction.FirstType();
    if (instruction.Opcode() == VMOP_PUSH_SHORT || (pushes && type == VMTYPE_SHORT))
        return instruction.Short();
    if (pushes && (type == VMTYPE_INT32 || type == VMTYPE_INT64)) return static_cast<int>(Operand(position));
    if (!pushes || type != VMTYPE_DOUBLE) return std::nullopt;
    return Real_ToInt32(std::bit_cast<double>(Operand(position) | uint64_t{Operand(position, 1)} << 32));
}

int DecodedCode::FinallyEnd(int begin) const {
    const auto known = finallyEnds.find(begin);
    return known == finallyEnds.end() ? Size() : known->second;
}

VMFunction* DecodedCode::FunctionOf(const CCode& entry, VMLocalsPlace locals, VMWatchers watchers) {
    return FunctionAt(entry.startOffset, entry.argumentCount, locals, watchers, &entry);
}

VMFunction* DecodedCode::FunctionAt(int start, int argumentCount, VMLocalsPlace locals, VMWatchers watchers,
                                    const CCode* entry) {
    const bool inObject = locals == VMLocalsPlace::inObject;
    for (const auto& function : functions)
        if (function->start == start && function->argumentCount == argumentCount &&
            function->watchers == watchers && (function->localsInObject || !inObject))
            return function.get();
    try {
        if (start != Size() && !IsInstruction(start))
            throw VMDamage{"a function that begins in nowhere", start};
        auto function = std::make_unique<VMFunction>();
        function->code = this;
        function->start = start;
        function->argumentCount = argumentCount;
        function->watchers = watchers;
        function->localsInObject = inObject;
        VM_Translate(*function);
        functions.push_back(std::move(function));
        return functions.back().get();
    } catch (const VMDamage& damage) {
        VM_ReportDamage(damage, entry);
        return nullptr;
    }
}

int VMFunction::FindLocal(int variableId) const {
    const auto known = std::find(localIds.begin(), localIds.end(), variableId);
    return known == localIds.end() ? -1 : static_cast<int>(known - localIds.begin());
}

void VMFunction::Clear() {
    for (RValue& string : strings)
        RValue_Free(string);
    strings.clear();
    steps.clear();
    origins.clear();
    liveSets.clear();
    pendingReads.clear();
    handlers.clear();
    localIds.clear();
    sites.clear();
    builtinSites.clear();
    jumpTables.clear();
    damages.clear();
}

namespace {

// Outlives every static that may hold code.
auto& RetiredCode() {
    static auto& retired = *new std::vector<std::unique_ptr<DecodedCode>>;
    return retired;
}

// Code may free its own buffer, or that of a function that waits for it.
void Retire(DecodedCode* code) {
    if (++VM_CodeGeneration == 0) ++VM_CodeGeneration;
    if (VM_CurrentFrame)
        RetiredCode().emplace_back(code);
    else
        delete code;
}

} // namespace

void VM_DeleteRetiredCode() { RetiredCode().clear(); }

std::shared_ptr<DecodedCode> VM_Decode(const VMBuffer& buffer, const CCode* entry) {
    try {
        return {new DecodedCode(buffer.code, buffer.size), Retire};
    } catch (const VMDamage& damage) {
        VM_ReportDamage(damage, entry);
        return nullptr;
    }
}
