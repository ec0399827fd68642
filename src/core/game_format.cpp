#include "core/game_format.h"

#include "core/start_value.h"

bool LayersEnabled = false;
GameHeader Header;
bool GameHeader_DebuggerDisabled = false;
uint64_t g_HeaderFeatureMask = ~uint64_t(0);
bool GameOptions_ShowCursor = true;
const StartValue FormatAtStart(LayersEnabled, Header, GameHeader_DebuggerDisabled, g_HeaderFeatureMask,
                               GameOptions_ShowCursor);

GameWindowHeader Header_GetWindow() {
    GameWindowHeader window;
    if (Header.windowWidth > 0 && Header.windowHeight > 0) {
        window.width = Header.windowWidth;
        window.height = Header.windowHeight;
    }
    window.flags = Header.infoFlags;
    const bool first = Header.infoFlags & HEADER_BUILD_MODE_1,
               second = Header.infoFlags & HEADER_BUILD_MODE_2,
               third = Header.infoFlags & HEADER_BUILD_MODE_3;
    window.buildMode = first && second ? 4 : first ? 1 : second ? 2 : third ? 3 : 2;
    return window;
}
