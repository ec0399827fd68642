#include "sequence/sequences.h"

#include <cmath>

#include "core/time/game_speed.h"
#include "sequence/playback/sequence_events.h"
#include "sequence/playback/sequence_instances.h"
#include "sequence/views/views.h"
#include "sprite/sprites.h"
#include "value/arguments.h"

SequenceSlots<CSequence> SequenceTable;

CSequence::CSequence()
    : CSequenceBaseClass(KIND), messageEventKeyframes(Hold(new CKeyFrameStore)),
      momentKeyframes(Hold(new CKeyFrameStore)) {
    StructView_Install(*this);
    for (const char* member : SEQUENCE_EVENT_MEMBERS)
        AddReal(member, -1, PROPERTY_NORMAL);
}

void CSequence::QueueReferences() {
    GC_QueueMark(messageEventKeyframes);
    GC_QueueMark(momentKeyframes);
    QueueAll(tracks);
}

CSequenceBaseTrack* CSequence::GetFramesTrack() const {
    return !tracks.empty() && tracks.front()->type == TRACK_SPRITE_FRAMES ? tracks.front() : nullptr;
}

// --- the table ---------------------------------------------------------------------------------------------

CSequence* Sequence_Create() { return SequenceTable.Add(new CSequence); }
void Sequence_Destroy(CSequence* sequence) { SequenceTable.Remove(sequence); }
bool Sequence_Exists(int32_t index) { return Sequence_Get(index); }
const char* Sequence_Name(int32_t index) { return SequenceTable.NameAt(index); }

int32_t Sequence_Find(const char* name) {
    const CSequence* sequence = SequenceTable.FindByName(name);
    return sequence ? sequence->index : -1;
}

CSequence* Sequence_FromValue(const RValue* args, int index) {
    switch (RValue_GetKind(args[index])) {
    case VALUE_OBJECT:
        return RValue_GetObjectOf<CSequence>(args[index]);
    case VALUE_STRING:
        return SequenceTable.FindByName(RValue_GetText(args[index]));
    default:
        return Sequence_Get(Arg_GetInt32(args, index));
    }
}

void Sequence_FreeAll() {
    Sequence_ClearQueuedEvents();
    Sequence_ClearSpriteEvents();
    SequenceInstances_FreeAll();
    SequenceTable.Clear();
    AnimCurveTable.Clear();
    Track_ForgetAll();
}

// --- time --------------------------------------------------------------------------------------------------

float Sequence_GetStride(const CSequence& sequence) {
    if (!sequence.CountsPerSecond()) return sequence.playbackSpeed;
    const double framesPerSecond = GameSpeed_GetFPS();
    return framesPerSecond == 0 ? 0 : static_cast<float>(sequence.playbackSpeed / framesPerSecond);
}

float Sequence_InFramesOf(const CSequence& outer, float speed, bool countsPerSecond) {
    if (outer.playbackSpeed == 0) return 1;
    const float rate = speed / outer.playbackSpeed;
    if (countsPerSecond == outer.CountsPerSecond()) return rate;
    const auto steps = static_cast<float>(GameSpeed_GetFPS());
    if (!countsPerSecond) return rate * steps;
    return steps == 0 ? 0 : rate / steps;
}

float Sequence_GetFramesPerSecond(const CSequence& sequence) {
    return static_cast<float>(sequence.playbackSpeed * (sequence.CountsPerSecond() ? 1 : GameSpeed_GetFPS()));
}

namespace {

bool StopAtEnds(float length, SequenceHead& head) {
    bool finished = false;
    if (head.position <= 0) {
        head.position = 0;
        finished = head.direction < 0;
    }
    if (head.position >= length) {
        head.position = length;
        finished = finished || head.direction > 0;
    }
    return finished;
}

void Reflect(float length, SequenceHead& head) {
    const float distance = std::abs(head.position);
    const bool isOnTheWayBack = std::fmod(std::trunc(distance / length), 2.0f) == 1;
    const float rest = Sprite_WrapFrame(distance, length);
    head = isOnTheWayBack ? SequenceHead{length - rest, -1} : SequenceHead{rest, 1};
}

} // namespace

bool Sequence_WrapHeadPosition(const CSequence& sequence, SequenceHead& head) {
    const float length = sequence.length;
    if (sequence.loopmode == PLAY_ONCE) return StopAtEnds(length, head);
    if (sequence.loopmode != PLAY_LOOP && sequence.loopmode != PLAY_BACK_AND_FORTH) return false;
    if (head.position >= 0 && head.position < length) return false;
    if (!(length > 0) || !std::isfinite(head.position))
        head.position = 0;
    else if (sequence.loopmode == PLAY_LOOP)
        head.position = Sprite_WrapFrame(head.position, length);
    else
        Reflect(length, head);
    return true;
}

bool Sequence_MoveHead(const CSequence& sequence, float stride, SequenceHead& head) {
    head.position += stride * head.direction;
    // So little before the start would be rounded to the end, and pass for a whole round.
    if (head.position < 0 && head.position + sequence.length == sequence.length) head.position = 0;
    const bool wrapped = Sequence_WrapHeadPosition(sequence, head);
    // A bounce tells the way on, which a negative stride would turn straight back into the same end.
    if (wrapped && stride < 0 && sequence.loopmode == PLAY_BACK_AND_FORTH && sequence.length > 0)
        head.direction = -head.direction;
    return wrapped;
}

float Sequence_WrapTime(const CSequence& sequence, float time) {
    SequenceHead head{time};
    Sequence_WrapHeadPosition(sequence, head);
    return head.position;
}

HeadTravel Sequence_TravelBetween(const CSequence& sequence, float from, float to) {
    if (sequence.loopmode == PLAY_BACK_AND_FORTH) { // it swings in the same way before its beginning
        from = std::abs(from);
        to = std::abs(to);
    }
    const auto roundAt = [&](double time) { // exact, so that no rounding puts it into the next one
        const double round = std::floor(time / sequence.length);
        return sequence.loopmode == PLAY_ONCE ? std::clamp(round, 0.0, 1.0) : round;
    };
    SequenceHead head{to};
    Sequence_WrapHeadPosition(sequence, head);
    return {.from = Sequence_WrapTime(sequence, from),
            .to = head.position,
            .direction = to < from ? -head.direction : head.direction,
            .wrapped = from != to && roundAt(from) != roundAt(to)};
}
