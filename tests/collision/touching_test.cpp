// Where boxes lie, and what touches an instance, with both kinds of edges.
#include <gmock/gmock.h>

#include <functional>

#include "collision/bounding_boxes.h"
#include "collision/collision_world.h"
#include "sprite/nine_slice/nine_slice.h"

namespace {

struct Pose {
    const char* name;
    float x = 0, y = 0;
    float xScale = 1, yScale = 1;
    float angle = 0;
};

void Take(CInstance* instance, const Pose& pose) {
    instance->SetPosition(pose.x, pose.y);
    instance->SetImageXScale(pose.xScale);
    instance->SetImageYScale(pose.yScale);
    instance->SetImageAngle(pose.angle);
}

void ExpectBox(CInstance* instance, const SpriteBox& expected, const char* name) {
    Compute_BoundingBox(instance, true);
    constexpr float NEAR = 0.0001f;
    EXPECT_NEAR(instance->bbox_left, expected.left, NEAR) << name;
    EXPECT_NEAR(instance->bbox_top, expected.top, NEAR) << name;
    EXPECT_NEAR(instance->bbox_right, expected.right, NEAR) << name;
    EXPECT_NEAR(instance->bbox_bottom, expected.bottom, NEAR) << name;
}

} // namespace

using Boxes = CollisionWorld;

TEST_F(Boxes, FollowPositionScaleAndAngle) {
    const int sprite = Draw(32, 32);
    Sprite_Get(sprite)->xOrigin = 8;
    CInstance* instance = Place(NewObject(sprite), 0, 0);
    struct Case {
        Pose pose;
        SpriteBox exact, wholePixels;
    };
    const Case cases[] = {
        {{"as it is", 18, 20}, {10, 20, 42, 52}, {10, 20, 41, 51}},
        {{"between two pixels", 18.5, 21.5}, {10.5, 21.5, 42.5, 53.5}, {10, 22, 41, 53}},
        {{"mirrored and wide", 100, 0, -2, 1}, {52, 0, 116, 32}, {52, 0, 115, 31}},
        {{"upside down", 8, 100, 1, -1}, {0, 68, 32, 100}, {0, 68, 31, 99}},
        {{"turned left", 100, 200, 1, 1, 90}, {100, 176, 132, 208}, {100, 176, 131, 207}},
        {{"turned half left", 100, 100, 1, 1, 45},
         {94.3431f, 83.0294f, 139.598f, 128.2843f},
         {94, 83, 139, 127}},
        {{"without a width", 50, 0, 0, 1}, {50, 0, 50, 32}, {50, 0, 49, 31}},
    };
    for (const Case& test : cases) {
        Take(instance, test.pose);
        InclusiveBBoxCollision = false;
        ExpectBox(instance, test.exact, test.pose.name);
        InclusiveBBoxCollision = true;
        ExpectBox(instance, test.wholePixels, test.pose.name);
    }

    instance->SetSpriteIndex(-1);
    ExpectBox(instance, {50, 0, 50, 0}, "no sprite");
    EXPECT_FALSE(Instance_CollidePoint(*instance, 50, 0, false));
}

TEST_F(Boxes, OfNineSlicesKeepTheirBorders) {
    const int sprite = Draw(32, 32);
    Sprite_Get(sprite)->bbox = {4, 4, 27, 27};
    auto* slices = new CNineSliceData;
    slices->enabled = true;
    slices->left = slices->top = slices->right = slices->bottom = 8;
    Sprite_Get(sprite)->SetNineSlice(slices);
    CInstance* instance = Place(NewObject(sprite), 100, 0);
    for (bool inclusive : {false, true}) {
        InclusiveBBoxCollision = inclusive;
        const float last = inclusive ? 1 : 0;
        Take(instance, {"stretched", 100, 0, 2, 2});
        ExpectBox(instance, {104, 4, 160 - last, 60 - last}, "stretched");
        Take(instance, {"turned", 100, 100, 2, 2, 90});
        ExpectBox(instance, {104, 40, 160 - last, 96 - last}, "turned");
    }
}

// --- what touches ------------------------------------------------------------------------------------------

namespace {

// The whole pixels, of those around an instance at (100, 100), that a test hits: "from x..x, y..y".
std::string Scan(const std::function<bool(float x, float y)>& hits) {
    int left = 1000, top = 1000, right = -1, bottom = -1, count = 0;
    for (int y = 80; y < 120; ++y)
        for (int x = 80; x < 120; ++x) {
            if (!hits(float(x), float(y))) continue;
            left = std::min(left, x);
            top = std::min(top, y);
            right = std::max(right, x);
            bottom = std::max(bottom, y);
            ++count;
        }
    const std::string area = std::to_string(left) + ".." + std::to_string(right) + ", " +
                             std::to_string(top) + ".." + std::to_string(bottom);
    return count == (right - left + 1) * (bottom - top + 1) ? area : area + " in part";
}

} // namespace

class Touching : public CollisionWorld {
  protected:
    Touching() {
        quarter = Draw({{"####....", "####....", "####....", "####....", "........", "........", "........",
                         "........"}});
        instance = Place(NewObject(quarter), 100, 100);
        dot = Place(NewObject(Draw(1, 1)), 0, 0);
    }

    // What each test hits, one line for all that agree.
    std::string ScanAll() {
        const std::pair<const char*, std::function<bool(float, float)>> tests[] = {
            {"instance",
             [&](float x, float y) {
                 dot->SetPosition(x, y);
                 EXPECT_EQ(Collision_Instance(instance, dot, true), Collision_Instance(dot, instance, true));
                 return Collision_Instance(instance, dot, true);
             }},
            {"point", [&](float x, float y) { return Instance_CollidePoint(*instance, x, y, true); }},
            {"rectangle",
             [&](float x, float y) { return Instance_CollideRectangle(*instance, x, y, x, y, true); }},
            {"line", [&](float x, float y) { return Instance_CollideLine(*instance, x, y, x, y, true); }},
            {"ellipse",
             [&](float x, float y) { return Instance_CollideEllipse(*instance, x, y, x, y, true); }},
        };
        std::string all, last;
        for (const auto& [name, test] : tests) {
            const std::string area = Scan(test);
            if (area != last) all += (all.empty() ? "" : "; ") + area;
            last = area;
        }
        return all;
    }

    int quarter;
    CInstance* instance;
    CInstance* dot;
};

TEST_F(Touching, GoesByBoxTurnedBoxOrMask) {
    enum Kind { BOX, MASK, TURNED_BOX };
    struct Case {
        Kind kind;
        Pose pose;
        const char* exact;
        const char* wholePixels;
    };
    const Case cases[] = {
        {BOX, {"plain", 100, 100}, "100..107, 100..107", "100..107, 100..107"},
        {BOX, {"mirrored and large", 100, 100, -2, 1}, "84..99, 100..107", "84..99, 100..107"},
        {BOX, {"turned left", 100, 100, 1, 1, 90}, "100..107, 92..99", "100..107, 92..99"},
        // The dot reaches into the pixel before the edge, a point does not.
        {BOX, {"between", 100.5, 100.5}, "100..108, 100..108; 101..108, 101..108", "100..107, 100..107"},
        {MASK, {"plain", 100, 100}, "100..103, 100..103", "100..103, 100..103"},
        {MASK, {"mirrored", 100, 100, -1, 1}, "96..99, 100..103", "96..99, 100..103"},
        {MASK, {"upside down", 100, 100, 1, -1}, "100..103, 96..99", "100..103, 96..99"},
        {MASK, {"large", 100, 100, 2, 2}, "100..107, 100..107", "100..107, 100..107"},
        // Whole pixels are turned by their corners.
        {MASK, {"turned left", 100, 100, 1, 1, 90}, "100..103, 96..99", "100..103, 97..99; 100..103, 96..99"},
        {MASK, {"turned round", 100, 100, 1, 1, 180}, "96..99, 96..99", "97..99, 97..99; 96..99, 96..99"},
        {TURNED_BOX, {"plain", 100, 100}, "100..107, 100..107", "100..107, 100..107"},
        {TURNED_BOX,
         {"turned half left", 100, 100, 1, 1, 45},
         "100..111, 94..105 in part; 101..110, 95..104 in part",
         "100..110, 94..105 in part; 101..110, 95..104 in part"},
    };
    for (const Case& test : cases) {
        Sprite_Get(quarter)->precise = test.kind == MASK;
        Sprite_Get(quarter)->rotatedMask = test.kind == TURNED_BOX;
        Take(instance, test.pose);
        for (bool inclusive : {false, true}) {
            InclusiveBBoxCollision = inclusive;
            instance->MarkShapeChanged();
            EXPECT_EQ(ScanAll(), inclusive ? test.wholePixels : test.exact)
                << test.kind << " " << test.pose.name << " " << inclusive;
        }
    }
}

TEST_F(Touching, HasSharpEdges) {
    Take(instance, {"plain", 10, 20});
    EXPECT_TRUE(Instance_CollidePoint(*instance, 17.9f, 27.9f, false));
    EXPECT_FALSE(Instance_CollidePoint(*instance, 18, 25, false));
    dot->SetPosition(18, 25);
    EXPECT_FALSE(Collision_Instance(instance, dot, true));
    InclusiveBBoxCollision = true; // the last pixel is 17, all of it
    instance->MarkShapeChanged();
    EXPECT_TRUE(Instance_CollidePoint(*instance, 17.9f, 27.9f, false));
    EXPECT_FALSE(Instance_CollidePoint(*instance, 18, 25, false));
}

TEST_F(Touching, ShapesOfAllKinds) {
    using Collide = bool (*)(CInstance&, float, float, float, float, bool);
    constexpr Collide RECTANGLE = Instance_CollideRectangle, LINE = Instance_CollideLine,
                      ELLIPSE = Instance_CollideEllipse;
    struct Case {
        Collide collide;
        float x1, y1, x2, y2;
        const char* touches; // its box, mask, and its box when that is turned by 45 degrees
    };
    const Case cases[] = {
        {RECTANGLE, 106, 106, 130, 130, "box "},
        {RECTANGLE, 80, 80, 101, 101, "box mask turned "},
        {RECTANGLE, 80, 80, 99, 120, ""},
        {RECTANGLE, 108, 80, 120, 97, "turned "}, // touches the turned box's own box only
        {RECTANGLE, 110, 80, 120, 96, ""},
        {LINE, 98, 110, 110, 98, "box turned "}, // past the solid part
        {LINE, 98, 107, 107, 98, "box mask turned "},
        {LINE, 98, 90, 98, 130, ""},
        {LINE, 80, 101, 300, 101, "box mask turned "},
        {LINE, 103, 60, 103, 90, ""},
        {ELLIPSE, 105, 105, 125, 125, "box "},
        {ELLIPSE, 106, 106, 126, 126, ""}, // only its rectangle reaches the corner
        {ELLIPSE, 90, 90, 103, 103, "box mask turned "},
        {ELLIPSE, 101, 60, 101.2f, 140, "box mask turned "}, // as flat as a line
    };
    for (const Case& test : cases) {
        const auto touches = [&](bool precise) {
            const bool hit = test.collide(*instance, test.x1, test.y1, test.x2, test.y2, precise);
            EXPECT_EQ(test.collide(*instance, test.x2, test.y2, test.x1, test.y1, precise), hit)
                << "backwards";
            return hit;
        };
        Sprite_Get(quarter)->precise = true;
        Take(instance, {"plain", 100, 100});
        instance->MarkShapeChanged();
        std::string found = touches(false) ? "box " : "";
        found += touches(true) ? "mask " : "";
        Sprite_Get(quarter)->precise = false;
        Sprite_Get(quarter)->rotatedMask = true;
        Take(instance, {"turned", 100, 100, 1, 1, 45});
        found += touches(true) ? "turned " : "";
        Sprite_Get(quarter)->rotatedMask = false;
        EXPECT_EQ(found, test.touches) << test.x1 << " " << test.y1 << " " << test.x2 << " " << test.y2;
    }
}

TEST_F(Touching, NeedsALivingInstanceWithFrames) {
    dot->SetPosition(100, 100);
    instance->Deactivate();
    EXPECT_TRUE(Collision_Instance(instance, dot, true)) << "others leave it out";
    EXPECT_FALSE(Collision_Instance(instance, instance, true));
    Sprite_Get(quarter)->frameCount = 0;
    EXPECT_FALSE(Collision_Instance(instance, dot, true) ||
                 Instance_CollidePoint(*instance, 100, 100, false));
    Sprite_Get(quarter)->frameCount = 1;
    dot->Destroy();
    EXPECT_FALSE(Collision_Instance(instance, dot, true) || Instance_CollidePoint(*dot, 100, 100, false));
    instance->SetPosition(NAN, 100);
    EXPECT_FALSE(Instance_CollideRectangle(*instance, 0, 0, 1000, 1000, false));
}
