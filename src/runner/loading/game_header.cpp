#include "runner/loading/game_header.h"

#include "core/byte_reader.h"
#include "core/game_format.h"
#include "runner/command_line.h"

bool Runner_InAWindow = false;

namespace {

// Positions in the header, and the version of the format that brought each of them.
enum {
    CONFIGURATION_NAME = 8,
    LAST_INSTANCE_ID = 12,
    PROJECT_NAME = 40,
    ENGINE_GENERATION = 44,
    WINDOW_SIZE = 60, // from version 8 on, as are the info flags behind it
    DISPLAY_NAME = 100,
    FEATURE_FLAGS = 112,
};
constexpr int WINDOW_VERSION = 8, DISPLAY_NAME_VERSION = 10, FEATURE_VERSION = 12, FRAME_RATE_VERSION = 14;
constexpr int BYTES_BEFORE_FRAME_RATE = 40;

int RoomOrderPosition(int version) {
    if (version <= 7) return 44;
    constexpr int POSITIONS[] = {100, 100, 104, 112, 120, 124};
    return version <= 13 ? POSITIONS[version - 8] : 128;
}

struct HeaderReader {
    ByteReader chunk;
    const ByteReader& file;

    ByteReader& At(int position) {
        chunk.Seek(chunk.Begin() + position);
        return chunk;
    }
    void ReadText(int position, std::string& text) {
        if (const uint32_t offset = At(position).ReadUInt32()) text = file.TextAt(offset);
    }
};

void ReadWindow(HeaderReader& reader) {
    ByteReader& chunk = reader.At(WINDOW_SIZE);
    Header.windowWidth = chunk.ReadInt32();
    Header.windowHeight = chunk.ReadInt32();
    Header.infoFlags = chunk.ReadUInt32();
    if (Runner_InAWindow) Header.infoFlags &= ~HEADER_FULL_SCREEN;
}

void ReadRoomOrder(HeaderReader& reader) {
    ByteReader& chunk = reader.At(RoomOrderPosition(Header.bytecodeVersion));
    Header.roomOrder.resize(chunk.ReadCount(sizeof(int32_t)));
    for (int& room : Header.roomOrder)
        room = chunk.ReadInt32();
    if (LayersEnabled && Header.bytecodeVersion >= FRAME_RATE_VERSION) {
        chunk.Skip(BYTES_BEFORE_FRAME_RATE);
        Header.frameRate = chunk.ReadFloat();
    }
}

} // namespace

void Header_Read(ByteReader chunk, const ByteReader& file) {
    Header = {};
    HeaderReader reader{chunk, file};
    GameHeader_DebuggerDisabled = reader.At(0).ReadUInt8() != 0;
    const int version = Header.bytecodeVersion = reader.chunk.ReadUInt8();
    reader.ReadText(CONFIGURATION_NAME, Header.configuration);
    reader.ReadText(PROJECT_NAME, Header.projectName);

    ByteReader& ids = reader.At(LAST_INSTANCE_ID);
    Header.lastInstanceId = ids.ReadInt32();
    Header.nextTileId = ids.ReadInt32();
    Header.gameId = ids.ReadInt32();
    for (uint32_t& word : Header.gameIdWords)
        word = ids.ReadUInt32();

    // The oldest games have their room count in this place.
    LayersEnabled = version >= WINDOW_VERSION && reader.At(ENGINE_GENERATION).ReadInt32() > 1;
    if (version >= WINDOW_VERSION) ReadWindow(reader);
    if (version >= DISPLAY_NAME_VERSION) reader.ReadText(DISPLAY_NAME, Header.displayName);
    g_HeaderFeatureMask = version >= FEATURE_VERSION ? reader.At(FEATURE_FLAGS).ReadUInt64() : ~uint64_t(0);
    ReadRoomOrder(reader);
    Header.fromStore = CommandLine.store || (Header.infoFlags & HEADER_STORE);
}
