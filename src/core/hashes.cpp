#include "core/hashes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include <zlib.h>

// --- CRC-32 ---

uint32_t CRC32_Buffer(const void* data, int32_t length) {
    if (!data || length <= 0) return 0xFFFFFFFF;
    return ~static_cast<uint32_t>(crc32(0, static_cast<const Bytef*>(data), length));
}

uint32_t CRC32_String(const char* text) {
    return text ? CRC32_Buffer(text, static_cast<int32_t>(std::strlen(text))) : 0xFFFFFFFF;
}

// --- hashes of tables ---

uint32_t Hash_Murmur3(const void* data, uint32_t length, uint32_t seed) {
    constexpr uint32_t FIRST = 0xCC9E2D51, SECOND = 0x1B873593;
    auto* bytes = static_cast<const uint8_t*>(data);
    uint32_t hash = seed;
    uint32_t word;
    for (uint32_t left = length; left >= 4; left -= 4, bytes += 4) {
        std::memcpy(&word, bytes, 4);
        hash ^= std::rotl(word * FIRST, 15) * SECOND;
        hash = std::rotl(hash, 13) * 5 + 0xE6546B64;
    }
    if (length & 3) {
        word = 0;
        std::memcpy(&word, bytes, length & 3);
        hash ^= std::rotl(word * FIRST, 15) * SECOND;
    }
    hash ^= length;
    hash = (hash ^ hash >> 16) * 0x85EBCA6B;
    hash = (hash ^ hash >> 13) * 0xC2B2AE35;
    return hash ^ hash >> 16;
}

uint32_t Hash_String(const char* text) {
    return Hash_Murmur3(text, static_cast<uint32_t>(std::strlen(text)), 0);
}

// --- MD5 ---

namespace {

void MD5_Transform(uint32_t (&state)[4], const uint8_t* block) {
    // 2^32 times the sine of 1 to 64
    static constexpr uint32_t ADDENDS[64] = {
        0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
        0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
        0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
        0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
        0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
        0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
        0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
        0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};
    static constexpr int SHIFTS[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

    uint32_t words[16];
    std::memcpy(words, block, sizeof words);
    uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
    for (int step = 0; step < 64; ++step) {
        uint32_t mixed;
        int word;
        switch (step / 16) {
        case 0:
            mixed = (b & c) | (~b & d), word = step;
            break;
        case 1:
            mixed = (d & b) | (~d & c), word = (5 * step + 1) % 16;
            break;
        case 2:
            mixed = b ^ c ^ d, word = (3 * step + 5) % 16;
            break;
        default:
            mixed = c ^ (b | ~d), word = 7 * step % 16;
            break;
        }
        const uint32_t sum = a + mixed + ADDENDS[step] + words[word];
        a = d, d = c, c = b;
        b += std::rotl(sum, SHIFTS[step / 16][step % 4]);
    }
    state[0] += a, state[1] += b, state[2] += c, state[3] += d;
}

} // namespace

void MD5_Init(MD5Context& context) {
    context = {0, {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476}, {}, {}};
}

void MD5_Update(MD5Context& context, const void* data, size_t length) {
    auto* bytes = static_cast<const uint8_t*>(data);
    size_t filled = context.bitCount / 8 % 64;
    context.bitCount += uint64_t{length} * 8;
    while (length > 0) {
        const size_t part = std::min(length, 64 - filled);
        std::memcpy(context.buffer + filled, bytes, part);
        bytes += part, length -= part, filled += part;
        if (filled < 64) break;
        MD5_Transform(context.state, context.buffer);
        filled = 0;
    }
}

void MD5_Final(MD5Context& context) {
    static constexpr uint8_t PADDING[64] = {0x80};
    const uint64_t bitCount = context.bitCount;
    const size_t filled = bitCount / 8 % 64;
    MD5_Update(context, PADDING, filled < 56 ? 56 - filled : 120 - filled);
    MD5_Update(context, &bitCount, sizeof bitCount);
    std::memcpy(context.digest, context.state, sizeof context.digest);
}

// --- SHA-1 ---

namespace {

void SHA1_ProcessBlock(SHA1Context& context) {
    static constexpr uint32_t ADDENDS[4] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};
    uint32_t words[80];
    std::memcpy(words, context.block, sizeof context.block);
    for (int i = 0; i < 16; ++i)
        words[i] = __builtin_bswap32(words[i]);
    for (int i = 16; i < 80; ++i)
        words[i] = std::rotl(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1);

    auto [a, b, c, d, e] = std::to_array(context.hash);
    for (int step = 0; step < 80; ++step) {
        const int round = step / 20;
        const uint32_t mixed = round == 0   ? (b & c) | (~b & d)
                               : round == 2 ? (b & c) | (b & d) | (c & d)
                                            : b ^ c ^ d;
        const uint32_t sum = std::rotl(a, 5) + mixed + e + words[step] + ADDENDS[round];
        e = d, d = c, c = std::rotl(b, 30), b = a, a = sum;
    }
    context.hash[0] += a, context.hash[1] += b, context.hash[2] += c, context.hash[3] += d,
        context.hash[4] += e;
    context.blockIndex = 0;
}

} // namespace

void SHA1_Init(SHA1Context& context) {
    context = {{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0}, 0, {}, 0, false, false};
}

void SHA1_Update(SHA1Context& context, const void* data, size_t length) {
    if (length == 0) return;
    if (context.computed || length > (UINT64_MAX - context.bitCount) / 8) context.corrupted = true;
    if (context.corrupted) return;
    context.bitCount += uint64_t{length} * 8;
    auto* bytes = static_cast<const uint8_t*>(data);
    while (length > 0) {
        const size_t part = std::min<size_t>(length, 64 - context.blockIndex);
        std::memcpy(context.block + context.blockIndex, bytes, part);
        bytes += part, length -= part, context.blockIndex += static_cast<int32_t>(part);
        if (context.blockIndex == 64) SHA1_ProcessBlock(context);
    }
}

bool SHA1_Final(SHA1Context& context) {
    if (context.corrupted) return false;
    if (context.computed) return true;
    context.block[context.blockIndex++] = 0x80;
    if (context.blockIndex > 56) {
        std::memset(context.block + context.blockIndex, 0, 64 - context.blockIndex);
        SHA1_ProcessBlock(context);
    }
    std::memset(context.block + context.blockIndex, 0, 56 - context.blockIndex);
    const uint64_t bitCount = __builtin_bswap64(context.bitCount);
    std::memcpy(context.block + 56, &bitCount, sizeof bitCount);
    SHA1_ProcessBlock(context);
    context.computed = true;
    return true;
}

// --- base64 ---

namespace {

constexpr char ALPHABET[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr int8_t END = -1, BREAK = -2;

// The six bits that a character stands for. Mails and map editors break the text into lines, and indent them.
constexpr std::array<int8_t, 256> SIX_BITS = [] {
    std::array<int8_t, 256> bits;
    bits.fill(END);
    for (char character : {' ', '\t', '\r', '\n'})
        bits[static_cast<uint8_t>(character)] = BREAK;
    for (int i = 0; i < 64; ++i)
        bits[static_cast<uint8_t>(ALPHABET[i])] = static_cast<int8_t>(i);
    return bits;
}();

int SixBits(char character) { return SIX_BITS[static_cast<uint8_t>(character)]; }

} // namespace

void Base64_Encode(const void* data, int32_t length, char* output) {
    auto* bytes = static_cast<const uint8_t*>(data);
    for (int32_t i = 0; i < length; i += 3) {
        const int32_t left = length - i;
        const uint32_t group =
            bytes[i] << 16 | (left > 1 ? bytes[i + 1] << 8 : 0) | (left > 2 ? bytes[i + 2] : 0);
        *output++ = ALPHABET[group >> 18];
        *output++ = ALPHABET[group >> 12 & 63];
        *output++ = left > 1 ? ALPHABET[group >> 6 & 63] : '=';
        *output++ = left > 2 ? ALPHABET[group & 63] : '=';
    }
    *output = 0;
}

std::string Base64_Text(std::string_view bytes) {
    std::string text((bytes.size() + 2) / 3 * 4, '\0');
    Base64_Encode(bytes.data(), static_cast<int32_t>(bytes.size()), text.data());
    return text;
}

int32_t Base64_DecodedLength(const char* text) {
    const auto length = static_cast<int32_t>(std::strlen(text));
    const int32_t rounded = (length + 3) / 4 * 4;
    int32_t lastGroup = 0;
    for (int32_t i = rounded - 3; i >= 0 && i < length && SixBits(text[i]) >= 0; ++i)
        ++lastGroup;
    return lastGroup + (rounded - 4) / 4 * 3;
}

int32_t Base64_Decode(const char* text, int32_t capacity, void* output, bool terminate) {
    auto* bytes = static_cast<uint8_t*>(output);
    int32_t written = 0;
    uint32_t group = 0;
    for (int place = 0; SixBits(*text) != END; ++text) {
        if (SixBits(*text) == BREAK) continue;
        group = group << 6 | SixBits(*text);
        // The second, third and fourth character of a group each complete a byte.
        if (place > 0 && written < capacity)
            bytes[written++] = static_cast<uint8_t>(group >> (6 - 2 * place));
        place = (place + 1) % 4;
    }
    if (terminate && capacity - written >= 2) bytes[written] = 0;
    return written;
}
