// What error reports ask of the running game, and what follows from an error.
#include <span>

#include "graphics/shaders/shaders.h"
#include "object/events.h"
#include "object/objects.h"
#include "object/room_change_request.h"
#include "object/time/timelines.h"
#include "room/live_room.h"
#include "runner/window/main_window.h"
#include "script/reports/running_part.h"
#include "script/upcalls.h"
#include "vm/debugging/debugging.h"

namespace {

// A struct's method works for the instance that has called it.
const CInstance* NearestInstance() {
    VMCallView calls[20];
    for (const VMCallView& call : std::span(calls, VM_Calls(calls)))
        if (const CInstance* instance = Object_AsInstance(call.self)) return instance;
    return nullptr;
}

// Some code runs outside of events, as the code that a room gives one of its instances does. Then the
// instance tells which object it is about.
void DescribeObject(RunningEvent& event, WZObjectBase* self) {
    if (Object_Get(EventObject) && !PartScope::IsInnermost()) {
        event.subject = Object_GetName(EventObject);
        const CInstance* instance = NearestInstance();
        if (instance && instance->object_index != EventObject)
            event.caller = Object_GetName(instance->object_index);
        return;
    }
    const CInstance* instance = Object_AsInstance(self);
    if (instance && instance->object_index == InternalObjectIndex) instance = nullptr;
    if (instance) event.subject = Object_GetName(instance->object_index);
    if (RunningPart::Current)
        event.part = RunningPart::Current;
    else if (!instance)
        event.part = Room_Current() ? "code outside of events" : "the start of the game";
}

} // namespace

RunningEvent Run_DescribeEvent(WZObjectBase* self) {
    constexpr int ROOM_CODE = -2, SHADER_COMPILATION = -1;
    if (const ShaderFault* fault = Shader_GetRaisedFault())
        return {.type = SHADER_COMPILATION,
                .subject = fault->shaderName,
                .fragmentShader = fault->stage == GpuStage::pixel};
    RunningEvent event{.type = EventTypeCurrent, .number = EventNumber};
    if (event.type == ROOM_CODE)
        event.subject = Room_Name(CurrentRoomIndex);
    else if (event.type == EVENT_TIMELINE)
        event.subject = TimeLine_GetName(EventObject);
    else
        DescribeObject(event, self);
    return event;
}

void Run_EndAfterError() {
    RoomChangeRequest = ROOM_CHANGE_ABORT;
    Runner_PostQuit();
}
