#include "packer/vector_data.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>

#include "packer/data_writer.h"

namespace packer {

namespace {

constexpr float UNITS = 20; // in a pixel
using Point = std::complex<float>;

std::vector<Point> CornersOf(const VectorShape& shape) {
    std::vector<Point> corners;
    for (const auto& [x, y] : shape.corners)
        corners.emplace_back(x * UNITS, y * UNITS);
    return corners;
}

// For each corner the way out that moves both of its edges by one unit.
std::vector<Point> Outwards(const std::vector<Point>& corners) {
    const size_t count = corners.size();
    const auto normal = [&](size_t edge) {
        return std::polar(1.0f, std::arg(corners[(edge + 1) % count] - corners[edge])) * Point(0, -1);
    };
    std::vector<Point> ways;
    for (size_t i = 0; i < count; ++i) {
        const Point sum = normal((i + count - 1) % count) + normal(i);
        ways.push_back(sum * 2.0f / std::max(std::norm(sum), 0.1f));
    }
    return ways;
}

PictureBounds BoundsOf(const VectorShape& shape) {
    PictureBounds bounds{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
    for (const auto& [x, y] : shape.corners)
        bounds = {std::min(bounds.left, int(std::floor(x - shape.lineWidth))),
                  std::min(bounds.top, int(std::floor(y - shape.lineWidth))),
                  std::max(bounds.right, int(std::ceil(x + shape.lineWidth))),
                  std::max(bounds.bottom, int(std::ceil(y + shape.lineWidth)))};
    return bounds;
}

bool Covers(const VectorShape& shape, float x, float y) {
    for (size_t i = 0; i < shape.corners.size(); ++i) {
        const auto [fromX, fromY] = shape.corners[i];
        const auto [toX, toY] = shape.corners[(i + 1) % shape.corners.size()];
        if ((toX - fromX) * (y - fromY) < (toY - fromY) * (x - fromX)) return false;
    }
    return true;
}

bool IsSeenAt(const std::vector<VectorShape>& frame, float x, float y) {
    int hiddenUpTo = -1;
    for (int i = 0; i < int(frame.size()); ++i) {
        const bool covers = Covers(frame[i], x, y);
        if (frame[i].masks > 0 && !covers) hiddenUpTo = std::max(hiddenUpTo, i + frame[i].masks);
        if (frame[i].masks == 0 && covers && i > hiddenUpTo) return true;
    }
    return false;
}

class VectorWriter {
  public:
    std::vector<uint8_t> Write(const Sprite& sprite) {
        constexpr int32_t SAYS_VERSION = INT32_MIN;
        int items = 0;
        for (const auto& frame : sprite.shapes)
            for (const VectorShape& shape : frame)
                items += shape.picture.pixels.empty() ? 1 : 2;
        Words({SAYS_VERSION, VECTOR_DATA_VERSION, items});
        for (const auto& frame : sprite.shapes)
            for (const VectorShape& shape : frame)
                WriteItems(shape);

        const PictureBounds bounds = ShapeBounds(sprite);
        const int frames = int(sprite.shapes.size());
        const int width = std::max(1, bounds.right), height = std::max(1, bounds.bottom);
        const bool hasMasks = sprite.collision == CollisionShape::precise;
        Words({0, frames});
        WriteBounds(hasMasks ? ShapeBox(sprite) : bounds); // masks have the size: then this is only the box
        Words({hasMasks ? frames : 0, width, height});
        for (const auto& frame : sprite.shapes)
            WriteFrame(frame, bounds);
        for (size_t frame = 0; hasMasks && frame < sprite.shapes.size(); ++frame)
            WriteMask(sprite.shapes[frame], width, height);
        return std::move(bytes);
    }

  private:
    void Words(std::initializer_list<int32_t> words) {
        for (int32_t word : words)
            for (int shift = 0; shift < 32; shift += 8)
                bytes.push_back(uint8_t(word >> shift));
    }
    void Floats(std::initializer_list<float> numbers) {
        for (float number : numbers)
            Words({std::bit_cast<int32_t>(number)});
    }
    void Points(const std::vector<Point>& points) {
        for (Point point : points)
            Floats({point.real(), point.imag()});
    }
    void Padded(const std::vector<uint8_t>& data) {
        bytes.insert(bytes.end(), data.begin(), data.end());
        bytes.resize((bytes.size() + 3) / 4 * 4);
    }
    void WriteMatrix(float xScale, float yScale, float x, float y) {
        Floats({xScale, 0, x, 0, yScale, y, 0, 0, 1});
    }
    void WriteBounds(const PictureBounds& bounds) {
        for (int side : {bounds.left, bounds.right, bounds.top, bounds.bottom})
            Words({side * int(UNITS)});
    }

    // A picture is an item of its own, right before its shape. Items have their place as their id.
    void WriteItems(const VectorShape& shape) {
        enum { SHAPE = 1, BITMAP = 2, PNG = 3 };
        if (!shape.picture.pixels.empty()) {
            const std::vector<uint8_t> file = EncodePng(shape.picture);
            Words(
                {BITMAP, nextItem++, PNG, shape.picture.width, shape.picture.height, int(file.size()), 0, 0});
            Padded(file);
        }
        shapeItems.push_back(nextItem);
        Words({SHAPE, nextItem++});
        WriteBounds(BoundsOf(shape));
        Words({1, 1, 1, 1}); // one group, with a fill, a line and a subshape
        WriteFill(shape);
        Words({int32_t(shape.lineColour)});
        WriteSubshape(shape);
    }

    // Its matrix leads from the shape to the picture, or to the square that gradients fill.
    void WriteFill(const VectorShape& shape) {
        enum { SOLID = 1, GRADIENT = 2, BITMAP = 3, REPEATED = 0 };
        if (!shape.picture.pixels.empty()) {
            Words({BITMAP, REPEATED, nextItem - 2});
            return WriteMatrix(1 / UNITS, 1 / UNITS, 0, 0);
        }
        if (shape.gradient.size() < 2) return Words({SOLID, int32_t(shape.colour)});
        constexpr float SQUARE = 32768;
        const PictureBounds box = BoundsOf(shape);
        const float across = SQUARE / float(box.right - box.left),
                    down = SQUARE / float(box.bottom - box.top);
        Words({GRADIENT, shape.radial});
        WriteMatrix(across / UNITS, down / UNITS, -across * float(box.left + box.right) / 2,
                    -down * float(box.top + box.bottom) / 2);
        const int stops = int(shape.gradient.size());
        Words({stops});
        for (int stop = 0; stop < stops; ++stop)
            Words({stop * 255 / (stops - 1), int32_t(shape.gradient[stop])});
    }

    // The line is a ring of quads: its outer points come first, and have the soft edge.
    void WriteSubshape(const VectorShape& shape) {
        const std::vector<Point> corners = CornersOf(shape), outwards = Outwards(corners);
        const int count = int(corners.size()), ring = shape.lineWidth > 0 ? count : 0;
        const auto writeEdges = [&] {
            for (int i = 0; i < count; ++i)
                Words({i, (i + 1) % count});
            Points(outwards);
        };
        Words({0, 0, ring ? 0 : -1, count, 0, count - 2, 2 * ring, 2 * ring, count, count, ring, ring});
        Points(corners);
        for (int i = 2; i < count; ++i)
            Words({0, i - 1, i});
        for (int i = 0; i < ring; ++i)
            Points({corners[i] + outwards[i] * shape.lineWidth * UNITS});
        if (ring) Points(corners);
        for (int i = 0; i < ring; ++i)
            Words({i, (i + 1) % ring, ring + i, ring + i, (i + 1) % ring, ring + (i + 1) % ring});
        writeEdges();
        if (ring) writeEdges();
    }

    void WriteFrame(const std::vector<VectorShape>& frame, const PictureBounds& bounds) {
        Words({int(frame.size())});
        WriteBounds(bounds);
        int depth = 0;
        for (const VectorShape& shape : frame) {
            ++depth;
            Words({1, shapeItems[nextShape++], depth, shape.masks > 0 ? depth + shape.masks : 0});
            Words({256, 256, 256, 256, 0, 0, 0, 0}); // the colours stay
            WriteBounds(BoundsOf(shape));
            WriteMatrix(1, 1, 0, 0);
        }
    }

    void WriteMask(const std::vector<VectorShape>& frame, int width, int height) {
        constexpr uint8_t SOLID = 0x80, LONGEST = 0x7F;
        std::vector<uint8_t> runs;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const uint8_t pixel = IsSeenAt(frame, float(x) + 0.5f, float(y) + 0.5f) ? SOLID : 0;
                if (!runs.empty() && (runs.back() & SOLID) == pixel && (runs.back() & LONGEST) < LONGEST)
                    runs.back()++;
                else
                    runs.push_back(pixel);
            }
        Words({int(runs.size())});
        Padded(runs);
    }

    std::vector<uint8_t> bytes;
    std::vector<int> shapeItems;
    int nextItem = 0;
    size_t nextShape = 0;
};

} // namespace

PictureBounds ShapeBounds(const Sprite& sprite) {
    std::optional<PictureBounds> all;
    for (const auto& frame : sprite.shapes)
        for (const VectorShape& shape : frame) {
            if (shape.corners.size() < 3)
                throw PackError(sprite.name.Place() + "A shape of " + sprite.name.text +
                                " has too few corners");
            const PictureBounds one = BoundsOf(shape), before = all.value_or(one);
            all = {std::min(before.left, one.left), std::min(before.top, one.top),
                   std::max(before.right, one.right), std::max(before.bottom, one.bottom)};
        }
    return all.value_or(PictureBounds{0, 0, 0, 0});
}

PictureBounds ShapeBox(const Sprite& sprite) {
    const PictureBounds all = ShapeBounds(sprite);
    return {all.left, all.top, std::max(all.left, all.right - 1), std::max(all.top, all.bottom - 1)};
}

std::vector<uint8_t> EncodeVectorData(const Sprite& sprite) { return VectorWriter().Write(sprite); }

} // namespace packer
