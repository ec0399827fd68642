#include "skeleton/runtime/skeleton.h"

#include <cmath>
#include <numeric>

namespace rig {

namespace {

// What a bone takes over of its parent's turn and size. `whole` is the space of the skeleton.
Affine Inherited(TransformMode mode, const Affine& parent, const Affine& whole) {
    if (mode == TransformMode::onlyTranslation) return whole;
    const float width = std::hypot(parent.a, parent.c), height = std::hypot(parent.b, parent.d);
    if (mode == TransformMode::noRotation) return whole * Affine{width, 0, 0, height};
    if (width == 0 || height == 0) return whole;
    return {parent.a / width, parent.b / height, parent.c / width, parent.d / height};
}

} // namespace

Skeleton::Skeleton(const SkeletonData& data)
    : data(data), slots(data.slots.size()), drawOrder(data.slots.size()), revision(data.revision) {
    bones.reserve(data.bones.size());
    for (const BoneData& bone : data.bones)
        bones.push_back({.local = bone.setup});
    SetSlotsToSetupPose();
    UpdateWorldTransform();
}

// --- slots -------------------------------------------------------------------------------------------------

const Attachment* Skeleton::FindAttachment(size_t slot, std::string_view name) const {
    for (const Skin* candidate : {skin, data.DefaultSkin()})
        if (const Attachment* found = candidate ? Find(candidate->attachments[slot], name) : nullptr)
            return found;
    return nullptr;
}

void Skeleton::ResetAttachment(size_t slot) {
    slots[slot].attachment = FindAttachment(slot, data.slots[slot].attachment);
}

void Skeleton::ResetDrawOrder() { std::iota(drawOrder.begin(), drawOrder.end(), 0); }

void Skeleton::SetSlotsToSetupPose() {
    ResetDrawOrder();
    for (size_t slot = 0; slot < slots.size(); ++slot) {
        slots[slot].colour = data.slots[slot].colour;
        slots[slot].dark = data.slots[slot].dark.value_or(Colour{});
        ResetAttachment(slot);
    }
}

// --- bones -------------------------------------------------------------------------------------------------

void Skeleton::TakeChangedData() {
    if (!HasChangedData()) return;
    for (size_t bone = 0; bone < bones.size(); ++bone)
        if (data.bones[bone].revision > revision) bones[bone].local = data.bones[bone].setup;
    revision = data.revision;
}

void Skeleton::UpdateWorldTransform() {
    const Affine whole{scale.x, 0, 0, -scale.y, position};
    for (size_t index = 0; index < bones.size(); ++index) {
        const BoneData& setup = data.bones[index];
        Bone& bone = bones[index];
        const Affine& parent = setup.parent < 0 ? whole : bones[size_t(setup.parent)].world;
        const Affine local = bone.local.ToAffine();
        bone.world =
            (setup.mode == TransformMode::normal ? parent : Inherited(setup.mode, parent, whole)) * local;
        bone.world.origin = parent.Apply(local.origin);
        bone.appliedRotation = bone.local.rotation;
    }
}

void Skeleton::ComputeWorldVertices(size_t slot, std::vector<Point>& out) const {
    const Attachment& attachment = *slots[slot].attachment;
    out.assign(attachment.vertices.begin(), attachment.vertices.end());
    if (attachment.influences.empty()) {
        const Affine& world = bones[data.slots[slot].bone].world;
        for (Point& point : out)
            point = world.Apply(point);
    }
    for (const Influence& influence : attachment.influences) {
        const Point pulled = bones[influence.bone].world.Apply(influence.position);
        out[influence.vertex].x += pulled.x * influence.weight;
        out[influence.vertex].y += pulled.y * influence.weight;
    }
}

// --- bounds ------------------------------------------------------------------------------------------------

void Bounds::Update(const Skeleton& skeleton) {
    size_t count = 0;
    for (size_t slot = 0; slot < skeleton.slots.size(); ++slot) {
        const Attachment* attachment = skeleton.slots[slot].attachment;
        if (!attachment || attachment->kind != AttachmentKind::box) continue;
        Box& box = count < boxes.size() ? boxes[count] : boxes.emplace_back(); // keeps its memory
        box.attachment = attachment;
        skeleton.ComputeWorldVertices(slot, box.points);
        ++count;
    }
    boxes.resize(count);

    least = most = boxes.empty() ? Point{} : boxes[0].points[0];
    for (const Box& box : boxes)
        for (Point point : box.points) {
            least = {std::min(least.x, point.x), std::min(least.y, point.y)};
            most = {std::max(most.x, point.x), std::max(most.y, point.y)};
        }
}

bool Bounds::ContainsPoint(Point point) const {
    return std::ranges::any_of(boxes, [=](const Box& box) { return Contains(box.points, point); });
}

bool Bounds::IntersectsSegment(Point from, Point to) const {
    return std::ranges::any_of(boxes, [=](const Box& box) { return CrossesEdge(box.points, from, to); });
}

} // namespace rig
