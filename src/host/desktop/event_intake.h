// What windows and dialogs tell the event queue. Used only in this folder.
#pragma once

#include "host/desktop/window.h"

// Takes what the window library has ready, so that the desktop sees a program that answers. It stays in the
// queue until the engine polls.
void Events_Take();

// One turn of waiting for a dialog. The window keeps its picture meanwhile.
void Events_Idle();

bool Events_QuitIsUnderWay(); // the program should end: nobody waits for answers any more

void Events_ForgetWindow(HostWindow* window); // before it is destroyed

// While a dialog of ours is open, the window that loses the focus loses it to this program.
class OpenDialogMark {
  public:
    OpenDialogMark();
    ~OpenDialogMark();
    OpenDialogMark(const OpenDialogMark&) = delete;
    OpenDialogMark& operator=(const OpenDialogMark&) = delete;
};
