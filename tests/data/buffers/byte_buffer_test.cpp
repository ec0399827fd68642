#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <string>
#include <vector>

#include "data/buffers/byte_buffer.h"
#include "value/scoped_value.h"

namespace {

int WriteNumber(IBuffer& buffer, int type, double number) { return buffer.Write(type, RValue::Real(number)); }

ScopedValue ReadValue(IBuffer& buffer, int type, int expected = BUFFER_OK) {
    ScopedValue value;
    EXPECT_EQ(buffer.Read(type, value), expected);
    return value;
}

TEST(ByteBuffer, TypedValuesComeBackInTheirKinds) {
    struct Case {
        int type;
        double written;
        uint32_t kind;
        double read;
    };
    const Case cases[] = {
        {buffer_u8, 300, VALUE_INT32, 44},           {buffer_s8, 255, VALUE_INT32, -1},
        {buffer_u16, 65535, VALUE_INT32, 65535},     {buffer_s16, 65535, VALUE_INT32, -1},
        {buffer_u32, -1, VALUE_INT64, 4294967295.0}, {buffer_s32, 4294967295.0, VALUE_INT32, -1},
        {buffer_f16, 0.5, VALUE_REAL, 0.5},          {buffer_f32, 0.1, VALUE_REAL, 0.1f},
        {buffer_f64, 0.1, VALUE_REAL, 0.1},          {buffer_bool, 7, VALUE_INT32, 1},
        {buffer_u64, -2, VALUE_INT64, -2},
    };
    for (const Case& test : cases) {
        Buffer_Standard buffer(0, buffer_grow, 1);
        ASSERT_EQ(WriteNumber(buffer, test.type, test.written), BUFFER_OK);
        EXPECT_EQ(buffer.usedSize, Buffer_SizeOfType(test.type));
        buffer.Seek(BUFFER_SEEK_START, 0);
        ScopedValue value = ReadValue(buffer, test.type);
        EXPECT_EQ(value.kind, test.kind) << test.type;
        double number = value.kind == VALUE_INT32   ? value.int32
                        : value.kind == VALUE_INT64 ? static_cast<double>(value.int64)
                                                    : value.real;
        EXPECT_EQ(number, test.read) << test.type;
    }
}

TEST(ByteBuffer, ThePositionIsAlignedEvenWhenThereIsNoRoom) {
    Buffer_Standard buffer(8, buffer_fixed, 3); // rounded up to 4
    EXPECT_EQ(buffer.alignment, 4);
    EXPECT_EQ(WriteNumber(buffer, buffer_u8, 1), BUFFER_OK);
    EXPECT_EQ(WriteNumber(buffer, buffer_u32, 2), BUFFER_OK);
    EXPECT_EQ(buffer.position, 8);
    EXPECT_EQ(buffer.data[4], 2);
    EXPECT_EQ(WriteNumber(buffer, buffer_u32, 3), BUFFER_NO_ROOM);
    EXPECT_EQ(buffer.position, 8);
    EXPECT_EQ(ReadValue(buffer, buffer_u8, BUFFER_ERROR).real, -3);
    buffer.Seek(BUFFER_SEEK_START, 5);
    EXPECT_EQ(ReadValue(buffer, buffer_u8, BUFFER_ERROR).real, -3);
    EXPECT_EQ(buffer.position, 8);
    buffer.Seek(BUFFER_SEEK_START, 0);
    EXPECT_EQ(ReadValue(buffer, 99, BUFFER_ERROR).real, 0);

    const std::pair<int, int> alignments[] = {{1, 1}, {300, 512}, {512, 1}, {1024, 1}};
    for (auto [requested, effective] : alignments) {
        Buffer_Standard aligned(4, buffer_fixed, requested);
        EXPECT_EQ(aligned.alignment, effective);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(aligned.data) % effective, 0u);
    }
}

TEST(ByteBuffer, GrowsByDoublingAndKeepsItsBytes) {
    Buffer_Standard buffer;
    EXPECT_EQ(WriteNumber(buffer, buffer_u8, 1), BUFFER_OK);
    EXPECT_EQ(buffer.size, 4);
    EXPECT_EQ(buffer.Write(buffer_string, ScopedValue("a longer text")), BUFFER_OK);
    EXPECT_EQ(buffer.size, 16);
    EXPECT_EQ(buffer.usedSize, 15);
    const uint8_t bytes[40] = {};
    EXPECT_EQ(buffer.WriteArray(buffer_u8, bytes, 40), BUFFER_OK);
    EXPECT_EQ(buffer.size, 55); // more than twice: what is needed
    EXPECT_EQ(buffer.WriteArray(buffer_u16, bytes, 40), BUFFER_BYTES_ONLY);
    EXPECT_STREQ(reinterpret_cast<char*>(buffer.data) + 1, "a longer text");

    buffer.Resize(2);
    EXPECT_EQ(buffer.position, 0);
    EXPECT_EQ(buffer.usedSize, 2);
}

TEST(ByteBuffer, ResizingKeepsTheBytesAlignedAndAddsOnlyZeros) {
    Buffer_Standard buffer(0, buffer_fixed, 256);
    std::vector<uint8_t> expected;
    for (const int size : {5, 700, 3, 40, 300'000, 90'000, 200'000, 0, 9}) {
        buffer.Resize(size);
        expected.resize(size);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(buffer.data) % 256, 0u);
        EXPECT_TRUE(std::equal(buffer.data, buffer.data + buffer.size, expected.begin(), expected.end()))
            << size;
        for (int place = 0; place < size; ++place)
            buffer.data[place] = expected[place] = uint8_t(1 + place % 251);
    }
}

TEST(ByteBuffer, FarOffsetsHaveNoRoom) {
    Buffer_Standard buffer(4, buffer_grow, 8);
    EXPECT_EQ(buffer.Seek(BUFFER_SEEK_START, int64_t(1) << 40), INT32_MAX);
    EXPECT_EQ(buffer.Seek(BUFFER_SEEK_RELATIVE, INT32_MAX), INT32_MAX);
    EXPECT_EQ(WriteNumber(buffer, buffer_f64, 1), BUFFER_NO_ROOM);
    const uint8_t byte = 1;
    EXPECT_EQ(buffer.WriteArray(buffer_u8, &byte, 1), BUFFER_NO_ROOM);
    EXPECT_EQ(buffer.WriteBlock(&byte, 1, 1), 0);
    EXPECT_EQ(ReadValue(buffer, buffer_u8, BUFFER_ERROR).real, -3);
    EXPECT_EQ(buffer.size, 4);

    ScopedValue value = ScopedValue::Owning(RValue::Real(5));
    buffer.Peek(INT64_MAX, buffer_u32, value);
    buffer.Peek(-1, buffer_u8, value);
    buffer.Poke(2, buffer_u32, value); // would end outside
    EXPECT_EQ(value.real, 5);
    EXPECT_EQ(buffer.usedSize, 0);
}

TEST(ByteBuffer, WrapBuffersGoOnAtTheStart) {
    Buffer_Standard buffer(6, buffer_wrap, 4);
    buffer.Seek(BUFFER_SEEK_START, 4);
    ASSERT_EQ(WriteNumber(buffer, buffer_u32, 0x04030201), BUFFER_OK);
    const uint8_t expected[] = {3, 4, 0, 0, 1, 2};
    EXPECT_EQ(memcmp(buffer.data, expected, 6), 0);
    EXPECT_EQ(buffer.position, 2);
    EXPECT_EQ(buffer.wrapOffset, 2);
    EXPECT_EQ(buffer.usedSize, 6);

    EXPECT_EQ(buffer.Seek(BUFFER_SEEK_RELATIVE, -4), 4); // back over the start
    EXPECT_EQ(buffer.wrapOffset, 0);
    EXPECT_EQ(ReadValue(buffer, buffer_s32).int32, 0x04030201);
    EXPECT_EQ(buffer.Seek(BUFFER_SEEK_RELATIVE, -2'000'000'000), (2 + 6 - 2'000'000'000 % 6) % 6);

    std::vector<uint8_t> bytes = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    buffer.Seek(BUFFER_SEEK_START, 5);
    EXPECT_EQ(buffer.WriteBlock(bytes.data(), 3, 3), 9);
    EXPECT_EQ(buffer.position, 2);
    std::vector<uint8_t> read(12);
    buffer.Seek(BUFFER_SEEK_START, 2);
    EXPECT_EQ(buffer.ReadBlock(read.data(), 1, 12), 12);
    EXPECT_EQ(read, (std::vector<uint8_t>{4, 5, 6, 7, 8, 9, 4, 5, 6, 7, 8, 9}));

    Buffer_Standard empty(0, buffer_wrap, 4);
    EXPECT_EQ(WriteNumber(empty, buffer_u8, 1), BUFFER_NO_ROOM);
    EXPECT_EQ(empty.WriteBlock(bytes.data(), 1, 1), 0);
    EXPECT_EQ(empty.Seek(BUFFER_SEEK_RELATIVE, -3), 0);
    Buffer_Standard unused; // has no memory at all
    ScopedValue text;
    unused.Peek(0, buffer_text, text);
    EXPECT_EQ(text.kind, VALUE_STRING);
}

TEST(ByteBuffer, TextsEndAtAZeroByteOrWithTheBuffer) {
    Buffer_Standard buffer(6, buffer_fixed, 1);
    EXPECT_EQ(buffer.Write(buffer_text, ScopedValue("abc")), BUFFER_OK);
    EXPECT_EQ(buffer.Write(buffer_string, ScopedValue("de")), BUFFER_OK);
    buffer.Seek(BUFFER_SEEK_START, 1);
    EXPECT_STREQ(RValue_GetText(ReadValue(buffer, buffer_string)), "bcde");
    buffer.data[5] = 'f';
    buffer.Seek(BUFFER_SEEK_START, 3);
    EXPECT_STREQ(RValue_GetText(ReadValue(buffer, buffer_text)), "def");
    EXPECT_EQ(buffer.position, 7);

    ScopedValue text;
    buffer.Peek(6, buffer_string, text);
    EXPECT_STREQ(text.string->Text(), "");
    EXPECT_EQ(buffer.Write(buffer_string, ScopedValue("x")), BUFFER_NO_ROOM);
    buffer.Seek(BUFFER_SEEK_START, 0);
    ScopedValue none(static_cast<const char*>(nullptr));
    EXPECT_EQ(buffer.Write(buffer_string, none), BUFFER_ERROR);
    EXPECT_EQ(buffer.WriteString(nullptr), BUFFER_OK); // the mark of a missing text
    buffer.Seek(BUFFER_SEEK_START, 0);
    EXPECT_STREQ(buffer.ReadString().get(), "\x04");
}

TEST(ByteBuffer, FastBuffersKnowOnlyBytes) {
    Buffer_Fast buffer(2, 4);
    EXPECT_EQ(WriteNumber(buffer, buffer_s16, 1), BUFFER_BYTES_ONLY);
    EXPECT_EQ(WriteNumber(buffer, buffer_u8, 255), BUFFER_OK);
    EXPECT_EQ(WriteNumber(buffer, buffer_u8, 1), BUFFER_OK);
    EXPECT_EQ(WriteNumber(buffer, buffer_u8, 2), BUFFER_NO_ROOM);
    buffer.Seek(BUFFER_SEEK_START, 0);
    ScopedValue value = ReadValue(buffer, buffer_u8);
    EXPECT_EQ(value.kind, VALUE_REAL);
    EXPECT_EQ(value.real, 255);
    buffer.Peek(2, buffer_u8, value);
    EXPECT_EQ(value.real, 0);
}

TEST(HalfPrecision, EveryHalfSurvivesAndFloatsAreRounded) {
    for (int half = 0; half < 0x10000; ++half) {
        float number = Half_ToFloat(static_cast<uint16_t>(half));
        if (std::isnan(number)) {
            EXPECT_EQ(Float_ToHalf(number), (half & 0x8000) | 0x7E00);
        } else {
            ASSERT_EQ(Float_ToHalf(number), half);
        }
    }
    EXPECT_EQ(Float_ToHalf(65519), 0x7BFF);
    EXPECT_EQ(Float_ToHalf(65520), 0x7C00);
    EXPECT_EQ(Float_ToHalf(-1e30f), 0xFC00);
    EXPECT_EQ(Float_ToHalf(1.00048828125f), 0x3C01); // half a unit rounds up
    EXPECT_EQ(Half_ToFloat(1), 0x1p-24f);
}

} // namespace
