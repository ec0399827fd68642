// The texts of skeletons as players' folders may hold them: an atlas, then the JSON from its first brace on.
// What can be read is played and clipped, too.
#include "seeds.h"
#include "skeleton/runtime/animation_state.h"
#include "skeleton/walker.h"

namespace {

void Play(const rig::SkeletonData& data) {
    rig::Skeleton skeleton(data);
    rig::AnimationState state(skeleton);
    rig::Bounds bounds;
    rig::Clipper clipper;
    std::vector<rig::PassedEvent> events;
    std::vector<rig::Point> vertices;
    for (const rig::Animation& animation : data.animations) {
        if (const rig::TrackEntry* before = state.GetCurrent(0))
            state.mixes[{before->animation, &animation}] = 1;
        state.SetAnimation(0, animation);
        state.Update(0.3);
        state.Apply(events);
        skeleton.UpdateWorldTransform();
        bounds.Update(skeleton);
        for (size_t slot : skeleton.drawOrder) {
            const rig::Attachment* attachment = skeleton.slots[slot].attachment;
            if (attachment) skeleton.ComputeWorldVertices(slot, vertices);
            if (attachment && attachment->kind == rig::AttachmentKind::clipping) clipper.Start(vertices);
        }
    }
}

} // namespace

std::vector<Seed> MakeSeeds() {
    const std::string atlas = WALKER_ATLAS;
    return {atlas + WALKER_JSON, atlas + R"({
    "bones": [{"name": "a"}, {"name": "b", "parent": "a", "shearX": 9, "transform": "noScale"}],
    "slots": [{"name": "s", "bone": "b", "attachment": "head"}, {"name": "t", "bone": "b", "attachment": "c"}],
    "skins": [{"name": "default", "attachments": {"s": {"head": {"rotation": 5}}, "t": {"c":
      {"type": "clipping", "vertexCount": 3, "vertices": [1,0,0,0,1, 1,1,5,0,1, 1,1,0,5,1]}}}}],
    "animations": {
      "one": {"drawOrder": [{"offsets": [{"slot": "s", "offset": 1}]}],
        "bones": {"b": {"scale": [{"curve": [0.4, 0, 0.6, 1]}, {"time": 1, "x": 2}], "shear": [{"y": 3}]}}},
      "two": {"slots": {"s": {"dark": [{"color": "102030", "curve": "stepped"}, {"time": 1}]}},
        "bones": {"b": {"translate": [{"x": 1}]}}}}})"};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    const size_t brace = std::min(text.find('{'), size);
    try {
        rig::Unplayed unplayed;
        Play(rig::ReadSkeletonData(text.substr(brace), rig::ReadAtlas(text.substr(0, brace), unplayed),
                                   unplayed));
    } catch (const rig::DamagedText&) {
    }
    return 0;
}
