// A pad of the window library's own making, plugged in for as long as it lives.
#pragma once

#include <SDL.h>
#include <utility>

#include "host/desktop/events.h"
#include "runner/window/main_window.h"

class VirtualPad {
  public:
    VirtualPad(SDL_JoystickType type, int axes, int buttons, int hats, Uint16 product = 0x5678) {
        SDL_VirtualJoystickDesc description = {.version = SDL_VIRTUAL_JOYSTICK_DESC_VERSION,
                                               .type = Uint16(type),
                                               .naxes = Uint16(axes),
                                               .nbuttons = Uint16(buttons),
                                               .nhats = Uint16(hats),
                                               .vendor_id = 0x1234,
                                               .product_id = product,
                                               .name = "Test stick",
                                               .userdata = this};
        description.Rumble = [](void* self, Uint16 left, Uint16 right) {
            static_cast<VirtualPad*>(self)->motors = {left, right};
            return 0;
        };
        joystick = SDL_JoystickOpen(SDL_JoystickAttachVirtualEx(&description));
        Host_SetEventHandler(Runner_TakeEvent); // as no runner has been started
        Runner_ProcessMessages();
    }
    ~VirtualPad() {
        for (int place = 0; place < SDL_NumJoysticks(); ++place)
            if (SDL_JoystickGetDeviceInstanceID(place) == SDL_JoystickInstanceID(joystick))
                SDL_JoystickDetachVirtual(place);
        SDL_JoystickClose(joystick);
        SDL_Delay(2); // the host looks for events once in a millisecond
        Runner_ProcessMessages();
    }
    operator SDL_Joystick*() const { return joystick; }

    std::pair<int, int> motors;

  private:
    SDL_Joystick* joystick;
};
