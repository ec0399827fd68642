#include "object/time/time_sources.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <vector>

#include "core/consoles.h"
#include "core/scoped_change.h"
#include "core/start_value.h"
#include "script/builtin_functions.h"
#include "script/errors.h"
#include "script/reports/running_part.h"
#include "script/variables.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

int LastTimeSourceId = STEP_TIME_SOURCE;
const StartValue IdAtStart(LastTimeSourceId);

// --- the tree ----------------------------------------------------------------------------------------------

CTimeSource::~CTimeSource() = default;

void CTimeSource::TickChildren() {
    for (auto& [childId, child] : children)
        child->Tick(pendingTime);
    pendingTime = 0;
}

void CTimeSource::SetStateRecursive(const StateChange& change) {
    const bool starts = change.state == TIME_SOURCE_ACTIVE;
    for (auto& [childId, child] : children) {
        // By the source, or by one above it, which is older.
        const bool isHeld = child->heldBy && child->heldBy->id <= change.source->id;
        const bool joins = starts ? change.startsAnew && child->repetitionsRemaining != 0
                                  : child->state == TIME_SOURCE_ACTIVE;
        if (isHeld || joins) {
            child->state = change.state;
            child->heldBy = starts ? nullptr : change.source;
        }
        child->SetStateRecursive(change);
    }
}

void CStatefulTimeSource::ChangeState(TimeSourceState newState) {
    const bool startsAnew = state != TIME_SOURCE_PAUSED && id != STEP_TIME_SOURCE;
    state = newState;
    heldBy = nullptr;
    SetStateRecursive({newState, this, startsAnew});
}

// A callback may destroy any source but its own and those above it, so the place at hand stays valid.
void CTimeSource::FireExpired() {
    if (children.empty()) return;
    const int youngest = children.rbegin()->first; // those that callbacks add wait for the next step
    for (auto place = children.begin(); place != children.end() && place->first <= youngest;) {
        CConfigurableTimeSource& child = *place->second;
        if (child.IsDue()) child.Expire();
        child.FireExpired();
        place = child.destroyPending ? children.erase(place) : std::next(place);
    }
}

// --- one source --------------------------------------------------------------------------------------------

namespace {

std::unordered_map<int, CConfigurableTimeSource*> SourcesById; // above the roots, which must end before it

constexpr double SHORTEST_SECONDS = 1e-6, SHORTEST_FRAMES = 1;

void CheckPeriod(double period, int units) {
    if (units == TIME_SOURCE_SECONDS && period < SHORTEST_SECONDS)
        DebugConsole.Output(
            "Warning: Second-based time source period was too low and will be clipped (min: 1e-6).\n");
    if (units != TIME_SOURCE_FRAMES) return;
    if (period < SHORTEST_FRAMES)
        DebugConsole.Output(
            "Warning: Frame-based time source period was too low and will be clipped (min: 1).\n");
    if (period != std::floor(period))
        DebugConsole.Output(
            "Warning: Non-integral period for a frame-based time source will be converted to an integer.\n");
}

int64_t StoredPeriod(double period, int units) {
    constexpr double LONGEST = 9.223372036854775e18;
    const double shortest = units == TIME_SOURCE_SECONDS ? SHORTEST_SECONDS : SHORTEST_FRAMES;
    if (!(period > shortest)) period = shortest;
    if (units == TIME_SOURCE_SECONDS) period *= 1e6;
    return period > LONGEST ? 0x7ffffffffffffc00 : static_cast<int64_t>(period);
}

} // namespace

CConfigurableTimeSource::CConfigurableTimeSource(int id, CTimeSource& parent)
    : CStatefulTimeSource(id), parent(parent) {
    SourcesById[id] = this;
}
CConfigurableTimeSource::~CConfigurableTimeSource() { SourcesById.erase(id); }

void CConfigurableTimeSource::Configure(const TimeSourceSettings& settings) {
    if (settings.units != TIME_SOURCE_SECONDS && settings.units != TIME_SOURCE_FRAMES)
        Error_Raise("Illegal time source unit type: %d", settings.units);
    CheckPeriod(settings.period, settings.units);
    if (!RValue_GetMethod(settings.callback)) Error_Raise("Time source callback must be a method");
    const bool hasArray =
        settings.arguments && RValue_GetKind(*settings.arguments) == VALUE_ARRAY && settings.arguments->array;
    if (settings.arguments && !hasArray) Error_Raise("Time source callback arguments must be an array");
    if (settings.repetitions == 0 || settings.repetitions < -1)
        Error_Raise("Illegal time source repetition value: %lld",
                    static_cast<long long>(settings.repetitions));
    if (settings.expiry != TIME_SOURCE_NEAREST && settings.expiry != TIME_SOURCE_AFTER)
        Error_Raise("Illegal time source expiry type: %d", settings.expiry);

    period = StoredPeriod(settings.period, settings.units);
    units = settings.units;
    repetitions = settings.repetitions;
    expiry = settings.expiry;
    callback.Set(settings.callback);
    if (hasArray) { // a copy: what the game does to its array later does not concern the callback
        settings.arguments->array->AddRef();
        arguments.Set(ScopedValue::Owning(
            RValue::Array(Array_CloneWithOwner(settings.arguments->array, CurrentArrayOwner))));
    } else {
        arguments.Set(RValue::Undefined());
    }
    Reset();
}

void CConfigurableTimeSource::Tick(int64_t delta) {
    pendingTime = delta;
    if (state == TIME_SOURCE_ACTIVE) elapsed += units == TIME_SOURCE_SECONDS ? delta : 1;
    for (auto& [childId, child] : children)
        child->Tick(delta);
}

void CConfigurableTimeSource::Start() {
    if (repetitionsRemaining == 0) { // it had finished
        repetitionsRemaining = repetitions;
        elapsed = 0;
    }
    CStatefulTimeSource::Start();
}

void CConfigurableTimeSource::Stop() {
    elapsed = 0;
    ChangeState(TIME_SOURCE_STOPPED);
}

void CConfigurableTimeSource::Reset() {
    elapsed = 0;
    repetitionsRemaining = repetitions;
    repetitionsCompleted = 0;
    ChangeState(TIME_SOURCE_INITIAL);
}

bool CConfigurableTimeSource::IsDue() const {
    if (state != TIME_SOURCE_ACTIVE) return false;
    const bool nearest = expiry == TIME_SOURCE_NEAREST && units == TIME_SOURCE_SECONDS;
    return elapsed >= period || (nearest && (period - elapsed) < pendingTime - (period - elapsed));
}

void CConfigurableTimeSource::Expire() {
    ++repetitionsCompleted;
    if (repetitionsRemaining > 0) --repetitionsRemaining;
    if (repetitionsRemaining == 0) {
        elapsed = period;
        state = TIME_SOURCE_STOPPED; // those below go on
    } else {
        elapsed = elapsed < period ? elapsed - period : elapsed % period;
    }

    const ScopedChange mark(inCallback, true);
    // The function may configure this source anew while it runs.
    const ScopedValue function = ScopedValue::CopyOf(callback.Get());
    const ScopedValue given = ScopedValue::CopyOf(arguments.Get());
    std::vector<RValue*> values;
    if (RValue_GetKind(given) == VALUE_ARRAY)
        for (int index = 0; index < given.array->length; ++index)
            values.push_back(&given.array->items[index]);
    ScopedValue result;
    const RunningPart part("a time source's function");
    Script_CallMethod(GlobalObject, GlobalObject, result, static_cast<int>(values.size()), function,
                      values.data());
}

double CConfigurableTimeSource::InUnits(int64_t time) const {
    return units == TIME_SOURCE_SECONDS ? static_cast<double>(time) / 1e6 : static_cast<double>(time);
}

double CConfigurableTimeSource::GetTimeRemaining() const {
    return InUnits(std::max<int64_t>(period - elapsed, 0));
}

// --- all of them -------------------------------------------------------------------------------------------

namespace {

CTimeSource FrameTime(FRAME_TIME_SOURCE);

struct StepTimeSource : CStatefulTimeSource {
    StepTimeSource() : CStatefulTimeSource(STEP_TIME_SOURCE) { state = TIME_SOURCE_ACTIVE; }
} StepTime;

} // namespace

void TimeSources_AddRealTime(int64_t microseconds) { FrameTime.Tick(microseconds); }

void TimeSources_Step(int64_t stepDelta) {
    FrameTime.TickChildren();
    StepTime.Tick(stepDelta);
    StepTime.TickChildren();
    FrameTime.FireExpired();
    StepTime.FireExpired();
}

void TimeSources_Free() {
    FrameTime.children.clear();
    StepTime.children.clear();
    FrameTime.pendingTime = StepTime.pendingTime = 0;
    StepTime.state = TIME_SOURCE_ACTIVE;
}

CTimeSource* TimeSource_Find(int id) {
    if (id == FRAME_TIME_SOURCE) return &FrameTime;
    if (id == STEP_TIME_SOURCE) return &StepTime;
    const auto found = SourcesById.find(id);
    return found != SourcesById.end() && !found->second->destroyPending ? found->second : nullptr;
}

int TimeSource_Count() { return static_cast<int>(SourcesById.size()); }
