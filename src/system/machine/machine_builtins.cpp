// What game code asks about the machine and its user, and the clock and the clipboard.
#include "core/game_format.h"
#include "core/time/timing.h"
#include "data/structures/ds_maps.h"
#include "graphics/device/device.h"
#include "host/desktop/clipboard.h"
#include "host/net/sockets.h"
#include "host/os/language.h"
#include "host/os/process.h"
#include "script/builtin_parameters.h"
#include "system/builtin_tables.h"
#include "system/machine/release_mode.h"
#include "system/upcalls.h"
#include "value/scoped_value.h"

namespace {

// --- the machine ---

int GetInfo() {
    const GpuCapabilities gpu = GR_HasDevice() ? GR_Device()->Capabilities() : GpuCapabilities();
    ScopedLock lock(DsMutex);
    const int map = DsMap_CreateWithValues({{"video_adapter_description", gpu.adapter.c_str()},
                                            {"video_adapter_vendorid", gpu.vendorId},
                                            {"video_adapter_deviceid", gpu.deviceId},
                                            {"video_adapter_subsysid", gpu.subsystemId},
                                            {"video_adapter_revision", gpu.revision},
                                            {"video_adapter_dedicatedvideomemory", gpu.videoMemory},
                                            {"video_adapter_dedicatedsystemmemory", gpu.systemMemory},
                                            {"video_adapter_sharedsystemmemory", gpu.sharedMemory}});
    // Libraries would draw with these. There is no such device here, and null is what tells them so.
    for (const char* key : {"video_d3d11_device", "video_d3d11_context", "video_d3d11_swapchain"})
        DsMap_Get(map)->Add(ScopedValue(key), RValue::Ptr(nullptr));
    DsMap_AddString(map, "udid", Host_GetMachineId().c_str());
    DsMap_AddReal(map, "is64bit", 1);
    return map;
}

std::string_view GetConfiguration() { return Header.configuration; }
bool IsPaused() { return Run_IsPaused; }

// --- the user ---

// The languages that games can be told of.
constexpr std::string_view LANGUAGES =
    " af am ar arn as az ba be bg bn bo br ca chr co cs cy da de dsb dv el en es et eu ff fi fil fo fr fy "
    "ga gl gsw gu ha haw he hi hr hu hy id ig ii is it iu ja ka kh kk kl kn ko kok ku ky lb lo lt lv "
    "mi mk ml mn moh mr ms mt ne nl no nso oc or pa pl prs ps pt qut quz rm ro ru rw sa sah si sk sl smn "
    "sq sv sw syr ta te tg th ti tk tn tr tt tzm ug uk ur uz vi wo xh yo zh zu ";

// Games know some languages only by a relative, or by another code.
constexpr std::pair<std::string_view, std::string_view> KNOWN_AS[] = {
    {"bs", "hr"}, {"ckb", "ku"}, {"dz", "bo"},  {"hsb", "dsb"}, {"km", "kh"},
    {"nb", "no"}, {"nn", "no"},  {"se", "smn"}, {"sr", "hr"}};

std::string GetLanguage() {
    std::string code = Host_UserLocaleName().language;
    for (const auto& [language, known] : KNOWN_AS)
        if (code == language) code = known;
    return LANGUAGES.find(" " + code + " ") != LANGUAGES.npos ? code : "--";
}
std::string GetRegion() { return Host_UserLocaleName().region; }

void SetClipboardText(std::string_view text) { Host_SetClipboardText(text.data()); }

// --- time and checks ---

double GetTimer() { return static_cast<double>(Timing_Time()); }
void Sleep(double milliseconds) { Timing_SleepPrecise(Real_ToInt64(milliseconds * 1000), false); }
void SetReleaseMode(double on) { Code_SetReleaseMode(on < 0.5); }

constexpr BuiltinRow ROWS[] = {
    {"os_get_info", PlainRoutine<GetInfo>, 0},
    {"os_get_config", PlainRoutine<GetConfiguration>, 0},
    {"Wuzu_GetConfig", PlainRoutine<GetConfiguration>, 0},
    {"os_get_language", PlainRoutine<GetLanguage>, 0},
    {"os_get_region", PlainRoutine<GetRegion>, 0},
    {"os_is_network_connected", PlainRoutine<Host_IsNetworkConnected>, 0},
    {"os_is_paused", PlainRoutine<IsPaused>, 0},
    {"clipboard_has_text", PlainRoutine<Host_ClipboardHasText>, 0},
    {"clipboard_get_text", PlainRoutine<Host_GetClipboardText>, 0},
    {"clipboard_set_text", PlainRoutine<SetClipboardText>, 1},
    {"get_timer", PlainRoutine<GetTimer>, 0},
    {"Wuzu_GetTimer", PlainRoutine<GetTimer>, 0},
    {"sleep", PlainRoutine<Sleep>, 1},
    {"scheduler_resolution_get", PlainRoutine<Runner_GetSchedulerPeriod>, 0},
    {"scheduler_resolution_set", PlainRoutine<Timing_SetSchedulerResolution>, 1},
    {"zvl_release_mode", PlainRoutine<SetReleaseMode>, 1},
    {"code_is_compiled", Builtin_Answer<1>, 0},

    // What only phones have.
    {"os_request_permission", Builtin_Answer<0>, 1},
    {"os_check_permission", Builtin_Answer<0>, 1},
    {"os_powersave_enable", Builtin_Answer<0>, 1},
    {"os_lock_orientation", Builtin_Answer<0>, 1},
    {"os_set_orientation_lock", Builtin_Answer<0>, 2},
    {"device_get_tilt_x", Builtin_Answer<0>, 0},
    {"device_get_tilt_y", Builtin_Answer<0>, 0},
    {"device_get_tilt_z", Builtin_Answer<0>, 0},
    {"device_is_keypad_open", Builtin_Answer<0>, 0},
    {"Wuzu_GetTiltX", Builtin_Answer<0>, 0},
    {"Wuzu_GetTiltY", Builtin_Answer<0>, 0},
    {"Wuzu_GetTiltZ", Builtin_Answer<0>, 0},
    {"Wuzu_IsKeypadOpen", Builtin_Answer<0>, 0},
    {"Wuzu_GetDevice", Builtin_Answer<-1>, 0},
    {"Wuzu_GetCPUDetails", Builtin_Answer<0>, 0},
    {"Wuzu_GetPlatform", Builtin_Answer<0>, 0},
    {"Wuzu_GetSessionKey", Builtin_Answer<0>, 0},
};

} // namespace

BuiltinTable Machine_Builtins() { return ROWS; }
