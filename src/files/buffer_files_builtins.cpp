// How game code saves and loads buffers at once. Reading an argument may run game code, so the name is
// copied, and the buffer is looked up last.
#include <string>

#include "core/consoles.h"
#include "data/buffers/buffer_table.h"
#include "files/builtin_tables.h"
#include "value/arguments.h"

namespace {

void SaveRange(const RValue* args, int offset, int count) {
    const std::string name = Arg_GetString(args, 1);
    if (const IBuffer* buffer = Buffer_Require(Arg_GetInt32(args, 0)))
        buffer->Save(name.c_str(), offset, count);
}

void Save(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(0);
    SaveRange(args, 0, -1);
}

void SavePart(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int offset = Arg_GetInt32(args, 2), count = Arg_GetInt32(args, 3);
    SaveRange(args, offset, count);
}

void Load(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    const char* name = Arg_GetString(args, 0);
    auto buffer = std::make_unique<Buffer_Standard>();
    if (buffer->Load(name, 0, -1, 0)) {
        result.real = Buffer_Add(std::move(buffer));
    } else {
        DebugConsole.Output("ERROR!!! :: Failed to open file: %s for buffer_load()\n", name);
    }
}

void LoadRange(const RValue* args, int fileOffset, int count, int offset) {
    const std::string name = Arg_GetString(args, 1);
    if (IBuffer* buffer = Buffer_Require(Arg_GetInt32(args, 0)))
        buffer->Load(name.c_str(), fileOffset, count, offset);
}

void LoadInto(RValue&, CInstance*, CInstance*, int, RValue* args) {
    LoadRange(args, 0, -1, Arg_GetInt32(args, 2));
}

void LoadPart(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int fileOffset = Arg_GetInt32(args, 2), count = Arg_GetInt32(args, 3);
    LoadRange(args, fileOffset, count, Arg_GetInt32(args, 4));
}

constexpr BuiltinRow TABLE[] = {
    {"buffer_save", Save, 2},         {"buffer_save_ext", SavePart, 4},     {"buffer_load", Load, 1},
    {"buffer_load_ext", LoadInto, 3}, {"buffer_load_partial", LoadPart, 5},
};

} // namespace

BuiltinTable BufferFile_Builtins() { return TABLE; }
