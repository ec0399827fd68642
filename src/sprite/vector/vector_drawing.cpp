// Draws vector sprites: the shapes' triangles are transformed here and handed to the batcher. Masks count in
// the stencil buffer, and are drawn a second time to take back what they added.
#include <algorithm>
#include <cmath>
#include <optional>

#include "core/consoles.h"
#include "core/start_value.h"
#include "graphics/colours.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/textures/textures.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"
#include "sprite/sprites.h"
#include "sprite/vector/vector_sprites.h"

VectorAntialiasing VectorEdges;
const StartValue EdgesAtStart(VectorEdges);

namespace {

// --- transformations ---------------------------------------------------------------------------------------

VectorPoint Apply(const VectorMatrix& matrix, VectorPoint point) {
    return {matrix[0] * point.x + matrix[1] * point.y + matrix[2],
            matrix[3] * point.x + matrix[4] * point.y + matrix[5]};
}

VectorMatrix Then(const VectorMatrix& first, const VectorMatrix& second) {
    const VectorPoint shift = Apply(second, {first[2], first[5]});
    return {
        second[0] * first[0] + second[1] * first[3], second[0] * first[1] + second[1] * first[4], shift.x,
        second[3] * first[0] + second[4] * first[3], second[3] * first[1] + second[4] * first[4], shift.y};
}

constexpr VectorMatrix ScaleAndMove(float xScale, float yScale, float x, float y) {
    return {xScale, 0, x, 0, yScale, y};
}

// In units of the shape, so that the soft edge takes the same part of a screen pixel at any size.
float FringeWidth(const VectorMatrix& toRoom) {
    const Matrix& toScreen = GR_GetMatrix(MATRIX_WORLD_VIEW_PROJECTION);
    const auto project = [&](VectorPoint point) {
        const VectorPoint at = Apply(toRoom, point);
        const auto column = [&](size_t i) {
            return double(at.x) * toScreen[i] + double(at.y) * toScreen[4 + i] +
                   double(GR_Depth) * toScreen[8 + i] + toScreen[12 + i];
        };
        return std::pair(column(0) / column(3) * CurrentViewport.width,
                         column(1) / column(3) * CurrentViewport.height);
    };
    const auto origin = project({0, 0});
    const auto distance = [&](VectorPoint point) {
        const auto [x, y] = project(point);
        return std::hypot(x - origin.first, y - origin.second);
    };
    const double pixels = std::max(distance({1, 0}), distance({0, 1})) / 2;
    return pixels > 0 ? float(VectorEdges.level / pixels) : VectorEdges.level;
}

// --- colours -----------------------------------------------------------------------------------------------

constexpr uint32_t WITHOUT_ALPHA = 0xFFFFFF;

uint32_t Tint(uint32_t colour, uint32_t tint) {
    uint32_t tinted = 0;
    for (int shift = 0; shift < 32; shift += 8)
        tinted |= (colour >> shift & 255) * (tint >> shift & 255) >> 8 << shift;
    return tinted;
}

uint32_t Transform(uint32_t colour, const PlacedObject& object) {
    constexpr int SHIFT_OF_TERM[] = {16, 8, 0, 24};
    uint32_t changed = 0;
    for (size_t term = 0; term < 4; ++term) {
        const int64_t channel = colour >> SHIFT_OF_TERM[term] & 255;
        const int64_t value = (channel * object.colourMultiply[term] >> 8) + object.colourAdd[term];
        changed |= uint32_t(std::clamp<int64_t>(value, 0, 255)) << SHIFT_OF_TERM[term];
    }
    return changed;
}

// --- meshes ------------------------------------------------------------------------------------------------

constexpr size_t MOST_POINTS = 65536; // that indices can name
std::array<VectorPoint, MOST_POINTS> PlacedPoints, PlacedFringe;

struct Paint {
    uint32_t colour = 0;
    TextureD3D* texture = nullptr;
    VectorMatrix toTexture{}; // from units of the shape
};

// What holds for all the shapes of a placed object.
struct Placement {
    const PlacedObject& object;
    VectorMatrix toRoom;
    std::optional<float> fringeWidth; // none without soft edges
    uint32_t tint;
    Paint plain; // how a single colour is drawn, but for the colour
};

template<class Vertex> class MeshWriter {
  public:
    MeshWriter(const VectorMesh& mesh, const Placement& placement, const Paint& paint)
        : mesh(mesh), placement(placement), paint(paint) {}

    void Draw() const {
        for (size_t i = 0; i < std::min(mesh.points.size(), MOST_POINTS); ++i)
            PlacedPoints[i] = Apply(placement.toRoom, mesh.points[i]);
        if (placement.fringeWidth) DrawFringe();
        Write(mesh.triangles, 3, [this](Vertex* out, const VectorTriangle& triangle) {
            for (uint16_t point : triangle)
                *out++ = Inner(point);
        });
    }

  private:
    void DrawFringe() const {
        for (size_t i = 0; i < std::min({mesh.points.size(), mesh.fringeOffsets.size(), MOST_POINTS}); ++i)
            PlacedFringe[i] = Apply(placement.toRoom, FringePoint(i));
        Write(mesh.fringeEdges, 6, [this](Vertex* out, const VectorEdge& edge) {
            out[0] = Inner(edge[0]);
            out[1] = out[4] = Inner(edge[1]);
            out[2] = out[3] = Outer(edge[0]);
            out[5] = Outer(edge[1]);
        });
    }

    template<class Element, class WriteOne>
    void Write(const std::vector<Element>& elements, size_t corners, WriteOne writeOne) const {
        const size_t most = VertexBuilder_GetMaxVerts() / corners;
        for (size_t first = 0; first < elements.size(); first += most) {
            const size_t count = std::min(most, elements.size() - first);
            auto* out = static_cast<Vertex*>(
                VertexBuilder_Alloc(TRIANGLE_LIST, paint.texture, sizeof(Vertex), int(count * corners)));
            for (size_t i = 0; i < count; ++i)
                writeOne(out + i * corners, elements[first + i]);
        }
    }

    VectorPoint FringePoint(size_t i) const {
        return {mesh.points[i].x + mesh.fringeOffsets[i].x * *placement.fringeWidth,
                mesh.points[i].y + mesh.fringeOffsets[i].y * *placement.fringeWidth};
    }
    Vertex Inner(size_t i) const { return Make(PlacedPoints[i], mesh.points[i], paint.colour); }
    Vertex Outer(size_t i) const {
        return Make(PlacedFringe[i], FringePoint(i), paint.colour & WITHOUT_ALPHA);
    }
    Vertex Make(VectorPoint placed, VectorPoint inShape, uint32_t colour) const {
        if constexpr (std::is_same_v<Vertex, ColourVertex>) {
            return {placed.x, placed.y, GR_Depth, colour};
        } else {
            const VectorPoint inTexture = Apply(paint.toTexture, inShape);
            return {inTexture.x, inTexture.y, colour, placed.x, placed.y, GR_Depth};
        }
    }

    const VectorMesh& mesh;
    const Placement& placement;
    const Paint& paint;
};

void DrawMesh(const VectorMesh& mesh, const Placement& placement, const Paint& paint) {
    if (paint.texture)
        MeshWriter<TexturedVertex>(mesh, placement, paint).Draw();
    else
        MeshWriter<ColourVertex>(mesh, placement, paint).Draw();
}

void DrawPlain(const VectorMesh& mesh, const Placement& placement, uint32_t colour) {
    Paint paint = placement.plain;
    paint.colour = Transform(Tint(colour, placement.tint), placement.object);
    DrawMesh(mesh, placement, paint);
}

// --- fills -------------------------------------------------------------------------------------------------

template<class Element> const Element* ElementAt(const std::vector<Element>& elements, int32_t index) {
    return index >= 0 && size_t(index) < elements.size() ? &elements[size_t(index)] : nullptr;
}

struct PagePicture {
    const TPageEntry* entry = nullptr;
    const TextureEntry* page = nullptr; // null when it cannot be drawn
};

PagePicture FindOnPage(const CSprite& sprite, int32_t number) {
    const TPageEntry* const* entry = ElementAt(sprite.frameEntries, number);
    if (!entry || !*entry) return {};
    return {*entry, GR_Texture_GetEntry((*entry)->texture)};
}

// These two answer nothing when the picture's page is lost, and a paint without a texture when there is no
// picture at all.
std::optional<Paint> GradientPaint(const CSprite& sprite, const VectorFill& fill) {
    constexpr float GRADIENT_SQUARE = 32768;
    const VectorMatrix toRamp =
        Then(fill.matrix, ScaleAndMove(1 / GRADIENT_SQUARE, 1 / GRADIENT_SQUARE, 0.5f, 0.5f));
    if (fill.pageEntry < 0) return Paint{0, GR_Texture_GetTexture(fill.ramp.Id()), toRamp};
    const auto [entry, page] = FindOnPage(sprite, fill.pageEntry);
    if (!page) return {};
    return Paint{0, page->texture,
                 Then(toRamp, ScaleAndMove(float(entry->sourceWidth - 1) * page->texelWidth,
                                           float(entry->sourceHeight - 1) * page->texelHeight,
                                           entry->x * page->texelWidth, entry->y * page->texelHeight))};
}

std::optional<Paint> BitmapPaint(const CSprite& sprite, const VectorFill& fill) {
    const VectorItem* item = ElementAt(sprite.vector->items, fill.bitmapItem);
    if (!item) return Paint{};
    if (item->pageEntry < 0) {
        const TextureEntry* own = GR_Texture_GetEntry(item->texture.Id());
        if (!own) return Paint{};
        return Paint{0, own->texture,
                     Then(fill.matrix, ScaleAndMove(own->texelWidth, own->texelHeight, 0, 0))};
    }
    const auto [entry, page] = FindOnPage(sprite, item->pageEntry);
    if (!page) return {};
    const float keptX = float(entry->sourceWidth) / entry->fullWidth;
    const float keptY = float(entry->sourceHeight) / entry->fullHeight;
    return Paint{0, page->texture,
                 Then(fill.matrix, ScaleAndMove(keptX * page->texelWidth, keptY * page->texelHeight,
                                                entry->x * page->texelWidth, entry->y * page->texelHeight))};
}

// False when the rest of its group cannot be drawn either.
bool DrawFill(const CSprite& sprite, const VectorMesh& area, const VectorFill& fill,
              const Placement& placement) {
    if (fill.kind == FILL_SOLID) DrawPlain(area, placement, fill.colour);
    if (fill.kind != FILL_GRADIENT && fill.kind != FILL_BITMAP) return true;
    std::optional<Paint> paint =
        fill.kind == FILL_GRADIENT ? GradientPaint(sprite, fill) : BitmapPaint(sprite, fill);
    if (!paint || !paint->texture) return paint.has_value();
    const bool clamps = fill.kind == FILL_GRADIENT || (fill.fillWord & ~2) != 0;
    RenderStates.SetSamplerState(0, SS_ADDRESS_U, clamps);
    RenderStates.SetSamplerState(0, SS_ADDRESS_V, clamps);
    paint->colour = Transform(placement.tint, placement.object);
    DrawMesh(area, placement, *paint);
    return true;
}

bool IsTooLarge(const VectorMesh& area, const Placement& placement) {
    if (area.points.size() > MOST_POINTS)
        OutputConsole.Output("SWF subshape has too many verts!!\n");
    else if (placement.fringeWidth && area.fringeOffsets.size() > MOST_POINTS)
        OutputConsole.Output("SWF subshape has too many aa verts!!\n");
    else
        return false;
    return true;
}

// --- shapes ------------------------------------------------------------------------------------------------

void DrawVectorShape(const CSprite& sprite, const VectorItem& shape, const Placement& placement) {
    for (const VectorStyleGroup& group : shape.groups)
        for (const VectorSubshape& part : group.subshapes) {
            if (part.fill >= 0 && !part.area.triangles.empty()) {
                if (IsTooLarge(part.area, placement)) continue;
                const VectorFill* fill = ElementAt(group.fills, part.fill);
                if (fill && !DrawFill(sprite, part.area, *fill, placement)) break;
            }
            const uint32_t* colour = ElementAt(group.lineColours, part.line);
            if (colour && !part.outline.triangles.empty()) DrawPlain(part.outline, placement, *colour);
        }
}

// The shaders of a game expect a texture, so the first entry on the sprite's page is a white spot.
Paint PlainPaint(const CSprite& sprite) {
    const auto [entry, page] = Shader_IsBound() ? FindOnPage(sprite, 0) : PagePicture{};
    if (!page) return {};
    return {0, page->texture, ScaleAndMove(0, 0, entry->x * page->texelWidth, entry->y * page->texelHeight)};
}

// --- frames ------------------------------------------------------------------------------------------------

struct MaskStates {
    int stencilTest, compare, reference, action, readMask, writeMask, colours, depth;

    static MaskStates Current() {
        const auto get = [](RenderState state) { return RenderStates.GetRenderState(state); };
        return {get(RS_STENCIL_TEST), get(RS_STENCIL_COMPARE),   get(RS_STENCIL_REFERENCE),
                get(RS_STENCIL_PASS), get(RS_STENCIL_READ_MASK), get(RS_STENCIL_WRITE_MASK),
                get(RS_COLOUR_MASK),  get(RS_DEPTH_WRITE)};
    }
    void Set() const {
        RenderStates.SetRenderState(RS_STENCIL_TEST, stencilTest);
        RenderStates.SetRenderState(RS_STENCIL_COMPARE, compare);
        RenderStates.SetRenderState(RS_STENCIL_REFERENCE, reference);
        RenderStates.SetRenderState(RS_STENCIL_PASS, action);
        RenderStates.SetRenderState(RS_STENCIL_READ_MASK, readMask);
        RenderStates.SetRenderState(RS_STENCIL_WRITE_MASK, writeMask);
        RenderStates.SetRenderState(RS_COLOUR_MASK, colours);
        RenderStates.SetRenderState(RS_DEPTH_WRITE, depth);
    }
};

// Clip masks in which the sprite lies have taken bits of the stencil, from the highest down, and all of them
// are in the reference.
int FreeStencilBits(const MaskStates& around) {
    constexpr int ALL = 0xFF;
    if (!around.stencilTest) return ALL;
    const int lowestTaken = around.reference & -around.reference;
    return (lowestTaken - 1) & ALL;
}

// Draws the objects of a frame in their order, and leaves the device's state and the stencil buffer as they
// were.
class FrameDrawer {
  public:
    FrameDrawer(const CSprite& sprite, const VectorMatrix& toRoom, uint32_t tint)
        : sprite(sprite), toRoom(toRoom), tint(tint), plain(PlainPaint(sprite)) {}
    ~FrameDrawer() {
        RenderStates.SetSamplerState(0, SS_ADDRESS_U, addressU);
        RenderStates.SetSamplerState(0, SS_ADDRESS_V, addressV);
    }

    void Draw(const VectorFrame& frame) {
        for (const PlacedObject& object : frame.objects) {
            EndMasksBelow(object.depth);
            if (object.clipDepth > 0) {
                masks.push_back(&object);
                DrawMask(object, INCREMENT);
            } else {
                DrawVectorObject(object, VectorEdges.on);
            }
        }
        EndMasksBelow(INT64_MAX);
    }

  private:
    enum StencilComparison { EQUAL = 3, ALWAYS = 8 };
    enum StencilAction { KEEP = 1, INCREMENT = 7, DECREMENT = 8 };

    void EndMasksBelow(int64_t depth) {
        for (auto mask = masks.begin(); mask != masks.end();) {
            const PlacedObject& object = **mask;
            if (object.clipDepth >= depth) {
                ++mask;
                continue;
            }
            mask = masks.erase(mask);
            DrawMask(object, DECREMENT);
        }
    }

    // Afterwards pixels are drawn where all the masks that are in force lie, and clip masks around them.
    void DrawMask(const PlacedObject& mask, StencilAction action) const {
        MaskStates{true, ALWAYS, 0, action, 0, counter, 0, 0}.Set();
        DrawVectorObject(mask, false);
        MaskStates inside = around;
        if (!masks.empty()) {
            inside.stencilTest = true;
            inside.compare = EQUAL;
            inside.reference = (around.reference & ~counter) | (int(masks.size()) & counter);
            inside.readMask |= counter;
        }
        inside.Set();
    }

    void DrawVectorObject(const PlacedObject& object, bool softEdges) const {
        const VectorItem* item = ElementAt(sprite.vector->items, object.item);
        if (object.character == 0 || !item) return;
        Placement placement{object, Then(object.matrix, toRoom), {}, tint, plain};
        if (softEdges) placement.fringeWidth = FringeWidth(placement.toRoom);
        DrawVectorShape(sprite, *item, placement);
    }

    const CSprite& sprite;
    const VectorMatrix toRoom;
    const uint32_t tint;
    const Paint plain;
    std::vector<const PlacedObject*> masks;
    const MaskStates around = MaskStates::Current();
    const int counter = FreeStencilBits(around);
    const int addressU = RenderStates.GetSamplerState(0, SS_ADDRESS_U);
    const int addressV = RenderStates.GetSamplerState(0, SS_ADDRESS_V);
};

struct TileRow {
    float first, step, count;
};

TileRow CoverWithTiles(bool tiled, float position, float scale, int32_t size, int32_t origin, float start,
                       float length) {
    const float step = std::abs(scale) * float(size);
    if (!tiled) return {position, step, 1};
    float offset = float(origin) * scale;
    if (offset < 0) offset += step;
    float shift = Sprite_WrapFrame(position - start - offset, step);
    if (shift > 0) shift -= step;
    return {offset + start + shift, step, std::ceil(length / step) + 1};
}

} // namespace

void CSprite::DrawVector(int32_t frame, float originX, float originY, float x, float y, float xScale,
                         float yScale, float angle, uint32_t colour, float alpha) const {
    if (!vector || vector->items.empty() || vector->timeline.frames.empty()) return;
    const float sine = std::sin(angle * DEGREES_TO_RADIANS), cosine = std::cos(angle * DEGREES_TO_RADIANS);
    const VectorMatrix toRoom =
        Then(ScaleAndMove(xScale * VECTOR_UNIT, yScale * VECTOR_UNIT, -originX * xScale, -originY * yScale),
             {cosine, sine, x, -sine, cosine, y});
    FrameDrawer(*this, toRoom, Colour_PackAlpha(colour, Colour_AlphaToByte(alpha)))
        .Draw(vector->timeline.frames[size_t(WrapFrame(frame))]);
}

void CSprite::DrawVectorTiled(int32_t frame, float x, float y, float xScale, float yScale, bool across,
                              bool down, float areaLeft, float areaTop, float areaWidth, float areaHeight,
                              uint32_t colour, float alpha) const {
    constexpr float MOST_TILES = 1 << 18; // more would stop the game, and be too small to be seen
    if (xScale == 0 || yScale == 0) return;
    const TileRow columns = CoverWithTiles(across, x, xScale, width, xOrigin, areaLeft, areaWidth);
    const TileRow rows = CoverWithTiles(down, y, yScale, height, yOrigin, areaTop, areaHeight);
    if (!(columns.count >= 1 && rows.count >= 1 && columns.count * rows.count <= MOST_TILES)) return;
    for (float row = 0; row < rows.count; ++row)
        for (float column = 0; column < columns.count; ++column)
            DrawVector(frame, float(xOrigin), float(yOrigin), columns.first + column * columns.step,
                       rows.first + row * rows.step, xScale, yScale, 0, colour, alpha);
}
