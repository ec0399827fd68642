#include "sequence/curves.h"

#include <array>
#include <cfloat>
#include <cmath>

#include "core/consoles.h"
#include "sequence/views/views.h"

SequenceSlots<CAnimCurve> AnimCurveTable;

// --- samples -----------------------------------------------------------------------------------------------

namespace {

// Far more than any eye or ear tells apart, and few enough for whatever number a game asks for.
int32_t SamplesPerSegment(int64_t wanted, size_t pointCount) {
    constexpr size_t MOST_SAMPLES = 1 << 16;
    const auto most = static_cast<int64_t>(std::max<size_t>(MOST_SAMPLES / (pointCount - 1), 1));
    return static_cast<int32_t>(std::clamp<int64_t>(wanted, 0, most));
}

float Bezier(float t, float from, float outHandle, float inHandle, float to) {
    const float u = 1 - t;
    return u * u * u * from + 3 * u * u * t * (from + outHandle) + 3 * u * t * t * (to + inHandle) +
           t * t * t * to;
}

// A piece of a centripetal Catmull-Rom spline, between the second and the third of four points.
class SmoothSegment {
  public:
    explicit SmoothSegment(const std::array<CurveSample, 4>& points) : points(points) {
        for (size_t next = 1; next < knots.size(); ++next) {
            const float across = points[next].x - points[next - 1].x;
            const float up = points[next].value - points[next - 1].value;
            const double square = across * across + up * up;
            knots[next] = knots[next - 1] + std::sqrt(std::sqrt(square == 0 ? 0.0001 : square));
        }
    }

    CurveSample At(int32_t step, int32_t steps) const {
        const double t = knots[1] + step * (knots[2] - knots[1]) / steps;
        const auto blend = [&](CurveSample first, CurveSample second, size_t fromKnot, size_t toKnot) {
            const double span = knots[toKnot] - knots[fromKnot];
            const double rest = (knots[toKnot] - t) / span, done = (t - knots[fromKnot]) / span;
            return CurveSample{static_cast<float>(rest * first.x + done * second.x),
                               static_cast<float>(rest * first.value + done * second.value)};
        };
        const CurveSample before = blend(points[0], points[1], 0, 1),
                          within = blend(points[1], points[2], 1, 2),
                          after = blend(points[2], points[3], 2, 3);
        return blend(blend(before, within, 0, 2), blend(within, after, 1, 3), 1, 2);
    }

  private:
    std::array<CurveSample, 4> points;
    std::array<double, 4> knots{};
};

} // namespace

void CAnimCurveChannel::SampleBezier() {
    const int32_t steps = SamplesPerSegment(int64_t(iterations) * 2, points.size());
    for (size_t next = 1; next < points.size(); ++next) {
        const CCurvePoint &from = *points[next - 1], &to = *points[next];
        for (int32_t step = 0; step < steps; ++step) {
            const float t = float(step) * (1 / float(steps));
            samples.push_back({Bezier(t, from.posx, from.outHandleX, to.inHandleX, to.posx),
                               Bezier(t, from.value, from.outHandleY, to.inHandleY, to.value)});
        }
    }
}

// Values are brought to the size of x first, or large ones alone would decide where the knots lie.
void CAnimCurveChannel::SampleSmooth() {
    float smallest = FLT_MAX, largest = FLT_MIN; // not the lowest number: the curves of games have that shape
    for (const CCurvePoint* point : points) {
        smallest = std::min(smallest, point->value);
        largest = std::max(largest, point->value);
    }
    const float range = std::max(1.0f, largest - smallest);
    const auto last = static_cast<int32_t>(points.size()) - 1;
    const auto scaled = [&](int32_t place) {
        const CCurvePoint& point = *points[std::clamp(place, 0, last)];
        return CurveSample{point.posx, (point.value - smallest) * (1 / range)};
    };
    const int32_t steps = SamplesPerSegment(iterations, points.size());
    for (int32_t first = 0; first < last; ++first) {
        const SmoothSegment segment({scaled(first - 1), scaled(first), scaled(first + 1), scaled(first + 2)});
        float x = points[first]->posx;
        for (int32_t step = 0; step < steps; ++step) {
            const CurveSample sample = segment.At(step, steps);
            x = std::min(std::max(x, sample.x), points[first + 1]->posx); // the spline may swing back
            samples.push_back({x, sample.value * range + smallest});
        }
    }
}

void CAnimCurveChannel::Rebuild() {
    samples.clear();
    for (const CCurvePoint* point : points)
        changeStamp = std::max(changeStamp, point->changeStamp);
    if (type != CURVE_SMOOTH && type != CURVE_BEZIER) {
        for (const CCurvePoint* point : points)
            samples.push_back({point->posx, point->value});
    } else if (points.size() < 2) {
        OutputConsole.Output("Cannot evaluate %s animation curve, a minimum of 2 points is required\n",
                             type == CURVE_SMOOTH ? "catmull-rom" : "bezier");
    } else {
        type == CURVE_SMOOTH ? SampleSmooth() : SampleBezier();
        samples.push_back({points.back()->posx, points.back()->value});
    }
}

// --- channels ----------------------------------------------------------------------------------------------

CCurvePoint::CCurvePoint() : CSequenceBaseClass(KIND) { StructView_Install(*this); }
CAnimCurveChannel::CAnimCurveChannel() : CSequenceBaseClass(KIND) { StructView_Install(*this); }

// The samples are made again when somebody wants them.
void CAnimCurveChannel::UpdateChangeStamp() {
    const int64_t before = changeStamp;
    for (CCurvePoint* point : points)
        CatchUpWith(point);
    if (changeStamp != before) samples.clear();
}

bool CAnimCurveChannel::NeedsRebuild() { return HasChangedSince(changeStamp) || samples.empty(); }

const std::vector<CurveSample>& CAnimCurveChannel::CurrentSamples() {
    if (NeedsRebuild()) Rebuild();
    return samples;
}

void CAnimCurveChannel::DropSamples() {
    samples.clear();
    MarkChanged();
}

float CAnimCurveChannel::Evaluate(float x) {
    if (CurrentSamples().size() < 2) return samples.empty() ? 0 : samples[0].value;
    x = std::clamp(x, 0.0f, 1.0f);
    // Beyond its points the channel goes on as its first or last piece does.
    const int32_t place = Search_LastBefore(static_cast<int32_t>(samples.size()) - 1,
                                            [&](int32_t candidate) { return samples[candidate].x <= x; });
    const CurveSample from = samples[place], to = samples[place + 1];
    return from.x == to.x ? from.value
                          : from.value + (x - from.x) / (to.x - from.x) * (to.value - from.value);
}

// --- curves ------------------------------------------------------------------------------------------------

CAnimCurve::CAnimCurve() : CSequenceBaseClass(KIND) { StructView_Install(*this); }

void CAnimCurve::UpdateChangeStamp() {
    for (CAnimCurveChannel* channel : channels)
        CatchUpWith(channel);
}

int32_t CAnimCurve::FindChannel(const char* channelName) const {
    const auto found = std::ranges::find_if(channels, [=](const CAnimCurveChannel* channel) {
        return !channel->name.empty() && channel->name == channelName;
    });
    return found == channels.end() ? -1 : static_cast<int32_t>(found - channels.begin());
}

CAnimCurve* AnimCurve_Create() { return AnimCurveTable.Add(new CAnimCurve); }
void AnimCurve_Destroy(CAnimCurve* curve) { AnimCurveTable.Remove(curve); }
bool AnimCurve_Exists(int32_t index) { return AnimCurve_Get(index); }
const char* AnimCurve_Name(int32_t index) { return AnimCurveTable.NameAt(index); }

int32_t AnimCurve_Find(const char* name) {
    const CAnimCurve* curve = AnimCurveTable.FindByName(name);
    return curve ? curve->index : -1;
}
