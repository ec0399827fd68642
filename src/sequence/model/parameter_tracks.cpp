#include "sequence/model/parameter_tracks.h"

#include <cmath>

#include "core/consoles.h"

// --- from keys to samples ----------------------------------------------------------------------------------

// One key may speak for all rows: a colour always, a number when it has a curve, whose channels are the rows.
CCurveTrackKey* CSequenceParameterTrack::FindKeyOfRow(const Keyframe& keyframe, int row) const {
    const auto* own = keyframe.channels.Find(row);
    CCurveTrackKey* key = own ? TrackKey_As<CCurveTrackKey>(own->value) : keyframe.FirstKey<CCurveTrackKey>();
    if (!key || key->type != type) return nullptr;
    return own || type == TRACK_COLOUR || key->NamesCurve() ? key : nullptr;
}

// A keyframe that lasts longer than a frame holds its value, and only then moves on to the next.
void CSequenceParameterTrack::AppendValueToRow(int row, int32_t place, float value, float length) {
    const Keyframe& keyframe = *keyframes->keyframes[place];
    rowCaches[row].push_back({keyframe.frame, value});
    const float span = KeyframeStore_GetKeySpan(*keyframes, place, length + 1);
    const bool isEndless = keyframe.stretch && place + 1 == keyframes->GetKeyframeCount();
    const float early = type == TRACK_COLOUR && !isEndless ? 1 : 0;
    if (span > 1) rowCaches[row].push_back({keyframe.frame + span - early, value});
}

void CSequenceParameterTrack::AppendCurveToRow(int row, int32_t place, const CAnimCurve* curve,
                                               float length) {
    constexpr size_t MOST_SAMPLES = 1 << 22; // a small file can name one fine curve thousands of times
    const Keyframe& keyframe = *keyframes->keyframes[place];
    const bool isLast = place + 1 == keyframes->GetKeyframeCount();
    if (keyframe.stretch && isLast && length + 1 <= 0) return;
    if (!curve) return OutputConsole.Output("Could not find anim curve.\n");
    if (curve->channels.empty() || rowCaches[row].size() > MOST_SAMPLES) return;

    const float reach = KeyframeStore_GetKeySpan(*keyframes, place, length + 1);
    const float span = std::trunc(isLast || reach > 0 ? reach : keyframe.length);
    const float scale = type == TRACK_COLOUR ? 1.0f / 255 : 1;
    CAnimCurveChannel& channel = *curve->channels[std::min<size_t>(row, curve->channels.size() - 1)];
    for (const CurveSample& sample : channel.CurrentSamples())
        rowCaches[row].push_back({span * sample.x + keyframe.frame, scale * sample.value});
}

void CSequenceParameterTrack::PrepareRowCurve(int row, float length) {
    rowCaches[row].clear();
    for (int32_t place = 0; place < keyframes->GetKeyframeCount(); ++place) {
        CCurveTrackKey* key = FindKeyOfRow(*keyframes->keyframes[place], row);
        if (!key) continue;
        if (key->NamesCurve())
            AppendCurveToRow(row, place, key->GetCurve(), length);
        else if (const auto* colour = TrackKey_As<CColorTrackKey>(key))
            AppendValueToRow(row, place, colour->GetPart(row), length);
        else
            AppendValueToRow(row, place, static_cast<CRealTrackKey*>(key)->value, length);
    }
    preparedRows |= 1u << row;
}

inline const CSequenceParameterTrack::Row* CSequenceParameterTrack::GetRow(int row, float length) {
    if (!enabled) return nullptr;
    if (keyframes->HasChangedSince(preparedStamp) || length != preparedLength) {
        preparedRows = 0;
        preparedStamp = keyframes->changeStamp;
        preparedLength = length;
    }
    if (!(preparedRows >> row & 1)) PrepareRowCurve(row, length);
    return rowCaches[row].empty() ? nullptr : &rowCaches[row];
}

// --- from samples to values --------------------------------------------------------------------------------

bool CSequenceParameterTrack::EvaluateRow(int row, float position, float length, float& out) {
    const Row* found = GetRow(row, length);
    if (!found) return false;
    const Row& samples = *found;
    const auto count = static_cast<int32_t>(samples.size());
    const int32_t place =
        Search_LastBefore(count, [&](int32_t index) { return samples[index].x <= position; });
    const CurveSample from = samples[place];
    out = from.value;
    if (interpolation == 0 || place + 1 == count || position < from.x) return true;
    const CurveSample to = samples[place + 1];
    if (to.x > from.x && to.value != from.value) { // what is held must not waver by a rounding
        const float share = (position - from.x) / (to.x - from.x);
        out = (1 - share) * from.value + share * to.value;
    }
    return true;
}

bool CSequenceParameterTrack::EvaluateColour(float position, float length, uint32_t& out) {
    uint32_t colour = 0;
    for (int row = 0; row < ROW_COUNT; ++row) {
        float part = 1;
        if (!EvaluateRow(row, position, length, part)) return false;
        const auto byte = static_cast<uint32_t>(part > 0 ? std::min(part, 1.0f) * 255 : 0);
        colour |= byte << CColorTrackKey::ShiftOfPart(row);
    }
    out = colour;
    return true;
}

bool CSequenceParameterTrack::IntegrateRow(int row, float from, float to, float length, float& out) {
    const Row* found = GetRow(row, length);
    if (!found) return false;
    const Row& samples = *found;
    out = 0;
    if (to <= from) return true;
    float area = std::max(std::min(samples.front().x, to) - from, 0.0f) * samples.front().value;
    for (size_t next = 1; next < samples.size() && samples[next - 1].x < to; ++next) {
        const CurveSample left = samples[next - 1], right = samples[next];
        const float begin = std::max(left.x, from), overlap = std::min(right.x, to) - begin;
        if (overlap <= 0) continue;
        const float slope = interpolation == 1 ? (right.value - left.value) / (right.x - left.x) : 0;
        area += slope * 0.5f * overlap * overlap + (left.value + slope * (begin - left.x)) * overlap;
    }
    area += std::max(to - std::max(samples.back().x, from), 0.0f) * samples.back().value;
    out = std::max(area, 0.0f);
    return true;
}
