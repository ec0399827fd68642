// Makes collision masks and keeps the bounding box that belongs to them.
#include "sprite/sprite_masks.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "core/start_value.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/sprites.h"

bool InclusiveBBoxCollision = false;
const StartValue BoxesAtStart(InclusiveBBoxCollision);

namespace {

SpriteMasks NewMasks(int32_t count, int32_t width, int32_t height) {
    SpriteMasks masks{count, width, height, {}};
    masks.pixels.resize(masks.Size() * static_cast<size_t>(count));
    return masks;
}

bool IsSolid(uint32_t pixel, int32_t tolerance) { return static_cast<int32_t>(pixel >> 24) > tolerance; }

struct PixelBounds {
    int32_t left = INT32_MAX, top = INT32_MAX, right = -1, bottom = -1;

    bool IsEmpty() const { return right < 0; }
    void Add(int32_t x, int32_t y) {
        left = std::min(left, x);
        top = std::min(top, y);
        right = std::max(right, x);
        bottom = std::max(bottom, y);
    }
};

PixelBounds FindSolid(const CBitmap32& bitmap, int32_t tolerance, PixelBounds bounds = {}) {
    const uint32_t* pixel = bitmap.GetData().data();
    for (int32_t y = 0; y < bitmap.GetHeight(); ++y)
        for (int32_t x = 0; x < bitmap.GetWidth(); ++x)
            if (IsSolid(*pixel++, tolerance)) bounds.Add(x, y);
    return bounds;
}

SpriteBox ToBox(const PixelBounds& bounds) {
    if (bounds.IsEmpty()) return {};
    return {float(bounds.left), float(bounds.top), float(bounds.right), float(bounds.bottom)};
}

float Within(float side, int32_t size) { return side > 0 ? std::min(side, float(size - 1)) : 0; }

// Adds the frame's solid pixels to the mask.
void AddPrecise(uint8_t* mask, const SpriteMasks& size, const CBitmap32& bitmap, int32_t tolerance) {
    const int32_t columns = std::min(size.width, bitmap.GetWidth());
    const int32_t rows = std::min(size.height, bitmap.GetHeight());
    for (int32_t y = 0; y < rows; ++y)
        for (int32_t x = 0; x < columns; ++x)
            mask[static_cast<size_t>(y) * size.width + x] |=
                IsSolid(bitmap.GetData()[static_cast<size_t>(y) * bitmap.GetWidth() + x], tolerance);
}

void FillShape(uint8_t* mask, const SpriteMasks& size, const SpriteBox& box, int32_t shape) {
    const float centreX = (box.left + box.right) / 2, centreY = (box.top + box.bottom) / 2;
    const float radiusX = centreX - box.left + 0.5f, radiusY = centreY - box.top + 0.5f;
    const auto isInside = [=](int32_t x, int32_t y) {
        const float across = std::abs(float(x) - centreX) / radiusX;
        const float down = std::abs(float(y) - centreY) / radiusY;
        return shape == MASK_RECTANGLE || (shape == MASK_ELLIPSE && across * across + down * down < 1) ||
               (shape == MASK_DIAMOND && across + down < 1);
    };
    for (int32_t y = int32_t(box.top); y <= int32_t(box.bottom) && y < size.height; ++y)
        for (int32_t x = int32_t(box.left); x <= int32_t(box.right) && x < size.width; ++x)
            mask[static_cast<size_t>(y) * size.width + x] = isInside(x, y);
}

} // namespace

// --- making masks ------------------------------------------------------------------------------------------

void CSprite::FreeMasks() { masks = {}; }

void CSprite::UnpackMasks() {
    const size_t bytesPerRow = (static_cast<size_t>(width) + 7) / 8;
    if (masks.count > 0 || packedMaskCount == 0) return;
    masks = NewMasks(packedMaskCount, width, height);
    const uint8_t* row = packedMasks.data();
    for (uint8_t* pixel = masks.pixels.data(); pixel != masks.pixels.data() + masks.pixels.size();
         row += bytesPerRow)
        for (int32_t x = 0; x < width; ++x)
            *pixel++ = row[x / 8] >> (7 - x % 8) & 1;
}

void CSprite::CreateMasks() {
    const bool isCopyWithMasks = packedMaskCount > 0;
    if (!precise || !(transparent || isCopyWithMasks) || type != SPRITE_BITMAP || ownedEntries.empty())
        return;
    masks = NewMasks(static_cast<int32_t>(bitmaps.size()), width, height);
    for (int32_t frame = 0; frame < masks.count; ++frame)
        AddPrecise(masks.Get(frame), masks, bitmaps[frame], 0);
}

void CSprite::SetCollisionMask(bool separateMasks, int32_t mode, const SpriteBox& box, int32_t shape,
                               int32_t tolerance) {
    if (type != SPRITE_BITMAP) return;
    FreeMasks();
    if (HasFileEntries()) return; // its own masks are unpacked again when they are needed
    packedMaskCount = 0;
    if (mode >= BBOX_AUTOMATIC && mode <= BBOX_MANUAL) bboxMode = static_cast<BBoxMode>(mode);

    if (bboxMode == BBOX_FULL_IMAGE) {
        bbox = {0, 0, float(width - 1), float(height - 1)};
    } else if (bboxMode == BBOX_MANUAL) {
        bbox = {Within(box.left, width), Within(box.top, height), Within(box.right, width),
                Within(box.bottom, height)};
    } else {
        PixelBounds bounds;
        for (const CBitmap32& bitmap : bitmaps)
            bounds = FindSolid(bitmap, tolerance, bounds);
        bbox = ToBox(bounds);
        CropEntries();
    }

    masks = NewMasks(static_cast<int32_t>(bitmaps.size()), width, height);
    if (masks.count == 0) return;
    if (shape != MASK_PRECISE) FillShape(masks.Get(0), masks, bbox, shape);
    for (int32_t frame = 0; shape == MASK_PRECISE && frame < masks.count; ++frame)
        AddPrecise(masks.Get(separateMasks ? frame : 0), masks, bitmaps[frame], tolerance);
    if (shape == MASK_PRECISE && separateMasks) return;
    for (int32_t frame = 1; frame < masks.count; ++frame) // all are the same
        std::copy_n(masks.Get(0), masks.Size(), masks.Get(frame));
}

// Frames need not draw what nobody can see.
void CSprite::CropEntries() {
    for (size_t frame = 0; frame < ownedEntries.size(); ++frame) {
        TPageEntry& entry = *ownedEntries[frame];
        const PixelBounds bounds = FindSolid(bitmaps[frame], 0);
        if (bounds.IsEmpty()) {
            entry.xOffset = entry.yOffset = 0;
            entry.targetWidth = entry.targetHeight = 1;
            continue;
        }
        entry.x = entry.xOffset = static_cast<int16_t>(bounds.left);
        entry.y = entry.yOffset = static_cast<int16_t>(bounds.top);
        entry.sourceWidth = entry.targetWidth = static_cast<int16_t>(bounds.right - bounds.left + 1);
        entry.sourceHeight = entry.targetHeight = static_cast<int16_t>(bounds.bottom - bounds.top + 1);
    }
}

// --- the box -----------------------------------------------------------------------------------------------

void CSprite::SetBBoxMode(int32_t mode) {
    if (mode < BBOX_AUTOMATIC || mode > BBOX_MANUAL || mode == bboxMode) return;
    bboxMode = static_cast<BBoxMode>(mode);
    ComputeBoundingBox();
}

void CSprite::SetManualBBox(const SpriteBox& box) {
    if (bboxMode == BBOX_MANUAL) bbox = box;
}

namespace {

struct Edges {
    float low, high;
};

struct Slices { // that keep their size
    float before, after;
};

// Where a point of the sprite comes to lie when it is drawn in nine slices.
float MapSliced(float position, float size, float scaledSize, const Slices& slices) {
    const bool cut = slices.before > scaledSize; // too small even for the first slice
    const float fixed = cut ? scaledSize : slices.before;
    const float centre = cut ? 0 : std::max(0.0f, scaledSize - (slices.before + slices.after));
    const float end = size - slices.after;
    if (position >= end && position > slices.before)
        position = position - end + centre + fixed;
    else if (position > slices.before)
        position = (position - slices.before) / (end - slices.before) * centre + fixed;
    return std::min(position, scaledSize);
}

Edges ScaleAxis(Edges edges, float size, float origin, float scale, const std::optional<Slices>& slices) {
    const float factor = std::abs(scale);
    for (float* edge : {&edges.low, &edges.high})
        *edge = slices ? MapSliced(*edge, size, size * factor, *slices) - origin * factor
                       : (*edge - origin) * factor;
    if (scale < 0) edges = {-edges.low, -edges.high};
    if (edges.low > edges.high) edges = {edges.high, std::trunc(edges.low)};
    if (InclusiveBBoxCollision) edges.high -= 1;
    return edges;
}

} // namespace

SpriteBox CSprite::ScaleBBox(float xScale, float yScale) const {
    std::optional<Slices> columns, rows;
    if (DrawsNineSlices()) {
        columns = {float(nineSlice->left), float(nineSlice->right)};
        rows = {float(nineSlice->top), float(nineSlice->bottom)};
    }
    const Edges x = ScaleAxis({bbox.left, bbox.right + 1}, float(width), float(xOrigin), xScale, columns);
    const Edges y = ScaleAxis({bbox.top, bbox.bottom + 1}, float(height), float(yOrigin), yScale, rows);
    return {x.low, y.low, x.high, y.high};
}
