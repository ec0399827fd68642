#include "sequence/sequence_loading.h"

#include <utility>

#include "core/consoles.h"
#include "room/record_file.h"
#include "script/builtin_functions.h"
#include "script/methods.h"
#include "sequence/model/parameter_tracks.h"
#include "sequence/sequences.h"
#include "sprite/upcalls.h"
#include "value/scoped_value.h"

namespace {

constexpr size_t WORD = sizeof(uint32_t);

enum TrackTagType : int32_t { TAG_LINK = 0, TAG_INVISIBLE = 1, TAG_DISABLE = 2 };

// 0 for a name that is none.
int32_t TypeOfModel(const std::string& model) {
    constexpr size_t PREFIX = 2;
    constexpr std::pair<const char*, SequenceTrackType> MODELS[] = {
        {"GraphicTrack", TRACK_GRAPHIC},
        {"AudioTrack", TRACK_AUDIO},
        {"RealTrack", TRACK_REAL},
        {"ColourTrack", TRACK_COLOUR},
        {"BoolTrack", TRACK_BOOL},
        {"StringTrack", TRACK_STRING},
        {"SequenceTrack", TRACK_SEQUENCE},
        {"ClipMaskTrack", TRACK_CLIP_MASK},
        {"ClipMask_Mask", TRACK_CLIP_MASK_MASK},
        {"ClipMask_Subject", TRACK_CLIP_MASK_SUBJECT},
        {"GroupTrack", TRACK_GROUP},
        {"SpriteFramesTrack", TRACK_SPRITE_FRAMES},
        {"InstanceTrack", TRACK_INSTANCE},
        {"TextTrack", TRACK_TEXT},
    };
    for (const auto& [name, type] : MODELS)
        if (model.size() > PREFIX && model.substr(PREFIX) == name) return type;
    return 0;
}

// The record of one sequence or curve, whose parts follow each other without any offsets.
class RecordReader {
  public:
    RecordReader(ByteReader record, RecordFile& file) : record(record), file(file) {}

    void ReadNamed(CAnimCurve& curve) {
        curve.name = ReadText();
        ReadCurve(curve);
    }

    void ReadNamed(CSequence& sequence) {
        sequence.name = ReadText();
        sequence.loopmode = record.ReadInt32();
        sequence.playbackSpeed = record.ReadFloat();
        sequence.playbackSpeedType = record.ReadInt32();
        sequence.length = record.ReadFloat();
        sequence.xorigin = static_cast<float>(record.ReadInt32());
        sequence.yorigin = static_cast<float>(record.ReadInt32());
        sequence.volume = record.ReadFloat();
        ReadEventKeyframes(*sequence.messageEventKeyframes, KEY_MESSAGE, sequence.length);
        ReadTracks(sequence, sequence.tracks, ReadCount(WORD), 0);
        ReadEventFunctions(sequence);
        ReadEventKeyframes(*sequence.momentKeyframes, KEY_MOMENT, sequence.length);
    }

  private:
    std::string ReadText() { return file.Text(record.ReadUInt32()); }
    int32_t ReadCount(size_t bytesEach) { return file.ReadCount(record, bytesEach); }

    // --- curves ---

    void ReadCurve(CAnimCurve& curve) {
        record.Skip(WORD);
        for (int32_t left = ReadCount(4 * WORD); left > 0; --left)
            curve.channels.push_back(curve.Hold(ReadChannel()));
    }

    CAnimCurveChannel* ReadChannel() {
        auto* channel = new CAnimCurveChannel;
        channel->name = ReadText();
        channel->type = record.ReadInt32();
        channel->iterations = record.ReadInt32();
        for (int32_t left = ReadCount(6 * WORD); left > 0; --left) {
            auto* point = new CCurvePoint;
            for (float* number : {&point->posx, &point->value, &point->inHandleX, &point->inHandleY,
                                  &point->outHandleX, &point->outHandleY})
                *number = record.ReadFloat();
            channel->points.push_back(channel->Hold(point));
        }
        return channel;
    }

    // --- keys ---

    void ReadCurveOf(CCurveTrackKey& key) {
        const bool isEmbedded = record.ReadBool32();
        key.curveIndex = record.ReadInt32();
        if (!isEmbedded) return;
        key.SetCurve(new CAnimCurve);
        ReadCurve(*key.embeddedCurve);
    }

    void ReadKey(CTrackKeyBase* key) {
        key->channel = record.ReadInt32();
        if (auto* graphic = TrackKey_As<CGraphicTrackKey>(key)) {
            graphic->spriteIndex = record.ReadInt32();
        } else if (auto* audio = TrackKey_As<CAudioTrackKey>(key)) {
            for (int32_t* number : {&audio->soundIndex, &audio->emitterIndex, &audio->playbackMode})
                *number = record.ReadInt32();
        } else if (auto* real = TrackKey_As<CRealTrackKey>(key)) {
            real->value = record.ReadFloat();
            ReadCurveOf(*real);
        } else if (auto* colour = TrackKey_As<CColorTrackKey>(key)) {
            colour->color = record.ReadUInt32();
            ReadCurveOf(*colour);
        } else if (auto* truth = TrackKey_As<CBoolTrackKey>(key)) {
            truth->value = record.ReadBool32();
        } else if (auto* string = TrackKey_As<CStringTrackKey>(key)) {
            string->value = ReadText();
        } else if (auto* nested = TrackKey_As<CSequenceTrackKey>(key)) {
            nested->sequence = record.ReadInt32();
        } else if (auto* frame = TrackKey_As<CSpriteFramesTrackKey>(key)) {
            frame->imageIndex = record.ReadInt32();
        } else if (auto* instance = TrackKey_As<CInstanceTrackKey>(key)) {
            instance->objectIndex = record.ReadInt32();
        } else if (auto* text = TrackKey_As<CTextTrackKey>(key)) {
            text->text = ReadText();
            text->wrap = record.ReadInt32() == 1;
            text->alignment = record.ReadInt32();
            text->fontIndex = record.ReadInt32();
        } else if (auto* message = TrackKey_As<CMessageEventKey>(key)) {
            for (int32_t left = ReadCount(WORD); left > 0; --left)
                message->events.push_back(ReadText());
        } else if (auto* moment = TrackKey_As<CMomentEventKey>(key)) {
            if (record.ReadInt32() > 0) moment->eventName = ReadText(); // one, whatever the count
        }
    }

    Keyframe* ReadKeyframe(SequenceTrackType type) {
        auto* keyframe = new Keyframe;
        keyframe->frame = record.ReadFloat();
        keyframe->length = record.ReadFloat();
        keyframe->stretch = record.ReadBool32();
        keyframe->disabled = record.ReadBool32();
        for (int32_t left = ReadCount(2 * WORD); left > 0; --left) {
            CTrackKeyBase* key = TrackKey_Create(type);
            ReadKey(key);
            keyframe->AddKey(key);
        }
        return keyframe;
    }

    // They are points in time, and one that was meant for the very end must not miss it by a rounding.
    void ReadEventKeyframes(CKeyFrameStore& store, SequenceTrackType type, float end) {
        for (int32_t left = ReadCount(5 * WORD); left > 0; --left) {
            Keyframe* keyframe = ReadKeyframe(type);
            keyframe->length = 0;
            if (keyframe->frame < end && keyframe->frame > end - 0.0002) keyframe->frame = end;
            store.AddKeyframe(keyframe);
        }
    }

    void ReadEventFunctions(CSequence& sequence) {
        for (int32_t left = ReadCount(2 * WORD); left > 0; --left) {
            const int32_t event = record.ReadInt32();
            const std::string name = ReadText();
            int function = -1;
            if (event >= SEQUENCE_CREATE && event <= SEQUENCE_ASYNC_SYSTEM && !name.empty() &&
                Code_Function_Find(name.c_str(), function))
                sequence.eventFunctions.emplace_back(static_cast<SequenceEvent>(event), function);
        }
    }

    // --- tracks ---

    // Lists hold their tracks in the opposite order to the file, also when damage ends them early.
    void ReadTracks(CSequenceBaseClass& holder, TrackList& list, int32_t count, int depth) {
        constexpr int DEEPEST = 100;
        if (depth > DEEPEST) record.Fail("tracks are nested too deeply");
        const struct Reverser {
            ~Reverser() { std::ranges::reverse(list); }
            TrackList& list;
        } reverser{list};
        for (; count > 0; --count)
            list.push_back(holder.Hold(ReadTrack(depth)));
    }

    CSequenceBaseTrack* ReadTrack(int depth) {
        CSequenceBaseTrack* track = Track_Create(TypeOfModel(ReadText()));
        if (!track) record.Fail("a track is of no known kind");
        track->name = ReadText();
        track->subType = record.ReadInt32();
        track->traits = record.ReadInt32();
        track->applyOnce = record.ReadBool32();
        const int32_t tags = ReadCount(WORD), resources = ReadCount(WORD), subTracks = ReadCount(WORD);
        for (int32_t left = tags; left > 0; --left)
            ReadTag(*track);
        for (int32_t left = resources; left > 0; --left)
            if (ReadText() == "ZVAnimCurve")
                ReadCurve(*track->ownedCurves.emplace_back(track->Hold(AnimCurve_Create())));
        ReadTracks(*track, track->tracks, subTracks, depth + 1);
        if (track->keyframes) ReadKeysOf(*track);
        return track;
    }

    void ReadTag(CSequenceBaseTrack& track) {
        const int32_t tag = record.ReadInt32();
        if (tag == TAG_LINK) track.linkedIndex = record.ReadInt32();
        if (tag == TAG_INVISIBLE) track.visible = false;
        if (tag == TAG_DISABLE) track.enabled = false;
    }

    void ReadKeysOf(CSequenceBaseTrack& track) {
        record.Skip(-record.Position() % WORD);
        if (track.type == TRACK_REAL || track.type == TRACK_COLOUR)
            static_cast<CSequenceParameterTrack&>(track).interpolation = record.ReadInt32();
        CKeyFrameStore* store = Track_GetKeyframeStore(track); // a link may lead to a track without one
        for (int32_t left = ReadCount(5 * WORD); left > 0; --left)
            (store ? store : track.keyframes)->AddKeyframe(ReadKeyframe(track.type));
    }

    ByteReader record;
    RecordFile& file;
};

template<class Resource>
void LoadChunk(ByteReader chunk, const ByteReader& file, Resource* (*create)(), const char* kind) {
    RecordFile records(file);
    chunk.Skip(WORD);
    const int32_t count = chunk.ReadCount(WORD);
    for (int32_t index = 0; index < count; ++index) {
        Resource* resource = create();
        resource->index = index;
        resource->fromDataFile = true;
        try {
            if (const uint32_t offset = chunk.ReadUInt32())
                RecordReader(records.At(offset), records).ReadNamed(*resource);
        } catch (const DamagedData& damage) {
            DebugConsole.Output("%s %d is damaged: %s\n", kind, index, damage.what());
        }
    }
}

void BindMember(WZObjectBase& holder, const char* member, int function) {
    ScopedValue method;
    if (Method_Bind(method, nullptr, function)) holder.Add(member, method, PROPERTY_NORMAL);
}

void BindMoment(CMomentEventKey& key) {
    const std::string name = std::exchange(key.eventName, {});
    int function = -1;
    if (!name.empty() && Code_Function_Find(name.c_str(), function)) BindMember(key, "event", function);
}

} // namespace

// The places of the game's curves are the numbers by which everybody knows them. Tracks that were read before
// may have brought curves of their own, which stand behind.
bool AnimCurve_Load(ByteReader chunk, const ByteReader& file) {
    const SequenceSlots<CAnimCurve> before = std::exchange(AnimCurveTable, {});
    LoadChunk(chunk, file, AnimCurve_Create, "Animation curve");
    for (CAnimCurve* curve : before.Places())
        if (curve) AnimCurveTable.Add(curve);
    return true;
}

bool Sequence_Load(ByteReader chunk, const ByteReader& file) {
    LoadChunk(chunk, file, Sequence_Create, "Sequence");
    return true;
}

bool Sequence_Prepare() {
    for (CSequence* sequence : SequenceTable.Places()) {
        if (!sequence) continue;
        for (const auto& [event, function] : std::exchange(sequence->eventFunctions, {}))
            BindMember(*sequence, SEQUENCE_EVENT_MEMBERS[event], function);
        for (const Keyframe* keyframe : sequence->momentKeyframes->keyframes)
            if (auto* key = keyframe->FirstKey<CMomentEventKey>()) BindMoment(*key);
    }
    return true;
}

CSequence* Sequence_LoadForSprite(ByteReader record, const ByteReader& file, SequenceOrigin& origin) {
    auto* sequence = new CSequence;
    try {
        RecordFile records(file);
        RecordReader(record, records).ReadNamed(*sequence);
    } catch (const DamagedData& damage) {
        DebugConsole.Output("The sequence of a sprite is damaged: %s\n", damage.what());
        return nullptr;
    }
    origin = {sequence->xorigin, sequence->yorigin};
    GCObjectContainer_Add(sequence);
    return sequence;
}

void Sequence_ReleaseFromSprite(CSequence* sequence) { GCObjectContainer_Remove(sequence); }
