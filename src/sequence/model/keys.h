// Keys: what one channel of a keyframe says, a sprite, a sound, a number, a message. Game code can put any
// key into any keyframe, so whoever reads one asks for the class that it expects, and takes others for
// absent.
#pragma once

#include <string>

#include "sequence/curves.h"

// Keys are told apart by the same numbers as the tracks that they are for.
enum SequenceTrackType : int32_t {
    TRACK_GRAPHIC = 1,
    TRACK_AUDIO = 2,
    TRACK_REAL = 3,
    TRACK_COLOUR = 4,
    TRACK_BOOL = 5,
    TRACK_STRING = 6,
    TRACK_SEQUENCE = 7,
    TRACK_CLIP_MASK = 8,
    TRACK_CLIP_MASK_MASK = 9,
    TRACK_CLIP_MASK_SUBJECT = 10,
    TRACK_GROUP = 11,
    TRACK_SPRITE_FRAMES = 13,
    TRACK_INSTANCE = 14,
    KEY_MESSAGE = 15, // these two belong to the sequence itself
    KEY_MOMENT = 16,
    TRACK_TEXT = 17,
};

class CTrackKeyBase : public CSequenceBaseClass {
  public:
    static constexpr ObjectKind KIND = OBJECT_TRACK_KEY;

    const SequenceTrackType type;
    int32_t channel = -1;

  protected:
    explicit CTrackKeyBase(SequenceTrackType type);
};

// Its value may follow a curve: one of its own, or one of the table.
class CCurveTrackKey : public CTrackKeyBase {
  public:
    bool NamesCurve() const { return curveIndex != -1 || embeddedCurve; }
    CAnimCurve* GetCurve() const { return embeddedCurve ? embeddedCurve : AnimCurve_Get(curveIndex); }
    void SetCurve(CAnimCurve* curve); // null for none

    int32_t curveIndex = -1;
    CAnimCurve* embeddedCurve = nullptr;

  protected:
    using CTrackKeyBase::CTrackKeyBase;
    void QueueReferences() override;
};

template<SequenceTrackType Type, class Base = CTrackKeyBase> class TrackKeyOf : public Base {
  public:
    static constexpr SequenceTrackType TYPE = Type;
    TrackKeyOf() : Base(Type) {}
};

struct CGraphicTrackKey final : TrackKeyOf<TRACK_GRAPHIC> {
    int32_t spriteIndex = -1;
};
struct CInstanceTrackKey final : TrackKeyOf<TRACK_INSTANCE> {
    int32_t objectIndex = -1;
};
struct CSequenceTrackKey final : TrackKeyOf<TRACK_SEQUENCE> {
    int32_t sequence = -1;
};
struct CSpriteFramesTrackKey final : TrackKeyOf<TRACK_SPRITE_FRAMES> {
    int32_t imageIndex = 0;
};
struct CAudioTrackKey final : TrackKeyOf<TRACK_AUDIO> {
    int32_t soundIndex = -1, emitterIndex = -1;
    int32_t playbackMode = 0; // 0 loops
};
struct CBoolTrackKey final : TrackKeyOf<TRACK_BOOL> {
    bool value = false;
};
struct CStringTrackKey final : TrackKeyOf<TRACK_STRING> {
    std::string value;
};
struct CTextTrackKey final : TrackKeyOf<TRACK_TEXT> {
    std::string text;
    bool wrap = false;
    int32_t alignment = 0; // across in the low byte, down in the next one
    int32_t fontIndex = -1;
};
struct CRealTrackKey final : TrackKeyOf<TRACK_REAL, CCurveTrackKey> {
    float value = 0;
};
struct CColorTrackKey final : TrackKeyOf<TRACK_COLOUR, CCurveTrackKey> {
    // Tracks and game code count the parts from the alpha on: alpha, red, green, blue.
    static constexpr int ShiftOfPart(int part) { return (part + 3) % 4 * 8; }
    float GetPart(int part) const { return float(color >> ShiftOfPart(part) & 255) / 255; }

    uint32_t color = 0xFFFFFFFF;
};
struct CMessageEventKey final : TrackKeyOf<KEY_MESSAGE> {
    std::vector<std::string> events;
};
// Its function is the member "event".
struct CMomentEventKey final : TrackKeyOf<KEY_MOMENT> {
    CMomentEventKey() { AddReal("event", -1, PROPERTY_NORMAL); }
    std::string eventName; // from the data file, until the function is bound
};

bool TrackType_HasKeys(int32_t type);
CTrackKeyBase* TrackKey_Create(int32_t type); // null for a type without keys

// Null for null, and for a key of another class.
template<class Key> Key* TrackKey_As(CTrackKeyBase* key) {
    return key && key->type == Key::TYPE ? static_cast<Key*>(key) : nullptr;
}
template<> inline CCurveTrackKey* TrackKey_As(CTrackKeyBase* key) {
    const bool fits = key && (key->type == TRACK_REAL || key->type == TRACK_COLOUR);
    return fits ? static_cast<CCurveTrackKey*>(key) : nullptr;
}
template<> inline CTrackKeyBase* TrackKey_As(CTrackKeyBase* key) { return key; }
