#include <gmock/gmock.h>
#include <zlib.h>

#include "core/byte_stream.h"
#include "files/load_save.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/textures/textures.h"
#include "packer/vector_data.h"
#include "sprite/sprites.h"
#include "sprite/vector/vector_reading.h"
#include "support/data_folder.h"
#include "support/function_cases.h"
#include "support/shown_game.h"

namespace {

packer::VectorShape Box(float left, float top, float right, float bottom, packer::VectorShape look = {}) {
    look.corners = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    return look;
}

// The first frame has every kind of fill. In the second a diamond masks two bars, of which a narrow mask cuts
// one further, and a last bar lies over both.
packer::Sprite Badge() {
    const std::vector<std::pair<float, float>> diamond = {{20, 2}, {38, 20}, {20, 38}, {2, 20}};
    return {
        .name = "spr_badge",
        .originX = 20,
        .originY = 20,
        .collision = packer::CollisionShape::precise,
        .shapes = {{Box(0, 0, 20, 20, {.gradient = {0xFF0000FF, 0xFFFF0000}}),
                    Box(20, 0, 40, 20, {.gradient = {0xFFFFFFFF, 0xFF008000}, .radial = true}),
                    Box(0, 20, 20, 40, {.picture = packer::DrawPicture({"yy44", "yy44", "44yy", "44yy"})}),
                    {.corners = {{30, 24}, {38, 38}, {22, 38}}, .colour = 0xFFFF00FF, .lineWidth = 1}},
                   {{.corners = diamond, .masks = 3},
                    Box(0, 0, 40, 20, {.colour = 0xFF0000FF}),
                    Box(14, 0, 26, 40, {.masks = 1}),
                    Box(0, 20, 40, 40, {.colour = 0xFF00FF00}),
                    Box(0, 18, 40, 22, {.colour = 0xFFFF8000})}}};
}

packer::GameBuilder BadgeGame() {
    packer::GameBuilder game;
    game.sprites = {Badge()};
    game.rooms = {{.name = "room", .width = 260, .height = 150}};
    return game;
}

} // namespace

TEST(VectorSprites, AreShownWithMasksAndSoftEdges) {
    packer::GameBuilder description = BadgeGame();
    description.objects = {
        {.name = "obj_badge",
         .sprite = "spr_badge",
         .events = {{"Create", "push.i.e 0\npop.v.i self.image_speed"}}},
        {.name = "obj_painter",
         .events = {{"Draw", CallCode("draw_sprite", {"0", "1", "125", "25"}) +
                                 CallCode("draw_sprite_stretched", {"0", "0", "150", "5", "100", "40"}) +
                                 CallCode("draw_enable_swf_aa", {"1"}) +
                                 CallCode("draw_sprite_ext",
                                          {"1", "0", "190", "100", "1.5", "1.5", "20", "16777215", "1"}) +
                                 CallCode("draw_enable_swf_aa", {"0"})}}}};
    description.rooms[0].layers = {
        {.name = "Instances", .instances = {{"obj_badge", 25, 25}, {"obj_painter"}}},
        {.name = "Sprites",
         .sprites = {{.sprite = "spr_badge", .x = 75, .y = 25, .scaleY = -1, .imageIndex = 1, .speed = 0},
                     {.sprite = "spr_badge",
                      .x = 70,
                      .y = 100,
                      .scaleX = 1.5f,
                      .scaleY = 1.5f,
                      .angle = 20,
                      .speed = 0}}}};
    ShownGame game(description);
    std::vector<uint8_t> file = packer::EncodeVectorData(Badge());
    game.Put("badge.WZS", file);
    file.resize(file.size() / 2);
    game.Put("half.wzs", file);
    EXPECT_THAT(LogOf([] {
                    Check({{"sprite_add", {"half.wzs", 1, 0, 0, 0, 0}, "-1"}});
                }),
                testing::HasSubstr("half.wzs is damaged"));
    Check(
        {{"sprite_add", {"badge.WZS", 1, 0, 0, 20, 20}, "1"},
         {"sprite_get_number", {1}, "2"},
         {"sprite_prefetch_multi", {ArrayOf({1, 0})}, "-1"},
         {"sprite_duplicate", {1}, "error: sprite_duplicate: not supported for vector sprites"},
         {"sprite_merge",
          {0, 1},
          "error: sprite_merge: not supported for vector sprites - destination sprite is a vector sprite"}});
    game.Frames(2);
    EXPECT_TRUE(MatchesStored(game.TakePicture(), "vectors"));
}

TEST(VectorSprites, ChangeColoursAndLeaveTheStateAsItWas) {
    PlayedGame game(BadgeGame());
    CSprite& sprite = *Sprite_Get(0);
    auto* recorder = static_cast<GpuRecorder*>(GR_Device());
    recorder->recording = true;
    const auto draw = [&](int frame) {
        sprite.DrawVector(frame, 0, 0, 0, 0, 2, 2, 0, 0xFFFFFF, 1.2f);
        VertexBuilder_Flush();
        return std::exchange(recorder->draws, {}).back().As<ColourVertex>();
    };
    RenderStates.SetRenderState(RS_STENCIL_REFERENCE, 9);
    RenderStates.SetSamplerState(0, SS_ADDRESS_U, 1);
    const auto before = RenderStates.DebugState();
    draw(0);
    PlacedObject& bar = sprite.vector->timeline.frames[1].objects.back();
    bar.colourMultiply = {128, 256, 256, 256};
    bar.colourAdd = {0, -300, 40, 30};
    VectorEdges = {true, 0.5f};
    const auto corners = draw(-1);
    EXPECT_EQ(RenderStates.DebugState(), before);
    EXPECT_EQ(RenderStates.GetSamplerState(0, SS_ADDRESS_U), 1);
    ASSERT_EQ(corners.size(), 4 * 6 + 6u);
    EXPECT_EQ(corners[0].colour, 0xFF7F0028);
    EXPECT_EQ(corners[2].colour, 0x007F0028u) << "the soft edge differs in nothing but its alpha";
    EXPECT_NEAR(corners[0].y - corners[2].y, 0.5, 0.01) << "whatever the scale";

    VectorEdges = {};
    sprite.DrawTiled(1, 5, 5, 1, 1, true, false, 0, 0, 100, 100, 0xFFFFFF, 1);
    VertexBuilder_Flush();
    EXPECT_NEAR(recorder->draws.back().As<ColourVertex>()[0].x, 105, 0.01) << "the fourth in the row";
}

// Walls touch nobody who stands beside them.
TEST(VectorSprites, CollideByThePixelsInsideTheirEdges) {
    using testing::ElementsAre;
    const struct {
        packer::VectorShape shape;
        std::vector<float> box; // left, top, right, bottom
    } cases[] = {{Box(0, 0, 40, 20), {0, 0, 39, 19}},
                 {Box(-4, 8.5f, 3.5f, 10), {-4, 8, 3, 9}},
                 {Box(10.2f, 0, 10.8f, 40), {10, 0, 10, 39}},
                 {Box(5, 5, 5, 9), {5, 5, 5, 8}}, // as thin as that it still has a place
                 {Box(2, 2, 8, 8, {.lineWidth = 1}), {1, 1, 8, 8}}};
    packer::GameBuilder description;
    description.rooms = {{.name = "room"}};
    for (auto collision : {packer::CollisionShape::rectangle, packer::CollisionShape::precise})
        for (const auto& one : cases)
            description.sprites.push_back({.name = "spr" + std::to_string(description.sprites.size()),
                                           .collision = collision,
                                           .shapes = {{one.shape}}});
    description.sprites.push_back({.name = "spr_foot",
                                   .boxMode = packer::BoxMode::manual,
                                   .box = {10, 30, 20, 39},
                                   .shapes = {{Box(0, 0, 40, 40)}}});
    ShownGame game(description);
    const auto boxOf = [](const CSprite& sprite) {
        return std::vector{sprite.bbox.left, sprite.bbox.top, sprite.bbox.right, sprite.bbox.bottom};
    };
    const int footIndex = Sprite_Count() - 1;
    for (int i = 0; i < footIndex; ++i) {
        const std::vector<float>& box = cases[size_t(i) % std::size(cases)].box;
        EXPECT_EQ(boxOf(*Sprite_Get(i)), box) << i;
        Call("sprite_set_offset", {i, 3, 3});
        EXPECT_EQ(boxOf(*Sprite_Get(i)), box) << i;
        game.Put("shape.wzs", packer::EncodeVectorData(description.sprites[size_t(i)]));
        const auto added = int32_t(Call("sprite_add", {"shape.wzs", 1, 0, 0, 0, 0}).real);
        EXPECT_EQ(boxOf(*Sprite_Get(added)), box) << i;
    }

    const CSprite& foot = *Sprite_Get(footIndex);
    EXPECT_THAT(boxOf(foot), ElementsAre(10, 30, 20, 39));
    EXPECT_EQ(foot.width, 40);
    EXPECT_EQ(foot.cullRadius, 56) << "all of it is seen";
}

TEST(VectorSprites, TakeTheAlphaOfAJpegFromBesideIt) {
    constexpr int WITH_ALPHA = 2, WIDTH = 16, HEIGHT = 8;
    PlayedGame game(BadgeGame());
    const auto jpeg = LoadSave_ReadWholeFile(Test_DataFolder() + "/two_colours.jpg").value();
    std::vector<uint8_t> alpha(WIDTH * HEIGHT, 255), packed(compressBound(alpha.size()));
    alpha[1] = 64;
    uLongf length = packed.size();
    ASSERT_EQ(compress(packed.data(), &length, alpha.data(), alpha.size()), Z_OK);
    CStream data;
    for (size_t size : {jpeg.size(), size_t(length), size_t(0)})
        data.WriteInt(int32_t(size));
    data.WriteBytes(jpeg.data(), int32_t(jpeg.size()));
    data.WriteBytes(packed.data(), int32_t(length));
    data.WriteInt(0); // fills the last word

    VectorItem item;
    item.bitmapKind = WITH_ALPHA;
    ByteReader reader(data.GetData(), size_t(data.GetPosition()), "picture");
    VectorBitmap_Read(item, reader, {});
    const auto pixels = GR_Texture_ReadPixels(GR_Texture_GetTexture(item.texture.Id()), 0, 0, WIDTH, HEIGHT);
    ASSERT_TRUE(pixels);
    EXPECT_EQ(pixels[0] >> 24, 255u);
    EXPECT_EQ(pixels[1] >> 24, 64u);
}

TEST(VectorSprites, TakeFillsFromPagesAndLeaveOutWhatCannotBeDrawn) {
    packer::GameBuilder description = BadgeGame();
    description.sprites[0].shapes = {{Box(0, 0, 2, 2, {.picture = packer::DrawPicture({"yy", "yy"})})}};
    description.sprites.push_back({.name = "spr_page", .frames = {packer::DrawPicture({"rr", "rr"})}});
    PlayedGame game(description);
    CSprite& sprite = *Sprite_Get(0);
    auto* recorder = static_cast<GpuRecorder*>(GR_Device());
    recorder->recording = true;
    const auto draw = [&] {
        recorder->draws.clear();
        sprite.DrawVector(0, 0, 0, 0, 0, 1, 1, 0, 0xFFFFFF, 1);
        VertexBuilder_Flush();
    };
    for (VectorItem& item : sprite.vector->items)
        item.pageEntry = 0;
    draw();
    EXPECT_TRUE(recorder->draws.empty()) << "it has no such entry";

    sprite.frameEntries = Sprite_Get(1)->frameEntries;
    draw();
    ASSERT_EQ(recorder->draws.size(), 1u);
    const auto corners = recorder->draws[0].As<TexturedVertex>();
    const TPageEntry& entry = *sprite.frameEntries[0];
    const TextureEntry& page = *GR_Texture_GetEntry(entry.texture);
    EXPECT_NEAR(corners[0].u / page.texelWidth, entry.x, 0.01);
    EXPECT_NEAR(corners[2].v / page.texelHeight, entry.y + 2, 0.01);

    const auto shape = std::ranges::find_if(sprite.vector->items,
                                            [](const VectorItem& item) { return !item.groups.empty(); });
    VectorMesh& area = shape->groups[0].subshapes[0].area;
    area.points.resize(65536);
    area.fringeOffsets.resize(65537);
    EXPECT_EQ(LogOf(draw), "");
    VectorEdges.on = true;
    EXPECT_EQ(LogOf(draw), "SWF subshape has too many aa verts!!\n");
    area.points.resize(65537);
    EXPECT_EQ(LogOf(draw), "SWF subshape has too many verts!!\n");
    EXPECT_TRUE(recorder->draws.empty());
}
