// Libraries may end the process themselves: the window system's does when its display goes away, and a game's
// extension can. Static objects would then be destroyed in the middle of a game, which crashes.
#pragma once

// While one lives, such an end is as abrupt as that of Host_Exit, and keeps the library's exit code. On the
// main thread the last work is done before.
class HostExitGuard {
  public:
    explicit HostExitGuard(void (*lastWork)());
    ~HostExitGuard();
    HostExitGuard(const HostExitGuard&) = delete;
    HostExitGuard& operator=(const HostExitGuard&) = delete;
};
