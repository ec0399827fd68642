// The game's window as game code reads and changes it.
#include "graphics/device/device.h"
#include "graphics/window/window_services.h"
#include "script/builtin_parameters.h"
#include "system/builtin_tables.h"
#include "value/ref_array.h"

namespace {

void SetCaption(std::string_view text) { Window_SetCaption(text.data(), false); }
uint32_t GetColour() { return static_cast<uint32_t>(Window_GetColour()); }
void SetColour(int32_t colour) { Window_SetColour(static_cast<uint32_t>(colour)); }
bool HasFocus() { return GameDisplay.window && Host_WindowHasFocus(GameDisplay.window); }

template<int (*Read)(uint32_t view)> int MouseInView(int32_t view) {
    return Read(static_cast<uint32_t>(view));
}
template<int (*Read)(int device)> int MouseInViews() { return Read(0); }

void GetVisibleRects(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const double corners[] = {Arg_GetReal(args, 0), Arg_GetReal(args, 1), Arg_GetReal(args, 2),
                              Arg_GetReal(args, 3)};
    std::vector<double> numbers;
    for (const VisibleRectangle& part :
         Window_GetVisibleRects(corners[0], corners[1], corners[2], corners[3])) {
        numbers.insert(numbers.end(), std::begin(part.visible), std::end(part.visible));
        numbers.insert(numbers.end(), std::begin(part.screen), std::end(part.screen));
    }
    Array_CreateFromReals(result, static_cast<int>(numbers.size()), numbers.data());
}

void GetHandle(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Ptr(GameDisplay.window);
}
void GetDevice(RValue& result, CInstance*, CInstance*, int, RValue*) { result = RValue::Ptr(GR_Device()); }

constexpr BuiltinRow ROWS[] = {
    {"window_center", PlainRoutine<Window_Center>, 0},
    {"window_get_caption", PlainRoutine<Window_GetCaption>, 0},
    {"window_set_caption", PlainRoutine<SetCaption>, 1},
    {"window_get_color", PlainRoutine<GetColour>, 0},
    {"window_get_colour", PlainRoutine<GetColour>, 0},
    {"window_set_color", PlainRoutine<SetColour>, 1},
    {"window_set_colour", PlainRoutine<SetColour>, 1},
    {"window_get_cursor", PlainRoutine<Window_GetCursor>, 0},
    {"window_set_cursor", PlainRoutine<Window_SetCursor>, 1},
    {"window_get_fullscreen", PlainRoutine<Window_GetFullscreen>, 0},
    {"window_set_fullscreen", PlainRoutine<Window_SetFullscreen>, 1},
    {"window_get_width", PlainRoutine<Window_GetWidth>, 0},
    {"window_get_height", PlainRoutine<Window_GetHeight>, 0},
    {"window_get_x", PlainRoutine<Window_GetX>, 0},
    {"window_get_y", PlainRoutine<Window_GetY>, 0},
    {"window_set_min_width", PlainRoutine<Window_SetMinWidth>, 1},
    {"window_set_max_width", PlainRoutine<Window_SetMaxWidth>, 1},
    {"window_set_min_height", PlainRoutine<Window_SetMinHeight>, 1},
    {"window_set_max_height", PlainRoutine<Window_SetMaxHeight>, 1},
    {"window_set_position", PlainRoutine<Window_SetPosition>, 2},
    {"window_set_size", PlainRoutine<Window_SetSize>, 2},
    {"window_set_rectangle", PlainRoutine<Window_SetRectangle>, 4},
    {"window_get_visible_rects", GetVisibleRects, 4},
    {"window_has_focus", PlainRoutine<HasFocus>, 0},
    {"window_handle", GetHandle, 0},
    {"window_device", GetDevice, 0},

    {"window_mouse_get_x", PlainRoutine<Window_MouseGetX>, 0},
    {"window_mouse_get_y", PlainRoutine<Window_MouseGetY>, 0},
    {"window_mouse_set", PlainRoutine<Window_MouseSet>, 2},
    {"window_view_mouse_get_x", PlainRoutine<MouseInView<Window_ViewMouseGetX>>, 1},
    {"window_view_mouse_get_y", PlainRoutine<MouseInView<Window_ViewMouseGetY>>, 1},
    {"window_views_mouse_get_x", PlainRoutine<MouseInViews<Window_ViewsMouseGetX>>, 0},
    {"window_views_mouse_get_y", PlainRoutine<MouseInViews<Window_ViewsMouseGetY>>, 0},

    // What games cannot change on this machine.
    {"window_default", Builtin_Answer<0>, 0},
    {"window_get_visible", Builtin_Answer<1>, 0},
    {"window_set_visible", Builtin_Answer<0>, 1},
    {"window_get_showborder", Builtin_Answer<0>, 0},
    {"window_set_showborder", Builtin_Answer<0>, 1},
    {"window_get_showicons", Builtin_Answer<0>, 0},
    {"window_set_showicons", Builtin_Answer<0>, 1},
    {"window_get_sizeable", Builtin_Answer<0>, 0},
    {"window_set_sizeable", Builtin_Answer<0>, 1},
    {"window_get_stayontop", Builtin_Answer<0>, 0},
    {"window_set_stayontop", Builtin_Answer<0>, 1},
    {"window_view_mouse_set", Builtin_Answer<0>, 3},
    {"window_views_mouse_set", Builtin_Answer<0>, 2},
};

} // namespace

BuiltinTable Window_Builtins() { return ROWS; }
