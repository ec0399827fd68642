// Reads the JSON text of a skeleton. The README beside this folder tells its layout.
#include <charconv>
#include <cmath>

#include "skeleton/runtime/json_node.h"
#include "skeleton/runtime/skeleton_data.h"

namespace rig {

namespace {

// Skins and draw orders take memory for every slot, and clipping takes time for every pair of points.
constexpr size_t MOST_PARTS = 4096, MOST_CLIPPING_POINTS = 256;

// --- small things ------------------------------------------------------------------------------------------

// "rrggbb" or "rrggbbaa".
Colour ReadColour(const JsonNode& node) {
    std::string digits = node.Text("ffffff");
    if (digits.size() == 6) digits += "ff";
    uint32_t word = 0;
    if (digits.size() != 8 ||
        std::from_chars(digits.data(), digits.data() + 8, word, 16).ptr != digits.data() + 8)
        node.Fail("a colour of six or eight hexadecimal digits is expected");
    return {float(word >> 24) / 255, float(word >> 16 & 255) / 255, float(word >> 8 & 255) / 255,
            float(word & 255) / 255};
}

Placement ReadPlacement(const JsonNode& node) {
    return {node["x"].Number(),       node["y"].Number(),       node["rotation"].Number(),
            node["scaleX"].Number(1), node["scaleY"].Number(1), node["shearX"].Number(),
            node["shearY"].Number()};
}

std::vector<Point> ToPoints(const std::vector<float>& numbers, const JsonNode& node) {
    if (numbers.size() % 2) node.Fail("pairs of numbers are expected");
    std::vector<Point> points;
    for (size_t i = 0; i < numbers.size(); i += 2)
        points.push_back({numbers[i], numbers[i + 1]});
    return points;
}

size_t ToIndex(float number, size_t count, const JsonNode& node) {
    if (!(number >= 0 && number < float(count)) || number != std::floor(number))
        node.Fail("a whole number below " + std::to_string(count) + " is expected");
    return size_t(number);
}

template<class Named>
size_t Resolve(const std::vector<Named>& elements, const std::string& name, const char* kind,
               const JsonNode& node) {
    const int index = IndexOf(elements, name);
    if (index < 0) node.Fail(std::string("there is no ") + kind + " named \"" + name + "\"");
    return size_t(index);
}

template<class Named> std::string ReadNewName(const std::vector<Named>& elements, const JsonNode& node) {
    const std::string name = node["name"].Text();
    if (name.empty() || Find(elements, name)) node.Fail("a name of its own is expected");
    if (elements.size() == MOST_PARTS) node.Fail("there are too many of these");
    return name;
}

class SkeletonReader {
  public:
    SkeletonReader(const Atlas& atlas, Unplayed& unplayed) : atlas(atlas), unplayed(unplayed) {}

    SkeletonData Read(const JsonNode& root) {
        root.NoteOthers({"skeleton", "bones", "slots", "skins", "events", "animations"}, "the skeleton",
                        unplayed);
        for (const JsonNode& bone : root["bones"].Elements())
            ReadBone(bone);
        if (data.bones.empty()) root.Fail("there are no bones");
        for (const JsonNode& slot : root["slots"].Elements())
            ReadSlot(slot);
        for (const JsonNode& skin : root["skins"].Elements())
            ReadSkin(skin);
        data.defaultSkin = IndexOf(data.skins, "default");
        for (const JsonNode& event : root["events"].Members())
            events.push_back(ReadEvent(event, {.name = event.Key()}));
        for (const JsonNode& animation : root["animations"].Members())
            ReadAnimation(animation);
        return std::move(data);
    }

  private:
    // The position among the words, the first for none. Another word is noted, and answers nothing.
    template<class Choice>
    std::optional<Choice> ReadChoice(const JsonNode& node, std::initializer_list<std::string_view> words) {
        if (!node) return Choice{};
        const auto found = std::ranges::find(words, node.Text());
        if (found != words.end()) return Choice(found - words.begin());
        unplayed.insert("the " + node.Key() + " \"" + node.Text() + "\"");
        return {};
    }

    // --- bones and slots ---

    void ReadBone(const JsonNode& node) {
        node.NoteOthers({"name", "parent", "length", "x", "y", "rotation", "scaleX", "scaleY", "shearX",
                         "shearY", "transform"},
                        "bones", unplayed);
        BoneData bone{.name = ReadNewName(data.bones, node),
                      .length = node["length"].Number(),
                      .setup = ReadPlacement(node)};
        if (!data.bones.empty() || node["parent"])
            bone.parent = int(Resolve(data.bones, node["parent"].Text(), "earlier bone", node["parent"]));
        bone.mode = ReadChoice<TransformMode>(node["transform"],
                                              {"normal", "onlyTranslation", "noRotation", "noScale"})
                        .value_or(TransformMode::normal);
        data.bones.push_back(std::move(bone));
    }

    void ReadSlot(const JsonNode& node) {
        node.NoteOthers({"name", "bone", "attachment", "color", "dark", "blend"}, "slots", unplayed);
        SlotData slot{.name = ReadNewName(data.slots, node),
                      .bone = Resolve(data.bones, node["bone"].Text(), "bone", node),
                      .attachment = node["attachment"].Text(),
                      .colour = ReadColour(node["color"])};
        if (node["dark"]) slot.dark = ReadColour(node["dark"]);
        slot.blend = ReadChoice<BlendMode>(node["blend"], {"normal", "additive", "multiply", "screen"})
                         .value_or(BlendMode::normal);
        data.slots.push_back(std::move(slot));
    }

    // --- skins ---

    void ReadSkin(const JsonNode& node) {
        node.NoteOthers({"name", "attachments"}, "skins", unplayed);
        Skin skin{.name = ReadNewName(data.skins, node)};
        skin.attachments.resize(data.slots.size());
        for (const JsonNode& slot : node["attachments"].Members())
            for (const JsonNode& entry : slot.Members())
                if (std::optional<Attachment> attachment = ReadAttachment(entry))
                    skin.attachments[Resolve(data.slots, slot.Key(), "slot", slot)].push_back(
                        std::move(*attachment));
        data.skins.push_back(std::move(skin));
    }

    std::optional<Attachment> ReadAttachment(const JsonNode& node) {
        const auto kind =
            ReadChoice<AttachmentKind>(node["type"], {"region", "mesh", "boundingbox", "clipping"});
        if (!kind) return {};
        node.NoteOthers({"type", "path", "color", "x", "y", "rotation", "scaleX", "scaleY", "width", "height",
                         "uvs", "triangles", "vertices", "vertexCount", "end"},
                        "attachments", unplayed);
        Attachment attachment{.name = node.Key(), .kind = *kind};
        if (kind == AttachmentKind::region || kind == AttachmentKind::mesh)
            ReadPicture(node, attachment);
        else
            ReadPolygon(node, attachment);
        return attachment;
    }

    void ReadPicture(const JsonNode& node, Attachment& attachment) {
        const AtlasRegion& region =
            atlas.regions[Resolve(atlas.regions, node["path"].Text(node.Key()), "region in the atlas", node)];
        if (attachment.kind == AttachmentKind::region)
            ReadRegion(node, region, attachment);
        else
            ReadMesh(node, attachment);
        for (Point& uv : attachment.uvs)
            uv = atlas.Locate(region, uv);
        attachment.texture = atlas.pages[region.page].texture;
        attachment.colour = ReadColour(node["color"]);
    }

    // Covers only what the atlas has kept of the picture, whose middle is the point that is placed.
    static void ReadRegion(const JsonNode& node, const AtlasRegion& region, Attachment& attachment) {
        const float fullWidth = float(region.fullWidth), fullHeight = float(region.fullHeight);
        const float left = float(region.marginLeft) / fullWidth,
                    right = left + float(region.width) / fullWidth;
        const float bottom = 1 - float(region.marginBottom) / fullHeight;
        const float top = bottom - float(region.height) / fullHeight;
        const float width = node["width"].Number(fullWidth), height = node["height"].Number(fullHeight);
        attachment.SetRegion({(left - 0.5f) * width, (0.5f - top) * height},
                             {(right - 0.5f) * width, (0.5f - bottom) * height}, ReadPlacement(node));
        attachment.uvs = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    }

    void ReadMesh(const JsonNode& node, Attachment& mesh) const {
        mesh.uvs = ToPoints(node["uvs"].Numbers(), node["uvs"]);
        ReadVertices(node["vertices"], mesh.uvs.size(), mesh);
        const JsonNode list = node["triangles"];
        for (float number : list.Numbers())
            mesh.triangles.push_back(
                uint16_t(ToIndex(number, std::min<size_t>(mesh.uvs.size(), 65536), list)));
        if (mesh.triangles.size() % 3) list.Fail("three numbers for each triangle are expected");
        for (auto corner = mesh.triangles.begin(); corner != mesh.triangles.end(); corner += 3)
            if (Turn(mesh.uvs[corner[0]], mesh.uvs[corner[1]], mesh.uvs[corner[2]]) < 0)
                std::swap(corner[1], corner[2]);
    }

    void ReadPolygon(const JsonNode& node, Attachment& polygon) const {
        const int32_t count = node["vertexCount"].Integer(int32_t(node["vertices"].Numbers().size() / 2));
        if (count < 3) node.Fail("at least three points are expected");
        ReadVertices(node["vertices"], size_t(count), polygon);
        if (polygon.kind != AttachmentKind::clipping) return;
        if (size_t(count) > MOST_CLIPPING_POINTS) node.Fail("there are too many points");
        if (node["end"]) polygon.endSlot = int(Resolve(data.slots, node["end"].Text(), "slot", node["end"]));
    }

    // Two numbers for each vertex; or how many bones pull it, and for each of them bone, x, y and weight.
    void ReadVertices(const JsonNode& node, size_t count, Attachment& attachment) const {
        const std::vector<float> numbers = node.Numbers();
        if (numbers.size() == 2 * count) {
            attachment.vertices = ToPoints(numbers, node);
            return;
        }
        size_t vertex = 0;
        for (size_t next = 0; next < numbers.size(); ++vertex) {
            const size_t bones = ToIndex(numbers[next], (numbers.size() - next - 1) / 4 + 1, node);
            for (const size_t end = ++next + 4 * bones; next < end; next += 4)
                attachment.influences.push_back({vertex,
                                                 ToIndex(numbers[next], data.bones.size(), node),
                                                 {numbers[next + 1], numbers[next + 2]},
                                                 numbers[next + 3]});
        }
        if (vertex != count) node.Fail(std::to_string(count) + " vertices are expected");
        attachment.vertices.resize(count);
    }

    // --- animations ---

    Event ReadEvent(const JsonNode& node, const Event& otherwise) {
        node.NoteOthers({"name", "time", "int", "float", "string"}, "events", unplayed);
        return {otherwise.name, 0, node["int"].Integer(otherwise.integer),
                node["float"].Number(otherwise.number), node["string"].Text(otherwise.text)};
    }

    template<class ReadKey> auto ReadKeys(const JsonNode& list, Animation& animation, ReadKey readKey) {
        std::vector<decltype(readKey(list))> keys;
        for (const JsonNode& node : list.Elements()) {
            const float time = node["time"].Number();
            if (time < (keys.empty() ? 0 : keys.back().time)) node.Fail("times begin at 0 and never go back");
            keys.emplace_back(readKey(node)).time = time;
            animation.duration = std::max(animation.duration, time);
        }
        return keys;
    }

    NumberKey ReadNumberKey(const JsonNode& node, Channel channel) {
        node.NoteOthers({"time", "curve", "value", "x", "y", "color"}, "keys", unplayed);
        NumberKey key;
        const float neutral = channel == Channel::scale ? 1 : 0;
        if (channel == Channel::rotate)
            key.values = {node["value"].Number()};
        else if (channel == Channel::colour || channel == Channel::dark)
            key.values = ReadColour(node["color"]);
        else
            key.values = {node["x"].Number(neutral), node["y"].Number(neutral)};

        const JsonNode curve = node["curve"];
        if (curve.IsText()) {
            key.stepped = ReadChoice<bool>(curve, {"linear", "stepped"}).value_or(false);
        } else if (curve) {
            const std::vector<Point> handles = ToPoints(curve.Numbers(), curve);
            if (handles.size() != 2) curve.Fail("four numbers are expected");
            key.easing = {handles[0], handles[1]};
        }
        return key;
    }

    void ReadTimeline(const JsonNode& list, Channel channel, size_t target, Animation& animation) {
        auto keys =
            ReadKeys(list, animation, [&](const JsonNode& key) { return ReadNumberKey(key, channel); });
        if (!keys.empty()) animation.numbers.push_back({channel, target, std::move(keys)});
    }

    void ReadBoneTimelines(const JsonNode& node, Animation& animation) {
        node.NoteOthers({"rotate", "translate", "scale", "shear"}, "animated bones", unplayed);
        const size_t bone = Resolve(data.bones, node.Key(), "bone", node);
        ReadTimeline(node["rotate"], Channel::rotate, bone, animation);
        ReadTimeline(node["translate"], Channel::translate, bone, animation);
        ReadTimeline(node["scale"], Channel::scale, bone, animation);
        ReadTimeline(node["shear"], Channel::shear, bone, animation);
    }

    void ReadSlotTimelines(const JsonNode& node, Animation& animation) {
        node.NoteOthers({"color", "dark", "attachment"}, "animated slots", unplayed);
        const size_t slot = Resolve(data.slots, node.Key(), "slot", node);
        ReadTimeline(node["color"], Channel::colour, slot, animation);
        ReadTimeline(node["dark"], Channel::dark, slot, animation);
        auto keys = ReadKeys(node["attachment"], animation,
                             [](const JsonNode& key) { return AttachmentKey{.name = key["name"].Text()}; });
        if (!keys.empty()) animation.attachments.push_back({slot, std::move(keys)});
    }

    // Some slots move by an offset, and the others fill the gaps in their own order.
    DrawOrderKey ReadDrawOrder(const JsonNode& node) const {
        constexpr size_t GAP = SIZE_MAX;
        const size_t count = data.slots.size();
        std::vector<size_t> order(count, GAP);
        std::vector<bool> moved(count);
        for (const JsonNode& move : node["offsets"].Elements()) {
            const size_t slot = Resolve(data.slots, move["slot"].Text(), "slot", move);
            const size_t place = slot + size_t(int64_t(move["offset"].Integer()));
            if (place >= count || order[place] != GAP || moved[slot]) move.Fail("the slot cannot go there");
            order[place] = slot;
            moved[slot] = true;
        }
        auto gap = order.begin();
        for (size_t slot = 0; slot < count; ++slot)
            if (!moved[slot]) *(gap = std::find(gap, order.end(), GAP)) = slot;
        return {.order = std::move(order)};
    }

    void ReadAnimation(const JsonNode& node) {
        node.NoteOthers({"bones", "slots", "drawOrder", "events"}, "animations", unplayed);
        Animation animation{.name = node.Key()};
        for (const JsonNode& bone : node["bones"].Members())
            ReadBoneTimelines(bone, animation);
        for (const JsonNode& slot : node["slots"].Members())
            ReadSlotTimelines(slot, animation);
        std::ranges::sort(animation.numbers, {}, &NumberTimeline::Property);
        animation.drawOrders = ReadKeys(node["drawOrder"], animation,
                                        [this](const JsonNode& key) { return ReadDrawOrder(key); });
        animation.events = ReadKeys(node["events"], animation, [this](const JsonNode& key) {
            return ReadEvent(key, events[Resolve(events, key["name"].Text(), "event", key)]);
        });
        data.animations.push_back(std::move(animation));
    }

    const Atlas& atlas;
    Unplayed& unplayed;
    SkeletonData data;
    std::vector<Event> events; // what their keys have unless they say otherwise
};

} // namespace

void Attachment::SetRegion(Point topLeft, Point bottomRight, const Placement& placement) {
    const Affine place = placement.ToAffine();
    vertices = {place.Apply(topLeft), place.Apply({bottomRight.x, topLeft.y}), place.Apply(bottomRight),
                place.Apply({topLeft.x, bottomRight.y})};
    triangles = {0, 1, 2, 2, 3, 0};
}

SkeletonData ReadSkeletonData(std::string_view json, const Atlas& atlas, Unplayed& unplayed) {
    return SkeletonReader(atlas, unplayed).Read(JsonNode::Parse(json));
}

} // namespace rig
