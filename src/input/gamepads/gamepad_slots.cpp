#include "input/gamepads/gamepad_slots.h"

#include <algorithm>
#include <utility>

#include "core/consoles.h"
#include "graphics/device/device.h"
#include "host/os/process.h"
#include "input/gamepads/gamepad_mappings.h"

bool RawGamepadsOff = false;

namespace {

constexpr int STANDARD_SLOTS = 4, RAW_SLOTS = 8;

struct Slot {
    CGamepad pad;
    std::unique_ptr<HostGamepad> device;
};

// Never destroyed: when the process ends, the host may be gone before it.
std::vector<Slot>& Slots = *new std::vector<Slot>;
std::vector<int> FreeRawSlots; // the next device takes the last one
bool Supported = false, Warned = false;
bool StandardPadsRead = false;

void SetCount(int count) {
    DebugConsole.Output("Attempting to set gamepadcount to %d\n", count);
    Slots.clear();
    FreeRawSlots.clear();
    for (int slot = 0; slot < count; ++slot)
        Slots.push_back({slot < STANDARD_SLOTS ? CGamepad(slot, 16, 4) : CGamepad(slot, 128, 40)});
    for (int slot = count - 1; slot >= STANDARD_SLOTS; --slot)
        FreeRawSlots.push_back(slot);
}

// --- coming and going --------------------------------------------------------------------------------------

// Games tell the kinds apart by these texts.
const char* DescribeStandard(HostGamepadKind kind) {
    constexpr const char* TEXTS[] = {"XInput STANDARD GAMEPAD", "XInput WHEEL",      "XInput ARCADE STICK",
                                     "XInput FLIGHT STICK",     "XInput DANCE PAD",  "XInput GUITAR",
                                     "XInput DRUM KIT",         "XInput ARCADE PAD", "XInput device"};
    return TEXTS[int(kind)];
}

void PlugStandard(Slot& slot, std::unique_ptr<HostGamepad> device) {
    slot.pad.description = DescribeStandard(device->Kind());
    slot.pad.SetConnected(true);
    slot.device = std::move(device);
}

// It counts as connected once it has been read.
void PlugRaw(Slot& slot, std::unique_ptr<HostGamepad> device) {
    CGamepad& pad = slot.pad;
    pad.guid = GamepadMapping_Guid(device->Vendor(), device->Product());
    pad.mapping = GamepadMapping_Find(pad.guid);
    if (const auto hosts = pad.mapping ? nullptr : GamepadMapping_Parse(device->Mapping())) {
        hosts->guid = pad.guid;
        hosts->platform = GamepadMapping::WINDOWS; // so that a game can add its text to the list
        pad.mapping = hosts;
    }
    pad.description = pad.mapping ? pad.mapping->name : device->Name();
    slot.device = std::move(device);
}

// One for which there is no slot is looked at again when another one has gone.
void Plug(std::unique_ptr<HostGamepad> device) {
    if (device->IsKnown()) {
        if (!StandardPadsRead) return;
        for (int slot = 0; slot < STANDARD_SLOTS; ++slot)
            if (!Slots[slot].device) return PlugStandard(Slots[slot], std::move(device));
    }
    if (FreeRawSlots.empty()) return;
    PlugRaw(Slots[FreeRawSlots.back()], std::move(device));
    FreeRawSlots.pop_back();
}

void UnplugLostDevices() {
    for (int index = 0; index < Gamepad_Count(); ++index) {
        Slot& slot = Slots[index];
        if (!slot.device || slot.device->IsAttached()) continue;
        if (index >= STANDARD_SLOTS) {
            constexpr unsigned INPUT_LOST = 0x8007001E;
            DebugConsole.Output("Lost device -> %s - %08x\n", slot.device->Name().c_str(), INPUT_LOST);
            FreeRawSlots.push_back(index);
        }
        slot.pad.description.clear();
        slot.pad.SetConnected(false);
        slot.device.reset();
    }
}

bool HasSlot(int number) {
    return std::ranges::any_of(
        Slots, [=](const Slot& slot) { return slot.device && slot.device->Number() == number; });
}

// --- reading -----------------------------------------------------------------------------------------------

HostGamepadState Reading, Mapped; // kept for their memory

void ReadStandard(Slot& slot) {
    slot.device->ReadStandard(Reading);
    slot.pad.Update(Reading);
    slot.device->Rumble(slot.pad.vibrationLeft, slot.pad.vibrationRight);
}

void ReadRaw(Slot& slot) {
    slot.device->ReadRaw(Reading);
    if (slot.pad.mapping) slot.pad.mapping->Apply(Reading, Mapped);
    slot.pad.Update(slot.pad.mapping ? Mapped : Reading);
    slot.pad.SetConnected(true);
}

} // namespace

void Gamepad_Init(bool gameReadsStandardPads) {
    GamepadMapping_LoadAll();
    Supported = Host_StartGamepads();
    Warned = false;
    StandardPadsRead = gameReadsStandardPads;
    SetCount(STANDARD_SLOTS + (RawGamepadsOff ? 0 : RAW_SLOTS));
    Gamepad_Rescan();
}

void Gamepad_Shutdown() {
    if (!Slots.empty()) SetCount(0);
    Supported = false;
}

void Gamepad_Rescan() {
    if (!Supported) return;
    UnplugLostDevices();
    for (int number : Host_ListGamepads())
        if (auto device = HasSlot(number) ? nullptr : HostGamepad::Open(number)) Plug(std::move(device));
}

void Gamepad_Update() {
    const bool playerIsElsewhere = !GameDisplay.focused && Host_HasDisplay();
    if (playerIsElsewhere || std::ranges::none_of(Slots, [](const Slot& slot) { return bool(slot.device); }))
        return;
    Host_PollGamepads();
    UnplugLostDevices();
    for (int slot = 0; slot < Gamepad_Count(); ++slot)
        if (Slots[slot].device) (slot < STANDARD_SLOTS ? ReadStandard : ReadRaw)(Slots[slot]);
}

void Gamepad_RepostConnected() {
    for (const Slot& slot : Slots)
        if (slot.pad.IsConnected()) slot.pad.PostConnection();
}

bool Gamepad_IsSupported() { return Supported; }

void Gamepad_WarnIfUnsupported() {
    if (!Supported && !std::exchange(Warned, true))
        OutputConsole.Output("!!!!! %s not found. Gamepad support disabled\n", "xinput1_3.dll");
}

int Gamepad_Count() { return int(Slots.size()); }
CGamepad* Gamepad_Get(int slot) { return slot >= 0 && slot < Gamepad_Count() ? &Slots[slot].pad : nullptr; }

// --- the codes of game code --------------------------------------------------------------------------------

namespace {

template<int Count> int MapCode(int slot, int code, int first, const int (&inStandardSlots)[Count]) {
    constexpr int FIRST_CODE = 32768;
    if (code < FIRST_CODE) return code;
    const bool known = code >= first && code < first + Count;
    if (slot >= STANDARD_SLOTS) return known ? code - first : code;
    return known ? inStandardSlots[code - first] : 0;
}

} // namespace

int Gamepad_MapButton(int slot, int code) {
    constexpr int BUTTONS[GAMEPAD_BUTTONS] = {12, 13, 14, 15, 8, 9, 10, 11, 5, 4, 6, 7, 0, 1, 2, 3};
    return MapCode(slot, code, GAMEPAD_FIRST_BUTTON, BUTTONS);
}

// The standard layout counts upwards, games count downwards.
int Gamepad_MapAxis(int slot, int code) {
    constexpr int AXES[GAMEPAD_AXES] = {0, 1 | GAMEPAD_NEGATED, 2, 3 | GAMEPAD_NEGATED};
    return MapCode(slot, code, GAMEPAD_FIRST_AXIS, AXES);
}
