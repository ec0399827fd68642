#include "runner/loading/code_chunks.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

#include "core/consoles.h"
#include "host/os/process.h"
#include "script/builtin_functions.h"
#include "script/errors.h"
#include "script/game_code.h"
#include "script/variables.h"
#include "vm/instructions.h"

CodeImage GameImage;

namespace {

constexpr int SHARED_STREAM_VERSION = 15; // from here on code entries may share instructions

bool IsOldFormat() { return GameCode.bytecodeVersion < SHARED_STREAM_VERSION; }

int32_t SignExtended(uint32_t word, int bits) {
    const int unused = 32 - bits;
    return static_cast<int32_t>(word << unused) >> unused;
}

// The instructions that refer to one function or variable are chained: each holds the distance to the next in
// the place where its id belongs.
struct ReferenceChain {
    uint32_t count;
    uint32_t first;
    int operandAt;    // bytes from a reference to the word that holds distance and id
    int distanceBits; // low bits of the word
    uint32_t idBits;  // the others stay
};

void Resolve(const ByteReader& file, const ReferenceChain& chain, uint32_t id) {
    if (chain.count > GameImage.codeEnd / sizeof(uint32_t))
        file.Fail("a chain of references is longer than the code");
    uint32_t reference = chain.first;
    for (uint32_t number = 0; number < chain.count; ++number) {
        ByteReader at = file;
        at.Seek(reference + chain.operandAt);
        const uint32_t word = at.ReadUInt32();
        GameImage.WriteWord(file, reference + chain.operandAt, (word & ~chain.idBits) | (id & chain.idBits));
        reference += SignExtended(word, chain.distanceBits);
    }
}

[[noreturn]] void FailToFind(const char* what, const char* name) {
    Error_Raise("Error on load\nUnable to find %s %s\n", what, name);
    Host_Exit(1); // errors were suppressed, and there is no game without it
}

} // namespace

void CodeImage::WriteWord(const ByteReader& file, size_t offset, uint32_t word) {
    if (offset < codeBegin || offset + sizeof word > codeEnd)
        file.Fail("a reference to a function or variable lies outside the code");
    std::memcpy(bytes + offset, &word, sizeof word);
}

// --- texts -------------------------------------------------------------------------------------------------

bool Strings_Load(ByteReader chunk, const ByteReader& file) {
    StartupConsole.Output("ID_STRG\n");
    GameCode.stringValues.clear();
    GameCode.strings.assign(chunk.ReadCount(4), nullptr);
    for (const char*& text : GameCode.strings)
        if (const uint32_t offset = chunk.ReadUInt32())
            text = file.TextAt(offset + sizeof(uint32_t)); // behind its length
    return true;
}

// --- code entries ------------------------------------------------------------------------------------------

namespace {

CodeEntryRecord ReadEntry(ByteReader record, const ByteReader& file) {
    CodeEntryRecord entry;
    if (const uint32_t name = record.ReadUInt32()) entry.name = file.TextAt(name);
    entry.size = record.ReadUInt32();
    if (!IsOldFormat()) {
        entry.localCount = record.ReadUInt16();
        entry.argumentWord = record.ReadUInt16();
        const size_t here = record.Position();
        const int32_t distance = record.ReadInt32();
        entry.startOffset = record.ReadUInt32();
        record.Seek(here + distance);
    }
    if (entry.size % sizeof(uint32_t) != 0) record.Fail("a code entry has an impossible size");
    entry.code = GameImage.bytes + record.Position();
    record.Skip(entry.size);
    return entry;
}

// A function within the code of others may give its own length or that of the whole. An empty one stands
// where the next one begins.
void ShareLengths() {
    std::unordered_map<const uint8_t*, uint32_t> lengths;
    for (const CodeEntryRecord& entry : GameCode.entries) {
        uint32_t& longest = lengths[entry.code];
        longest = std::max(longest, entry.size);
    }
    for (CodeEntryRecord& entry : GameCode.entries)
        if (entry.size > 0) entry.size = lengths[entry.code];
}

} // namespace

bool CodeEntries_Load(ByteReader chunk, const ByteReader& file) {
    StartupConsole.Output("Code_Load()\n");
    GameCode.entries.clear();
    GameCode.hasBytecode = !Game_IsCompiled();
    if (!GameCode.hasBytecode) return true;
    GameCode.entries.resize(chunk.ReadCount(4));
    for (CodeEntryRecord& entry : GameCode.entries) {
        const uint32_t offset = chunk.ReadUInt32();
        if (offset != 0) entry = ReadEntry(chunk.At(offset), file);
    }
    ShareLengths();
    return true;
}

namespace {

// Old instructions had a number of their own for each comparison; now they share one, with the kind beside
// it.
uint32_t TranslateOldInstruction(uint32_t word) {
    constexpr uint32_t FIRST_COMPARISON = 17, LAST_COMPARISON = 22, NO_OPERATION = 0, BREAK = 31,
                       OLD_DISCARD = 0x9F;
    const uint32_t topByte = word >> 24;
    if (topByte == OLD_DISCARD) return (word & 0x00ffffff) | uint32_t{VMOP_DISCARD} << 24;
    const uint32_t old = topByte & 0x1f;
    uint32_t opcode = old;
    if (old >= FIRST_COMPARISON && old <= LAST_COMPARISON) {
        opcode = VMOP_SET;
        word = (word & ~0xff00u) | (old - FIRST_COMPARISON + 1) << 8;
    } else if (old != NO_OPERATION && old != BREAK) {
        opcode = old < FIRST_COMPARISON ? old + 4 : old - 1;
    }
    return (word & 0x00ffffff) | ((topByte & 0xe0) | opcode) << 24;
}

void TranslateOldInstructions(const CodeEntryRecord& entry, const ByteReader& file) {
    for (uint32_t offset = 0; offset < entry.size;) {
        const size_t at = entry.code - GameImage.bytes + offset;
        uint32_t word;
        std::memcpy(&word, entry.code + offset, sizeof word);
        const uint32_t oldOpcode = word >> 24;
        offset += sizeof word;
        if (oldOpcode & VMOP_HAS_OPERAND) offset += VM_DataTypeSize(word >> 16 & 15);
        GameImage.WriteWord(file, at, TranslateOldInstruction(word));
    }
}

} // namespace

bool Instructions_Load(ByteReader, const ByteReader& file) {
    if (!IsOldFormat()) return true;
    for (const CodeEntryRecord& entry : GameCode.entries)
        TranslateOldInstructions(entry, file);
    return true;
}

// --- variables ---------------------------------------------------------------------------------------------

namespace {

constexpr uint32_t VARIABLE_ID_BITS = 0x07FFFFFF;
constexpr int OPERAND_BEHIND_WORD = 4;
constexpr size_t SMALLEST_VARIABLE_CHUNK = 32; // a head and one variable; old games have no head

void ReadVariable(ByteReader& chunk, const ByteReader& file, const char* name, int distanceBits) {
    const int id = IsOldFormat() ? Code_Variable_FindAddGlobal(name) : Code_Variable_FindAddInstance(name);
    if (id < 0) FailToFind("variable", name);
    const uint32_t count = chunk.ReadUInt32();
    const uint32_t first = chunk.ReadUInt32();
    Resolve(file, {count, first, OPERAND_BEHIND_WORD, distanceBits, VARIABLE_ID_BITS}, id);
}

} // namespace

bool VARI_Load(ByteReader chunk, const ByteReader& file) {
    StartupConsole.Output("VARI_Load()\n");
    Code_Variable_Init();
    if (IsOldFormat()) {
        while (chunk.Remaining() >= 12)
            ReadVariable(chunk, file, file.TextAt(chunk.ReadUInt32()), 29);
        return true;
    }
    if (chunk.Remaining() < SMALLEST_VARIABLE_CHUNK) return true;
    GameCode.globalVariableCount = chunk.ReadInt32();
    if (const int32_t count = chunk.ReadInt32()) GameCode.structSlotCount = count;
    GameCode.maxLocalCount = std::max(chunk.ReadInt32(), 1);
    while (chunk.Remaining() >= 20) {
        const uint32_t name = chunk.ReadUInt32();
        if (name == 0) break;
        chunk.Skip(8); // scope and number that the compiler gave it: here names alone tell variables apart
        ReadVariable(chunk, file, file.TextAt(name), 28);
    }
    return true;
}

// --- functions ---------------------------------------------------------------------------------------------

namespace {

void ReadFunction(ByteReader& chunk, const ByteReader& file) {
    const char* name = file.TextAt(chunk.ReadUInt32());
    const uint32_t count = chunk.ReadUInt32();
    const uint32_t first = chunk.ReadUInt32();
    int id = -1;
    if (!Code_Function_Find(name, id)) FailToFind("function", name);
    Resolve(file, {count, first, IsOldFormat() ? OPERAND_BEHIND_WORD : 0, 32, ~0u}, id);
}

} // namespace

bool Function_Load(ByteReader chunk, const ByteReader& file) {
    if (IsOldFormat()) {
        while (chunk.Remaining() >= 12)
            ReadFunction(chunk, file);
        return true;
    }
    for (int32_t left = chunk.ReadCount(12); left > 0; --left)
        ReadFunction(chunk, file);
    return true; // what follows names local variables, in a way that differs between compilers
}

// --- code that runs at certain moments ---------------------------------------------------------------------

namespace {

std::vector<int32_t> ReadNumbers(ByteReader& chunk) {
    std::vector<int32_t> numbers(chunk.ReadCount(sizeof(int32_t)));
    for (int32_t& number : numbers)
        number = chunk.ReadInt32();
    return numbers;
}

} // namespace

bool GlobalScripts_Load(ByteReader chunk, const ByteReader&) {
    GameCode.globalScripts = ReadNumbers(chunk);
    return true;
}

bool GameEndScripts_Load(ByteReader chunk, const ByteReader&) {
    GameCode.gameEndScripts = ReadNumbers(chunk);
    return true;
}
