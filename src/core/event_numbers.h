// The numbers of events. Data files and game code name events by them, so none may ever change.
#pragma once

enum EventType {
    EVENT_CREATE = 0,
    EVENT_DESTROY = 1,
    EVENT_ALARM = 2,
    EVENT_STEP = 3,      // a StepEvent
    EVENT_COLLISION = 4, // the other instance's object
    EVENT_KEYBOARD = 5,  // a key code; 0 stands for no key, 1 for any
    EVENT_MOUSE = 6,     // a MouseEvent
    EVENT_OTHER = 7,     // an OtherEvent or an AsyncEventKind
    EVENT_DRAW = 8,      // a DrawEvent
    EVENT_KEY_PRESS = 9,
    EVENT_KEY_RELEASE = 10,
    EVENT_CLEAN_UP = 12,
    EVENT_GESTURE = 13, // a GestureEventType
    EVENT_PRE_CREATE = 14,
    EVENT_TIMELINE = 100000, // only while a moment of a timeline runs
};
constexpr int EVENT_TYPES = 15;

enum StepEvent { STEP_NORMAL = 0, STEP_BEGIN = 1, STEP_END = 2 };

// Where a button is meant, the number is that of the left one; the right and the middle one follow.
enum MouseEvent {
    // for instances under the mouse
    MOUSE_HELD = 0,
    MOUSE_NO_BUTTON = 3,
    MOUSE_PRESSED = 4,
    MOUSE_RELEASED = 7,
    MOUSE_ENTER = 10,
    MOUSE_LEAVE = 11,
    // for all
    MOUSE_ANY_PRESSED = 12,
    MOUSE_ANY_RELEASED = 13,
    MOUSE_JOYSTICK_1 = 16, // left; then right, up and down
    MOUSE_JOYSTICK_1_BUTTON = 21,
    MOUSE_JOYSTICK_2 = 31,
    MOUSE_JOYSTICK_2_BUTTON = 36,
    MOUSE_GLOBAL_HELD = 50,
    MOUSE_GLOBAL_PRESSED = 53,
    MOUSE_GLOBAL_RELEASED = 56,
    MOUSE_WHEEL_UP = 60,
    MOUSE_WHEEL_DOWN = 61,
};

// Other events that tell of work which ends outside the game's step.
enum AsyncEventKind {
    ASYNC_IMAGE_LOADED = 60,
    ASYNC_SOUND_LOADED = 61,
    ASYNC_HTTP = 62,
    ASYNC_DIALOG = 63,
    ASYNC_CLOUD = 67,
    ASYNC_NETWORKING = 68,
    ASYNC_STEAM = 69,
    ASYNC_SOCIAL = 70,
    ASYNC_PUSH = 71,
    ASYNC_SAVE_LOAD = 72,
    ASYNC_AUDIO_RECORDING = 73,
    ASYNC_AUDIO_PLAYBACK = 74,
    ASYNC_SYSTEM = 75,
};

enum OtherEvent {
    OTHER_OUTSIDE_ROOM = 0,
    OTHER_INTERSECT_BOUNDARY = 1,
    OTHER_GAME_START = 2,
    OTHER_GAME_END = 3,
    OTHER_ROOM_START = 4,
    OTHER_ROOM_END = 5,
    OTHER_NO_MORE_LIVES = 6,
    OTHER_ANIMATION_END = 7,
    OTHER_END_OF_PATH = 8,
    OTHER_NO_MORE_HEALTH = 9,
    OTHER_USER_0 = 10, // to 25
    OTHER_CLOSE_BUTTON = 30,
    OTHER_OUTSIDE_VIEW_0 = 40,  // to 47
    OTHER_BOUNDARY_VIEW_0 = 50, // to 57
    OTHER_ANIMATION_UPDATE = 58,
    OTHER_ANIMATION_EVENT = 59,
    OTHER_ASYNC_FIRST = ASYNC_IMAGE_LOADED,
    OTHER_ASYNC_LAST = ASYNC_SYSTEM,
    OTHER_BROADCAST_MESSAGE = 76,
    OTHER_ROLLBACK_START = 77,
    OTHER_ROLLBACK_EVENT = 78,
};

// For the instances under the gesture. All others hear of it by 64 more.
enum GestureEventType {
    GESTURE_TAP = 0,
    GESTURE_DOUBLE_TAP = 1,
    GESTURE_DRAG_START = 2,
    GESTURE_DRAGGING = 3,
    GESTURE_DRAG_END = 4,
    GESTURE_FLICK = 5,
    GESTURE_PINCH_START = 6,
    GESTURE_PINCH_IN = 7,
    GESTURE_PINCH_OUT = 8,
    GESTURE_PINCH_END = 9,
    GESTURE_ROTATE_START = 10,
    GESTURE_ROTATING = 11,
    GESTURE_ROTATE_END = 12,
};
constexpr int GESTURE_TYPES = 13, GESTURE_GLOBAL = 64;

enum DrawEvent {
    DRAW_NORMAL = 0,
    DRAW_GUI = 64,
    DRAW_WINDOW_RESIZE = 65,
    DRAW_BEGIN = 72,
    DRAW_END = 73,
    DRAW_GUI_BEGIN = 74,
    DRAW_GUI_END = 75,
    DRAW_PRE = 76,
    DRAW_POST = 77,
};
