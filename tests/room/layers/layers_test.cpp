#include <gmock/gmock.h>

#include "core/time/game_speed.h"
#include "room/room_world.h"
#include "script/methods.h"

namespace {

packer::GameBuilder TwoLayerGame() {
    packer::GameBuilder game;
    game.objects = {{.name = "obj_a"}, {.name = "obj_b"}};
    packer::Layer actors{.name = "Actors", .depth = 0, .instances = {{"obj_a"}, {"obj_b"}}},
        assets{.name = "Assets", .depth = 100};
    actors.instances[0].id = 100001;
    actors.instances[1].id = 100002;
    game.sprites = {{.name = "spr", .frames = {packer::DrawPicture({"#"})}}};
    assets.tiles = {{.picture = "spr"}, {.picture = "spr"}};
    assets.sprites = {{.sprite = "spr"}};
    game.rooms = {{.name = "room", .layers = {actors, assets}}};
    return game;
}

class Layers : public RoomWorld {
  protected:
    void SetUp() override {
        Load(TwoLayerGame());
        live = &Enter(0);
    }
    static CInstance* Instance(int number) { return CInstance_FindById(100000 + number); }
    std::string Now() const { return Describe(*live); }
    static int CountReached(const RoomLayer& layer) { // by those who draw it
        int count = 0;
        for (LayerElement* element : layer.elements) {
            if (Layer_EndsAt(element)) break;
            ++count;
        }
        return count;
    }

    CRoom* live = nullptr;
};

TEST_F(Layers, ElementsKeepTheOrderOfTheirKinds) {
    EXPECT_EQ(Describe(*Room_Get(0)), "Actors:0[i2 i1] Assets:100[sprite tile tile]")
        << "templates are in reverse";
    EXPECT_EQ(Now(), "Actors:0[i1 i2] Assets:100[tile tile sprite]");
    EXPECT_EQ(Instance(1)->layer, live->layers.First()->id);

    RoomLayer& actors = *live->layers.First();
    Layer_AddElement(*live, actors, std::make_unique<LayerTileElement>(), true);
    Layer_AddElement(*live, actors, std::make_unique<LayerSpriteElement>(), true);
    Instance(1)->Deactivate();
    Instance_CreateOnLayer(0, 0, 0, actors.id);
    EXPECT_EQ(Now(), "Actors:0[i11 i1 i2 sprite tile] Assets:100[tile tile sprite]");
    EndStage();
    EXPECT_EQ(Now(), "Actors:0[i11 i2 sprite tile i1] Assets:100[tile tile sprite]");
    Instance(1)->Activate();
    EndStage();
    EXPECT_EQ(Now(), "Actors:0[i11 i1 i2 sprite tile] Assets:100[tile tile sprite]");

    // The newest comes first, also after others have gone.
    const auto remove = [&](LayerElement* element) { Layer_RemoveElement(*live, *element, false); };
    remove(actors.elements.Last()->previous);
    Layer_AddElement(*live, actors, std::make_unique<LayerSpriteElement>(), true);
    EXPECT_EQ(Now(), "Actors:0[i11 i1 i2 sprite tile] Assets:100[tile tile sprite]");
    remove(actors.elements.Last()->previous);
    remove(actors.elements.Last());
    Instance(11)->Deactivate();
    EndStage();
    Layer_AddElement(*live, actors, std::make_unique<LayerTileElement>(), true);
    EXPECT_EQ(Now(), "Actors:0[i1 i2 tile i11] Assets:100[tile tile sprite]");
}

// With culling, some fall asleep and some wake in every step.
TEST_F(Layers, PutThoseWhoWakeBackAmongTheOthers) {
    const int32_t actors = live->layers.First()->id;
    const auto sleep = [](std::initializer_list<int> numbers) {
        for (int number : numbers)
            Instance(number)->Deactivate();
        EndStage();
    };
    const auto wake = [](std::initializer_list<int> numbers) {
        for (int number : numbers)
            Instance(number)->Activate();
        EndStage();
    };
    for (int count = 0; count < 4; ++count)
        Instance_CreateOnLayer(0, 0, 0, actors);
    ASSERT_THAT(Now(), testing::StartsWith("Actors:0[i14 i13 i12 i11 i1 i2]"));
    sleep({1, 14, 12});
    sleep({2, 13});
    Instance_CreateOnLayer(0, 0, 0, actors);
    Layer_AddElement(*live, *live->layers.First(), std::make_unique<LayerTileElement>(), true);
    EXPECT_THAT(Now(), testing::StartsWith("Actors:0[i15 i11 tile i1 i12 i14 i2 i13]"));
    wake({2, 12, 14});
    EXPECT_THAT(Now(), testing::StartsWith("Actors:0[i15 i14 i12 i11 i2 tile i1 i13]"));
    wake({1, 13});
    EXPECT_THAT(Now(), testing::StartsWith("Actors:0[i15 i14 i13 i12 i11 i1 i2 tile]"));

    // Who changes layers comes to the front, also asleep.
    sleep({2, 11});
    Layer_MoveElement(*live, *Layer_FindInstanceElement(live, FIRST_INSTANCE_ID + 2), *live->layers.Last());
    wake({2, 11});
    EXPECT_EQ(Now(), "Actors:0[i15 i14 i13 i12 i11 i1 tile] Assets:100[i2 tile tile sprite]");
    // One that came behind the others by its depth wakes there.
    CInstance* diver = Create(0, 49);
    Layer_AddElementAtDepth(*live, 50, std::make_unique<LayerSpriteElement>(), true, true);
    diver->SetDepth(50);
    EndStage();
    ASSERT_THAT(Now(), testing::HasSubstr("@50[sprite i16]"));
    sleep({16});
    Create(0, 50);
    Layer_AddElementAtDepth(*live, 50, std::make_unique<LayerTileElement>(), true, true);
    wake({16});
    EXPECT_THAT(Now(), testing::HasSubstr("@50[i17 tile sprite i16]"));
}

// A pool of cards wakes one, lays it on the table and puts it to sleep again, all in one event.
TEST_F(Layers, HideNobodyBehindOneThatSleepsAgain) {
    RoomLayer& assets = *live->layers.Last();
    CInstance* card = Instance(1);
    card->Deactivate();
    EndStage();
    card->Activate();
    Layer_MoveElement(*live, *Layer_FindInstanceElement(live, card->id), assets);
    card->Deactivate();
    EXPECT_EQ(CountReached(assets), 4) << "the event may be one that draws";
    Layer_AddElement(*live, assets, std::make_unique<LayerTileElement>(), true);
    EXPECT_THAT(Now(), testing::EndsWith("Assets:100[i1 tile tile tile sprite]"));
    EndStage();
    EXPECT_THAT(Now(), testing::EndsWith("Assets:100[tile tile tile sprite i1]"));
}

// Others than instances come behind those who are awake, also while somebody is waking.
TEST_F(Layers, HideNothingThatComesAsSomebodyWakes) {
    RoomLayer& actors = *live->layers.First();
    Instance_CreateOnLayer(0, 0, 0, actors.id);
    Instance(1)->Deactivate();
    EndStage();
    Instance(2)->Deactivate();
    EndStage();
    Instance(2)->Activate();
    Layer_AddElement(*live, actors, std::make_unique<LayerTileElement>(), true);
    EndStage();
    EXPECT_THAT(Now(), testing::StartsWith("Actors:0[i11 i2 tile i1]"));
}

TEST_F(Layers, InstancesFollowTheirDepth) {
    CInstance* first = Create(0, 100);
    EXPECT_EQ(Now(), "Actors:0[i1 i2] Assets:100[tile tile sprite] @100[i11]") << "never on a named layer";
    const struct {
        float depth;
        const char* expected;
    } moves[] = {
        {110.7f, "Assets:100[tile tile sprite] @110[i11]"}, // the layer goes along
        {100, "@100[i11] Assets:100[tile tile sprite]"},    // to the near side of its equals
        {130, "Assets:100[tile tile sprite] @130[i11]"},    // too far: the instance leaves the layer
        {-2.5f, "@-2[i11] Actors:0[i1 i2] Assets:100[tile tile sprite]"},
    };
    for (const auto& move : moves) {
        first->SetDepth(move.depth);
        EndStage();
        EXPECT_NE(Now().find(move.expected), std::string::npos) << move.depth << ": " << Now();
    }
    // Layers that were made for depths join when one comes to the other from the front.
    CInstance* second = Create(0, 5);
    first->SetDepth(5);
    EndStage();
    EXPECT_EQ(Now(), "Actors:0[i1 i2] @5[i12 i11] Assets:100[tile tile sprite]");
    EXPECT_EQ(first->layer, second->layer);
    Instance_DestroyTarget(nullptr, nullptr, first->id, true, false);
    Instance_DestroyTarget(nullptr, nullptr, second->id, true, false);
    EndStage();
    EXPECT_EQ(Now(), "Actors:0[i1 i2] Assets:100[tile tile sprite]");
}

TEST_F(Layers, AreFoundByNameWhereverTheyMove) {
    const auto find = [&] { return Layer_FindByName(live, "eFFects"); };
    EXPECT_EQ(find(), nullptr);
    RoomLayer &back = *Layer_Create(*live, 40, "Effects"), &front = *Layer_Create(*live, 30, "effects");
    Create(0, 35); // a layer without a name
    EXPECT_EQ(Layer_FindByName(live, ""), nullptr);
    EXPECT_EQ(find(), &front) << "the first in the room's order";
    Layer_SetDepth(*live, front, 40, false);
    EXPECT_EQ(find(), &back) << "it has passed all layers of the new depth";
    Layer_SetDepth(*live, back, 50, false);
    Layer_SetDepth(*live, back, 40, false);
    EXPECT_EQ(find(), &back);
    Layer_Destroy(*live, back.id);
    EXPECT_EQ(find(), &front);
    EXPECT_EQ(Layer_FindByName(Room_Get(0), "assets"), Room_Get(0)->layers.Last());
    Layer_FreeAll(*live);
    EXPECT_EQ(find(), nullptr);
}

TEST_F(Layers, ElementsFindALayerByDepth) {
    const auto add = [&](int32_t depth, bool makeLayer) {
        return Layer_AddElementAtDepth(*live, depth, std::make_unique<LayerParticleElement>(), true,
                                       makeLayer);
    };
    EXPECT_EQ(add(50, false), -1);
    const int32_t onNamed = add(100, false), onManaged = add(100, true);
    EXPECT_EQ(Now(), "Actors:0[i1 i2] Assets:100[particles tile tile sprite] @100[particles]");
    EXPECT_EQ(Layer_FindElement(live, onNamed)->layer->name, "Assets");
    Layer_DestroyElement(live, onManaged, true, false);
    EXPECT_EQ(Now(), "Actors:0[i1 i2] Assets:100[particles tile tile sprite]");
    EXPECT_EQ(Layer_FindElement(live, onManaged), nullptr);
    EXPECT_EQ(Layer_FindByName(live, "ASSETS"), live->layers.Last());
    const int32_t highest = live->layers.Last()->id;
    EXPECT_GT(Layer_Create(*live, 7, "New")->id, highest);
}

// The Destroy event of what stands on a layer may meddle with the layer.
TEST_F(Layers, DestroyedLayersTakeTheirInstancesAlong) {
    const int32_t id = live->layers.First()->id;
    Log(0, EVENT_DESTROY, 0);
    On(1, EVENT_DESTROY, 0, [&](CInstance* self) {
        Note(self);
        Layer_Destroy(*live, id);
        Instance_CreateOnLayer(1, 0, 0, id);
    });
    Layer_Destroy(*live, id);
    EXPECT_EQ(TakeLog(), "1:1.0 2:1.0");
    EndStage();
    EXPECT_EQ(Now(), "@0[i11] Assets:100[tile tile sprite]");
    EXPECT_EQ(live->active.Count(), 1);
}

// Nothing destroys them there: they would wake on no layer, where nobody sees them.
TEST_F(Layers, DestroyedLayersLeaveSleepersAlone) {
    const int32_t id = live->layers.First()->id;
    Instance_CreateOnLayer(0, 0, 0, id);
    const std::array sleepers = {Instance(11), Instance(1)};
    for (CInstance* sleeper : sleepers) {
        sleeper->Deactivate();
        EndStage();
    }
    Layer_DestroyInstances(*live, *live->layers.First());
    EndStage();
    EXPECT_THAT(Now(), testing::StartsWith("Actors:0[i11 i1]"));
    Layer_Destroy(*live, id);
    Instance_CreateAtDepth(0, 0, 0, 0);
    EXPECT_THAT(Now(), testing::StartsWith("@0[i12 "));
    for (CInstance* sleeper : sleepers)
        sleeper->Activate();
    EndStage();
    EXPECT_EQ(CountReached(*live->layers.First()), 3);
    EXPECT_THAT(Now(), testing::StartsWith("@0[i12 i11 i1]")) << "the same one covers the other";
}

TEST_F(Layers, EverythingScrollsAndPlays) {
    GameSpeed_SetFPS(60);
    RoomLayer& layer = *live->layers.Last();
    layer.hspeed = 2;
    layer.vspeed = -1;
    auto* element = Element_As<LayerSpriteElement>(layer.elements.Last());
    element->sprite_index = -1; // has no frames to wrap
    const struct {
        int32_t speedType;
        float speed, expected;
    } cases[] = {{1, 0.5f, 0.5f}, {0, 30, 0.5f}, {1, 3, 3}};
    for (const auto& play : cases) {
        element->image_index = 0;
        element->speed_type = play.speedType;
        element->image_speed = play.speed;
        live->UpdateLayers();
        EXPECT_FLOAT_EQ(element->image_index, play.expected);
    }
    EXPECT_EQ(layer.x, 6);
    EXPECT_EQ(layer.y, -3);
}

TEST_F(Layers, ElementsAreAsFastAsTheirSprites) {
    packer::GameBuilder game;
    const std::vector<packer::Picture> dot = {packer::DrawPicture({"#"})};
    game.sequences = {{.name = "timing"}};
    game.sprites = {{.name = "spr", .frames = dot, .speed = 12},
                    {.name = "spr_stepped", .frames = dot, .speed = 0.5, .speedPerGameFrame = true},
                    {.name = "spr_timed", .frames = dot, .speed = 12, .sequence = "timing"}};
    game.rooms = {
        {.name = "room",
         .layers = {{.name = "Things",
                     .sprites = {{.sprite = "spr"},
                                 {.sprite = "spr_stepped"},
                                 {.sprite = "spr_timed"}, // its speed is multiplied by the element's
                                 {.sprite = "spr", .speed = 0}}},
                    {.name = "Sky", .background = packer::BackgroundElement{"spr"}}}}};
    Load(game);
    CRoom& room = Enter(0);
    std::vector<std::pair<float, int>> speeds;
    for (LayerElement* element : room.layers.First()->elements)
        if (const auto* sprite = Element_As<LayerSpriteElement>(element))
            speeds.emplace_back(sprite->image_speed, sprite->speed_type);
    using testing::Pair;
    EXPECT_THAT(speeds, testing::ElementsAre(Pair(12, 0), Pair(0.5, 1), Pair(1, 0), Pair(0, 1)));
    const auto* sky = Element_As<LayerBackgroundElement>(room.layers.Last()->elements.First());
    EXPECT_EQ(sky->image_speed, 12);
}

// Layers are no script objects, so the collector must be told what they hold.
TEST_F(Layers, KeepTheirScriptsAlive) {
    RoomLayer& layer = *live->layers.First();
    {
        ScopedValue method;
        Method_NewValue(method);
        layer.SetBeginScript(method);
    }
    for (int i = 0; i < 3; ++i)
        GC_Collect();
    EXPECT_TRUE(layer.HasScript());
    EXPECT_EQ(RValue_GetMethod(layer.beginScript.Get())->objectKind, OBJECT_METHOD);
    EXPECT_THAT(ErrorOf([&] { layer.SetEndScript(ScopedValue("text")); }),
                testing::StartsWith("layer_script_end :: invalid script reference"));
}

TEST(Tilemaps, KeepTheirCellsWhenTheyAreResized) {
    LayerTilemapElement tilemap;
    tilemap.width = tilemap.height = 3;
    tilemap.cells = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    Layer_ResizeTilemap(tilemap, 2, 4);
    EXPECT_EQ(tilemap.cells, (std::vector<uint32_t>{1, 2, 4, 5, 7, 8, 0, 0}));
    Layer_ResizeTilemap(tilemap, 0, 2);
    EXPECT_EQ(tilemap.cells, (std::vector<uint32_t>{1, 4}));
    EXPECT_NE(ErrorOf([&] { Layer_ResizeTilemap(tilemap, 1 << 20, 1 << 20); }), "no error");
    EXPECT_EQ(tilemap.width, 1);
}

} // namespace
