// The screen, the pacing of frames, the size of the GUI and the application surface, as game code sees them.
#include <algorithm>

#include "core/time/timing.h"
#include "graphics/device/device.h"
#include "graphics/window/window_services.h"
#include "room/cameras/gui_transform.h"
#include "script/builtin_parameters.h"
#include "system/builtin_tables.h"
#include "value/ref_array.h"

namespace {

// --- the screen ---

float GetFrequency() { return GamePacing.refreshRate; }

void Reset(int32_t antialias, bool vsync) {
    Display_SetAntialias(antialias & 0xFF);
    Display_SetVsync(vsync);
    GameDisplay.resetCountdown = 1;
}

int32_t GetSleepMargin() { return SleepMargin; }
void SetSleepMargin(int32_t milliseconds) { SleepMargin = std::max(milliseconds, 0); } // or frames oversleep

bool GetTimingMethod() { return GamePacing.method == FrameTiming::countVsyncs; }
void SetTimingMethod(int32_t method) {
    if (method == 0 || method == 1)
        GamePacing.method = method ? FrameTiming::countVsyncs : FrameTiming::sleep;
}

// --- the GUI ---

int32_t GetGuiWidth() { return Gui.guiWidth < 0 ? ApplicationSurface.width : Gui.guiWidth; }
int32_t GetGuiHeight() { return Gui.guiHeight < 0 ? ApplicationSurface.height : Gui.guiHeight; }

void SetGui(const GuiSettings& settings) {
    Gui = settings;
    if (InGuiPass) GUI_UpdateBounds();
}

double SetGuiSize(int32_t width, int32_t height) {
    SetGui({.guiWidth = width, .guiHeight = height});
    return 0;
}

void MaximiseGui(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    GuiSettings settings = {.guiMaximise = true};
    if (argc > 0) settings.guiScaleX = Arg_GetFloat(args, 0);
    if (argc > 1) settings.guiScaleY = Arg_GetFloat(args, 1);
    if (argc > 2) settings.guiOffsetX = Arg_GetFloat(args, 2);
    if (argc > 3) settings.guiOffsetY = Arg_GetFloat(args, 3);
    if (argc == 2 && settings.guiScaleX == -1 && settings.guiScaleY == -1) settings = {.guiMaximise = true};
    SetGui(settings);
}

// --- the application surface ---

void EnableSurface(double on) {
    if (ApplicationSurface.enabled) {
        ApplicationSurface.restoreWidth = ApplicationSurface.width;
        ApplicationSurface.restoreHeight = ApplicationSurface.height;
    }
    ApplicationSurface.enabled = on > 0.5;
}
bool IsSurfaceEnabled() { return ApplicationSurface.enabled; }
void EnableSurfaceDrawing(double on) { ApplicationSurface.drawEnabled = on > 0.5; }

void GetSurfacePosition(RValue& result, CInstance*, CInstance*, int, RValue*) {
    const auto [left, top, right, bottom] = AppSurface_GetPosition();
    Array_CreateReals(result, 4, double(left), double(top), double(right), double(bottom));
}

constexpr BuiltinRow ROWS[] = {
    {"display_get_width", PlainRoutine<Display_GetWidth>, 0},
    {"display_get_height", PlainRoutine<Display_GetHeight>, 0},
    {"display_get_frequency", PlainRoutine<GetFrequency>, 0},
    {"display_get_dpi_x", PlainRoutine<Host_GetDpiX>, 0},
    {"display_get_dpi_y", PlainRoutine<Host_GetDpiY>, 0},
    {"display_mouse_get_x", PlainRoutine<Display_GetMouseX>, 0},
    {"display_mouse_get_y", PlainRoutine<Display_GetMouseY>, 0},
    {"display_mouse_set", PlainRoutine<Display_SetMouse>, 2},
    {"display_reset", PlainRoutine<Reset>, 1},
    {"display_get_sleep_margin", PlainRoutine<GetSleepMargin>, 0},
    {"display_set_sleep_margin", PlainRoutine<SetSleepMargin>, 1},
    {"display_get_timing_method", PlainRoutine<GetTimingMethod>, 0},
    {"display_set_timing_method", PlainRoutine<SetTimingMethod>, 1},
    {"display_get_orientation", Builtin_Answer<0>, 0},
    {"display_set_ui_visibility", Builtin_Answer<0>, 1},
    {"display_set_windows_alternate_sync", Builtin_Answer<0>, 1},

    {"display_get_gui_width", PlainRoutine<GetGuiWidth>, 0},
    {"display_get_gui_height", PlainRoutine<GetGuiHeight>, 0},
    {"display_set_gui_size", PlainRoutine<SetGuiSize>, 2},
    {"display_set_gui_maximise", MaximiseGui, 2},
    {"display_set_gui_maximize", MaximiseGui, 2},

    {"application_surface_enable", PlainRoutine<EnableSurface>, 1},
    {"application_surface_is_enabled", PlainRoutine<IsSurfaceEnabled>, 0},
    {"application_surface_draw_enable", PlainRoutine<EnableSurfaceDrawing>, 1},
    {"application_get_position", GetSurfacePosition, 0},
};

} // namespace

BuiltinTable Display_Builtins() { return ROWS; }
