#include "core/byte_reader.h"

#include <functional>
#include <vector>

#include <gtest/gtest.h>

namespace {

// number bytes 1 to 15, then the text "ab", a zero byte, and "c" without one
const std::vector<uint8_t> DATA = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 'a', 'b', 0, 'c'};

TEST(ByteReader, ReadsLittleEndianNumbersAtAnyOffset) {
    ByteReader reader(DATA, "TEST");
    EXPECT_EQ(reader.ReadUInt8(), 1);
    EXPECT_EQ(reader.ReadInt16(), 0x0302);
    EXPECT_EQ(reader.ReadInt32(), 0x07060504);
    EXPECT_EQ(reader.ReadUInt64(), 0x0F0E0D0C0B0A0908u);
    EXPECT_STREQ(reader.ReadText(), "ab");
    EXPECT_EQ(reader.Remaining(), 1u);
    EXPECT_EQ(reader.ReadText(1), "c");
    EXPECT_TRUE(reader.AtEnd());

    const uint8_t numbers[] = {0, 0, 0x20, 0xC0, 0, 0, 0, 0, 0, 0, 0xF8, 0x3F, 0xFF};
    ByteReader floats(numbers, "TEST");
    EXPECT_EQ(floats.ReadFloat(), -2.5f);
    EXPECT_EQ(floats.ReadDouble(), 1.5);
    EXPECT_EQ(floats.ReadInt8(), -1);
}

TEST(ByteReader, RefusesEverythingThatLeavesTheData) {
    const struct {
        const char* what;
        std::function<void(ByteReader&)> read;
    } cases[] = {
        {"number", [](ByteReader& r) { r.Seek(16), r.ReadInt32(); }},
        {"double", [](ByteReader& r) { r.Seek(12), r.ReadDouble(); }},
        {"bytes", [](ByteReader& r) { r.ReadBytes(SIZE_MAX); }},
        {"skip", [](ByteReader& r) { r.Skip(20); }},
        {"seek", [](ByteReader& r) { r.Seek(20); }},
        {"text without an end", [](ByteReader& r) { r.TextAt(18); }},
        {"text behind the end", [](ByteReader& r) { r.TextAt(19); }},
        {"range begin", [](ByteReader& r) { r.Range(20, 0, "X"); }},
        {"range length", [](ByteReader& r) { r.Range(10, SIZE_MAX, "X"); }},
        {"before a range", [](ByteReader& r) { r.Range(4, 8, "X").Seek(3); }},
        {"text before a range", [](ByteReader& r) { r.Range(16, 2, "X").TextAt(15); }},
        {"behind a block", [](ByteReader& r) { r.ReadBlock(3, "X").ReadInt32(); }},
        {"count", [](ByteReader& r) { r.ReadCount(1); }},
        {"empty reader", [](ByteReader&) { ByteReader().ReadUInt8(); }},
    };
    for (auto& [what, read] : cases) {
        ByteReader reader(DATA, "TEST");
        EXPECT_THROW(read(reader), DamagedData) << what;
    }
}

TEST(ByteReader, CountsMustFitWhatFollows) {
    const uint8_t data[] = {2, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 0xFF, 0xFF, 0xFF, 0xFF};
    ByteReader reader(data, "TEST");
    EXPECT_EQ(reader.ReadCount(6), 2);
    reader.Seek(0);
    EXPECT_THROW(reader.ReadCount(7), DamagedData);
    reader.Seek(12);
    EXPECT_THROW(reader.ReadCount(0), DamagedData); // negative
}

TEST(ByteReader, RangesKeepOffsetsAndBlocksStartAnew) {
    ByteReader file(DATA, "FORM");
    ByteReader chunk = file.Range(4, 8, "CHNK");
    EXPECT_EQ(chunk.Position(), 4u);
    chunk.Seek(6);
    EXPECT_EQ(chunk.ReadUInt8(), 7);
    ByteReader block = chunk.ReadBlock(4, "BLCK");
    EXPECT_EQ(chunk.ReadUInt8(), 12);
    EXPECT_TRUE(chunk.AtEnd());
    block.Seek(1);
    EXPECT_EQ(block.ReadUInt8(), 9);
    try {
        block.ReadInt32();
        FAIL();
    } catch (const DamagedData& damage) {
        EXPECT_EQ(damage.RangeName(), "BLCK");
        EXPECT_EQ(damage.Offset(), 9u); // in the file, where somebody would look
        EXPECT_STREQ(damage.what(), "BLCK is damaged at byte 9: 4 bytes wanted, 2 left");
    }
}

} // namespace
