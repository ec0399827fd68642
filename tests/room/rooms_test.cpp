#include <gmock/gmock.h>

#include "object/room_change_request.h"
#include "room/builtin_tables.h"
#include "room/room_changes.h"
#include "room/room_world.h"

using testing::HasSubstr;

namespace {

class Rooms : public RoomWorld {
  protected:
    static std::string TryToRequest(int32_t room) {
        return ErrorOf([=] { Room_RequestChange(room); });
    }
    // Lists that the record of a room names, by the place of their offset in it. Each begins with its length.
    enum List { BACKGROUNDS = 40, VIEWS = 44, INSTANCES = 48, TILES = 52, LAYERS = 88 };
    uint32_t* ListOfRoom(List list) { return Words(*Words(Words(data->Chunk("ROOM").Begin())[1] + list)); }
    uint32_t* Words(size_t offset) { return reinterpret_cast<uint32_t*>(&data->bytes[offset]); }
    const CRoom& LoadAgain() {
        Room_Load(data->Chunk("ROOM"), data->File());
        return *Room_Get(0);
    }
};

packer::GameBuilder OldGame() {
    packer::GameBuilder game;
    game.layers = false;
    game.backgrounds = {{.name = "bck", .picture = packer::Picture(20, 10, 0xFF0000FF)}};
    game.objects = {{.name = "obj"}};
    packer::Room room{.name = "room", .caption = "Hello", .width = 200, .height = 80, .speed = 25};
    room.persistent = true;
    room.clearsDisplay = false;
    room.backgrounds = {{.background = "bck", .x = 3, .speedX = -2, .tiledY = false, .stretched = true}};
    room.views = {{.x = 5, .width = 50, .follow = "obj", .speedX = 4}, {.visible = false}};
    room.instances = {
        {.object = "obj", .x = 7, .y = 8, .id = 100003, .scaleX = 2, .imageIndex = 3, .colour = 0x33112233}};
    for (int depth : {10, 30, 20, 30})
        room.tiles.push_back({.picture = "bck", .x = int(room.tiles.size()), .depth = depth});
    game.rooms = {room};
    return game;
}

TEST_F(Rooms, AreReadAsTheyWereDesigned) {
    Load(OldGame());
    const CRoom& room = *Room_Get(0);
    EXPECT_EQ(room.room_caption, "Hello");
    EXPECT_EQ(room.room_speed, 25);
    EXPECT_TRUE(room.persistent && room.view_enabled && !room.clearsDisplay);
    EXPECT_EQ(room.backgrounds[0].background_xscale, 10);
    EXPECT_EQ(room.backgrounds[0].background_yscale, 8);
    EXPECT_EQ(room.backgrounds[0].background_hspeed, -2);
    EXPECT_TRUE(room.backgrounds[0].background_htiled && !room.backgrounds[0].background_vtiled);
    EXPECT_EQ(room.backgrounds[1].background_index, -1);
    EXPECT_EQ(room.views[0].view_wview, 50);
    EXPECT_EQ(room.views[0].view_hspeed, 4);
    EXPECT_EQ(room.views[0].view_object, 0);
    EXPECT_TRUE(room.views[0].view_visible && !room.views[1].view_visible);

    CRoom& live = Enter(0);
    const CInstance* instance = live.active.First();
    EXPECT_EQ(instance->id, 100003);
    EXPECT_EQ(instance->x, 7);
    EXPECT_EQ(instance->image_xscale, 2);
    EXPECT_EQ(instance->image_index, 3);
    EXPECT_EQ(instance->image_blend, 0x112233u);
    EXPECT_FLOAT_EQ(instance->image_alpha, 0.2f);
    EXPECT_FALSE(instance->Has(INSTANCE_SIMPLE_DRAW));
    live.SortTiles();
    std::string order;
    for (const RoomTile& tile : live.tiles)
        order += std::to_string(int(tile.x));
    EXPECT_EQ(order, "1320") << "by depth, equal ones as they were";
    live.ScrollBackgrounds();
    EXPECT_EQ(live.backgrounds[0].background_x, 1);
}

TEST_F(Rooms, LackWhatHasNoOffset) {
    packer::GameBuilder game = OldGame();
    packer::Room& old = game.rooms[0];
    old.backgrounds.push_back({.background = "bck", .x = 9});
    old.views = {{.x = 5}, {.x = 6}};
    old.instances.push_back({.object = "obj", .x = 9});
    Load(game);
    for (List list : {BACKGROUNDS, VIEWS, INSTANCES, TILES})
        ListOfRoom(list)[1] = 0;
    const CRoom& room = LoadAgain();
    EXPECT_EQ(room.backgrounds[0].background_index, -1);
    EXPECT_EQ(room.backgrounds[1].background_x, 9) << "it keeps its place";
    EXPECT_FALSE(room.views[0].view_visible);
    EXPECT_EQ(room.views[1].view_xview, 6);
    ASSERT_EQ(room.placedInstances.size(), 1);
    EXPECT_EQ(room.placedInstances[0].x, 9);
    EXPECT_EQ(room.tiles.size(), 3);

    game = {};
    game.rooms = {{.name = "room", .layers = {{.name = "a"}, {.name = "b"}}}};
    Load(game);
    ListOfRoom(LAYERS)[1] = 0;
    EXPECT_EQ(Describe(LoadAgain()), "b:100[]");
}

TEST_F(Rooms, HaveLayersOfAnyNumber) {
    constexpr const char* NAMES[] = {"a", "b", "c"};
    packer::GameBuilder game;
    game.rooms = {{.name = "room", .layers = {{.name = "a"}, {.name = "b"}, {.name = "c"}}}};
    Load(game);
    Layer_SetIDFloor(1000000);
    const struct {
        std::array<int32_t, 3> numbers;
        std::array<bool, 3> areKept;
    } cases[] = {{{30, 10, 20}, {true, true, true}},
                 {{-5, 1, 0}, {false, true, true}},
                 {{INT32_MAX, INT32_MIN, INT32_MAX - 1}, {false, false, false}},
                 {{2000000, 2000000, 7}, {true, false, true}}};
    for (const auto& test : cases) {
        for (size_t layer = 0; layer < 3; ++layer)
            Words(ListOfRoom(LAYERS)[1 + layer])[1] = uint32_t(test.numbers[layer]);
        const CRoom& room = LoadAgain();
        for (size_t layer = 0; layer < 3; ++layer) {
            const int32_t id = Layer_FindByName(&room, NAMES[layer])->id;
            EXPECT_EQ(id == test.numbers[layer], test.areKept[layer]) << test.numbers[layer];
            EXPECT_EQ(Layer_FindByID(&room, id)->name, NAMES[layer]);
            EXPECT_GE(id, 0);
        }
        EXPECT_GT(Layer_TakeID(), 0) << "there are others left";
    }
}

// Whatever a byte of the chunk is changed to, the rooms are read or refused with a message.
TEST_F(Rooms, DamagedOnesAreRefused) {
    packer::GameBuilder game;
    game.objects = {{.name = "obj"}};
    game.sprites = {{.name = "spr", .frames = {packer::DrawPicture({"#"})}}};
    game.backgrounds = {{.name = "tiles", .picture = packer::Picture(32, 16), .tiles = packer::TileGrid{}}};
    packer::LayerEffect effect{.type = "filter",
                               .properties = {{packer::EffectValue::colour, "tint", "#FF0000FF"}}};
    game.rooms = {{.name = "room",
                   .layers = {{.name = "a", .effect = effect, .instances = {{"obj"}}},
                              {.name = "b", .background = packer::BackgroundElement{}},
                              {.name = "c", .tilemap = packer::Tilemap{"tiles", 2, {1, 1, 1, 1}}},
                              {.name = "d", .sprites = {{.sprite = "spr"}}}},
                   .views = {{}}}};
    Load(game);
    const LayerEffectInfo& info = *Room_Get(0)->layers.First()->effectInfo;
    EXPECT_EQ(std::get<std::vector<float>>(info.params[0].values), (std::vector<float>{1, 0, 0, 1}));

    const size_t begin = data->Chunk("ROOM").Begin(), end = data->Chunk("ROOM").End();
    int refused = 0;
    for (size_t at = begin; at < end; ++at)
        for (uint8_t value : {0x00, 0x7F, 0xFF}) {
            const uint8_t before = std::exchange(data->bytes[at], value);
            try {
                Room_Load(data->Chunk("ROOM"), data->File());
            } catch (const DamagedData& damage) {
                EXPECT_THAT(damage.what(), HasSubstr("damaged at byte"));
                ++refused;
            }
            data->bytes[at] = before;
        }
    EXPECT_GT(refused, 50);
}

TEST_F(Rooms, RequestsForRooms) {
    packer::GameBuilder game;
    game.rooms = {{.name = "a"}, {.name = "b"}, {.name = "c"}};
    Load(game);
    Room_LoadOrder({2, 0, 1});
    const struct {
        int32_t room, next, previous;
    } neighbours[] = {{2, 0, -1}, {0, 1, 2}, {1, -1, 0}, {7, -1, -1}};
    for (const auto& expected : neighbours) {
        EXPECT_EQ(Call(Room_Builtins(), "room_next", nullptr, {double(expected.room)}), expected.next);
        EXPECT_EQ(Call(Room_Builtins(), "room_previous", nullptr, {double(expected.room)}),
                  expected.previous);
    }
    CurrentRoomIndex = 0;
    Room_GotoNext();
    EXPECT_EQ(RoomChangeRequest, 1);
    EXPECT_EQ(TryToRequest(99), "Unexisting room number: 99");
    EXPECT_EQ(RoomChangeRequest, ROOM_CHANGE_ABORT);
    Room_RequestChange(1);
    EXPECT_EQ(RoomChangeRequest, ROOM_CHANGE_ABORT) << "the end of the game is final";
    RoomChangeRequest = ROOM_CHANGE_NONE;
    CurrentRoomIndex = 1;
    EXPECT_EQ(ErrorOf([] { Room_GotoNext(); }), "Moving to next room after the last room.");
    EXPECT_EQ(RoomChangeRequest, ROOM_CHANGE_ABORT);
    Room_GotoNext(); // a game that is ending has nowhere to go
}

TEST_F(Rooms, TemplatesAreCopiedWithTheirCameras) {
    packer::GameBuilder game;
    game.objects = {{.name = "obj"}};
    packer::Room room{.name = "room", .layers = {{.name = "a", .instances = {{"obj"}, {"obj"}}}}};
    room.views = {{.x = 40}};
    game.rooms = {room, {.name = "other"}};
    Load(game);
    EXPECT_EQ(Call(Room_Builtins(), "room_instance_add", nullptr, {0, 7.9, 8, 0}), LastInstanceID);
    EXPECT_EQ(Room_Duplicate(0), 2);
    EXPECT_TRUE(Room_Assign(1, 0));
    EXPECT_FALSE(Room_Assign(1, 9));
    EXPECT_STREQ(Room_Name(2), "__newroom2");
    EXPECT_STREQ(Room_Name(1), "other");
    for (int32_t copy : {1, 2}) {
        CRoom& live = Enter(copy);
        EXPECT_EQ(live.active.Count(), 3);
        EXPECT_EQ(live.progress.created.size(), 3u);
        const int32_t camera = live.views[0].view_camera;
        EXPECT_EQ(Cameras.GetCamera(camera)->GetRectangle().x, 40);
        Cameras.Clear(); // the room ends
        EXPECT_FALSE(Cameras.GetCamera(camera));
        EXPECT_TRUE(Cameras.GetCamera(Room_Get(copy)->views[0].view_camera));
        Room_DeleteLive(copy);
        EXPECT_FALSE(Room_Current());
    }
}

} // namespace
