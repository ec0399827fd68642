// Games are saved, changed and loaded, and compared with what they would have been.
#include <gmock/gmock.h>

#include <sstream>

#include "audio/voices.h"
#include "data/buffers/buffer_table.h"
#include "graphics/surfaces/surfaces.h"
#include "network/async_events.h"
#include "object/objects.h"
#include "object/room_change_request.h"
#include "object/time/time_sources.h"
#include "object/variables/game_state.h"
#include "room/cameras/cameras.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "runner/frame/update_stages.h"
#include "runner/games_of_both_kinds.h"
#include "runner/saves/eventful_game.h"
#include "runner/saves/game_saves.h"
#include "runner/saves/saved_game.h"
#include "skeleton/walker.h"
#include "sprite/sprites.h"
#include "support/function_cases.h"
#include "support/shown_game.h"
#include "value/collector/collector.h"

using namespace eventful;
using testing::HasSubstr;

namespace {

std::string Global(const char* name) { return Show(Call("variable_global_get", {name})); }

void Describe(std::ostream& text, CInstance& instance) {
    const RValue* age = instance.FindVarByName("age");
    text << "\n  " << instance.id << " at " << instance.x << ", " << instance.y << " depth " << instance.depth
         << " frame " << instance.image_index << " alarm " << instance.alarm[0] << " age " << Show(*age);
}

void Describe(std::ostream& text, const RoomLayer& layer) {
    text << "\n  " << layer.name << ":" << layer.depth << " at " << layer.x;
    for (LayerElement* element : layer.elements) {
        text << " " << element->type << element->name;
        if (const auto* holder = Element_As<LayerInstanceElement>(element)) text << "#" << holder->instanceID;
        if (const auto* sprite = Element_As<LayerSpriteElement>(element)) text << "#" << sprite->image_index;
        if (const auto* tile = Element_As<LayerTileElement>(element)) text << "#" << tile->x;
        if (const auto* map = Element_As<LayerTilemapElement>(element))
            text << testing::PrintToString(map->cells);
    }
}

// All that decides what is seen and what happens next, in the order in which the engine walks it.
std::string Describe() {
    std::ostringstream text;
    text << "trail " << Global("trail") << " score " << Game.score << " in room " << CurrentRoomIndex;
    for (const std::unique_ptr<CRoom>& room : LiveRoomSlots) {
        if (!room) continue;
        text << "\n"
             << room->name << " " << room->room_caption << " " << room->tiles.size() << " tiles, "
             << room->backgrounds[0].background_x << " camera " << room->views[0].view_camera;
        if (const CCamera* camera = Cameras.GetCamera(room->views[0].view_camera))
            text << " at " << camera->GetRectangle().x;
        for (const RoomInstanceList* list : {&room->active, &room->deactivated})
            for (CInstance* instance : *list)
                Describe(text, *instance);
        for (const RoomLayer* layer : room->layers)
            Describe(text, *layer);
    }
    return text.str();
}

void Visit(PlayedGame& played, int room, int frames) {
    Call("room_goto", {room});
    played.Frames(frames);
}

// Leaves a persistent room that rests, and a sleeping instance in each room.
void PlayTheBeginning(PlayedGame& played) {
    played.Frames(100);
    Call("instance_deactivate_object", {Call("instance_find", {WALKER, 1})});
    Call("instance_deactivate_object", {Call("instance_find", {MOVER, 0})});
    Visit(played, OTHER_ROOM, 90);
    Call("instance_deactivate_object", {Call("instance_find", {WALKER, 1})});
    Game.score = 70;
    played.Frames(1);
}
void PlayTheRest(PlayedGame& played) {
    played.Frames(400);
    Call("instance_activate_all");
    played.Frames(100);
    Visit(played, KEPT_ROOM, 200);
    Call("instance_activate_all");
    played.Frames(200);
    Visit(played, OTHER_ROOM, 100);
}

class SavedGames : public GamesOfBothKinds {
  protected:
    packer::GameBuilder Eventful() const { return EventfulGame(Layers()); }

  private:
    OwnFolder own;
};
INSTANTIATE_TEST_SUITE_P(Kinds, SavedGames, testing::Bool(), KindName);

TEST_P(SavedGames, PlayOnLikeGamesThatNeverStopped) {
    std::string whenSaved, atTheEnd;
    const auto loadAndCompare = [&](PlayedGame& played) {
        Call("game_load", {"slots/one.sav"});
        ASSERT_TRUE(GameSave_PerformQueuedLoad());
        EXPECT_EQ(Describe(), whenSaved);
        PlayTheRest(played);
        EXPECT_EQ(Describe(), atTheEnd);
    };
    {
        PlayedGame played(Eventful());
        PlayTheBeginning(played);
        Call("game_save", {"slots/one.sav"});
        whenSaved = Describe();
        PlayTheRest(played);
        atTheEnd = Describe();
        Game.score = 0;
        loadAndCompare(played);
    }
    PlayedGame startedAnew(Eventful());
    loadAndCompare(startedAnew);
}

TEST_P(SavedGames, FindVariablesAgainThatHaveOtherIdsInAnotherRun) {
    Bytes bytes;
    double walker = 0;
    {
        PlayedGame played(Eventful());
        walker = Call("instance_find", {WALKER, 0}).real;
        Call("variable_global_set", {"nested", ArrayOf({1, ArrayOf({"two", ArrayOf({true})})})});
        Call("variable_instance_set", {walker, "mood", "calm"});
        Call("variable_global_set", {"helper", Call("method", {UNDEFINED, 0})});
        bytes = Save();
    }
    PlayedGame played(Eventful());
    Call("variable_global_set", {"since", 1});
    Call("variable_global_set", {"health", 0});
    Call("variable_global_set", {"helper", Call("method", {UNDEFINED, 0})});
    ASSERT_TRUE(GameSave_Load(bytes));
    for (int collection = 0; collection < 3; ++collection) {
        GC_Request();
        played.Frames(5);
    }
    constexpr int GLOBAL = -5;
    Check({
        {"variable_global_get", {"nested"}, "[1 ['two' [true]]]"},
        {"variable_global_get", {"since"}, "undefined"},
        {"variable_instance_exists", {GLOBAL, "since"}, "false"},
        {"variable_instance_get", {walker, "mood"}, "'calm'"},
        {"variable_instance_get_names", {walker}, "['mood']"},
    });
    EXPECT_EQ(Show(GlobalObject->GetVarByName("health")), "3") << "named like a built-in variable";
    EXPECT_TRUE(RValue_GetMethod(Call("variable_global_get", {"helper"}))) << "functions are not lost";
    EXPECT_EQ(GlobalObject->GetVarByName("ObjectContainer").object, ObjectContainer);
}

TEST_P(SavedGames, KeepWhatTheStageHadNotYetPutInOrder) {
    PlayedGame played(Eventful());
    const auto walker = [](int number) {
        return CInstance_FindById(int32_t(Call("instance_find", {WALKER, number}).real));
    };
    const int32_t gone = walker(0)->id, sleeper = walker(1)->id, diver = walker(2)->id;
    CInstance_FindById(gone)->Destroy();
    CInstance_FindById(sleeper)->Deactivate();
    for (int count = 0; count < 2; ++count) // the second one comes to stand in front of the first
        CInstance_FindById(int32_t(Call("instance_create_depth", {40, 30, 5, WALKER}).real))->Deactivate();
    CInstance_FindById(diver)->SetDepth(5000);
    const Bytes bytes = Save();
    played.Frames(3);
    const std::string expected = Describe();
    ASSERT_TRUE(GameSave_Load(bytes));
    played.Frames(3);
    EXPECT_EQ(Describe(), expected);
    EXPECT_FALSE(CInstance_FindById(gone));

    Call("room_goto", {OTHER_ROOM});
    const Bytes leaving = Save();
    RoomChangeRequest = ROOM_CHANGE_NONE;
    ASSERT_TRUE(GameSave_Load(leaving));
    played.Frames(1);
    EXPECT_EQ(CurrentRoomIndex, OTHER_ROOM);
}

TEST_P(SavedGames, KeepTheOrderOfThoseWhoHadJustChanged) {
    PlayedGame played(Eventful());
    const auto movers = [] {
        std::vector<int32_t> ids;
        for (const CInstance* instance : Object_Get(MOVER)->instancesWithDescendants)
            ids.push_back(instance->id);
        return ids;
    };
    std::vector<CInstance*> walkers;
    for (CInstance* instance : Object_Get(WALKER)->instances)
        walkers.insert(walkers.begin(), instance);
    ASSERT_GT(walkers.size(), 2u);
    for (CInstance* instance : walkers)
        instance->ChangeObject(MOVER, false);
    const Bytes bytes = Save();
    UpdateActiveLists();
    const std::vector<int32_t> expected = movers();
    const std::string all = Describe();
    ASSERT_TRUE(GameSave_Load(bytes));
    EXPECT_EQ(movers(), expected);
    EXPECT_EQ(Describe(), all);
    std::vector<int64_t> turns;
    for (const CInstance* instance : Object_Get(MOVER)->instancesWithDescendants)
        turns.push_back(instance->turn);
    EXPECT_EQ(std::ranges::adjacent_find(turns, std::greater_equal()), turns.end());
}

// As after a pause: all that slept behind the menu wake, and the game is saved at once.
TEST_P(SavedGames, KeepTheOrderOfThoseWhoHadJustWokenFallenAsleepOrMoved) {
    PlayedGame played(Eventful());
    std::vector<CInstance*> walkers, movers;
    for (CInstance* instance : Object_Get(WALKER)->instances)
        walkers.push_back(instance);
    for (CInstance* instance : Object_Get(MOVER)->instances)
        movers.insert(movers.begin(), instance);
    ASSERT_GT(walkers.size(), 2u);
    ASSERT_GT(movers.size(), 1u);
    for (CInstance* instance : walkers)
        instance->Deactivate();
    UpdateActiveLists();
    for (CInstance* instance : walkers)
        if (instance != walkers[1]) instance->Activate();
    movers[0]->Deactivate();
    for (CInstance* instance : movers)
        instance->SetDepth(77);
    const Bytes bytes = Save();
    UpdateActiveLists();
    const std::string expected = Describe();
    ASSERT_TRUE(GameSave_Load(bytes));
    EXPECT_EQ(Describe(), expected) << "before the first event, which may wake others";
}

TEST_P(SavedGames, FindThoseByPlaceWhoHadJustWoken) {
    PlayedGame played(Eventful());
    CInstance* walker = Object_Get(WALKER)->instances.First();
    walker->SetPosition(5000, 5000);
    const Case search = {"collision_rectangle",
                         {4990, 4990, 5010, 5010, int(TARGET_ALL), false, false},
                         Show(Call("instance_find", {WALKER, 0}))};
    Check({search});
    walker->Deactivate();
    UpdateActiveLists();
    walker->Activate();
    ASSERT_TRUE(GameSave_Load(Save()));
    Check({search});
}

TEST_P(SavedGames, ReachThoseWhoSleepInARoomThatRests) {
    PlayedGame played(Eventful());
    const Value sleeper = Call("instance_find", {WALKER, 0});
    Call("variable_instance_set", {sleeper, "gold", 7});
    Call("instance_deactivate_object", {sleeper});
    Visit(played, OTHER_ROOM, 2);
    ASSERT_TRUE(GameSave_Load(Save()));
    Check({{"variable_instance_get", {sleeper, "gold"}, "7"}});
}

TEST_P(SavedGames, ThatAreCutOffOrDamagedLeaveTheGameAlone) {
    constexpr size_t MARKS = 4 * GLOBAL_MARK_COUNT;
    PlayedGame played(Eventful());
    PlayTheBeginning(played);
    const Bytes bytes = Save();
    played.Frames(10);
    const Bytes before = Save();
    int accepted = 0;
    LogOf([&] {
        for (size_t cut = 0; cut<bytes.size(); cut += cut> 1000 && cut < MARKS ? 997 : 1)
            accepted += GameSave_Load({bytes.data(), cut});
    });
    EXPECT_EQ(accepted, 0);

    const std::pair<size_t, const char*> damages[] = {{0, "another version"},
                                                      {12, "room that does not exist"}};
    for (const auto& [place, fault] : damages) {
        Bytes damaged = before;
        damaged[place] = 99;
        EXPECT_THAT(LogOf([&] { EXPECT_FALSE(GameSave_Load(damaged)); }), HasSubstr(fault));
    }
    EXPECT_EQ(Save(), before);
}

TEST_P(SavedGames, WaitForTheNextStepOneAtATime) {
    PlayedGame played(Eventful());
    const Value buffer = Call("buffer_create", {1, int(buffer_grow), 4});
    const Value small = Call("buffer_create", {100, int(buffer_fixed), 1});
    Game.score = 1;
    Check({{"game_save_buffer", {buffer}, "true"},
           {"game_save_buffer", {small}, "false"},
           {"game_load_buffer", {99}, "false"}});
    Game.score = 2;
    Call("game_save", {"two.sav"});
    Game.score = 3;
    EXPECT_EQ(LogOf([] { Call("game_load", {"none.sav"}); }), "WARNING: Game load failed,  not found\n");
    EXPECT_THAT(LogOf([] { Call("game_save", {"two.sav/below"}); }), HasSubstr("Game save failed"));

    Call("game_load", {"two.sav"});
    Check({{"game_load_buffer", {buffer}, "false"}});
    EXPECT_EQ(Game.score, 3);
    played.Frames(1);
    EXPECT_EQ(Game.score, 2);
    Check({{"game_load_buffer", {buffer}, "true"}});
    played.Frames(1);
    EXPECT_EQ(Game.score, 1);

    Call("game_load_buffer", {buffer});
    Call("buffer_delete", {buffer});
    const Value successor = Call("buffer_create", {1, int(buffer_grow), 1});
    ASSERT_EQ(successor.real, buffer.real);
    Call("game_save_buffer", {successor});
    EXPECT_FALSE(GameSave_PerformQueuedLoad());
}

packer::GameBuilder GameThatBeginsWith(const std::vector<std::string>& variables) {
    packer::GameBuilder game = EventfulGame(true);
    std::string code;
    for (const std::string& variable : variables)
        code += Set(variable, 7);
    game.globalCode.insert(game.globalCode.begin(), {"first", code});
    return game;
}

TEST(SavedGame, OfAnotherGameIsRefusedAndNoLoadOutlivesItsGame) {
    Bytes bytes;
    {
        PlayedGame played(GameThatBeginsWith({"global.gold"}));
        bytes = Save();
        const Value buffer = Call("buffer_create", {1, int(buffer_grow), 1});
        Call("game_save_buffer", {buffer});
        Call("game_load_buffer", {buffer});
    }
    const std::vector<std::vector<std::string>> updates = {{"global.gold", "global.arrows"},
                                                           {"global.arrows"}};
    for (const std::vector<std::string>& variables : updates) {
        PlayedGame played(GameThatBeginsWith(variables));
        EXPECT_FALSE(GameSave_PerformQueuedLoad());
        EXPECT_EQ(LogOf([&] { EXPECT_FALSE(GameSave_Load(bytes)); }),
                  "WARNING: Game load failed, Save game format has changed\n");
    }
}

TEST(SavedGame, FindsItsVariablesInAnUpdateThatUsesThemInAnotherOrder) {
    Bytes bytes;
    std::string before;
    {
        PlayedGame played(GameThatBeginsWith({"global.gold", "global.age"}));
        Call("variable_global_set", {"gold", 500});
        GlobalVariableMarks[Code_Variable_Find("gold") - FIRST_NAMED_VARIABLE] = 1;
        played.Frames(100);
        bytes = Save();
        before = Describe();
    }
    PlayedGame updated(GameThatBeginsWith({"global.age", "global.trail", "global.gold"}));
    ASSERT_TRUE(GameSave_Load(bytes));
    EXPECT_EQ(Describe(), before);
    Check({{"variable_global_get", {"gold"}, "500"}, {"variable_global_get", {"age"}, "7"}});
    EXPECT_TRUE(Variable_IsGlobalMarked(Code_Variable_Find("gold")));
    EXPECT_FALSE(Variable_IsGlobalMarked(Code_Variable_Find("age")));
}

TEST(SavedGame, NumbersThatItsVariablesMayHoldAreNotGivenToOthers) {
    const auto last = [] {
        return std::vector<int32_t>{NextSurfaceId, LastVoiceId, LastTimeSourceId, NextRequestId};
    };
    std::vector<int32_t> before;
    Bytes bytes;
    {
        PlayedGame played(EventfulGame(true));
        NextSurfaceId += 10;
        LastVoiceId += 20;
        LastTimeSourceId += 30;
        NextRequestId += 40;
        before = last();
        bytes = Save();
    }
    PlayedGame startedAnew(EventfulGame(true));
    ASSERT_TRUE(GameSave_Load(bytes));
    EXPECT_EQ(last(), before);
    before[1] = ++LastVoiceId;
    ASSERT_TRUE(GameSave_Load(bytes));
    EXPECT_EQ(last(), before);
}

TEST(SavedGame, KeepsWhoIsHiddenOrSolidAndThoseWithoutAnObject) {
    Bytes bytes;
    const auto first = [](int object) {
        return CInstance_FindById(int32_t(Call("instance_find", {object, 0}).real));
    };
    int32_t orphan = 0;
    {
        PlayedGame played(EventfulGame(true));
        const Value object = Call("object_add");
        orphan = int32_t(Call("instance_create_depth", {40, 30, 5, object}).real);
        Call("variable_instance_set", {orphan, "mood", "calm"});
        first(WALKER)->Set(INSTANCE_VISIBLE, false);
        first(MOVER)->SetSolid(true);
        first(MOVER)->Set(INSTANCE_VISIBLE, false);
        first(MOVER)->Set(INSTANCE_IN_SEQUENCE); // which hides it for now
        bytes = Save();
    }
    PlayedGame startedAnew(EventfulGame(true)); // which has not added the object
    ASSERT_TRUE(GameSave_Load(bytes));
    EXPECT_FALSE(first(WALKER)->Has(INSTANCE_VISIBLE));
    EXPECT_TRUE(first(MOVER)->Has(INSTANCE_SOLID));
    EXPECT_TRUE(first(MOVER)->Has(INSTANCE_VISIBLE));
    startedAnew.Frames(2);
    Check(
        {{"variable_instance_get", {orphan, "mood"}, "'calm'"}, {"instance_destroy", {orphan}, "undefined"}});
    startedAnew.Frames(1);
    EXPECT_FALSE(CInstance_FindById(orphan));
}

TEST(SavedGame, ThatWasEndingGoesOnAndALayerDoesWithoutAShaderThatIsGone) {
    PlayedGame played(EventfulGame(true));
    Call("layer_shader", {"Map", 5});
    for (int request : {ROOM_CHANGE_END_GAME, ROOM_CHANGE_RESTART, ROOM_CHANGE_ABORT}) {
        RoomChangeRequest = request;
        const Bytes bytes = Save();
        ASSERT_TRUE(GameSave_Load(bytes));
        EXPECT_EQ(RoomChangeRequest, ROOM_CHANGE_NONE);
    }
    EXPECT_EQ(Layer_FindByName(Room_Current(), "Map")->shader, -1);
}

TEST(SavedGame, ThatWasBetweenTwoRoomsGoesOnBetweenThem) {
    constexpr size_t ROOM_INDEX = 8;
    PlayedGame played(EventfulGame(true));
    Bytes bytes = Save();
    bytes[ROOM_INDEX] = 99;
    EXPECT_THAT(LogOf([&] { EXPECT_FALSE(GameSave_Load(bytes)); }), HasSubstr("room in which it goes on"));
    RoomChangeRequest = OTHER_ROOM;
    bytes = Save();
    bytes[ROOM_INDEX] = 99;
    ASSERT_TRUE(GameSave_Load(bytes));
    RoomChangeRequest = ROOM_CHANGE_NONE;
    played.Frames(2);
    EXPECT_FALSE(Room_Current());
    EXPECT_FALSE(Cameras.scriptInstance);
}

TEST(SavedGame, DrawsNothingForASpriteThatIsNotThereYet) {
    PlayedGame played(EventfulGame(true)); // its walkers draw themselves
    const Value added = Call("sprite_duplicate", {0});
    const auto walker = [] { return CInstance_FindById(int32_t(Call("instance_find", {WALKER, 0}).real)); };
    walker()->SetSpriteIndex(int32_t(added.real));
    const Bytes bytes = Save();
    Call("sprite_delete", {added});
    ASSERT_TRUE(GameSave_Load(bytes));
    played.Frames(1);
    EXPECT_EQ(walker()->sprite_index, added.real);
    Check({{"draw_sprite", {added, 0, 0, 0}, "undefined"},
           {"draw_sprite", {added.real + 1, 0, 0, 0}, "error: Trying to draw non-existing sprite."}});
    Sprite_GetOrRefill(int32_t(added.real));
    Call("sprite_delete", {added});
    Check({{"draw_sprite", {added, 0, 0, 0}, "error: Trying to draw non-existing sprite."}});
}

TEST(SavedGame, LayersKeepTheirIdsAndNewOnesGetOthers) {
    PlayedGame played(EventfulGame(true));
    const auto id = int32_t(Call("layer_create", {1, "Late"}).real);
    Bytes bytes = Save();
    // As if the run that saved had made many more layers.
    auto* name = static_cast<uint8_t*>(memmem(bytes.data(), bytes.size(), "Late", 5));
    const int32_t later = id + 1000;
    std::memcpy(name - sizeof later, &later, sizeof later);
    ASSERT_TRUE(GameSave_Load(bytes));
    EXPECT_EQ(Call("layer_get_id", {"Late"}).real, later);
    EXPECT_GT(Call("layer_create", {1}).real, later);
}

TEST(SavedGame, TilemapsAndOtherElementsKeepTheirNumbers) {
    PlayedGame played(EventfulGame(true));
    const auto numbers = [] {
        return std::vector{Call("layer_tilemap_get_id", {"Map"}).real,
                           Call("layer_sprite_get_id", {"Assets", "Tree"}).real,
                           Call("layer_background_get_id", {"Sky"}).real};
    };
    const std::vector<double> before = numbers();
    ASSERT_TRUE(GameSave_Load(Save()));
    EXPECT_EQ(numbers(), before);
    EXPECT_GT(Call("layer_sprite_create", {"Map", 0, 0, 0}).real, std::ranges::max(before));
}

TEST(SavedGame, LeavesParticleSystemsOnTheirLayers) {
    PlayedGame played(EventfulGame(true));
    Call("layer_create", {40, "Smoke"});
    const Value sparks = Call("layer_create", {40, "Sparks"});
    const Value system = Call("part_system_create_layer", {sparks, false});
    Call("layer_depth", {sparks, 45});
    ASSERT_TRUE(GameSave_Load(Save()));
    EXPECT_EQ(Call("part_system_get_layer", {system}).real, sparks.real);
}

TEST(SavedGame, KeepsAnimationsThatRunBackwardsAndGivesEachSpriteItsSkeleton) {
    packer::GameBuilder game = EventfulGame(true);
    game.sprites.push_back(WalkerSprite());
    game.objects[WALKER].sprite = "spr_walker";
    PlayedGame played(game);
    const auto first = [](int object) {
        return CInstance_FindById(int32_t(Call("instance_find", {object, 0}).real));
    };
    first(MOVER)->SetSpriteIndex(1);
    first(WALKER)->SetSpriteIndex(0);
    first(WALKER)->sequencePosition = 2.5;
    first(WALKER)->sequenceDirection = -1;
    played.Frames(7);
    ASSERT_TRUE(GameSave_Load(Save()));
    EXPECT_EQ(first(MOVER)->GetImageIndex(), 7);
    EXPECT_TRUE(first(MOVER)->GetSkeletonInstance());
    EXPECT_FALSE(first(WALKER)->GetSkeletonInstance());
    EXPECT_EQ(first(WALKER)->sequencePosition, 2.5);
    EXPECT_EQ(first(WALKER)->sequenceDirection, -1);
    played.Frames(2);
}

} // namespace
