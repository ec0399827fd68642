// Layers as game code sees them, and what it does with the instances on them and with elements of any kind.
// layer_arguments.h tells the rules that these functions share.
#include <algorithm>
#include <cstdio>
#include <vector>

#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "room/builtin_tables.h"
#include "room/layers/layer_arguments.h"
#include "room/layers/layer_scripts.h"
#include "room/live_room.h"
#include "value/ref_array.h"

namespace {

constexpr const char* NOT_IN_ROOM = "layer not found in current room";
constexpr const char* CANNOT_FIND_LAYER = "can't find specified layer";

// The layer of the first argument. Without a complaint, nothing is said when there is none.
RoomLayer* FindLayer(const RValue* args, const char* complaint = nullptr) {
    RoomLayer* layer = Arg_GetLayer(args, 0);
    if (!layer && complaint) Layer_Complain(complaint);
    return layer;
}
RoomLayer* Begin(RValue& result, double initial, int argc, int wanted, const RValue* args,
                 const char* complaint = nullptr) {
    return Layer_BeginCall(result, initial, argc, wanted) ? FindLayer(args, complaint) : nullptr;
}
// For the functions that have their own words for a wrong count, and are silent while there is no room.
RoomLayer* BeginInRoom(RValue& result, int argc, int wanted, const RValue* args, const char* wrongCount) {
    if (!Layer_BeginCall(result, -1, argc, wanted, wrongCount) || !Layer_GetTargetRoom()) return nullptr;
    return FindLayer(args, CANNOT_FIND_LAYER);
}

void AnswerIDs(RValue& result, const std::vector<double>& ids) {
    Array_CreateFromReals(result, static_cast<int>(ids.size()), ids.data());
}

// --- making and finding layers -----------------------------------------------------------------------------

void layer_create(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    if (argc < 1) return Error_Raise("layer_create() - must have at least 1 argument");
    const int32_t depth = Arg_GetInt32(args, 0);
    const char* name = argc > 1 ? Arg_GetString(args, 1) : nullptr;
    CRoom* room = Layer_GetTargetRoom();
    if (!room) {
        result = RValue::Real(Layer_TakeID());
        return;
    }
    char madeName[24]; // after the id that it is about to get
    std::snprintf(madeName, sizeof madeName, "_layer_%x", static_cast<unsigned>(Layer_LastID() + 1));
    result = RValue::Real(Layer_Create(*room, depth, name ? name : madeName)->id);
}

void layer_destroy(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const RoomLayer* layer = Begin(result, -1, argc, 1, args, NOT_IN_ROOM))
        Layer_Destroy(*Layer_GetTargetRoom(), layer->id);
}

void layer_exists(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Begin(result, 0, argc, 1, args)) result = RValue::Real(1);
}

void layer_get_id(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1)) return;
    const char* name = Arg_GetString(args, 0);
    if (const RoomLayer* layer = Layer_FindByName(Layer_GetTargetRoom(), name))
        result = RValue::Real(layer->id);
}

void layer_get_id_at_depth(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    std::vector<double> ids;
    const CRoom* room = Layer_GetTargetRoom();
    if (room && HasArguments(argc, 1, "takes a single argument")) {
        const int32_t depth = Arg_GetInt32(args, 0);
        for (const RoomLayer* layer : room->layers)
            if (layer->depth == depth && !layer->managed) ids.push_back(layer->id);
    }
    if (ids.empty()) ids.push_back(-1);
    AnswerIDs(result, ids);
}

void layer_get_all(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    const CRoom* room = Layer_GetTargetRoom();
    if (!Layer_BeginCall(result, -1, argc, 0, "doesn't take any arguments") || !room) return;
    std::vector<double> ids;
    for (const RoomLayer* layer : room->layers)
        if (!layer->managed) ids.push_back(layer->id);
    AnswerIDs(result, ids);
}

void layer_get_all_elements(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const RoomLayer* layer = BeginInRoom(result, argc, 1, args, "takes one argument");
    if (!layer) return;
    std::vector<double> ids;
    for (const LayerElement* element : layer->elements)
        ids.push_back(element->id);
    AnswerIDs(result, ids);
}

// --- what a layer is like ----------------------------------------------------------------------------------

template<auto Field> void Set(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    if (RoomLayer* layer = Begin(result, -1, argc, 2, args)) Arg_Store(layer->*Field, args, 1);
}
template<auto Field, int Missing> void Get(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const RoomLayer* layer = Begin(result, Missing, argc, 1, args)) result = RValue::Real(layer->*Field);
}

void layer_get_name(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1, "takes a layer name or ID")) return;
    if (const RoomLayer* layer = FindLayer(args)) result = RValue::String(layer->name.c_str());
}

void layer_set_visible(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (RoomLayer* layer = Begin(result, -1, argc, 2, args, NO_SUCH_LAYER))
        layer->visible = Arg_GetBool(args, 1);
}
void layer_get_visible(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const RoomLayer* layer = Begin(result, 0, argc, 1, args, NO_SUCH_LAYER))
        result = RValue::Real(layer->visible);
}

void layer_depth(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    RoomLayer* layer = BeginInRoom(result, argc, 2, args, "wrong number of parameters");
    if (!layer) return;
    const int32_t depth = Arg_GetInt32(args, 1);
    if (depth == layer->depth) return;
    Layer_SetDepth(*Layer_GetTargetRoom(), *layer, depth, false);
    for (LayerElement* element : layer->elements)
        if (CInstance* instance = Element_GetInstance(element)) instance->SetDepth(static_cast<float>(depth));
}
void layer_get_depth(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const RoomLayer* layer = Begin(result, -1, argc, 1, args, NOT_IN_ROOM))
        result = RValue::Real(layer->depth);
}

template<void (RoomLayer::*Store)(const RValue&)>
void SetScript(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    RoomLayer* layer = Begin(result, -1, argc, 2, args);
    if (!layer) return;
    (layer->*Store)(args[1]);
    if (layer->HasScript()) Layer_MakeScriptInstance();
}
template<KeptValue RoomLayer::*Script>
void GetScript(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const RoomLayer* layer = Begin(result, -1, argc, 1, args))
        RValue_CopyConstruct(result, (layer->*Script).Get());
}

// --- settings for all layers -------------------------------------------------------------------------------

void layer_set_target_room(RValue&, CInstance*, CInstance*, int, RValue* args) {
    LayerTargetRoom = Arg_GetInt32(args, 0);
}
void layer_reset_target_room(RValue&, CInstance*, CInstance*, int, RValue*) { LayerTargetRoom = -1; }
void layer_get_target_room(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(LayerTargetRoom);
}

void layer_force_draw_depth(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    constexpr float FARTHEST = 16000;
    if (!HasArguments(argc, 2, "takes two parameters")) return;
    LayerForcedDepth = {Arg_GetBool(args, 0),
                        std::clamp(static_cast<float>(Arg_GetInt32(args, 1)), -FARTHEST, FARTHEST)};
}
void layer_is_draw_depth_forced(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(LayerForcedDepth.on);
}
void layer_get_forced_depth(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(LayerForcedDepth.depth);
}

// --- elements of any kind ----------------------------------------------------------------------------------

LayerElement* BeginWithElement(RValue& result, int argc, int wanted, const RValue* args) {
    const char* wrongCount = wanted == 1 ? "takes a single parameter" : "takes two parameters";
    if (!Layer_BeginCall(result, -1, argc, wanted, wrongCount)) return nullptr;
    if (!Layer_GetTargetRoom()) {
        Layer_Complain("room is invalid");
        return nullptr;
    }
    LayerElement* element = Arg_GetElement(args, 0);
    if (!element) Layer_Complain("can't find specified element");
    return element;
}

void layer_get_element_layer(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const LayerElement* element = BeginWithElement(result, argc, 1, args))
        result = RValue::Real(element->layer->id);
}
void layer_get_element_type(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const LayerElement* element = BeginWithElement(result, argc, 1, args))
        result = RValue::Real(element->type);
}

// The only one that does not take a layer's name.
void layer_element_move(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    LayerElement* element = BeginWithElement(result, argc, 2, args);
    if (!element) return;
    CRoom* room = Layer_GetTargetRoom();
    RoomLayer* layer = Layer_FindByID(room, Arg_GetInt32(args, 1));
    if (!layer) return Layer_Complain("can't find target layer");
    Layer_MoveElement(*room, *element, *layer);
}

// --- instances ---------------------------------------------------------------------------------------------

// In a template it is only a note of where the instance of that id will come to stand.
void PlaceInTemplate(CRoom& room, RoomLayer& layer, int32_t instanceID) {
    const LayerInstanceElement* before = Layer_FindInstanceElement(&room, instanceID);
    auto element = std::make_unique<LayerInstanceElement>();
    element->instanceID = instanceID;
    Layer_AddElement(room, layer, std::move(element), false);
    if (before) Layer_DestroyElement(&room, before->id, true, false);
}

void layer_add_instance(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    RoomLayer* layer = Layer_BeginCall(result, -1, argc, 2) ? Arg_RequireLayer(args, "") : nullptr;
    if (!layer) return;
    CRoom& room = *Layer_GetTargetRoom();
    const int32_t id = Arg_GetInt32(args, 1);
    if (&room != Room_Current()) return PlaceInTemplate(room, *layer, id);
    CInstance* instance = CInstance_FindById(id);
    if (!instance || !room.Holds(instance))
        return Error_Raise("layer_add_instance() - could not find specified instance");
    // A managed layer would go as soon as its only element left it.
    if (layer->elements.Count() == 1 && Element_GetInstance(layer->elements.First()) == instance &&
        layer->managed)
        return;
    Layer_RemoveInstance(room, *instance);
    Layer_AddInstance(room, *layer, *instance);
}

bool HasInstanceOf(const RoomLayer& layer, int32_t object) {
    for (LayerElement* element : layer.elements) {
        const CInstance* instance = Element_GetInstance(element);
        if (instance && instance->object &&
            (instance->object_index == object || instance->object->HasAncestor(object)))
            return true;
    }
    return false;
}

// "No" is -1, not 0.
void layer_has_instance(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    const RoomLayer* layer = Begin(result, -1, argc, 2, args, NO_SUCH_LAYER);
    if (!layer) return;
    const int32_t target = Arg_GetInt32(args, 1);
    if (target < FIRST_INSTANCE_ID) {
        if (HasInstanceOf(*layer, target)) result = RValue::Real(1);
        return;
    }
    const CInstance* instance = CInstance_FindById(target);
    if (!instance) return Layer_Complain("could not find specified instance");
    if (instance->Has(INSTANCE_ON_LAYER) && instance->layer == layer->id) result = RValue::Real(1);
}

void layer_instance_get_instance(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, TARGET_NOONE, argc, 1)) return;
    if (const auto* element = Arg_GetElementOf<LayerInstanceElement>(args, 0))
        result = RValue::Real(element->instanceID);
}

void layer_destroy_instances(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const RoomLayer* layer = BeginInRoom(result, argc, 1, args, "takes one argument"))
        Layer_DestroyInstances(*Layer_GetTargetRoom(), *layer);
}

// All elements are looked at: until the stage ends, their order does not tell who sleeps.
void instance_activate_layer(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const RoomLayer* layer = Begin(result, 0, argc, 1, args);
    if (!layer) return;
    std::vector<CInstance*> sleepers;
    for (LayerElement* element : layer->elements)
        if (CInstance* instance = Element_GetInstance(element);
            instance && instance->Has(INSTANCE_DEACTIVATED))
            sleepers.push_back(instance);
    Instance_Activate(std::move(sleepers));
}
void instance_deactivate_layer(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const RoomLayer* layer = Begin(result, 0, argc, 1, args);
    if (!layer) return;
    for (LayerElement* element : layer->elements)
        if (CInstance* instance = Element_GetInstance(element); instance && instance->IsAlive())
            instance->Deactivate();
}

// --- the table ---------------------------------------------------------------------------------------------

constexpr BuiltinRow TABLE[] = {
    {"layer_create", layer_create, 2},
    {"layer_destroy", layer_destroy, 1},
    {"layer_exists", layer_exists, 1},
    {"layer_get_id", layer_get_id, 1},
    {"layer_get_id_at_depth", layer_get_id_at_depth, 1},
    {"layer_get_all", layer_get_all, 0},
    {"layer_get_all_elements", layer_get_all_elements, 1},

    {"layer_get_name", layer_get_name, 1},
    {"layer_set_visible", layer_set_visible, 2},
    {"layer_get_visible", layer_get_visible, 1},
    {"layer_depth", layer_depth, 2},
    {"layer_get_depth", layer_get_depth, 1},
    {"layer_x", Set<&RoomLayer::x>, 2},
    {"layer_y", Set<&RoomLayer::y>, 2},
    {"layer_hspeed", Set<&RoomLayer::hspeed>, 2},
    {"layer_vspeed", Set<&RoomLayer::vspeed>, 2},
    {"layer_shader", Set<&RoomLayer::shader>, 2},
    {"layer_get_x", Get<&RoomLayer::x, 0>, 1},
    {"layer_get_y", Get<&RoomLayer::y, 0>, 1},
    {"layer_get_hspeed", Get<&RoomLayer::hspeed, 0>, 1},
    {"layer_get_vspeed", Get<&RoomLayer::vspeed, 0>, 1},
    {"layer_get_shader", Get<&RoomLayer::shader, -1>, 1},
    {"layer_script_begin", SetScript<&RoomLayer::SetBeginScript>, 2},
    {"layer_script_end", SetScript<&RoomLayer::SetEndScript>, 2},
    {"layer_get_script_begin", GetScript<&RoomLayer::beginScript>, 1},
    {"layer_get_script_end", GetScript<&RoomLayer::endScript>, 1},

    {"layer_set_target_room", layer_set_target_room, 1},
    {"layer_reset_target_room", layer_reset_target_room, 0},
    {"layer_get_target_room", layer_get_target_room, 0},
    {"layer_force_draw_depth", layer_force_draw_depth, 2},
    {"layer_is_draw_depth_forced", layer_is_draw_depth_forced, 0},
    {"layer_get_forced_depth", layer_get_forced_depth, 0},

    {"layer_get_element_layer", layer_get_element_layer, 1},
    {"layer_get_element_type", layer_get_element_type, 1},
    {"layer_element_move", layer_element_move, 2},

    {"layer_add_instance", layer_add_instance, 2},
    {"layer_has_instance", layer_has_instance, 2},
    {"layer_instance_get_instance", layer_instance_get_instance, 1},
    {"layer_destroy_instances", layer_destroy_instances, 1},
    {"instance_activate_layer", instance_activate_layer, 1},
    {"instance_deactivate_layer", instance_deactivate_layer, 1},
};

} // namespace

BuiltinTable Layer_Builtins() { return TABLE; }
