// The frames of sprites as pictures: their textures and page entries, and what can be seen on them.
#include <algorithm>
#include <cmath>

#include "graphics/images/image_sizes.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/textures/textures.h"
#include "sprite/sprites.h"
#include "sprite/vector/vector_sprites.h"
#include "value/conversions.h"

namespace {

SpriteBox BoxOf(const BitmapBounds& bounds) { return {bounds.left, bounds.top, bounds.right, bounds.bottom}; }

CBitmap32 EmptyBitmap(int width, int height) {
    CBitmap32 bitmap(width, height, 0);
    std::ranges::fill(bitmap.GetData(), 0);
    return bitmap;
}

// With the pixels that the frame covers, as boxes, masks and saved files count in those: it may be stored
// smaller than it is shown. Invalid when there is nothing to read.
CBitmap32 ReadBack(const TPageEntry* entry) {
    if (!entry || entry->sourceWidth <= 0 || entry->sourceHeight <= 0 ||
        !Image_IsSizeAllowed(entry->targetWidth, entry->targetHeight) ||
        !Image_IsSizeAllowed(entry->fullWidth, entry->fullHeight))
        return {};
    TextureD3D* texture = GR_Texture_GetTexture(entry->texture);
    if (!texture) return {};
    const auto pixels =
        GR_Texture_ReadPixels(texture, entry->x, entry->y, entry->sourceWidth, entry->sourceHeight);
    if (!pixels) return {};

    CBitmap32 kept(entry->sourceWidth, entry->sourceHeight, 0);
    std::copy_n(pixels.get(), kept.GetData().size(), kept.GetData().begin());
    kept.Resize(entry->targetWidth, entry->targetHeight);
    CBitmap32 bitmap = EmptyBitmap(entry->fullWidth, entry->fullHeight);
    const int left = entry->xOffset, top = entry->yOffset;
    const int firstColumn = std::max(0, -left), firstRow = std::max(0, -top);
    const int endColumn = std::min(kept.GetWidth(), bitmap.GetWidth() - left);
    const int endRow = std::min(kept.GetHeight(), bitmap.GetHeight() - top);
    for (int row = firstRow; row < endRow && firstColumn < endColumn; ++row)
        std::copy(&kept.GetData()[row * kept.GetWidth() + firstColumn],
                  &kept.GetData()[row * kept.GetWidth()] + endColumn,
                  &bitmap.GetData()[(top + row) * bitmap.GetWidth() + left + firstColumn]);
    return bitmap;
}

} // namespace

// --- textures and entries ----------------------------------------------------------------------------------

void CSprite::FreeTextures() {
    for (int texture : textures)
        if (texture >= 0) GR_Texture_Free(texture);
    textures.clear();
}

void CSprite::CreateTextures() {
    FreeTextures();
    if (HasFileEntries()) return;
    for (const CBitmap32& bitmap : bitmaps)
        textures.push_back(GR_Texture_CreateFromBitmap32(bitmap.IsValid() ? &bitmap : nullptr));
}

void CSprite::CreateFrameEntries() {
    if (HasFileEntries()) return;
    frameEntries.clear();
    ownedEntries.clear();
    for (size_t frame = 0; frame < bitmaps.size(); ++frame) {
        const auto bitmapWidth = static_cast<int16_t>(bitmaps[frame].GetWidth());
        const auto bitmapHeight = static_cast<int16_t>(bitmaps[frame].GetHeight());
        OwnedPageEntry entry = TexturePage_NewEntry();
        entry->sourceWidth = entry->targetWidth = entry->fullWidth = bitmapWidth;
        entry->sourceHeight = entry->targetHeight = entry->fullHeight = bitmapHeight;
        entry->texture = frame < textures.size() ? textures[frame] : -1;
        frameEntries.push_back(entry.get());
        ownedEntries.push_back(std::move(entry));
    }
}

int64_t CSprite::GetFrameTexture(int32_t frame) const {
    if (type != SPRITE_BITMAP || frameCount <= 0) return -1;
    const size_t wrapped = WrapFrame(frame);
    if (!frameEntries.empty())
        return frameEntries[wrapped] ? reinterpret_cast<intptr_t>(frameEntries[wrapped]) : -1;
    return wrapped < textures.size() ? textures[wrapped] : -1;
}

bool CSprite::ReadBackFrames() {
    if (type != SPRITE_BITMAP) return false;
    bitmaps.clear();
    for (const TPageEntry* entry : frameEntries) {
        CBitmap32 bitmap = ReadBack(entry);
        if (!bitmap.IsValid()) return false;
        bitmaps.push_back(std::move(bitmap));
    }
    return true;
}

// --- what can be seen --------------------------------------------------------------------------------------

SpriteBox CSprite::GetFrameBounds(int32_t frame) const {
    if (frame < 0 || frame >= frameCount) return {};
    const size_t number = frame;
    if (vector) {
        const VectorBounds& bounds = vector->timeline.frames[number].bounds;
        return {bounds.left, bounds.top, bounds.right, bounds.bottom};
    }
    if (number < frameEntries.size()) {
        const TPageEntry* entry = frameEntries[number];
        if (!entry) return {};
        return {float(entry->xOffset), float(entry->yOffset), float(entry->xOffset + entry->sourceWidth),
                float(entry->yOffset + entry->sourceHeight)};
    }
    return number < bitmaps.size() ? BoxOf(bitmaps[number].GetOpaqueBounds()) : SpriteBox{};
}

void CSprite::ComputeCullRadius() {
    float farthest = 0;
    for (float x : {0.0f, float(width)})
        for (float y : {0.0f, float(height)})
            farthest = std::max(farthest, std::ceil(std::hypot(x - float(xOrigin), y - float(yOrigin))));
    cullRadius = Real_ToInt32(farthest);
}

void CSprite::ComputeBoundingBox() {
    ComputeCullRadius();
    if (bboxMode == BBOX_MANUAL) return;
    if (frameCount <= 0) {
        bbox = {};
    } else if (vector) {
        FitBoxToShapes();
    } else if (bboxMode == BBOX_FULL_IMAGE) {
        bbox = {0, 0, float(width - 1), float(height - 1)};
    } else {
        FitBoundingBox();
    }
}

// The bounds of a precise sprite are its box already. Those of any other lie on the outermost edges.
void CSprite::FitBoxToShapes() {
    const VectorBounds& bounds = vector->timeline.bounds;
    bbox = {std::trunc(bounds.left), std::trunc(bounds.top), std::trunc(bounds.right),
            std::trunc(bounds.bottom)};
    if (precise) return;
    bbox.right = std::max(bbox.left, std::ceil(bounds.right) - 1);
    bbox.bottom = std::max(bbox.top, std::ceil(bounds.bottom) - 1);
}

void CSprite::FitBoundingBox() {
    const bool fromFile = bitmaps.empty();
    if (fromFile) ReadBackFrames(); // as far as it can
    bbox = {float(width - 1), float(height - 1), 0, 0};
    for (const CBitmap32& bitmap : bitmaps) {
        const BitmapBounds bounds = bitmap.GetOpaqueBounds();
        bbox = {std::min(bbox.left, bounds.left), std::min(bbox.top, bounds.top),
                std::max(bbox.right, bounds.right), std::max(bbox.bottom, bounds.bottom)};
    }
    if (fromFile) bitmaps.clear();
}
