// The tracks of numbers and colours. Each row (x or y of a position, one part of a colour) is kept as a list
// of samples over the frames of the sequence, made from the keys and their curves when it is first asked for
// and again after they have changed. An evaluation is then one search and one interpolation.
#pragma once

#include "sequence/model/tracks.h"

class CSequenceParameterTrack final : public CSequenceBaseTrack {
  public:
    using CSequenceBaseTrack::CSequenceBaseTrack;
    static constexpr int ROW_COUNT = 4;

    // These answer false, and leave `out` alone, when the track is disabled or has nothing to say. `length`
    // is that of the sequence.
    bool EvaluateRow(int row, float position, float length, float& out);
    bool EvaluateColour(float position, float length, uint32_t& out);
    // The area under a row, not below 0: what a speed amounts to between two positions.
    bool IntegrateRow(int row, float from, float to, float length, float& out);

    int32_t interpolation = 0; // 0 holds each value until the next

  private:
    using Row = std::vector<CurveSample>;

    const Row* GetRow(int row, float length);
    void PrepareRowCurve(int row, float length);
    CCurveTrackKey* FindKeyOfRow(const Keyframe& keyframe, int row) const;
    void AppendValueToRow(int row, int32_t place, float value, float length);
    void AppendCurveToRow(int row, int32_t place, const CAnimCurve* curve, float length);

    uint32_t preparedRows = 0; // a bit for each
    float preparedLength = 0;
    int64_t preparedStamp = 0; // of the keyframes
    std::array<Row, ROW_COUNT> rowCaches;
};

// The track whose keys count for this one; null when that has no rows.
inline CSequenceParameterTrack* Track_GetRowHolder(CSequenceBaseTrack& track) {
    CSequenceBaseTrack& holder = Track_GetKeyHolder(track);
    const bool hasRows = holder.type == TRACK_REAL || holder.type == TRACK_COLOUR;
    return hasRows ? static_cast<CSequenceParameterTrack*>(&holder) : nullptr;
}
