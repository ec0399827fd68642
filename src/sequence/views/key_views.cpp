// The keys of keyframes as game code sees them.
#include "sequence/sequences.h"
#include "sequence/views/properties.h"
#include "sequence/views/views.h"

namespace {

RValue ReadSequence(CSequenceTrackKey& key) { return View_ToValue(Sequence_Get(key.sequence)); }

void WriteSequence(CSequenceTrackKey& key, const RValue& value) {
    if (const CSequence* sequence = RValue_GetObjectOf<CSequence>(value))
        key.sequence = sequence->index;
    else if (RValue_GetKind(value) != VALUE_OBJECT && Sequence_Exists(RValue_ToInt32(value)))
        key.sequence = RValue_ToInt32(value);
    else
        Error_Raise("Invalid sequence passed to sequence property of keyframe channel");
}

// --- texts ---

RValue ReadAlignmentH(CTextTrackKey& key) { return RValue::Int32(key.alignment & 255); }
RValue ReadAlignmentV(CTextTrackKey& key) { return RValue::Int32(key.alignment >> 8); }
template<int Shift> void WriteAlignment(CTextTrackKey& key, const RValue& value) {
    key.alignment = (key.alignment & ~(255 << Shift)) | (RValue_ToInt32(value) & 255) << Shift;
}

RValue ReadEvents(CMessageEventKey& key, int index) { return View_ReadList(key.events, index, BAD_ENTRY); }

void WriteEvents(CMessageEventKey& key, const RValue& value, int index) {
    const auto items = View_TakeArray(value, index, "events");
    if (!items) return;
    std::vector<std::string> events;
    for (const RValue& item : *items) {
        if (RValue_GetKind(item) != VALUE_STRING || !item.string)
            return View_RefuseEntry(events.size(), "events", "a string");
        events.emplace_back(RValue_GetText(item));
    }
    key.events = std::move(events);
}

// --- numbers and colours: a value takes the place of the curve ---

RValue ReadCurve(CCurveTrackKey& key) { return View_ToValue(key.GetCurve()); }

void WriteCurve(CCurveTrackKey& key, const RValue& value) {
    CAnimCurve* curve =
        RValue_IsNumber(value) ? AnimCurve_Get(RValue_ToInt32(value)) : RValue_GetObjectOf<CAnimCurve>(value);
    if (curve)
        key.SetCurve(curve);
    else if (!AnimCurve_Exists(key.curveIndex))
        Error_Raise("Invalid curve passed to curve property of keyframe channel");
}

void WriteReal(CRealTrackKey& key, const RValue& value) {
    key.value = View_FromValue<float>(value);
    key.SetCurve(nullptr);
}

RValue ReadColour(CColorTrackKey& key, int index) {
    return View_ReadList(std::array{key.GetPart(0), key.GetPart(1), key.GetPart(2), key.GetPart(3)}, index);
}

void WriteColour(CColorTrackKey& key, const RValue& value) {
    constexpr int PARTS = 4;
    uint32_t colour = 0;
    if (RValue_GetKind(value) != VALUE_ARRAY) {
        colour = static_cast<uint32_t>(RValue_ToInt64(value)); // with its alpha it is beyond the signed range
    } else if (!value.array || value.array->length != PARTS) {
        return Error_Raise("Invalid array passed to color property");
    } else {
        for (int part = 0; part < PARTS; ++part) {
            const uint32_t byte = Real_ToInt32(View_FromValue<float>(value.array->items[part]) * 255) & 255;
            colour |= byte << CColorTrackKey::ShiftOfPart(part);
        }
    }
    key.color = colour;
    key.SetCurve(nullptr);
}

constexpr ClassMember CHANNEL = Property<&CTrackKeyBase::channel>("channel");
constexpr ClassMember CURVE = Property<ReadCurve, WriteCurve>("curve");

std::pair<SequenceTrackType, StructView> KeyViews[] = {
    {TRACK_GRAPHIC,
     {"SequenceGraphicKeyframeData",
      "SequenceGraphicKeyframeDataPrototype",
      {CHANNEL, Property<&CGraphicTrackKey::spriteIndex>("spriteIndex")}}},
    {TRACK_AUDIO,
     {"SequenceAudioKeyframeData",
      "SequenceAudioKeyframeDataPrototype",
      {CHANNEL, Property<&CAudioTrackKey::soundIndex>("soundIndex"),
       Property<&CAudioTrackKey::emitterIndex>("emitterIndex"),
       Property<&CAudioTrackKey::playbackMode>("playbackMode")}}},
    {TRACK_REAL,
     {"SequenceRealKeyframeData",
      "SequenceRealKeyframeDataPrototype",
      {CHANNEL, Property<&CRealTrackKey::value, WriteReal>("value"), CURVE}}},
    {TRACK_COLOUR,
     {"SequenceColourKeyframeData",
      "SequenceColourKeyframeDataPrototype",
      {CHANNEL, Property<ReadColour, WriteColour>("color"), Property<ReadColour, WriteColour>("colour"),
       CURVE}}},
    {TRACK_BOOL,
     {"SequenceBoolKeyframeData",
      "SequenceBoolKeyframeDataPrototype",
      {CHANNEL, Property<&CBoolTrackKey::value>("value")}}},
    {TRACK_STRING,
     {"SequenceStringKeyframeData",
      "SequenceStringKeyframeDataPrototype",
      {CHANNEL, Property<&CStringTrackKey::value>("value")}}},
    {TRACK_SEQUENCE,
     {"SequenceSequenceKeyframeData",
      "SequenceSequenceKeyframeDataPrototype",
      {CHANNEL, Property<ReadSequence, WriteSequence>("sequence")}}},
    {TRACK_SPRITE_FRAMES,
     {"SequenceSpriteFramesKeyframeData",
      "SequenceSpriteFramesKeyframeDataPrototype",
      {CHANNEL, Property<&CSpriteFramesTrackKey::imageIndex>("imageIndex")}}},
    {TRACK_INSTANCE,
     {"SequenceInstanceKeyframeData",
      "SequenceInstanceKeyframeDataPrototype",
      {CHANNEL, Property<&CInstanceTrackKey::objectIndex>("objectIndex")}}},
    {TRACK_TEXT,
     {"SequenceTextKeyframeData",
      "SequenceTextKeyframeDataPrototype",
      {CHANNEL, Property<&CTextTrackKey::text>("text"), Property<&CTextTrackKey::wrap>("wrap"),
       Property<ReadAlignmentV, WriteAlignment<8>>("alignmentV"),
       Property<ReadAlignmentH, WriteAlignment<0>>("alignmentH"),
       Property<&CTextTrackKey::fontIndex>("fontIndex")}}},
    {KEY_MESSAGE,
     {"SequenceMessageEventKeyframeData",
      "SequenceMessageEventKeyframeDataPrototype",
      {CHANNEL, Property<ReadEvents, WriteEvents>("events")}}},
    {KEY_MOMENT, {"SequenceKeyframeData", "SequenceKeyframeDataPrototype", {CHANNEL}}},
};

} // namespace

void StructView_Install(CTrackKeyBase& key) {
    for (auto& [type, view] : KeyViews)
        if (type == key.type) view.InstallOn(key);
}
