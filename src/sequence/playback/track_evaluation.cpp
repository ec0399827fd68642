#include "sequence/playback/track_evaluation.h"

#include <cmath>

#include "audio/audio_groups.h"
#include "audio/emitters.h"
#include "audio/voice_controls.h"
#include "audio/voices.h"
#include "object/instance.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "sequence/model/parameter_tracks.h"
#include "sequence/playback/nested_keys.h"
#include "sequence/playback/playing.h"
#include "sequence/playback/sequence_events.h"
#include "sequence/playback/sequence_instances.h"
#include "sprite/sprites.h"
#include "value/conversions.h"

namespace {

// --- sprites with a sequence of their own ------------------------------------------------------------------

// What the track's image speed amounts to from the beginning of the key to a head, which is held within it.
template<class Key> float CountImageFrames(const TrackEvalNode& node, const KeyAt<Key>& shown, float head) {
    const float begin = shown.keyframe->frame;
    float frames = -1;
    for (CSequenceBaseTrack* parameter : node.track->tracks) {
        if (parameter->subType != PARAMETER_IMAGE_SPEED || parameter->type != TRACK_REAL) continue;
        CSequenceParameterTrack* rows = parameter->IsEnabled() ? Track_GetRowHolder(*parameter) : nullptr;
        if (rows) rows->IntegrateRow(0, begin, begin + shown.TimeAt(head, shown.Span()), shown.end, frames);
    }
    return frames;
}

// Through all rounds of the sprite's sequence.
template<class Key>
float SpriteTimeAt(float head, const CSequence& own, const Playing& playing, const TrackEvalNode& node,
                   const KeyAt<Key>& shown) {
    const float frames =
        node.imageFrames >= 0 ? CountImageFrames(node, shown, head) : shown.TimeAt(head, shown.Length());
    return frames * Sequence_GetNestedRate(own, playing.sequence);
}

// Sends the messages on the way. Answers whether that led over an end of the sprite's sequence.
template<class Key>
bool PlaySprite(const CSequence& own, int id, const Playing& playing, const TrackEvalNode& node,
                const KeyAt<Key>& shown) {
    bool ended = false;
    for (const HeadLeg& leg : playing.Legs()) {
        const HeadTravel travel =
            Sequence_TravelBetween(own, SpriteTimeAt(leg.from, own, playing, node, shown),
                                   SpriteTimeAt(leg.to, own, playing, node, shown));
        Sequence_QueueSpriteMessages(own, id, travel.from, {travel.to, travel.direction}, travel.wrapped);
        ended = ended || travel.wrapped;
    }
    return ended;
}

// --- steering an instance ----------------------------------------------------------------------------------

struct Pose {
    float angle, scaleX, scaleY;
};

// A mirrored matrix can be had by either scale; the one is taken that leaves the track's own angle.
Pose Decompose(const Matrix& world, float rotation) {
    Pose pose{std::atan2(world[1], world[0]) * -57.2957764f, std::hypot(world[0], world[1]),
              std::hypot(world[4], world[5])};
    if (world[0] * world[5] - world[1] * world[4] >= 0) return pose;
    if (std::abs(pose.angle - rotation) > 0.0001f) return {pose.angle - 180, -pose.scaleX, pose.scaleY};
    return {pose.angle, pose.scaleX, -pose.scaleY};
}

bool IsScrolled(const LayerSequenceElement& element) {
    return element.layer->x != 0 || element.layer->y != 0;
}

// What neither the tracks nor the element have a word on stays the instance's own affair. But it scrolls with
// the layer, also on the way back to where that began.
void Place(CInstance& bound, const TrackEvalNode& node, const LayerSequenceElement& element,
           const CSequenceInstance& owner, const Matrix& world) {
    const uint32_t given = node.evaluatedMask | element.changedBits;
    if ((given & Parameter_Bit(PARAMETER_POSITION)) || IsScrolled(element) || owner.scrolled)
        bound.SetPosition(world[12], world[13]);
    if (!(given & (Parameter_Bit(PARAMETER_ROTATION) | Parameter_Bit(PARAMETER_SCALE)))) return;
    const Pose pose = Decompose(world, node.rotation);
    if (given & Parameter_Bit(PARAMETER_ROTATION)) bound.SetImageAngle(pose.angle);
    if (given & Parameter_Bit(PARAMETER_SCALE)) {
        bound.SetImageXScale(pose.scaleX);
        bound.SetImageYScale(pose.scaleY);
    }
}

void Tint(CInstance& bound, const TrackEvalNode& node, const LayerSequenceElement& element) {
    constexpr uint32_t WHITE = 0xFFFFFF;
    if (!node.Carries(PARAMETER_BLEND_MULTIPLY) && (element.blend & WHITE) == WHITE && element.alpha == 1)
        return;
    bound.image_blend = 0;
    for (int part = 0; part < 3; ++part) {
        const float share = node.colormultiply[part] * (float(element.blend >> part * 8 & 255) / 255);
        bound.image_blend |= (Real_ToInt32(255 * share) & 255) << part * 8;
    }
    bound.image_alpha = element.alpha * node.colormultiply[3];
    bound.UpdateSimpleDrawFlag();
}

// The sprite's own sequence goes along with the scene, whatever pace that has.
void LeadSprite(CInstance& bound, const CSequence& own, const TrackEvalNode& node, const Playing& playing,
                const KeyAt<CInstanceTrackKey>& active) {
    const LayerInstanceElement* element = Layer_FindInstanceElement(Room_Current(), bound.id);
    if (PlaySprite(own, element ? element->id : -1, playing, node, active))
        Sequence_QueueAnimationEnd(bound.id);
    SequenceHead head{SpriteTimeAt(playing.Head(), own, playing, node, active)};
    Sequence_WrapHeadPosition(own, head);
    bound.sequencePosition = head.position;
    bound.sequenceDirection = head.direction;
    Sequence_GetRunningSpriteFrame(own, head.position, bound.image_index);
    if (bound.image_index < 0) Sequence_GetSpriteFrame(own, head.position, bound.image_index); // the very end
}

void Animate(CInstance& bound, const TrackEvalNode& node, const Playing& playing,
             const KeyAt<CInstanceTrackKey>& active) {
    if (node.Carries(PARAMETER_IMAGE_SPEED)) bound.image_speed = node.imagespeed;
    const bool isChosen = node.Carries(PARAMETER_IMAGE_INDEX);
    if (isChosen) bound.image_index = node.imageindex;
    const CSprite* sprite = isChosen || node.imageFrames >= 0 ? Sprite_Get(bound.sprite_index) : nullptr;
    if (!sprite || !sprite->sequence || !sprite->sequence->GetFramesTrack()) return;
    bound.Set(INSTANCE_FRAMES_LED); // or it would play the same frames again
    if (!isChosen) LeadSprite(bound, *sprite->sequence, node, playing, active);
}

// --- sounds ------------------------------------------------------------------------------------------------

bool CanPlay(int32_t emitter, int32_t soundId) {
    const CSound* sound = Audio_GetSound(soundId);
    return sound && AudioGroups_IsLoaded(sound->group) && Audio_EmitterExists(emitter);
}

// --- the walk ----------------------------------------------------------------------------------------------

// The nodes below one, or the uppermost ones of a playing sequence.
class NodeRow {
  public:
    explicit NodeRow(CSequenceInstance& instance) : holder(&instance), slot(&instance.firstNode) {}
    explicit NodeRow(TrackEvalNode& parent) : parent(&parent), holder(&parent), slot(&parent.firstChild) {}

    // A track keeps its node when others come or go before it. A newcomer gets a new one, or it would look
    // like what stood in its place.
    TrackEvalNode& Take(CSequenceBaseTrack& track) {
        TrackEvalNode* node = *slot;
        while (node && node->track != &track)
            node = node->nextSibling;
        if (!node) node = Create(track, *slot);
        *slot = holder->Hold(node);
        holder = node;
        slot = &node->nextSibling;
        return *node;
    }
    void End() const { *slot = nullptr; } // what is left belongs to tracks that have gone

  private:
    TrackEvalNode* Create(CSequenceBaseTrack& track, TrackEvalNode* next) const {
        auto* node = new TrackEvalNode;
        node->track = node->Hold(&track);
        node->parent = node->Hold(parent);
        node->nextSibling = node->Hold(next);
        return node;
    }

    TrackEvalNode* parent = nullptr;
    CSequenceBaseClass* holder;
    TrackEvalNode** slot;
};

class Evaluation {
  public:
    Evaluation(CSequenceInstance& instance, const LayerSequenceElement& element)
        : instance(instance), element(element) {}

    void EvaluateTracks(const Playing& playing, const TrackList& tracks, NodeRow& row, const Matrix& world,
                        bool force) {
        if (TrackPath_IsFull(SequenceEvalStack)) return;
        for (CSequenceBaseTrack* track : tracks) {
            if (!track->TakesNode()) continue;
            TrackEvalNode& node = row.Take(*track);
            EvaluateTrack(playing, node, world, force || playing.Head() != node.evaluatedAt);
        }
    }

  private:
    void EvaluateTrack(const Playing& playing, TrackEvalNode& node, const Matrix& outerWorld, bool changed) {
        CSequenceBaseTrack& track = *node.track;
        const PathStep step = SequenceEvalStack_Push({&track});
        if (changed) node.EvaluateParameters(playing.Head(), playing.sequence.length);
        if (track.type == TRACK_GRAPHIC) GraphicTrack_Evaluate(playing, node, changed);
        std::optional<NestedKey> key;
        if (track.type == TRACK_SEQUENCE) key.emplace(track, playing.Head(), playing.sequence.length);
        if (changed) {
            if (key && key->nested) node.AddOrigin(key->nested->xorigin, key->nested->yorigin);
            node.BuildMatrix();
            if (node.parent) node.Inherit();
        }

        const bool hasChildren = std::ranges::any_of(track.tracks, &CSequenceBaseTrack::TakesNode);
        if (!hasChildren && !key && track.type != TRACK_AUDIO && track.type != TRACK_INSTANCE) return;
        Matrix world;
        Matrix_Multiply(world, node.matrix, outerWorld);
        if (track.type == TRACK_AUDIO) AudioTrack_Evaluate(playing, node, world);
        if (track.type == TRACK_INSTANCE) InstanceTrack_Evaluate(playing, node, world);
        NodeRow below(node); // those of a nested sequence come first
        if (key) SequenceTrack_Evaluate(playing, node, *key, below, world, changed);
        if (hasChildren) EvaluateTracks(playing, track.tracks, below, world, changed);
        if (hasChildren || node.sequence) below.End(); // a nested sequence that is over may begin again
    }

    void GraphicTrack_Evaluate(const Playing& playing, TrackEvalNode& node, bool changed) const {
        const KeyAt<CGraphicTrackKey> shown(Track_GetKeyframeStore(*node.track), playing.Head(),
                                            playing.sequence.length);
        const CSprite* sprite = shown ? Sprite_Get(shown->spriteIndex) : nullptr;
        node.spriteIndex = sprite ? shown->spriteIndex : -1;
        if (!sprite) return;
        if (changed) node.AddOrigin(float(sprite->xOrigin), float(sprite->yOrigin));
        if (node.setFlags & NODE_IMAGE_SPEED_SET)
            node.imageFrames = CountImageFrames(node, shown, playing.Head());
        const CSequence* own = sprite->sequence;
        if (own && Sequence_HasMessages(*own) && own->GetFramesTrack() && sprite->frameCount > 1 &&
            !(node.setFlags & NODE_IMAGE_INDEX_SET))
            PlaySprite(*own, instance.index, playing, node, shown);
    }

    void SequenceTrack_Evaluate(const Playing& playing, TrackEvalNode& node, const NestedKey& key,
                                NodeRow& below, const Matrix& world, bool changed) {
        node.sequenceID = key.nested ? key.nested->index : -1;
        if (node.sequence != key.nested) node.sequence = node.Hold(key.nested);
        if (!key.nested) return;
        const PathStep step = SequenceEvalStack_Push({key.keyframe, key.key, key.nested});
        const auto timeAt = [&](float head) { return key.NestedTimeAt(head, playing.sequence, node); };
        Playing nested(*key.nested);
        for (const HeadLeg& leg : playing.Legs())
            nested.Run(Sequence_TravelBetween(*key.nested, timeAt(leg.from), timeAt(leg.to)));
        EvaluateTracks(nested, key.nested->tracks, below, world, changed);
    }

    void StartVoice(EmitterBinding& binding, const Playing& playing, const KeyAt<CAudioTrackKey>& at,
                    const CAudioTrackKey& key) const {
        binding.StopVoice();
        // A sound that cannot play says so in the log: once is enough.
        if (binding.isSilent && !CanPlay(binding.emitter, key.soundIndex)) return;
        const int32_t voice = Audio_PlaySound(binding.emitter, key.soundIndex, key.playbackMode == 0, 1);
        binding.isSilent = !Audio_IsVoiceId(voice);
        if (binding.isSilent) return;
        binding.voice = voice;
        const float time = playing.Head() - at.keyframe->frame;
        const float offset = binding.direction < 0 ? std::max(0.0f, at.Span() - 1 - time) : time;
        const float scale = instance.speedScale == 0 ? 1 : instance.speedScale;
        const float speed = std::abs(Sequence_GetFramesPerSecond(playing.sequence) * scale);
        Audio_SetTrackPosition(voice, speed > 0 ? offset / speed : offset);
    }

    void AudioTrack_Evaluate(const Playing& playing, TrackEvalNode& node, const Matrix& world) {
        node.emitterIndex = node.soundIndex = -1;
        if (!instance.IsRunning() || !node.track->IsVisible()) return;
        const KeyAt<CAudioTrackKey> at(Track_GetKeyframeStore(*node.track), playing.Head(),
                                       playing.sequence.length);
        if (!at.keyframe) return;
        const int way = playing.Way();
        at.keyframe->ForEachKey<CAudioTrackKey>([&](CAudioTrackKey& key) {
            const PathStep step = SequenceEvalStack_Push({at.keyframe, &key});
            EmitterBinding* binding = instance.emitters.Find(SequenceEvalStack);
            if (!binding) return;
            // First, so that a new voice is not heard as the last one was.
            Audio_EmitterGain(binding->emitter, instance.volume * node.gain * playing.sequence.volume);
            Audio_EmitterPitch(binding->emitter, node.pitch);
            Audio_EmitterPosition(binding->emitter, world[12], world[13], 0);
            const bool goesOn = binding->voice >= 0 && way * binding->direction >= 0 && !playing.BeganAnew();
            if (way != 0 || !goesOn) binding->direction = way;
            if (!goesOn) StartVoice(*binding, playing, at, key);
            binding->wanted = true;
            node.emitterIndex = binding->emitter;
            node.soundIndex = binding->voice;
        });
    }

    // Null when the key has no instance.
    CInstance* TakeControl(Keyframe& keyframe, CInstanceTrackKey& key) {
        const PathStep step = SequenceEvalStack_Push({&keyframe, &key});
        InstanceBinding* binding = instance.instances.Find(SequenceEvalStack);
        CInstance* bound = binding ? CInstance_FindById(binding->instanceID) : nullptr;
        if (!bound) return nullptr;
        binding->wanted = true;
        bound->Set(INSTANCE_IN_SEQUENCE);
        bound->ownerSequence = &instance;
        GC_WriteBarrier(bound, &instance);
        return bound;
    }

    void InstanceTrack_Evaluate(const Playing& playing, TrackEvalNode& node, const Matrix& world) {
        node.instanceID = NO_INSTANCE;
        const KeyAt<CInstanceTrackKey> active(Track_GetKeyframeStore(*node.track), playing.Head(),
                                              playing.sequence.length);
        if (!active.store) return;
        // All are hidden first: game code may have given one instance to several keys.
        for (Keyframe* keyframe : active.store->keyframes)
            if (keyframe != active.keyframe)
                keyframe->ForEachKey<CInstanceTrackKey>([&](CInstanceTrackKey& key) {
                    if (CInstance* bound = TakeControl(*keyframe, key)) bound->Set(INSTANCE_VISIBLE, false);
                });
        if (!active.keyframe) return;
        if (node.setFlags & NODE_IMAGE_SPEED_SET)
            node.imageFrames = CountImageFrames(node, active, playing.Head());
        active.keyframe->ForEachKey<CInstanceTrackKey>([&](CInstanceTrackKey& key) {
            CInstance* bound = TakeControl(*active.keyframe, key);
            if (!bound) return;
            node.instanceID = bound->id;
            bound->Set(INSTANCE_VISIBLE);
            Place(*bound, node, element, instance, world);
            Tint(*bound, node, element);
            Animate(*bound, node, playing, active);
        });
    }

    CSequenceInstance& instance;
    const LayerSequenceElement& element;
};

} // namespace

void SequenceInstance_EvaluateTracks(CSequenceInstance& instance, CSequence& sequence,
                                     const LayerSequenceElement& element, const HeadTravel& travel) {
    const PathStep step = SequenceEvalStack_Push({&sequence});
    Playing playing(sequence);
    playing.Run(travel);
    NodeRow row(instance);
    Evaluation(instance, element)
        .EvaluateTracks(playing, sequence.tracks, row, SequenceElement_BuildMatrix(element, sequence), false);
    row.End();
    instance.scrolled = IsScrolled(element);
}

Matrix SequenceElement_BuildMatrix(const LayerSequenceElement& element, const CSequence& sequence) {
    return TrackEvalNode_BuildMatrix(element.x + element.layer->x, element.y + element.layer->y,
                                     element.xscale, element.yscale, element.angle, sequence.xorigin,
                                     sequence.yorigin);
}
