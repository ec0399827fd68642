// The built-in variables of the current room, its views and the backgrounds of rooms without layers. Without
// a room they read as -1, unless the table says otherwise, and writing them changes nothing.
#include <cmath>

#include "core/game_format.h"
#include "core/time/game_speed.h"
#include "graphics/view/view.h"
#include "room/builtin_tables.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "room/room_changes.h"
#include "script/errors.h"
#include "sprite/backgrounds.h"
#include "value/conversions.h"

namespace {

using Self = CInstance*; // nobody here cares who asks, except "layer"

// --- where a value lies; null without a room ---

template<class Value> Value* Find(Value CRoom::*field, int) {
    CRoom* room = Room_Current();
    return room ? &(room->*field) : nullptr;
}
bool* Find(bool RoomInstances::*field, int) {
    return CurrentInstances ? &(CurrentInstances->*field) : nullptr;
}
template<class Value> Value* Find(Value RoomView::*field, int arrayIndex) {
    CRoom* room = Room_Current();
    return room ? &(room->views[VariableIndex_Clamp(arrayIndex, ROOM_VIEWS)].*field) : nullptr;
}
template<class Value> Value* Find(Value RoomBackground::*field, int arrayIndex) {
    CRoom* room = Room_Current();
    return room ? &(room->backgrounds[VariableIndex_Clamp(arrayIndex, ROOM_BACKGROUNDS)].*field) : nullptr;
}

// --- how a number becomes what is stored ---

void Store(float& target, const RValue& value) { target = static_cast<float>(RValue_GetReal(value)); }
void Store(bool& target, const RValue& value) { target = VariableValue_IsOneOrMore(value); }
void Store(int32_t& target, const RValue& value) { target = VariableValue_Round(value); }
void Store(uint32_t& target, const RValue& value) {
    target = static_cast<uint32_t>(Real_ToInt64(std::nearbyint(RValue_GetReal(value))));
}

template<auto Field, int Missing = -1> bool Get(Self, int arrayIndex, RValue& result) {
    const auto* value = Find(Field, arrayIndex);
    result = RValue::Real(value ? static_cast<double>(*value) : Missing);
    return true;
}
template<auto Field> bool Set(Self, int arrayIndex, const RValue& value) {
    if (auto* target = Find(Field, arrayIndex)) Store(*target, value);
    return true;
}
// For what decides which part of the room is seen.
template<auto Field> bool SetVisiblePart(Self self, int arrayIndex, const RValue& value) {
    Set<Field>(self, arrayIndex, value);
    GR_InvalidateCullRect();
    return true;
}

// --- the room ---

bool GetRoom(Self, int, RValue& result) {
    result = RValue::Real(CurrentRoomIndex);
    return true;
}
bool SetRoom(Self, int, const RValue& value) {
    Room_RequestChange(VariableValue_Round(value));
    return true;
}
template<int32_t (*Read)()> bool GetFrom(Self, int, RValue& result) {
    result = RValue::Real(Read());
    return true;
}

bool GetCaption(Self, int, RValue& result) {
    const CRoom* room = Room_Current();
    result = RValue::String(room ? room->room_caption.c_str() : "");
    return true;
}
bool SetCaption(Self, int, const RValue& value) {
    if (CRoom* room = Room_Current()) room->room_caption = RValue_GetText(value);
    return true;
}

// In games with layers the speed belongs to the game as a whole.
bool GetSpeed(Self self, int, RValue& result) {
    if (!LayersEnabled) return Get<&CRoom::room_speed>(self, 0, result);
    result = RValue::Real(GameSpeed_GetFPS());
    return true;
}
bool SetSpeed(Self, int, const RValue& value) {
    const double speed = RValue_GetReal(value);
    if (VariableValue_Round(value) < 1) {
        Error_Raise("Trying to set the room speed to a value <= 0.");
        return false;
    }
    if (LayersEnabled)
        GameSpeed_SetFPS(speed);
    else if (CRoom* room = Room_Current())
        room->room_speed = Real_ToInt32(speed);
    return true;
}

bool GetCurrentView(Self, int, RValue& result) {
    result = RValue::Real(Room_Current() ? CurrentViewNumber : -1);
    return true;
}

template<int (CBackground::*Size)() const> bool GetBackgroundSize(Self, int arrayIndex, RValue& result) {
    const int32_t* index = Find(&RoomBackground::background_index, arrayIndex);
    const CBackground* background = index ? Background_Get(*index) : nullptr;
    result = RValue::Real(background ? (background->*Size)() : 0);
    return true;
}

// --- the layer of an instance ---

// Layers that were made for a depth have no number for game code.
bool GetLayer(CInstance* self, int, RValue& result) {
    const RoomLayer* layer =
        self->Has(INSTANCE_ON_LAYER) ? Layer_FindByID(Room_Current(), self->layer) : nullptr;
    result = RValue::Real(layer && !layer->managed ? layer->id : -1);
    return true;
}
bool SetLayer(CInstance* self, int, const RValue& value) {
    const int32_t id = Real_ToInt32(RValue_GetReal(value));
    if (!self->IsInCurrentRoom()) return true;
    CRoom* room = Room_Current();
    Layer_RemoveInstance(*room, *self);
    self->layer = id;
    if (RoomLayer* layer = Layer_FindByID(room, id)) Layer_AddInstance(*room, *layer, *self);
    return true;
}

// --- the table ---

using View = RoomView;
using Back = RoomBackground;

constexpr BuiltinVariableRow ROWS[] = {
    {"layer", GetLayer, SetLayer},

    {"room", GetRoom, SetRoom},
    {"room_first", GetFrom<Room_First>},
    {"room_last", GetFrom<Room_Last>},
    {"room_width", Get<&CRoom::room_width>, Set<&CRoom::room_width>},
    {"room_height", Get<&CRoom::room_height>, Set<&CRoom::room_height>},
    {"room_caption", GetCaption, SetCaption},
    {"room_speed", GetSpeed, SetSpeed},
    {"room_persistent", Get<&CRoom::persistent>, Set<&CRoom::persistent>},

    {"view_enabled", Get<&CRoom::view_enabled>, Set<&CRoom::view_enabled>},
    {"view_current", GetCurrentView},
    {"view_visible", Get<&View::view_visible>, Set<&View::view_visible>},
    {"view_xview", Get<&View::view_xview>, SetVisiblePart<&View::view_xview>},
    {"view_yview", Get<&View::view_yview>, SetVisiblePart<&View::view_yview>},
    {"view_wview", Get<&View::view_wview>, SetVisiblePart<&View::view_wview>},
    {"view_hview", Get<&View::view_hview>, SetVisiblePart<&View::view_hview>},
    {"view_xport", Get<&View::view_xport>, SetVisiblePart<&View::view_xport>},
    {"view_yport", Get<&View::view_yport>, SetVisiblePart<&View::view_yport>},
    {"view_wport", Get<&View::view_wport>, SetVisiblePart<&View::view_wport>},
    {"view_hport", Get<&View::view_hport>, SetVisiblePart<&View::view_hport>},
    {"view_angle", Get<&View::view_angle>, SetVisiblePart<&View::view_angle>},
    {"view_hborder", Get<&View::view_hborder>, Set<&View::view_hborder>},
    {"view_vborder", Get<&View::view_vborder>, Set<&View::view_vborder>},
    {"view_hspeed", Get<&View::view_hspeed>, Set<&View::view_hspeed>},
    {"view_vspeed", Get<&View::view_vspeed>, Set<&View::view_vspeed>},
    {"view_object", Get<&View::view_object>, Set<&View::view_object>},
    {"view_surface_id", Get<&View::view_surface_id>, Set<&View::view_surface_id>},
    {"view_camera", Get<&View::view_camera, 0>, Set<&View::view_camera>},

    {"background_color", Get<&CRoom::background_colour>, Set<&CRoom::background_colour>},
    {"background_colour", Get<&CRoom::background_colour>, Set<&CRoom::background_colour>},
    {"background_showcolor", Get<&CRoom::background_showcolour>, Set<&CRoom::background_showcolour>},
    {"background_showcolour", Get<&CRoom::background_showcolour>, Set<&CRoom::background_showcolour>},
    {"background_visible", Get<&Back::background_visible>, Set<&Back::background_visible>},
    {"background_foreground", Get<&Back::background_foreground>, Set<&Back::background_foreground>},
    {"background_index", Get<&Back::background_index>, Set<&Back::background_index>},
    {"background_x", Get<&Back::background_x>, Set<&Back::background_x>},
    {"background_y", Get<&Back::background_y>, Set<&Back::background_y>},
    {"background_width", GetBackgroundSize<&CBackground::GetWidth>},
    {"background_height", GetBackgroundSize<&CBackground::GetHeight>},
    {"background_htiled", Get<&Back::background_htiled>, Set<&Back::background_htiled>},
    {"background_vtiled", Get<&Back::background_vtiled>, Set<&Back::background_vtiled>},
    {"background_xscale", Get<&Back::background_xscale>, Set<&Back::background_xscale>},
    {"background_yscale", Get<&Back::background_yscale>, Set<&Back::background_yscale>},
    {"background_hspeed", Get<&Back::background_hspeed>, Set<&Back::background_hspeed>},
    {"background_vspeed", Get<&Back::background_vspeed>, Set<&Back::background_vspeed>},
    {"background_blend", Get<&Back::background_blend>, Set<&Back::background_blend>},
    {"background_alpha", Get<&Back::background_alpha>, Set<&Back::background_alpha>},
};

} // namespace

BuiltinVariableTable Room_Variables() { return ROWS; }
