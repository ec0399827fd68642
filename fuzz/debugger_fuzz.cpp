// A debugger that connects to a running game, sends what the input says, and vanishes. Its commands are well
// formed and name things that exist, until the input damages them. Whatever they say, the game goes on.
#include "core/byte_reader.h"
#include "debug/debug_packets.h"
#include "debug/debugger.h"
#include "debug/link/link.h"
#include "host/net/sockets.h"
#include "network/protocol.h"
#include "script/builtin_functions.h"
#include "script/game_code.h"
#include "support/played_game.h"

namespace {

// --- the game ----------------------------------------------------------------------------------------------

constexpr int INSTANCE_ID = 100001;

// Arguments stand last one first.
std::string Do(const std::string& function, const std::vector<int>& arguments) {
    std::string code;
    for (int argument : arguments)
        code += "push.i " + std::to_string(argument) + "\nconv.i.v\n";
    return code + "call.i " + function + " " + std::to_string(arguments.size()) + "\npopz.v\n";
}

// Its frames only hand values on, so that no watch can make them fail.
packer::GameBuilder MakeGame() {
    packer::GameBuilder game{.debugInformation = true};
    game.sprites = {{.name = "spr", .frames = {packer::Picture(2, 2, packer::OPAQUE_WHITE)}}};
    game.scripts = {{"inner", "arguments 1\npush.v slot.0\npop.v.v local.kept\npush.v local.kept\nret.v"},
                    {"Thing", "push.i.e 1\npop.v.i self.part", true},
                    {"outer", "push.s \"a\"\nconv.s.v\ncall.i inner 1\nret.v"}};
    game.objects = {{.name = "obj",
                     .sprite = "spr",
                     .events = {{"Step", "push.v self.x\ncall.i outer 1\npop.v.v self.answer"}}}};
    game.rooms = {{.name = "room",
                   .width = 8,
                   .height = 8,
                   .layers = {{.name = "Instances", .instances = {{"obj", 0, 0, INSTANCE_ID}}}}}};
    std::string code = "push.i function Thing\nconv.i.v\ncall.i @@NewZVLObject@@ 1\npush.l 5\nconv.l.v\n"
                       "call.i @@NewZVLArray@@ 2\npop.v.v global.row\n";
    // Structure 0 of each kind, with something in it.
    code += Do("ds_grid_create", {3, 2}) + Do("buffer_create", {1, 0, 3000});
    for (const std::string fill : {"list_add", "map_add", "stack_push", "queue_enqueue", "priority_add"})
        code += Do("ds_" + fill.substr(0, fill.find('_')) + "_create", {}) + Do("ds_" + fill, {2, 1, 0});
    game.globalCode = {{"structures", code}};
    return game;
}

std::unique_ptr<PlayedGame> StartGame() {
    std::freopen("/dev/null", "w", stdout);
    auto game = std::make_unique<PlayedGame>(MakeGame());
    // A watch may call anything: here only what touches nothing outside.
    for (BuiltinFunction& function : BuiltinFunctions)
        if (!function.name.starts_with("@@") && function.name != "string" && function.name != "gc_collect")
            function.routine = [](RValue&, CInstance*, CInstance*, int, RValue*) {};
    return game;
}

// --- the debugger ------------------------------------------------------------------------------------------

constexpr const char* WATCHES[] = {
    "push.v global.row",
    "push.v local.kept\npush.s \"a\"\nset.s.v ==\nconv.b.v",
    "push.v self.x\ncall.i string 1\npush.s \"a\"\nadd.s.v\ndup.v\npop.v.v local.kept",
    "call.i @@This@@ 0\ncall.i inner 1\ndup.v\npop.v.v global.made",
    "call.i @@NewZVLArray@@ 0\ncall.i gc_collect 0\npopz.v",
    "push.s \"oops\"\nconv.s.v\ncall.i @@throw@@ 1",
    "push.i.e 0\npushenv end\nbegin:\npush.v other.y\npop.v.v self.y\nend:\npopenv begin\npush.v self.y",
};

class Debugger {
  public:
    explicit Debugger(std::span<const uint8_t> bytes) : input(bytes, "input") {
        Debug_InitRemoteInterface(0, false);
        if (!socket.Open(HostSocket::TCP) || !socket.SetNoDelay() || !socket.SetAbortiveClose(true) ||
            !socket.StartConnect({HostAddress::LOOPBACK, uint16_t(Debug_GetPort())}) ||
            socket.PollConnected(1000) != HostSocket::CONNECTED || !socket.Send(HANDSHAKE_REPLY))
            return;
        Debug_Tick();
        Debug_Tick();
    }
    ~Debugger() { Debug_Shutdown(); }

    void Speak() try {
        for (uint8_t answers[4096]; socket.Receive(answers).count > 0;) {
        }
        if (!socket.Send(BytesOfText(Damaged(MakePacket())))) socket.Close();
    } catch (const DamagedData&) { // the input is used up
        socket.Close();
    }

  private:
    std::string MakePacket() {
        const int command = input.ReadUInt8() % (DEBUG_INFORMATION + 2);
        if (command == 0) return std::string(input.ReadText(input.ReadUInt8() % 32));
        if (command != DEBUG_BATCH) return DebugPacket(command, MakeFields(command));
        const int part = input.ReadUInt8() % DEBUG_INFORMATION;
        return DebugPacket(command, Fields{2, part}.Bytes(MakeFields(part).bytes).Add(DEBUG_PICKED_INSTANCE));
    }

    Fields MakeFields(int command) {
        switch (command) {
        case DEBUG_WATCHES:
            return Fields{1, 0}.Bytes(MakeCode(0));
        case DEBUG_BREAKPOINTS:
            return MakeBreakpoint();
        case DEBUG_STRUCTS:
        case DEBUG_ARRAYS:
            return Fields{1}.Add(ChooseReference()).Add(0);
        case DEBUG_INSTANCES:
            return {1, INSTANCE_ID};
        }
        Fields fields;
        for (int left = input.ReadUInt8() % 8; left > 0; --left) {
            const int8_t number = input.ReadInt8();
            fields.Add<int32_t>(number < -64 ? input.ReadInt32() : number < 0 ? number : number % 8);
        }
        return fields;
    }

    std::string MakeCode(int beforeFunctions) {
        return CodeBlock(WATCHES[input.ReadUInt8() % std::size(WATCHES)], beforeFunctions);
    }

    Fields MakeBreakpoint() {
        const CodeEntryRecord& entry = GameCode.entries[input.ReadUInt8() % GameCode.entries.size()];
        const uint8_t how = input.ReadUInt8();
        const std::string condition = how & 64 ? MakeCode(4) : "";
        const uint64_t address = reinterpret_cast<uintptr_t>(entry.code) + how % 16 * 4;
        return Fields{1}.Add(address).Add<int>(how < 192).Add(int(condition.size())).Bytes(condition);
    }

    // One that was sent, though it may have been collected since.
    uint64_t ChooseReference() {
        const auto& sent = DebugLink.sentReferences;
        return sent.empty() ? input.ReadUInt64() : *std::next(sent.begin(), input.ReadUInt8() % sent.size());
    }

    std::string Damaged(std::string packet) {
        for (int left = input.ReadUInt8() / 32; left > 0 && !packet.empty(); --left) {
            const size_t fromEnd = input.ReadUInt8() % packet.size();
            packet.rbegin()[fromEnd] = char(input.ReadUInt8());
        }
        return packet;
    }

    ByteReader input;
    HostSocket socket;
};

Debugger* Connected = nullptr;

} // namespace

// The linker puts this in place of the engine's, which a game calls while it stands in the middle of its
// code.
void SpeakToStandingGame() asm("__wrap__Z22Runner_ProcessMessagesv");
void SpeakToStandingGame() {
    if (Connected && DebuggerPause) Connected->Speak();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr size_t LONGEST = 128;
    thread_local const auto game = StartGame(); // so that it ends before the engine's statics
    Debugger debugger({data, std::min(size, LONGEST)});
    Connected = &debugger;
    for (; Debug_IsConnected(); game->Frames(1))
        debugger.Speak();
    Connected = nullptr;
    game->Frames(1);
    return 0;
}
