// The animation library by itself.
#include <algorithm>
#include <fstream>
#include <sstream>

#include <gmock/gmock.h>

#include "skeleton/runtime/animation_state.h"
#include "skeleton/walker.h"
#include "support/data_folder.h"

using namespace rig;

namespace {

SkeletonData Read(const std::string& json, const std::string& atlas = WALKER_ATLAS) {
    Unplayed unplayed;
    SkeletonData data = ReadSkeletonData(json, ReadAtlas(atlas, unplayed), unplayed);
    EXPECT_THAT(unplayed, testing::IsEmpty());
    return data;
}

std::string Replaced(std::string text, const std::string& old, const std::string& with) {
    return text.replace(text.find(old), old.size(), with);
}

} // namespace

TEST(SkeletonTexts, TheExampleOfTheReadmeIsRead) {
    std::stringstream file;
    file << std::ifstream(Test_DataFolder() + "/../../../src/skeleton/README.md").rdbuf();
    const auto block = [text = file.str()](const std::string& kind) {
        const size_t start = text.find("```" + kind) + kind.size() + 4;
        return text.substr(start, text.find("```", start) - start);
    };
    EXPECT_EQ(Read(block("json"), block("atlas")).animations.at(0).duration, 1);
}

TEST(SkeletonTexts, DamageEndsInAMessageThatTellsWhere) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"\"rest\": {}}", "", "skeleton: "},
        {"\"parent\": \"root\"", "\"parent\": \"tip\"",
         "bones/1/parent: there is no earlier bone named \"tip\""},
        {"\"name\": \"neck\"", "\"name\": \"hip\"", "bones/2: a name of its own"},
        {"\"y\": 10", "\"y\": 1e99", "bones/1/y: a number is expected"},
        {"800000", "80000g", "slots/2/dark: a colour"},
        {"2,5,4]", "2,6,4]", "triangles: a whole number below 6"},
        {"2,5,4]", "2,5]", "triangles: three numbers"},
        {"[1, 3,0,3,1", "[1, 5,0,3,1", "vertices: a whole number below 5"},
        {"1, 4,12,-3,1]", "2, 4,12,-3,1]", "vertices: a whole number below 2"},
        {"[-6,0, 6,0, ", "[", "box: at least three points"},
        {"\"path\": \"coat\"", "\"path\": \"cape\"", "no region in the atlas named \"cape\""},
        {"\"time\": 0.25", "\"time\": 0.75", "rotate/2: times begin at 0 and never go back"},
        {"\"rest\": {}", R"("rest": {"drawOrder": [{"offsets": [{"slot": "tail", "offset": -1}]}]})",
         "cannot go there"},
        {"bounds: 1, 1, 12, 20", "bounds: 1, -1, 12, 20", "atlas, line 4: four numbers"},
        {"  bounds: 1, 24, 24, 6\n", "", "the region tail has no size"},
        {"walker.png\n", "", "atlas, line 1: a setting comes before"},
    };
    for (const auto& [old, with, message] : cases) {
        const bool inAtlas = std::string(WALKER_JSON).find(old) == std::string::npos;
        const std::string json = inAtlas ? WALKER_JSON : Replaced(WALKER_JSON, old, with);
        const std::string atlas = inAtlas ? Replaced(WALKER_ATLAS, old, with) : WALKER_ATLAS;
        EXPECT_THAT([&] { Read(json, atlas); },
                    testing::ThrowsMessage<DamagedText>(testing::HasSubstr(message)));
    }
}

TEST(SkeletonAnimations, EaseStepLayerAndReorder) {
    const SkeletonData data = Read(Replaced(WALKER_JSON, "\"rest\": {}", R"("test": {
        "bones": {"hip": {"translate": [{"curve": [0.5, 0, 1, 0.5]}, {"time": 1, "x": 8}],
                          "scale": [{"x": 2, "curve": "stepped"}, {"time": 1}]},
                  "tip": {"rotate": [{"value": 5}]}},
        "drawOrder": [{"time": 0.4, "offsets": [{"slot": "tail", "offset": 3}]}]})"));
    Skeleton skeleton(data);
    AnimationState state(skeleton);
    std::vector<PassedEvent> events;
    state.SetAnimation(0, *Find(data.animations, "walk"));
    state.SetAnimation(1, *Find(data.animations, "test"));
    state.Update(0.6875); // where the curve is at its middle
    state.Apply(events);
    EXPECT_NEAR(skeleton.bones[1].local.x, 2.5, 0.01);
    EXPECT_EQ(skeleton.bones[1].local.scaleX, 2);
    EXPECT_EQ(skeleton.bones[4].local.rotation, 5) << "the higher track has the last word";
    EXPECT_THAT(skeleton.drawOrder, testing::ElementsAre(1, 2, 3, 0, 4));
    EXPECT_EQ(events.size(), 3u) << "a round and a bit";

    state.ClearTrack(1);
    state.Apply(events);
    EXPECT_EQ(skeleton.bones[1].local.x, 0);
    EXPECT_NEAR(skeleton.bones[4].local.rotation, 67.5, 0.01);
    EXPECT_THAT(skeleton.drawOrder, testing::ElementsAre(0, 1, 2, 3, 4));
    EXPECT_EQ(events.size(), 3u);
}

TEST(SkeletonBones, TakeFromTheirParentsWhatTheirModeSays) {
    for (const auto& [mode, xAxis] : {std::pair("normal", Point{0, -2}),
                                      {"onlyTranslation", {1, 0}},
                                      {"noRotation", {2, 0}},
                                      {"noScale", {0, -1}}}) {
        const SkeletonData data = Read(Replaced(R"({"bones": [{"name": "a", "rotation": 90, "scaleX": 2},
            {"name": "b", "parent": "a", "x": 5, "transform": "MODE"}]})",
                                                "MODE", mode));
        const Affine world = Skeleton(data).bones[1].world;
        EXPECT_NEAR(world.origin.y, -10, 1e-4) << mode;
        EXPECT_NEAR(world.a, xAxis.x, 1e-4) << mode;
        EXPECT_NEAR(world.c, xAxis.y, 1e-4) << mode;
    }
}

TEST(SkeletonClipping, KeepsTheAreaOfAnyPolygon) {
    std::vector<Point> comb = {{0, 0}, {5, 0}, {5, 4}, {4, 4}, {4, 1}, {3, 1},
                               {3, 4}, {2, 4}, {2, 1}, {1, 1}, {1, 4}, {0, 4}};
    const TexturedPoint large[] = {{{-9, -9}}, {{99, -9}}, {{-9, 99}}};
    for (int round = 0; round < 24; ++round) {
        std::rotate(comb.begin(), comb.begin() + 1, comb.end());
        if (round == 12) std::ranges::reverse(comb);
        Clipper clipper;
        clipper.Start(comb);
        std::vector<TexturedPoint> kept;
        clipper.Clip(large, kept);
        float area = 0;
        for (size_t i = 0; i < kept.size(); i += 3)
            area += Turn(kept[i].position, kept[i + 1].position, kept[i + 2].position) / 2;
        EXPECT_NEAR(area, 14, 0.01) << round;
    }
}
