// Sequences, tracks, keyframe stores and keyframes as game code sees them.
#include "core/consoles.h"
#include "sequence/model/parameter_tracks.h"
#include "sequence/sequences.h"
#include "sequence/views/properties.h"
#include "sequence/views/views.h"

namespace {

void WriteChoice(int32_t& field, const RValue& value, int32_t highest, const char* what) {
    const int32_t choice = RValue_ToInt32(value);
    if (choice >= 0 && choice <= highest)
        field = choice;
    else
        OutputConsole.Output("Trying to set %s to out-of-bounds value %f\n", what, RValue_ToReal(value));
}

// --- stores and keyframes ----------------------------------------------------------------------------------

RValue ReadKeyframes(CKeyFrameStore& store, int index) { return View_ReadList(store.keyframes, index); }

// They stay in the order in which they are given.
void WriteKeyframes(CKeyFrameStore& store, const RValue& value, int index) {
    auto keyframes = View_TakeObjects<Keyframe>(store, value, index, "keyframes", nullptr);
    if (!keyframes) return;
    store.keyframes = std::move(*keyframes);
    store.MarkChanged();
}

// Only the whole array is sorted.
RValue ReadChannels(Keyframe& keyframe, int index) {
    std::vector<CTrackKeyBase*> keys;
    for (const auto& entry : keyframe.channels)
        keys.push_back(entry.value);
    if (index == WHOLE_VALUE) std::ranges::stable_sort(keys, {}, &CTrackKeyBase::channel);
    return View_ReadList(keys, index);
}

void WriteChannels(Keyframe& keyframe, const RValue& value, int index) {
    const auto keys =
        View_TakeObjects<CTrackKeyBase>(keyframe, value, index, "channels", "an keyframe channel");
    if (!keys) return;
    keyframe.channels.Clear();
    for (CTrackKeyBase* key : *keys)
        keyframe.AddKey(key);
}

StructView KeyframeView{"SequenceKeyframe",
                        "SequenceKeyframePrototype",
                        {
                            Property<&Keyframe::frame>("frame"),
                            Property<&Keyframe::length>("length"),
                            Property<&Keyframe::stretch>("stretch"),
                            Property<&Keyframe::disabled>("disabled"),
                            Property<ReadChannels, WriteChannels>("channels"),
                        }};

// --- sequences ---------------------------------------------------------------------------------------------

void WriteLoopMode(CSequence& sequence, const RValue& value) {
    WriteChoice(sequence.loopmode, value, PLAY_BACK_AND_FORTH, "loopmode property of sequence");
}
void WriteSpeedType(CSequence& sequence, const RValue& value) {
    WriteChoice(sequence.playbackSpeedType, value, 1, "playbackSpeedType property of sequence");
}

template<auto Store> RValue ReadEventKeyframes(CSequence& sequence) {
    return View_ToArray((sequence.*Store)->keyframes);
}
template<auto Store> void WriteEventKeyframes(CSequence& sequence, const RValue& value, int index) {
    WriteKeyframes(*(sequence.*Store), value, index);
}
template<auto Store> constexpr ClassMember EventKeyframes(const char* name) {
    return Property<ReadEventKeyframes<Store>, WriteEventKeyframes<Store>>(name);
}

template<class Holder> RValue ReadTracks(Holder& holder, int index) {
    return View_ReadList(holder.tracks, index);
}

// The order is turned round, as that of the data file is.
void WriteTracks(CSequence& sequence, const RValue& value, int index) {
    const auto tracks = View_TakeObjects<CSequenceBaseTrack>(sequence, value, index, "tracks", "a track");
    if (tracks) sequence.tracks.assign(tracks->rbegin(), tracks->rend());
}

StructView SequenceView{"Sequence",
                        "SequencePrototype",
                        {
                            Property<&CSequence::name>("name"),
                            Property<&CSequence::loopmode, WriteLoopMode>("loopmode"),
                            Property<&CSequence::playbackSpeed>("playbackSpeed"),
                            Property<&CSequence::playbackSpeedType, WriteSpeedType>("playbackSpeedType"),
                            Property<&CSequence::length, WriteNotNegative<&CSequence::length>>("length"),
                            Property<&CSequence::xorigin>("xorigin"),
                            Property<&CSequence::yorigin>("yorigin"),
                            Property<&CSequence::volume, WriteNotNegative<&CSequence::volume>>("volume"),
                            EventKeyframes<&CSequence::messageEventKeyframes>("messageEventKeyframes"),
                            EventKeyframes<&CSequence::momentKeyframes>("momentKeyframes"),
                            Property<ReadTracks<CSequence>, WriteTracks>("tracks"),
                        }};

// --- tracks ------------------------------------------------------------------------------------------------

using Track = CSequenceBaseTrack;

void WriteTrackName(Track& track, const RValue& value) {
    track.name = View_FromValue<std::string>(value);
    track.subType = Parameter_FromName(track.name.c_str());
}

RValue ReadTraits(Track& track) { return RValue::Int32(track.traits); }
RValue ReadLinked(Track& track) { return RValue::Real(Track_GetLinkedTrack(track) != nullptr); }
RValue ReadLinkedTrack(Track& track) { return View_ToValue(Track_GetLinkedTrack(track)); }

void WriteSubTracks(Track& track, const RValue& value, int index) {
    auto tracks = View_TakeObjects<Track>(track, value, index, "tracks", "a track");
    if (!tracks) return;
    for (size_t place = 0; place < tracks->size(); ++place)
        if ((*tracks)[place]->Contains(&track))
            return Error_Raise("Entry %zu in array passed to tracks property contains the track itself",
                               place);
    track.tracks = std::move(*tracks);
}

RValue ReadTrackKeyframes(Track& track, int index) {
    CKeyFrameStore* store = Track_GetKeyframeStore(track);
    return store ? ReadKeyframes(*store, index) : RValue::Real(-1);
}

void WriteTrackKeyframes(Track& track, const RValue& value, int index) {
    CKeyFrameStore* store = Track_GetKeyframeStore(track);
    store ? WriteKeyframes(*store, value, index) : Error_Raise("Track data is corrupted");
}

void WriteInterpolation(CSequenceParameterTrack& track, const RValue& value) {
    WriteChoice(track.interpolation, value, 1, "interpolation property of track");
}

template<auto Part, SequenceTrackType Type>
void WritePart(CSequenceClipMaskTrack& clip, const RValue& value) {
    Track* part = RValue_GetObjectOf<Track>(value);
    if (part && part->type == Type && !part->Contains(&clip))
        clip.*Part = clip.Hold(part);
    else
        Error_Raise("Attempting to set %s track to an invalid value",
                    Type == TRACK_CLIP_MASK_MASK ? "mask" : "subject");
}
template<auto Part, SequenceTrackType Type> constexpr ClassMember ClipPart(const char* name) {
    return Property<Part, WritePart<Part, Type>>(name);
}

std::vector<ClassMember> TrackMembers(std::initializer_list<ClassMember> more) {
    std::vector<ClassMember> members{
        ReadOnly<&Track::type>("type"),
        Property<&Track::name, WriteTrackName>("name"),
        ReadOnly<&Track::subType>("subType"),
        Property<ReadTraits, &Track::traits>("traits"),
        Property<ReadTracks<Track>, WriteSubTracks>("tracks"),
        Property<&Track::visible>("visible"),
        Property<&Track::enabled>("enabled"),
        ReadOnly<ReadLinked>("linked"),
        ReadOnly<ReadLinkedTrack>("linkedTrack"),
        Property<ReadTrackKeyframes, WriteTrackKeyframes>("keyframes"),
    };
    for (const ClassMember& member : more)
        members.push_back(member);
    return members;
}

constexpr ClassMember INTERPOLATION =
    Property<&CSequenceParameterTrack::interpolation, WriteInterpolation>("interpolation");

StructView TrackView{"SequenceTrack", "SequenceTrackPrototype", TrackMembers({})};
StructView RealTrackView{"SequenceRealTrack", "SequenceRealTrackPrototype", TrackMembers({INTERPOLATION})};
StructView ColourTrackView{"SequenceColourTrack", "SequenceColourPrototype", TrackMembers({INTERPOLATION})};
StructView ClipMaskTrackView{
    "SequenceClipMaskTrack", "SequenceClipMaskTrackPrototype",
    TrackMembers({ClipPart<&CSequenceClipMaskTrack::mask, TRACK_CLIP_MASK_MASK>("mask"),
                  ClipPart<&CSequenceClipMaskTrack::subject, TRACK_CLIP_MASK_SUBJECT>("subject")})};

} // namespace

void StructView_Install(CSequence& sequence) { SequenceView.InstallOn(sequence); }
void StructView_Install(Keyframe& keyframe) { KeyframeView.InstallOn(keyframe); }

void StructView_Install(CSequenceBaseTrack& track) {
    switch (track.type) {
    case TRACK_REAL:
        return RealTrackView.InstallOn(track);
    case TRACK_COLOUR:
        return ColourTrackView.InstallOn(track);
    case TRACK_CLIP_MASK:
        return ClipMaskTrackView.InstallOn(track);
    default:
        return TrackView.InstallOn(track);
    }
}

void StructView_Install(CKeyFrameStore& store) {
    constexpr ClassMember KEYFRAMES = Property<ReadKeyframes, WriteKeyframes>("keyframes");
    Struct_InitAsObject(&store);
    store.className = "SequenceKeyframeStore";
    store.AddObject(KEYFRAMES.name, Property_Create(&store, KEYFRAMES.getter, KEYFRAMES.setter), 0);
}
