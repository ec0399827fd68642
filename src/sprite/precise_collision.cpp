// Whether solid pixels touch. Every test walks the pixels of the room that both sides could cover, looks up
// what each of them shows there, and stops at the first hit.
#include <algorithm>
#include <cmath>
#include <optional>

#include "core/directions.h"
#include "core/profiler_marks.h"
#include "sprite/sprites.h"
#include "value/comparison.h"

namespace {

constexpr float UPRIGHT = 0.0001f; // degrees that make no difference
constexpr int32_t OUTSIDE = -1;
constexpr uint8_t SOLID = 1;                         // all there is of a mask that is solid all over
constexpr float JUST_ABOVE_MINUS_ONE = -0.99999994f; // positions from here on are cut off to 0

// Pixels of the room, right and bottom left out.
struct Region {
    int32_t left, top, right, bottom;

    int64_t Width() const { return std::max<int64_t>(int64_t{right} - left, 1); }
    int64_t Height() const { return std::max<int64_t>(int64_t{bottom} - top, 1); }
    bool IsVast() const { return Width() * Height() > 8192 * 8192; }
};

// Game code can place things anywhere, also where pixels have no numbers.
int32_t ToPixel(float position) {
    constexpr int32_t FARTHEST = 1 << 30;
    if (position >= FARTHEST) return FARTHEST;
    return position > -FARTHEST ? static_cast<int32_t>(position) : -FARTHEST;
}

SpriteBox Overlap(const SpriteBox& first, const SpriteBox& second) {
    return {std::max(first.left, second.left), std::max(first.top, second.top),
            std::min(first.right, second.right), std::min(first.bottom, second.bottom)};
}

Region PixelsTouchedBy(const SpriteBox& box) {
    return {ToPixel(std::floor(box.left)), ToPixel(std::floor(box.top)), ToPixel(std::ceil(box.right)),
            ToPixel(std::ceil(box.bottom))};
}

// For boxes of whole pixels, whose right and bottom edges belong to them.
Region PixelsNamedBy(const SpriteBox& box) {
    return {ToPixel(box.left), ToPixel(box.top), ToPixel(box.right) + 1, ToPixel(box.bottom) + 1};
}

// --- one side of a test ------------------------------------------------------------------------------------

// A mask as it lies in the room.
struct PlacedMask {
    const uint8_t* mask = nullptr; // null: solid all over
    int32_t width = 0;
    SpriteBox bounds; // of what is there, on the sprite; right and bottom left out
    float x = 0, y = 0;
    float xScale = 1, yScale = 1;
    float xOrigin = 0, yOrigin = 0;
    float sine = 0, cosine = 1;

    PlacedMask(const CSprite& sprite, const MaskPose& pose)
        : bounds{0, 0, float(sprite.width), float(sprite.height)}, x(pose.x), y(pose.y), xScale(pose.xScale),
          yScale(pose.yScale), xOrigin(float(sprite.xOrigin)), yOrigin(float(sprite.yOrigin)) {
        const SpriteMasks& masks = sprite.masks;
        if (masks.count == 0) return;
        mask = masks.Get((pose.frame % masks.count + masks.count) % masks.count);
        width = masks.width;
        bounds = {0, 0, float(masks.width), float(masks.height)};
    }

    void Turn(float angle) {
        const float radians = Degrees_ToRadians(-angle);
        sine = std::sin(radians);
        cosine = std::cos(radians);
        // Quarter turns must be exact, or some columns of the mask fall between the pixels of the room.
        for (float* part : {&sine, &cosine})
            if (std::abs(*part) < 1e-6f) *part = 0;
    }
    void Move(float byX, float byY) {
        x += byX;
        y += byY;
    }

    bool IsSolidAt(float roomX, float roomY) const {
        const float dx = roomX - x, dy = roomY - y;
        const float u = (dy * sine + dx * cosine) / xScale + xOrigin;
        const float v = (dy * cosine - dx * sine) / yScale + yOrigin;
        if (!(u >= bounds.left && u < bounds.right && v >= bounds.top && v < bounds.bottom)) return false;
        return !mask || mask[static_cast<int32_t>(v) * width + static_cast<int32_t>(u)];
    }

    // While the sprite stands upright, a column of the room is a column of the mask, and a row is a row. A
    // mask that is solid all over is a single pixel.
    int32_t Column(int32_t roomX) const {
        const float u = (float(roomX) - x) / xScale + xOrigin;
        if (!(u >= bounds.left && u < bounds.right)) return OUTSIDE;
        return mask ? static_cast<int32_t>(u) : 0;
    }
    const uint8_t* Row(int32_t roomY) const { // null outside
        const float v = (float(roomY) - y) / yScale + yOrigin;
        if (!(v >= bounds.top && v < bounds.bottom)) return nullptr;
        return mask ? mask + static_cast<int32_t>(v) * width : &SOLID;
    }
};

// A row of the room on its way across a mask that is turned: from one pixel to the next it advances by the
// same step.
class MaskCrossing {
  public:
    MaskCrossing(const PlacedMask& placed, int32_t roomX, int32_t roomY)
        : mask(placed.mask), width(placed.width), bounds(placed.bounds), uStep(placed.cosine / placed.xScale),
          vStep(-placed.sine / placed.yScale) {
        const float dx = float(roomX) - placed.x, dy = float(roomY) - placed.y;
        u = (dy * placed.sine + dx * placed.cosine) / placed.xScale + placed.xOrigin;
        v = (dy * placed.cosine - dx * placed.sine) / placed.yScale + placed.yOrigin;
    }

    // Narrows the run of pixels to those that lie on the sprite.
    void Clip(int32_t& first, int32_t& end) const {
        ClipAxis(first, end, u, uStep, bounds.left, bounds.right);
        ClipAxis(first, end, v, vStep, bounds.top, bounds.bottom);
    }
    uint8_t At(int32_t pixel) const {
        if (!mask) return SOLID;
        const auto column = static_cast<int32_t>(u + uStep * float(pixel));
        const auto row = static_cast<int32_t>(v + vStep * float(pixel));
        return mask[row * width + column];
    }

  private:
    static void ClipAxis(int32_t& first, int32_t& end, float start, float step, float low, float high) {
        if (step != 0) { // near enough; the rest decides as At will
            const float toLow = (low - start) / step, toHigh = (high - start) / step;
            first = std::max(first, ToPixel(std::min(toLow, toHigh)) - 1);
            end = std::min(end, ToPixel(std::max(toLow, toHigh)) + 2);
        }
        const auto isOutside = [=](int32_t pixel) {
            const float position = start + step * float(pixel);
            return !(position >= low && position < high);
        };
        while (first < end && isOutside(first))
            ++first;
        while (first < end && isOutside(end - 1))
            --end;
    }

    const uint8_t* mask;
    int32_t width;
    SpriteBox bounds;
    float u, v, uStep, vStep;
};

bool TouchTurned(const Region& region, const PlacedMask& first, const PlacedMask& second) {
    for (int32_t y = region.top; y < region.bottom; ++y) {
        const MaskCrossing ofFirst(first, region.left, y), ofSecond(second, region.left, y);
        int32_t pixel = 0, end = region.right - region.left;
        ofFirst.Clip(pixel, end);
        ofSecond.Clip(pixel, end);
        for (; pixel < end; ++pixel)
            if (ofFirst.At(pixel) & ofSecond.At(pixel)) return true;
    }
    return false;
}

// The columns in which both sides have something, found once for all rows.
class SharedColumns {
  public:
    static constexpr int32_t MOST = 256;

    SharedColumns(int32_t left, int32_t right, const PlacedMask& first, const PlacedMask& second) {
        for (int32_t x = left; x < right; ++x) {
            const int32_t ofFirst = first.Column(x), ofSecond = second.Column(x);
            if (ofFirst == OUTSIDE || ofSecond == OUTSIDE) continue;
            inOneRun &=
                count == 0 || (ofFirst == firsts[count - 1] + 1 && ofSecond == seconds[count - 1] + 1);
            firsts[count] = ofFirst;
            seconds[count++] = ofSecond;
        }
    }
    bool IsEmpty() const { return count == 0; }

    bool HaveCommonPixel(const uint8_t* firstRow, const uint8_t* secondRow) const {
        if (!inOneRun) {
            for (int32_t i = 0; i < count; ++i)
                if (firstRow[firsts[i]] & secondRow[seconds[i]]) return true;
            return false;
        }
        // Sprites at their own size: whole rows at once.
        firstRow += firsts[0];
        secondRow += seconds[0];
        uint8_t common = 0;
        for (int32_t i = 0; i < count; ++i)
            common |= firstRow[i] & secondRow[i];
        return common;
    }

  private:
    int32_t count = 0;
    bool inOneRun = true;
    int32_t firsts[MOST], seconds[MOST];
};

bool TouchUpright(const Region& region, const PlacedMask& first, const PlacedMask& second) {
    for (int32_t left = region.left; left < region.right; left += SharedColumns::MOST) {
        const int32_t right = std::min(region.right, left + SharedColumns::MOST);
        const SharedColumns columns(left, right, first, second);
        for (int32_t y = region.top; y < region.bottom && !columns.IsEmpty(); ++y) {
            const uint8_t* firstRow = first.Row(y);
            const uint8_t* secondRow = second.Row(y);
            if (firstRow && secondRow && columns.HaveCommonPixel(firstRow, secondRow)) return true;
        }
    }
    return false;
}

// Walking a vast region could take years. Only a sprite that is blown up covers one, and a coarse grid finds
// its pixels as well.
template<class IsInShape>
bool TouchShape(const Region& region, const PlacedMask& placed, IsInShape isInShape) {
    constexpr int64_t GRID_LINES = 1024;
    const int32_t across = region.IsVast() ? static_cast<int32_t>(region.Width() / GRID_LINES) + 1 : 1;
    const int32_t down = region.IsVast() ? static_cast<int32_t>(region.Height() / GRID_LINES) + 1 : 1;
    for (int32_t y = region.top; y < region.bottom; y += down)
        for (int32_t x = region.left; x < region.right; x += across)
            if (isInShape(float(x), float(y)) && placed.IsSolidAt(float(x), float(y))) return true;
    return false;
}

bool TouchMasks(const Region& region, const PlacedMask& first, const PlacedMask& second, bool anyTurned) {
    if (region.IsVast())
        return TouchShape(region, first, [&](float x, float y) { return second.IsSolidAt(x, y); });
    return anyTurned ? TouchTurned(region, first, second) : TouchUpright(region, first, second);
}

bool HasSize(const MaskPose& pose) { return pose.xScale != 0 && pose.yScale != 0; }
bool CanTouch(const CSprite& sprite, const MaskPose& pose) { return sprite.frameCount > 0 && HasSize(pose); }

bool IsTurned(const MaskPose& pose) { return !(std::abs(pose.angle) <= Math_Epsilon); }

} // namespace

// --- two sprites -------------------------------------------------------------------------------------------

namespace {

// Looks at the centres of the room's pixels.
PlacedMask PlaceForCentres(const CSprite& sprite, const MaskPose& pose, bool anyTurned) {
    PlacedMask placed(sprite, pose);
    placed.Move(-0.5f, -0.5f);
    if (IsTurned(pose)) placed.Turn(pose.angle);
    const SpriteBox box{sprite.bbox.left, sprite.bbox.top, sprite.bbox.right + 1, sprite.bbox.bottom + 1};
    if (sprite.precise) {
        placed.bounds = Overlap(placed.bounds, box);
    } else {
        placed.mask = nullptr;
        placed.bounds = box;
        if (!anyTurned) { // the boxes in the room have settled the rows
            placed.bounds.top = -INFINITY;
            placed.bounds.bottom = INFINITY;
        }
    }
    return placed;
}

} // namespace

bool CSprite::PreciseCollision(const MaskPose& pose, CSprite& other, const MaskPose& otherPose) {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_PRECISE_COLLISION);
    if (!CanTouch(*this, pose) || !CanTouch(other, otherPose)) return false;
    UnpackMasks();
    other.UnpackMasks();
    const bool turned = IsTurned(pose) || IsTurned(otherPose);
    const Region region = PixelsTouchedBy(Overlap(pose.box, otherPose.box));
    const PlacedMask own = PlaceForCentres(*this, pose, turned);
    const PlacedMask others = PlaceForCentres(other, otherPose, turned);
    return TouchMasks(region, own, others, turned);
}

namespace {

bool IsScaled(const MaskPose& pose) {
    return !(std::abs(pose.xScale - 1) <= Math_Epsilon && std::abs(pose.yScale - 1) <= Math_Epsilon);
}

// Looks at the room's pixels by their numbers.
PlacedMask PlaceForNumbers(const CSprite& sprite, const MaskPose& pose, bool anyTurned, bool anyScaled) {
    PlacedMask placed(sprite, pose);
    if (!anyTurned && !anyScaled) {
        placed.x = std::nearbyint(pose.x);
        placed.y = std::nearbyint(pose.y);
        placed.xScale = placed.yScale = 1;
        return placed;
    }
    placed.Move(pose.xScale < 0 ? -1 : 0, pose.yScale < 0 ? -1 : 0);
    if (anyTurned)
        placed.Turn(pose.angle);
    else
        placed.bounds.left = placed.bounds.top = JUST_ABOVE_MINUS_ONE;
    return placed;
}

} // namespace

bool CSprite::PreciseCollisionInclusive(const MaskPose& pose, CSprite& other, const MaskPose& otherPose) {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_PRECISE_COLLISION);
    if (!CanTouch(*this, pose) || !CanTouch(other, otherPose)) return false;
    UnpackMasks();
    other.UnpackMasks();
    const bool turned = IsTurned(pose) || IsTurned(otherPose);
    const bool scaled = IsScaled(pose) || IsScaled(otherPose);
    const Region region = PixelsNamedBy(Overlap(pose.box, otherPose.box));
    const PlacedMask own = PlaceForNumbers(*this, pose, turned, scaled);
    const PlacedMask others = PlaceForNumbers(other, otherPose, turned, scaled);
    return TouchMasks(region, own, others, turned);
}

// --- a sprite and a shape ----------------------------------------------------------------------------------

namespace {

// The answer where no pixel needs to be looked at.
std::optional<bool> AnswerWithoutPixels(CSprite& sprite, const MaskPose& pose) {
    if (sprite.frameCount <= 0) return false;
    sprite.UnpackMasks();
    if (sprite.masks.count == 0) return true;
    if (!HasSize(pose)) return false;
    return std::nullopt;
}

// The middle of a pixel of the room, whose number the shape names, is what counts.
PlacedMask PlaceForShape(const CSprite& sprite, const MaskPose& pose) {
    PlacedMask placed(sprite, pose);
    placed.Move(-0.5f, -0.5f);
    if (!(std::abs(pose.angle) < UPRIGHT)) placed.Turn(pose.angle);
    return placed;
}

bool IsPlain(const MaskPose& pose) {
    return pose.xScale == 1 && pose.yScale == 1 && std::abs(pose.angle) < UPRIGHT;
}

} // namespace

bool CSprite::CollideRect(const MaskPose& pose, const SpriteBox& rectangle) {
    if (const auto answer = AnswerWithoutPixels(*this, pose)) return *answer;
    PlacedMask placed = PlaceForShape(*this, pose);
    // An instance between two pixels reaches into the one before its first column.
    if (IsPlain(pose)) placed.bounds.left = placed.bounds.top = JUST_ABOVE_MINUS_ONE;
    return TouchShape(PixelsNamedBy(Overlap(pose.box, rectangle)), placed, [](float, float) { return true; });
}

bool CSprite::CollideEllipse(const MaskPose& pose, const SpriteBox& rectangle) {
    if (const auto answer = AnswerWithoutPixels(*this, pose)) return *answer;
    const float centreX = (rectangle.left + rectangle.right) / 2, radiusX = rectangle.right - centreX;
    const float centreY = (rectangle.top + rectangle.bottom) / 2, radiusY = rectangle.bottom - centreY;
    const auto isInEllipse = [=](float x, float y) {
        const float across = (x - centreX) / radiusX, down = (y - centreY) / radiusY;
        return across * across + down * down <= 1;
    };
    return TouchShape(PixelsNamedBy(Overlap(pose.box, rectangle)), PlaceForShape(*this, pose), isInEllipse);
}

bool CSprite::CollideLine(const MaskPose& pose, int32_t x1, int32_t y1, int32_t x2, int32_t y2) {
    if (x1 == x2 || y1 == y2)
        return CollideRect(pose, {float(x1), float(std::min(y1, y2)), float(x2), float(std::max(y1, y2))});
    if (const auto answer = AnswerWithoutPixels(*this, pose)) return *answer;

    const PlacedMask placed = PlaceForShape(*this, pose);
    const float dx = float(x2) - float(x1), dy = float(y2) - float(y1);
    if (std::abs(dx) < std::abs(dy)) { // one step for each row
        const int32_t lowY = std::min(y1, y2), lowX = y1 < y2 ? x1 : x2;
        const int32_t last = ToPixel(std::floor(std::min(pose.box.bottom, float(std::max(y1, y2)))));
        for (int32_t y = ToPixel(std::max(pose.box.top, float(lowY))); y <= last; ++y)
            if (placed.IsSolidAt(float(lowX) + (float(y) - float(lowY)) * dx / dy, float(y))) return true;
    } else {
        const int32_t last = ToPixel(std::floor(std::min(pose.box.right, float(x2))));
        for (int32_t x = ToPixel(std::max(pose.box.left, float(x1))); x <= last; ++x)
            if (placed.IsSolidAt(float(x), float(y1) + (float(x) - float(x1)) * dy / dx)) return true;
    }
    return false;
}

bool CSprite::CollidePoint(const MaskPose& pose, int32_t px, int32_t py) {
    if (const auto answer = AnswerWithoutPixels(*this, pose)) return *answer;
    return PlaceForShape(*this, pose).IsSolidAt(float(px), float(py));
}
