#include "core/byte_stream.h"

#include <cstring>
#include <string>
#include <vector>

#include <gtest/gtest.h>
#include <zlib.h>

namespace {

TEST(ByteStream, ValuesComeBackFromHexadecimalText) {
    CStream out;
    out.WriteInt(-2);
    out.WriteInt64(1);
    out.WriteReal(1.5);
    out.WriteString("ab");
    out.WriteString(nullptr);
    OwnedText text = out.ToHex();
    EXPECT_STREQ(text.get(), "FEFFFFFF0100000000000000000000000000F83F02000000616200000000");

    CStream in;
    in.FromHex("Feffffff0100000000000000000000000000F83F02000000616200000000"
               "5x41");
    EXPECT_EQ(in.GetSize(), 30);
    EXPECT_EQ(in.ReadInt(), -2);
    EXPECT_EQ(in.ReadInt64(), 1);
    EXPECT_EQ(in.ReadReal(), 1.5);
    EXPECT_STREQ(in.ReadString().get(), "ab");
    EXPECT_FALSE(in.ReadString());
    EXPECT_EQ(in.GetPosition(), 30);
    EXPECT_FALSE(CStream().ToHex());
}

TEST(ByteStream, ReadsStopAtTheEnd) {
    CStream stream;
    stream.FromHex("010203");
    EXPECT_EQ(stream.ReadInt(), 0);
    EXPECT_EQ(stream.Seek(1, 0), 1);
    uint8_t bytes[8];
    EXPECT_EQ(stream.ReadBytes(bytes, 8), 2);
    EXPECT_EQ(stream.ReadBytes(bytes, 8), 0);
    EXPECT_EQ(stream.Seek(-100, 1), 0);
    EXPECT_EQ(stream.Seek(100, 0), 100);
    EXPECT_EQ(stream.ReadReal(), 0);
    EXPECT_EQ(stream.ReadBytes(bytes, 8), 0);
    EXPECT_STREQ(stream.ToHex().get(), "010203"); // not what lies behind

    stream.FromHex("FFFFFFFF6162"); // a length that only the end of the data limits
    EXPECT_STREQ(stream.ReadString().get(), "ab");
}

TEST(ByteStream, WritesNeverTouchBorrowedBytes) {
    const char lent[] = "lent";
    auto stream = CStream::Borrow(lent, 4);
    EXPECT_EQ(stream->WriteBytes("X", 1), 1);
    EXPECT_STREQ(lent, "lent");
    stream->Seek(0, 0);
    char bytes[5] = {};
    stream->ReadBytes(bytes, 4);
    EXPECT_STREQ(bytes, "Xent");
}

struct PackedBlock {
    std::vector<uint8_t> plain, packed;
};

PackedBlock Pack(size_t size) {
    PackedBlock block{std::vector<uint8_t>(size), std::vector<uint8_t>(compressBound(size))};
    for (size_t i = 0; i < size; ++i)
        block.plain[i] = static_cast<uint8_t>(i * i >> 7 ^ i);
    uLongf length = block.packed.size();
    compress(block.packed.data(), &length, block.plain.data(), size);
    block.packed.resize(length);
    return block;
}

TEST(ByteStream, UnpacksBlocksOneAfterTheOther) {
    const PackedBlock first = Pack(100000), second = Pack(16384);
    CStream source;
    for (const PackedBlock* block : {&first, &second}) {
        source.WriteInt(static_cast<int32_t>(block->packed.size()));
        source.WriteBytes(block->packed.data(), static_cast<int32_t>(block->packed.size()));
    }
    source.Seek(0, 0);
    for (const PackedBlock* block : {&first, &second}) {
        auto result = ZDecompressStream(source);
        ASSERT_TRUE(result);
        ASSERT_GE(result->GetSize(), static_cast<int32_t>(block->plain.size()));
        EXPECT_EQ(std::memcmp(result->GetData(), block->plain.data(), block->plain.size()), 0);
    }
}

TEST(ByteStream, DamagedBlocksGiveNothing) {
    const PackedBlock block = Pack(50000);
    const auto length = static_cast<int32_t>(block.packed.size());
    const struct {
        const char* what;
        int32_t lengthWord, bytes, damagedByte;
    } cases[] = {
        {"length beyond the data", length + 1, length, -1},
        {"negative length", -5, length, -1},
        {"cut short", length / 2, length / 2, -1},
        {"changed", length, length, length / 2},
        {"no zlib data", length, length, 0},
        {"nothing", 0, 0, -1},
    };
    for (auto [what, lengthWord, bytes, damagedByte] : cases) {
        std::vector<uint8_t> data = block.packed;
        if (damagedByte >= 0) data[damagedByte] ^= 0xFF;
        CStream writer;
        writer.WriteInt(lengthWord);
        writer.WriteBytes(data.data(), bytes);
        auto source = CStream::Borrow(writer.GetData(), writer.GetPosition());
        EXPECT_FALSE(ZDecompressStream(*source)) << what;
    }
}

} // namespace
