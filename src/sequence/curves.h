// Animation curves: named channels, each a row of points over x from 0 to 1. Game code evaluates them, and
// the keys of sequences stretch them over their frames. Nobody reads the points for that: a channel turns
// them into samples, again only after one of them has changed.
#pragma once

#include <string>

#include "sequence/model/sequence_object.h"

enum AnimCurveType : int32_t { CURVE_LINEAR = 0, CURVE_SMOOTH = 1, CURVE_BEZIER = 2 };

struct CurveSample {
    float x = 0, value = 0;
};

// The last of the places 0 to count - 1 that `isBefore` holds for, or 0. Game code may leave its points and
// keyframes out of order, where the standard searches promise nothing.
template<class IsBefore> int32_t Search_LastBefore(int32_t count, IsBefore isBefore) {
    int32_t low = 0, high = count;
    for (int32_t middle = count / 2; middle != low; middle = (low + high) / 2)
        (isBefore(middle) ? low : high) = middle;
    return low;
}

class CCurvePoint final : public CSequenceBaseClass {
  public:
    static constexpr ObjectKind KIND = OBJECT_CURVE_POINT;
    CCurvePoint();

    float posx = 0, value = 0;
    float inHandleX = 0, inHandleY = 0;   // from the point, towards the one before
    float outHandleX = 0, outHandleY = 0; // and towards the next
};

class CAnimCurveChannel final : public CSequenceBaseClass {
  public:
    static constexpr ObjectKind KIND = OBJECT_ANIM_CURVE_CHANNEL;
    CAnimCurveChannel();

    float Evaluate(float x);
    const std::vector<CurveSample>& CurrentSamples();
    void DropSamples(); // after a change of the type, the iterations or the list of points

    std::string name;
    int32_t type = CURVE_LINEAR; // as is every number that is no AnimCurveType
    int32_t iterations = 16;     // samples between two points; twice as many on a Bezier curve
    std::vector<CCurvePoint*> points;

  private:
    void UpdateChangeStamp() override;
    void QueueReferences() override { QueueAll(points); }
    bool NeedsRebuild();
    void Rebuild();
    void SampleBezier();
    void SampleSmooth();

    std::vector<CurveSample> samples;
};

class CAnimCurve final : public CSequenceBaseClass {
  public:
    static constexpr ObjectKind KIND = OBJECT_ANIM_CURVE;
    CAnimCurve();

    int32_t FindChannel(const char* channelName) const; // -1 when there is none

    int32_t index = -1; // -1: it belongs to a key, and never was in the table
    std::string name;
    std::vector<CAnimCurveChannel*> channels;
    bool fromDataFile = false;

  private:
    void UpdateChangeStamp() override;
    void QueueReferences() override { QueueAll(channels); }
};

extern SequenceSlots<CAnimCurve> AnimCurveTable;

CAnimCurve* AnimCurve_Create();
void AnimCurve_Destroy(CAnimCurve* curve); // whoever still holds it can go on using it
inline CAnimCurve* AnimCurve_Get(int32_t index) { return AnimCurveTable.Get(index); }
bool AnimCurve_Exists(int32_t index);
int32_t AnimCurve_Find(const char* name);  // -1 when there is none
const char* AnimCurve_Name(int32_t index); // null for none
