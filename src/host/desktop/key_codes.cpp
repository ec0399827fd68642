#include "host/desktop/key_codes.h"

#include <SDL.h>

namespace {

struct KeyRow {
    SDL_Scancode scancode; // the place on the keyboard, named after the American layout
    int key;               // the number that games know
    char types;            // what the key types there, where games mean the character and not the place
};

// The first row of a key number is the one that leads back to a place.
constexpr KeyRow KEYS[] = {
    {SDL_SCANCODE_A, 65, 'a'},
    {SDL_SCANCODE_B, 66, 'b'},
    {SDL_SCANCODE_C, 67, 'c'},
    {SDL_SCANCODE_D, 68, 'd'},
    {SDL_SCANCODE_E, 69, 'e'},
    {SDL_SCANCODE_F, 70, 'f'},
    {SDL_SCANCODE_G, 71, 'g'},
    {SDL_SCANCODE_H, 72, 'h'},
    {SDL_SCANCODE_I, 73, 'i'},
    {SDL_SCANCODE_J, 74, 'j'},
    {SDL_SCANCODE_K, 75, 'k'},
    {SDL_SCANCODE_L, 76, 'l'},
    {SDL_SCANCODE_M, 77, 'm'},
    {SDL_SCANCODE_N, 78, 'n'},
    {SDL_SCANCODE_O, 79, 'o'},
    {SDL_SCANCODE_P, 80, 'p'},
    {SDL_SCANCODE_Q, 81, 'q'},
    {SDL_SCANCODE_R, 82, 'r'},
    {SDL_SCANCODE_S, 83, 's'},
    {SDL_SCANCODE_T, 84, 't'},
    {SDL_SCANCODE_U, 85, 'u'},
    {SDL_SCANCODE_V, 86, 'v'},
    {SDL_SCANCODE_W, 87, 'w'},
    {SDL_SCANCODE_X, 88, 'x'},
    {SDL_SCANCODE_Y, 89, 'y'},
    {SDL_SCANCODE_Z, 90, 'z'},
    {SDL_SCANCODE_SEMICOLON, 186, ';'},
    {SDL_SCANCODE_EQUALS, 187, '='},
    {SDL_SCANCODE_COMMA, 188, ','},
    {SDL_SCANCODE_MINUS, 189, '-'},
    {SDL_SCANCODE_PERIOD, 190, '.'},
    {SDL_SCANCODE_SLASH, 191, '/'},
    {SDL_SCANCODE_GRAVE, 192, '`'},
    {SDL_SCANCODE_LEFTBRACKET, 219, '['},
    {SDL_SCANCODE_BACKSLASH, 220, '\\'},
    {SDL_SCANCODE_RIGHTBRACKET, 221, ']'},
    {SDL_SCANCODE_APOSTROPHE, 222, '\''},
    {SDL_SCANCODE_EQUALS, 187, '+'}, // many layouts give it a key, and "=" none

    {SDL_SCANCODE_0, 48, 0},
    {SDL_SCANCODE_1, 49, 0},
    {SDL_SCANCODE_2, 50, 0},
    {SDL_SCANCODE_3, 51, 0},
    {SDL_SCANCODE_4, 52, 0},
    {SDL_SCANCODE_5, 53, 0},
    {SDL_SCANCODE_6, 54, 0},
    {SDL_SCANCODE_7, 55, 0},
    {SDL_SCANCODE_8, 56, 0},
    {SDL_SCANCODE_9, 57, 0},
    {SDL_SCANCODE_NONUSHASH, 220, 0},
    {SDL_SCANCODE_NONUSBACKSLASH, 226, 0},

    {SDL_SCANCODE_BACKSPACE, KEY_BACKSPACE, 0},
    {SDL_SCANCODE_TAB, KEY_TAB, 0},
    {SDL_SCANCODE_RETURN, KEY_ENTER, 0},
    {SDL_SCANCODE_KP_ENTER, KEY_ENTER, 0},
    {SDL_SCANCODE_ESCAPE, KEY_ESCAPE, 0},
    {SDL_SCANCODE_SPACE, KEY_SPACE, 0},
    {SDL_SCANCODE_PAGEUP, 33, 0},
    {SDL_SCANCODE_PAGEDOWN, 34, 0},
    {SDL_SCANCODE_END, 35, 0},
    {SDL_SCANCODE_HOME, 36, 0},
    {SDL_SCANCODE_LEFT, KEY_LEFT, 0},
    {SDL_SCANCODE_UP, KEY_UP, 0},
    {SDL_SCANCODE_RIGHT, KEY_RIGHT, 0},
    {SDL_SCANCODE_DOWN, KEY_DOWN, 0},
    {SDL_SCANCODE_PRINTSCREEN, 44, 0},
    {SDL_SCANCODE_INSERT, 45, 0},
    {SDL_SCANCODE_DELETE, 46, 0},
    {SDL_SCANCODE_HELP, 47, 0},
    {SDL_SCANCODE_PAUSE, 19, 0},
    {SDL_SCANCODE_CAPSLOCK, 20, 0},
    {SDL_SCANCODE_CLEAR, 12, 0},
    {SDL_SCANCODE_LGUI, 91, 0},
    {SDL_SCANCODE_RGUI, 92, 0},
    {SDL_SCANCODE_APPLICATION, 93, 0},
    {SDL_SCANCODE_SLEEP, 95, 0},

    {SDL_SCANCODE_KP_0, 96, 0},
    {SDL_SCANCODE_KP_1, 97, 0},
    {SDL_SCANCODE_KP_2, 98, 0},
    {SDL_SCANCODE_KP_3, 99, 0},
    {SDL_SCANCODE_KP_4, 100, 0},
    {SDL_SCANCODE_KP_5, 101, 0},
    {SDL_SCANCODE_KP_6, 102, 0},
    {SDL_SCANCODE_KP_7, 103, 0},
    {SDL_SCANCODE_KP_8, 104, 0},
    {SDL_SCANCODE_KP_9, 105, 0},
    {SDL_SCANCODE_KP_MULTIPLY, 106, 0},
    {SDL_SCANCODE_KP_PLUS, 107, 0},
    {SDL_SCANCODE_KP_COMMA, 108, 0},
    {SDL_SCANCODE_KP_MINUS, 109, 0},
    {SDL_SCANCODE_KP_PERIOD, 110, 0},
    {SDL_SCANCODE_KP_DIVIDE, 111, 0},

    {SDL_SCANCODE_F1, 112, 0},
    {SDL_SCANCODE_F2, 113, 0},
    {SDL_SCANCODE_F3, 114, 0},
    {SDL_SCANCODE_F4, KEY_F4, 0},
    {SDL_SCANCODE_F5, 116, 0},
    {SDL_SCANCODE_F6, 117, 0},
    {SDL_SCANCODE_F7, 118, 0},
    {SDL_SCANCODE_F8, 119, 0},
    {SDL_SCANCODE_F9, 120, 0},
    {SDL_SCANCODE_F10, 121, 0},
    {SDL_SCANCODE_F11, 122, 0},
    {SDL_SCANCODE_F12, 123, 0},
    {SDL_SCANCODE_F13, 124, 0},
    {SDL_SCANCODE_F14, 125, 0},
    {SDL_SCANCODE_F15, 126, 0},
    {SDL_SCANCODE_F16, 127, 0},
    {SDL_SCANCODE_F17, 128, 0},
    {SDL_SCANCODE_F18, 129, 0},
    {SDL_SCANCODE_F19, 130, 0},
    {SDL_SCANCODE_F20, 131, 0},
    {SDL_SCANCODE_F21, 132, 0},
    {SDL_SCANCODE_F22, 133, 0},
    {SDL_SCANCODE_F23, 134, 0},
    {SDL_SCANCODE_F24, 135, 0},
    {SDL_SCANCODE_NUMLOCKCLEAR, KEY_NUM_LOCK, 0},
    {SDL_SCANCODE_SCROLLLOCK, 145, 0},

    {SDL_SCANCODE_LSHIFT, KEY_LEFT_SHIFT, 0},
    {SDL_SCANCODE_RSHIFT, KEY_RIGHT_SHIFT, 0},
    {SDL_SCANCODE_LCTRL, KEY_LEFT_CONTROL, 0},
    {SDL_SCANCODE_RCTRL, KEY_RIGHT_CONTROL, 0},
    {SDL_SCANCODE_LALT, KEY_LEFT_ALT, 0},
    {SDL_SCANCODE_RALT, KEY_RIGHT_ALT, 0},

    {SDL_SCANCODE_AC_BACK, 166, 0},
    {SDL_SCANCODE_AC_FORWARD, 167, 0},
    {SDL_SCANCODE_AC_REFRESH, 168, 0},
    {SDL_SCANCODE_AC_STOP, 169, 0},
    {SDL_SCANCODE_AC_SEARCH, 170, 0},
    {SDL_SCANCODE_AC_BOOKMARKS, 171, 0},
    {SDL_SCANCODE_AC_HOME, 172, 0},
    {SDL_SCANCODE_MUTE, 173, 0},
    {SDL_SCANCODE_AUDIOMUTE, 173, 0},
    {SDL_SCANCODE_VOLUMEDOWN, 174, 0},
    {SDL_SCANCODE_VOLUMEUP, 175, 0},
    {SDL_SCANCODE_AUDIONEXT, 176, 0},
    {SDL_SCANCODE_AUDIOPREV, 177, 0},
    {SDL_SCANCODE_AUDIOSTOP, 178, 0},
    {SDL_SCANCODE_AUDIOPLAY, 179, 0},
    {SDL_SCANCODE_MAIL, 180, 0},
    {SDL_SCANCODE_MEDIASELECT, 181, 0},
};

// What the keypad means while Num Lock is off.
constexpr struct {
    int digit, action;
} KeypadActions[] = {
    {96, 45},         {97, 35},  {98, KEY_DOWN}, {99, 34},  {100, KEY_LEFT}, {101, 12},
    {102, KEY_RIGHT}, {103, 36}, {104, KEY_UP},  {105, 33}, {110, 46},
};

bool IsLetter(int key) { return key >= 'A' && key <= 'Z'; }

// The number of what the key there types in the player's layout; 0 if that is no letter or mark of ours.
int KeyFromCharacter(SDL_Scancode scancode) {
    for (const KeyRow& row : KEYS)
        if (row.types && row.types == SDL_GetKeyFromScancode(scancode)) return row.key;
    return 0;
}

// The number itself, unless a key has it for what it types. Then that one's place has a number to spare, if
// no third key has taken it in turn.
int FindFreeKey(int key) {
    for (const KeyRow& row : KEYS)
        if (row.types && KeyFromCharacter(row.scancode) == key) return FindFreeKey(row.key);
    return key;
}

int KeyFromPlace(const KeyRow& place) {
    if (!place.types) return place.key;
    // Without Latin letters in the layout, games still need the keys that would have them.
    const bool isLatin = SDL_GetScancodeFromKey('a') != SDL_SCANCODE_UNKNOWN;
    const int typed = isLatin || !IsLetter(place.key) ? KeyFromCharacter(place.scancode) : 0;
    if (typed) return typed;
    return isLatin && !IsLetter(place.key) ? FindFreeKey(place.key) : place.key;
}

} // namespace

int Host_KeyFromScancode(int scancode) {
    for (const KeyRow& place : KEYS)
        if (place.scancode == scancode) return KeyFromPlace(place);
    return 0;
}

int Host_ScancodeFromKey(int key) {
    if (key >= KEY_SHIFT && key <= KEY_ALT) key = KEY_LEFT_SHIFT + 2 * (key - KEY_SHIFT);
    for (const KeyRow& row : KEYS) {
        if (row.key != key) continue;
        if (!row.types) return row.scancode;
        // The key that types it, unless that one is a letter's to games.
        const SDL_Scancode typing = SDL_GetScancodeFromKey(row.types);
        const int typed = Host_KeyFromScancode(typing);
        if (typing != SDL_SCANCODE_UNKNOWN && (typed == key || !IsLetter(typed))) return typing;
        for (const KeyRow& place : KEYS)
            if (place.types && KeyFromPlace(place) == key) return place.scancode;
        return typing != SDL_SCANCODE_UNKNOWN ? typing : row.scancode;
    }
    return 0;
}

int Host_KeypadAction(int key) {
    for (const auto& row : KeypadActions)
        if (row.digit == key) return row.action;
    return key;
}
