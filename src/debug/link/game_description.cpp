#include "debug/link/game_description.h"

#include "core/consoles.h"
#include "core/event_numbers.h"
#include "debug/link/reply.h"
#include "debug/upcalls.h"
#include "object/objects.h"
#include "object/time/timelines.h"
#include "room/rooms.h"
#include "script/builtin_functions.h"
#include "script/scripts.h"
#include "script/variable_names.h"

namespace {

// A word whose highest byte is the first letter: it travels backwards.
void WriteTag(DebugReply& reply, const char (&name)[5]) {
    reply.UInt32(name[0] << 24 | name[1] << 16 | name[2] << 8 | name[3]);
}

// Compiled code has no instructions to point at.
const uint8_t* InstructionsOf(const CCode* code) {
    return code && code->buffer ? code->buffer->code : nullptr;
}

void WriteCode(DebugReply& reply, const CCode* code) {
    reply.Int32(code ? code->index : -1);
    reply.Address(InstructionsOf(code));
}

void WriteCodeNames(DebugReply& reply) {
    reply.Int32(CodeChainCount);
    for (const CCode* code = CodeChain; code; code = code->next) {
        reply.Int32(code->index);
        Debug_WriteString(reply, code->name);
    }
}

void WriteEvents(DebugReply& reply, const CObject& object, int type) {
    DebugReply::Count count(reply);
    for (const auto& entry : object.events) {
        if (entry.key >> 32 != type) continue;
        const CCode* code = entry.value->code.get();
        reply.Int32(static_cast<int32_t>(entry.key));
        WriteCode(reply, code);
        Debug_WriteString(reply, code ? code->name : nullptr);
        ++count;
    }
}

void Debug_WriteObjects(DebugReply& reply) {
    DebugReply::Count count(reply);
    for (const auto& entry : ObjectTable) {
        const CObject& object = *entry.value;
        const int flags = object.solid | object.visible << 1 | object.persistent << 2 | object.managed << 7;
        for (int32_t word :
             {object.index, flags, object.spriteIndex, object.maskIndex, object.depth, object.parentIndex})
            reply.Int32(word);
        Debug_WriteString(reply, object.name.c_str());
        for (int type = 0; type < EVENT_TYPES; ++type)
            WriteEvents(reply, object, type);
        ++count;
    }
}

void Debug_WriteScripts(DebugReply& reply) {
    reply.Int32(Script_Count());
    for (int index = 0; index < Script_Count(); ++index) {
        const CScript* script = Script_Get(index);
        const CCode* code = script ? script->code.get() : nullptr;
        if (InstructionsOf(code)) {
            WriteCode(reply, code);
            reply.Address(code->buffer->code + code->buffer->size);
        } else {
            reply.Int32(-1);
        }
        Debug_WriteString(reply, script ? script->name.c_str() : nullptr);
    }
}

void Debug_WriteFunctionNames(DebugReply& reply) {
    reply.UInt32(BuiltinFunctions.size());
    for (const BuiltinFunction& function : BuiltinFunctions)
        Debug_WriteString(reply, function.name.c_str());
    DebugReply::Count count(reply);
    for (int id = FIRST_NAMED_VARIABLE; id < FIRST_NAMED_VARIABLE + Code_Variable_CountNamed(); ++id) {
        const char* name = Code_Variable_GetName(id);
        if (!*name) continue;
        reply.Int32(id);
        Debug_WriteString(reply, name);
        ++count;
    }
}

void Debug_WriteRoomCode(DebugReply& reply) {
    int named = 0;
    reply.Int32(Room_Count());
    for (int index = 0; index < Room_Count(); ++index) {
        const CRoom* room = Room_Get(index);
        Debug_WriteString(reply, room ? room->name.c_str() : nullptr);
        if (room && room->creationCode)
            WriteCode(reply, room->creationCode.get());
        else
            reply.Int32(-1);
        DebugReply::Count count(reply);
        if (!room) continue;
        for (const RoomInstanceRecord& placed : room->placedInstances) {
            const CCode* code = Code_GetCode(placed.creationCode);
            if (placed.id < 0 || !code) continue;
            WriteCode(reply, code);
            Debug_WriteString(reply, DebugInformation_InstanceCodeName(named++));
            reply.Int32(placed.id);
            ++count;
        }
    }
}

void WriteTimelines(DebugReply& reply) {
    reply.Int32(TimeLine_Count());
    for (int index = 0; index < TimeLine_Count(); ++index) {
        Debug_WriteString(reply, TimeLine_GetName(index));
        const CTimeLine* timeline = TimeLine_Get(index);
        const int moments = timeline ? timeline->GetCount() : 0;
        reply.Int32(moments);
        for (int number = 0; number < moments; ++number) {
            const CTimeLine::Moment& moment = *timeline->GetMoment(number);
            reply.Int32(moment.step);
            WriteCode(reply, moment.event ? moment.event->code.get() : nullptr);
        }
    }
}

void WriteVersion(DebugReply& reply) {
    constexpr int MAJOR = 16, MINOR = 0; // of the protocol
    reply.Int32(MAJOR);
    reply.Int32(MINOR);
}

constexpr struct {
    char tag[5];
    void (*write)(DebugReply& reply);
} SECTIONS[] = {
    {"VER_", WriteVersion},       {"CODE", WriteCodeNames},           {"OBJ_", Debug_WriteObjects},
    {"SCRT", Debug_WriteScripts}, {"FUNC", Debug_WriteFunctionNames}, {"CCOD", Debug_WriteRoomCode},
    {"TMLN", WriteTimelines},
};

} // namespace

void Debug_WriteCodeBuffers(DebugReply& reply) {
    for (const auto& section : SECTIONS) {
        WriteTag(reply, section.tag);
        section.write(reply);
    }
    DebugConsole.Output("%d code buffers added (%d)\n", CodeChainCount, reply.Length());
}

void Debug_WriteDebugInformation(DebugReply& reply) {
    const std::span<const uint8_t> file = DebugInformation_Bytes();
    if (file.empty()) reply.UInt32(0);
    reply.Bytes(file.data(), file.size());
    DebugConsole.Output("Debug_SendWZDebug: packet size %d\n", reply.Length());
}
