#include "object/time/timelines.h"

#include <algorithm>

#include "object/events.h"
#include "object/record_allowance.h"

namespace {

// Code of moments that game code removed, maybe from within the moment itself.
std::vector<std::unique_ptr<ObjectEvent>> RemovedEvents;

// By index; empty places are null.
std::vector<std::unique_ptr<CTimeLine>> Timelines;

bool StepIsBelow(const CTimeLine::Moment& moment, double position) { return moment.step < position; }
bool StepIsAbove(double position, const CTimeLine::Moment& moment) { return position < moment.step; }

} // namespace

// --- moments -----------------------------------------------------------------------------------------------

const CTimeLine::Moment* CTimeLine::GetMoment(int index) const {
    return index >= 0 && index < GetCount() ? &moments[index] : nullptr;
}

int CTimeLine::GetMomentTime(int index) const {
    const Moment* moment = GetMoment(index);
    return moment ? moment->step : 0;
}

int CTimeLine::FindFrom(double position) const {
    return static_cast<int>(std::lower_bound(moments.begin(), moments.end(), position, StepIsBelow) -
                            moments.begin());
}

int CTimeLine::FindBack(double position) const {
    return static_cast<int>(std::upper_bound(moments.begin(), moments.end(), position, StepIsAbove) -
                            moments.begin()) -
           1;
}

int CTimeLine::FindMoment(int32_t step) const {
    const int index = FindFrom(step);
    return index < GetCount() && moments[index].step == step ? index : -1;
}

void CTimeLine::Insert(Moment moment) {
    if (FindMoment(moment.step) < 0)
        moments.insert(moments.begin() + FindFrom(moment.step), std::move(moment));
}
void CTimeLine::AddMoment(int32_t step, std::unique_ptr<ObjectEvent> event) {
    Insert({step, -1, std::move(event)});
}
void CTimeLine::AddMomentScript(int32_t step, int32_t script) { Insert({step, script, nullptr}); }

void CTimeLine::SetMomentScript(int32_t step, int32_t script) {
    const int index = FindMoment(step);
    if (index < 0) return;
    Retire(moments[index]);
    moments[index].script = script;
}

void CTimeLine::DeleteMoment(int32_t step) {
    const int index = FindMoment(step);
    if (index < 0) return;
    Retire(moments[index]);
    moments.erase(moments.begin() + index);
}

void CTimeLine::Clear() {
    for (Moment& moment : moments)
        Retire(moment);
    moments.clear();
}

void CTimeLine::Retire(Moment& moment) {
    if (moment.event) RemovedEvents.push_back(std::move(moment.event));
}

namespace {

// Some compilers write a number before the list of a moment's actions, as one stands before those of an
// object's event, and others leave it out. Behind a number comes a count, which is smaller than any offset.
bool HaveNumbers(ByteReader moments, int32_t count, const ByteReader& file) {
    constexpr uint32_t WORD = 4, SMALLEST_OFFSET = 48;
    for (; count > 0; --count) {
        moments.Skip(WORD);
        const uint32_t offset = moments.ReadUInt32();
        if (!offset) continue;
        ByteReader second = file.At(offset + WORD);
        if (second.Remaining() < WORD || second.ReadUInt32() >= SMALLEST_OFFSET) return false;
    }
    return true;
}

} // namespace

void CTimeLine::LoadFromChunk(ByteReader record, const ByteReader& file, RecordAllowance& allowance) {
    Clear();
    const int32_t count = allowance.ReadCount(record, 8);
    const uint32_t numberSize = HaveNumbers(record, count, file) ? 4 : 0;
    for (int32_t left = count; left > 0; --left) {
        const int32_t step = record.ReadInt32();
        const uint32_t offset = record.ReadUInt32();
        moments.push_back(
            {step, -1, offset ? ObjectEvent_Load(file.At(offset + numberSize), file, -1) : nullptr});
    }
    std::ranges::stable_sort(moments, {}, &Moment::step); // as all searches expect them
}

// --- the table ---------------------------------------------------------------------------------------------

void TimeLine_Init() { TimeLine_FreeAll(); }

void TimeLine_FreeAll() {
    Timelines.clear();
    RemovedEvents.clear();
}

bool TimeLine_Load(ByteReader chunk, const ByteReader& file) {
    RecordAllowance allowance(file);
    Timelines.resize(chunk.ReadCount(4));
    for (std::unique_ptr<CTimeLine>& timeline : Timelines) {
        const uint32_t offset = chunk.ReadUInt32();
        if (!offset) continue;
        ByteReader record = file.At(offset);
        const uint32_t nameOffset = record.ReadUInt32();
        timeline = std::make_unique<CTimeLine>(nameOffset ? file.TextAt(nameOffset) : "");
        timeline->LoadFromChunk(record, file, allowance);
    }
    return true;
}

CTimeLine* TimeLine_Get(int index) {
    return index >= 0 && index < TimeLine_Count() ? Timelines[index].get() : nullptr;
}
bool TimeLine_Exists(int index) { return TimeLine_Get(index); }
int TimeLine_Count() { return static_cast<int>(Timelines.size()); }
int TimeLine_CountUsed() {
    const auto exists = [](const std::unique_ptr<CTimeLine>& timeline) { return timeline != nullptr; };
    return static_cast<int>(std::ranges::count_if(Timelines, exists));
}

int TimeLine_Find(const char* name) {
    const auto found = std::ranges::find_if(Timelines, [=](const std::unique_ptr<CTimeLine>& timeline) {
        return timeline && timeline->name == name;
    });
    return found != Timelines.end() ? static_cast<int>(found - Timelines.begin()) : -1;
}

const char* TimeLine_GetName(int index) {
    const CTimeLine* timeline = TimeLine_Get(index);
    return timeline ? timeline->name.c_str() : "<undefined>";
}

int TimeLine_Add() {
    const int index = TimeLine_Count();
    Timelines.push_back(std::make_unique<CTimeLine>("__newtimeline" + std::to_string(index)));
    return index;
}

// Leaves its place empty: the others keep their numbers, and the next new one gets one that was never in use.
bool TimeLine_Delete(int index) {
    if (!TimeLine_Exists(index)) return false;
    Timelines[index].reset();
    return true;
}

// --- the frame's pass --------------------------------------------------------------------------------------

namespace {

class TimelineStep {
  public:
    explicit TimelineStep(CInstance* instance)
        : instance(instance), index(instance->motionState->timeline_index),
          position(instance->motionState->timeline_position), speed(instance->motionState->timeline_speed),
          end(position + speed) {}

    void Run() {
        const CTimeLine* timeline = Timeline();
        if (!timeline) return;
        instance->motionState->timelinePositionWritten = false;
        if (speed > 0) {
            RunForward(timeline->FindFrom(position), timeline->FindFrom(end));
        } else if (speed < 0) {
            RunBackward(timeline->FindBack(position), timeline->FindBack(end));
        } else { // game code moves the position itself
            RunForward(timeline->FindFrom(instance->motionState->timelinePositionPrevious),
                       timeline->FindFrom(position));
        }
        Advance();
    }

  private:
    // Looked up each time: a moment's code can delete timelines. Null when there is nothing to run on it.
    const CTimeLine* Timeline() const {
        const CTimeLine* timeline = TimeLine_Get(index);
        return timeline && timeline->GetCount() > 0 ? timeline : nullptr;
    }

    // An instance that has only fallen asleep goes on, or its moments would be lost.
    bool IsOver() const { return instance->Has(INSTANCE_DEAD); }
    void RunForward(int from, int to) const {
        for (int moment = from; moment < to && !IsOver(); ++moment)
            PerformTimelineMoment(instance, instance, index, moment);
    }
    void RunBackward(int from, int to) const {
        for (int moment = from; moment > to && !IsOver(); --moment)
            PerformTimelineMoment(instance, instance, index, moment);
    }

    void Advance() const {
        InstanceMotionState& state = *instance->motionState;
        // A moment that writes its own step goes on all the same, or it would repeat for ever; unless the
        // step is one of another timeline.
        const bool isChosen = state.timeline_position != position ||
                              (state.timelinePositionWritten && state.timeline_index != index);
        if (!isChosen) state.timeline_position = end;
        state.timelinePositionPrevious = end;
        const CTimeLine* timeline = Timeline();
        if (!timeline || !instance->Has(INSTANCE_TIMELINE_LOOP)) return;
        const auto last = static_cast<float>(timeline->GetMomentTime(timeline->GetCount() - 1));
        if (speed >= 0 && state.timeline_position > last) state.timeline_position = 0;
        if (speed < 0 && state.timeline_position < 0) state.timeline_position = last;
    }

    CInstance* const instance;
    const int index;
    const float position;
    const float speed;
    const float end; // the same number here and as the next position, so that no moment runs twice
};

} // namespace

void TimeLine_StepInstances() {
    RemovedEvents.clear();
    if (!CurrentInstances) return;
    const EventPass pass;
    for (CInstance* instance : CurrentInstances->active)
        if (instance->Has(INSTANCE_TIMELINE_RUNNING) && instance->motionState && pass.Reaches(*instance))
            TimelineStep(instance).Run();
}
