// Holds the place of the debugger link and the debug overlay: no debugger can connect yet and nothing is
// shown.
#include <string>

#include "audio/upcalls.h"
#include "builtins/upcalls.h"
#include "core/consoles.h"
#include "debug/debugger.h"
#include "graphics/upcalls.h"
#include "network/upcalls.h"
#include "script/upcalls.h"
#include "vm/upcalls.h"

bool Debug_IsConnected() { return false; }
bool Debug_IsEvaluating() { return false; }
void Debug_ShowError(const std::string&) {}
void Debug_WaitForConnection() {}

// Nobody starts a server for the debugger yet.
void Debug_OnConnected() {}
void ProcessDebugPacket(wzSocket&, std::span<const uint8_t>) {}
void Debug_OnDisconnected() {}

// The interpreter asks these only while a debugger is connected.
bool Debug_IsPolling() { return false; }
int64_t Debug_LastTick() { return 0; }
void Debug_Tick() {}
int Debug_PausedLoop() { return 0; }
void Profiler_SetPaused(bool) {}
bool Breakpoint_FindCovered(const uint8_t*, uint32_t&) { return false; }
bool Breakpoint_ShouldStop(const uint8_t*) { return false; }
void Breakpoints_Unpatch() {}
void Breakpoints_Apply() {}

void Debug_PostEvent(int, const char*, ...) {} // there is no debugger to tell
uint32_t DebugOverlayFlags = 0;
void DebugOverlay_Init() {}
void DebugOverlay_StartFrame() {}
void DebugOverlay_Draw() {}
void DebugOverlay_Hook() {}
TextureD3D* DebugOverlay_FontTexture() { return nullptr; }
void DebugOverlay_BeginSection(uint32_t, const char*) {}
void DebugOverlay_EndSection() {}

// The overlay has no font yet, and does not ask `audio` for its tables.
float DebugText_LineHeight = 0;
int32_t DebugText_Width(const char*, int32_t) { return 0; }
int32_t DebugText_PrintfOutlined(int32_t, int32_t, uint32_t, uint32_t, const char*, ...) { return 0; }
void DebugDraw_Rect(int32_t, int32_t, int32_t, int32_t, uint32_t) {}
