#include "sequence/playback/track_evaluation.h"

#include <cmath>

#include "audio/emitters.h"
#include "audio/voice_controls.h"
#include "audio/voices.h"
#include "object/instance.h"
#include "room/layers/layers.h"
#include "sequence/playback/nested_keys.h"
#include "sequence/playback/sequence_instances.h"
#include "sprite/sprites.h"
#include "value/conversions.h"

namespace {

// One sequence, the played one or a nested one, and where its head is.
struct Playing {
    CSequence& sequence;
    float head, previousHead, direction;
};

// --- the messages of sprites -------------------------------------------------------------------------------

// The two times count from the sprite's beginning, through all of its rounds.
void QueueSpriteMessagesBetween(const CSequence& sequence, int id, float from, float to) {
    const float direction = to < from ? -1 : 1;
    SequenceHead head{to};
    Sequence_WrapHeadPosition(sequence, head);
    head.direction *= direction;
    const bool wrapped = std::floor(from / sequence.length) != std::floor(to / sequence.length);
    if (from != to)
        Sequence_QueueSpriteMessages(sequence, id, Sequence_WrapTime(sequence, from), head, wrapped);
}

void GraphicTrack_QueueSpriteMessages(const Playing& playing, const TrackEvalNode& node,
                                      const KeyAt<CGraphicTrackKey>& shown, const CSprite& sprite, int id) {
    const CSequence& own = *sprite.sequence;
    if (!Sequence_HasMessages(own) || !own.GetFramesTrack() || sprite.frameCount < 2 ||
        (node.setFlags & NODE_IMAGE_INDEX_SET) || playing.head == playing.previousHead)
        return;
    const float scale = Sequence_GetNestedRate(own, playing.sequence), length = shown.Length();
    const auto queue = [&](float from, float to) {
        QueueSpriteMessagesBetween(own, id, from * scale, to * scale);
    };
    const bool cameRound = playing.sequence.loopmode == PLAY_LOOP &&
                           (playing.head - playing.previousHead) * playing.direction < 0;
    if ((node.setFlags & NODE_IMAGE_SPEED_SET) && node.imageFrames >= 0) {
        queue(cameRound ? 0 : std::max(node.previousImageFrames, 0.0f), node.imageFrames);
        return;
    }
    float from = shown.TimeAt(playing.previousHead, length);
    if (cameRound) { // the key was played to its end, and has begun anew
        queue(from, playing.direction > 0 ? length : 0);
        from = playing.direction > 0 ? 0 : length;
    }
    queue(from, shown.TimeAt(playing.head, length));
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

void Animate(CInstance& bound, const TrackEvalNode& node, const CSequence& outer) {
    if (node.Carries(PARAMETER_IMAGE_SPEED)) {
        bound.image_speed = node.imagespeed;
        const CSprite* sprite = Sprite_Get(bound.sprite_index);
        if (sprite && sprite->sequence && node.imageFrames >= 0) {
            const CSequence& own = *sprite->sequence;
            const float time = node.imageFrames * Sequence_GetNestedRate(own, outer);
            Sequence_GetSpriteFrame(own, Sequence_WrapTime(own, time), bound.image_index);
        }
    }
    if (node.Carries(PARAMETER_IMAGE_INDEX)) bound.image_index = node.imageindex;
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
            EvaluateTrack(playing, node, world, force || playing.head != node.evaluatedAt);
        }
    }

  private:
    void EvaluateTrack(const Playing& playing, TrackEvalNode& node, const Matrix& outerWorld, bool changed) {
        CSequenceBaseTrack& track = *node.track;
        const PathStep step = SequenceEvalStack_Push({&track});
        if (changed) node.EvaluateParameters(playing.head, playing.sequence.length);
        if (track.type == TRACK_GRAPHIC) GraphicTrack_Evaluate(playing, node, changed);
        std::optional<NestedKey> key;
        if (track.type == TRACK_SEQUENCE) key.emplace(track, playing.head, playing.sequence.length);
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
        const KeyAt<CGraphicTrackKey> shown(Track_GetKeyframeStore(*node.track), playing.head,
                                            playing.sequence.length);
        const CSprite* sprite = shown ? Sprite_Get(shown->spriteIndex) : nullptr;
        node.spriteIndex = sprite ? shown->spriteIndex : -1;
        if (!sprite) return;
        if (changed) node.AddOrigin(float(sprite->xOrigin), float(sprite->yOrigin));
        if (sprite->sequence) GraphicTrack_QueueSpriteMessages(playing, node, shown, *sprite, instance.index);
    }

    void SequenceTrack_Evaluate(const Playing& playing, TrackEvalNode& node, const NestedKey& key,
                                NodeRow& below, const Matrix& world, bool changed) {
        node.sequenceID = key.nested ? key.nested->index : -1;
        if (node.sequence != key.nested) node.sequence = node.Hold(key.nested);
        if (!key.nested) return;
        const PathStep step = SequenceEvalStack_Push({key.keyframe, key.key, key.nested});
        const auto timeAt = [&](float head) { return key.NestedTimeAt(head, playing.sequence, node); };
        const float direction = playing.previousHead > playing.head ? -1 : 1;
        SequenceHead head{timeAt(playing.head), direction};
        Sequence_WrapHeadPosition(*key.nested, head);
        // Wrapped like the head, or it would seem to run backwards in every round but the first.
        const float previous = Sequence_WrapTime(*key.nested, timeAt(playing.previousHead));
        EvaluateTracks({*key.nested, head.position, previous, head.direction}, key.nested->tracks, below,
                       world, changed);
    }

    void StartVoice(EmitterBinding& binding, const Playing& playing, const Keyframe& keyframe,
                    const CAudioTrackKey& key) const {
        binding.StopVoice();
        binding.direction = Real_ToInt32(playing.direction);
        const int32_t voice = Audio_PlaySound(binding.emitter, key.soundIndex, key.playbackMode == 0, 1);
        if (!Audio_IsVoiceId(voice)) return;
        binding.voice = voice;
        const float time = playing.head - keyframe.frame;
        const float offset = binding.direction > 0 ? time : std::max(0.0f, keyframe.length - 1 - time);
        const float speed = Sequence_GetFramesPerSecond(playing.sequence) * instance.speedScale;
        Audio_SetTrackPosition(voice, speed > 0 ? offset / speed : offset);
    }

    void AudioTrack_Evaluate(const Playing& playing, TrackEvalNode& node, const Matrix& world) {
        node.emitterIndex = node.soundIndex = -1;
        if (!instance.IsRunning() || !node.track->IsVisible()) return;
        Keyframe* keyframe =
            KeyAt<CAudioTrackKey>(Track_GetKeyframeStore(*node.track), playing.head, playing.sequence.length)
                .keyframe;
        if (!keyframe) return;
        keyframe->ForEachKey<CAudioTrackKey>([&](CAudioTrackKey& key) {
            const PathStep step = SequenceEvalStack_Push({keyframe, &key});
            EmitterBinding* binding = instance.emitters.Find(SequenceEvalStack);
            if (!binding) return;
            const auto direction = float(binding->direction);
            const bool goesOn = binding->voice >= 0 && direction * playing.direction > 0 &&
                                (playing.head - playing.previousHead) * direction > 0;
            // First, so that a new voice is not heard as the last one was.
            Audio_EmitterGain(binding->emitter, instance.volume * node.gain * playing.sequence.volume);
            Audio_EmitterPitch(binding->emitter, node.pitch);
            Audio_EmitterPosition(binding->emitter, world[12], world[13], 0);
            if (!goesOn) StartVoice(*binding, playing, *keyframe, key);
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
        const KeyAt<CInstanceTrackKey> active(Track_GetKeyframeStore(*node.track), playing.head,
                                              playing.sequence.length);
        if (!active.store) return;
        // All are hidden first: game code may have given one instance to several keys.
        for (Keyframe* keyframe : active.store->keyframes)
            if (keyframe != active.keyframe)
                keyframe->ForEachKey<CInstanceTrackKey>([&](CInstanceTrackKey& key) {
                    if (CInstance* bound = TakeControl(*keyframe, key)) bound->Set(INSTANCE_VISIBLE, false);
                });
        if (!active.keyframe) return;
        active.keyframe->ForEachKey<CInstanceTrackKey>([&](CInstanceTrackKey& key) {
            CInstance* bound = TakeControl(*active.keyframe, key);
            if (!bound) return;
            node.instanceID = bound->id;
            bound->Set(INSTANCE_VISIBLE);
            Place(*bound, node, element, instance, world);
            Tint(*bound, node, element);
            Animate(*bound, node, playing.sequence);
        });
    }

    CSequenceInstance& instance;
    const LayerSequenceElement& element;
};

} // namespace

void SequenceInstance_EvaluateTracks(CSequenceInstance& instance, CSequence& sequence,
                                     const LayerSequenceElement& element) {
    const PathStep step = SequenceEvalStack_Push({&sequence});
    const Playing playing{sequence, instance.headPosition, instance.prevHeadPosition, instance.headDirection};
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
