#include "rollback/input_records.h"

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "core/consoles.h"
#include "graphics/window/window_services.h"
#include "rollback/input_devices.h"
#include "script/errors.h"
#include "script/methods.h"
#include "script/variables.h"
#include "session/game_input.h"
#include "value/conversions.h"
#include "value/ref_array.h"

namespace {

constexpr int TRIGGER_STEPS = 250, AXIS_STEPS = 500;

int BitsFor(InputSource source) {
    if (InputSource_IsSwitch(source)) return 1;
    return source == InputSource::padTrigger ? 8 : source == InputSource::padAxis ? 9 : 14;
}

struct RollbackInputDef {
    std::string label;
    int32_t constant;
    int firstBit = 0; // in a record
    InputSource source = InputSource_Of(constant);
    int width = BitsFor(source);
};

using Bytes = std::vector<uint8_t>;

struct InputDefinition {
    std::vector<RollbackInputDef> entries;
    std::map<int, std::vector<RollbackInputDef>> mocks;
    int bits = 0; // of one record

    int RecordSize() const { return (bits + 7) / 8; }
} Defined;

struct InputRecords {
    InputDefinition definition;
    int playerCount = 0;
    Bytes local;
    Bytes frame, last, current, previous; // of all players
} Inputs;

void Append(const std::string& label, int32_t constant) {
    Defined.entries.push_back({label, constant, Defined.bits});
    Defined.bits += Defined.entries.back().width;
}

} // namespace

// --- the definition ----------------------------------------------------------------------------------------

namespace {

void DefineOne(const char* label, const RValue& value) {
    if (RValue_GetKind(value) != VALUE_REAL)
        return Error_Raise("Input definition with label %s is not a real value or array of reals", label);
    const int32_t constant = Real_ToInt32(value.real);
    if (std::ranges::count(Defined.entries, constant, &RollbackInputDef::constant))
        return Error_Raise("Input definition contains constant %d twice which is not allowed", constant);
    if (Defined.bits + BitsFor(InputSource_Of(constant)) > 8 * GAMEINPUT_MAX_BYTES)
        return Error_Raise("Input definition needs more than %d bytes which is not allowed",
                           GAMEINPUT_MAX_BYTES);
    Append(label, constant);
    DebugConsole.Output("Pushing '%s' with keycode '%d' to input definition, size %d bits.\n", label,
                        constant, Defined.bits);
}

} // namespace

void RollbackInput_Define(const WZObjectBase& labels) {
    if (!labels.Variables()) return Error_Raise("Empty input definition");
    Defined.entries.clear();
    Defined.bits = 0;
    for (const VariableMap::Entry& variable : *labels.Variables()) {
        const char* label = Code_Variable_GetName(variable.key);
        const RValue& value = *variable.value;
        if (RValue_GetKind(value) == VALUE_ARRAY) {
            for (int index = 0; value.array && index < value.array->length; ++index)
                DefineOne(label, value.array->items[index]);
        } else if (RValue_GetKind(value) != VALUE_UNSET) {
            DefineOne(label, value);
        }
    }
}

void RollbackInput_DefineMock(int player, const WZObjectBase& labels) {
    if (!labels.Variables()) return Error_Raise("Empty mock input definition for player_id %d", player);
    std::vector<RollbackInputDef> mock;
    for (const VariableMap::Entry& variable : *labels.Variables()) {
        const RValue& value = *variable.value;
        if (RValue_GetKind(value) == VALUE_UNSET) continue;
        if (RValue_GetKind(value) != VALUE_REAL) Error_Raise("Mock definition contains non-real value");
        mock.push_back({Code_Variable_GetName(variable.key), RValue_ToInt32(value)});
        DebugConsole.Output("Pushing '%s' with keycode '%d' to mock input definition for player_id %d.\n",
                            mock.back().label.c_str(), mock.back().constant, player);
    }
    Defined.mocks[player] = std::move(mock);
}

void RollbackInput_SetDefaults() {
    constexpr std::pair<const char*, int> DEFAULTS[] = {
        {"w", 'W'}, {"a", 'A'},     {"s", 'S'}, {"d", 'D'},   {"z", 'Z'},   {"x", 'X'},
        {"c", 'C'}, {"space", ' '}, {"up", 38}, {"left", 37}, {"down", 40}, {"right", 39}};
    if (!Defined.entries.empty()) return;
    for (const auto& [label, key] : DEFAULTS)
        Append(label, key);
}

void RollbackInput_ForgetDefinition() { Defined = {}; }
int RollbackInput_Size() { return Defined.RecordSize(); }

// --- the records -------------------------------------------------------------------------------------------

namespace {

// A value's highest bit comes first, though bytes fill from their lowest.
void WriteEntry(Bytes& record, const RollbackInputDef& entry, int value) {
    for (int bit = entry.firstBit, left = entry.width; left > 0; ++bit)
        record[bit / 8] |= static_cast<uint8_t>((value >> --left & 1) << bit % 8);
}

int ReadEntry(const uint8_t* record, const RollbackInputDef& entry) {
    int value = 0;
    for (int bit = entry.firstBit; bit < entry.firstBit + entry.width; ++bit)
        value = value << 1 | (record[bit / 8] >> bit % 8 & 1);
    return value;
}

int ReadDevice(const RollbackInputDef& entry) {
    if (InputSource_IsSwitch(entry.source)) return InputDevices_ReadSwitch(entry.constant).down;
    if (InputSource_IsMouseX(entry.source)) return Window_MouseGetX();
    if (InputSource_IsMouseY(entry.source)) return Window_MouseGetY();
    const float value = InputDevices_ReadAnalog(entry.constant).value_or(0); // without a pad all is at rest
    return Real_ToInt32(entry.source == InputSource::padTrigger ? value * TRIGGER_STEPS
                                                                : (value + 1) * AXIS_STEPS * 0.5f);
}

} // namespace

void RollbackInput_Allocate(int playerCount) {
    Inputs.definition = Defined;
    Inputs.playerCount = playerCount;
    const size_t size = size_t(playerCount) * Inputs.definition.RecordSize();
    for (Bytes* block : {&Inputs.frame, &Inputs.last, &Inputs.current, &Inputs.previous})
        if (block->size() != size) block->assign(size, 0);
}

void RollbackInput_Clear() { Inputs = {}; }

std::span<const uint8_t> RollbackInput_ReadLocal() {
    Inputs.local.assign(Inputs.definition.RecordSize(), 0);
    for (const RollbackInputDef& entry : Inputs.definition.entries) {
        const int highest = (1 << entry.width) - 1; // the mouse can be anywhere outside the window
        WriteEntry(Inputs.local, entry, std::clamp(ReadDevice(entry), 0, highest));
    }
    return Inputs.local;
}

std::span<uint8_t> RollbackInput_FrameInputs() { return Inputs.frame; }
std::span<uint8_t> RollbackInput_LastInputs() { return Inputs.last; }

void RollbackInput_ShiftFrames() {
    Inputs.previous = Inputs.last;
    Inputs.current = Inputs.last = Inputs.frame;
}

// --- as game code sees them --------------------------------------------------------------------------------

namespace {

// Of several entries with one label, the first that is not at rest counts.
void RollbackInput_SetIfZero(WZObjectBase& inputs, const std::string& name, double value) {
    RValue& cell = inputs.GetVarByName(name.c_str());
    if (cell.kind == VALUE_REAL && cell.real != 0) return;
    cell = RValue::Real(value);
    cell.flags = PROPERTY_NORMAL;
}

// 0 when the game has not asked for it.
int ReadMouse(const uint8_t* record, bool (*isWanted)(InputSource)) {
    const auto entry = std::ranges::find_if(Inputs.definition.entries, isWanted, &RollbackInputDef::source);
    return entry == Inputs.definition.entries.end() ? 0 : ReadEntry(record, *entry);
}

double Decode(const uint8_t* record, const RollbackInputDef& entry) {
    const double value = ReadEntry(record, entry);
    if (InputSource_IsSwitch(entry.source)) return value;
    if (entry.source == InputSource::padTrigger) return value / TRIGGER_STEPS;
    if (entry.source == InputSource::padAxis) return value / AXIS_STEPS * 2 - 1;
    if (entry.source == InputSource::windowX || entry.source == InputSource::windowY) return value;
    return InputSource_MouseCoordinate(entry.source, ReadMouse(record, InputSource_IsMouseX),
                                       ReadMouse(record, InputSource_IsMouseY));
}

void AddRecorded(WZObjectBase& inputs, const RollbackInputDef& entry, int player) {
    const size_t offset = size_t(player) * Inputs.definition.RecordSize();
    const double value = Decode(&Inputs.current[offset], entry);
    RollbackInput_SetIfZero(inputs, entry.label, value);
    if (!InputSource_IsSwitch(entry.source)) return;
    const bool isDown = value != 0, wasDown = ReadEntry(&Inputs.previous[offset], entry);
    RollbackInput_SetIfZero(inputs, entry.label + "_pressed", isDown && !wasDown);
    RollbackInput_SetIfZero(inputs, entry.label + "_released", !isDown && wasDown);
}

void AddMocked(WZObjectBase& inputs, const RollbackInputDef& entry) {
    const char* label = entry.label.c_str();
    if (InputSource_IsSwitch(entry.source)) {
        const SwitchReading reading = InputDevices_ReadSwitch(entry.constant);
        inputs.AddBool(label, reading.down, PROPERTY_NORMAL);
        inputs.AddBool((entry.label + "_pressed").c_str(), reading.pressed, PROPERTY_NORMAL);
        inputs.AddBool((entry.label + "_released").c_str(), reading.released, PROPERTY_NORMAL);
    } else if (InputSource_IsMouseX(entry.source) || InputSource_IsMouseY(entry.source)) {
        inputs.AddInt(label,
                      InputSource_MouseCoordinate(entry.source, Window_MouseGetX(), Window_MouseGetY()),
                      PROPERTY_NORMAL);
    } else if (const std::optional<float> value = InputDevices_ReadAnalog(entry.constant)) {
        inputs.AddReal(label, *value, PROPERTY_NORMAL);
    }
}

} // namespace

WZObjectBase* RollbackInput_GetPlayer(int player, bool syncTest) {
    RValue inputs;
    Struct_NewValue(inputs);
    if (player < 0 || player >= Inputs.playerCount) {
        Error_Raise("Input player_id %d is out of range.", player);
        return inputs.object;
    }
    for (const RollbackInputDef& entry : Inputs.definition.entries)
        AddRecorded(*inputs.object, entry, player);
    if (const auto mock = Inputs.definition.mocks.find(player);
        syncTest && mock != Inputs.definition.mocks.end())
        for (const RollbackInputDef& entry : mock->second)
            AddMocked(*inputs.object, entry);
    return inputs.object;
}
