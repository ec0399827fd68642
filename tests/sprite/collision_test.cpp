// The boxes and masks of sprites against each other and against shapes.
#include <random>
#include <set>
#include <utility>

#include <gmock/gmock.h>

#include "sprite/nine_slice/nine_slice.h"
#include "sprite/sprite_maker.h"
#include "value/object_world.h"

using testing::ElementsAre;

namespace {

using Offsets = std::set<std::pair<int, int>>;

// A box around everything that the pose could reach: the tests then look at every pixel.
MaskPose PoseAt(float x, float y, float xScale = 1, float yScale = 1, float angle = 0) {
    return {.box = {x - 20, y - 20, x + 20, y + 20},
            .x = x,
            .y = y,
            .xScale = xScale,
            .yScale = yScale,
            .angle = angle};
}

struct Boxes {
    explicit Boxes(bool inclusive) { InclusiveBBoxCollision = inclusive; }
    ~Boxes() { InclusiveBBoxCollision = false; }
};

// Two sprites with a single solid pixel each, at (2, 3) and at (0, 0). Where must the second stand to touch
// the first?
class SinglePixels : public testing::Test {
  protected:
    SinglePixels() {
        SetMasks(first, {{"......", "......", "......", "..#...", "......", "......"}});
        SetMasks(second, {{"#.", ".."}});
        first.xOrigin = 1;
        first.yOrigin = 1;
    }

    Offsets FindTouching(const MaskPose& pose, bool inclusive) {
        Offsets offsets;
        for (int y = -8; y <= 8; ++y)
            for (int x = -8; x <= 8; ++x) {
                const MaskPose other = PoseAt(pose.x + float(x), pose.y + float(y));
                if (inclusive ? first.PreciseCollisionInclusive(pose, second, other)
                              : first.PreciseCollision(pose, second, other))
                    offsets.emplace(x, y);
            }
        return offsets;
    }

    CSprite first, second;
};

} // namespace

TEST_F(SinglePixels, TouchInOnePlace) {
    struct Case {
        const char* name;
        float xScale, yScale, angle;
        Offsets centres, inclusive;
    };
    const Case cases[] = {
        {"plain", 1, 1, 0, {{1, 2}}, {{1, 2}}},
        {"twice as large", 2, 2, 0, {{2, 4}, {3, 4}, {2, 5}, {3, 5}}, {{2, 4}, {3, 4}, {2, 5}, {3, 5}}},
        {"mirrored", -1, 1, 0, {{-2, 2}}, {{-2, 2}}},
        {"upside down", 1, -1, 0, {{1, -3}}, {{1, -3}}},
        {"turned left", 1, 1, 90, {{2, -2}}, {{2, -1}}},
        {"turned round", 1, 1, 180, {{-2, -3}}, {{-1, -2}}},
        {"turned right and stretched", 2, 1, 270, {{-3, 2}, {-3, 3}}, {{-2, 2}, {-2, 3}}},
    };
    for (const Case& test : cases) {
        const MaskPose pose = PoseAt(100, 100, test.xScale, test.yScale, test.angle);
        EXPECT_EQ(FindTouching(pose, false), test.centres) << test.name;
        EXPECT_EQ(FindTouching(pose, true), test.inclusive) << test.name;
    }
}

// A test that looked at every pixel of the room would never end.
TEST_F(SinglePixels, AreFoundAndMissedWhenBlownUpBeyondMeasure) {
    constexpr float SCALE = 1e8f;
    const SpriteBox everywhere{-1e10f, -1e10f, 1e10f, 1e10f};
    const auto blownUp = [&](float x, float y, float angle) {
        MaskPose pose = PoseAt(x * SCALE, y * SCALE, SCALE, SCALE, angle);
        pose.box = everywhere;
        return pose;
    };
    for (const float angle : {0.0f, 5.0f}) {
        EXPECT_TRUE(first.PreciseCollision(blownUp(0, 0, angle), second, blownUp(1, 2, 0)));
        EXPECT_FALSE(first.PreciseCollision(blownUp(0, 0, angle), second, blownUp(3, 0, 0)));
    }
    EXPECT_TRUE(first.CollideRect(blownUp(0, 0, 0), everywhere));
    EXPECT_FALSE(first.CollideRect(blownUp(0, 0, 0), {-1e10f, -1e10f, 0, 1e10f}));
}

TEST_F(SinglePixels, CountOnlyWhatTheSpritesShow) {
    const MaskPose pose = PoseAt(0, 0), touching = PoseAt(1, 2), apart = PoseAt(5, 5);
    EXPECT_FALSE(first.PreciseCollision(pose, second, apart));

    // The test ends where the boxes end.
    MaskPose narrow = pose;
    narrow.box = {-1, -1, 1, 5};
    EXPECT_FALSE(first.PreciseCollision(narrow, second, touching));

    for (auto flatten : {&MaskPose::xScale, &MaskPose::yScale}) {
        MaskPose flat = pose;
        flat.*flatten = 0;
        EXPECT_FALSE(first.PreciseCollision(flat, second, touching));
        EXPECT_FALSE(first.PreciseCollisionInclusive(flat, second, touching));
    }

    // Fewer masks than frames take turns, also before the first frame.
    first.masks.count = 2;
    first.masks.pixels.resize(2 * first.masks.Size());
    for (int frame : {0, 2, -2, 1, 3, -1}) {
        MaskPose other = pose;
        other.frame = frame;
        EXPECT_EQ(first.PreciseCollision(other, second, touching), frame % 2 == 0) << frame;
    }

    // A sprite that is not precise is as solid as its box.
    first.precise = false;
    first.bbox = {5, 5, 5, 5}; // the pixel at (4, 4) of the room
    EXPECT_TRUE(first.PreciseCollision(pose, second, PoseAt(4, 4)));
    EXPECT_FALSE(first.PreciseCollision(pose, second, PoseAt(3, 4)));
    EXPECT_TRUE(first.PreciseCollision(PoseAt(0, 0, 1, 1, 180), second, PoseAt(-5, -5)));

    first.frameCount = 0;
    EXPECT_FALSE(first.PreciseCollision(pose, second, touching));
    EXPECT_FALSE(first.PreciseCollisionInclusive(pose, second, touching));
}

// Two sprites touch where both say that they are solid at the same pixel. No pixel lies just between two of a
// mask, where rounding would decide.
TEST(PreciseCollision, AgreesWithEveryPixelAskedAlone) {
    std::mt19937 random(4711);
    const auto oneOf = [&](std::initializer_list<float> choices) {
        return choices.begin()[random() % choices.size()];
    };
    int touching = 0, apart = 0;
    for (int round = 0; round < 400; ++round) {
        CSprite sprites[2];
        MaskPose poses[2];
        for (int i = 0; i < 2; ++i) {
            SetMasks(sprites[i], {Rows(16, std::string(12, '.'))});
            for (uint8_t& pixel : sprites[i].masks.pixels)
                pixel = random() % 12 == 0;
            sprites[i].xOrigin = int(random() % 12);
            poses[i] = PoseAt(oneOf({0.25f, 3.25f, 9.25f}), oneOf({0.25f, -3.75f, 7.25f}),
                              oneOf({1, 1, -1, 2, 0.7f}), oneOf({1, 1, -1.5f}),
                              round % 2 ? oneOf({0, 90, 180, 33, 211}) : 0);
        }
        bool expected = false;
        for (int y = -45; y < 45 && !expected; ++y)
            for (int x = -45; x < 45 && !expected; ++x)
                expected = sprites[0].CollidePoint(poses[0], x, y) && sprites[1].CollidePoint(poses[1], x, y);
        for (MaskPose& pose : poses)
            pose.box = {-45, -45, 45, 45};
        EXPECT_EQ(sprites[0].PreciseCollision(poses[0], sprites[1], poses[1]), expected) << round;
        ++(expected ? touching : apart);
    }
    EXPECT_GT(std::min(touching, apart), 50);
}

TEST_F(SinglePixels, MeetShapes) {
    const auto touches = [this](const MaskPose& pose, int x1, int y1, int x2, int y2) {
        const SpriteBox box{float(x1), float(y1), float(x2), float(y2)};
        return std::string(first.CollideRect(pose, box) ? "r" : "") +
               (first.CollideEllipse(pose, box) ? "e" : "") +
               (first.CollideLine(pose, x1, y1, x2, y2) ? "l" : "");
    };
    // The solid pixel lies at (11, 12).
    const MaskPose pose = PoseAt(10, 10);
    EXPECT_EQ(touches(pose, 0, 0, 30, 30), "re");
    EXPECT_EQ(touches(pose, 0, 1, 30, 31), "rel");  // the line goes through it, column by column
    EXPECT_EQ(touches(pose, 10, 0, 12, 24), "rel"); // row by row
    EXPECT_EQ(touches(pose, 10, 24, 12, 0), "l");   // upwards
    EXPECT_EQ(touches(pose, 11, 12, 31, 32), "rl"); // it is the corner that the ellipse leaves free
    EXPECT_EQ(touches(pose, 12, 0, 30, 30), "");
    EXPECT_TRUE(first.CollideLine(pose, 0, 12, 30, 12));
    EXPECT_TRUE(first.CollideLine(pose, 11, 30, 11, 0));
    EXPECT_FALSE(first.CollideLine(pose, 12, 30, 12, 0));
    EXPECT_TRUE(first.CollidePoint(pose, 11, 12));
    EXPECT_FALSE(first.CollidePoint(pose, 12, 12));

    // Turned left and twice as wide it covers (12, 6) and (12, 7).
    const MaskPose turned = PoseAt(10, 10, 2, 1, 90);
    for (int y = 4; y < 10; ++y) {
        const bool solid = y == 6 || y == 7;
        EXPECT_EQ(touches(turned, 0, y, 30, y), solid ? "rl" : "") << y;
        EXPECT_EQ(first.CollidePoint(turned, 12, y), solid) << y;
    }

    EXPECT_EQ(touches(PoseAt(10, 10, 0, 1), 0, 0, 30, 30), "");
    first.FreeMasks();
    EXPECT_EQ(touches(pose, 0, 1, 30, 30), "rel") << "the boxes have met already";
    first.frameCount = 0;
    EXPECT_EQ(touches(pose, 0, 1, 30, 30), "");
}

// Nine-slice settings are a script object, whose prototype must not be left to the next test.
using ScaledBoxes = ObjectWorld;

TEST_F(ScaledBoxes, FollowTheInstanceAndTheSlices) {
    CSprite sprite;
    sprite.width = 10;
    sprite.height = 10;
    sprite.xOrigin = 4;
    const auto across = [&sprite](float left, float right, float scale) {
        sprite.bbox = {left, 0, right, 9};
        const SpriteBox box = sprite.ScaleBBox(scale, 1);
        return std::pair(box.left, box.right);
    };
    EXPECT_EQ(across(0, 9, 2), std::pair(-8.0f, 12.0f));
    EXPECT_EQ(across(1, 9, 1.25f), std::pair(-3.75f, 7.5f));
    EXPECT_EQ(across(1, 9, -1.25f), std::pair(-7.5f, 3.0f)) << "the mirrored edge becomes a whole number";
    {
        const Boxes inclusive(true);
        EXPECT_EQ(across(0, 9, 2), std::pair(-8.0f, 11.0f));
    }

    CNineSliceData slices;
    slices.left = slices.right = 3;
    slices.enabled = true;
    sprite.nineSlice = &slices;
    EXPECT_EQ(across(0, 9, 2), std::pair(-8.0f, 12.0f));
    EXPECT_EQ(across(2, 5, 2), std::pair(-6.0f, 5.5f)) << "edges inside a slice keep their distance";
    EXPECT_EQ(across(0, 9, 0.25f), std::pair(-1.0f, 1.5f)) << "smaller than a slice";
    slices.enabled = false;
    EXPECT_EQ(across(2, 5, 2), std::pair(-4.0f, 4.0f));
    sprite.nineSlice = nullptr;
}
