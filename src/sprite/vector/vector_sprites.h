// What a vector sprite holds: shapes that are already cut into triangles, the pictures and gradients that
// fill them, and a timeline that places them in each frame. Shapes are measured in twentieths of a pixel.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "core/byte_reader.h"

constexpr float VECTOR_UNIT = 0.05f; // of a pixel

struct VectorPoint {
    float x = 0, y = 0;
};

// x' = m[0] x + m[1] y + m[2], y' = m[3] x + m[4] y + m[5]
using VectorMatrix = std::array<float, 6>;

struct VectorBounds {
    float left = 0, right = 0, top = 0, bottom = 0;
};

// A texture that the loader made. Belongs to one item, and goes with it.
class VectorTexture {
  public:
    VectorTexture() = default;
    explicit VectorTexture(int id) : id(id) {}
    ~VectorTexture();
    VectorTexture(VectorTexture&& other) noexcept : id(other.id) { other.id = -1; }
    VectorTexture& operator=(VectorTexture&& other) noexcept {
        std::swap(id, other.id);
        return *this;
    }

    int Id() const { return id; } // -1 for none

  private:
    int id = -1;
};

struct GradientStop {
    int32_t ratio = 0; // 0 to 255
    uint32_t colour = 0;
};

enum VectorFillKind : int32_t { FILL_NONE = 0, FILL_SOLID = 1, FILL_GRADIENT = 2, FILL_BITMAP = 3 };

struct VectorFill {
    VectorFillKind kind = FILL_NONE;
    uint32_t colour = 0; // solid

    VectorMatrix matrix{}; // gradient and bitmap

    bool radial = false;    // gradient: else linear
    int32_t pageEntry = -1; // gradient: in the sprite's frame entries, -1 when `ramp` holds it
    std::vector<GradientStop> stops;
    VectorTexture ramp;

    int32_t fillWord = 0; // bitmap: 0 and 2 repeat it
    int32_t bitmapId = 0;
    int32_t bitmapItem = -1; // in the sprite's items, -1 for none
};

using VectorEdge = std::array<uint16_t, 2>;
using VectorTriangle = std::array<uint16_t, 3>;

// The points of an outline, the triangles between them, and the fringe that smooths the edge. Every index
// names a point that exists.
struct VectorMesh {
    std::vector<VectorPoint> points;
    std::vector<VectorTriangle> triangles;
    std::vector<VectorEdge> fringeEdges;
    std::vector<VectorPoint> fringeOffsets; // for the points, from the first on
};

struct VectorSubshape {
    int32_t word = 0;  // meaning unknown, kept
    int32_t fill = -1; // in its group, -1 for none
    int32_t line = -1;
    VectorMesh area, outline;
    std::vector<VectorEdge> indexPairs; // nothing draws them
};

struct VectorStyleGroup {
    std::vector<VectorFill> fills;
    std::vector<uint32_t> lineColours;
    std::vector<VectorSubshape> subshapes;
};

enum VectorItemKind : int32_t { VECTOR_EMPTY = 0, VECTOR_SHAPE = 1, VECTOR_BITMAP = 2 };

struct VectorItem {
    VectorItemKind kind = VECTOR_EMPTY;
    int32_t id = 0;

    std::array<int32_t, 4> boundWords{}; // shape: as stored
    std::vector<VectorStyleGroup> groups;

    int32_t bitmapKind = 0; // bitmap
    int32_t pageEntry = -1; // in the sprite's frame entries, -1 when `texture` holds it
    int32_t width = 0, height = 0;
    VectorTexture texture;
};

struct PlacedObject {
    int32_t character = 0; // 0 draws nothing
    int32_t item = 0;      // may name none
    int32_t depth = 0;
    int32_t clipDepth = 0; // above 0: masks the objects up to that depth
    std::array<int32_t, 4> colourMultiply{};
    std::array<int32_t, 4> colourAdd{};
    VectorBounds bounds; // pixels
    VectorMatrix matrix{};
};

struct VectorFrame {
    VectorBounds bounds; // pixels
    std::vector<PlacedObject> objects;
};

struct VectorTimeline {
    int32_t word = 0;    // meaning unknown, kept
    VectorBounds bounds; // pixels
    std::vector<VectorFrame> frames;
};

struct VectorPicture {
    std::vector<VectorItem> items;
    VectorTimeline timeline;
};

// --- antialiasing of vector sprites, as game code sets it ---
struct VectorAntialiasing {
    bool on = false;
    float level = 1; // how much of a screen pixel the soft edge takes, 0 to 1
};
extern VectorAntialiasing VectorEdges;
