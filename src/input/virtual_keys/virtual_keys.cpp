#include "input/virtual_keys/virtual_keys.h"

#include <algorithm>

#include "data/save_stream.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/window/window_services.h"
#include "input/io_state.h"
#include "room/cameras/gui_transform.h"
#include "value/conversions.h"

VirtualKeyTable VirtualKeys;

namespace {

constexpr size_t KEYS_THAT_REACT = 32;
std::bitset<KEYS_THAT_REACT> TouchedBefore;

int32_t WrappedSum(int32_t first, int32_t second) { return int32_t(int64_t(first) + second); }

} // namespace

int VirtualKeys_Add(int32_t x, int32_t y, int32_t width, int32_t height, int32_t key) {
    const auto free = std::ranges::find_if(
        VirtualKeys, [](const VirtualKey& entry) { return !(entry.flags & entry.IN_USE); });
    if (free == VirtualKeys.end()) return -1;
    *free = {VirtualKey::IN_USE, x, y, WrappedSum(x, width), WrappedSum(y, height), width, height, {}, key};
    return int(free - VirtualKeys.begin()) + 1;
}

void VirtualKeys_ResetPressed() { TouchedBefore.reset(); }

void VirtualKeys_FreeAll() {
    VirtualKeys = {};
    VirtualKeys_ResetPressed();
}

// --- touching ----------------------------------------------------------------------------------------------

namespace {

bool Covers(const VirtualKey& entry, GuiPoint point) {
    const int32_t x = Real_ToInt32(point.x), y = Real_ToInt32(point.y);
    return x >= entry.x && x < entry.right && y >= entry.y && y < entry.bottom;
}

// The first frame of a touch is "pressed" without "down".
template<size_t Count> void Press(SwitchStates<Count>& states, int number, bool touched, bool before) {
    if (touched || before) (!touched ? states.released : before ? states.down : states.pressed).set(number);
}

} // namespace

void VirtualKeys_Update(std::optional<HostPoint> touch) {
    if (!touch && TouchedBefore.none()) return;
    for (size_t index = 0; index < KEYS_THAT_REACT; ++index) {
        const VirtualKey& entry = VirtualKeys[index];
        const bool inUse = entry.flags & VirtualKey::IN_USE;
        const bool before = inUse && TouchedBefore[index];
        const bool touched = inUse && touch && Covers(entry, GUI_TransformPoint(*touch));
        TouchedBefore[index] = touched;
        if (entry.key != 0 && Input_IsKey(entry.key))
            Press(FrameInput.keyboard.keys, entry.key, touched, before);
        else if (entry.key == 0 && Input_IsButton(entry.button))
            Press(FrameInput.devices[0].buttons, entry.button - 1, touched, before);
    }
}

// --- drawing -----------------------------------------------------------------------------------------------

namespace {

bool IsVisible(const VirtualKey& entry) { return entry.flags & VirtualKey::VISIBLE; }

// Along one side of the window, which has a bar of the same width at both ends.
float ToWindow(int32_t place, int32_t guiSize, int windowSize, int bar) {
    return float(place) / float(guiSize > 0 ? guiSize : windowSize) * float(windowSize - 2 * bar) +
           float(bar);
}

void Draw(const VirtualKey& entry, const WindowRectangle& picture) {
    const auto corner = [&](int32_t x, int32_t y) {
        return TexturedVertex{.colour = 0xFFFFFFFF,
                              .x = ToWindow(x, Gui.guiWidth, Window_GetWidth(), picture.left),
                              .y = ToWindow(y, Gui.guiHeight, Window_GetHeight(), picture.top),
                              .z = 0.5f};
    };
    const TexturedVertex corners[] = {corner(entry.x, entry.y),          corner(entry.right, entry.y),
                                      corner(entry.right, entry.bottom), corner(entry.right, entry.bottom),
                                      corner(entry.x, entry.bottom),     corner(entry.x, entry.y)};
    std::ranges::copy(corners, static_cast<TexturedVertex*>(VertexBuilder_Alloc(
                                   TRIANGLE_LIST, nullptr, FORMAT_TEXTURED, std::size(corners))));
}

} // namespace

void VirtualKeys_Draw() {
    if (std::ranges::none_of(VirtualKeys, IsVisible)) return;
    GR_PushOverlayState();
    const WindowRectangle picture = AppSurface_GetPosition();
    for (const VirtualKey& entry : VirtualKeys)
        if (IsVisible(entry)) Draw(entry, picture);
    GR_PopOverlayState();
}

// --- saved games -------------------------------------------------------------------------------------------

namespace {

constexpr int32_t SAVE_VERSION = 852;
constexpr size_t SAVED_BYTES = 44;

template<class Stream> void StreamNumbers(Stream& stream, VirtualKey& entry) {
    stream(entry.x, entry.y, entry.right, entry.bottom, entry.width, entry.height, entry.carried[0],
           entry.carried[1], entry.key, entry.button);
}

} // namespace

void VirtualKeys_Save(SaveWriter& writer) {
    writer(SAVE_VERSION);
    writer.Count(VirtualKeys.size());
    int16_t index = 0;
    for (VirtualKey& entry : VirtualKeys) {
        writer(entry.flags, index++);
        StreamNumbers(writer, entry);
    }
}

VirtualKeyTable VirtualKeys_Load(SaveReader& reader) {
    if (reader.ReadInt32() != SAVE_VERSION) reader.Fail("it is of another version");
    VirtualKeyTable table;
    const size_t count = reader.ReadCount(SAVED_BYTES);
    if (count > table.size()) reader.Fail("there are too many virtual keys");
    for (VirtualKey& entry : std::span(table).first(count)) {
        entry.flags = reader.ReadInt16();
        reader.ReadInt16(); // its place in the table
        StreamNumbers(reader, entry);
    }
    return table;
}
