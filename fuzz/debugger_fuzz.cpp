// Packets of any kind from a debugger, at a game that stands in the middle of a script: whatever they say,
// the game goes on afterwards.
#include "core/byte_reader.h"
#include "debug/debug_packets.h"
#include "debug/debugger.h"
#include "network/sockets/socket.h"
#include "network/upcalls.h"
#include "script/builtin_functions.h"
#include "support/played_game.h"

namespace {

std::span<const uint8_t> Input;

// Each begins with its command, its length and a byte that may lay it over a watch that is whole.
void SendPackets(RValue&, CInstance*, CInstance*, int, RValue*) {
    static const std::string watch =
        Fields{1, 0}.bytes + CodeBlock("push.s \"a\"\npush.v self.x\ncall.i string 1\nadd.v.s\ndup.v\n"
                                       "pop.v.v local.kept\npush.v global.row",
                                       0);
    wzSocket connection(SOCKET_TCP);
    connection.packetBuffer = std::make_unique<Buffer_Standard>(64, buffer_grow, 1);
    for (ByteReader input(std::exchange(Input, {}), "input"); input.Remaining() >= 3;) {
        const int command = input.ReadUInt8() % 23;
        const size_t length = input.ReadUInt8(), place = input.ReadUInt8();
        std::string fields(input.ReadText(std::min(length, input.Remaining())));
        if (command == DEBUG_WATCHES && place < watch.size())
            fields = std::string(watch).replace(place, fields.size(), fields);
        connection.packetBuffer->Seek(BUFFER_SEEK_START, 0);
        ProcessDebugPacket(connection, BytesOfText(DebugPacket(command, Fields().Bytes(fields))));
    }
    Debug_OnDisconnected();
}

packer::GameBuilder MakeGame() {
    packer::GameBuilder game{.debugInformation = true};
    game.scripts = {{"stand", "push.i.e 1\npop.v.i local.kept\ncall.i gc_collect 0\nret.v"}};
    game.objects = {{.name = "obj", .events = {{"Step", "push.v self.x\ncall.i stand 1\npopz.v"}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    game.globalCode = {{"row", "push.i.e 3\nconv.i.v\ncall.i array_create 1\npop.v.v global.row"}};
    // Structure 0 of each kind, with something in it. Arguments stand last one first.
    const auto call = [](const std::string& function, const std::vector<int>& arguments) {
        std::string code;
        for (int argument : arguments)
            code += "push.i " + std::to_string(argument) + "\nconv.i.v\n";
        return code + "call.i " + function + " " + std::to_string(arguments.size()) + "\npopz.v\n";
    };
    std::string code = call("ds_grid_create", {3, 2}) + call("buffer_create", {1, 0, 3000});
    for (const std::string fill : {"list_add", "map_add", "stack_push", "queue_enqueue", "priority_add"})
        code += call("ds_" + fill.substr(0, fill.find('_')) + "_create", {}) + call("ds_" + fill, {2, 1, 0});
    game.globalCode.push_back({"structures", code});
    return game;
}

PlayedGame* StartGame() {
    std::freopen("/dev/null", "w", stdout);
    auto* game = new PlayedGame(MakeGame());
    // A watch may call anything: here only what touches nothing outside.
    for (BuiltinFunction& function : BuiltinFunctions)
        if (!function.name.starts_with("@@") && function.name != "string")
            function.routine = [](RValue&, CInstance*, CInstance*, int, RValue*) {};
    Function_Replace("gc_collect", SendPackets);
    return game;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static PlayedGame* game = StartGame();
    Input = {data, size};
    game->Frames(1);
    return 0;
}
