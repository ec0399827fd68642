#include "debug/link/state_dumps.h"

#include <algorithm>
#include <utility>

#include "core/byte_reader.h"
#include "core/consoles.h"
#include "core/game_format.h"
#include "core/time/game_speed.h"
#include "data/buffers/buffer_table.h"
#include "debug/debugger.h"
#include "debug/link/link.h"
#include "debug/link/reply.h"
#include "debug/link/structure_dumps.h"
#include "debug/link/value_dumps.h"
#include "debug/profiler.h"
#include "debug/upcalls.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/textures/textures.h"
#include "host/os/process.h"
#include "room/live_room.h"
#include "value/conversions.h"
#include "vm/debugging/debugging.h"

// --- the status --------------------------------------------------------------------------------------------

namespace {

// What the game takes, without what lies ready in pools and without the debugger's own buffer.
void WriteMemory(DebugReply& reply) {
    int64_t used, pooled;
    MemoryManager_GetUsage(used, pooled);
    reply.UInt32(static_cast<uint32_t>(std::clamp<int64_t>(used - reply.Capacity(), 0, UINT32_MAX)));
    reply.UInt64(pooled);
}

void WriteFrameRates(DebugReply& reply) {
    if (!LayersEnabled) {
        const int count = std::max(std::exchange(DebugLink.frameRateCount, 0), 1);
        return reply.Int32(Real_ToInt32(std::exchange(DebugLink.frameRateSum, 0) / count));
    }
    reply.UInt32(DebugLink.frameRates.size());
    for (float rate : std::exchange(DebugLink.frameRates, {}))
        reply.Float(rate);
    reply.Int32(Run_FramesLastSecond);
}

void WriteEvents(DebugReply& reply) {
    reply.UInt16(DebugLink.events.size());
    for (const DebugEvent& event : std::exchange(DebugLink.events, {})) {
        reply.UInt16(event.kind);
        Debug_WriteString(reply, event.text.c_str());
    }
}

void Debug_WriteConsoleText(DebugReply& reply) { Debug_WriteString(reply, Debug_TakeConsoleText().c_str()); }

} // namespace

void Debug_WriteStatus(ByteReader& request, DebugReply& reply) {
    constexpr uint32_t PROFILE = 1, AS_FAST_AS_IT_CAN = 2;
    const uint32_t token = request.ReadUInt32(), flags = request.ReadUInt32();
    reply.UInt32(DebuggerPause);
    reply.UInt32(token);
    WriteFrameRates(reply);
    WriteMemory(reply);
    if (LayersEnabled) WriteEvents(reply);
    Debug_WriteConsoleText(reply);
    Profiler::SetEnabled(flags & PROFILE);
    FrameLimiting = !(flags & AS_FAST_AS_IT_CAN);
    Profiler::WriteToDebugger(reply);
}

// --- where the game stands ---------------------------------------------------------------------------------

namespace {

enum Wanted : uint32_t {
    INSTANCES = 1,
    RENDER_STATE = 2,
    PICTURES = 4,
    GLOBALS = 8,
    LOCALS = 16,
    SELF = 32,
    CALL_STACK = 64,
};

void WritePlace(DebugReply& reply, const VMCallView& call) {
    reply.Address(call.code);
    reply.Int32(call.position);
    Debug_WriteOwner(reply, call.self);
    Debug_WriteOwner(reply, call.other);
}

void WriteArguments(DebugReply& reply, const VMCallView& call) {
    reply.Int32(call.argumentCount);
    for (const RValue& argument : std::span(call.arguments, call.argumentCount))
        Debug_WriteValue(reply, argument);
}

void WriteLocals(DebugReply& reply, const VMCallView& call, bool wanted) {
    DebugReply::Count count(reply);
    if (!wanted) return;
    for (const auto& [id, value] : VM_Locals(call)) {
        reply.Int32(id);
        Debug_WriteValue(reply, *value);
        ++count;
    }
}

// Of each run of the interpreter the innermost function and its nearest callers.
void Debug_WriteCallStack(DebugReply& reply) {
    constexpr int MOST_CALLERS = 100;
    std::vector<VMCallView> calls(VM_CallDepth());
    VM_Calls(calls);
    WriteArguments(reply, calls[0]);
    DebugReply::Count count(reply);
    int callers = 0;
    for (size_t i = 1; i < calls.size(); ++i) {
        callers = calls[i - 1].beginsRun ? 0 : callers + 1;
        if (callers > MOST_CALLERS) continue;
        WritePlace(reply, calls[i]);
        WriteArguments(reply, calls[i]);
        WriteLocals(reply, calls[i], true);
        ++count;
    }
}

void WriteRunningCode(DebugReply& reply, uint32_t wanted) {
    VMCallView call;
    if (VM_Calls({&call, 1}) == 0) return reply.UInt64(UINT64_MAX);
    WritePlace(reply, call);
    WriteLocals(reply, call, wanted & LOCALS);
    CInstance* self = wanted & SELF ? Object_AsInstance(call.self) : nullptr;
    reply.UInt32(self != nullptr);
    if (self) Debug_WriteInstance(reply, *self);
    if (wanted & CALL_STACK)
        Debug_WriteCallStack(reply);
    else
        reply.Int32(-1);
}

void Debug_WriteInstanceList(DebugReply& reply, bool wanted) {
    DebugReply::Count count(reply);
    if (!wanted || !Room_Current()) return;
    for (const CInstance* instance : Room_Current()->active) {
        reply.Int32(instance->id);
        reply.Int32(instance->object_index);
        ++count;
    }
}

void WriteRenderState(DebugReply& reply, bool wanted) {
    DebugReply::Count count(reply);
    if (!wanted) return;
    const auto write = [&](uint32_t word) {
        reply.UInt32(word);
        ++count;
    };
    for (int32_t state : RenderStates.DebugState())
        write(state);
    write(GR_Draw_GetColour());
    write(GR_Draw_GetColour() >> 24);
    write(0);
}

void Debug_WriteTexturesAndSurfaces(DebugReply& reply, bool wanted) {
    DebugReply::Count textures(reply), surfaces(reply);
    if (!wanted) return;
    for (int id = 0; id < GR_Texture_TableSize(); ++id) {
        if (!GR_Texture_Exists(id)) continue;
        reply.Int32(id);
        ++textures;
    }
    for (const SurfaceEntry& surface : GR_Surface_List()) {
        reply.Int32(surface.id);
        reply.Int32(surface.texture);
        ++surfaces;
    }
}

void Debug_WriteFrameState(DebugReply& reply, uint32_t wanted) {
    WriteRunningCode(reply, wanted);
    Debug_WriteGlobals(reply, wanted & GLOBALS);
    Debug_WriteConsoleText(reply);
    Debug_WriteDsCounts(reply);
    Debug_WriteInstanceList(reply, wanted & INSTANCES);
    WriteRenderState(reply, wanted & RENDER_STATE);
    Debug_WriteTexturesAndSurfaces(reply, wanted & PICTURES);
    Debug_WriteString(reply, std::exchange(DebugLink.errorText, {}).c_str());
}

void Debug_WriteRunningState(DebugReply& reply, uint32_t wanted) {
    Debug_WriteGlobals(reply, wanted & GLOBALS);
    Debug_WriteDsCounts(reply);
    Debug_WriteInstanceList(reply, wanted & INSTANCES);
}

} // namespace

void Debug_WriteGameState(ByteReader& request, DebugReply& reply) {
    const uint32_t wanted = request.ReadUInt32();
    reply.UInt32(DebuggerPause);
    if (!DebuggerPause) return Debug_WriteRunningState(reply, wanted);
    WriteMemory(reply);
    Debug_WriteFrameState(reply, wanted);
}

// --- bytes and pixels --------------------------------------------------------------------------------------

void Debug_WriteBufferChunk(ByteReader& request, DebugReply& reply) {
    constexpr int64_t CHUNK = 1024;
    const int32_t index = request.ReadInt32();
    const int64_t chunk = request.ReadUInt32();
    reply.Int32(index);
    const IBuffer* buffer = Buffer_Get(index);
    if (!buffer) return reply.Int32(-1);
    const auto offset = static_cast<int32_t>(std::min(chunk, (buffer->size - 1) / CHUNK) * CHUNK);
    const int32_t count = std::min<int32_t>(buffer->size - offset, CHUNK);
    for (int32_t word : {buffer->size, buffer->kind, buffer->alignment, buffer->position, offset, count})
        reply.Int32(word);
    reply.Bytes(buffer->data + offset, count);
}

void Debug_WriteImage(ByteReader& request, DebugReply& reply) {
    const int32_t id = request.ReadInt32();
    const bool isTexture = request.ReadBool32();
    const int32_t textureId = isTexture ? id : GR_Surface_GetTexture(id);
    TextureD3D* texture = GR_Texture_GetTexture(textureId);
    // The device works for the main thread only, which may be waiting for a dialog.
    if (!texture || !GR_HasDevice() || !Host_IsMainThread()) return reply.Int32(-1);
    VertexBuilder_Flush();
    const int width = texture->width, height = texture->height;
    const auto pixels = GR_Texture_ReadPixels(texture, 0, 0, width, height);
    if (!pixels) return reply.Int32(-1);
    const size_t size = size_t(width) * size_t(height) * sizeof(uint32_t);
    for (int32_t word : {textureId, isTexture ? -1 : id, width, height, static_cast<int32_t>(size)})
        reply.Int32(word);
    reply.Bytes(pixels.get(), size);
}
