// What instances must know of a session with other players while one runs. The rollback folder fills it in.
#pragma once

#include <cstdint>

struct SessionFrame {
    int64_t number = 0;
    bool destroysLater = false; // it may be taken back, and the managed instances that end in it with it
    bool isBeingDrawn = false;  // the managed instances must not change
};
extern SessionFrame PlayedFrame;
