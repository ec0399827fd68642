#include "debug/link/commands.h"

#include "core/byte_reader.h"
#include "core/consoles.h"
#include "debug/debugger.h"
#include "debug/link/breakpoints.h"
#include "debug/link/evaluation.h"
#include "debug/link/game_description.h"
#include "debug/link/link.h"
#include "debug/link/reply.h"
#include "debug/link/state_dumps.h"
#include "debug/link/structure_dumps.h"
#include "debug/link/value_dumps.h"
#include "debug/upcalls.h"
#include "network/upcalls.h"
#include "object/instance.h"

namespace {

// --- commands that read ------------------------------------------------------------------------------------

using ReadRoutine = void (*)(ByteReader& request, DebugReply& reply);

// A count, then so many questions; the answer has the same form.
template<ReadRoutine AnswerOne> void AnswerEach(ByteReader& request, DebugReply& reply) {
    const int32_t count = request.ReadCount(sizeof(int32_t));
    reply.Int32(count);
    for (int32_t i = 0; i < count; ++i)
        AnswerOne(request, reply);
}

void AnswerInstance(ByteReader& request, DebugReply& reply) {
    const int32_t id = request.ReadInt32();
    CInstance* instance = id >= 0 ? CInstance_FindById(id) : nullptr;
    reply.Int32(id);
    reply.UInt32(instance != nullptr);
    if (instance) Debug_WriteInstance(reply, *instance);
}

void AnswerStruct(ByteReader& request, DebugReply& reply) {
    const uint64_t reference = request.ReadUInt64();
    reply.UInt64(reference);
    Debug_WriteStruct(reply, reference);
}

void AnswerArray(ByteReader& request, DebugReply& reply) {
    const uint64_t reference = request.ReadUInt64();
    request.Skip(sizeof(int32_t));
    reply.UInt64(reference);
    Debug_WriteArray(reply, reference);
}

ReadRoutine FindReadRoutine(int32_t command) {
    switch (command) {
    case DEBUG_STATUS:
        return Debug_WriteStatus;
    case DEBUG_INSTANCES:
        return AnswerEach<AnswerInstance>;
    case DEBUG_STRUCTS:
        return AnswerEach<AnswerStruct>;
    case DEBUG_WATCHES:
        return AnswerEach<Debug_EvaluateWatch>;
    case DEBUG_GAME_STATE:
        return Debug_WriteGameState;
    case DEBUG_ARRAYS:
        return AnswerEach<AnswerArray>;
    case DEBUG_STRUCTURES:
        return AnswerEach<Debug_WriteDsContents>;
    case DEBUG_PICKED_INSTANCE:
        return [](ByteReader&, DebugReply& reply) { reply.Int32(DebugLink.pickedInstance); };
    case DEBUG_BUFFERS:
        return AnswerEach<Debug_WriteBufferChunk>;
    case DEBUG_SET_ELEMENT:
        return Debug_SetDsElement;
    case DEBUG_IMAGES:
        return AnswerEach<Debug_WriteImage>;
    default:
        return nullptr;
    }
}

void AnswerPartOfBatch(ByteReader& request, DebugReply& reply) {
    const int32_t command = request.ReadInt32();
    reply.Int32(command);
    if (const ReadRoutine answer = FindReadRoutine(command))
        answer(request, reply);
    else
        DebugConsole.Output("Debug_ReadCommand: unknown command %d\n", command);
}

// Those that cannot be part of a batch as well.
ReadRoutine FindAnswer(int32_t command) {
    switch (command) {
    case DEBUG_BATCH:
        return AnswerEach<AnswerPartOfBatch>;
    case DEBUG_CODE_BUFFERS:
        return [](ByteReader&, DebugReply& reply) { Debug_WriteCodeBuffers(reply); };
    case DEBUG_INFORMATION:
        return [](ByteReader&, DebugReply& reply) { Debug_WriteDebugInformation(reply); };
    default:
        return FindReadRoutine(command);
    }
}

// --- commands that steer -----------------------------------------------------------------------------------

void Restart() {
    DebugLink.restartPending = true;
    Runner_RequestRestart();
    if (DebuggerPause) Debug_SetPaused(false);
}

void Steer(int32_t command, ByteReader& request) {
    switch (command) {
    case DEBUG_PAUSE:
        return Debug_SetPaused(true);
    case DEBUG_RUN:
        return Debug_SetPaused(false);
    case DEBUG_STEP:
        return Debug_StartStep(request.ReadInt32());
    case DEBUG_BREAKPOINTS:
        return Debug_SetBreakpoints(request);
    case DEBUG_RESTART:
        return Restart();
    case DEBUG_QUIT:
        DebugLink.quit = true;
        return OutputConsole.Output("Got Debugger quit command\n");
    default:
        return OutputConsole.Output("ProcessDebugPacket called with unknown command %d\n", command);
    }
}

} // namespace

void ProcessDebugPacket(wzSocket& connection, std::span<const uint8_t> packet) {
    constexpr size_t BEFORE_COMMAND = 12;
    try {
        ByteReader request = ByteReader(packet, "debugger packet").At(BEFORE_COMMAND);
        const int32_t command = request.ReadInt32();
        const ReadRoutine answer = FindAnswer(command);
        if (!answer) return Steer(command, request);
        DebugReply reply(connection);
        if (command != DEBUG_INFORMATION) reply.Int32(command);
        answer(request, reply);
        reply.Send();
    } catch (const DamagedData& damage) {
        DebugConsole.Output("A command of the debugger is damaged: %s\n", damage.what());
    } catch (const DebugReplyTooLong&) {
        DebugConsole.Output("The debugger has asked for more than an answer holds\n");
    }
}
