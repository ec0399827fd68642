// Saved games are played on: in the same run, in another one, and from the saves of earlier versions.
#include <gmock/gmock.h>
#include <zlib.h>

#include "data/save_stream.h"
#include "room/live_room.h"
#include "runner/games_of_both_kinds.h"
#include "runner/saves/eventful_game.h"
#include "runner/saves/journey.h"
#include "support/data_folder.h"
#include "support/function_cases.h"
#include "support/played_game.h"
#include "support/shown_game.h"

using eventful::Bytes, eventful::Save;

namespace {

// Games that earlier versions of the engine have saved: the journey after five frames on the road, and the
// nest as its room ended.
Bytes OldSave(const std::string& name) {
    std::ifstream file(Test_DataFolder() + "/" + name + ".sav.zlib", std::ios::binary);
    const std::string packed(std::istreambuf_iterator<char>(file), {});
    Bytes bytes(1 << 16);
    uLongf length = bytes.size();
    EXPECT_EQ(uncompress(bytes.data(), &length, reinterpret_cast<const Bytef*>(packed.data()), packed.size()),
              Z_OK);
    bytes.resize(length);
    return bytes;
}

void PlayTheJourney(PlayedGame& played, int frames) {
    Call("room_goto", {journey::ROAD});
    played.Frames(1 + frames);
    PlayedGame::TakeNotes();
}

TEST(ContinuedGame, FindsEverybodyAgain) {
    Bytes bytes;
    {
        PlayedGame played(journey::Game());
        PlayTheJourney(played, 5);
        bytes = Save();
        EXPECT_EQ(played.FrameNotes(2), R"([ 3,0,6,3,6,6,3,"rope" ] [ 3,0,7,3,7,7,3,"rope" ])");
        ASSERT_TRUE(GameSave_Load(bytes));
        EXPECT_EQ(played.FrameNotes(2), R"([ 3,0,6,3,6,6,3,"new" ] [ 3,0,7,3,7,7,3,"new" ])")
            << "the timer rings for the hero who goes on, but a struct is lost";
    }
    PlayedGame startedAnew(journey::Game());
    startedAnew.Frames(1);
    ASSERT_TRUE(GameSave_Load(bytes));
    EXPECT_EQ(startedAnew.FrameNotes(2), R"([ 3,0,6,3,6,5,3,"new" ] [ 3,0,7,3,7,5,3,"new" ])")
        << "timers are not saved";
}

TEST(ContinuedGame, KnowsInstancesAndFunctionsButNoStructs) {
    PlayedGame played(journey::Game());
    PlayTheJourney(played, 5);
    const Value hero = Call("instance_find", {0, 0}), companion = Call("instance_find", {1, 0});
    const auto get = [](const Value& instance, const char* name) {
        return Call("variable_instance_get", {instance, name});
    };
    const Value wave = Call("method", {UNDEFINED, 100'001});
    Call("variable_instance_set", {hero, "wave", wave});
    Call("variable_instance_set", {hero, "bag", ArrayOf({get(hero, "belt"), 7, wave})});
    Call("instance_destroy", {Call("instance_create_depth", {0, 0, 0, 1})}); // the last friend that was made
    const WZObjectBase* before = get(companion, "hero").object;
    played.Frames(1);
    ASSERT_TRUE(GameSave_Load(Save()));
    EXPECT_EQ(get(companion, "hero").object, before);
    Check({{"variable_instance_get", {hero, "belt"}, "undefined"},
           {"variable_instance_get", {hero, "bag"}, "[undefined 7 " + Show(wave) + "]"},
           {"is_method", {get(hero, "wave")}, "1"},
           {"instance_exists", {get(hero, "friendly")}, "0"},
           {"instance_exists", {get(companion, "hero")}, "1"}});
}

// Events and codes in the order in which a game begins, one of which saves it.
packer::GameBuilder Beginner(const std::string& saver) {
    packer::GameBuilder game;
    const auto part = [&](const std::string& name) {
        return Note(name) + (name == saver ? pieces::Do(pieces::Call("game_save", {"s.sav"})) : "");
    };
    for (const std::string name : {"first", "second"})
        game.objects.push_back({.name = name,
                                .events = {{"PreCreate", part(name + ".pre")},
                                           {"Create", part(name + ".create")},
                                           {"GameStart", part(name + ".game")},
                                           {"RoomStart", part(name + ".room")}}});
    game.rooms = {{.name = "room", .creationCode = part("code")}};
    game.rooms[0].layers = {{.name = "Instances",
                             .instances = {{.object = "first", .creationCode = part("first.placed")},
                                           {.object = "second", .creationCode = part("second.placed")}}}};
    return game;
}

TEST(ContinuedGame, DoesWhatWasStillToComeWhenItsRoomBegan) {
    const OwnSaveArea area;
    const std::vector<std::string> parts = {"first.pre",     "first.create",  "first.placed", "second.pre",
                                            "second.create", "second.placed", "first.game",   "second.game",
                                            "code",          "first.room",    "second.room"};
    for (size_t saver = 0; saver < parts.size(); ++saver) {
        PlayedGame played(Beginner(parts[saver]));
        played.Frames(1);
        std::string all;
        for (const std::string& part : parts)
            all += (all.empty() ? "" : " ") + part;
        EXPECT_EQ(PlayedGame::TakeNotes(), all);
        Call("game_load", {"s.sav"});
        EXPECT_EQ(played.FrameNotes(2), all) << "saved in " << parts[saver];
    }
}

// The same for the end of a room.
packer::GameBuilder Leaver(const std::string& saver) {
    packer::GameBuilder game;
    const auto part = [&](const std::string& name) {
        return Note(name) + (name == saver ? pieces::Do(pieces::Call("game_save", {"s.sav"})) : "");
    };
    for (const std::string name : {"first", "second"})
        game.objects.push_back(
            {.name = name, .events = {{"RoomEnd", part(name + ".end")}, {"CleanUp", part(name + ".clean")}}});
    game.rooms = {{.name = "room"}, {.name = "room_next", .creationCode = Note("next")}};
    game.rooms[0].layers = {{.name = "Instances", .instances = {{"first"}, {"second"}}}};
    return game;
}
constexpr char WHOLE_END[] = "first.end second.end first.clean second.clean next";

TEST(ContinuedGame, DoesWhatWasStillToComeWhenItsRoomWasLeft) {
    const OwnSaveArea area;
    for (const std::string saver : {"first.clean", "second.clean"}) {
        PlayedGame played(Leaver(saver));
        Call("room_goto", {1});
        EXPECT_EQ(played.FrameNotes(), WHOLE_END);
        Call("game_load", {"s.sav"});
        EXPECT_EQ(played.FrameNotes(2), WHOLE_END) << "saved in " << saver;
        EXPECT_EQ(CurrentRoomIndex, 1);
    }
}

// Or nobody would ever get back to a level that was saved on the way to the menu.
TEST(ContinuedGame, StaysInTheRoomThatWasEndingAndHasTheWholeEndBeforeIt) {
    const OwnSaveArea area;
    for (const bool restarts : {false, true}) {
        PlayedGame played(Leaver("second.end"));
        if (restarts)
            Call("game_restart");
        else
            Call("room_goto", {1});
        played.Frames(1);
        Call("game_load", {"s.sav"});
        EXPECT_EQ(played.FrameNotes(2), "first.end second.end") << "from before it was saved";
        EXPECT_EQ(CurrentRoomIndex, 0);
        Call("room_goto", {1});
        EXPECT_EQ(played.FrameNotes(), WHOLE_END);
    }
}

class ContinuedGames : public GamesOfBothKinds {
  protected:
    // In the event with which the room begins or ends, the lark changes into a bird. Then the nest has its
    // egg do the same, moves the cat, wakes the bear and saves.
    packer::GameBuilder Nest(const std::string& event) const {
        const auto call = [](const char* function, const pieces::Expressions& arguments) {
            return pieces::Do(pieces::Call(function, arguments));
        };
        constexpr int BIRD = 3, BEAR = 6;
        const std::string hatch = call("instance_change", {BIRD, 0});
        const std::string stir = pieces::With("egg", {hatch}) +
                                 pieces::With("cat", {pieces::Set(pieces::Self("depth"), 50)}) +
                                 call("instance_activate_object", {BEAR}) + call("game_save", {"s.sav"});
        packer::GameBuilder game{.layers = Layers()};
        game.objects = {{.name = "lark", .events = {{event, Note("lark") + hatch}}},
                        {.name = "nest",
                         .events = {{"Create", call("instance_deactivate_object", {BEAR})},
                                    {event, Note("nest") + stir}}},
                        {.name = "egg"}};
        for (const std::string name : {"bird", "cat", "door", "bear"})
            game.objects.push_back({.name = name, .events = {{event, Note(name)}}});
        game.rooms = {{.name = "room_first"},
                      RoomWith("room", {{"lark"}, {"nest"}, {"egg"}, {"cat"}, {"door"}, {"bear"}}),
                      {.name = "room_last"}};
        return game;
    }
};
INSTANTIATE_TEST_SUITE_P(Kinds, ContinuedGames, testing::Bool(), KindName);

constexpr char HEARD[] = "lark nest bird cat door"; // the first two before the game was saved

TEST_P(ContinuedGames, TellOnlyThoseWhoHadNotHeardThoughTheyHadChangedSince) {
    const OwnSaveArea area;
    PlayedGame played(Nest("RoomStart"));
    Call("room_goto", {1});
    EXPECT_EQ(played.FrameNotes(2), HEARD);
    Call("game_load", {"s.sav"});
    EXPECT_EQ(played.FrameNotes(2), HEARD);
}

TEST_P(ContinuedGames, OfEarlierVersionsGoOnAmidTheEndOfTheirRoom) {
    PlayedGame played(Nest("RoomEnd"));
    played.Frames(1);
    ASSERT_TRUE(GameSave_Load(OldSave(Layers() ? "nest-with-layers" : "nest")));
    EXPECT_EQ(PlayedGame::TakeNotes(), HEARD);
    EXPECT_EQ(CurrentRoomIndex, 2);
}

TEST(ContinuedGame, FromAnEarlierVersionIsStillThere) {
    PlayedGame played(journey::Game());
    // The first one tells neither of references nor of the numbers of elements.
    for (const auto& [save, known] : {std::pair("journey", "undefined"), {"journey-arranged", "struct"}}) {
        ASSERT_TRUE(GameSave_Load(OldSave(save)));
        const Value hero = Call("instance_find", {0, 0});
        const auto map = int32_t(Call("layer_tilemap_get_id", {"Map"}).real);
        Check({{"variable_instance_get", {hero, "rung"}, "2"},
               {"variable_instance_get", {hero, "friendly"}, known},
               {"tilemap_get", {map, 1, 0}, "3"}});
        EXPECT_EQ(Room_Current()->room_caption, "");
    }
}

} // namespace
