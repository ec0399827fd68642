#include "runner/window/main_window.h"

#include <algorithm>
#include <utility>

#include "core/consoles.h"
#include "core/start_value.h"
#include "graphics/device/device.h"
#include "graphics/device/device_errors.h"
#include "graphics/upcalls.h"
#include "graphics/window/window_services.h"
#include "host/desktop/dialogs.h"
#include "host/desktop/events.h"
#include "host/os/clock.h"
#include "host/os/process.h"
#include "host/upcalls.h"
#include "input/gamepads/gamepad_slots.h"
#include "input/input_events.h"
#include "input/input_state.h"
#include "network/buffer_requests.h"
#include "runner/frame/frame_loop.h"
#include "runner/loading/game_header.h"
#include "runner/loading/game_options.h"
#include "runner/window/window_icon.h"
#include "script/errors.h"
#include "script/reports/error_report.h"
#include "script/upcalls.h"
#include "system/upcalls.h"
#include "vm/upcalls.h"

namespace {

constexpr int FRAMES_UNTIL_RESIZED = 10; // a size that still changes is not worth a new back buffer

bool ResizedByUser = false;
HostSize PlayersSize; // the last one that the player has given the window
bool HasQuit = false;
bool IsLeaving = false;
int64_t LeavingSince = 0;
int CloseRequests = 0;
const StartValue QuitAtStart(HasQuit, IsLeaving, CloseRequests);
int HeldButtons = 0;

// --- creation ----------------------------------------------------------------------------------------------

// What a game asks for may be larger than the screen.
HostSize FitToScreen(HostSize size) {
    constexpr int ROOM_FOR_FRAME = 40;
    if (!Host_HasDisplay() || Header.infoFlags & HEADER_FULL_SCREEN) return size;
    const HostSize screen = Host_ScreenSize();
    const bool keepAspect = Header.infoFlags & HEADER_KEEP_ASPECT;
    const int highest = screen.height - (Header.infoFlags & HEADER_NO_CAPTION ? 0 : ROOM_FOR_FRAME);
    if (size.width > screen.width) {
        if (keepAspect) size.height = size.height * screen.width / size.width;
        size.width = screen.width;
    }
    if (size.height > highest) {
        if (keepAspect) size.width = size.width * highest / size.height;
        size.height = highest;
    }
    return {std::max(size.width, 1), std::max(size.height, 1)};
}

HostWindow* OpenWindow(HostSize size) {
    const HostSize screen = Host_ScreenSize();
    StartupConsole.Output("CreateWindowEx\n");
    return Host_CreateWindow(
        {.caption = Header.displayName,
         .position = {(screen.width - size.width) / 2, (screen.height - size.height) / 2},
         .size = size,
         .style = {.caption = !(Header.infoFlags & HEADER_NO_CAPTION),
                   .resizable = (Header.infoFlags & HEADER_RESIZABLE) != 0,
                   .fullScreen = (Header.infoFlags & HEADER_FULL_SCREEN) != 0}});
}

} // namespace

bool Runner_CreateMainWindow(int width, int height) {
    const HostSize size = FitToScreen({width, height});
    Window_SetCaption(Header.displayName.c_str(), true);
    GameDisplay.window = OpenWindow(size);
    if (!GameDisplay.window) {
        OutputConsole.Output("Failed to create mainwindow\n");
        if (Host_HasDisplay()) GR_CHECK(GpuResult::failed, "CreateWindowEx"); // whose driver gives no window
        return false;
    }
    GameDisplay.windowSize = GameDisplay.backBufferSize = GameDisplay.gameSize = size;
    Runner_ResendWindowIcons();
    const bool showCursor = Header.infoFlags & HEADER_SHOW_CURSOR && GameOptions_ShowCursor;
    Host_SetCursor(showCursor ? HostCursor::arrow : HostCursor::none);
    constexpr uint64_t USES_GAMEPADS = 4;
    Gamepad_Init(g_HeaderFeatureMask & USES_GAMEPADS);
    return true;
}

void Runner_DestroyWindow() {
    if (GameDisplay.window) Host_DestroyWindow(std::exchange(GameDisplay.window, nullptr));
    HeldButtons = 0;
    ResizedByUser = false;
    PlayersSize = {};
}

void Runner_ResendWindowIcons() {
    const WindowIcon icon = WindowIcon_Paint();
    Host_SetWindowIcon(GameDisplay.window, icon.pixels.data(), {icon.SIZE, icon.SIZE});
}

// --- events ------------------------------------------------------------------------------------------------

namespace {

void Quit() {
    if (!IsLeaving) LeavingSince = Host_Microseconds();
    HasQuit = IsLeaving = true;
    GameRunning = false;
}

void Close() {
    OutputConsole.Output("###game_end###254\n");
    ++CloseRequests;
    Quit();
}

void KeepNewSize(HostSize size) {
    ResizedByUser = true;
    GameDisplay.skipReposition = true; // it stays where the user has it
    GameDisplay.pendingSize = PlayersSize = size;
    GameDisplay.resetCountdown = FRAMES_UNTIL_RESIZED;
}

// Also tells of sizes that the engine itself has chosen.
void TakeSize(const HostEvent& event) {
    // The reset for the player's last size may still be to come, as it waits for a frozen game. It would give
    // the window that size back.
    if (event.sizing && GameDisplay.resetCountdown != 0 && GameDisplay.pendingSize == PlayersSize)
        return KeepNewSize(event.size);
    const bool isNews = event.size != GameDisplay.windowSize && event.size.width > 0 && event.size.height > 0;
    if (event.sizing || !isNews || GameDisplay.resizing || GameDisplay.resetCountdown != 0) return;
    if (!GameDisplay.fullscreenWanted && !GameDisplay.fullscreenActive)
        KeepNewSize(event.size);
    else if (GameDisplay.fullscreenWanted && GameDisplay.fullscreenActive)
        GameDisplay.resetCountdown = FRAMES_UNTIL_RESIZED; // the screen has another resolution now
}

// Sizes from outside are the player's, or how a window manager answers to one that the engine has asked for.
void EndSizing(HostSize size) {
    const HostSize& own =
        GameDisplay.pendingSize != NO_SIZE ? GameDisplay.pendingSize : GameDisplay.windowSize;
    if (size != own) KeepNewSize({std::max(size.width, 1), std::max(size.height, 1)});
}

void ChangeActivity(const HostEvent& event) {
    const bool active = event.kind == HostEventKind::activated;
    if (event.otherProgram) Window_RegisterPauseEvent();
    IO_ClearKeyboard(); // nobody will tell that its keys were let go
    IO_ClearMouseDevice(0);
    GameDisplay.focused = active;
    if (!GameDisplay.fullscreenWanted) return;
    if (active)
        Host_RestoreWindow(GameDisplay.window);
    else if (event.otherProgram) // behind a dialog of ours the game stays in sight
        Host_MinimiseWindow(GameDisplay.window);
    if (active && !GameDisplay.fullscreenActive) {
        DebugConsole.Output("Trying to reset display as we're not in fullscreen\n");
        GameDisplay.resetCountdown = FRAMES_UNTIL_RESIZED;
    }
}

// Games know Ctrl and Alt both as either side and as the one that was pressed; Shift only as either.
void TakeKey(const HostEvent& event) {
    const int keys[] = {event.key, event.key != KEY_SHIFT ? event.side : 0};
    for (int key : keys) {
        if (key == 0) continue;
        if (event.kind == HostEventKind::keyDown)
            IO_OnKeyDown(key, event.repeat);
        else
            IO_OnKeyUp(key);
    }
}

// While a button is held, the mouse belongs to the game, wherever it goes.
void TakeButton(const HostEvent& event) {
    const bool isDown = event.kind == HostEventKind::buttonDown;
    if (isDown) {
        if (HeldButtons++ == 0) Host_CaptureMouse(true);
    } else {
        HeldButtons = std::max(HeldButtons - 1, 0);
        if (HeldButtons == 0) Host_CaptureMouse(false);
    }
    IO_QueueButton(event.button, isDown, event.position.x, event.position.y);
}

void TakeCommand(HostCommand command) {
    if (command == HostCommand::closeWindow)
        Close();
    else if (GameOptions_AltEnterSwitches)
        Window_SetFullscreen(!Window_GetFullscreen());
}

} // namespace

void Runner_TakeEvent(const HostEvent& event) {
    switch (event.kind) {
    case HostEventKind::quit:
        return Quit();
    case HostEventKind::close:
        return Close();
    case HostEventKind::command:
        return TakeCommand(event.command);
    case HostEventKind::size:
        return TakeSize(event);
    case HostEventKind::sizingEnd:
        return EndSizing(event.size);
    case HostEventKind::activated:
    case HostEventKind::deactivated:
        return ChangeActivity(event);
    case HostEventKind::focusGained:
    case HostEventKind::focusLost:
        GameDisplay.focused = event.kind == HostEventKind::focusGained;
        return;
    case HostEventKind::keyDown:
    case HostEventKind::keyUp:
        return TakeKey(event);
    case HostEventKind::character:
        return IO_OnChar(event.character);
    case HostEventKind::mouseMove:
        return IO_OnMouseMove(event.position.x, event.position.y);
    case HostEventKind::buttonDown:
    case HostEventKind::buttonUp:
        return TakeButton(event);
    case HostEventKind::wheel:
        return event.wheel > 0 ? IO_OnWheelUp() : IO_OnWheelDown();
    case HostEventKind::devicesChange:
        Joystick_Detect();
        return Gamepad_Rescan();
    }
}

void Run_ClearInput() {
    Runner_ProcessMessages();
    IO_Clear();
}

void Runner_PostQuit() { Host_PostQuit(); }

void Runner_BringToFront() {
    if (GameDisplay.window) Host_RaiseWindow(GameDisplay.window);
}

void Runner_ShowMessage(const char* text) {
    if (!Host_CanShowDialogs()) return DebugConsole.Output("%s\n", text);
    const std::string& caption = Window_GetCaption();
    BufferAsync_WriteSaves(); // a request to end the program cannot wait for the player
    Host_ShowMessage({.caption = caption.empty() ? "Zorvane" : caption, .text = text});
}

bool Runner_HasQuit() { return HasQuit; }
bool Runner_IsLeaving() { return IsLeaving; }
void Runner_BeginLastEvents() {
    IsLeaving = false;
    CloseRequests = 0; // they have found a step that did end
}

// Who asks twice while a level loads still gets what the game saves at its end. So the step has a while to
// come to its own.
void Runner_EndHangingGame() {
    constexpr int64_t PATIENCE = 10'000'000;
    if (!IsLeaving || CloseRequests < 2 || Host_Microseconds() - LeavingSince < PATIENCE) return;
    LeavingSince = Host_Microseconds(); // the game's own handler of errors may hang as well
    ErrorDialogsEnabled = false;        // the player has said that he is done
    try {
        Error_ReportFatal("This code went on without end until the player had closed the window twice");
    } catch (const WZZVLException& error) {
        Host_Exit(Exception_Report(error.Value())); // no handler further out may go on from here
    }
}

bool Runner_TakeUserResize() { return std::exchange(ResizedByUser, false); }
