// What all skeletons of one kind share: bones and slots in their setup pose, the skins with their
// attachments, and the animations. Things refer to each other by index, and the reader has checked every one
// of them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "skeleton/runtime/atlas.h"
#include "skeleton/runtime/geometry.h"

namespace rig {

using Colour = std::array<float, 4>; // red, green, blue, alpha; 0 to 1
constexpr Colour WHITE = {1, 1, 1, 1};

// The place of the first element with that name, -1 for none.
template<class Named> int IndexOf(const std::vector<Named>& elements, std::string_view name) {
    const auto found = std::ranges::find(elements, name, &Named::name);
    return found == elements.end() ? -1 : int(found - elements.begin());
}
template<class Elements> auto* Find(Elements& elements, std::string_view name) {
    const int index = IndexOf(elements, name);
    return index < 0 ? nullptr : &elements[size_t(index)];
}

// --- bones and slots ---------------------------------------------------------------------------------------

enum class TransformMode {
    normal,
    onlyTranslation,
    noRotation,
    noScale
}; // what a bone takes from its parent

struct BoneData {
    std::string name;
    int parent = -1; // comes before it; only the first bone has none
    float length = 0;
    Placement setup;
    TransformMode mode = TransformMode::normal;
    uint64_t revision = 0; // that of the skeleton data when `setup` was last changed
};

enum class BlendMode { normal, additive, multiply, screen };

struct SlotData {
    std::string name;
    size_t bone = 0;
    std::string attachment; // empty for none
    Colour colour = WHITE;
    std::optional<Colour> dark;
    BlendMode blend = BlendMode::normal;
};

// --- attachments -------------------------------------------------------------------------------------------

struct Influence {
    size_t vertex, bone;
    Point position; // in the space of that bone
    float weight;
};

enum class AttachmentKind { region, mesh, box, clipping };

struct Attachment {
    std::string name;
    AttachmentKind kind = AttachmentKind::region;

    // In the space of the slot's bone; with influences only their number counts.
    std::vector<Point> vertices;
    std::vector<Influence> influences;

    // Regions and meshes. Triangles, and the corners of a region, go clockwise on the screen.
    std::vector<Point> uvs;
    std::vector<uint16_t> triangles;
    Colour colour = WHITE;
    int texture = -1;

    int endSlot = -1; // clipping: the last slot that is cut; -1 for all

    // Makes it a rectangle between two corners, with y upwards, which is then placed.
    void SetRegion(Point topLeft, Point bottomRight, const Placement& placement);
};

struct Skin {
    std::string name;
    std::vector<std::vector<Attachment>> attachments; // by slot
};

// --- animations --------------------------------------------------------------------------------------------

// Keys stand in the order of their times.
struct NumberKey {
    float time = 0;
    std::array<float, 4> values{};
    bool stepped = false;                       // it holds until the next key
    std::optional<std::array<Point, 2>> easing; // the handles of a Bezier curve from (0, 0) to (1, 1)
};

enum class Channel { rotate, translate, scale, shear, colour, dark }; // the last two are a slot's

struct NumberTimeline {
    Channel channel;
    size_t target;
    std::vector<NumberKey> keys;

    auto Property() const { return std::pair(channel, target); }
};

struct AttachmentKey {
    float time = 0;
    std::string name; // empty for none
};
struct AttachmentTimeline {
    size_t slot;
    std::vector<AttachmentKey> keys;
};

struct DrawOrderKey {
    float time = 0;
    std::vector<size_t> order;
};

struct Event {
    std::string name;
    float time = 0;
    int32_t integer = 0;
    float number = 0;
    std::string text;
};

struct Animation {
    std::string name;
    float duration = 0;                  // seconds, up to its last key
    std::vector<NumberTimeline> numbers; // ordered by their properties
    std::vector<AttachmentTimeline> attachments;
    std::vector<DrawOrderKey> drawOrders;
    std::vector<Event> events;

    bool IsEmpty() const {
        return numbers.empty() && attachments.empty() && drawOrders.empty() && events.empty();
    }
};

// --- all of it ---------------------------------------------------------------------------------------------

struct SkeletonData {
    std::vector<BoneData> bones; // never empty
    std::vector<SlotData> slots;
    std::vector<Skin> skins;
    std::vector<Animation> animations;
    int defaultSkin = -1;
    uint64_t revision = 0; // counts the changes of bones

    const Skin* DefaultSkin() const { return defaultSkin < 0 ? nullptr : &skins[size_t(defaultSkin)]; }
};

// Throws DamagedText. The pages of the atlas must have their textures.
SkeletonData ReadSkeletonData(std::string_view json, const Atlas& atlas, Unplayed& unplayed);

} // namespace rig
