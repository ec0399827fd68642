// The buffer functions that need neither files nor graphics.
#include <string>

#include "data/buffers/buffer_table.h"
#include "data/builtin_tables.h"
#include "script/errors.h"
#include "value/arguments.h"

namespace {

// The buffer that the first argument names; null after a runtime error. Reading a number may run game code,
// so the numbers in further arguments are read first.
IBuffer* BufferOf(const RValue* args) { return Buffer_Require(Arg_GetInt32(args, 0)); }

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

// --- what a buffer is like ---

// For the questions that may be asked of anything; null, without an error, when it names no buffer.
IBuffer* BufferIfAny(const RValue* args) {
    switch (RValue_GetKind(args[0])) {
    case VALUE_STRING: {
        const char first = RValue_GetText(args[0])[0];
        if (first < '0' || first > '9') return nullptr; // Arg_GetInt32 would refuse it
        [[fallthrough]];
    }
    case VALUE_REAL:
    case VALUE_INT32:
    case VALUE_INT64:
    case VALUE_BOOL:
        return Buffer_Get(Arg_GetInt32(args, 0));
    default:
        return nullptr;
    }
}

void Exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Bool(BufferIfAny(args));
}

template<auto Find, auto Member> void GetMember(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const IBuffer* buffer = Find(args);
    result = RValue::Real(buffer ? buffer->*Member : -1);
}

void GetAddress(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const IBuffer* buffer = BufferOf(args);
    result = RValue::Ptr(buffer ? buffer->data : nullptr);
}

void SizeOf(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Buffer_SizeOfType(Arg_GetInt32(args, 0)));
}

void Resize(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int size = Arg_GetInt32(args, 1);
    IBuffer* buffer = BufferOf(args);
    if (!buffer) return;
    buffer->Resize(size);
    if (buffer->size != size) Error_Raise("buffer_resize: Illegal size %d", size);
}

void SetUsedSize(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int size = Arg_GetInt32(args, 1);
    IBuffer* buffer = BufferOf(args);
    if (!buffer) return;
    if (size < 0) return Error_Raise("Illegal size passed to buffer_set_used_size %d", size);
    buffer->RaiseUsedSize(size);
}

// --- ranges ---

void Copy(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(0);
    const int sourceIndex = Arg_GetInt32(args, 0), offset = Arg_GetInt32(args, 1),
              count = Arg_GetInt32(args, 2);
    const int destinationIndex = Arg_GetInt32(args, 3), destinationOffset = Arg_GetInt32(args, 4);
    const IBuffer* source = Buffer_Get(sourceIndex);
    IBuffer* destination = Buffer_Get(destinationIndex);
    if (!source) {
        Error_Raise("Illegal Source Buffer Index %d", sourceIndex);
    } else if (!destination) {
        Error_Raise("Illegal Destination Buffer Index %d", destinationIndex);
    } else if (source == destination) {
        Error_Raise("Source and Destination buffers can't be the same");
    } else {
        source->CopyTo(offset, count, destination, destinationOffset);
    }
}

void Fill(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int offset = Arg_GetInt32(args, 1), type = Arg_GetInt32(args, 2), count = Arg_GetInt32(args, 4);
    IBuffer* buffer = BufferOf(args);
    if (!buffer) return;
    BufferInUse inUse(buffer);
    buffer->Fill(offset, count, type, args[3], -1, true);
}

template<auto Answer> void AnswerOfRange(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int offset = Arg_GetInt32(args, 1), count = Arg_GetInt32(args, 2);
    if (const IBuffer* buffer = BufferOf(args)) (buffer->*Answer)(result, offset, count);
}

void Base64Decode(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    auto buffer = std::make_unique<Buffer_Standard>();
    const bool decoded = buffer->Base64Decode(Arg_GetString(args, 0), 0, -1);
    result = RValue::Real(decoded ? Buffer_Add(std::move(buffer)) : -1);
}

void Base64DecodeInto(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const std::string text = Arg_GetString(args, 1);
    const int offset = Arg_GetInt32(args, 2);
    if (IBuffer* buffer = BufferOf(args)) buffer->Base64Decode(text.c_str(), offset, -1);
}

// A new buffer of the same kind as the first argument, with the block that convert(buffer, length) makes of
// it.
template<class Convert>
void AnswerBuffer(RValue& result, const RValue* args, const char* name, Convert convert) {
    result = RValue::Real(-1);
    const IBuffer* source = Buffer_Get(Arg_GetInt32(args, 0));
    if (!source) return Error_Raise("Error in %s(): Illegal Buffer Index", name);
    int length;
    if (OwnedBlock<uint8_t[]> block = convert(*source, length))
        result.real = Buffer_CreateFromMemory(std::move(block), length, source->kind, source->alignment);
}

void Compress(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int offset = Arg_GetInt32(args, 1), count = Arg_GetInt32(args, 2);
    AnswerBuffer(result, args, "buffer_compress",
                 [&](const IBuffer& source, int& length) { return source.Compress(offset, count, length); });
}

void Decompress(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    AnswerBuffer(result, args, "buffer_decompress",
                 [](const IBuffer& source, int& length) { return source.Decompress(length); });
}

constexpr BuiltinRow TABLE[] = {
    {"buffer_create", Create, 3},
    {"buffer_delete", Delete, 1},
    {"buffer_write", Write, 3},
    {"buffer_read", Read, 2},
    {"buffer_poke", Poke, 4},
    {"buffer_peek", Peek, 3},
    {"buffer_seek", Seek, 3},
    {"buffer_copy", Copy, 5},
    {"buffer_exists", Exists, 1},
    {"buffer_get_type", GetMember<BufferIfAny, &IBuffer::kind>, 1},
    {"buffer_get_alignment", GetMember<BufferIfAny, &IBuffer::alignment>, 1},
    {"buffer_fill", Fill, 5},
    {"buffer_get_size", GetMember<BufferOf, &IBuffer::size>, 1},
    {"buffer_tell", GetMember<BufferOf, &IBuffer::position>, 1},
    {"buffer_resize", Resize, 2},
    {"buffer_md5", AnswerOfRange<&IBuffer::MD5>, 3},
    {"buffer_sha1", AnswerOfRange<&IBuffer::SHA1>, 3},
    {"buffer_crc32", AnswerOfRange<&IBuffer::CRC32>, 3},
    {"buffer_base64_encode", AnswerOfRange<&IBuffer::Base64Encode>, 3},
    {"buffer_base64_decode", Base64Decode, 1},
    {"buffer_base64_decode_ext", Base64DecodeInto, 3},
    {"buffer_sizeof", SizeOf, 1},
    {"buffer_get_address", GetAddress, 1},
    {"buffer_set_used_size", SetUsedSize, 2},
    {"buffer_compress", Compress, 3},
    {"buffer_decompress", Decompress, 1},
};

// --- quick forms. Those of single values are written by hand, so that they look for the buffer once ---

bool IsNamed(const RValue* args) { return Buffer_Get(Arg_GetInt32(args, 0)); }

bool GetInteger(const RValue& given, int& integer) {
    double number;
    const bool isNumber = Quick_GetNumber(given, number);
    integer = static_cast<int32_t>(Real_ToInt64(number));
    return isNumber;
}

IBuffer* BufferAndType(const RValue& number, const RValue& typeGiven, int& type) {
    int index;
    return GetInteger(number, index) && GetInteger(typeGiven, type) ? Buffer_Get(index) : nullptr;
}

// A value of another kind would be converted, which can fail or leave its text in the scratch area.
bool FitsType(const RValue& value, int type) {
    const bool isText = type == buffer_string || type == buffer_text;
    return isText ? value.kind == VALUE_STRING : RValue_IsNumeric(value);
}

[[gnu::flatten]] RValue QuickWrite(const RValue& number, const RValue& typeGiven, const RValue& value,
                                   const RValue&) {
    int type;
    IBuffer* buffer = BufferAndType(number, typeGiven, type);
    if (double real; buffer && Quick_GetNumber(value, real) && buffer->WriteNumber(type, real))
        return RValue::Real(BUFFER_OK);
    return buffer && FitsType(value, type) ? RValue::Real(buffer->Write(type, value)) : RValue::Unset();
}

[[gnu::flatten]] RValue QuickPoke(const RValue& number, const RValue& place, const RValue& typeGiven,
                                  const RValue& value) {
    int type, offset;
    IBuffer* buffer = BufferAndType(number, typeGiven, type);
    if (!buffer || !GetInteger(place, offset) || !FitsType(value, type)) return RValue::Unset();
    if (double real; !Quick_GetNumber(value, real) || !buffer->PokeNumber(offset, type, real))
        buffer->Poke(offset, type, value);
    return RValue::Undefined();
}

[[gnu::flatten]] RValue QuickRead(const RValue& number, const RValue& typeGiven, const RValue&,
                                  const RValue&) {
    int type;
    IBuffer* buffer = BufferAndType(number, typeGiven, type);
    if (!buffer) return RValue::Unset();
    if (const RValue read = buffer->ReadNumber(type); read.kind != VALUE_UNSET) return read;
    // Far enough from the end, however the position is aligned and whatever the type is.
    if (int64_t{buffer->position} + buffer->alignment + 8 > buffer->size) return RValue::Unset();
    RValue result = RValue::Undefined();
    buffer->Read(type, result);
    return result;
}

[[gnu::flatten]] RValue QuickPeek(const RValue& number, const RValue& place, const RValue& typeGiven,
                                  const RValue&) {
    int type, offset;
    IBuffer* buffer = BufferAndType(number, typeGiven, type);
    if (!buffer || !GetInteger(place, offset)) return RValue::Unset();
    if (const RValue read = buffer->PeekNumber(offset, type); read.kind != VALUE_UNSET) return read;
    RValue result = RValue::Undefined();
    buffer->Peek(offset, type, result);
    return result;
}

constexpr QuickForm QUICK_FORMS[] = {
    {Write, "nnv", QuickWrite},
    {Poke, "nnnv", QuickPoke},
    {Read, "nn", QuickRead},
    {Peek, "nnn", QuickPeek},
    QUICK<TABLE, "buffer_seek", "nnn", IsNamed>,
    QUICK<TABLE, "buffer_tell", "n", IsNamed>,
    QUICK<TABLE, "buffer_get_size", "n", IsNamed>,
};

} // namespace

BuiltinTable Buffer_Builtins() { return TABLE; }
QuickFormTable Buffer_QuickForms() { return QUICK_FORMS; }
