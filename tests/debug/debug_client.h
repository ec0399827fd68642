// The other end of the debugger's link, as far as tests need one: packets, the handshake, and readers for
// what the answers are made of.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <gmock/gmock.h>
#include <map>
#include <sstream>
#include <thread>

#include "core/byte_reader.h"
#include "core/threads.h"
#include "debug/debug_packets.h"
#include "debug/debugger.h"
#include "host/net/sockets.h"
#include "network/protocol.h"
#include "script/code.h"
#include "script/game_code.h"
#include "support/played_game.h"
#include "vm/debugging/source_lines.h"

class Answer : private std::string, public ByteReader {
  public:
    explicit Answer(std::string bytes)
        : std::string(std::move(bytes)), ByteReader(std::string::data(), size(), "answer") {}
    Answer(const Answer&) = delete;

    std::string String() {
        const uint32_t length = ReadUInt32();
        return std::string(ReadText(length).substr(0, length - 1));
    }
    // Numbers and texts as they are; of arrays and objects the kind, while `reference` keeps the address.
    std::string Value() {
        switch (const uint32_t kind = ReadUInt32() & 0x0FFFFFFF) {
        case VALUE_REAL:
        case VALUE_BOOL:
            return Number(ReadDouble());
        case VALUE_INT32:
            return Number(ReadInt32());
        case VALUE_INT64:
            return Number(double(ReadInt64()));
        case VALUE_STRING:
            return String();
        case VALUE_ARRAY:
            reference = ReadUInt64();
            return "array";
        case VALUE_OBJECT:
            reference = ReadUInt64();
            return "object" + Number(ReadInt32());
        default:
            return "kind" + Number(kind);
        }
    }
    std::string Values(int count) { // with blanks between them
        std::string all;
        for (int i = 0; i < count; ++i)
            all += (i ? " " : "") + Value();
        return all;
    }
    std::vector<int32_t> Words(int count) {
        std::vector<int32_t> words(count);
        for (int32_t& word : words)
            word = ReadInt32();
        return words;
    }
    using Variables = std::map<std::string, std::string>;
    Variables VariablesById(int firstId = 0) {
        Variables variables;
        for (int left = ReadInt32(); left > 0; --left) {
            const std::string name = Code_Variable_GetName(firstId + ReadInt32());
            variables[name] = Value();
        }
        return variables;
    }
    static std::string Number(double number) { return (std::ostringstream() << number).str(); }

    uint64_t reference = 0;
};

// One running function.
struct StoppedCall {
    std::string place; // "name:line"
    int self = 0;
    std::string arguments;
    Answer::Variables locals;
};

class DebugClient {
  public:
    explicit DebugClient(int port = Debug_GetPort()) {
        const HostAddress game{HostAddress::LOOPBACK, uint16_t(port)};
        if (!socket.Open(HostSocket::TCP) || !socket.StartConnect(game) || !socket.SetNoDelay() ||
            socket.PollConnected(60'000) != HostSocket::CONNECTED)
            throw std::runtime_error("no connection");
        EXPECT_EQ(Receive(GREETING.size()), GREETING);
        SendBytes(std::string(TextOfBytes(HANDSHAKE_REPLY)));
        Receive(HANDSHAKE_ANSWER.size());
    }

    void SendBytes(const std::string& bytes) {
        for (ByteSpan rest = BytesOfText(bytes); !rest.empty(); Wait(0))
            rest = rest.subspan(socket.Send(rest).count);
    }
    void Send(int command, const Fields& fields = {}) { SendBytes(DebugPacket(command, fields)); }
    Answer Ask(int command, const Fields& fields = {}) {
        Send(command, fields);
        return NextAnswer(command);
    }
    Answer NextAnswer(int command) {
        Answer head(Receive(8));
        EXPECT_EQ(head.ReadUInt32(), 0xBE11C0DE);
        std::string rest = Receive(head.ReadUInt32() - 8);
        if (command == DEBUG_INFORMATION) return Answer(rest);
        EXPECT_EQ(Answer(rest).ReadInt32(), command);
        return Answer(rest.substr(4));
    }
    void SkipAnswersUpTo(int command) {
        for (bool found = false; !found;) {
            const std::vector<int32_t> head = Answer(Receive(12)).Words(3);
            Receive(head[1] - 12);
            found = head[2] == command;
        }
    }
    void Settle() { Ask(DEBUG_PICKED_INSTANCE); } // all that was sent has been done
    void Vanish() { socket.Close(); }

    std::string Watch(const std::string& listing) {
        Answer answer = Ask(DEBUG_WATCHES, Fields{1, 77}.Bytes(CodeBlock(listing, 0)));
        EXPECT_THAT(answer.Words(2), testing::ElementsAre(1, 77));
        const std::string value = answer.Value();
        reference = answer.reference;
        return value;
    }
    uint64_t reference = 0; // of the last watch

    void SetBreakpoint(uint64_t address, const std::string& condition = "", bool on = true) {
        const std::string block = condition.empty() ? "" : CodeBlock(condition, 4);
        Send(DEBUG_BREAKPOINTS, Fields{1}.Add(address).Add<int>(on).Add(int(block.size())).Bytes(block));
        Settle();
    }
    // Of the first instruction of a line, counted from 1.
    static uint64_t AddressOf(const std::string& codeName, int line) {
        for (const CCode* code = CodeChain; code; code = code->next)
            for (int position = 0; code->Name() == codeName && position < code->buffer->size; position += 4)
                if (LineAt(*code, position) == line) return uint64_t(code->buffer->code + position);
        throw std::runtime_error("no such line");
    }

    // Waits until the game stands in its code. Innermost first.
    std::vector<StoppedCall> AwaitStop() {
        constexpr int LOCALS = 16, CALL_STACK = 64;
        for (;; Wait(1)) {
            Answer state = Ask(DEBUG_GAME_STATE, {LOCALS | CALL_STACK});
            if (!state.ReadBool32()) continue;
            state.Skip(12);
            if (state.At(state.Position()).ReadInt64() == -1) continue;
            std::vector calls{ReadPlace(state)};
            calls[0].locals = state.VariablesById();
            EXPECT_EQ(state.ReadInt32(), 0); // self was not asked for
            calls[0].arguments = state.Values(state.ReadInt32());
            for (int left = state.ReadInt32(); left > 0; --left) {
                StoppedCall& call = calls.emplace_back(ReadPlace(state));
                call.arguments = state.Values(state.ReadInt32());
                call.locals = state.VariablesById();
            }
            return calls;
        }
    }
    std::string Step(int kind) {
        Send(DEBUG_STEP, {kind});
        return AwaitStop()[0].place;
    }

  private:
    static int LineAt(const CCode& code, int position) {
        const auto* entry = Debug_FindLineEntry(code.lineTable.get(), position);
        return entry ? 1 + int(std::count(code.source, code.source + entry->sourceOffset, '\n')) : 0;
    }
    static StoppedCall ReadPlace(Answer& state) {
        const uint64_t address = state.ReadUInt64();
        const int position = state.ReadInt32();
        StoppedCall call;
        for (const CCode* code = CodeChain; code; code = code->next)
            if (uint64_t(code->buffer->code) == address)
                call.place = code->Name() + (":" + std::to_string(LineAt(*code, position)));
        if ((call.self = state.ReadInt32()) == -1) state.Value();
        if (state.ReadInt32() == -1) state.Value();
        return call;
    }

    // On the game's own thread the link must be served meanwhile; beside it the game's clock must go on.
    void Wait(int milliseconds) {
        if (std::chrono::steady_clock::now() > deadline) throw std::runtime_error("the game does not answer");
        if (Host_IsMainThread())
            Debug_Tick();
        else
            Thread_Sleep(milliseconds * 10);
        socket.WaitReadable(milliseconds);
    }
    std::string Receive(size_t count) {
        std::string bytes(count, 0);
        for (size_t done = 0; done < count;) {
            const HostMoved moved = socket.Receive({reinterpret_cast<uint8_t*>(&bytes[done]), count - done});
            if (moved.count == 0 && !moved.WouldBlock()) throw std::runtime_error("the game has hung up");
            if (moved.count == 0) Wait(1);
            done += moved.count;
        }
        return bytes;
    }

    HostSocket socket;
    const std::chrono::steady_clock::time_point deadline =
        std::chrono::steady_clock::now() + std::chrono::minutes(10);
};

// What the command line would say, for as long as a test's game lives.
struct DebugServerOption {
    DebugServerOption() { CommandLine.debugPort = 0; }
    ~DebugServerOption() { CommandLine = {}; }
};

inline packer::GameBuilder GameOfOneObject(std::vector<packer::Event> events,
                                           std::vector<packer::Script> scripts = {}) {
    packer::GameBuilder game{.debugInformation = true};
    game.objects = {{.name = "obj", .events = std::move(events)}};
    game.scripts = std::move(scripts);
    game.rooms = {
        {.name = "room", .layers = {{.name = "Instances", .instances = {{"obj", 30, 40, 100001}}}}}};
    return game;
}

class DebuggedGame : DebugServerOption, public PlayedGame, public DebugClient {
  public:
    using PlayedGame::PlayedGame;

    // Plays frames while the debugger does its part on another thread. It vanishes when it is done.
    void Debug(int frames, const std::function<void()>& session) {
        std::atomic<bool> done = false;
        std::thread debugger([&] {
            EXPECT_NO_THROW(session());
            Vanish();
            done = true;
        });
        Frames(frames);
        while (!done || Debug_IsConnected())
            Debug_Tick();
        debugger.join();
    }
};
