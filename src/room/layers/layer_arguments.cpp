#include "room/layers/layer_arguments.h"

#include <cstring>

#include "core/consoles.h"
#include "room/live_room.h"

RoomLayer* Arg_GetLayer(const RValue* args, int index) {
    if (RValue_GetKind(args[index]) == VALUE_STRING)
        return Layer_FindByName(Layer_GetTargetRoom(), Arg_GetString(args, index));
    const int32_t id = Arg_GetInt32(args, index);
    return Layer_FindByID(Layer_GetTargetRoom(), id);
}

RoomLayer* Arg_RequireLayer(const RValue* args, const char* ending) {
    RoomLayer* layer = Arg_GetLayer(args, 0);
    if (!layer) Error_Raise("%s() - %s%s", Function_CurrentName(), NO_SUCH_LAYER, ending);
    return layer;
}

void Layer_Complain(const char* complaint) {
    DebugConsole.Output("%s() - %s\n", Function_CurrentName(), complaint);
}

int32_t Layer_AddToTargetRoom(RoomLayer& layer, std::unique_ptr<LayerElement> element) {
    CRoom* room = Layer_GetTargetRoom();
    return Layer_AddElement(*room, layer, std::move(element), room == Room_Current());
}

int32_t Layer_FindElementID(const RoomLayer& layer, const char* name, LayerElementType type) {
    if (!name || !*name) return -1;
    for (const LayerElement* element : layer.elements)
        if (strcasecmp(element->name.c_str(), name) == 0) return element->type == type ? element->id : -1;
    return -1;
}

bool Layer_HasElement(const RoomLayer& layer, int32_t elementID, LayerElementType type) {
    const LayerElement* element = Layer_FindElement(Layer_GetTargetRoom(), elementID);
    return element && element->layer == &layer && element->type == type;
}

void ElementRoutine_Destroy(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1)) return;
    const int32_t id = Arg_GetInt32(args, 0);
    Layer_DestroyElement(Layer_GetTargetRoom(), id, true, false);
}
