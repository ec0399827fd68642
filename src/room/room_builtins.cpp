// Rooms as game code sees them. Requests for another room take effect at the end of the frame. Everything
// else reads and changes templates, which shows when a room is next entered afresh.
#include "room/builtin_tables.h"
#include "room/room_changes.h"
#include "room/rooms.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

// After the other arguments, whose conversion may run game code that replaces the room.
CRoom* RoomFrom(const RValue* args) { return Room_Get(Arg_GetInt32(args, 0)); }
RoomView* ViewFrom(const RValue* args) {
    const int32_t view = Arg_GetInt32(args, 1);
    CRoom* room = RoomFrom(args);
    return room && view >= 0 && view < ROOM_VIEWS ? &room->views[view] : nullptr;
}

// --- from room to room -------------------------------------------------------------------------------------

void room_goto(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Room_RequestChange(Arg_GetInt32(args, 0));
}
template<void (*Request)()> void CallRequest(RValue&, CInstance*, CInstance*, int, RValue*) { Request(); }

void room_next(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int32_t index = Arg_GetInt32(args, 0);
    result = RValue::Real(Room_Exists(index) && index != Room_Last() ? Room_Next(index) : -1);
}
void room_previous(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int32_t index = Arg_GetInt32(args, 0);
    result = RValue::Real(Room_Exists(index) && index != Room_First() ? Room_Previous(index) : -1);
}

// --- the table of rooms ------------------------------------------------------------------------------------

void room_exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(RoomFrom(args) != nullptr);
}
void room_get_name(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::String(Room_Name(Arg_GetInt32(args, 0)));
}
void room_add(RValue& result, CInstance*, CInstance*, int, RValue*) { result = RValue::Real(Room_Add()); }
void room_duplicate(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Room_Duplicate(Arg_GetInt32(args, 0)));
}
void room_assign(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (!Room_Assign(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1))) Error_Raise("Error assigning a room.");
}

void room_instance_add(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 1), y = Arg_GetFloat(args, 2);
    const int32_t object = Arg_GetInt32(args, 3);
    CRoom* room = RoomFrom(args);
    result = RValue::Real(room ? room->AddInstanceRecord(x, y, object) : -1);
}

// These have never done anything, and games rely on that.
void DoNothing(RValue&, CInstance*, CInstance*, int, RValue*) {}

// --- what a room is like -----------------------------------------------------------------------------------

template<int32_t CRoom::*Field> void SetNumber(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t number = Arg_GetInt32(args, 1);
    if (CRoom* room = RoomFrom(args)) room->*Field = number;
}
void room_set_persistent(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const bool on = Arg_GetBool(args, 1);
    if (CRoom* room = RoomFrom(args)) room->persistent = on;
}
void room_set_view_enabled(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const bool on = Arg_GetBool(args, 1);
    if (CRoom* room = RoomFrom(args)) room->view_enabled = on;
}
void room_set_caption(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const char* caption = Arg_GetString(args, 1);
    if (CRoom* room = RoomFrom(args)) room->room_caption = caption;
}
void room_set_background_colour(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const uint32_t colour = Arg_GetUint32(args, 1);
    const bool isShown = Arg_GetBool(args, 2);
    CRoom* room = RoomFrom(args);
    if (!room) return;
    room->background_colour = colour;
    room->background_showcolour = isShown;
}

// --- views -------------------------------------------------------------------------------------------------

void room_get_camera(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const RoomView* view = ViewFrom(args);
    result = RValue::Real(view ? view->view_camera : -1);
}
void room_set_camera(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t camera = Arg_GetInt32(args, 2);
    if (RoomView* view = ViewFrom(args)) view->view_camera = camera;
}
void room_get_viewport(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    RoomView none{};
    none.view_wport = none.view_hport = 0;
    const RoomView* view = ViewFrom(args);
    const RoomView& port = view ? *view : none;
    const double numbers[] = {double(port.view_visible), double(port.view_xport), double(port.view_yport),
                              double(port.view_wport), double(port.view_hport)};
    Array_CreateFromReals(result, 5, numbers);
}
void room_set_viewport(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const bool isVisible = Arg_GetBool(args, 2);
    const int32_t x = Arg_GetInt32(args, 3), y = Arg_GetInt32(args, 4), width = Arg_GetInt32(args, 5),
                  height = Arg_GetInt32(args, 6);
    RoomView* view = ViewFrom(args);
    if (!view) return;
    view->view_visible = isVisible;
    view->view_xport = x;
    view->view_yport = y;
    view->view_wport = width;
    view->view_hport = height;
}

// --- the table ---------------------------------------------------------------------------------------------

constexpr BuiltinRow TABLE[] = {
    {"room_goto", room_goto, 1},
    {"room_goto_next", CallRequest<Room_GotoNext>, 0},
    {"room_goto_previous", CallRequest<Room_GotoPrevious>, 0},
    {"room_restart", CallRequest<Room_RequestRestart>, 0},
    {"room_next", room_next, 1},
    {"room_previous", room_previous, 1},

    {"room_exists", room_exists, 1},
    {"room_get_name", room_get_name, 1},
    {"room_add", room_add, 0},
    {"room_duplicate", room_duplicate, 1},
    {"room_assign", room_assign, 2},
    {"room_instance_add", room_instance_add, 4},
    {"room_instance_clear", DoNothing, 1},

    {"room_set_width", SetNumber<&CRoom::room_width>, 2},
    {"room_set_height", SetNumber<&CRoom::room_height>, 2},
    {"room_set_caption", room_set_caption, 2},
    {"room_set_persistent", room_set_persistent, 2},
    {"room_set_view_enabled", room_set_view_enabled, 2},
    {"room_set_background_colour", room_set_background_colour, 3},
    {"room_set_background_color", room_set_background_colour, 3},

    {"room_get_camera", room_get_camera, 2},
    {"room_set_camera", room_set_camera, 3},
    {"room_get_viewport", room_get_viewport, 2},
    {"room_set_viewport", room_set_viewport, 7},

    {"transition_define", Builtin_Answer<-1>, 2},
    {"transition_exists", Builtin_Answer<-1>, 1},
};

} // namespace

BuiltinTable Room_Builtins() { return TABLE; }
