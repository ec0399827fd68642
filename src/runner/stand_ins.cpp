// Holds the place of the main window and the frame loop.
#include "core/consoles.h"
#include "core/upcalls.h"
#include "graphics/upcalls.h"
#include "object/events.h"
#include "object/timelines.h"
#include "object/upcalls.h"
#include "room/cameras.h"
#include "room/layer_scripts.h"
#include "room/live_room.h"
#include "room/room_changes.h"
#include "script/upcalls.h"
#include "value/upcalls.h"

void Runner_ProcessMessages() {} // there is no window yet

// Room creation code and shaders have no names yet.
RunningEvent Run_DescribeEvent() {
    const bool isTimeline = EventTypeCurrent == EVENT_TIMELINE;
    return {.type = EventTypeCurrent,
            .number = EventNumber,
            .subject = isTimeline ? TimeLine_GetName(EventObject) : Object_GetName(EventObject)};
}
bool Run_IsEnding() { return RoomChangeRequest == ROOM_CHANGE_END_GAME; }
void Run_BeforeErrorDialog() {}
void Run_ClearInput() {}
void Run_EndAfterError() { RoomChangeRequest = ROOM_CHANGE_ABORT; }

void Run_GetEngineInstances(EngineInstances& out) {
    if (!Room_Current()) return;
    out.layerScripts = LayerScriptInstance;
    out.cameraScripts = Cameras.scriptInstance;
}

bool GameOptions_ShowCursor = true;
int64_t Run_DeferredFree(int64_t budget) { return budget; } // nothing waits to be freed
void Runner_ShowMessage(const char* text) { OutputConsole.Output("%s\n", text); }
void Runner_ResendWindowIcons() {}

// Sessions with other players count the frames; there is none yet.
bool Run_IsRollbackManaged() { return false; }
int64_t Run_GetCurrentFrame() { return 0; }
