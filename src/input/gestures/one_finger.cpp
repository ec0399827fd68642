// A finger that goes down is unknown at first. Held long or moved fast it becomes a drag, let go it becomes a
// tap, which waits a moment for the next one.
#include <cmath>

#include "graphics/window/window_services.h"
#include "input/gestures/gestures.h"
#include "input/gestures/recogniser.h"
#include "input/io_state.h"

namespace {

float InchesBetween(HostPoint from, HostPoint to) {
    return Gesture_DistanceInches(double(to.x) - from.x, double(to.y) - from.y);
}

class CSingleFingerGesture : public CGesture {
  public:
    CSingleFingerGesture(int device, int64_t now, HostPoint start, HostPoint current)
        : CGesture(now), device(device), start(start), current(current) {}

    bool IsOnDevice(int which) const override { return which == device; }
    void Update(int64_t now) final {
        if (IsHeld()) {
            previous = current;
            current = FrameInput.positions[device];
            if (view < 0) view = Window_ViewPortAt(current.x, current.y);
        }
        Step(now);
    }

  protected:
    virtual void Step(int64_t now) = 0;

    bool IsHeld() const { return Gesture_IsHeld(device); }
    bool IsDragged(int64_t now) const {
        return now - startTime > GestureSettings.dragTime ||
               InchesBetween(previous, current) > GestureSettings.dragDistance;
    }
    template<class Gesture> void Begin(int64_t now, HostPoint from, HostPoint at) const {
        Gestures.push_back(std::make_unique<Gesture>(device, now, from, at));
    }
    GestureEventMap MakeEventMap(HostPoint point, HostPoint before) const;
    void PostTap(HostPoint point, int count) const;

    const int device;
    const HostPoint start;
    HostPoint current, previous; // the previous one is (0, 0) until the finger was followed once
    int view = -1;
};

GestureEventMap CSingleFingerGesture::MakeEventMap(HostPoint point, HostPoint before) const {
    const GesturePlace here(point, view), there(before, view), first(start, view);
    GesturePlace difference = here;
    for (auto way : {&GesturePlace::room, &GesturePlace::raw, &GesturePlace::gui})
        difference.*way = {(here.*way).x - (there.*way).x, (here.*way).y - (there.*way).y};
    GestureEventMap map(*this);
    map.Add("touch", device);
    map.Add("pos", here);
    map.Add("diff", difference);
    map.Add("rawstartpos", first.raw);
    map.Add("guistartpos", first.gui);
    map.Add("viewstartpos", first.room);
    return map;
}

void CSingleFingerGesture::PostTap(HostPoint point, int count) const {
    InstanceIds instances;
    Gesture_CollectInstances({GESTURE_TAP}, point, instances);
    MakeEventMap(point, previous).Add("tapcount", count).Post(GESTURE_TAP, instances);
}

// Stays with the instances that were under its start.
class CGestureDrag final : public CSingleFingerGesture {
    using CSingleFingerGesture::CSingleFingerGesture;

    void Step(int64_t now) override {
        if (!started) {
            started = true;
            Gesture_CollectInstances({GESTURE_DRAG_START, GESTURE_DRAGGING, GESTURE_DRAG_END, GESTURE_FLICK},
                                     start, instances);
            MakeEventMap(start, start).Post(GESTURE_DRAG_START, instances);
        } else if (!IsHeld()) {
            End(Speed(now) > GestureSettings.flickSpeed);
        } else if (current != previous) {
            MakeEventMap(current, previous).Post(GESTURE_DRAGGING, instances);
        }
    }

    float Speed(int64_t now) const {
        const double seconds = double(now - lastUpdateTime) / 1e6;
        if (seconds == 0) return 0;
        return Gesture_DistanceInches(std::trunc((double(current.x) - previous.x) / seconds),
                                      std::trunc((double(current.y) - previous.y) / seconds));
    }

    void End(bool isFlick) {
        finished = true;
        MakeEventMap(current, previous).Add("isflick", isFlick).Post(GESTURE_DRAG_END, instances);
        if (!isFlick) return;
        Gesture_CollectInstances({GESTURE_FLICK}, current, instances);
        MakeEventMap(current, previous).Post(GESTURE_FLICK, instances);
    }

    InstanceIds instances;
    bool started = false;
};

// From the moment when the finger is down for the second time.
class CGestureDoubleTap final : public CSingleFingerGesture {
    using CSingleFingerGesture::CSingleFingerGesture;

    void Step(int64_t now) override {
        if (!IsHeld()) {
            InstanceIds instances;
            Gesture_CollectInstances({GESTURE_DOUBLE_TAP}, current, instances);
            MakeEventMap(current, previous).Post(GESTURE_DOUBLE_TAP, instances);
            finished = true;
        } else if (IsDragged(now)) {
            if (!GestureSettings.tapCount) { // else the tap is still there and sees to both
                Begin<CGestureDrag>(now, start, start);
                PostTap(start, 1);
            }
            finished = true;
        }
    }
};

// From the moment when the finger is let go.
class CGestureTap final : public CSingleFingerGesture {
    using CSingleFingerGesture::CSingleFingerGesture;

    void Step(int64_t now) override { GestureSettings.tapCount ? CountTaps(now) : WaitForSecondTap(now); }

    bool IsTooLate(int64_t now) const { return now - startTime > GestureSettings.doubleTapTime; }
    bool IsNear() const { return InchesBetween(start, current) < GestureSettings.doubleTapDistance; }

    void CountTaps(int64_t now) {
        if (count == 0 || (downAgain && !IsHeld())) {
            PostTap(current, ++count);
            startTime = now;
            downAgain = false;
        } else if (downAgain) {
            finished = IsDragged(now);
            if (finished) Begin<CGestureDrag>(now, start, start);
        } else if (IsTooLate(now) || (IsHeld() && !IsNear())) {
            finished = true;
        } else if (IsHeld()) {
            downAgain = true;
            startTime = now;
            if (count == 1) Begin<CGestureDoubleTap>(now, current, current);
        }
    }

    void WaitForSecondTap(int64_t now) {
        finished = IsTooLate(now) || IsHeld();
        if (!finished) return;
        if (!IsTooLate(now) && IsNear())
            Begin<CGestureDoubleTap>(now, current, current);
        else
            PostTap(current, 1);
    }

    int count = 0;
    bool downAgain = false;
};

class CGestureUnknown final : public CSingleFingerGesture {
    using CSingleFingerGesture::CSingleFingerGesture;

    void Step(int64_t now) override {
        finished = !IsHeld() || IsDragged(now);
        if (!IsHeld())
            Begin<CGestureTap>(now, start, current);
        else if (finished)
            Begin<CGestureDrag>(now, start, start);
    }
};

} // namespace

void Gesture_BeginTouch(int device, int64_t now) {
    const HostPoint place = FrameInput.positions[device];
    Gestures.push_back(std::make_unique<CGestureUnknown>(device, now, place, place));
}
