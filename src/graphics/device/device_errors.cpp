#include "graphics/device/device_errors.h"

#include <cstdio>
#include <string>

#include "core/consoles.h"
#include "graphics/device/device.h"
#include "graphics/upcalls.h"

namespace {

// From the last separator on, that included.
std::string FileName(const std::string& path) {
    size_t separator = path.find_last_of("/\\");
    return separator == std::string::npos ? path : path.substr(separator);
}

std::string Format(const char* format, auto... values) {
    char text[512];
    std::snprintf(text, sizeof text, format, values...);
    return text;
}

} // namespace

void GR_CheckHResult(GpuResult result, const char* call, const char* file, int line) {
    if (!Gpu_Failed(result) || GameDisplay.deviceLost) return;
    std::string text = Format("Win32 function failed: HRESULT: 0x%x\n\nCall: %s at line %d in file %s",
                              unsigned(result), call, line, FileName(file).c_str());
    if (result == GpuResult::lost) {
        // No driver tells more of the reason than that the device is gone, which is nothing to stop the
        // player for.
        GameDisplay.deviceLost = true;
        text += Format("\nDevice lost - reason: 0x%x\n", unsigned(result));
        OutputConsole.Output("%s", text.c_str());
        return;
    }
    if (result == GpuResult::failed) { // there is no device at all, which is the player's to mend
        OutputConsole.Output("%s\n", text.c_str());
        text = "The game needs OpenGL 4.5, from the graphics driver or from Mesa's software renderer. "
               "This machine has neither.";
    }
    Runner_ShowMessage(text.c_str());
}
