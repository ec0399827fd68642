// The entry point of both programs.
#include <cstdio>

#include "host/clock.h"
#include "host/events.h"
#include "host/process.h"
#include "host/window.h"

namespace {

// Long enough to see that there is one.
void ShowEmptyWindow() {
    constexpr int64_t LONGEST = 2000000, PAUSE = 10000;
    HostWindow* window = Host_CreateWindow({.caption = "Zorvane", .size = {640, 480}});
    if (!window) return;
    Host_ShowWindow(window);
    const int64_t end = Host_Microseconds() + LONGEST;
    for (bool closed = false; !closed && Host_Microseconds() < end; Host_Sleep(PAUSE))
        for (HostEvent event; Host_PollEvent(event);)
            closed = closed || event.kind == HostEventKind::close || event.kind == HostEventKind::quit;
    Host_DestroyWindow(window);
}

} // namespace

int main(int argumentCount, char** arguments) {
    Host_Start(argumentCount, arguments, "zorvane");
    std::puts(
        "Zorvane cannot start a game yet: the runner, which takes a game from its first room to its end, "
        "is not built.");
    std::fflush(stdout);
    ShowEmptyWindow();
    Host_Stop();
    return 1;
}
