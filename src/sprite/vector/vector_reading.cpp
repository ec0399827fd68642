#include "sprite/vector/vector_reading.h"

#include <algorithm>
#include <cmath>

#include "sprite/sprites.h"
#include "value/conversions.h"

namespace {

constexpr size_t WORD = sizeof(uint32_t);

VectorBounds ReadBounds(ByteReader& reader) {
    VectorBounds bounds;
    for (float* side : {&bounds.left, &bounds.right, &bounds.top, &bounds.bottom})
        *side = static_cast<float>(reader.ReadInt32()) * VECTOR_UNIT;
    return bounds;
}

// Three rows of three, of which the last is always the same.
VectorMatrix ReadMatrix(ByteReader& reader) {
    VectorMatrix matrix;
    for (float& number : matrix)
        number = reader.ReadFloat();
    reader.Skip(3 * WORD);
    return matrix;
}

// --- shapes ------------------------------------------------------------------------------------------------

VectorFill ReadFill(ByteReader& reader, int32_t version, const std::vector<VectorItem>& itemsBefore) {
    VectorFill fill;
    const int32_t kind = reader.ReadInt32();
    if (kind == FILL_SOLID) {
        fill.colour = reader.ReadUInt32();
    } else if (kind == FILL_GRADIENT) {
        fill.radial = reader.ReadInt32() == 1;
        if (version >= VECTOR_PAGES) fill.pageEntry = reader.ReadInt32();
        fill.matrix = ReadMatrix(reader);
        fill.stops.resize(reader.ReadCount(2 * WORD));
        for (GradientStop& stop : fill.stops) {
            stop.ratio = reader.ReadInt32();
            stop.colour = reader.ReadUInt32();
        }
        if (fill.pageEntry < 0) fill.ramp = Gradient_MakeRamp(fill.stops, fill.radial);
    } else if (kind == FILL_BITMAP) {
        fill.fillWord = reader.ReadInt32();
        fill.bitmapId = reader.ReadInt32();
        fill.matrix = ReadMatrix(reader);
        auto bitmap = std::ranges::find(itemsBefore, fill.bitmapId, &VectorItem::id);
        if (bitmap != itemsBefore.end()) fill.bitmapItem = static_cast<int32_t>(bitmap - itemsBefore.begin());
    } else {
        return fill;
    }
    fill.kind = static_cast<VectorFillKind>(kind);
    return fill;
}

// Element counts come first, all of them, and the elements follow in the same order.
template<class Element> void ReserveElements(ByteReader& reader, std::vector<Element>& elements) {
    constexpr size_t WORDS = std::is_same_v<Element, VectorTriangle> ? 3 : 2;
    elements.resize(reader.ReadCount(WORDS * WORD));
}

void ReadElements(ByteReader& reader, std::vector<VectorPoint>& points) {
    for (VectorPoint& point : points) {
        point.x = reader.ReadFloat();
        point.y = reader.ReadFloat();
    }
}

template<size_t Size>
void ReadElements(ByteReader& reader, std::vector<std::array<uint16_t, Size>>& elements) {
    for (auto& element : elements)
        for (uint16_t& index : element)
            index = static_cast<uint16_t>(reader.ReadUInt32());
}

// Whoever draws a mesh can follow its indices without another look.
void CheckMesh(const ByteReader& reader, const VectorMesh& mesh) {
    const auto check = [&](const auto& elements, size_t end) {
        for (const auto& element : elements)
            for (uint16_t index : element)
                if (index >= end) reader.Fail("a vector shape uses a point that it does not have");
    };
    check(mesh.triangles, mesh.points.size());
    check(mesh.fringeEdges, std::min(mesh.points.size(), mesh.fringeOffsets.size()));
}

VectorSubshape ReadSubshape(ByteReader& reader, int32_t version) {
    VectorSubshape shape;
    shape.word = reader.ReadInt32();
    shape.fill = reader.ReadInt32();
    shape.line = reader.ReadInt32();

    const auto forEachArray = [&](auto visit) {
        visit(reader, shape.area.points);
        visit(reader, shape.indexPairs);
        visit(reader, shape.area.triangles);
        visit(reader, shape.outline.points);
        visit(reader, shape.outline.triangles);
        if (version >= VECTOR_AREA_FRINGES) {
            visit(reader, shape.area.fringeEdges);
            visit(reader, shape.area.fringeOffsets);
        }
        if (version >= VECTOR_LINE_FRINGES) {
            visit(reader, shape.outline.fringeEdges);
            visit(reader, shape.outline.fringeOffsets);
        }
    };
    forEachArray([](ByteReader& from, auto& elements) { ReserveElements(from, elements); });
    forEachArray([](ByteReader& from, auto& elements) { ReadElements(from, elements); });
    CheckMesh(reader, shape.area);
    CheckMesh(reader, shape.outline);
    return shape;
}

VectorStyleGroup ReadStyleGroup(ByteReader& reader, int32_t version,
                                const std::vector<VectorItem>& itemsBefore) {
    constexpr size_t SMALLEST_SUBSHAPE = 8 * WORD;
    VectorStyleGroup group;
    const int32_t fills = reader.ReadCount(WORD);
    group.lineColours.resize(reader.ReadCount(WORD));
    const int32_t subshapes = reader.ReadCount(SMALLEST_SUBSHAPE);
    for (int32_t i = 0; i < fills; ++i)
        group.fills.push_back(ReadFill(reader, version, itemsBefore));
    for (uint32_t& colour : group.lineColours)
        colour = reader.ReadUInt32();
    for (int32_t i = 0; i < subshapes; ++i)
        group.subshapes.push_back(ReadSubshape(reader, version));
    return group;
}

void ReadShape(VectorItem& item, ByteReader& reader, int32_t version,
               const std::vector<VectorItem>& itemsBefore) {
    constexpr size_t SMALLEST_GROUP = 3 * WORD;
    for (int32_t& word : item.boundWords)
        word = reader.ReadInt32();
    const int32_t groups = reader.ReadCount(SMALLEST_GROUP);
    for (int32_t i = 0; i < groups; ++i)
        item.groups.push_back(ReadStyleGroup(reader, version, itemsBefore));
}

void ReadBitmap(VectorItem& item, ByteReader& reader, const VectorData& data) {
    item.bitmapKind = reader.ReadInt32();
    item.width = reader.ReadInt32();
    item.height = reader.ReadInt32();
    if (data.version >= VECTOR_PAGES)
        item.pageEntry = reader.ReadInt32();
    else
        VectorBitmap_Read(item, reader, data.jpegTables);
}

void ReadItems(ByteReader& reader, VectorData& data) {
    std::vector<VectorItem>& items = data.picture.items;
    for (int32_t left = reader.ReadCount(2 * WORD); left > 0; --left) {
        VectorItem item;
        const int32_t kind = reader.ReadInt32();
        item.id = reader.ReadInt32();
        if (kind == VECTOR_SHAPE) ReadShape(item, reader, data.version, items);
        if (kind == VECTOR_BITMAP) ReadBitmap(item, reader, data);
        if (kind == VECTOR_SHAPE || kind == VECTOR_BITMAP) item.kind = static_cast<VectorItemKind>(kind);
        items.push_back(std::move(item));
    }
}

// --- the timeline and the masks ----------------------------------------------------------------------------

PlacedObject ReadPlacedObject(ByteReader& reader) {
    PlacedObject object;
    for (int32_t* word : {&object.character, &object.item, &object.depth, &object.clipDepth})
        *word = reader.ReadInt32();
    for (int32_t& term : object.colourMultiply)
        term = reader.ReadInt32();
    for (int32_t& term : object.colourAdd)
        term = reader.ReadInt32();
    object.bounds = ReadBounds(reader);
    object.matrix = ReadMatrix(reader);
    return object;
}

void ReadFrame(VectorFrame& frame, ByteReader& reader) {
    constexpr size_t PLACED_OBJECT = 25 * WORD;
    const int32_t objects = reader.ReadCount(PLACED_OBJECT);
    frame.bounds = ReadBounds(reader);
    for (int32_t i = 0; i < objects; ++i)
        frame.objects.push_back(ReadPlacedObject(reader));
}

// Runs of pixels: the top bit of a byte says solid or empty, the others how many more than one.
void ReadMask(ByteReader& reader, uint8_t* pixels, size_t size) {
    const uint32_t length = reader.ReadUInt32();
    const uint8_t* runs = reader.ReadBytes(length);
    SkipPadding(reader, length);
    for (uint32_t i = 0; i < length && size > 0; ++i) {
        const size_t run = std::min<size_t>((runs[i] & 0x7F) + 1, size);
        std::fill_n(pixels, run, runs[i] >> 7);
        pixels += run;
        size -= run;
    }
}

void ReadTimelineAndMasks(ByteReader& reader, VectorData& data) {
    constexpr size_t SMALLEST_FRAME = 5 * WORD;
    constexpr size_t LONGEST_RUN = 128;
    VectorTimeline& timeline = data.picture.timeline;
    SpriteMasks& masks = data.masks;
    timeline.word = reader.ReadInt32();
    timeline.frames.resize(reader.ReadCount(SMALLEST_FRAME));
    timeline.bounds = ReadBounds(reader);
    masks.count = reader.ReadCount(WORD);
    masks.width = reader.ReadInt32();
    masks.height = reader.ReadInt32();
    for (VectorFrame& frame : timeline.frames)
        ReadFrame(frame, reader);

    if (masks.count == 0) return;
    if (masks.width <= 0 || masks.height <= 0 ||
        masks.Size() > reader.Remaining() / static_cast<size_t>(masks.count) * LONGEST_RUN)
        reader.Fail("masks cannot have such a size");
    masks.pixels.resize(masks.Size() * static_cast<size_t>(masks.count));
    for (int32_t mask = 0; mask < masks.count; ++mask)
        ReadMask(reader, masks.Get(mask), masks.Size());
}

} // namespace

void SkipPadding(ByteReader& reader, size_t length) { reader.Skip((WORD - length % WORD) % WORD); }

VectorData VectorData_Read(ByteReader reader) {
    constexpr uint32_t SAYS_VERSION = 0x80000000;
    VectorData data;
    uint32_t tablesLength = reader.ReadUInt32();
    if (tablesLength & SAYS_VERSION) {
        tablesLength &= ~SAYS_VERSION;
        data.version = reader.ReadInt32();
    }
    data.jpegTables = {reader.ReadBytes(tablesLength), tablesLength};
    SkipPadding(reader, tablesLength);
    ReadItems(reader, data);
    ReadTimelineAndMasks(reader, data);
    return data;
}

// --- the sprite --------------------------------------------------------------------------------------------

void CSprite::LoadVector(ByteReader data, int32_t newXOrigin, int32_t newYOrigin, bool fromDataFile) {
    VectorData read = VectorData_Read(data);
    const VectorBounds& bounds = read.picture.timeline.bounds;
    const bool hasMasks = read.masks.count > 0;
    width = hasMasks ? read.masks.width : Real_ToInt32(bounds.right);
    height = hasMasks ? read.masks.height : Real_ToInt32(bounds.bottom);
    if (!fromDataFile) {
        precise = hasMasks;
        preload = true;
        bboxMode = BBOX_AUTOMATIC;
    }
    if (precise && hasMasks) masks = std::move(read.masks);

    type = SPRITE_VECTOR;
    transparent = true;
    frameCount = static_cast<int32_t>(read.picture.timeline.frames.size());
    vector = std::make_unique<VectorPicture>(std::move(read.picture));
    if (precise || !fromDataFile) {
        FitBoxToShapes();
        xOrigin = newXOrigin;
        yOrigin = newYOrigin;
    }

    const VectorBounds& seen = vector->timeline.bounds; // a box may be smaller, and its edges belong to it
    float farthest = 0;
    for (float x : {std::min(bbox.left, seen.left), std::max(bbox.right + 1, seen.right)})
        for (float y : {std::min(bbox.top, seen.top), std::max(bbox.bottom + 1, seen.bottom)})
            farthest = std::max(farthest, std::hypot(x - float(xOrigin), y - float(yOrigin)));
    cullRadius = Real_ToInt32(farthest);
}
