// Checksums, the hashes of the engine's tables, digests, and base64. What they answer ends up in files, in
// packets and in the order of table entries, so it must never change.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// The published CRC-32 without its final inversion. A length of 0 or less gives 0xFFFFFFFF, as does null.
uint32_t CRC32_Buffer(const void* data, int32_t length);
uint32_t CRC32_String(const char* text);

constexpr uint32_t Hash_Int(uint32_t key) { return key * 0x9E3779B1u + 1; }
uint32_t Hash_Murmur3(const void* data, uint32_t length, uint32_t seed); // MurmurHash3, x86, 32 bits
uint32_t Hash_String(const char* text);                                  // the same over a text, seed 0

struct MD5Context {
    uint64_t bitCount;
    uint32_t state[4];
    uint8_t buffer[64];
    uint8_t digest[16]; // after MD5_Final
};
void MD5_Init(MD5Context& context);
void MD5_Update(MD5Context& context, const void* data, size_t length);
void MD5_Final(MD5Context& context);

struct SHA1Context {
    uint32_t hash[5]; // the digest after SHA1_Final, each word most significant byte first
    uint64_t bitCount;
    uint8_t block[64];
    int32_t blockIndex;
    bool computed;
    bool corrupted; // fed after its end, or with more than a SHA-1 can count
};
void SHA1_Init(SHA1Context& context);
void SHA1_Update(SHA1Context& context, const void* data, size_t length);
bool SHA1_Final(SHA1Context& context); // false when the context is corrupted

// Needs 4 * ceil(length / 3) + 1 bytes of output, the zero byte included.
void Base64_Encode(const void* data, int32_t length, char* output);
std::string Base64_Text(std::string_view bytes);
// How many bytes a text decodes to that is in one piece. 0 or less: nothing to decode.
int32_t Base64_DecodedLength(const char* text);
// Skips blanks, tabs and line breaks, stops at the first other character that is not of the alphabet, and
// answers how many bytes it has written, at most `capacity`. A zero byte follows only when it is asked for
// and at least two bytes are left over.
int32_t Base64_Decode(const char* text, int32_t capacity, void* output, bool terminate);
