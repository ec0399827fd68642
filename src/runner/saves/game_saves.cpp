#include "runner/saves/game_saves.h"

#include <optional>
#include <vector>

#include "core/consoles.h"
#include "data/buffers/buffer_table.h"
#include "data/save_stream.h"
#include "debug/debugger.h"
#include "files/load_save.h"
#include "runner/saves/saved_game.h"

// --- saving ------------------------------------------------------------------------------------------------

void GameSave_SaveFile(const char* name) {
    SaveWriter writer;
    GameSave_Write(writer);
    Debug_PostEvent(DEBUG_EVENT_GAME, "Save game");
    const std::span<const uint8_t> bytes = writer.Bytes();
    if (!writer.IsComplete() || !LoadSave_WriteFile(name, bytes.data(), bytes.size()))
        DebugConsole.Output("WARNING: Game save failed, %s could not be written\n", name);
}

// The bytes are those of a file, whatever the buffer's alignment: game code may write it to one.
bool GameSave_SaveBuffer(int index) {
    if (!Buffer_Get(index)) return false;
    SaveWriter writer;
    GameSave_Write(writer);
    Debug_PostEvent(DEBUG_EVENT_GAME, "Save game");
    IBuffer* buffer = Buffer_Get(index);
    const auto length = static_cast<int>(writer.Bytes().size());
    const bool fits = buffer && (buffer->kind == buffer_grow || length <= buffer->size - buffer->position);
    if (writer.IsComplete() && fits && buffer->WriteBlock(writer.Bytes().data(), 1, length) == length)
        return true;
    DebugConsole.Output("WARNING: Game save failed, buffer %d has no room for it\n", index);
    return false;
}

// --- loading -----------------------------------------------------------------------------------------------

namespace {

// One of the two, or neither.
std::optional<std::vector<uint8_t>> QueuedFile;
int QueuedBufferIndex = -1;

// Game code may have deleted it, and have another one of the same number by now.
IBuffer* QueuedBuffer() {
    IBuffer* buffer = Buffer_Get(QueuedBufferIndex);
    return buffer && buffer->holdsQueuedGame ? buffer : nullptr;
}

bool IsQueueFree() {
    if (!QueuedFile && !QueuedBuffer()) return true;
    DebugConsole.Output("WARNING: Load game being ignored due to load game already queued\n");
    return false;
}

} // namespace

void GameSave_LoadFile(const char* name) {
    if (!name) return DebugConsole.Output("WARNING: Game load failed, null filename passed\n");
    const std::string path = LoadSave_FindFile(name);
    std::optional<std::vector<uint8_t>> bytes = LoadSave_ReadWholeFile(path);
    if (!bytes) return DebugConsole.Output("WARNING: Game load failed, %s not found\n", path.c_str());
    if (!IsQueueFree()) return;
    QueuedFile = std::move(bytes);
    Debug_PostEvent(DEBUG_EVENT_GAME, "Load game");
}

bool GameSave_LoadBuffer(int index) {
    if (!IsQueueFree()) return false;
    IBuffer* buffer = Buffer_Get(index);
    if (!buffer) {
        DebugConsole.Output("WARNING: No buffer available for %d\n", index);
        return false;
    }
    buffer->holdsQueuedGame = true;
    QueuedBufferIndex = index;
    Debug_PostEvent(DEBUG_EVENT_GAME, "Load game");
    return true;
}

bool GameSave_PerformQueuedLoad() {
    std::optional<std::vector<uint8_t>> bytes = std::move(QueuedFile);
    // A copy: sequences that end with the old rooms run game code, which may delete the buffer.
    if (const IBuffer* buffer = QueuedBuffer()) bytes.emplace(buffer->data, buffer->data + buffer->size);
    GameSave_DropQueuedLoad();
    return bytes && GameSave_Load(*bytes);
}

void GameSave_DropQueuedLoad() {
    if (IBuffer* buffer = QueuedBuffer()) buffer->holdsQueuedGame = false;
    QueuedBufferIndex = -1;
    QueuedFile.reset();
}
