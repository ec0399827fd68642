#include "sequence/playback/sequence_instances.h"

#include <utility>

#include "audio/emitters.h"
#include "audio/voice_controls.h"
#include "audio/voices.h"
#include "object/instances/instance_services.h"
#include "room/layers/layers.h"
#include "room/upcalls.h"
#include "sequence/playback/sequence_events.h"
#include "sequence/playback/track_evaluation.h"
#include "sequence/views/views.h"

namespace {

SequenceSlots<CSequenceInstance> SequenceInstanceTable;

} // namespace

CSequenceInstance::CSequenceInstance() : CSequenceBaseClass(KIND) { StructView_Install(*this); }

// Bound instances are known by id, and kept alive by their room.
void CSequenceInstance::QueueReferences() {
    GC_QueueMark(firstNode);
    emitters.QueueMarks();
    instances.QueueMarks();
}

void CSequenceInstance::SetHeadPosition(float position) {
    if (!(position > 0)) position = 0;
    if (const CSequence* played = Sequence_Get(sequence)) position = std::min(position, played->length);
    headPosition = prevHeadPosition = position;
}

void CSequenceInstance::SetHeadDirection(float direction) {
    if (direction > 0) headDirection = 1;
    if (direction < 0) headDirection = -1;
}

// --- emitters ----------------------------------------------------------------------------------------------

void EmitterBinding::StopVoice() {
    if (voice >= 0) Audio_StopSound(std::exchange(voice, -1));
}

void CSequenceInstance::ReleaseEmitters() {
    for (EmitterBinding& binding : emitters.values) {
        binding.StopVoice();
        Audio_EmitterFree(binding.emitter);
    }
    emitters = {};
}

namespace {

void SequenceInstance_CreateEmitters(CSequenceInstance& instance, CSequence& sequence) {
    Sequence_ForEachOccurrence(sequence, TRACK_AUDIO, [&](const TrackPath& path) {
        if (static_cast<const CAudioTrackKey*>(path.back())->soundIndex == -1 || instance.emitters.Find(path))
            return;
        const int32_t emitter = Audio_EmitterCreate();
        if (emitter != -1) instance.emitters.Insert(instance, path, {.emitter = emitter});
    });
}

// --- instances ---------------------------------------------------------------------------------------------

int32_t ObjectOfKey(const TrackPath& path) {
    return static_cast<const CInstanceTrackKey*>(path.back())->objectIndex;
}

// Gathered beforehand, as the events of the instances may change the tracks.
std::vector<TrackPath> FindInstanceKeys(CSequence& sequence) {
    std::vector<TrackPath> paths;
    Sequence_ForEachOccurrence(sequence, TRACK_INSTANCE, [&](const TrackPath& path) {
        if (ObjectOfKey(path) != -1) paths.push_back(path);
    });
    return paths;
}

CInstance* LetGo(const InstanceBinding& binding, const CSequenceInstance& owner) {
    CInstance* bound = CInstance_FindById(binding.instanceID);
    if (bound && bound->ownerSequence == &owner) {
        bound->Set(INSTANCE_IN_SEQUENCE | INSTANCE_FRAMES_LED, false);
        bound->ownerSequence = nullptr;
    }
    return bound;
}

void Unbind(InstanceBinding binding, const CSequenceInstance& owner) {
    CInstance* bound = LetGo(binding, owner);
    if (bound && binding.owned) bound->Destroy();
}

void SequenceInstance_ReleaseInstances(const CSequenceInstance& instance) {
    for (const InstanceBinding& binding : instance.instances.values)
        LetGo(binding, instance);
}

// Makes the instance that a key lacks: on a layer, or with -1 at depth 0.
void Complete(CSequenceInstance& instance, const TrackPath& path, int32_t layer) {
    const InstanceBinding* known = instance.instances.Find(path);
    if (known && (known->instanceID != -1 || known->objectOverride == -1)) return;
    const int32_t object = known ? known->objectOverride : ObjectOfKey(path);
    const InstanceOrigin origin{.ownerSequence = &instance};
    const CInstance* made = layer == -1 ? Instance_CreateAtDepth(object, 0, 0, 0, origin)
                                        : Instance_CreateOnLayer(object, 0, 0, layer, origin);
    if (!made) return;
    // Its Create event may have destroyed the sequence, or have given the key to another instance.
    const InstanceBinding binding{.instanceID = made->id, .owned = true};
    known = instance.instances.Find(path);
    if (instance.elementID < 0 || (known && known->instanceID != -1))
        Unbind(binding, instance);
    else
        instance.instances.Insert(instance, path, binding);
}

void Replace(CSequenceInstance& instance, const TrackPath& path, int32_t replacement) {
    const InstanceBinding* known = instance.instances.Find(path);
    const InstanceBinding before = known ? *known : InstanceBinding{};
    if (replacement >= FIRST_REPLACING_INSTANCE) {
        instance.instances.Insert(instance, path, {.instanceID = replacement});
    } else {
        instance.instances.Insert(instance, path, {.objectOverride = replacement, .owned = true});
        instance.started = false; // so that the next step makes the instance
    }
    Unbind(before, instance);
}

} // namespace

void SequenceInstance_BindInstances(CSequenceInstance& instance, int32_t object, int32_t replacement,
                                    int32_t layer) {
    constexpr int32_t ALL_OBJECTS = -3;
    CSequence* sequence = Sequence_Get(instance.sequence);
    if (!sequence) return;
    for (const TrackPath& path : FindInstanceKeys(*sequence)) {
        if (instance.elementID < 0) return;
        if (object == ALL_OBJECTS || object == ObjectOfKey(path))
            Replace(instance, path, replacement);
        else if (ObjectOfKey(path) != -1)
            Complete(instance, path, layer);
    }
}

// --- a sequence instance's life ----------------------------------------------------------------------------

int SequenceInstance_CreateForElement(const LayerSequenceElement& element) {
    CSequenceInstance* instance = SequenceInstanceTable.Add(new CSequenceInstance);
    instance->elementID = element.id;
    instance->sequence = element.sequence;
    instance->headPosition = instance->prevHeadPosition = element.headPosition;
    instance->speedScale = element.speedScale;
    return instance->index;
}

CSequenceInstance* SequenceInstance_Get(int32_t index) { return SequenceInstanceTable.Get(index); }

// An element keeps the index of an instance that has ended, and the next one gets the same.
CSequenceInstance* SequenceInstance_OfElement(const LayerSequenceElement* element) {
    CSequenceInstance* instance = element ? SequenceInstance_Get(element->instanceID) : nullptr;
    return instance && instance->elementID == element->id ? instance : nullptr;
}

void SequenceInstance_Destroy(int id) {
    CSequenceInstance* instance = SequenceInstance_Get(id);
    if (!instance) return;
    instance->elementID = -1;
    instance->ReleaseEmitters();
    SequenceInstanceTable.Remove(instance);
    const TrackPathMap<InstanceBinding> bindings = std::exchange(instance->instances, {});
    for (const InstanceBinding& binding : bindings.values)
        Unbind(binding, *instance);
}

void SequenceInstances_FreeAll() {
    for (CSequenceInstance* instance : SequenceInstanceTable.Places())
        if (instance) instance->ReleaseEmitters();
    SequenceInstanceTable.Clear();
}

void SequenceInstance_Pause(CSequenceInstance& instance) {
    if (std::exchange(instance.paused, true)) return;
    for (const EmitterBinding& binding : instance.emitters.values)
        if (binding.voice >= 0 && !Audio_IsPaused(binding.voice)) Audio_PauseSound(binding.voice);
    SequenceInstance_ReleaseInstances(instance);
}

void SequenceInstance_Resume(CSequenceInstance& instance) {
    if (!std::exchange(instance.paused, false)) return;
    for (const EmitterBinding& binding : instance.emitters.values)
        if (binding.voice >= 0 && Audio_IsPaused(binding.voice)) Audio_ResumeSound(binding.voice);
}

void SequenceInstance_Play(CSequenceInstance& instance) {
    SequenceInstance_Resume(instance);
    if (!std::exchange(instance.finished, false)) return;
    if (instance.headDirection >= 0)
        instance.headPosition = instance.prevHeadPosition = 0;
    else if (const CSequence* sequence = Sequence_Get(instance.sequence))
        instance.headPosition = instance.prevHeadPosition = sequence->length - 1;
}

// --- each step ---------------------------------------------------------------------------------------------

// The last id takes the place of one that is removed, and must not lose its turn by that. A newcomer may, or
// a sequence that replaces itself would never let the walk end.
void Room_ForEachSequence(CRoom* room,
                          const std::function<void(LayerSequenceElement&, CSequenceInstance&)>& visit) {
    if (!room || room->sequenceElementIds.empty()) return;
    const std::vector<int32_t>& ids = room->sequenceElementIds;
    const int32_t newest = std::ranges::max(ids);
    for (size_t place = 0; place < ids.size();) {
        const int32_t id = ids[place];
        auto* element = Element_As<LayerSequenceElement>(Layer_FindElement(room, id));
        if (CSequenceInstance* instance = SequenceInstance_OfElement(element)) visit(*element, *instance);
        if (place < ids.size() && (ids[place] == id || ids[place] > newest)) ++place;
    }
}

namespace {

void Start(CSequenceInstance& instance, int32_t layer) {
    instance.started = true;
    SequenceInstance_BindInstances(instance, -1, -1, layer);
    CSequence* sequence = Sequence_Get(instance.sequence);
    if (sequence && instance.elementID >= 0) SequenceInstance_CreateEmitters(instance, *sequence);
}

// Also a voice whose key was not reached at all falls silent, its instance is hidden, and one of the game's
// own that plays such a role is free again: the track may lie in a nested sequence that is over.
void EndUnwanted(CSequenceInstance& instance, bool all) {
    for (EmitterBinding& binding : instance.emitters.values)
        if (!std::exchange(binding.wanted, false) || all) binding.StopVoice();
    for (InstanceBinding& binding : instance.instances.values) {
        const bool isWanted = std::exchange(binding.wanted, false);
        CInstance* unseen = !isWanted && binding.owned ? CInstance_FindById(binding.instanceID) : nullptr;
        // The game has lent it.
        const bool playsElsewhere = unseen && unseen->ownerSequence && unseen->ownerSequence != &instance;
        if (unseen && !playsElsewhere) unseen->Set(INSTANCE_VISIBLE, false);
        if (all || (!isWanted && !binding.owned)) LetGo(binding, instance);
    }
}

void Advance(LayerSequenceElement& element, CSequenceInstance& instance) {
    if (element.changedBits == 0 && (instance.finished || (instance.paused && instance.started))) return;
    if (!instance.started) Start(instance, element.layer->id);
    CSequence* sequence = Sequence_Get(instance.sequence);
    if (!sequence) SequenceInstance_ReleaseInstances(instance); // nobody would draw them
    if (!sequence || instance.elementID < 0) return;

    const bool running = instance.IsRunning();
    const float stride = running ? instance.speedScale * Sequence_GetStride(*sequence) : 0;
    SequenceHead head{instance.headPosition, instance.headDirection};
    const bool wrapped = Sequence_MoveHead(*sequence, stride, head);
    instance.prevHeadPosition = std::exchange(instance.headPosition, head.position);
    instance.headDirection = head.direction;
    const bool finished = wrapped && sequence->loopmode == PLAY_ONCE;

    const HeadTravel travel{.from = instance.prevHeadPosition,
                            .to = head.position,
                            .direction = stride < 0 ? -head.direction : head.direction,
                            .wrapped = wrapped,
                            .stride = std::abs(stride)};
    SequenceInstance_EvaluateTracks(instance, *sequence, element, travel);
    EndUnwanted(instance, finished);
    if (running) Sequence_QueueEvents(instance, *sequence, travel);
    instance.finished = finished;
    element.changedBits = 0;
}

} // namespace

void SequenceInstances_Advance(CRoom* room) {
    Sequence_ClearQueuedEvents();
    Room_ForEachSequence(room, Advance);
    Sequence_DispatchMessageEvents();
    Sequence_RunMoments();
    Sequence_EndAnimations();
}
