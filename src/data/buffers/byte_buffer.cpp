#include "data/buffers/byte_buffer.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "value/arguments.h"
#include "value/conversions.h"
#include "value/scoped_value.h"

namespace {

constexpr int MAX_ALIGNMENT = 512;
constexpr int MAX_SIZE = INT32_MAX - MAX_ALIGNMENT;

// Games ask for alignments up to 1024, of which only the low nine bits ever counted: 512 and 1024 give 1.
int EffectiveAlignment(int requested) {
    return static_cast<int>(std::bit_ceil(static_cast<unsigned>(requested) % MAX_ALIGNMENT));
}

void SetReal(RValue& result, double number) {
    RValue_Free(result);
    result = RValue::Real(number);
}

} // namespace

int Buffer_SizeOfType(int type) {
    switch (type) {
    case buffer_u8:
    case buffer_s8:
    case buffer_bool:
        return 1;
    case buffer_u16:
    case buffer_s16:
    case buffer_f16:
        return 2;
    case buffer_u32:
    case buffer_s32:
    case buffer_f32:
        return 4;
    case buffer_f64:
    case buffer_u64:
        return 8;
    default:
        return 0;
    }
}

// --- every kind of buffer ---

IBuffer::IBuffer(int size, int kind, int alignment) : alignment(EffectiveAlignment(alignment)), kind(kind) {
    data = AllocateBlock(size);
    if (data) this->size = size;
}

IBuffer::IBuffer(void* memory, int size, int kind, int alignment, bool ownsMemory)
    : data(static_cast<uint8_t*>(memory)), size(size), alignment(EffectiveAlignment(alignment)), kind(kind),
      rawBlock(data), ownsMemory(ownsMemory) {}

IBuffer::~IBuffer() {
    if (ownsMemory) MemoryManager_Free(rawBlock);
}

// A block of the buffer's own grows where it lies if it can: a game that appends in many small copies resizes
// the buffer for each of them.
uint8_t* IBuffer::AllocateBlock(int64_t newSize) {
    if (newSize < 0 || newSize > MAX_SIZE) return nullptr;
    auto* block =
        static_cast<uint8_t*>(MemoryManager_Realloc(ownsMemory ? rawBlock : nullptr, newSize + alignment));
    if (!block) return nullptr;
    rawBlock = block;
    uintptr_t mask = alignment - 1;
    return block + (-reinterpret_cast<uintptr_t>(block) & mask);
}

void IBuffer::RaiseUsedSize(int64_t end) {
    usedSize = static_cast<int32_t>(std::min<int64_t>(std::max<int64_t>(usedSize, end), size));
}

int IBuffer::Resize(int64_t newSize) {
    const ptrdiff_t oldStart = data - rawBlock;
    uint8_t* newData = AllocateBlock(newSize);
    if (!newData) return usedSize;

    const uint8_t* oldData = ownsMemory ? rawBlock + oldStart : data;
    const int64_t kept = std::min<int64_t>(size, newSize);
    if (kept > 0 && oldData != newData) memmove(newData, oldData, kept);
    memset(newData + kept, 0, newSize - kept);
    lentBlock.reset();
    ownsMemory = true;
    data = newData;
    size = static_cast<int32_t>(newSize);
    if (position >= size) {
        position = 0;
        wrapOffset = 0;
    }
    RaiseUsedSize(position);
    return usedSize;
}

void IBuffer::WrapPosition(int64_t streamPosition) {
    position = WrapOffset(streamPosition);
    // Full rounds through the buffer, which may be negative, move the alignment along.
    int64_t rounds = (streamPosition - position) / size;
    wrapOffset = static_cast<int32_t>((wrapOffset + rounds * size) & (alignment - 1));
}

int IBuffer::WrapOffset(int64_t offset) const {
    int64_t remainder = offset % size;
    return static_cast<int>(remainder < 0 ? remainder + size : remainder);
}

int IBuffer::Seek(int base, int64_t offset) {
    constexpr int64_t LAST = INT32_MAX;
    switch (base) {
    case BUFFER_SEEK_START:
        wrapOffset = 0;
        position = static_cast<int32_t>(std::clamp<int64_t>(offset, 0, LAST));
        break;
    case BUFFER_SEEK_RELATIVE:
        offset = std::clamp(offset, -LAST, LAST) + position;
        if (kind == buffer_wrap && size > 0) {
            WrapPosition(offset);
        } else {
            position = static_cast<int32_t>(std::clamp<int64_t>(offset, 0, LAST));
        }
        break;
    case BUFFER_SEEK_END:
        wrapOffset = 0;
        position = static_cast<int32_t>(size - std::clamp<int64_t>(offset, 0, size));
        break;
    default:
        break;
    }
    return position;
}

int IBuffer::WriteArray(int type, const void* bytes, int count) {
    if (type != buffer_u8) return BUFFER_BYTES_ONLY;
    if (count <= 0) return BUFFER_OK;
    int64_t end = int64_t(position) + count;
    if (end > size && kind == buffer_grow)
        Resize(std::max(end, std::min<int64_t>(int64_t(size) * 2, MAX_SIZE)));
    if (end > size) return BUFFER_NO_ROOM;
    memcpy(data + position, bytes, count);
    position = static_cast<int32_t>(end);
    RaiseUsedSize(end);
    return BUFFER_OK;
}

int IBuffer::ReadBlock(void* destination, int64_t elementSize, int64_t elementCount) {
    int64_t count;
    if (__builtin_mul_overflow(elementSize, elementCount, &count)) return 0;
    if (!destination || count <= 0 || size < 1) return 0;
    if (kind != buffer_wrap) {
        if (position >= size) return 0;
        count = std::min<int64_t>(count, size - position);
        memcpy(destination, data + position, count);
        position += static_cast<int32_t>(count);
        return static_cast<int>(count);
    }
    auto* out = static_cast<uint8_t*>(destination);
    position = WrapOffset(position);
    for (int64_t left = count; left > 0;) {
        int64_t piece = std::min<int64_t>(left, size - position);
        out = std::copy_n(data + position, piece, out);
        position = WrapOffset(position + piece);
        left -= piece;
    }
    return static_cast<int>(count);
}

int IBuffer::WriteBlock(const void* source, int64_t elementSize, int64_t elementCount) {
    int64_t count;
    if (!source || __builtin_mul_overflow(elementSize, elementCount, &count)) return 0;
    if (count <= 0) {
        RaiseUsedSize(position);
        return 0;
    }
    if (kind == buffer_grow && position + count > size) Resize(position + count);
    if (size < 1) return 0;
    if (kind != buffer_wrap) {
        if (position >= size) return 0;
        count = std::min<int64_t>(count, size - position);
        memcpy(data + position, source, count);
        position += static_cast<int32_t>(count);
        RaiseUsedSize(position);
        return static_cast<int>(count);
    }
    auto* bytes = static_cast<const uint8_t*>(source);
    position = WrapOffset(position);
    for (int64_t left = count; left > 0;) {
        int64_t piece = std::min<int64_t>(left, size - position);
        std::copy_n(bytes, piece, data + position);
        bytes += piece;
        RaiseUsedSize(position + piece);
        position = WrapOffset(position + piece);
        left -= piece;
    }
    return static_cast<int>(count);
}

OwnedText IBuffer::ReadString() {
    ScopedValue text;
    Read(buffer_string, text);
    return OwnedText(text.kind == VALUE_STRING ? String_Duplicate(RValue_GetText(text)) : nullptr);
}

int IBuffer::WriteString(const char* text) {
    // Saved games mark a missing text by this character.
    ScopedValue value(text ? text : "\x04");
    return Write(buffer_string, value);
}

// --- typed values ---

namespace {

struct EncodedValue {
    uint8_t number[8];
    const uint8_t* bytes = number;
    int64_t width = 0;

    template<class Number> void SetNumber(Number value) {
        memcpy(number, &value, sizeof(value));
        width = sizeof(value);
    }
    bool SetText(const RValue& value, int terminator) {
        bool hasText = RValue_GetKind(value) != VALUE_STRING || (value.string && value.string->Text());
        if (!hasText) return false;
        const char* text = Arg_GetString(&value, 0);
        bytes = reinterpret_cast<const uint8_t*>(text);
        width = static_cast<int64_t>(strlen(text)) + terminator;
        return true;
    }
};

bool IsText(int type) { return type == buffer_string || type == buffer_text; }

// Hands `take` the value as the type stores it. Does nothing for a type that is no number.
template<class Take> void EncodeNumber(int type, const RValue& value, Take take) {
    switch (type) {
    case buffer_u8:
    case buffer_s8:
        return take(static_cast<uint8_t>(Arg_GetInt32(&value, 0)));
    case buffer_u16:
        return take(static_cast<uint16_t>(Arg_GetUint32(&value, 0)));
    case buffer_s16:
        return take(static_cast<uint16_t>(Arg_GetInt32(&value, 0)));
    case buffer_u32:
        return take(Arg_GetUint32(&value, 0));
    case buffer_s32:
        return take(Arg_GetInt32(&value, 0));
    case buffer_f16:
        return take(Float_ToHalf(static_cast<float>(Arg_GetReal(&value, 0))));
    case buffer_f32:
        return take(Arg_GetFloat(&value, 0));
    case buffer_f64:
        return take(Arg_GetReal(&value, 0));
    case buffer_bool:
        return take(static_cast<uint8_t>(Arg_GetBool(&value, 0)));
    case buffer_u64:
        return take(RValue_ToInt64(value));
    }
}

bool Encode(int type, const RValue& value, EncodedValue& out) {
    if (IsText(type)) return out.SetText(value, type == buffer_string);
    EncodeNumber(type, value, [&out](auto number) { out.SetNumber(number); });
    return out.width > 0;
}

template<class Number> Number As(const uint8_t* bytes) {
    Number number;
    memcpy(&number, bytes, sizeof(number));
    return number;
}

// Integers stay integers, and game code goes on calculating with them as such: 7 / 2 is 3. Existing games
// read their files and packets that way.
RValue Decode(int type, const uint8_t* bytes) {
    switch (type) {
    case buffer_u8:
    case buffer_bool:
        return RValue::Int32(bytes[0]);
    case buffer_s8:
        return RValue::Int32(As<int8_t>(bytes));
    case buffer_u16:
        return RValue::Int32(As<uint16_t>(bytes));
    case buffer_s16:
        return RValue::Int32(As<int16_t>(bytes));
    case buffer_u32:
        return RValue::Int64(As<uint32_t>(bytes));
    case buffer_s32:
        return RValue::Int32(As<int32_t>(bytes));
    case buffer_f16:
        return RValue::Real(Half_ToFloat(As<uint16_t>(bytes)));
    case buffer_f32:
        return RValue::Real(As<float>(bytes));
    case buffer_f64:
        return RValue::Real(As<double>(bytes));
    case buffer_u64:
        return RValue::Int64(As<int64_t>(bytes));
    default:
        return RValue::Real(0);
    }
}

} // namespace

bool IBuffer::HasPlainNumberAt(int64_t offset, int type) const {
    constexpr int WIDEST = 8;
    return (kind == buffer_fixed || kind == buffer_grow) && type >= buffer_u8 && type <= buffer_bool &&
           type != buffer_f16 && offset >= 0 && offset + WIDEST <= size;
}

[[gnu::flatten]] RValue IBuffer::PeekNumber(int32_t offset, int type) const {
    return HasPlainNumberAt(offset, type) ? Decode(type, data + offset) : RValue::Unset();
}

[[gnu::flatten]] RValue IBuffer::ReadNumber(int type) {
    const int64_t offset = AlignedPosition();
    if (!HasPlainNumberAt(offset, type)) return RValue::Unset();
    position = static_cast<int32_t>(offset + Buffer_SizeOfType(type));
    return Decode(type, data + offset);
}

[[gnu::flatten]] bool IBuffer::PokeNumber(int32_t offset, int type, double number) {
    if (!HasPlainNumberAt(offset, type)) return false;
    EncodeNumber(type, RValue::Real(number), [&](auto encoded) {
        memcpy(data + offset, &encoded, sizeof(encoded));
        usedSize = std::max<int32_t>(usedSize, offset + sizeof(encoded));
    });
    return true;
}

[[gnu::flatten]] bool IBuffer::WriteNumber(int type, double number) {
    const int64_t offset = AlignedPosition();
    if (offset > size || !PokeNumber(static_cast<int32_t>(offset), type, number)) return false;
    position = static_cast<int32_t>(offset + Buffer_SizeOfType(type));
    return true;
}

bool Buffer_Standard::AlignPosition() {
    int64_t mask = alignment - 1;
    int64_t aligned = ((int64_t(position) + wrapOffset + mask) & ~mask) - wrapOffset;
    if (aligned >= size && kind == buffer_wrap && size > 0) {
        WrapPosition(aligned);
        return true;
    }
    position = static_cast<int32_t>(std::min<int64_t>(aligned, INT32_MAX));
    return position < size;
}

[[gnu::noinline]] bool Buffer_Standard::MakeRoom(int64_t end) {
    int64_t newSize = size == 0 ? 4 : size;
    while (newSize < end) {
        newSize *= 2;
    }
    if (newSize > MAX_SIZE) newSize = end;
    Resize(newSize);
    return end <= size;
}

void Buffer_Standard::Store(int64_t offset, const uint8_t* bytes, int64_t count) {
    int64_t piece = std::min(count, size - offset);
    if (piece > 0) memcpy(data + offset, bytes, piece);
    RaiseUsedSize(offset + piece);
    for (int64_t i = piece; i < count; ++i) { // a wrap buffer
        data[WrapOffset(offset + i)] = bytes[i];
    }
}

RValue Buffer_Standard::NumberAt(int64_t offset, int type) const {
    uint8_t bytes[8];
    int width = Buffer_SizeOfType(type);
    if (offset + width <= size) return Decode(type, data + offset);
    for (int i = 0; i < width; ++i) {
        bytes[i] = data[WrapOffset(offset + i)];
    }
    return Decode(type, bytes);
}

RValue Buffer_Standard::TextAt(int64_t offset) const {
    if (offset >= size) return RValue::String("");
    auto* text = reinterpret_cast<const char*>(data + offset);
    return RValue::String(RefString_Create(text, static_cast<int>(strnlen(text, size - offset))));
}

[[gnu::flatten]] int Buffer_Standard::Write(int type, const RValue& value) {
    EncodedValue encoded;
    // First of all: a struct's number comes from game code, which may do anything to the buffer.
    bool isEncoded = Encode(type, value, encoded);
    if (!AlignPosition() && kind != buffer_grow) return BUFFER_NO_ROOM;
    if (!isEncoded) return BUFFER_ERROR;

    int64_t end = position + encoded.width;
    if (end > size && kind != buffer_wrap && !(kind == buffer_grow && MakeRoom(end))) return BUFFER_NO_ROOM;
    Store(position, encoded.bytes, encoded.width);
    if (kind == buffer_wrap) {
        WrapPosition(end);
    } else {
        position = static_cast<int32_t>(end);
    }
    return BUFFER_OK;
}

[[gnu::flatten]] int Buffer_Standard::Read(int type, RValue& result) {
    SetReal(result, 0);
    int width = Buffer_SizeOfType(type);
    bool fits = AlignPosition() && (kind == buffer_wrap || int64_t(position) + width <= size);
    if (!fits) {
        result.real = -3;
        return BUFFER_ERROR;
    }
    if (IsText(type)) {
        result = TextAt(position);
        // Past the zero byte, or one beyond the end when there is none.
        position += result.string->Length() + 1;
        return BUFFER_OK;
    }
    if (width == 0) return BUFFER_ERROR;
    result = NumberAt(position, type);
    if (kind == buffer_wrap) {
        WrapPosition(int64_t(position) + width);
    } else {
        position += width;
    }
    return BUFFER_OK;
}

bool Buffer_Standard::FindPlace(int64_t& offset, int64_t width) const {
    if (offset < 0) return false;
    if (kind != buffer_wrap) return offset <= size - width;
    if (size == 0) return false;
    offset = WrapOffset(offset);
    return true;
}

[[gnu::flatten]] void Buffer_Standard::Peek(int64_t offset, int type, RValue& result) {
    if (!FindPlace(offset, Buffer_SizeOfType(type))) return;
    RValue_Free(result);
    result = IsText(type) ? TextAt(offset) : NumberAt(offset, type);
}

[[gnu::flatten]] void Buffer_Standard::Poke(int64_t offset, int type, const RValue& value) {
    EncodedValue encoded;
    if (offset < 0 || !Encode(type, value, encoded) || !FindPlace(offset, encoded.width)) return;
    Store(offset, encoded.bytes, encoded.width);
}

// --- bytes only ---

int Buffer_Fast::Write(int type, const RValue& value) {
    if (type != buffer_u8) return BUFFER_BYTES_ONLY;
    auto byte = static_cast<uint8_t>(Arg_GetInt32(&value, 0)); // may run game code, which moves the position
    if (position >= size) return BUFFER_NO_ROOM;
    data[position] = byte;
    if (position++ >= usedSize) usedSize = position;
    return BUFFER_OK;
}

int Buffer_Fast::Read(int type, RValue& result) {
    SetReal(result, 0);
    if (type != buffer_u8) return BUFFER_BYTES_ONLY;
    if (position >= size) return BUFFER_NO_ROOM;
    result.real = data[position++];
    return BUFFER_OK;
}

void Buffer_Fast::Peek(int64_t offset, int type, RValue& result) {
    bool readable = type == buffer_u8 && offset >= 0 && offset < size;
    SetReal(result, readable ? data[offset] : 0);
}

void Buffer_Fast::Poke(int64_t offset, int type, const RValue& value) {
    if (type != buffer_u8) return;
    auto byte = static_cast<uint8_t>(Arg_GetInt32(&value, 0));
    if (offset < 0 || offset >= size) return;
    data[offset] = byte;
    RaiseUsedSize(offset + 1);
}

// --- half precision ---

uint16_t Float_ToHalf(float number) {
    uint32_t bits = std::bit_cast<uint32_t>(number);
    uint32_t sign = bits >> 16 & 0x8000;
    uint32_t magnitude = bits & 0x7FFFFFFF;
    if (magnitude > 0x7F800000) return static_cast<uint16_t>(sign | 0x7E00);
    if (magnitude >= 0x47800000) return static_cast<uint16_t>(sign | 0x7C00); // 65536 and above
    if (magnitude >= 0x38800000) { // normal: a carry may reach infinity
        return static_cast<uint16_t>(sign | ((magnitude - 0x38000000 + 0x1000) >> 13));
    }
    // Below the smallest normal half the unit is 2^-24 throughout.
    float units = std::bit_cast<float>(magnitude) * 0x1p24f;
    return static_cast<uint16_t>(sign | static_cast<uint32_t>(units + 0.5f));
}

float Half_ToFloat(uint16_t half) {
    int exponent = half >> 10 & 0x1F;
    int mantissa = half & 0x3FF;
    float magnitude;
    if (exponent == 0x1F) {
        magnitude = std::bit_cast<float>(0x7F800000u | static_cast<uint32_t>(mantissa) << 13);
    } else if (exponent == 0) {
        magnitude = static_cast<float>(mantissa) * 0x1p-24f;
    } else {
        magnitude = std::bit_cast<float>(static_cast<uint32_t>(exponent + 112) << 23 |
                                         static_cast<uint32_t>(mantissa) << 13);
    }
    return half & 0x8000 ? -magnitude : magnitude;
}
