// The numbers by which games know the keys, and their place on the keyboard. Letters and punctuation follow
// the player's layout, so that "press Z" means the key that says Z; everything else follows the place.
#pragma once

enum HostKey : int {
    KEY_BACKSPACE = 8,
    KEY_TAB = 9,
    KEY_ENTER = 13,
    KEY_SHIFT = 16, // these three: either side
    KEY_CONTROL = 17,
    KEY_ALT = 18,
    KEY_ESCAPE = 27,
    KEY_SPACE = 32,
    KEY_LEFT = 37,
    KEY_UP = 38,
    KEY_RIGHT = 39,
    KEY_DOWN = 40,
    KEY_F4 = 115,
    KEY_NUM_LOCK = 144,
    KEY_LEFT_SHIFT = 160,
    KEY_RIGHT_SHIFT = 161,
    KEY_LEFT_CONTROL = 162,
    KEY_RIGHT_CONTROL = 163,
    KEY_LEFT_ALT = 164,
    KEY_RIGHT_ALT = 165,
};

// Between key numbers and the window library's scancodes; 0 for what has no counterpart. For Shift, Ctrl and
// Alt the number is that of the side; the number of either side leads to the left key.
int Host_KeyFromScancode(int scancode);
int Host_ScancodeFromKey(int key);

// What a keypad key means while Num Lock is off: 104, the 8, is then Up. Any other key means itself.
int Host_KeypadAction(int key);
