#include "input/recording/input_playback.h"

#include <optional>

#include "core/consoles.h"
#include "data/save_stream.h"
#include "data/structures/ds_maps.h"
#include "files/load_save.h"
#include "input/io_state.h"
#include "network/async_events.h"
#include "value/random.h"

namespace {

constexpr int32_t VERSION = 20817;

// --- the file, which is packed as a whole ------------------------------------------------------------------

struct PlaybackHeader {
    RandomState random{};
    int32_t reserved = 0;
    int32_t frames = 0;
    int32_t flags = 0;
    std::string text;
};
constexpr int FRAMES_OFFSET = sizeof VERSION + sizeof(RandomState) + sizeof(int32_t);

template<class Stream> void StreamHeader(Stream& stream, PlaybackHeader& header) {
    stream(header.random.seed, header.random.index);
    for (uint32_t& word : header.random.words)
        stream(word);
    stream(header.reserved, header.frames, header.flags);
    stream.Name(header.text);
}

template<class Stream, size_t Count> void StreamSwitches(Stream& stream, SwitchStates<Count>& states) {
    for (size_t index = 0; index < Count; ++index) {
        for (std::bitset<Count>* flags : {&states.down, &states.released, &states.pressed}) {
            bool flag = (*flags)[index];
            stream(flag);
            (*flags)[index] = flag;
        }
    }
}

template<class Stream> void StreamFrame(Stream& stream, int32_t flags, IOState& input) {
    const int devices = flags & RECORD_ALL_DEVICES ? INPUT_DEVICES : flags & RECORD_MOUSE ? 1 : 0;
    for (int index = 0; index < devices; ++index) {
        MouseState& device = input.devices[index];
        stream(input.positions[index].x, input.positions[index].y, device.lastbutton, device.button);
        StreamSwitches(stream, device.buttons);
        stream(device.wheelUp, device.wheelDown);
    }
    if (!(flags & RECORD_KEYBOARD)) return;
    KeyboardState& keyboard = input.keyboard;
    stream(keyboard.lastkey, keyboard.key);
    StreamSwitches(stream, keyboard.keys);
    stream(keyboard.anyPressed, keyboard.anyReleased, keyboard.anyDown);
}

// --- the recorder ------------------------------------------------------------------------------------------

struct Recording {
    PlaybackHeader header;
    SaveWriter writer;
    bool running = true;
};

struct Playback {
    OwnedBlock<uint8_t[]> bytes;
    SaveReader reader;
    PlaybackHeader header;
};

std::optional<Recording> Recorded; // until it is saved
std::optional<Playback> Played;
std::string CarriedText; // from the last file that was played into the next that is recorded

bool IsRecording() { return Recorded && Recorded->running; }

// Damage leaves as DamagedData.
std::optional<Playback> Unpack(std::vector<uint8_t>& file) {
    int length = 0;
    Buffer_Standard packed(file.data(), int(file.size()), buffer_fixed, 1, false);
    packed.RaiseUsedSize(packed.size);
    OwnedBlock<uint8_t[]> bytes = packed.Decompress(length);
    const SaveReader start({bytes.get(), bytes ? size_t(length) : 0, "input playback"});
    Playback playback{std::move(bytes), start};
    if (const int32_t version = playback.reader.ReadInt32(); version != VERSION) {
        DebugConsole.Output("Version mismatch in input playback %d to %d \n", version, VERSION);
        return std::nullopt;
    }
    StreamHeader(playback.reader, playback.header);
    return playback;
}

// False when there is no whole frame left.
bool PlayFrame(Playback& playback) {
    constexpr size_t UNREAD_END = 16;
    if (playback.reader.Remaining() <= UNREAD_END) return false;
    const size_t before = playback.reader.Position();
    try {
        IOState input = FrameInput;
        StreamFrame(playback.reader, playback.header.flags, input);
        FrameInput = input;
    } catch (const DamagedData&) {
        return false;
    }
    return playback.reader.Position() > before;
}

void EndPlayback() {
    DebugConsole.Output("Ending playback as we have reached the end of the buffer %d\n",
                        int(Played->reader.End()));
    Played.reset();
    AsyncEvent_Post(DsMap_CreateWithValues({{"type", "ReplayPlaybackStopped"}}), ASYNC_SYSTEM);
}

} // namespace

void InputPlayback_Record(int32_t flags) {
    if (Played) return DebugConsole.Output("Input already playing back, can't record\n");
    if (IsRecording()) return DebugConsole.Output("Input already recording, can't record\n");
    if (Recorded) return DebugConsole.Output("Record buffer already set, can't record\n");
    Recorded.emplace();
    Recorded->header = {.flags = flags, .text = CarriedText};
    Random_SaveState(Recorded->header.random);
    Recorded->writer(VERSION);
    StreamHeader(Recorded->writer, Recorded->header);
}

// A recording that could not be written stays, so that the game can try another name.
void InputPlayback_Save(const char* fileName) {
    if (!Recorded) return DebugConsole.Output("Unable to find RecordBuffer, can't save recording\n");
    Recorded->running = false;
    IBuffer& buffer = Recorded->writer.Buffer();
    buffer.Poke(FRAMES_OFFSET, buffer_s32, RValue::Real(Recorded->header.frames));
    int length = 0;
    const OwnedBlock<uint8_t[]> packed = buffer.Compress(0, buffer.position, length);
    if (!packed) return DebugConsole.Output("Unable to Compress buffer\n");
    if (LoadSave_WriteFile(fileName, packed.get(), length)) Recorded.reset();
}

void InputPlayback_Play(const char* fileName) {
    if (Played) return DebugConsole.Output("Input already playing back\n");
    if (IsRecording()) return DebugConsole.Output("Input already recording, can't playback\n");
    auto file = LoadSave_ReadFile(fileName);
    if (!file) file = LoadSave_ReadSaveFile(fileName);
    try {
        if (!file) throw DamagedData("input playback", 0, "there is no such file");
        Played = Unpack(*file);
    } catch (const DamagedData&) {
        DebugConsole.Output("Unable to load file unable to playback input %s\n", fileName);
    }
    if (!Played) return;
    Random_RestoreState(Played->header.random);
    CarriedText = Played->header.text;
    DebugConsole.Output("Found input playback of %d frames \n", Played->header.frames);
}

void InputPlayback_Update() {
    if (IsRecording()) {
        ++Recorded->header.frames;
        StreamFrame(Recorded->writer, Recorded->header.flags, FrameInput);
    } else if (Played && !PlayFrame(*Played)) {
        EndPlayback();
    }
}

void InputPlayback_Shutdown() {
    Recorded.reset();
    Played.reset();
    CarriedText.clear();
}
