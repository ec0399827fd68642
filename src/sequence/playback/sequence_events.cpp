#include "sequence/playback/sequence_events.h"

#include <algorithm>
#include <cmath>

#include "core/scoped_change.h"
#include "object/event_data.h"
#include "object/events.h"
#include "room/live_room.h"
#include "room/upcalls.h"
#include "script/builtin_functions.h"
#include "script/errors.h"
#include "script/reports/running_part.h"
#include "sequence/playback/sequence_instances.h"
#include "value/scoped_value.h"

// --- event members -----------------------------------------------------------------------------------------

namespace {

CScriptRef* FindMember(WZObjectBase& holder, const char* name) {
    const RValue* member = holder.FindVarByName(name);
    return member ? RValue_GetMethod(*member) : nullptr;
}

// Whatever the method is bound to, this call is about the sequence instance.
void CallMember(WZObjectBase& holder, const char* name, CSequenceInstance& self) {
    CScriptRef* method = FindMember(holder, name);
    if (!method || ExceptionInFlight.unwinding) return;
    const ScopedChange unbound(method->boundSelf, RValue::Unset());
    ScopedValue result;
    Call_ScriptFunction(&self, &self, result, method, 0, nullptr);
}

void Perform(CSequenceInstance& instance, SequenceEvent event) {
    const RunningPart part("a sequence's event");
    if (CSequence* sequence = Sequence_Get(instance.sequence))
        CallMember(*sequence, SEQUENCE_EVENT_MEMBERS[event], instance);
}

// A crowd plays few sequences, and mostly none of them listens. Without this question, a crowd that sends
// messages would cost the square of its size.
bool MayAnybodyListen(const CRoom& room, SequenceEvent event) {
    const std::vector<CSequence*>& sequences = SequenceTable.Places();
    if (room.sequenceElementIds.size() <= sequences.size()) return true; // the walk is the shorter way
    return std::ranges::any_of(sequences, [event](CSequence* sequence) {
        return sequence && FindMember(*sequence, SEQUENCE_EVENT_MEMBERS[event]);
    });
}

std::optional<SequenceEvent> FindEvent(int type, int number) {
    if (type == EVENT_CREATE) return SEQUENCE_CREATE;
    if (type == EVENT_DESTROY) return SEQUENCE_DESTROY;
    if (type == EVENT_CLEAN_UP) return SEQUENCE_CLEAN_UP;
    if (type == EVENT_STEP && number == STEP_NORMAL) return SEQUENCE_STEP;
    if (type == EVENT_STEP && number == STEP_BEGIN) return SEQUENCE_STEP_BEGIN;
    if (type == EVENT_STEP && number == STEP_END) return SEQUENCE_STEP_END;
    if (type == EVENT_OTHER && number == OTHER_ASYNC_LAST) return SEQUENCE_ASYNC_SYSTEM;
    if (type == EVENT_OTHER && number == OTHER_BROADCAST_MESSAGE) return SEQUENCE_BROADCAST_MESSAGE;
    return {};
}

} // namespace

void SequenceInstance_PerformEvent(CSequenceInstance& instance, int type, int number) {
    const std::optional<SequenceEvent> event = FindEvent(type, number);
    if (!event || (event == SEQUENCE_DESTROY && instance.ending)) return;
    if (event == SEQUENCE_DESTROY || event == SEQUENCE_CLEAN_UP)
        instance.ending = true; // both may destroy their own element again
    Perform(instance, *event);
}

void SequenceInstance_PerformEvent(int id, int type, int number) {
    if (CSequenceInstance* instance = SequenceInstance_Get(id))
        SequenceInstance_PerformEvent(*instance, type, number);
}

void SequenceInstances_PerformEvent(CRoom* room, int type, int number) {
    const std::optional<SequenceEvent> event = FindEvent(type, number);
    if (!event || !room || !MayAnybodyListen(*room, *event)) return;
    Room_ForEachSequence(room, [event](LayerSequenceElement&, CSequenceInstance& instance) {
        if (instance.IsRunning()) Perform(instance, *event);
    });
}

// --- the queues --------------------------------------------------------------------------------------------

namespace {

template<class Source> struct Passed {
    const Keyframe* keyframe;
    Source source;
};
using MessageQueue = std::vector<Passed<int32_t>>; // with the id that receivers are told
MessageQueue SequenceMessages, SpriteMessages;
std::vector<Passed<CSequenceInstance*>> Moments;
std::vector<int32_t> EndedAnimations; // the ids of the instances

template<class Source>
void QueuePassed(std::vector<Passed<Source>>& queue, const CKeyFrameStore& store, const CSequence& sequence,
                 const HeadTravel& travel, Source source) {
    if (store.keyframes.empty()) return;
    for (const auto& range : store.FindKeyframeRange(sequence.loopmode, sequence.length, travel)) {
        if (!range) continue;
        const int32_t step = range->last < range->first ? -1 : 1;
        for (int32_t place = range->first; place != range->last + step; place += step)
            queue.push_back({store.keyframes[place], source});
    }
}

void Broadcast(const MessageQueue& queue, const char* kind) {
    for (size_t place = 0; place < queue.size(); ++place) {
        const auto [keyframe, id] = queue[place];
        const auto* key = keyframe->FirstKey<CMessageEventKey>();
        for (size_t text = 0; key && text < key->events.size(); ++text) { // receivers may edit the key
            const ScopedEventData data(
                {{"event_type", kind}, {"element_id", id}, {"message", key->events[text].c_str()}});
            SequenceInstances_PerformEvent(Room_Current(), EVENT_OTHER, OTHER_BROADCAST_MESSAGE);
            EventPass().Perform(EVENT_OTHER, OTHER_BROADCAST_MESSAGE);
        }
    }
}

} // namespace

void Sequence_QueueEvents(CSequenceInstance& instance, const CSequence& sequence, const HeadTravel& travel) {
    if (travel.from == travel.to && !travel.wrapped) return; // a key is passed when the head leaves it
    QueuePassed(SequenceMessages, *sequence.messageEventKeyframes, sequence, travel, instance.elementID);
    QueuePassed(Moments, *sequence.momentKeyframes, sequence, travel, &instance);
}

void Sequence_QueueSpriteMessages(const CSequence& sequence, int id, float from, const SequenceHead& to,
                                  bool wrapped) {
    if (from == to.position && (!wrapped || sequence.loopmode == PLAY_ONCE)) return;
    QueuePassed(SpriteMessages, *sequence.messageEventKeyframes, sequence,
                {from, to.position, to.direction, wrapped}, id);
}

void Sequence_QueueAnimationEnd(int32_t actor) { EndedAnimations.push_back(actor); }

void Sequence_DispatchMessageEvents() { Broadcast(SequenceMessages, "sequence event"); }
void Sequence_DispatchSpriteEvents() { Broadcast(SpriteMessages, "sprite event"); }

void Sequence_RunMoments() {
    const RunningPart part("a sequence's moment");
    for (const auto& [keyframe, instance] : Moments)
        if (auto* key = keyframe->FirstKey<CMomentEventKey>()) CallMember(*key, "event", *instance);
}

void Sequence_EndAnimations() {
    for (const int32_t id : EndedAnimations)
        if (CInstance* actor = CInstance_FindById(id); actor && actor->IsAlive())
            Instance_PerformEvent(actor, actor, EVENT_OTHER, OTHER_ANIMATION_END);
}

void Sequence_ClearQueuedEvents() {
    SequenceMessages.clear();
    Moments.clear();
    EndedAnimations.clear();
}

void Sequence_ClearSpriteEvents() { SpriteMessages.clear(); }
