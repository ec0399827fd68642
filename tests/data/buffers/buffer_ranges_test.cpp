#include "data/buffers/buffer_ranges.h"

#include "data/data_library.h"

namespace {

constexpr int FIXED = buffer_fixed, GROW = buffer_grow, WRAP = buffer_wrap, FAST = buffer_fast;
constexpr int U8 = buffer_u8, U16 = buffer_u16, TEXT = buffer_text;

class BufferRanges : public DataLibrary {
  protected:
    static int NewBuffer(const std::string& bytes, int kind = FIXED, int alignment = 1) {
        const int index = Buffer_Create(int(bytes.size()), kind, alignment);
        std::ranges::copy(bytes, Buffer_Get(index)->data);
        return index;
    }
    // Zero bytes show as "_".
    static std::string Bytes(int index) {
        std::string bytes(Buffer_Get(index)->data, Buffer_Get(index)->data + Buffer_Get(index)->size);
        std::ranges::replace(bytes, '\0', '_');
        return bytes;
    }
};

TEST_F(BufferRanges, CopiesAreCutOrWrapped) {
    struct {
        int kind, sourceOffset, count, offset;
        bool sourceWraps;
        const char* bytes;
        int end, used;
    } const cases[] = {
        {FIXED, 0, 10, 4, false, "....0123", 8, 8}, {WRAP, 0, 10, 4, false, "45678923", 6, 8},
        {WRAP, 0, 2, -2, false, "......01", 8, 8},  {GROW, 7, -1, 9, false, "........_789", 12, 12},
        {GROW, 0, 0, 8, false, "........", 8, 8},   {FIXED, 99, 5, -3, false, "9.......", 1, 1},
        {FIXED, -2, 4, 1, true, ".8901...", 5, 5},  {FIXED, 0, 1, 8, false, "........", -1, 0},
    };
    for (const auto& one : cases) {
        const int index = NewBuffer("........", one.kind);
        EXPECT_EQ(Buffer_CopyFromMemory(Buffer_Get(index), "0123456789", 10, one.sourceOffset, one.count,
                                        one.offset, true, one.kind == WRAP, one.sourceWraps),
                  one.end);
        EXPECT_EQ(Bytes(index), one.bytes);
        EXPECT_EQ(Buffer_Get(index)->usedSize, one.used) << one.bytes;
    }
    char block[] = "....";
    EXPECT_EQ(Buffer_CopyMemory(block, 4, "abc", 3, 0, -1, 3, true, false), 2);
    EXPECT_STREQ(block, "bc.a");
}

TEST_F(BufferRanges, FillsKeepToTheAlignmentAndEnd) {
    struct {
        int kind, alignment, offset, type;
        Value value;
        int count;
        const char* bytes;
    } const cases[] = {
        {FIXED, 4, 1, U8, 'a', -1, ".___a___a_"},    {FIXED, 1, 0, U16, 0x6261, 8, "abababab.."},
        {FIXED, 1, 0, U16, 0x6261, 5, "abab_....."}, {GROW, 1, 8, U8, 'a', 99, "........aa"},
        {WRAP, 1, -3, U16, 0x6261, 6, "bab....aba"}, {WRAP, 1, 0, U8, 'a', INT32_MAX, "aaaaaaaaaa"},
        {FAST, 2, 0, TEXT, "abc", 9, "abc_abc__."},  {FIXED, 1, 0, TEXT, "", 3, "___......."},
        {FIXED, 1, -1, U8, 'a', 5, ".........."},    {FIXED, 1, 0, 14, 'a', 5, ".........."},
    };
    for (const auto& one : cases) {
        const int index = NewBuffer("..........", one.kind, one.alignment);
        Call("buffer_fill", {index, one.offset, one.type, one.value, one.count});
        EXPECT_EQ(Bytes(index), one.bytes);
    }
    const int index = NewBuffer("..........");
    Buffer_Get(index)->Fill(1, 8, TEXT, Value("ab"), 3, false);
    EXPECT_EQ(Bytes(index), ".ab.ab.ab.");
    EXPECT_EQ(Buffer_Get(index)->usedSize, 9);
}

TEST_F(BufferRanges, DigestsTakeTheWholeBufferAndBase64TheUsedPart) {
    const int plain = NewBuffer("abc"), round = NewBuffer("cab", WRAP), empty = NewBuffer("");
    Check({{"buffer_crc32", {plain, 0, -1}, "3403398717"},
           {"buffer_crc32", {round, 4, 3}, "3403398717"},
           {"buffer_crc32", {empty, 0, -1}, "4294967295"},
           {"buffer_md5", {plain, -5, 99}, "'900150983cd24fb0d6963f7d28e17f72'"},
           {"buffer_md5", {empty, 0, -1}, NOTHING},
           {"buffer_sha1", {round, 1, -1}, "'a9993e364706816aba3e25717850c26c9cd0d89d'"},
           {"buffer_sha1", {empty, 0, -1}, "'da39a3ee5e6b4b0d3255bfef95601890afd80709'"},
           {"buffer_base64_encode", {plain, 0, -1}, "''"},
           {"buffer_set_used_size", {plain, 2}, NOTHING},
           {"buffer_set_used_size", {plain, 1}, NOTHING},
           {"buffer_base64_encode", {plain, 0, -1}, "'YWI='"},
           {"buffer_base64_encode", {plain, 9, 9}, "'Yg=='"},
           {"buffer_base64_decode", {"!!!!!!!!"}, "-1"},
           {"buffer_base64_decode", {" \r\n\t"}, "-1"},
           {"buffer_base64_decode", {"YWI=YWJjYWJj"}, "3"},
           {"buffer_base64_decode", {"\n  YWJj\r\n  ZA==\n"}, "4"},
           {"buffer_base64_decode_ext", {round, "eH\nk=", 2}, NOTHING}});
    EXPECT_EQ(Bytes(3), "ab");
    EXPECT_EQ(Bytes(4), "abcd");
    EXPECT_EQ(Bytes(round), "yax");
}

TEST_F(BufferRanges, WhatIsCompressedComesBackUnlessItIsDamaged) {
    const std::string bytes = std::string(100'000, 'a') + "end";
    for (int kind : {WRAP, FAST}) {
        Buffer_FreeAll();
        NewBuffer(bytes, kind, 4);
        Check({{"buffer_compress", {0, 0, -1}, "-1"},
               {"buffer_set_used_size", {0, 200'000}, NOTHING},
               {"buffer_compress", {0, 0, -1}, "1"},
               {"buffer_decompress", {1}, "2"},
               {"buffer_get_type", {2}, std::to_string(kind)},
               {"buffer_get_alignment", {2}, "4"}});
        EXPECT_EQ(Buffer_Get(1)->data[0], 0x78);
        EXPECT_TRUE(Bytes(2) == bytes);
    }
    Call("buffer_resize", {1, Buffer_Get(1)->size - 1});
    EXPECT_EQ(Said({{"buffer_decompress", {1}, "-1"}, {"buffer_decompress", {0}, "-1"}}),
              "inflate failed with error:-5 \ninflate failed with error:-3 incorrect header check\n");
}

TEST_F(BufferRanges, MisuseIsToldAndChangesNothing) {
    NewBuffer("abc");
    NewBuffer("", GROW);
    Check({{"buffer_exists", {"0"}, "true"},
           {"buffer_exists", {"none"}, "false"},
           {"buffer_exists", {ArrayOf({})}, "false"},
           {"buffer_get_type", {9}, "-1"},
           {"buffer_tell", {9}, "error: Illegal Buffer Index 9"},
           {"buffer_sizeof", {U16}, "2"},
           {"buffer_resize", {0, -1}, "error: buffer_resize: Illegal size -1"},
           {"buffer_set_used_size", {0, -1}, "error: Illegal size passed to buffer_set_used_size -1"},
           {"buffer_copy", {9, 0, 1, 0, 0}, "error: Illegal Source Buffer Index 9"},
           {"buffer_copy", {0, 0, 1, 9, 0}, "error: Illegal Destination Buffer Index 9"},
           {"buffer_copy", {0, 0, 1, 0, 0}, "error: Source and Destination buffers can't be the same"},
           {"buffer_compress", {9, 0, 1}, "error: Error in buffer_compress(): Illegal Buffer Index"},
           {"buffer_copy", {0, 0, -1, 1, 1}, "0"},
           {"buffer_get_size", {1}, "4"}});
    EXPECT_EQ(Bytes(1), "_abc");
}

} // namespace
