// Compressed blocks and base64, as files and packets may hold them. What is compressed must come back.
#include <algorithm>
#include <cstdlib>
#include <string>

#include "data/buffers/byte_buffer.h"
#include "seeds.h"

std::vector<Seed> MakeSeeds() {
    const std::string text = "aaaaaaaabcabcabcabc";
    Buffer_Standard plain;
    plain.WriteBlock(text.data(), 1, std::ssize(text));
    int length;
    const auto block = plain.Compress(0, -1, length);
    return {std::vector<uint8_t>(block.get(), block.get() + length), std::string("\1YWJjZA==")};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    Buffer_Standard input, packed, round(7, buffer_wrap, 1);
    input.WriteBlock(data, 1, static_cast<int64_t>(size));
    int length;
    input.Decompress(length);
    round.Base64Decode(std::string(data, data + size).c_str(), static_cast<int8_t>(data[0]), -1);

    const auto block = input.Compress(0, -1, length);
    packed.WriteBlock(block.get(), 1, length);
    const auto unpacked = packed.Decompress(length);
    if (!std::equal(data, data + size, unpacked.get(), unpacked.get() + length)) std::abort();
    return 0;
}
