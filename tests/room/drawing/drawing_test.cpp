#include <gmock/gmock.h>

#include "graphics/builtin_tables.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/window/window_services.h"
#include "room/cameras/gui_transform.h"
#include "room/drawing/frame_drawing.h"
#include "room/drawing/room_drawing.h"
#include "room/layers/tilemaps.h"
#include "room/room_world.h"
#include "script/errors.h"
#include "script/methods.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/sprite_drawing.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"
#include "value/conversions.h"

using testing::HasSubstr;

namespace {

constexpr int WIDTH = 160, HEIGHT = 120;

packer::GameBuilder PictureGame() {
    packer::GameBuilder game;
    const packer::Picture flag = packer::DrawPicture(
        {"wrrrrrr", "wrryyrr", "wrrrrrr", "wggggg.", "w......", "w......", "w......", "w......"});
    game.sprites = {{.name = "spr_flag", .frames = {flag}, .originX = 0, .originY = 7},
                    {.name = "spr_wall", .frames = {packer::DrawPicture({"4444", "4555", "4555", "4555"})}}};
    // Five tiles, of which each shows at once how it is turned.
    packer::Picture tiles(40, 8);
    for (int tile = 1; tile < 5; ++tile)
        for (int y = 0; y < 8; ++y)
            for (int x = 0; x < 8; ++x)
                tiles.At(tile * 8 + x, y) = y < 2   ? 0xFFFFFFFF
                                            : x < 3 ? 0xFF0000FF
                                                    : 0xFF008000 + 0x200000 * tile;
    game.backgrounds = {
        {.name = "tiles", .picture = tiles, .tiles = packer::TileGrid{.width = 8, .height = 8}},
        {.name = "bck", .picture = packer::DrawPicture({"bb11", "b111", "1111"})}};
    game.objects = {{.name = "obj_flag", .sprite = "spr_flag"}, {.name = "obj_drawn", .sprite = "spr_flag"}};
    return game;
}

packer::Layer Walls(int depth = 1000) {
    return {.name = "Walls",
            .depth = depth,
            .background = packer::BackgroundElement{.sprite = "spr_wall", .tiledX = true, .tiledY = true}};
}

class RoomPictures : public RoomWorld {
  protected:
    RoomPictures() { Graphics_Start(Gpu_CreateOpenGL(), window.window, WIDTH, HEIGHT); }
    ~RoomPictures() override {
        Sprite_FreeAll();
        Graphics_End();
    }
    CRoom& EnterRoom(const packer::Room& room) {
        packer::GameBuilder game = PictureGame();
        game.layers = !room.layers.empty();
        game.rooms = {room};
        Load(game);
        Gui = {};
        ApplicationSurface = {};
        On(1, EVENT_DRAW, DRAW_NORMAL, [](CInstance* self) { // its own way to look
            GR_Draw_SetColour(0x00FFFF);
            GR_Draw_Circle(self->x, self->y, 6, false);
        });
        return Enter(0);
    }
    static Picture Draw() {
        DrawRoom();
        return Graphics_TakePicture(WIDTH, HEIGHT);
    }

    OffscreenWindow window{WIDTH, HEIGHT};
};

TEST_F(RoomPictures, EveryKindOfLayer) {
    packer::Room room{.name = "room", .width = WIDTH, .height = HEIGHT, .colour = 0x402000};
    packer::Tilemap map{"tiles",
                        4,
                        {1, 2, 3, 4, 1 | TILE_MIRROR, 1 | TILE_FLIP, 1 | TILE_ROTATE, 0,
                         1 | TILE_ROTATE | TILE_MIRROR, 1 | TILE_ROTATE | TILE_FLIP,
                         4 | TILE_MIRROR | TILE_FLIP, 9}};
    packer::Layer instances{.name = "Instances", .depth = 0},
        hidden = instances, tilemap{.name = "Map", .depth = 300}, assets{.name = "Assets", .depth = 200},
        shade{.name = "Shade", .depth = 100};
    tilemap.x = 10; // moves with its layer
    tilemap.y = 10;
    tilemap.tilemap = map;
    assets.tiles = {
        {.picture = "spr_flag", .x = 60, .y = 10, .width = 7, .height = 3, .scaleX = 3, .scaleY = 3},
        {.picture = "spr_flag", .x = 90, .y = 10, .left = 1, .top = 1, .width = 5, .height = 2}};
    assets.sprites = {{.sprite = "spr_flag", .x = 70, .y = 60, .scaleX = 3, .scaleY = 3, .angle = 30},
                      {.sprite = "spr_flag", .x = 100, .y = 60, .colour = 0x80FF8080}};
    shade.background = packer::BackgroundElement{.colour = 0x60FF0000};
    instances.instances = {{.object = "obj_flag", .x = 20, .y = 90},
                           {.object = "obj_drawn", .x = 50, .y = 90},
                           {.object = "obj_flag", .x = 80, .y = 100, .scaleX = 2, .scaleY = 2, .angle = -45}};
    hidden.name = "Hidden";
    hidden.visible = false;
    hidden.instances = {{.object = "obj_flag", .x = 130, .y = 90, .scaleX = 4, .scaleY = 4}};
    room.layers = {instances, hidden, shade, assets, tilemap, Walls()};
    room.layers.back().background->colour = 0xFFB0B0FF;
    room.layers.back().x = 2;
    EnterRoom(room);
    EXPECT_TRUE(MatchesStored(Draw(), "layers"));

    // A tileset that has lost a margin to the packer takes another way to the same picture.
    auto* entry = const_cast<TPageEntry*>(TexturePage_FindEntry(Background_Get(0)->GetTexture()));
    entry->targetHeight = --entry->sourceHeight;
    EXPECT_TRUE(MatchesStored(Draw(), "layers"));
}

// No event is running that could tell where to look.
TEST_F(RoomPictures, AnErrorNamesTheSpriteThatCannotBeCutAndItsLayer) {
    packer::Layer assets{.name = "Assets", .depth = 200};
    assets.tiles = {{.picture = "spr_flag", .x = 60, .y = 10, .width = 7, .height = 3}};
    EnterRoom({.name = "room", .width = WIDTH, .height = HEIGHT, .layers = {assets, Walls()}});
    const auto report = [](const char* name) -> std::string {
        auto* slices = new CNineSliceData();
        slices->enabled = true;
        CSprite& sprite = *Sprite_Get(Sprite_Find(name));
        sprite.SetNineSlice(slices);
        try {
            DrawRoom();
        } catch (const WZZVLException& error) {
            sprite.SetNineSlice(nullptr);
            return RValue_GetText(error.Value().object->GetVarByName("longMessage"));
        }
        return "no error";
    };
    EXPECT_THAT(report("spr_wall"), HasSubstr("\nof the background spr_wall on the layer Walls:\n"));
    EXPECT_THAT(report("spr_flag"), HasSubstr("\nof the tile spr_flag on the layer Assets:\n"));
}

Matrix ScriptMatrix;
template<const Matrix& World> ScopedValue ScriptThatSets() {
    ScopedValue method;
    Method_NewValue(method);
    static_cast<CScriptRef*>(method.object)->builtin = [](RValue&, CInstance*, CInstance*, int, RValue*) {
        GR_SetMatrix(MATRIX_WORLD, World);
        GR_InvalidateCullRect();
    };
    return method;
}

// As screen shake, parallax and zoom need it.
TEST_F(RoomPictures, WhatALayerShowsFollowsTheMatrixOfItsScript) {
    packer::Layer map{.name = "Map"}, tiles{.name = "Tiles"};
    map.tilemap = packer::Tilemap{"tiles", 100, std::vector<uint32_t>(100 * 100, 1)};
    for (int place = 0; place < 20 * 20; ++place)
        tiles.tiles.push_back({.picture = "spr_wall",
                               .x = place % 20 * 40,
                               .y = place / 20 * 40,
                               .width = 4,
                               .height = 4,
                               .scaleX = 10,
                               .scaleY = 10});
    const Matrix cases[] = {
        {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, -100, 70, 0, 1},         // moved
        {0.5f, 0, 0, 0, 0, 0.5f, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1},       // shrunk
        {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 0, 0, 160, -30, 0, 1},        // turned, without any depth
        {0.5f, 0, 0.8f, 0, 0, 1, 0, 0, -0.8f, 0, 0.5f, 0, 0, 0, 0, 1} // like a page that is turned over
    };
    for (const packer::Layer& shown : {map, tiles, Walls(0)}) {
        CRoom& live = EnterRoom({.name = "room", .width = WIDTH, .height = HEIGHT, .layers = {shown}});
        RoomLayer& layer = *live.layers.First();
        layer.x = layer.y = -320.25f;
        layer.SetBeginScript(ScriptThatSets<ScriptMatrix>());
        layer.SetEndScript(ScriptThatSets<IDENTITY_MATRIX>());
        for (const Matrix& matrix : cases) {
            ScriptMatrix = matrix;
            EXPECT_EQ(std::ranges::count(Draw().pixels, 0xFF000000), 0)
                << layer.name << " " << &matrix - cases;
        }
    }
}

// Pixels are counted in the room's units, however many the application surface has.
TEST_F(RoomPictures, GameCodeReadsPixelsWhereItDrewThem) {
    packer::Room room{.name = "room", .width = WIDTH, .height = HEIGHT};
    room.layers = {{.name = "Instances", .depth = 0, .instances = {{.object = "obj_drawn"}}}};
    room.views = {{.x = 20,
                   .width = WIDTH / 2,
                   .height = HEIGHT / 2,
                   .portX = 40,
                   .portWidth = WIDTH,
                   .portHeight = HEIGHT}};
    for (bool hasViews : {false, true})
        for (float scale : {1.0f, 0.25f, 2.0f}) {
            EnterRoom(room).view_enabled = hasViews;
            ApplicationSurface.width = int(WIDTH * scale);
            ApplicationSurface.height = int(HEIGHT * scale);
            std::vector<double> read;
            On(1, EVENT_DRAW, DRAW_NORMAL, [&](CInstance*) {
                GR_Draw_SetColour(0x0000FF);
                GR_Draw_Rectangle(40, 20, 79, 39, false);
                VertexBuilder_Flush();
                for (auto [x, y] : {std::pair{36, 24}, {44, 24}, {76, 36}, {76, 44}})
                    read.push_back(CallBuiltin(Draw_Builtins(), "draw_getpixel", Real(x), Real(y)).real);
            });
            DrawRoom();
            EXPECT_THAT(read, testing::ElementsAre(0, 255, 255, 0)) << hasViews << " " << scale;
        }
}

TEST_F(RoomPictures, ViewsFollowAndTurn) {
    packer::Room room{.name = "room", .width = 400, .height = 300};
    room.layers = {{.name = "Flags", .depth = 0}, Walls()};
    for (int x = 50; x < 400; x += 50)
        room.layers[0].instances.push_back(
            {.object = x == 200 ? "obj_drawn" : "obj_flag", .x = x, .y = 150, .scaleX = 2, .scaleY = 2});
    room.views = {
        {.x = 0,
         .y = 100,
         .width = 80,
         .height = 80,
         .portWidth = 80,
         .portHeight = 80,
         .follow = "obj_drawn"},
        {.x = 60, .y = 110, .width = 80, .height = 80, .portX = 80, .portWidth = 40, .portHeight = 80}};
    CRoom& live = EnterRoom(room);
    CCamera& turned = *Cameras.GetCamera(live.views[1].view_camera);
    ViewRectangle rectangle = turned.GetRectangle();
    rectangle.angle = 20;
    turned.SetRectangle(rectangle);
    EXPECT_TRUE(MatchesStored(Draw(), "views"));
    EXPECT_EQ(Cameras.GetCamera(live.views[0].view_camera)->GetRectangle().x, 152);
}

TEST_F(RoomPictures, PerspectiveCamerasShowTheRoomUpright) {
    packer::Room room{.name = "room", .width = WIDTH, .height = HEIGHT};
    room.layers = {{.name = "Near",
                    .depth = -40,
                    .instances = {{.object = "obj_flag", .x = 30, .y = 60, .scaleX = 3, .scaleY = 3}}},
                   {.name = "Far",
                    .depth = 80,
                    .instances = {{.object = "obj_flag", .x = 100, .y = 60, .scaleX = 3, .scaleY = 3}}},
                   Walls(100)};
    room.views = {{.width = WIDTH, .height = HEIGHT, .portWidth = WIDTH, .portHeight = HEIGHT}};
    CRoom& live = EnterRoom(room);
    CCamera& camera = *Cameras.GetCamera(live.views[0].view_camera);
    Matrix perspective;
    Matrix_BuildPerspective(perspective, 1, 0.75f, 1, 32000);
    camera.SetProjMat(perspective);
    camera.SetRectangle({0, 0, WIDTH, HEIGHT, 0}); // the engine builds the matrices anew
    EXPECT_TRUE(MatchesStored(Draw(), "perspective"));
}

// Maps and mirrors are drawn so, also in the last event of a view.
TEST_F(RoomPictures, SpritesAreDrawnWhereGameCodeLooks) {
    EnterRoom({.name = "room",
               .width = WIDTH,
               .height = HEIGHT,
               .layers = {{.name = "Flags", .depth = 0, .instances = {{.object = "obj_drawn"}}}}});
    const auto drawFlag = [](CInstance* self) {
        SpriteDraw(Sprite_Get(self->sprite_index), 0, 1000, 1000, 4, 4, 0, 0xFFFFFF, 1);
    };
    On(1, EVENT_DRAW, DRAW_NORMAL, [](CInstance*) {
        Matrix view;
        Matrix_BuildLookAt(view, {1000, 1000, -16000}, {1000, 1000, 0}, {0, 1, 0});
        CallBuiltin(Matrix_Builtins(), "matrix_set", Real(MATRIX_VIEW),
                    ArrayOf(std::vector<double>(view.begin(), view.end())));
    });
    On(1, EVENT_DRAW, DRAW_END, drawFlag);
    EXPECT_EQ(Draw().At(WIDTH / 2 + 1, HEIGHT / 2 + 1), 0xFFFFFFFF);
}

// Scores and the like are given any depth, if only it is nearer than all others.
TEST_F(RoomPictures, NothingIsTooNearToBeSeen) {
    packer::Room old{.name = "room", .width = WIDTH, .height = HEIGHT}, layered = old;
    old.instances = {{.object = "obj_drawn"}};
    old.tiles = {{.picture = "tiles", .width = 8, .height = 8}};
    layered.layers = {{.name = "Instances", .depth = 0, .instances = {{.object = "obj_drawn"}}}};
    for (const packer::Room& room : {old, layered})
        for (int event : {DRAW_NORMAL, DRAW_GUI})
            for (float depth : {-15999.0f, -100000.0f}) {
                CRoom& live = EnterRoom(room);
                ApplicationSurface = {.width = WIDTH, .height = HEIGHT};
                On(1, EVENT_DRAW, DRAW_NORMAL, [](CInstance*) {});
                On(1, EVENT_DRAW, event, [](CInstance*) {
                    GR_Draw_SetColour(0x00FF00);
                    GR_Draw_Rectangle(40, 40, 60, 60, false);
                });
                live.active.Last()->SetDepth(depth);
                EndStage();
                EXPECT_EQ(Draw().At(50, 50), 0xFF00FF00) << LayersEnabled << event << depth;
            }
}

// The room's picture keeps its proportions, and the GUI its own units over it.
TEST_F(RoomPictures, BarsFillTheRestOfTheWindow) {
    packer::Room room{.name = "room", .width = 60, .height = 60};
    room.layers = {{.name = "Flags",
                    .depth = 0,
                    .instances = {{.object = "obj_flag", .x = 20, .y = 40, .scaleX = 3, .scaleY = 3}}},
                   Walls()};
    const struct {
        const char* name;
        int width, height, guiWidth;
    } cases[] = {{"bars_beside", 60, 60, 60}, {"bars_above", 80, 30, -1}};
    for (const auto& test : cases) {
        EnterRoom(room);
        On(0, EVENT_DRAW, DRAW_GUI, [](CInstance*) {
            GR_Draw_SetColour(0xFFFFFF);
            GR_Draw_Rectangle(1, 1, 10, 10, true);
            GR_Draw_SetColour(0x00FF00);
            GR_Draw_Circle(30, 15, 5, false);
        });
        // Finds the window cleared; without it that happens later, which must not take away what it has
        // drawn.
        if (test.guiWidth > 0)
            On(0, EVENT_DRAW, DRAW_PRE, [](CInstance*) {
                GR_Draw_SetColour(0x0000FF);
                GR_Draw_Rectangle(4, 4, 12, 100, false);
            });
        Window_SetColour(0x603020);
        GameDisplay.keepAspect = true;
        ApplicationSurface.width = test.width;
        ApplicationSurface.height = test.height;
        Gui.guiWidth = test.guiWidth;
        EXPECT_TRUE(MatchesStored(Draw(), test.name));
    }
}

// Whatever the window's size, no line of the room shows beside the GUI, and the mouse reaches all of it.
TEST_F(RoomPictures, RoomGuiAndMouseHaveThePictureToThePixel) {
    packer::Room room{.name = "room", .width = 50, .height = 50, .colour = 0xFFFFFF};
    room.layers = {{.name = "Instances", .depth = 0, .instances = {{.object = "obj_drawn"}}}};
    EnterRoom(room);
    On(1, EVENT_DRAW, DRAW_NORMAL, [](CInstance*) {});
    On(1, EVENT_DRAW, DRAW_GUI, [](CInstance*) {
        Sprite_Get(Sprite_Find("spr_wall"))
            ->DrawStretched(0, 0, 0, float(ApplicationSurface.width), float(ApplicationSurface.height), 0, 1);
    });
    Window_SetColour(0x603020);
    GameDisplay.keepAspect = true;
    for (const HostSize window : {HostSize{WIDTH, HEIGHT}, {WIDTH - 1, HEIGHT - 1}})
        for (const HostSize surface :
             {HostSize{100, 71}, {100, 73}, {128, 97}, {97, 128}, {70, 69}, {31, 20}}) {
            GameDisplay.windowSize = window;
            ApplicationSurface.resizePending = true;
            ApplicationSurface.pendingWidth = surface.width;
            ApplicationSurface.pendingHeight = surface.height;
            const Picture picture = Draw();
            const auto [left, top, right, bottom] = AppSurface_GetPosition();
            int wrong = 0;
            for (int y = 0; y < window.height; ++y)
                for (int x = 0; x < window.width; ++x) {
                    const bool inside = x >= left && x < right && y >= top && y < bottom;
                    wrong += picture.At(x, y) != (inside ? 0xFF000000 : 0xFF603020);
                }
            EXPECT_EQ(wrong, 0) << surface.width << " x " << surface.height << " in " << window.width;
            int x = 0, y = 0;
            Window_ToRoomViaViews(right, bottom, x, y);
            EXPECT_EQ((HostPoint{x, y}), (HostPoint{50, 50})) << "just behind its last corner";
        }
    GameDisplay.windowSize = {WIDTH, HEIGHT};
}

TEST_F(RoomPictures, RoomsWithoutLayersAreDrawnByDepth) {
    packer::Room room{.name = "room", .width = WIDTH, .height = HEIGHT, .colour = 0x203040};
    room.backgrounds = {
        {.background = "bck", .x = 1, .tiledY = false},
        {.background = "bck", .foreground = true, .x = 40, .y = 50, .tiledX = false, .tiledY = false}};
    room.instances = {{.object = "obj_flag", .x = 30, .y = 60, .scaleX = 4, .scaleY = 4},
                      {.object = "obj_drawn", .x = 90, .y = 50}};
    for (int depth : {-10, 0, 10})
        room.tiles.push_back({.picture = "tiles",
                              .x = 45 + depth * 2,
                              .y = 45 + depth,
                              .left = 12,
                              .top = 2,
                              .width = 8,
                              .height = 8,
                              .depth = depth,
                              .scaleX = 2,
                              .scaleY = 2});
    CRoom& live = EnterRoom(room);
    live.view_enabled = true;
    live.views[0] = {.view_visible = true,
                     .view_wview = WIDTH,
                     .view_hview = HEIGHT,
                     .view_wport = 80,
                     .view_hport = 60,
                     .view_angle = 10};
    EXPECT_TRUE(MatchesStored(Draw(), "without_layers"));
}

} // namespace
