// How game code sees the objects of this folder: as structs of a class, whose properties are windows onto the
// object's own fields. Every constructor installs the view of its class; those of tracks and keys depend on
// nothing but the type.
#pragma once

class CAnimCurve;
class CAnimCurveChannel;
class CCurvePoint;
class CKeyFrameStore;
class CSequence;
class CSequenceBaseTrack;
class CSequenceInstance;
class CTrackKeyBase;
class Keyframe;
class TrackEvalNode;

void StructView_Install(CSequence& sequence);
void StructView_Install(CSequenceBaseTrack& track);
void StructView_Install(CKeyFrameStore& store);
void StructView_Install(Keyframe& keyframe);
void StructView_Install(CTrackKeyBase& key);
void StructView_Install(CAnimCurve& curve);
void StructView_Install(CAnimCurveChannel& channel);
void StructView_Install(CCurvePoint& point);
void StructView_Install(CSequenceInstance& instance);
void StructView_Install(TrackEvalNode& node);
