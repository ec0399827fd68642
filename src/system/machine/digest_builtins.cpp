// Digests of texts and files, and base64 of texts.
#include <algorithm>

#include "core/hashes.h"
#include "core/text/hex_text.h"
#include "core/text/text_encodings.h"
#include "files/load_save.h"
#include "host/os/files.h"
#include "script/builtin_parameters.h"
#include "system/builtin_tables.h"

namespace {

struct Md5 {
    Md5() { MD5_Init(context); }
    void Add(const void* bytes, size_t length) { MD5_Update(context, bytes, length); }
    std::string Finish() {
        MD5_Final(context);
        return HexText(context.digest);
    }
    MD5Context context;
};

struct Sha1 {
    Sha1() { SHA1_Init(context); }
    void Add(const void* bytes, size_t length) { SHA1_Update(context, bytes, length); }
    std::string Finish() {
        SHA1_Final(context);
        return HexText(context.hash);
    }
    SHA1Context context;
};

template<class Digest> std::string OfBytes(std::string_view text) {
    Digest digest;
    digest.Add(text.data(), text.size());
    return digest.Finish();
}

// Not quite UTF-16: a large character is its low 16 bits, then the others. Games have stored these digests.
template<class Digest> std::string OfUnits(std::string_view text) {
    Digest digest;
    for (const char* cursor = text.data(); *cursor;) {
        const int32_t character = UTF8_Decode(cursor);
        const uint8_t bytes[] = {uint8_t(character), uint8_t(character >> 8), uint8_t(character >> 16), 0};
        digest.Add(bytes, character < 0x10000 ? 2 : 4);
    }
    return digest.Finish();
}

// Empty when the file cannot be read.
template<class Digest> std::string OfFile(std::string_view name) {
    HostFile file;
    if (!file.Open(LoadSave_FindFile(name.data()), "rb")) return "";
    Digest digest;
    uint8_t block[16384];
    for (size_t length = sizeof block; length == sizeof block; digest.Add(block, length))
        if (!file.Read(block, sizeof block, length)) return "";
    return digest.Finish();
}

std::string Decode(std::string_view text) {
    std::string bytes(text.size(), '\0');
    Base64_Decode(text.data(), static_cast<int32_t>(bytes.size()), bytes.data(), false);
    return bytes.c_str(); // a text ends at its first zero byte
}

constexpr BuiltinRow ROWS[] = {
    {"md5_string_utf8", PlainRoutine<OfBytes<Md5>>, 1},
    {"md5_string_unicode", PlainRoutine<OfUnits<Md5>>, 1},
    {"md5_file", PlainRoutine<OfFile<Md5>>, 1},
    {"sha1_string_utf8", PlainRoutine<OfBytes<Sha1>>, 1},
    {"sha1_string_unicode", PlainRoutine<OfUnits<Sha1>>, 1},
    {"sha1_file", PlainRoutine<OfFile<Sha1>>, 1},
    {"base64_encode", PlainRoutine<Base64_Text>, 1},
    {"base64_decode", PlainRoutine<Decode>, 1},
};

} // namespace

BuiltinTable Digest_Builtins() { return ROWS; }
