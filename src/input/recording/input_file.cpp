#include "input/recording/input_file.h"

#include <algorithm>
#include <vector>

#include "core/byte_reader.h"
#include "core/consoles.h"
#include "host/os/files.h"
#include "input/io_state.h"

InputFileNames InputFiles;

namespace {

constexpr size_t FRAME_BYTES = 5146;
constexpr size_t KEY_STRING_PLACES = 1025; // the last one is always 0

HostFile File;

class FrameWriter {
  public:
    void Number(int32_t number) {
        for (int shift = 0; shift < 32; shift += 8)
            bytes.push_back(uint8_t(number >> shift));
    }
    void Flag(bool flag) { bytes.push_back(flag); }
    void Text(const std::u32string& text) {
        for (size_t place = 0; place < KEY_STRING_PLACES; ++place)
            Number(place < text.size() ? text[place] : 0);
    }

    std::vector<uint8_t> bytes;
};

class FrameReader {
  public:
    explicit FrameReader(std::span<const uint8_t> frame) : bytes(frame, "recorded input") {}

    template<class Kind> void Number(Kind& number) { number = Kind(bytes.ReadInt32()); }
    template<class Bit> void Flag(Bit&& flag) { flag = bytes.ReadUInt8() != 0; }
    void Text(std::u32string& text) {
        text.resize(KEY_STRING_PLACES);
        for (char32_t& character : text)
            Number(character);
        text.resize(std::min(text.find(U'\0'), KEY_STRING_PLACES - 1));
    }

  private:
    ByteReader bytes;
};

template<class Stream, size_t Count> void StreamFlags(Stream& stream, std::bitset<Count>& flags) {
    for (size_t index = 0; index < Count; ++index)
        stream.Flag(flags[index]);
}

template<class Stream> void StreamFrame(Stream& stream, HostPoint onDesktop) {
    using Buttons = SwitchStates<INPUT_BUTTONS>;
    KeyboardState& keyboard = FrameInput.keyboard;
    stream.Number(keyboard.lastchar);
    stream.Text(FrameInput.keyString);
    stream.Number(keyboard.lastkey);
    stream.Number(keyboard.key);
    for (auto* keys : {&keyboard.keys.down, &keyboard.keys.released, &keyboard.keys.pressed})
        StreamFlags(stream, *keys);
    for (auto button : {&MouseState::lastbutton, &MouseState::button})
        for (MouseState& device : FrameInput.devices)
            stream.Number(device.*button);
    for (auto buttons : {&Buttons::down, &Buttons::released, &Buttons::pressed})
        for (MouseState& device : FrameInput.devices)
            StreamFlags(stream, device.buttons.*buttons);
    for (auto wheel : {&MouseState::wheelUp, &MouseState::wheelDown})
        for (MouseState& device : FrameInput.devices)
            stream.Flag(device.*wheel);
    for (HostPoint* place : {&onDesktop, &FrameInput.positions[0]}) {
        stream.Number(place->x);
        stream.Number(place->y);
    }
}

} // namespace

void InputFile_Open() {
    InputFile_Close();
    const std::string& name = InputFile_IsPlayedBack() ? InputFiles.playback : InputFiles.record;
    if (name.empty()) return;
    if (const HostResult opened = File.Open(name, InputFile_IsPlayedBack() ? "rb" : "w+b"); !opened)
        DebugConsole.Output("The input file %s does not open: %s\n", name.c_str(), opened.Text().c_str());
}

void InputFile_Close() { File = {}; } // every frame was flushed

void InputFile_ReadFrame() {
    uint8_t frame[FRAME_BYTES];
    size_t length = 0;
    if (!File.IsOpen() || !File.Read(frame, sizeof frame, length) || length < sizeof frame)
        return InputFile_Close();
    FrameReader reader(frame);
    StreamFrame(reader, {}); // nobody asks where on the desktop it was
}

void InputFile_WriteFrame() {
    if (!File.IsOpen() || InputFile_IsPlayedBack()) return;
    FrameWriter writer;
    StreamFrame(writer, Host_GetMousePosition());
    if (File.Write(writer.bytes.data(), writer.bytes.size()) && File.Flush()) return;
    DebugConsole.Output("The input cannot be written to %s: the recording ends here\n",
                        InputFiles.record.c_str());
    InputFile_Close();
}
