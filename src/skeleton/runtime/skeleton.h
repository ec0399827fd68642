// One skeleton in its present pose. Bones are placed with y upwards, as they are drawn by an artist; the
// world has y downwards, always. Places in the world are as of the last UpdateWorldTransform.
#pragma once

#include <vector>

#include "skeleton/runtime/skeleton_data.h"

namespace rig {

struct Bone {
    Placement local;
    Affine world;
    float appliedRotation = 0; // the one that `world` was made with
};

struct Slot {
    const Attachment* attachment = nullptr;
    Colour colour = WHITE, dark{};
};

class Skeleton {
  public:
    explicit Skeleton(const SkeletonData& data);

    const SkeletonData& data;
    std::vector<Bone> bones; // both in the order of the data
    std::vector<Slot> slots;
    std::vector<size_t> drawOrder;
    const Skin* skin = nullptr;
    Point position;
    Point scale{1, 1};

    // In its skin, then in the default one; null for none.
    const Attachment* FindAttachment(size_t slot, std::string_view name) const;
    void SetSlotsToSetupPose();
    void ResetAttachment(size_t slot);
    void ResetDrawOrder();

    // Bones whose data has been changed take their new setup pose.
    bool HasChangedData() const { return revision != data.revision; }
    void TakeChangedData();

    void UpdateWorldTransform();
    void ComputeWorldVertices(size_t slot, std::vector<Point>& out) const; // the slot must have an attachment

  private:
    uint64_t revision;
};

// The bounding boxes of a skeleton, in the world.
class Bounds {
  public:
    struct Box {
        const Attachment* attachment;
        std::vector<Point> points;
    };

    void Update(const Skeleton& skeleton);
    bool ContainsPoint(Point point) const;
    bool IntersectsSegment(Point from, Point to) const; // with an edge

    std::vector<Box> boxes;
    Point least, most; // around all of them; 0 without any
};

} // namespace rig
