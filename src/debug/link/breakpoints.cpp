#include "debug/link/breakpoints.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/byte_reader.h"
#include "core/game_format.h"
#include "debug/link/evaluation.h"
#include "debug/link/link.h"
#include "script/game_code.h"
#include "vm/instructions.h"
#include "vm/upcalls.h"

namespace {

constexpr size_t MOST_BREAKPOINTS = 256;

struct VMBreakpoint {
    uint8_t* address;
    uint32_t savedWord;
    std::vector<uint8_t> condition; // empty: it always stops
};
std::vector<VMBreakpoint> Breakpoints;

uint32_t WordAt(const uint8_t* address) {
    uint32_t word;
    std::memcpy(&word, address, sizeof word);
    return word;
}

const VMBreakpoint* Breakpoint_Find(const uint8_t* address) {
    const auto found = std::ranges::find(Breakpoints, address, &VMBreakpoint::address);
    return found == Breakpoints.end() ? nullptr : &*found;
}

// Null unless an instruction begins there. A break word over an operand would change what the game does.
uint8_t* FindInstruction(uint64_t address) {
    for (const CodeEntryRecord& entry : GameCode.entries) {
        const uint64_t wanted = address - reinterpret_cast<uintptr_t>(entry.code);
        if (wanted >= entry.size || entry.size - wanted < sizeof(uint32_t)) continue;
        uint64_t position = 0;
        while (position < wanted)
            position += sizeof(uint32_t) + VMInstruction{WordAt(entry.code + position)}.OperandSize();
        return position == wanted ? entry.code + position : nullptr;
    }
    return nullptr;
}

void Breakpoint_Add(uint8_t* address, std::span<const uint8_t> condition) {
    if (Breakpoint_Find(address) || Breakpoints.size() == MOST_BREAKPOINTS) return;
    Breakpoints.push_back({address, WordAt(address), {condition.begin(), condition.end()}});
}

void Breakpoint_Remove(const uint8_t* address) {
    std::erase_if(Breakpoints, [address](const VMBreakpoint& one) { return one.address == address; });
}

} // namespace

void Debug_SetBreakpoints(ByteReader& request) {
    const int32_t count = request.ReadCount(sizeof(uint64_t) + sizeof(uint32_t));
    DebugLink.breakpointsReceived = true;
    for (int32_t i = 0; i < count; ++i) {
        uint8_t* address = FindInstruction(request.ReadUInt64());
        const bool enabled = request.ReadBool32();
        const uint32_t length = LayersEnabled ? request.ReadUInt32() : 0;
        const uint8_t* condition = request.ReadBytes(length);
        if (address && enabled)
            Breakpoint_Add(address, {condition, length});
        else
            Breakpoint_Remove(address);
    }
}

void Breakpoints_Clear() { Breakpoints.clear(); }

void Breakpoints_Unpatch() {
    for (const VMBreakpoint& breakpoint : Breakpoints)
        std::memcpy(breakpoint.address, &breakpoint.savedWord, sizeof(uint32_t));
}

void Breakpoints_Apply() {
    if (DebugLink.restartPending) return;
    for (const VMBreakpoint& breakpoint : Breakpoints)
        std::memcpy(breakpoint.address, &VM_BREAK_WORD, sizeof(uint32_t));
}

bool Breakpoint_FindCovered(const uint8_t* address, uint32_t& word) {
    const VMBreakpoint* breakpoint = Breakpoint_Find(address);
    if (breakpoint) word = breakpoint->savedWord;
    return breakpoint;
}

bool Breakpoint_ShouldStop(const uint8_t* address) {
    const VMBreakpoint* breakpoint = Breakpoint_Find(address);
    return !breakpoint || breakpoint->condition.empty() || Debug_ConditionStops(breakpoint->condition);
}
