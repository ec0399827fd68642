#include "host/desktop/clipboard.h"

#include <SDL.h>

#include "host/desktop/helpers.h"

bool Host_ClipboardHasText() { return SDL_HasClipboardText() == SDL_TRUE; }

std::string Host_GetClipboardText() {
    char* text = SDL_GetClipboardText();
    std::string copy = text ? text : "";
    SDL_free(text);
    return copy;
}

bool Host_SetClipboardText(const std::string& text) { return SDL_SetClipboardText(text.c_str()) == 0; }

void Host_KeepClipboardText(const std::string& text) {
    if (Host_SetClipboardText(text)) Helper_KeepClipboardText(text);
}
