// Little games of both kinds, judged by the notes that their events leave.
#include <gmock/gmock.h>

#include "room/room_changes.h"
#include "runner/program.h"
#include "support/played_game.h"

using packer::Event;
using packer::GameBuilder;
using packer::Instance;
using packer::Object;
using packer::Room;

namespace {

// Notes each of these events, with a name in front.
std::vector<Event> Noted(const std::vector<std::string>& events, const std::string& name = "") {
    std::vector<Event> noted;
    for (const std::string& event : events)
        noted.push_back({event, Note(name + event)});
    return noted;
}

std::string Call(const std::string& function, std::initializer_list<int> arguments = {}) {
    std::string code;
    for (auto argument = std::rbegin(arguments); argument != std::rend(arguments); ++argument)
        code += "push.i " + std::to_string(*argument) + "\nconv.i.v\n";
    return code + "call.i " + function + " " + std::to_string(arguments.size()) + "\npopz.v\n";
}
std::string Set(const std::string& variable, int value) {
    return "push.i " + std::to_string(value) + "\npop.v.i " + variable + "\n";
}

// A room of either kind.
Room RoomWith(const char* name, std::vector<Instance> instances, bool layers = true) {
    Room room{.name = name, .width = 100, .height = 100};
    if (layers)
        room.layers = {{.name = "Instances", .instances = std::move(instances)}};
    else
        room.instances = std::move(instances);
    return room;
}

class GamesOfBothKinds : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Kinds, GamesOfBothKinds, testing::Bool(),
                         [](const auto& info) { return info.param ? "WithLayers" : "WithoutLayers"; });

} // namespace

TEST_P(GamesOfBothKinds, RunTheirStagesInOrder) {
    GameBuilder game{.layers = GetParam()};
    Object object{.name = "obj"};
    object.events =
        Noted({"PreCreate", "GameStart", "RoomStart", "BeginStep", "Step", "EndStep", "OutsideRoom",
               "AnimationEnd", "PreDraw", "DrawBegin", "Draw", "DrawEnd", "PostDraw", "DrawGui"});
    object.events.push_back({"Create", Note("Create") + Set("self.image_speed", 0) + Set("self.hspeed", 60)});
    object.events.push_back({"Alarm 0", Note("Alarm")});
    object.events.push_back({"KeyPress Any", Note("KeyPress")});
    game.objects = {object};
    game.rooms = {RoomWith(
        "room", {{.object = "obj", .x = 10, .y = 10, .creationCode = Note("InstanceCode")}}, GetParam())};
    game.rooms[0].creationCode = Note("RoomCode");
    PlayedGame played(game);
    EXPECT_EQ(played.TakeNotes(), "PreCreate Create InstanceCode GameStart RoomCode RoomStart");
}

// What an event makes waits for the next stage, what it destroys is gone at once.
TEST(PlayedGames, InstancesThatAreMadeInAStageWaitForTheNext) {
    GameBuilder game;
    game.objects = {
        {.name = "obj_maker",
         .events = {{"BeginStep", Call("instance_create_depth", {5, 5, 0, 1}) + Call("instance_destroy")}}},
        {.name = "obj_made", .events = Noted({"Create", "BeginStep", "Step", "EndStep", "Draw"})}};
    game.rooms = {RoomWith("room", {{"obj_maker"}, {"obj_maker"}})};
    PlayedGame played(game);
    EXPECT_EQ(played.FrameNotes(), "Create Create Step Step EndStep EndStep Draw Draw");
    EXPECT_EQ(played.FrameNotes(), "BeginStep BeginStep Step Step EndStep EndStep Draw Draw");
}
