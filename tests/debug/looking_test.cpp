// What the debugger is told of a game, and the link that carries it.
#include "debug/debug_client.h"

#include <random>

#include "data/buffers/buffer_table.h"
#include "input/input_state.h"
#include "object/instance.h"
#include "script/builtin_functions.h"
#include "support/pictured_game.h"
#include "value/collector/collector.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

namespace {

enum { LIST, MAP, STACK, QUEUE, PRIORITY, GRID };

packer::GameBuilder QuietGame() { return GameOfOneObject({{"Create", "push.i.e 7\npop.v.i self.lucky"}}); }

int Make(const char* function, const std::vector<Value>& arguments = {}) {
    return static_cast<int>(Call(function, arguments).real);
}

struct Status {
    int frameRates = 0;
    std::vector<std::string> events;
    std::string console;
};

Status ReadStatus(Answer& answer) {
    Status status;
    EXPECT_THAT(answer.Words(2), ElementsAre(0, 1234));
    status.frameRates = answer.ReadInt32();
    answer.Skip(4 * status.frameRates + 4 + 12);
    for (int left = answer.ReadUInt16(); left > 0; --left) {
        const int kind = answer.ReadUInt16();
        status.events.push_back(std::to_string(kind) + " " + answer.String());
    }
    status.console = answer.String();
    return status;
}

} // namespace

// --- the link ----------------------------------------------------------------------------------------------

TEST(Link, IsOffUnlessAskedForAndEndsWhenTheDebuggerQuits) {
    {
        const PlayedGame game(QuietGame());
        EXPECT_EQ(Debug_GetPort(), -1);
    }
    DebuggedGame game(QuietGame());
    EXPECT_THROW(DebugClient(), std::runtime_error); // one at a time
    game.Send(DEBUG_QUIT);
    game.Settle();
    EXPECT_GT(Debug_GetPort(), 0);
    game.Debug(0, [] {});
    EXPECT_EQ(Debug_GetPort(), -1);
}

TEST(Link, TheStatusTellsEverythingOnce) {
    DebuggedGame game(QuietGame());
    game.Frames(200);
    Call("show_debug_message", {"hello"});
    const std::string packet = DebugPacket(DEBUG_STATUS, {1234, 0});
    game.SendBytes(packet.substr(0, 9));
    game.SendBytes(packet.substr(9));
    Answer first = game.NextAnswer(DEBUG_STATUS);
    Status status = ReadStatus(first);
    EXPECT_EQ(status.frameRates, 128);
    EXPECT_THAT(status.events, ElementsAre("1 hello"));
    EXPECT_THAT(status.console, HasSubstr("Debugger connected\nhello\n"));
    EXPECT_EQ(first.ReadInt32(), 0); // no profile
    EXPECT_TRUE(first.AtEnd());

    for (int i = 0; i < 5000; ++i)
        Debug_PostEvent(DEBUG_EVENT_GAME, "%d", i);
    Answer batch =
        game.Ask(DEBUG_BATCH, {4, DEBUG_PICKED_INSTANCE, 99, DEBUG_STATUS, 1234, 0, DEBUG_STATUS, 1234, 2});
    EXPECT_THAT(batch.Words(5), ElementsAre(4, DEBUG_PICKED_INSTANCE, -1, 99, DEBUG_STATUS));
    status = ReadStatus(batch);
    EXPECT_EQ(status.events.size(), 4096u);
    EXPECT_EQ(status.events.back(), "2 4095");
    EXPECT_THAT(batch.Words(2), ElementsAre(0, DEBUG_STATUS));
    status = ReadStatus(batch);
    EXPECT_EQ(status.frameRates, 0);
    EXPECT_THAT(status.events, IsEmpty());
    EXPECT_EQ(status.console, "");

    EXPECT_FALSE(FrameLimiting);
    game.Debug(0, [] {});
    EXPECT_TRUE(FrameLimiting);
}

TEST(Link, NoAnswerIsLostBehindAVeryLongOne) {
    constexpr int CHUNK = 1024, CHUNKS = 3 * MOST_UNSENT_BYTES / CHUNK;
    DebuggedGame game(QuietGame());
    const int buffer = Buffer_Create(CHUNK, buffer_fixed, 1);
    Fields chunks{CHUNKS};
    for (int i = 0; i < CHUNKS; ++i)
        chunks.Add(buffer).Add(0);
    game.SendBytes(DebugPacket(DEBUG_BUFFERS, chunks) + DebugPacket(DEBUG_PICKED_INSTANCE, {}));
    EXPECT_GT(game.NextAnswer(DEBUG_BUFFERS).Remaining(), size_t{CHUNKS} * CHUNK);
    EXPECT_EQ(game.NextAnswer(DEBUG_PICKED_INSTANCE).ReadInt32(), -1);
}

TEST(Link, NoiseHarmsNothing) {
    DebuggedGame game(QuietGame());
    std::mt19937 random(30);
    testing::internal::CaptureStdout();
    for (int round = 0; round < 3000; ++round) {
        Fields fields;
        for (int left = random() % 12; left > 0; --left)
            fields.Add<uint32_t>(random() % 3 ? random() % 6 : random());
        const int command = round % 24;
        if (command != DEBUG_PICKED_INSTANCE) game.Send(command, fields);
    }
    game.Send(DEBUG_PICKED_INSTANCE);
    game.SkipAnswersUpTo(DEBUG_PICKED_INSTANCE);
    const std::string log = testing::internal::GetCapturedStdout();
    EXPECT_THAT(log, HasSubstr("ProcessDebugPacket called with unknown command 5\n"));
    EXPECT_THAT(log, HasSubstr("A command of the debugger is damaged"));
    EXPECT_EQ(game.Watch("push.v 0.lucky"), "7");
}

TEST(Link, AClickPicksAnInstanceWhileTheGameStands) {
    packer::GameBuilder builder = QuietGame();
    builder.sprites = {{.name = "spr", .frames = {packer::DrawPicture({"####", "####", "####"})}}};
    builder.objects[0].sprite = "spr";
    DebuggedGame game(builder);
    game.Frames(1);
    const auto click = [&](int x, int y) {
        IO_OnMouseMove(x, y);
        for (bool isDown : {true, false})
            IO_QueueButton(1, isDown, x, y);
        game.Frames(2);
        return game.Ask(DEBUG_PICKED_INSTANCE).ReadInt32();
    };
    EXPECT_EQ(click(31, 41), -1);
    game.Send(DEBUG_PAUSE);
    game.Settle();
    EXPECT_EQ(click(31, 41), 100001);
    EXPECT_EQ(click(90, 41), -1);
}

// --- the game's description --------------------------------------------------------------------------------

TEST(Looking, TheCodeBuffersNameAllCodeOfTheGame) {
    packer::GameBuilder builder =
        GameOfOneObject({{"Alarm 3", "exit.i"}}, {{"jump", "push.v self.height\nret.v"}});
    builder.objects[0].persistent = true;
    builder.rooms[0].layers[0].instances[0].creationCode = "exit.i";
    builder.timelines = {{"day", {{12, "exit.i"}}}};
    DebuggedGame game(builder);
    Answer answer = game.Ask(DEBUG_CODE_BUFFERS);
    std::map<int, std::string> names;
    const auto expectCode = [&](const std::string& name) {
        EXPECT_EQ(names[answer.ReadInt32()], name);
        EXPECT_EQ(answer.ReadUInt64(), game.AddressOf(name, 1));
    };
    EXPECT_EQ(answer.ReadText(4), "_REV");
    EXPECT_THAT(answer.Words(2), ElementsAre(16, 0));
    EXPECT_EQ(answer.ReadText(4), "EDOC");
    for (int left = answer.ReadInt32(); left > 0; --left) {
        const int index = answer.ReadInt32();
        names[index] = answer.String();
    }

    EXPECT_EQ(answer.ReadText(4), "_JBO");
    const int objects = answer.ReadInt32();
    EXPECT_THAT(answer.Words(5), ElementsAre(0, 2 | 4, -1, -1, 0));
    EXPECT_LT(answer.ReadInt32(), 0);
    EXPECT_EQ(answer.String(), "obj");
    EXPECT_THAT(answer.Words(4), ElementsAre(0, 0, 1, 3));
    expectCode("zvl_Object_obj_Alarm_3");
    EXPECT_EQ(answer.String(), "zvl_Object_obj_Alarm_3");
    EXPECT_THAT(answer.Words(12), testing::Each(0));
    for (int engines = 1; engines < objects; ++engines) {
        answer.Words(6);
        answer.String();
        answer.Words(15);
    }

    EXPECT_EQ(answer.ReadText(4), "TRCS");
    EXPECT_EQ(answer.ReadInt32(), 1);
    expectCode("zvl_Script_jump");
    EXPECT_EQ(answer.ReadUInt64(), game.AddressOf("zvl_Script_jump", 1) + 12);
    EXPECT_THAT(answer.String(), HasSubstr("jump"));

    EXPECT_EQ(answer.ReadText(4), "CNUF");
    for (int id = 0, count = answer.ReadInt32(); id < count; ++id)
        ASSERT_EQ(answer.String(), BuiltinFunctions[id].name);
    std::map<int, std::string> variables;
    for (int left = answer.ReadInt32(); left > 0; --left) {
        const int id = answer.ReadInt32();
        variables[id] = answer.String();
    }
    EXPECT_EQ(variables[Code_Variable_Lookup("height")], "height");

    EXPECT_EQ(answer.ReadText(4), "DOCC");
    EXPECT_EQ(answer.ReadInt32(), 1);
    EXPECT_EQ(answer.String(), "room");
    EXPECT_THAT(answer.Words(2), ElementsAre(-1, 1));
    expectCode("zvl_Instance_room_100001_Create");
    EXPECT_EQ(answer.String(), "zvl_Instance_room_100001_Create");
    EXPECT_EQ(answer.ReadInt32(), 100001);

    EXPECT_EQ(answer.ReadText(4), "NLMT");
    EXPECT_EQ(answer.ReadInt32(), 1);
    EXPECT_EQ(answer.String(), "day");
    EXPECT_THAT(answer.Words(2), ElementsAre(1, 12));
    EXPECT_EQ(answer.Remaining(), 12u);

    EXPECT_EQ(game.Ask(DEBUG_INFORMATION).ReadText(4), "FORM");
}

TEST(Looking, OlderGamesWithoutDebugInformationAnswerInTheirOwnForm) {
    packer::GameBuilder builder{.layers = false};
    builder.rooms = {{.name = "room"}};
    DebuggedGame game(builder);
    Answer information = game.Ask(DEBUG_INFORMATION);
    EXPECT_EQ(information.ReadInt32(), 0);
    EXPECT_TRUE(information.AtEnd());

    game.Ask(DEBUG_STATUS, {0, 1 | 2});
    game.Frames(2);
    Answer status = game.Ask(DEBUG_STATUS, {0, 2});
    status.Skip(8 + 4 + 12); // one rate, and no events
    status.String();
    EXPECT_EQ(status.ReadInt32(), 2); // frames
    status.Skip(12);
    const int nodes = status.ReadInt32();
    status.Skip(20 * nodes);
    EXPECT_EQ(status.ReadInt32(), 1); // each frame's own tree follows
    EXPECT_EQ(status.Remaining(), 2u * 12 * (1 + nodes));
}

// --- instances and values ----------------------------------------------------------------------------------

TEST(Looking, AnInstanceHasItsFieldsInTheirOrder) {
    packer::GameBuilder builder = QuietGame();
    builder.sprites = {
        {.name = "spr", .frames = {packer::DrawPicture({"####", "####", "####"})}, .originX = 1}};
    builder.objects[0].sprite = "spr";
    DebuggedGame game(builder);
    CInstance& instance = *CInstance_FindById(100001);
    instance.SetImageXScale(2);
    instance.SetAlarm(11, 9);
    const uint32_t flags = instance.instanceFlags;

    Answer answer = game.Ask(DEBUG_INSTANCES, {3, -5, 424242, 100001});
    EXPECT_THAT(answer.Words(7), ElementsAre(3, -5, 0, 424242, 0, 100001, 1));
    const size_t record = answer.Position();
    const auto field = [&](int number) { return answer.At(record + 4 * (number - 1)); };
    for (const auto& [number, whole] : {std::pair{1, 100001},
                                        {14, 0},
                                        {17, 0xFFFFFF},
                                        {19, 1},
                                        {23, -1},
                                        {34, 9},
                                        {35, -1},
                                        {46, 1},
                                        {47, -1},
                                        {57, 0},
                                        {75, -1}})
        EXPECT_EQ(field(number).ReadInt32(), whole) << number;
    for (const auto& [number, real] : {std::pair{3, 30},
                                       {4, 40},
                                       {8, 270},
                                       {21, 2},
                                       {36, 0},
                                       {42, 30},
                                       {49, 40},
                                       {51, 28},
                                       {53, 8},
                                       {54, 3},
                                       {55, 2},
                                       {77, -1},
                                       {78, -1},
                                       {80, instance.layer}})
        EXPECT_EQ(field(number).ReadFloat(), real) << number;
    answer.Skip(4 * 80);
    EXPECT_EQ(answer.Value(), "kind5");
    EXPECT_THAT(answer.VariablesById(), ElementsAre(Pair("lucky", "7")));
    EXPECT_TRUE(answer.AtEnd());
    EXPECT_EQ(instance.instanceFlags, flags);
}

TEST(Looking, ABodyShowsWhatItsVariablesAnswer) {
    packer::GameBuilder builder = QuietGame();
    builder.sprites = {{.name = "spr", .frames = {packer::DrawPicture({"#"})}}};
    builder.objects[0].sprite = "spr";
    builder.objects[0].physics = {.points = {{0, 0}, {8, 0}, {8, 8}, {0, 8}}};
    builder.rooms[0].physics.emplace();
    DebuggedGame game(builder);
    game.Frames(10);
    Answer answer = game.Ask(DEBUG_INSTANCES, {1, 100001});
    const auto field = [&](int number) { return answer.At(12 + 4 * (number - 1)); };
    EXPECT_EQ(field(57).ReadInt32(), 1);
    EXPECT_EQ(field(70).ReadInt32(), 1);
    for (const auto& [number, name] :
         {std::pair{61, "phy_linear_velocity_y"}, {65, "phy_position_y"}, {73, "phy_mass"}})
        EXPECT_EQ(Answer::Number(field(number).ReadFloat()), game.Watch(std::string("push.v 0.") + name));
}

TEST(Looking, StructsAndArraysAreFoundOnlyWhileTheyLive) {
    const char* const makeBall =
        "push.i function Ball\nconv.i.v\ncall.i @@NewZVLObject@@ 1\npop.v.v global.ball";
    const char* const ball =
        "isstaticok\nbt ready\npush.i.e 3\npop.v.i static.size\nsetstatic\nready:\nexit.i";
    DebuggedGame game(GameOfOneObject({{"Create", makeBall}}, {{"Ball", ball, true}}));
    const auto readStruct = [&](uint64_t reference) {
        Answer answer = game.Ask(DEBUG_STRUCTS, Fields{1}.Add(reference));
        answer.Skip(12);
        Answer::Variables members;
        for (int left = answer.ReadBool32() ? answer.ReadInt32() : 0; left > 0; --left) {
            const std::string name = answer.String();
            members[name] = answer.Value();
        }
        return members;
    };
    const auto readArray = [&](uint64_t reference) {
        Answer answer = game.Ask(DEBUG_ARRAYS, Fields{1}.Add(reference).Add(0));
        answer.Skip(12);
        return answer.Values(answer.Words(3)[2]);
    };
    GlobalObject->Add("thing", Call("json_parse", {R"({"name": "bat"})"}), PROPERTY_NORMAL);
    GlobalObject->Add("row", ArrayOf({1, "two"}), PROPERTY_NORMAL);
    const auto unsent = uint64_t(GlobalObject->GetVarByName("thing").object);
    EXPECT_THAT(readStruct(unsent), IsEmpty());

    EXPECT_EQ(game.Watch("push.v global.thing"), "object0");
    const uint64_t thing = game.reference;
    EXPECT_EQ(game.Watch("push.v global.row"), "array");
    const uint64_t row = game.reference;
    EXPECT_THAT(readStruct(thing), Contains(Pair("name", "bat")));
    EXPECT_EQ(readArray(row), "1 two");
    EXPECT_EQ(readArray(thing), "");
    for (uint64_t nothing : {uint64_t(0), uint64_t(8), thing + 8})
        EXPECT_THAT(readStruct(nothing), IsEmpty());
    EXPECT_EQ(game.Watch("push.v global.ball"), "object0");
    EXPECT_THAT(readStruct(game.reference), ElementsAre(Pair("size", "3"), Pair("toString", testing::_)));

    game.Watch("push.i.e 0\npop.v.i global.thing\npush.i.e 0\npop.v.i global.row");
    GC_Collect();
    EXPECT_THAT(readStruct(thing), IsEmpty());
    EXPECT_EQ(readArray(row), "");
}

TEST(Looking, TheStateOfAGameThatRunsOrStandsBetweenFrames) {
    DebuggedGame game(
        GameOfOneObject({{"Create", "push.i.e 4\npop.v.i global.level"}}, {{"jump", "exit.i"}}));
    game.Frames(1);
    Make("ds_stack_create");
    Answer running = game.Ask(DEBUG_GAME_STATE, {1 | 8});
    EXPECT_FALSE(running.ReadBool32());
    const Answer::Variables globals = running.VariablesById(FIRST_NAMED_VARIABLE);
    EXPECT_THAT(globals, Contains(Pair("level", "4")));
    EXPECT_THAT(globals, testing::Each(Pair(testing::_, testing::Not(testing::AnyOf("object3", "object7")))));
    EXPECT_EQ(running.Words(6)[1], 1);
    EXPECT_THAT(running.Words(3), ElementsAre(1, 100001, 0));
    EXPECT_TRUE(running.AtEnd());

    game.Send(DEBUG_PAUSE);
    Answer paused = game.Ask(DEBUG_GAME_STATE, {2 | 4});
    EXPECT_TRUE(paused.ReadBool32());
    paused.Skip(12);
    EXPECT_THAT(paused.Words(3), ElementsAre(-1, -1, 0));
    paused.String();
    paused.Skip(6 * 4 + 4);
    EXPECT_EQ(paused.ReadInt32(), 38);
    EXPECT_EQ(paused.Words(38)[36], 255);
    const std::vector<int32_t> counts = paused.Words(2);
    EXPECT_EQ(counts[1], 1); // the application surface
    paused.Words(counts[0] + 2 * counts[1]);
    EXPECT_EQ(paused.String(), "");
    EXPECT_TRUE(paused.AtEnd());
}

// --- structures, buffers, pictures -------------------------------------------------------------------------

TEST(Looking, StructuresComeInPagesAndTakeNewElements) {
    DebuggedGame game(QuietGame());
    const int list = Make("ds_list_create"), stack = Make("ds_stack_create"), queue = Make("ds_queue_create");
    const int map = Make("ds_map_create"), priority = Make("ds_priority_create");
    for (int i = 0; i < 120; ++i)
        Call("ds_list_add", {list, i});
    Call("ds_stack_push", {stack, 1, 2, 3});
    Call("ds_queue_enqueue", {queue, 0, 1, 2, 3});
    Call("ds_queue_dequeue", {queue});
    Call("ds_map_add", {map, "key", 1});
    Call("ds_priority_add", {priority, "job", 2.5});
    const int small = Make("ds_grid_create", {20, 20}), large = Make("ds_grid_create", {201, 2});

    const auto set = [&](int kind, int index, int position, int row = 0) {
        return game.Ask(DEBUG_SET_ELEMENT, Fields{kind, index, position, row, 1}.Text("new")).ReadBool32();
    };
    EXPECT_TRUE(set(LIST, list, 119) && set(STACK, stack, 0) && set(QUEUE, queue, 0) && set(MAP, map, 0) &&
                set(PRIORITY, priority, 0) && set(GRID, large, 3, 1));
    EXPECT_FALSE(set(LIST, list, 120) || set(STACK, stack, -1) || set(QUEUE, queue, 3) || set(MAP, map, 1) ||
                 set(PRIORITY, priority, 1) || set(GRID, large, 3, 2) || set(LIST, 99, 0) || set(6, 0, 0));
    game.Ask(DEBUG_SET_ELEMENT, Fields{STACK, stack, 2, 0, 0}.Add(0.5));
    EXPECT_EQ(Show(Call("ds_stack_top", {stack})), Show(Value("new")));

    const struct {
        int kind, index, start;
        std::vector<int32_t> head;
        int values;
        const char* contents;
    } CASES[] = {
        {LIST, list, -1, {120, 0}, 0, ""},
        {LIST, list, 118, {120, 2}, 2, "118 new"},
        {LIST, list, 60, {120, 50}, 1, "60"},
        {LIST, list, INT32_MAX, {120, 0}, 0, ""},
        {LIST, 99, 0, {-1}, 0, ""},
        {STACK, stack, -1, {3, 3}, 3, "new 2 0.5"},
        {QUEUE, queue, 0, {3, 3}, 3, "new 2 3"},
        {MAP, map, -1, {1, 1}, 2, "key new"},
        {PRIORITY, priority, -1, {1, 1}, 1, "new"},
        {GRID, small, -1, {20, 20, 20}, 1, "0"},
        {GRID, large, -1, {201, 2, 0}, 0, ""},
        {GRID, large, 3, {201, 2, 1}, 2, "0 new"},
        {GRID, large, 201, {201, 2, 0}, 0, ""},
    };
    for (const auto& one : CASES) {
        Answer answer = game.Ask(DEBUG_STRUCTURES, {1, one.kind, one.index, one.start});
        EXPECT_THAT(answer.Words(4), ElementsAre(1, one.kind, one.index, std::max(one.start, 0)));
        EXPECT_EQ(answer.Words(int(one.head.size())), one.head) << one.kind << " " << one.start;
        EXPECT_EQ(answer.Values(one.values), one.contents);
        if (one.kind == PRIORITY) {
            EXPECT_EQ(answer.ReadDouble(), 2.5);
        }
    }
}

TEST(Looking, BuffersComeInChunks) {
    DebuggedGame game(QuietGame());
    const struct {
        int size, chunk, offset, count;
    } CASES[] = {
        {3000, 1, 1024, 1024}, {3000, 5, 2048, 952}, {1024, 1, 0, 1024}, {0, 0, 0, 0}, {3000, -1, 2048, 952}};
    for (const auto& one : CASES) {
        const int buffer = Buffer_Create(one.size, buffer_fixed, 1);
        if (one.size > 0) Buffer_Get(buffer)->data[one.offset] = 42;
        Answer answer = game.Ask(DEBUG_BUFFERS, {2, 99, 0, buffer, one.chunk});
        EXPECT_THAT(answer.Words(10),
                    ElementsAre(2, 99, -1, buffer, one.size, 0, 1, 0, one.offset, one.count));
        EXPECT_EQ(answer.Remaining(), size_t(one.count));
        EXPECT_TRUE(answer.AtEnd() || answer.ReadUInt8() == 42);
    }
}

TEST(Looking, AnImageHasWhatWasDrawnSoFar) {
    DebuggedGame game(QuietGame(), Gpu_CreateOpenGL());
    const int surface = GR_Surface_Create(4, 2), texture = GR_Surface_GetTexture(surface);
    Call("surface_set_target", {surface});
    Call("draw_clear", {0xFF});
    Call("draw_rectangle_colour", {2, 0, 9, 9, 0xFF00, 0xFF00, 0xFF00, 0xFF00, 0});
    Answer answer = game.Ask(DEBUG_IMAGES, {3, 999, 0, surface, 0, texture, 1});
    Call("surface_reset_target");
    EXPECT_THAT(answer.Words(7), ElementsAre(3, -1, texture, surface, 4, 2, 32));
    const std::vector<int32_t> pixels = answer.Words(8);
    EXPECT_EQ(uint32_t(pixels[4]), 0xFF0000FF);
    EXPECT_EQ(uint32_t(pixels[7]), 0xFF00FF00);
    EXPECT_THAT(answer.Words(5), ElementsAre(texture, -1, 4, 2, 32));
}
