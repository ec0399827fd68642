#include "runner/window/splash.h"

#include <algorithm>

#include "core/threads.h"
#include "files/game_folders.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/textured_quads.h"
#include "graphics/images/builtin_images.h"
#include "graphics/textures/textures.h"
#include "graphics/view/view.h"
#include "host/desktop/events.h"
#include "runner/loading/game_files.h"
#include "runner/loading/game_header.h"
#include "runner/window/main_window.h"

namespace {

constexpr int FRAMES = 5, PAUSE = 500; // milliseconds

int LoadPicture() { // -1 when there is none
    if (Header.infoFlags & HEADER_BUILT_IN_SPLASH) {
        const std::span<const uint8_t> block = BuiltinImage_GetBlock(BUILTIN_SPLASH);
        return GR_Texture_CreateFromEncoded(block.data(), block.size(), "the built-in splash");
    }
    const std::string path = Runner_GetProgramDirectory() + "splash.png";
    const std::vector<uint8_t> file = File_ReadWhole(path);
    return file.empty() ? -1 : GR_Texture_CreateFromEncoded(file.data(), file.size(), path);
}

// As large as the window allows, in its middle.
void DrawPicture(int texture) {
    const TextureEntry& picture = *GR_Texture_GetEntry(texture);
    const auto [width, height] = GameDisplay.windowSize;
    const float scale =
        std::min(static_cast<float>(width) / picture.width, static_cast<float>(height) / picture.height);
    const float left = (width - picture.width * scale) / 2, top = (height - picture.height * scale) / 2;
    GR_Set2DView(0, 0, static_cast<float>(width), static_cast<float>(height), 0);
    GR_Texture_DrawExt(texture, 0, 0, left, top, scale, scale, 0, 0xFFFFFF, 1);
}

} // namespace

void Splash_Show() {
    const int texture = LoadPicture();
    if (texture < 0) return;
    const bool before = GR_GetTextureInterpolation();
    GR_SetTextureInterpolation(true);
    for (int frame = 0; frame < FRAMES && !Runner_HasQuit(); ++frame) {
        Start_Frame();
        GR_Draw_Clear(0xFF000000);
        DrawPicture(texture);
        if (frame > 0) Thread_Sleep(PAUSE);
        End_Frame(true);
        Runner_ProcessMessages();
    }
    GR_SetTextureInterpolation(before);
    GR_Texture_Free(texture);
}
