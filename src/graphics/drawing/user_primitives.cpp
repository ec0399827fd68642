// Shapes that game code builds vertex by vertex.
#include <algorithm>
#include <array>
#include <optional>

#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "graphics/view/view.h"
#include "script/errors.h"

namespace {

struct UserPrimitive {
    int kind = 0;
    int texture = -1;
    // Texture coordinates count within it. A copy, for its sprite may be deleted before the shape ends.
    std::optional<TPageEntry> page;
    float textureWidth = 1, textureHeight = 1;
    size_t count = 0;
    std::array<TexturedVertex, 1001> vertices; // later ones are dropped
};
UserPrimitive primitive;

void Add(float x, float y, float u, float v, uint32_t word) {
    if (primitive.count < primitive.vertices.size())
        primitive.vertices[primitive.count++] = {u, v, word, x, y, GR_Depth};
}

void AddTextured(float x, float y, float u, float v, uint32_t word) {
    if (const std::optional<TPageEntry>& page = primitive.page) {
        u = (float(page->sourceWidth) * u + float(page->x)) / primitive.textureWidth;
        v = (float(page->sourceHeight) * v + float(page->y)) / primitive.textureHeight;
    }
    Add(x, y, u, v, word);
}

size_t FewestVertices(int kind) {
    return kind == POINT_LIST ? 1 : kind == LINE_LIST || kind == LINE_STRIP ? 2 : 3;
}

} // namespace

void GR_Draw_PrimitiveBegin(int kind, int64_t texture) {
    primitive.kind = kind;
    primitive.count = 0;
    primitive.page.reset();
    primitive.texture = -1;
    if (texture == -1) return;
    if (texture == int32_t(texture) && GR_Texture_Exists(int32_t(texture))) {
        primitive.texture = int32_t(texture);
        return;
    }
    const TPageEntry* page = TexturePage_FindEntry(texture);
    if (!page) {
        Error_Raise("Illegal texture supplied.");
        return;
    }
    primitive.texture = page->texture;
    if (TextureD3D* record = GR_Texture_GetTexture(page->texture)) {
        primitive.page = *page;
        primitive.textureWidth = float(record->width);
        primitive.textureHeight = float(record->height);
    }
}

void GR_Draw_Vertex(float x, float y) { Add(x, y, 0, 0, GR_Draw_GetColour()); }
void GR_Draw_VertexColour(float x, float y, uint32_t colour, float alpha) {
    Add(x, y, 0, 0, Colour_PackAlpha(colour, Colour_AlphaToByte(alpha)));
}
void GR_Draw_VertexTexture(float x, float y, float u, float v) {
    AddTextured(x, y, u, v, GR_Draw_GetColour());
}
void GR_Draw_VertexTextureColour(float x, float y, float u, float v, uint32_t colour, float alpha) {
    AddTextured(x, y, u, v, Colour_PackAlpha(colour, Colour_AlphaToByte(alpha)));
}

void GR_Draw_PrimitiveEnd() {
    int kind = primitive.kind;
    if (kind < POINT_LIST || kind > TRIANGLE_FAN || primitive.count < FewestVertices(kind)) return;
    void* room = VertexBuilder_Alloc(kind, GR_Texture_GetTexture(primitive.texture), FORMAT_TEXTURED,
                                     int(primitive.count));
    std::copy_n(primitive.vertices.begin(), primitive.count, static_cast<TexturedVertex*>(room));
    // Vertices that a list has left over would join those of the next draw in the batch.
    const bool isList = kind == LINE_LIST || kind == TRIANGLE_LIST;
    if (isList && primitive.count % FewestVertices(kind) != 0) VertexBuilder_Flush();
}
