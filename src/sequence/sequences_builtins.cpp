// The functions on sequences and their tracks. Most of them pass over an argument that names nothing in
// silence, and answer -1.
#include <vector>

#include "data/structures/ds_maps.h"
#include "object/objects.h"
#include "room/layers/layer_arguments.h"
#include "sequence/builtin_tables.h"
#include "sequence/playback/sequence_instances.h"
#include "sequence/views/properties.h"

namespace {

RValue IndicesOf(const auto& objects) {
    std::vector<int32_t> indices;
    for (const auto* object : objects)
        indices.push_back(object->index);
    return View_ToArray(indices);
}

// --- sequences ---------------------------------------------------------------------------------------------

CSequence* BeginCall(RValue& result, int argc, int wanted, const RValue* args) {
    return Layer_BeginCall(result, -1, argc, wanted) ? Sequence_FromValue(args, 0) : nullptr;
}

CSequence* Arg_RequireSequence(const RValue* args) {
    CSequence* sequence = Sequence_FromValue(args, 0);
    if (!sequence) Error_Raise("%s() - specified sequence not valid", Function_CurrentName());
    return sequence;
}

void Create(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Object(Sequence_Create());
}

void Destroy(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1, "requires a sequence ID or object")) return;
    CSequence* sequence = Arg_RequireSequence(args);
    if (sequence && sequence->fromDataFile)
        return Error_Raise("sequence_destroy() - can't delete a sequence created in the IDE");
    Sequence_Destroy(sequence);
}

// It alone takes no name.
void Exists(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 1, "requires a sequence ID or struct")) return;
    result = RValue::Real(RValue_GetKind(args[0]) == VALUE_OBJECT
                              ? SequenceTable.Contains(RValue_GetObjectOf<CSequence>(args[0]))
                              : Sequence_Exists(Arg_GetInt32(args, 0)));
}

void Get(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (Layer_BeginCall(result, -1, argc, 1, "requires a sequence ID"))
        result = View_ToValue(Arg_RequireSequence(args));
}

template<auto Field> void GetField(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const CSequence* sequence = BeginCall(result, argc, 1, args)) result = View_ToValue(sequence->*Field);
}

void GetTracks(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const CSequence* sequence = BeginCall(result, argc, 1, args)) result = IndicesOf(sequence->tracks);
}

void GetObjects(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (CSequence* sequence = BeginCall(result, argc, 1, args))
        result = View_ToArray(Sequence_CollectObjectIndices(*sequence));
}

void SetName(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (CSequence* sequence = BeginCall(result, argc, 2, args)) sequence->name = Arg_GetString(args, 1);
}

void SetLength(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (CSequence* sequence = BeginCall(result, argc, 2, args))
        sequence->length = static_cast<float>(std::max(Arg_GetInt32(args, 1), 0));
}

void SetSpeed(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (CSequence* sequence = BeginCall(result, argc, 2, args))
        sequence->playbackSpeed = std::max(0.0f, Arg_GetFloat(args, 1));
}

void SetLoopMode(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (CSequence* sequence = BeginCall(result, argc, 2, args)) sequence->loopmode = Arg_GetInt32(args, 1);
}

void OverrideObject(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!Layer_BeginCall(result, -1, argc, 3)) return;
    auto* instance = RValue_GetObjectOf<CSequenceInstance>(args[0]);
    if (!instance)
        return Error_Raise("sequence_instance_override_object() - specified sequence instance is not valid");
    const int32_t object = Arg_GetInt32(args, 1), replacement = Arg_GetInt32(args, 2);
    // The next step would make it, where game code could no longer catch the error. With -1 nobody plays.
    if (replacement != -1 && replacement < FIRST_REPLACING_INSTANCE && !Object_Exists(replacement))
        return Error_Raise("sequence_instance_override_object() - specified replacement is not valid");
    SequenceInstance_BindInstances(*instance, object, replacement, -1);
}

// --- tracks ------------------------------------------------------------------------------------------------

CSequenceBaseTrack* BeginTrackCall(RValue& result, double initial, int argc, int wanted, const RValue* args) {
    if (!Layer_BeginCall(result, initial, argc, wanted)) return nullptr;
    if (RValue_GetKind(args[0]) == VALUE_OBJECT) return RValue_GetObjectOf<CSequenceBaseTrack>(args[0]);
    return Track_Get(Arg_GetInt32(args, 0));
}

template<auto Field> void GetTrackField(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const auto* track = BeginTrackCall(result, -1, argc, 1, args)) result = View_ToValue(track->*Field);
}

template<auto List, int Missing>
void GetTrackList(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const auto* track = BeginTrackCall(result, Missing, argc, 1, args)) result = IndicesOf(track->*List);
}

void GetKeyframeCount(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (auto* track = BeginTrackCall(result, 0, argc, 1, args))
        result = RValue::Real(Track_GetKeyframeCount(*track));
}

// Empty for a key that is not told of.
std::vector<DsMapValue> DescribeKey(CTrackKeyBase* key) {
    if (const auto* graphic = TrackKey_As<CGraphicTrackKey>(key))
        return {{"sprite_index", graphic->spriteIndex}};
    if (const auto* audio = TrackKey_As<CAudioTrackKey>(key))
        return {{"sound_index", audio->soundIndex},
                {"emitter_index", audio->emitterIndex},
                {"mode", audio->playbackMode}};
    if (const auto* real = TrackKey_As<CRealTrackKey>(key))
        return {{"value", real->value}, {"curve_index", real->GetCurve() ? real->GetCurve()->index : -1}};
    if (const auto* colour = TrackKey_As<CColorTrackKey>(key)) return {{"value", colour->color}};
    if (const auto* truth = TrackKey_As<CBoolTrackKey>(key)) return {{"value", truth->value}};
    if (const auto* string = TrackKey_As<CStringTrackKey>(key)) return {{"value", string->value.c_str()}};
    if (const auto* nested = TrackKey_As<CSequenceTrackKey>(key))
        return {{"sequence_index", nested->sequence}};
    if (const auto* instance = TrackKey_As<CInstanceTrackKey>(key))
        return {{"object_index", instance->objectIndex}};
    if (const auto* text = TrackKey_As<CTextTrackKey>(key))
        return {{"text", text->text.c_str()},
                {"wrap", text->wrap},
                {"alignmentV", text->alignment >> 8 & 255},
                {"alignmentH", text->alignment & 255},
                {"font_index", text->fontIndex}};
    return {};
}

void GetKeyframe(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    CSequenceBaseTrack* track = BeginTrackCall(result, -1, argc, 2, args);
    const int32_t place = track ? Arg_GetInt32(args, 1) : -1;
    if (place < 0 || place >= Track_GetKeyframeCount(*track)) return;
    const Keyframe& keyframe = *Track_GetKeyframeStore(*track)->keyframes[place];
    CTrackKeyBase* key = keyframe.FirstKey<CTrackKeyBase>();
    const std::vector<DsMapValue> entries = DescribeKey(key && key->type == track->type ? key : nullptr);
    if (entries.empty()) return;
    const int map = DsMap_CreateWithValues({{"key", keyframe.frame},
                                            {"length", keyframe.length},
                                            {"stretch", keyframe.stretch},
                                            {"disabled", keyframe.disabled}});
    for (const DsMapValue& entry : entries)
        entry.text ? DsMap_AddString(map, entry.key, entry.text)
                   : DsMap_AddReal(map, entry.key, entry.number);
    result = RValue::Real(map);
}

// --- new parts ---------------------------------------------------------------------------------------------

// The messages spell the names of these functions in another way.
template<class Make>
void MakeOfType(RValue& result, int argc, const RValue* args, const char* function, const char* kind,
                Make make) {
    result = RValue::Real(-1);
    if (argc != 1) return Error_Raise("%s() - requires a type parameter", function);
    WZObjectBase* made = make(Arg_GetInt32(args, 0));
    if (!made) return Error_Raise("Unsupported %s type", kind);
    result = RValue::Object(made);
}

void NewTrack(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    MakeOfType(result, argc, args, "sequencetrack_new", "track", Track_Create);
}

void NewKeyframe(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    MakeOfType(result, argc, args, "sequencekeyframe_new", "keyframe",
               [](int32_t type) { return TrackType_HasKeys(type) ? new Keyframe : nullptr; });
}

void NewKey(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    MakeOfType(result, argc, args, "sequencekeyframedata_new", "keyframe", TrackKey_Create);
}

constexpr BuiltinRow ROWS[] = {
    {"sequence_create", Create, 0},
    {"sequence_destroy", Destroy, 1},
    {"sequence_exists", Exists, 1},
    {"sequence_get", Get, 1},
    {"sequence_get_name", GetField<&CSequence::name>, 1},
    {"sequence_get_length", GetField<&CSequence::length>, 1},
    {"sequence_get_fps", GetField<&CSequence::playbackSpeed>, 1},
    {"sequence_get_loopmode", GetField<&CSequence::loopmode>, 1},
    {"sequence_get_tracks", GetTracks, 1},
    {"sequence_get_objects", GetObjects, 1},
    {"sequence_name", SetName, 2},
    {"sequence_length", SetLength, 2},
    {"sequence_fps", SetSpeed, 2},
    {"sequence_loopmode", SetLoopMode, 2},
    {"sequence_track_get_name", GetTrackField<&CSequenceBaseTrack::name>, 1},
    {"sequence_track_get_type", GetTrackField<&CSequenceBaseTrack::type>, 1},
    {"sequence_track_get_numkeyframes", GetKeyframeCount, 1},
    {"sequence_track_get_tracks", GetTrackList<&CSequenceBaseTrack::tracks, 0>, 1},
    {"sequence_track_get_animcurves", GetTrackList<&CSequenceBaseTrack::ownedCurves, -1>, 1},
    {"sequence_track_get_keyframe", GetKeyframe, 2},
    {"sequence_track_new", NewTrack, 1},
    {"sequence_keyframe_new", NewKeyframe, 1},
    {"sequence_keyframedata_new", NewKey, 1},
    {"sequence_instance_override_object", OverrideObject, 3},
};

} // namespace

BuiltinTable Sequence_Builtins() { return ROWS; }
