// The functions on the sequences that play on layers. Where one stands is the element's affair; how far it
// has come is that of its sequence instance, which only the current room has.
#include "core/consoles.h"
#include "object/events.h"
#include "room/layers/layer_arguments.h"
#include "sequence/builtin_tables.h"
#include "sequence/playback/sequence_events.h"
#include "sequence/playback/sequence_instances.h"
#include "sequence/views/properties.h"

namespace {

using Element = LayerSequenceElement;
using Instance = CSequenceInstance;

// --- elements ---

void Create(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(std::min(argc, 3), args); // the sequence may be a struct
    RoomLayer* layer = Layer_BeginCall(result, -1, argc, 4) ? Arg_RequireLayer(args, "") : nullptr;
    if (!layer) return;
    const CSequence* sequence = Sequence_FromValue(args, 3);
    if (!sequence) return Error_Raise("layer_sequence_create() - couldn't find specified sequence\n");
    auto element = std::make_unique<Element>();
    element->x = static_cast<float>(Arg_GetReal(args, 1));
    element->y = static_cast<float>(Arg_GetReal(args, 2));
    element->sequence = sequence->index;
    result = RValue::Real(Layer_AddToTargetRoom(*layer, std::move(element)));
}

// Whatever the kind of the element.
void Destroy(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1)) return;
    const int32_t id = Arg_GetInt32(args, 0);
    CRoom* room = Layer_GetTargetRoom();
    if (Instance* instance = SequenceInstance_OfElement(Element_As<Element>(Layer_FindElement(room, id))))
        SequenceInstance_PerformEvent(*instance, EVENT_DESTROY, 0);
    Layer_DestroyElement(room, id, true, false);
}

// The bit has the next step evaluate the sequence even when it rests.
template<auto Field, TrackParameter Changed>
void Place(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Args_SettleNumbers(argc, args);
    if (!Layer_BeginCall(result, -1, argc, 2)) return;
    Element* element = Arg_GetElementOf<Element>(args, 0);
    if (!element)
        return DebugConsole.Output("%s() - invalid sequence element specified\n", Function_CurrentName());
    element->*Field = Arg_GetFloat(args, 1);
    element->changedBits |= Parameter_Bit(Changed);
}

void IsPlayed(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Bool(false);
    if (!HasArguments(argc, 1)) return;
    const int32_t sequence = Arg_GetInt32(args, 0);
    Room_ForEachSequence(Layer_GetTargetRoom(), [&](const Element& element, Instance&) {
        if (element.sequence == sequence) result = RValue::Bool(true);
    });
}

// --- their sequence instances ---

Instance* BeginCall(RValue& result, double initial, int argc, int wanted, RValue* args) {
    Args_SettleNumbers(argc, args);
    if (!Layer_BeginCall(result, initial, argc, wanted)) return nullptr;
    return SequenceInstance_OfElement(Arg_GetElementOf<Element>(args, 0));
}

template<auto Setter> void Steer(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Instance* instance = BeginCall(result, -1, argc, 2, args)) (instance->*Setter)(Arg_GetFloat(args, 1));
}

void SetSpeedScale(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Instance* instance = BeginCall(result, -1, argc, 2, args))
        instance->speedScale = Arg_GetFloat(args, 1);
}

template<auto Action> void Act(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Instance* instance = BeginCall(result, -1, argc, 1, args)) Action(*instance);
}

template<auto Field, int Missing = -1>
void Get(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const Instance* instance = BeginCall(result, Missing, argc, 1, args))
        result = RValue::Real(instance->*Field);
}

void GetInstance(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = View_ToValue(BeginCall(result, -1, argc, 1, args));
}

CSequence* BeginSequenceCall(RValue& result, int argc, RValue* args) {
    const Instance* instance = BeginCall(result, -1, argc, 1, args);
    return instance ? Sequence_Get(instance->sequence) : nullptr;
}

void GetSequence(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = View_ToValue(BeginSequenceCall(result, argc, args));
}

void GetLength(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const CSequence* sequence = BeginSequenceCall(result, argc, args))
        result = RValue::Real(sequence->length);
}

constexpr BuiltinRow ROWS[] = {
    {"layer_sequence_create", Create, 4},
    {"layer_sequence_destroy", Destroy, 1},
    {"layer_sequence_exists", ElementRoutine_Exists<Element>, 2},
    {"layer_sequence_x", Place<&Element::x, PARAMETER_POSITION>, 2},
    {"layer_sequence_y", Place<&Element::y, PARAMETER_POSITION>, 2},
    {"layer_sequence_angle", Place<&Element::angle, PARAMETER_ROTATION>, 2},
    {"layer_sequence_xscale", Place<&Element::xscale, PARAMETER_SCALE>, 2},
    {"layer_sequence_yscale", Place<&Element::yscale, PARAMETER_SCALE>, 2},
    {"layer_sequence_headpos", Steer<&Instance::SetHeadPosition>, 2},
    {"layer_sequence_headdir", Steer<&Instance::SetHeadDirection>, 2},
    {"layer_sequence_speedscale", SetSpeedScale, 2},
    {"layer_sequence_pause", Act<SequenceInstance_Pause>, 1},
    {"layer_sequence_play", Act<SequenceInstance_Play>, 1},
    {"layer_sequence_get_x", ElementRoutine_Get<Element, &Element::x, -1>, 1},
    {"layer_sequence_get_y", ElementRoutine_Get<Element, &Element::y, -1>, 1},
    {"layer_sequence_get_angle", ElementRoutine_Get<Element, &Element::angle, -1>, 1},
    {"layer_sequence_get_xscale", ElementRoutine_Get<Element, &Element::xscale, -1>, 1},
    {"layer_sequence_get_yscale", ElementRoutine_Get<Element, &Element::yscale, -1>, 1},
    {"layer_sequence_get_headpos", Get<&Instance::headPosition>, 1},
    {"layer_sequence_get_headdir", Get<&Instance::headDirection, 1>, 1},
    {"layer_sequence_get_speedscale", Get<&Instance::speedScale>, 1},
    {"layer_sequence_get_length", GetLength, 1},
    {"layer_sequence_get_sequence", GetSequence, 1},
    {"layer_sequence_get_instance", GetInstance, 1},
    {"layer_sequence_is_paused", Get<&Instance::paused>, 1},
    {"layer_sequence_is_finished", Get<&Instance::finished>, 1},
    {"sequence_instance_exists", IsPlayed, 1},
};

} // namespace

BuiltinTable LayerSequence_Builtins() { return ROWS; }
