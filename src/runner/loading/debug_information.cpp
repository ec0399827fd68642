#include "runner/loading/debug_information.h"

#include <cstdint>
#include <vector>

#include "core/consoles.h"
#include "debug/upcalls.h"
#include "runner/loading/chunks.h"
#include "runner/loading/game_files.h"
#include "script/game_code.h"
#include "vm/debugging/source_lines.h"

namespace {

std::vector<uint8_t> Bytes; // the sources stay in here
std::vector<std::vector<int32_t>> LineTables;
std::vector<const char*> InstanceCodeNames;

// A number for each code entry, which names one of the line tables that follow; -1 for none.
void ReadLineTables(ByteReader chunk, const ByteReader& file) {
    std::vector<int32_t> tableOfEntry(chunk.ReadCount(sizeof(int32_t)));
    for (int32_t& table : tableOfEntry)
        table = chunk.ReadInt32();
    LineTables.resize(chunk.ReadCount(sizeof(uint32_t)));
    for (std::vector<int32_t>& table : LineTables) {
        ByteReader record = file.At(chunk.ReadUInt32());
        table.resize(record.ReadCount(sizeof(int32_t)));
        for (int32_t& number : table)
            number = record.ReadInt32();
    }
    for (int32_t table : tableOfEntry) {
        const bool exists = table >= 0 && table < static_cast<int32_t>(LineTables.size());
        GameCode.lineTables.push_back(exists ? LineTables[table] : std::span<const int32_t>());
    }
}

std::vector<const char*> ReadTexts(ByteReader chunk, const ByteReader& file) {
    std::vector<const char*> texts(chunk.ReadCount(sizeof(uint32_t)));
    for (const char*& text : texts) {
        const uint32_t record = chunk.ReadUInt32();
        const uint32_t offset = record ? file.At(record).ReadUInt32() : 0;
        text = offset ? file.TextAt(offset) : nullptr;
    }
    return texts;
}

} // namespace

void DebugInformation_Load(const std::string& gameFile) {
    const size_t ending = gameFile.rfind('.');
    if (ending == std::string::npos) return;
    Bytes = File_ReadWhole(gameFile.substr(0, ending) + ".wzdebug");
    if (Bytes.empty()) return;
    try {
        const ByteReader file(Bytes, "debug information");
        for (const DataChunk& chunk : Chunks_Read(file)) {
            const size_t length = chunk.contents.Remaining();
            StartupConsole.Output("Process Chunk: %s   %d\n", chunk.kind.c_str(), static_cast<int>(length));
            if (length == 0) continue;
            if (chunk.kind == "DBGI") ReadLineTables(chunk.contents, file);
            if (chunk.kind == "SCPT") GameCode.sources = ReadTexts(chunk.contents, file);
            if (chunk.kind == "INST") InstanceCodeNames = ReadTexts(chunk.contents, file);
        }
    } catch (const DamagedData& damage) {
        DebugConsole.Output("The game's debug information is damaged: %s\n", damage.what());
        DebugInformation_Free();
    }
}

void DebugInformation_Free() {
    GameCode.lineTables.clear();
    GameCode.sources.clear();
    LineTables.clear();
    InstanceCodeNames.clear();
    Bytes.clear();
    Debug_ForgetSourceLines();
}

std::span<const uint8_t> DebugInformation_Bytes() { return Bytes; }

const char* DebugInformation_InstanceCodeName(int number) {
    return number < std::ssize(InstanceCodeNames) ? InstanceCodeNames[number] : nullptr;
}
