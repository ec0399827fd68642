#include "sprite/sprite_info.h"

#include <vector>

#include "script/methods.h"
#include "sprite/frame_keys.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/sprites.h"
#include "sprite/upcalls.h"

InfoStruct::InfoStruct() {
    Struct_NewValue(value);
    Struct_InitAsObject(value);
}

InfoStruct& InfoStruct::Value(const char* name, const RValue& member) {
    value.object->Add(name, member, PROPERTY_NORMAL);
    return *this;
}
InfoStruct& InfoStruct::Number(const char* name, double number) { return Value(name, RValue::Real(number)); }
InfoStruct& InfoStruct::Flag(const char* name, bool truth) { return Value(name, RValue::Bool(truth)); }
InfoStruct& InfoStruct::Text(const char* name, const std::string& text) {
    return Value(name, ScopedValue(text.c_str()));
}

namespace {

InfoStruct DescribeFrame(const TPageEntry* known) {
    const TPageEntry entry = known ? *known : TPageEntry{};
    return InfoStruct()
        .Number("x", entry.x)
        .Number("y", entry.y)
        .Number("w", entry.sourceWidth)
        .Number("h", entry.sourceHeight)
        .Number("x_offset", entry.xOffset)
        .Number("y_offset", entry.yOffset)
        .Number("crop_width", entry.targetWidth)
        .Number("crop_height", entry.targetHeight)
        .Number("original_width", entry.fullWidth)
        .Number("original_height", entry.fullHeight)
        .Number("texture", entry.texture);
}

void DescribeSequence(InfoStruct& info, const CSequence& sequence) {
    info.List("messages", Sequence_ListMessages(sequence), [](const SequenceMessage& message) -> InfoStruct {
        return InfoStruct().Number("frame", message.frame).Text("message", message.text);
    });
    std::vector<SequenceFrameKey> keys;
    for (int number = 0; number < Sequence_CountFrameKeys(sequence); ++number)
        keys.push_back(Sequence_GetFrameKey(sequence, number));
    info.List("frame_info", keys, [](const SequenceFrameKey& key) -> InfoStruct {
        return InfoStruct().Number("frame", key.start).Number("image_index", key.image);
    });
}

} // namespace

InfoStruct Sprite_Describe(const CSprite& sprite) {
    const SequenceSpeed speed = sprite.sequence ? Sequence_GetSpeed(*sprite.sequence) : SequenceSpeed{-1, -1};
    InfoStruct info;
    info.Number("width", sprite.width)
        .Number("height", sprite.height)
        .Number("xoffset", sprite.xOrigin)
        .Number("yoffset", sprite.yOrigin)
        .Flag("transparent", sprite.transparent)
        .Flag("smooth", sprite.smooth)
        .Flag("preload", sprite.preload)
        .Number("type", sprite.type)
        .Number("bbox_left", sprite.bbox.left)
        .Number("bbox_top", sprite.bbox.top)
        .Number("bbox_right", sprite.bbox.right)
        .Number("bbox_bottom", sprite.bbox.bottom)
        .Text("name", sprite.name)
        .Number("num_subimages", sprite.frameCount)
        .Number("frame_speed", speed.speed)
        .Number("frame_type", speed.type)
        .Flag("use_mask", sprite.precise)
        .Number("num_masks", sprite.masks.count);
    if (sprite.type == SPRITE_BITMAP) info.List("frames", sprite.frameEntries, DescribeFrame);
    if (sprite.skeleton) Skeleton_Describe(*sprite.skeleton, info);
    info.Value("nineslice", sprite.nineSlice ? sprite.nineSlice->GiveToGame() : RValue::Undefined());
    if (sprite.sequence) DescribeSequence(info, *sprite.sequence);
    return info;
}
