#include "data/buffers/buffer_table.h"
#include "data/builtin_tables.h"
#include "script/errors.h"
#include "value/arguments.h"

namespace {

// The buffer that the first argument names; null after a runtime error. Reading a number may run game code,
// so the numbers in further arguments are read first.
IBuffer* BufferOf(const RValue* args) {
    int index = Arg_GetInt32(args, 0);
    IBuffer* buffer = Buffer_Get(index);
    if (!buffer) Error_Raise("Illegal Buffer Index %d", index);
    return buffer;
}

// Writing a struct as a number runs game code, which must not delete the buffer meanwhile.
class BufferInUse {
  public:
    explicit BufferInUse(IBuffer* buffer) : buffer(buffer) { ++buffer->inUseCount; }
    ~BufferInUse() { --buffer->inUseCount; }

  private:
    IBuffer* const buffer;
};

void Create(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    int size = Arg_GetInt32(args, 0), kind = Arg_GetInt32(args, 1), alignment = Arg_GetInt32(args, 2);
    if (size < 0) {
        Error_Raise("buffer_create: Illegal size %d", size);
    } else if (alignment < 1 || alignment > 1024) {
        Error_Raise("buffer_create: Illegal alignment size %d", alignment);
    } else {
        result.real = Buffer_Create(size, kind, alignment);
    }
}

void Delete(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int index = Arg_GetInt32(args, 0);
    IBuffer* buffer = Buffer_Get(index);
    if (buffer && buffer->inUseCount > 0) {
        Error_Raise("Cannot delete buffer, it's in use by %d others", buffer->inUseCount);
    } else {
        Buffer_Free(index);
    }
}

void Write(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    int type = Arg_GetInt32(args, 1);
    IBuffer* buffer = BufferOf(args);
    if (!buffer) return;
    BufferInUse inUse(buffer);
    result.real = buffer->Write(type, args[2]);
}

void Read(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    constexpr double PAST_THE_END = -3;
    result = RValue::Real(0);
    int type = Arg_GetInt32(args, 1);
    IBuffer* buffer = BufferOf(args);
    if (!buffer || buffer->Read(type, result) == BUFFER_OK || result.real != PAST_THE_END) return;
    result = RValue::Real(0);
    Error_Raise("Attempting to read from outside the buffer, returning 0");
}

void Poke(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int offset = Arg_GetInt32(args, 1), type = Arg_GetInt32(args, 2);
    IBuffer* buffer = BufferOf(args);
    if (!buffer) return;
    BufferInUse inUse(buffer);
    buffer->Poke(offset, type, args[3]);
}

void Peek(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    int offset = Arg_GetInt32(args, 1), type = Arg_GetInt32(args, 2);
    if (IBuffer* buffer = BufferOf(args)) buffer->Peek(offset, type, result);
}

void Seek(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    int base = Arg_GetInt32(args, 1), offset = Arg_GetInt32(args, 2);
    if (IBuffer* buffer = BufferOf(args)) result.real = buffer->Seek(base, offset);
}

constexpr BuiltinRow TABLE[] = {
    {"buffer_create", Create, 3}, {"buffer_delete", Delete, 1}, {"buffer_write", Write, 3},
    {"buffer_read", Read, 2},     {"buffer_poke", Poke, 4},     {"buffer_peek", Peek, 3},
    {"buffer_seek", Seek, 3},
};

} // namespace

BuiltinTable Buffer_Builtins() { return TABLE; }
