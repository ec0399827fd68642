#include <cstdlib>
#include <cstring>
#include <limits>
#include <random>
#include <string>

#include <gtest/gtest.h>

#include "core/hashes.h"
#include "core/text/number_text.h"
#include "core/text/text_encodings.h"

namespace {

TEST(UTF8, CodePointsComeBackAsTheyWere) {
    const struct {
        int32_t codePoint;
        size_t bytes;
    } cases[] = {{1, 1},      {0x7F, 1},   {0x80, 2},    {0x7FF, 2},   {0x800, 3},
                 {0xD800, 3}, {0xFFFF, 3}, {0x10000, 4}, {0x10FFFF, 4}};
    for (auto [codePoint, bytes] : cases) {
        SCOPED_TRACE(codePoint);
        char text[8] = {};
        char* end = text;
        UTF8_Encode(end, codePoint);
        EXPECT_EQ(std::strlen(text), bytes);
        EXPECT_EQ(static_cast<size_t>(end - text), bytes);
        const char* cursor = text;
        EXPECT_EQ(UTF8_Decode(cursor), codePoint);
        EXPECT_EQ(cursor, end);
        EXPECT_EQ(UTF8_Decode(cursor), 0);
        EXPECT_EQ(cursor, end);
        EXPECT_EQ(UTF8_Length(text), 1);
    }
}

TEST(UTF8, NothingReadsBeyondATextThatEndsInTheMiddleOfACharacter) {
    for (const char* text : {"\xF0", "\xF0\x9F\x98", "\xE2\x82", "\xC3"}) {
        const std::string exact = std::string("ab") + text; // the sanitizer watches its end
        EXPECT_EQ(UTF8_Length(exact.c_str()), 3);
        EXPECT_EQ(UTF8_CompareNoCase(exact.c_str(), exact.c_str()), 0);
        EXPECT_EQ(UTF8_CompareN(exact.c_str(), exact.c_str(), 100), 0);
        EXPECT_EQ(UTF8_FindLastOf(exact.c_str(), 'a', 'x'), exact.c_str());
    }
}

TEST(UTF8, Compares) {
    EXPECT_EQ(UTF8_CompareNoCase("ABCé", "abcé"), 0);
    EXPECT_NE(UTF8_CompareNoCase("É", "é"), 0); // only ASCII letters have a case here
    EXPECT_EQ(UTF8_CompareNoCase("abC", "ab"), 'C');
    EXPECT_EQ(UTF8_CompareNoCase("a", "B"), 'a' - 'B');
    EXPECT_EQ(UTF8_CompareN("abcdef", "abcxyz", 3), 0);
    EXPECT_LT(UTF8_CompareN("abcdef", "abcxyz", 4), 0);
    EXPECT_EQ(UTF8_CompareN("éa", "éb", 1), 0);
    EXPECT_LT(UTF8_CompareN("ab", "abc", 5), 0);
    EXPECT_EQ(UTF8_CompareN("a", "b", 0), 0);
}

TEST(UTF8, FindsTheLastSeparatorOfAPath) {
    const char* path = "a/b\\c€";
    EXPECT_EQ(UTF8_FindLastOf(path, '\\', '/'), path + 3);
    EXPECT_EQ(UTF8_FindLastOf(path, '/', '/'), path + 1);
    EXPECT_EQ(UTF8_FindLastOf(path, 'x', 0), path + std::strlen(path));
    EXPECT_EQ(UTF8_FindLastOf(path, 'x', '\xAC'), nullptr);
}

TEST(Texts, OfTheSystemBecomeBlocks) {
    EXPECT_EQ(WideString_Length(U"a€😀"), 3u);
    setenv("ZORVANE_TEST", "é", 1);
    EXPECT_STREQ(Platform_GetEnv("ZORVANE_TEST").get(), "é");
    unsetenv("ZORVANE_TEST");
    EXPECT_FALSE(Platform_GetEnv("ZORVANE_TEST"));
}

std::string Format(double number, int digits = 0) {
    char buffer[256];
    char* end = Dtoa_Format(buffer, number, digits, sizeof buffer);
    return end ? std::string(buffer, end) : "null";
}

TEST(NumberText, IsTheShortestThatReadsBack) {
    const double infinity = std::numeric_limits<double>::infinity();
    const struct {
        double number;
        const char* text;
    } cases[] = {
        {123.456, "123.456"},
        {0.001, "0.001"},
        {1e-6, "0.000001"},
        {1e-7, "1e-7"},
        {1.5e-7, "1.5e-7"},
        {1e20, "100000000000000000000"},
        {1e21, "1e+21"},
        {1.5e21, "1500000000000000000000"},
        {1.5e22, "1.5e+22"},
        {0.1 + 0.2, "0.30000000000000004"},
        {-2.5, "-2.5"},
        {100, "100"},
        {5e-324, "5e-324"},
        {-0.0, "-0"},
        {1.7976931348623157e308, "1.7976931348623157e+308"},
        {9007199254740993.0, "9007199254740992"},
        {-infinity, "-Infinity"},
        {-std::numeric_limits<double>::quiet_NaN(), "NaN"},
    };
    for (auto [number, text] : cases)
        EXPECT_EQ(Format(number), text);
    std::mt19937_64 random(1);
    for (int i = 0; i < 20000; ++i) {
        const uint64_t bits = random();
        double number;
        std::memcpy(&number, &bits, sizeof number);
        if (number != number) continue;
        ASSERT_EQ(std::strtod(Format(number).c_str(), nullptr), number);
    }
    EXPECT_EQ(Format(2.0 / 3, 3), "0.667");
    EXPECT_EQ(Format(1.9996, 4), "2");
    EXPECT_EQ(Format(0.5, 100), "0.5");
}

TEST(NumberText, NeverLeavesTheBuffer) {
    for (double number : {1.0, -1.2345678901234567e-300, 1e-6, -123456789012345678.0, 1.5e21}) {
        const std::string whole = Format(number);
        for (size_t size = 0; size < 40; ++size) {
            std::string buffer(size, '#'); // the sanitizer watches its end
            char* end = Dtoa_Format(buffer.data(), number, 0, size);
            if (end) {
                EXPECT_TRUE(size >= 10 && size > whole.size());
                EXPECT_EQ(buffer.c_str(), whole);
            } else {
                EXPECT_LE(size, whole.size() + 10);
            }
        }
    }
}

// --- hashes ---

TEST(Hashes, AreThoseOfFilesAndTables) {
    EXPECT_EQ(CRC32_String("123456789"), 0x340BC6D9u);
    EXPECT_EQ(CRC32_String(""), 0xFFFFFFFFu);
    EXPECT_EQ(CRC32_String(nullptr), 0xFFFFFFFFu);
    EXPECT_EQ(CRC32_Buffer("x", -1), 0xFFFFFFFFu);
    EXPECT_EQ(Hash_Int(0), 1u);
    EXPECT_EQ(Hash_Int(1), 0x9E3779B2u);
    // Published values.
    EXPECT_EQ(Hash_String(""), 0u);
    EXPECT_EQ(Hash_Murmur3("", 0, 1), 0x514E28B7u);
    EXPECT_EQ(Hash_Murmur3("\xFF\xFF\xFF\xFF", 4, 0), 0x76293B50u);
    EXPECT_EQ(Hash_Murmur3("\x21\x43\x65\x87", 4, 0x5082EDEE), 0x2362F9DEu);
    EXPECT_EQ(Hash_Murmur3("\x21\x43\x65", 3, 0), 0x7E4A8634u);
    EXPECT_EQ(Hash_Murmur3("Hello, world!", 13, 0x9747B28C), 0x24884CBAu);
}

std::string Hex(const void* data, size_t length) {
    std::string text;
    for (size_t i = 0; i < length; ++i) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", static_cast<const uint8_t*>(data)[i]);
        text += digits;
    }
    return text;
}

std::string MD5(const std::string& text, size_t piece) {
    MD5Context context;
    MD5_Init(context);
    for (size_t i = 0; i < text.size(); i += piece)
        MD5_Update(context, text.data() + i, std::min(piece, text.size() - i));
    MD5_Final(context);
    return Hex(context.digest, 16);
}

std::string SHA1(const std::string& text, size_t piece) {
    SHA1Context context;
    SHA1_Init(context);
    for (size_t i = 0; i < text.size(); i += piece)
        SHA1_Update(context, text.data() + i, std::min(piece, text.size() - i));
    EXPECT_TRUE(SHA1_Final(context));
    std::string digest;
    for (uint32_t word : context.hash) {
        char digits[9];
        std::snprintf(digits, sizeof digits, "%08x", word);
        digest += digits;
    }
    return digest;
}

TEST(Hashes, DigestsMatchPublishedOnesHoweverTheBytesArrive) {
    const std::string digits =
        "12345678901234567890123456789012345678901234567890123456789012345678901234567890";
    const std::string letters =
        "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq"; // 56 bytes: two paddings
    for (size_t piece : {1, 7, 64, 1000}) {
        EXPECT_EQ(MD5("", piece), "d41d8cd98f00b204e9800998ecf8427e");
        EXPECT_EQ(MD5("abc", piece), "900150983cd24fb0d6963f7d28e17f72");
        EXPECT_EQ(MD5(digits, piece), "57edf4a22be3c955ac49da2e2107b67a");
        EXPECT_EQ(MD5(letters, piece), "8215ef0796a20bcaaae116d3876c664a");
        EXPECT_EQ(SHA1("", piece), "da39a3ee5e6b4b0d3255bfef95601890afd80709");
        EXPECT_EQ(SHA1("abc", piece), "a9993e364706816aba3e25717850c26c9cd0d89d");
        EXPECT_EQ(SHA1(letters, piece), "84983e441c3bd26ebaae4aa1f95129e5e54670f1");
        EXPECT_EQ(SHA1(std::string(1000000, 'a'), piece * 13), "34aa973cd4c4daa4f61eeb2bdbad27316534016f");
    }
}

TEST(Hashes, ADigestThatIsFedAfterItsEndIsCorrupted) {
    SHA1Context context;
    SHA1_Init(context);
    EXPECT_TRUE(SHA1_Final(context));
    EXPECT_TRUE(SHA1_Final(context));
    SHA1_Update(context, "", 0);
    EXPECT_TRUE(SHA1_Final(context));
    SHA1_Update(context, "a", 1);
    EXPECT_FALSE(SHA1_Final(context));
}

TEST(Base64, ComesBackAsItWas) {
    const struct {
        const char* plain;
        const char* encoded;
    } cases[] = {{"", ""},        {"f", "Zg=="},        {"fo", "Zm8="},
                 {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xFB\xFF\xBF", "+/+/"}};
    for (auto [plain, encoded] : cases) {
        const auto length = static_cast<int32_t>(std::strlen(plain));
        char text[16];
        Base64_Encode(plain, length, text);
        EXPECT_STREQ(text, encoded);
        EXPECT_EQ(Base64_DecodedLength(text), length ? length : -3);
        char back[16] = "###############";
        Base64_Decode(text, sizeof back, back, true);
        EXPECT_STREQ(back, plain);
    }
}

TEST(Base64, SkipsLineBreaksAndStopsAtForeignCharactersAndAtTheEndOfTheOutput) {
    const struct {
        const char* text;
        int32_t capacity;
        const char* output;
    } cases[] = {
        {"Zm9vYg==", 4, "foob####"},
        {"Zm9vYg==", 5, "foob####"},
        {"Zm9vYg==", 6, "foob\0###"},
        {"Zm9vYg", 2, "fo######"},
        {"Zm9v-Yg==", 8, "foo\0####"},
        {"Z", 8, "\0#######"},
        {"\r\n Zm9\tv\nY g\n==\n", 8, "foob\0###"},
        {" \n", 8, "\0#######"},
    };
    for (auto [text, capacity, wanted] : cases) {
        char output[] = "########";
        Base64_Decode(text, capacity, output, true);
        EXPECT_EQ(std::string(output, 8), std::string(wanted, 8)) << text;
    }
    EXPECT_EQ(Base64_DecodedLength("Zm9vYg"), 4);
}

} // namespace
