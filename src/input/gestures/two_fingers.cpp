// Pinches and rotations. They are found in the recent tracks of the fingers, and run beside whatever each
// finger does alone.
#include <algorithm>
#include <cmath>
#include <deque>
#include <numbers>
#include <optional>

#include "graphics/view/matrices.h"
#include "graphics/window/window_services.h"
#include "input/gestures/gestures.h"
#include "input/gestures/recogniser.h"
#include "input/io_state.h"
#include "value/conversions.h"

// --- tracks ------------------------------------------------------------------------------------------------

namespace {

constexpr float PI = std::numbers::pi_v<float>;
constexpr float DEGREES_PER_RADIAN = 57.29578f;

struct Inches {
    float x, y;

    Inches operator-(Inches other) const { return {x - other.x, y - other.y}; }
    float Dot(Inches other) const { return x * other.x + y * other.y; }
    float Length() const { return std::hypot(x, y); }
    Inches Direction() const { return Length() > 0 ? Inches{x / Length(), y / Length()} : *this; }
};

struct TouchSample {
    int64_t time;
    HostPoint raw;
    Inches place;
};

struct TouchHistory {
    TouchHistory(int device, int64_t now) : device(device) {
        AddSample(now);
        start = Latest().place;
    }
    void AddSample(int64_t now) {
        constexpr size_t MOST_KEPT = 63;
        const HostPoint raw = FrameInput.positions[device];
        samples.push_back({now, raw, {float(raw.x) / Host_GetDpiX(), float(raw.y) / Host_GetDpiY()}});
        if (samples.size() > MOST_KEPT) samples.pop_front();
    }
    const TouchSample& Latest() const { return samples.back(); }
    bool HasJustMoved() const { return samples.size() > 1 && Latest().raw != samples.end()[-2].raw; }

    const int device;
    Inches start;
    std::deque<TouchSample> samples;
    bool released = false;
};

// A gesture keeps its two, so that it can tell where they were let go.
using Touch = std::shared_ptr<TouchHistory>;
std::vector<Touch> Touches;

// Of the line between two fingers: 0 downwards, growing to the right. Nothing when they coincide.
std::optional<float> AngleBetween(const TouchSample& first, const TouchSample& second) {
    const Inches line = second.place - first.place;
    if (line.Length() == 0) return std::nullopt;
    const float angle = std::acos(std::clamp(line.Direction().y, -1.0f, 1.0f));
    return line.x < 0 ? 2 * PI - angle : angle;
}

float ShortestTurn(float from, float to) {
    const float turn = to - from;
    return turn > PI ? turn - 2 * PI : turn < -PI ? turn + 2 * PI : turn;
}

} // namespace

void TouchHistory_Update(int64_t now) {
    std::erase_if(Touches, [](const Touch& touch) { return touch->released; });
    for (const Touch& touch : Touches) {
        touch->released = !Gesture_IsHeld(touch->device);
        if (!touch->released) touch->AddSample(now);
    }
    for (int device = 0; device < INPUT_DEVICES; ++device) {
        const auto follows = [device](const Touch& touch) { return touch->device == device; };
        if (Gesture_IsHeld(device) && std::ranges::none_of(Touches, follows))
            Touches.push_back(std::make_shared<TouchHistory>(device, now));
    }
}

void TouchHistory_Clear() { Touches.clear(); }

// --- the gestures ------------------------------------------------------------------------------------------

namespace {

class CTwoFingerGesture : public CGesture {
  public:
    CTwoFingerGesture(int64_t now, Touch first, Touch second) : CGesture(now), first(first), second(second) {}

    bool IsOnDevice(int device) const override { return first->device == device || second->device == device; }
    bool UsesTouch(const Touch& touch) const { return touch == first || touch == second; }

    void Update(int64_t) final {
        if (!started) {
            started = true;
            middleX = (float(first->Latest().raw.x) + float(second->Latest().raw.x)) / 2;
            middleY = (float(first->Latest().raw.y) + float(second->Latest().raw.y)) / 2;
            const HostPoint middle = {Real_ToInt32(middleX), Real_ToInt32(middleY)};
            view = Window_ViewPortAt(middle.x, middle.y);
            Start(middle);
        } else if (first->released || second->released) {
            finished = true;
            End();
        } else {
            Follow();
        }
    }

  protected:
    virtual void Start(HostPoint middle) = 0;
    virtual void Follow() = 0;
    virtual void End() = 0;

    GestureEventMap MakeEventMap(const char* nameOfMiddle) const {
        GestureEventMap map(*this);
        map.Add("touch1", first->device).Add("touch2", second->device);
        map.Add("pos", GesturePlace(first->Latest().raw, view), "1");
        map.Add("pos", GesturePlace(second->Latest().raw, view), "2");
        map.Add(nameOfMiddle, GesturePlace(middleX, middleY, view));
        return map;
    }

    const Touch first, second;
    InstanceIds instances;

  private:
    bool started = false;
    float middleX = 0, middleY = 0; // as it was at the start
    int view = -1;
};

class CGesturePinch final : public CTwoFingerGesture {
    using CTwoFingerGesture::CTwoFingerGesture;

    void Start(HostPoint middle) override {
        Gesture_CollectInstances(
            {GESTURE_PINCH_IN, GESTURE_PINCH_OUT, GESTURE_PINCH_START, GESTURE_PINCH_END}, middle, instances);
        startDistance = previousDistance = Distance();
        Post(GESTURE_PINCH_START, 1, 1);
    }
    void Follow() override {
        if ((!first->HasJustMoved() && !second->HasJustMoved()) || previousDistance <= 0) return;
        const float distance = Distance(), scale = distance / previousDistance;
        previousDistance = distance;
        if (scale != 1)
            Post(scale > 1 ? GESTURE_PINCH_OUT : GESTURE_PINCH_IN, scale, distance / startDistance);
    }
    void End() override { Post(GESTURE_PINCH_END, 1, 1); }

    float Distance() const {
        const HostPoint from = first->Latest().raw, to = second->Latest().raw;
        return Gesture_DistanceInches(double(to.x) - from.x, double(to.y) - from.y);
    }
    void Post(GestureEventType type, float relative, float absolute) const {
        MakeEventMap("midpoint")
            .Add("relativescale", relative)
            .Add("absolutescale", absolute)
            .Post(type, instances);
    }

    float startDistance = 0, previousDistance = 0;
};

class CGestureRotate final : public CTwoFingerGesture {
    using CTwoFingerGesture::CTwoFingerGesture;

    void Start(HostPoint middle) override {
        Gesture_CollectInstances({GESTURE_ROTATING, GESTURE_ROTATE_START, GESTURE_ROTATE_END}, middle,
                                 instances);
        previousAngle = AngleBetween(first->Latest(), second->Latest()).value_or(0);
        Post(GESTURE_ROTATE_START, 0);
    }
    void Follow() override {
        const float angle = AngleBetween(first->Latest(), second->Latest()).value_or(previousAngle);
        if (angle == previousAngle) return;
        const float turn = ShortestTurn(previousAngle, angle);
        previousAngle = angle;
        wholeTurn += turn;
        Post(GESTURE_ROTATING, turn);
    }
    void End() override { Post(GESTURE_ROTATE_END, 0); }

    void Post(GestureEventType type, float turn) const {
        MakeEventMap("pivot")
            .Add("relativeangle", turn * DEGREES_PER_RADIAN)
            .Add("absoluteangle", wholeTurn * DEGREES_PER_RADIAN)
            .Post(type, instances);
    }

    float previousAngle = 0, wholeTurn = 0;
};

// --- finding them ------------------------------------------------------------------------------------------

// Two fingers may pinch and rotate at once, but a finger that has a partner takes no other.
template<class Gesture> bool MayBegin(const Touch& first, const Touch& second) {
    return !first->released && !second->released && std::ranges::none_of(Gestures, [&](const auto& running) {
        const auto* pair = dynamic_cast<const CTwoFingerGesture*>(running.get());
        const int used = pair ? pair->UsesTouch(first) + pair->UsesTouch(second) : 0;
        return used == 1 || (used == 2 && dynamic_cast<const Gesture*>(pair));
    });
}

template<class Gesture, class Test> void Detect(int64_t now, Test isMade) {
    for (auto first = Touches.begin(); first != Touches.end(); ++first)
        for (auto second = first + 1; second != Touches.end(); ++second)
            if (MayBegin<Gesture>(*first, *second) && isMade(**first, **second))
                Gestures.push_back(std::make_unique<Gesture>(now, *first, *second));
}

bool GoesAlong(Inches way, Inches toPartner) {
    const float cosine = way.Direction().Dot(toPartner.Direction());
    return cosine > std::cos(GestureSettings.pinchAngleTowards * DEGREES_TO_RADIANS) ||
           cosine < -std::cos(GestureSettings.pinchAngleAway * DEGREES_TO_RADIANS);
}

bool IsPinch(const TouchHistory& first, const TouchHistory& second) {
    constexpr float AT_REST = 0.001f, OPPOSING_ANGLE = 45;
    const Inches firstWay = first.Latest().place - first.start,
                 secondWay = second.Latest().place - second.start;
    if (std::max(firstWay.Length(), secondWay.Length()) <= std::abs(GestureSettings.pinchDistance))
        return false;
    const bool firstAlong = GoesAlong(firstWay, second.Latest().place - first.Latest().place);
    const bool secondAlong = GoesAlong(secondWay, first.Latest().place - second.Latest().place);
    if (secondWay.Length() < AT_REST) return firstAlong;
    if (firstWay.Length() < AT_REST) return secondAlong;
    const bool oppose =
        firstWay.Direction().Dot(secondWay.Direction()) < -std::cos(OPPOSING_ANGLE * DEGREES_TO_RADIANS);
    return oppose && (firstAlong || secondAlong);
}

// Goes back along both tracks for as long as they turn one way.
bool HasTurnedSince(int64_t since, const TouchHistory& first, const TouchHistory& second) {
    auto one = first.samples.rbegin(), other = second.samples.rbegin();
    std::optional<float> previousAngle;
    float sum = 0;
    int64_t reached = 0;
    while (one != first.samples.rend() && other != second.samples.rend()) {
        const int64_t later = std::max(one->time, other->time);
        reached = std::min(one->time, other->time);
        if (later < since) break;
        if (const std::optional<float> angle = AngleBetween(*one, *other)) {
            const float turn = ShortestTurn(previousAngle.value_or(*angle), *angle);
            if ((sum + turn) * sum < 0) break;
            sum += turn;
            previousAngle = angle;
        }
        if (one->time == later) ++one;
        if (other->time == later) ++other;
    }
    return reached <= since && std::abs(sum) > GestureSettings.rotateAngle * DEGREES_TO_RADIANS;
}

} // namespace

void Gesture_DetectPinch(int64_t now) { Detect<CGesturePinch>(now, IsPinch); }

void Gesture_DetectRotate(int64_t now) {
    const int64_t since = Real_ToInt64(double(now) - double(GestureSettings.rotateTime));
    Detect<CGestureRotate>(now, [since](const TouchHistory& first, const TouchHistory& second) {
        return HasTurnedSince(since, first, second);
    });
}
