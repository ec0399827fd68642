#include "host/desktop/joysticks.h"

#include <SDL.h>
#include <algorithm>

namespace {

constexpr int FOLLOWED = 2;
SDL_Joystick* joysticks[FOLLOWED];

int ReadAxis(SDL_Joystick* joystick, int axis) { return SDL_JoystickGetAxis(joystick, axis) + 32768; }

} // namespace

bool Host_StartJoysticks() {
    if (SDL_WasInit(SDL_INIT_JOYSTICK)) return true;
    // Whether a game in the background listens is its own affair.
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
    std::fill_n(joysticks, FOLLOWED, nullptr); // closed when the host stopped
    return SDL_InitSubSystem(SDL_INIT_JOYSTICK) == 0;
}

void Host_FindJoysticks() {
    if (!Host_StartJoysticks()) return;
    for (int number = 0; number < FOLLOWED; ++number) {
        SDL_Joystick* found = number < SDL_NumJoysticks() ? SDL_JoystickOpen(number) : nullptr;
        if (joysticks[number]) SDL_JoystickClose(joysticks[number]); // now, so that one that stays stays open
        joysticks[number] = found;
    }
}

bool Host_ReadJoystick(int number, HostJoystick& joystick) {
    if (number < 0 || number >= FOLLOWED || !SDL_WasInit(SDL_INIT_JOYSTICK)) return false;
    SDL_Joystick* from = joysticks[number];
    if (!from || !SDL_JoystickGetAttached(from)) return false;
    joystick = {ReadAxis(from, 0), ReadAxis(from, 1), 0};
    for (int button = 0; button < std::min(SDL_JoystickNumButtons(from), 32); ++button)
        joystick.buttons |= uint32_t(SDL_JoystickGetButton(from, button)) << button;
    return true;
}
