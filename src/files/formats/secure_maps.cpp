#include "files/formats/secure_maps.h"

#include <cstdio>

#include "core/hashes.h"
#include "data/buffers/byte_buffer.h"
#include "files/formats/json.h"
#include "host/os/process.h"

namespace {

constexpr size_t PREFIX_LENGTH = 80;

// Players' files depend on every step of this.
SHA1Context MixedDigest(std::string identity, uint8_t mask) {
    const size_t place = identity.empty() ? 0 : static_cast<uint8_t>(identity.back()) % identity.size();
    identity.insert(place, std::to_string(static_cast<uint8_t>(identity[place]) ^ mask));
    SHA1Context context;
    SHA1_Init(context);
    SHA1_Update(context, identity.data(), identity.size());
    SHA1_Final(context);
    return context;
}

} // namespace

std::string DsMap_BuildSecurePrefix() {
    const std::string identity = Host_GetMachineId();
    const SHA1Context first = MixedDigest(identity, 0x5A), second = MixedDigest(identity, 0xC3);
    std::string prefix;
    for (size_t i = 0; i < std::size(first.hash); ++i) {
        char digits[17];
        prefix.append(digits,
                      std::snprintf(digits, sizeof digits, "%08x%08x", first.hash[i], second.hash[i]));
    }
    return prefix;
}

bool DsMap_IsSecurePrefix(std::string_view text) { return text == DsMap_BuildSecurePrefix(); }

std::string DsMap_ToSecureText(int map) {
    std::string json = "{ }";
    Json_MapToText(map, json);
    return DsMap_BuildSecurePrefix() + Base64_Text(json);
}

int DsMap_FromSecureText(const std::string& text) {
    Buffer_Standard bytes;
    if (!DsMap_IsSecurePrefix(std::string_view(text).substr(0, PREFIX_LENGTH))) return -1;
    if (!bytes.Base64Decode(text.c_str() + PREFIX_LENGTH, 0, -1)) return -1;
    return Json_TextToMap(std::string(bytes.data, bytes.data + bytes.usedSize).c_str());
}
