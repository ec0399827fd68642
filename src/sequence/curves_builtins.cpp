// The functions on animation curves. All else that game code does with one goes through its struct.
#include "room/layers/layer_arguments.h"
#include "sequence/builtin_tables.h"
#include "sequence/curves.h"

namespace {

// A struct, also one that is in no table, or an index. Null when it names none.
CAnimCurve* Arg_GetCurve(const RValue* args) {
    if (RValue_GetKind(args[0]) == VALUE_OBJECT) return RValue_GetObjectOf<CAnimCurve>(args[0]);
    return AnimCurve_Get(Arg_GetInt32(args, 0));
}

CAnimCurve* Arg_RequireCurve(const RValue* args) {
    CAnimCurve* curve = Arg_GetCurve(args);
    if (!curve) Error_Raise("%s() - specified curve not valid", Function_CurrentName());
    return curve;
}

void Create(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Object(AnimCurve_Create());
}

template<class Object> void New(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Object(new Object);
}

void Destroy(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1, "requires a curve ID or object")) return;
    CAnimCurve* curve = Arg_RequireCurve(args);
    if (curve && curve->fromDataFile)
        return Error_Raise("animcurve_destroy() - can't delete a curve created in the IDE");
    AnimCurve_Destroy(curve);
}

void Exists(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Layer_BeginCall(result, -1, argc, 1, "requires an animcurve ID or struct"))
        result = RValue::Real(AnimCurveTable.Contains(Arg_GetCurve(args)));
}

void Get(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1, "requires a curve ID")) return;
    if (CAnimCurve* curve = Arg_RequireCurve(args)) result = RValue::Object(curve);
}

void GetChannel(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 2)) return;
    const CAnimCurve* curve = Arg_GetCurve(args);
    if (!curve && RValue_GetKind(args[0]) == VALUE_OBJECT)
        Error_Raise(
            "animcurve_get_channel() - invalid object specified as curve object (either null or wrong "
            "type)");
    if (!curve) return;
    const bool byName = RValue_GetKind(args[1]) == VALUE_STRING;
    const int32_t place = byName ? curve->FindChannel(RValue_GetText(args[1])) : Arg_GetInt32(args, 1);
    if (static_cast<size_t>(place) < curve->channels.size())
        result = RValue::Object(curve->channels[place]);
    else if (!byName)
        Error_Raise("animcurve_get_channel() - specified channel index out of range");
}

void GetChannelIndex(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 2)) return;
    const CAnimCurve* curve = Arg_RequireCurve(args);
    if (!curve) return;
    if (RValue_GetKind(args[1]) != VALUE_STRING)
        return Error_Raise("animcurve_get_channel_index() - the channel name must be a string");
    result = RValue::Real(curve->FindChannel(RValue_GetText(args[1])));
}

// Its messages spell its name in another way.
void Evaluate(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(0);
    if (argc != 2) return Error_Raise("animcurvechannel_evaluate() - wrong number of arguments");
    auto* channel = RValue_GetObjectOf<CAnimCurveChannel>(args[0]);
    if (!channel)
        return Error_Raise(
            "animcurvechannel_evaluate() - first parameter is not valid animation curve channel");
    result = RValue::Real(channel->Evaluate(Arg_GetFloat(args, 1)));
}

constexpr BuiltinRow ROWS[] = {
    {"animcurve_create", Create, 0},
    {"animcurve_destroy", Destroy, 1},
    {"animcurve_exists", Exists, 1},
    {"animcurve_get", Get, 1},
    {"animcurve_get_channel", GetChannel, 2},
    {"animcurve_get_channel_index", GetChannelIndex, 2},
    {"animcurve_channel_new", New<CAnimCurveChannel>, 0},
    {"animcurve_point_new", New<CCurvePoint>, 0},
    {"animcurve_channel_evaluate", Evaluate, 2},
};

} // namespace

BuiltinTable AnimCurve_Builtins() { return ROWS; }
