// Timers of the game: a tree of time sources that call a function of the game after so many seconds or
// frames. Two roots stand at the top. The first counts real time; the second counts the time of the game's
// steps and stops while game code pauses it. Ids are never used twice.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "core/memory_manager.h"
#include "script/kept_value.h"

enum TimeSourceState { TIME_SOURCE_INITIAL, TIME_SOURCE_ACTIVE, TIME_SOURCE_PAUSED, TIME_SOURCE_STOPPED };
enum TimeSourceUnits { TIME_SOURCE_SECONDS, TIME_SOURCE_FRAMES };
enum TimeSourceExpiry {
    TIME_SOURCE_NEAREST,
    TIME_SOURCE_AFTER
}; // the step nearest to the moment, or behind it

constexpr int FRAME_TIME_SOURCE = 0, STEP_TIME_SOURCE = 1;
extern int LastTimeSourceId;

class CConfigurableTimeSource;

class CTimeSource : public EngineObject {
  public:
    explicit CTimeSource(int id) : id(id) {}
    virtual ~CTimeSource();

    virtual void Tick(int64_t delta) { pendingTime += delta; }
    void TickChildren(); // hands the pending time on
    void FireExpired();  // calls the game's functions, which may do anything to the tree

    // Hands a new state of this source on to everything below that goes along with it.
    struct StateChange {
        TimeSourceState state;
        const CTimeSource* source;
        bool startsAnew; // does not just go on after a pause
    };
    void SetStateRecursive(const StateChange& change);

    const int id;
    int64_t pendingTime = 0;                                          // microseconds
    std::map<int, std::unique_ptr<CConfigurableTimeSource>> children; // by id, which is their order of birth
};

// A source that the game brings to rest takes along what is active below it, and after a pause only that goes
// on with it. One that starts anew takes along all below it but what has run for the last time.
class CStatefulTimeSource : public CTimeSource {
  public:
    using CTimeSource::CTimeSource;
    virtual void Start() { ChangeState(TIME_SOURCE_ACTIVE); }
    void Pause() { ChangeState(TIME_SOURCE_PAUSED); }
    void ChangeState(TimeSourceState newState);

    TimeSourceState state = TIME_SOURCE_INITIAL;
    const CTimeSource* heldBy = nullptr; // the one above that it rests with
};

struct TimeSourceSettings {
    double period = 0; // in these units
    int units = TIME_SOURCE_SECONDS;
    RValue callback = RValue::Undefined();
    const RValue* arguments = nullptr; // an array, or none
    int64_t repetitions = 1;           // -1 for ever
    int expiry = TIME_SOURCE_AFTER;
};

class CConfigurableTimeSource final : public CStatefulTimeSource {
  public:
    CConfigurableTimeSource(int id, CTimeSource& parent);
    ~CConfigurableTimeSource() override;

    // Settings that make no sense are runtime errors.
    void Configure(const TimeSourceSettings& settings);
    void Tick(int64_t delta) override;
    void Start() override;
    void Stop();
    void Reset();

    bool IsDue() const;
    void Expire();

    // In the units that it was given.
    double GetPeriod() const { return InUnits(period); }
    double GetTimeRemaining() const;

    CTimeSource& parent;
    int units = TIME_SOURCE_SECONDS;
    int64_t repetitions = 1;
    int64_t repetitionsRemaining = 0;
    int64_t repetitionsCompleted = 0;
    bool inCallback = false;
    bool destroyPending = false; // game code destroyed it in its own callback

  private:
    double InUnits(int64_t time) const;

    int64_t period = 0;  // microseconds or frames
    int64_t elapsed = 0; // the same
    int expiry = TIME_SOURCE_AFTER;
    KeptValue callback, arguments;
};

void TimeSources_AddRealTime(int64_t microseconds);
void TimeSources_Step(int64_t stepDelta); // the frame's time-source stage
void TimeSources_Free();                  // at the game's end

// Null when there is none, or it waits for the end of its callback to go.
CTimeSource* TimeSource_Find(int id);
int TimeSource_Count();
