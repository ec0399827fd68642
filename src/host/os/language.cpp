#include "host/os/language.h"

#include <clocale>
#include <cstdlib>
#include <cstring>
#include <cwctype>
#include <langinfo.h>
#include <locale.h>

namespace {

locale_t UnicodeLocale() {
    static const locale_t locale = [] {
        for (const char* name : {"C.UTF-8", "en_US.UTF-8"})
            if (locale_t found = newlocale(LC_ALL_MASK, name, nullptr)) return found;
        return newlocale(LC_ALL_MASK, "C", nullptr);
    }();
    return locale;
}

locale_t UserLocale() {
    static const locale_t locale = [] {
        locale_t found = newlocale(LC_ALL_MASK, "", nullptr);
        // All our texts are UTF-8: in a locale of another encoding, dates and letters would come out garbled.
        if (found && std::strcmp(nl_langinfo_l(CODESET, found), "UTF-8") == 0) return found;
        if (found) freelocale(found);
        return UnicodeLocale();
    }();
    return locale;
}

// How many bytes the character that begins with this byte takes; 0 when none begins with it.
size_t SequenceLength(unsigned char first) {
    return first < 0x80 ? 1 : first < 0xC2 ? 0 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : first < 0xF5 ? 4 : 0;
}

} // namespace

char32_t Host_LowerCase(char32_t character) {
    return char32_t(towlower_l(wint_t(character), UnicodeLocale()));
}
char32_t Host_UpperCase(char32_t character) {
    return char32_t(towupper_l(wint_t(character), UnicodeLocale()));
}

std::u32string Host_DecodeText(std::string_view text) {
    std::u32string characters;
    characters.reserve(text.size());
    for (size_t position = 0; position < text.size();) {
        const unsigned char first = (unsigned char)text[position];
        const size_t length = SequenceLength(first);
        char32_t character = length <= 1 ? first : first & (0xFFu >> (length + 1));
        bool whole = length > 0 && position + length <= text.size();
        for (size_t i = 1; whole && i < length; ++i) {
            const unsigned char next = (unsigned char)text[position + i];
            whole = (next & 0xC0) == 0x80;
            character = character << 6 | (next & 0x3F);
        }
        // Too long a form of a short character, half a surrogate pair, or beyond the last character there is.
        if (whole && ((length == 3 && character < 0x800) || (length == 4 && character < 0x10000) ||
                      (character >= 0xD800 && character < 0xE000) || character > 0x10FFFF))
            whole = false;
        characters += whole ? character : char32_t(0xDC00 + first);
        position += whole ? length : 1;
    }
    return characters;
}

std::u32string Host_FoldCase(std::string_view text) {
    std::u32string folded = Host_DecodeText(text);
    for (char32_t& character : folded)
        character = Host_LowerCase(character);
    return folded;
}

HostLocaleName Host_UserLocaleName() {
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const char* value = std::getenv(variable);
        if (!value || !*value) continue;
        const std::string name(value, std::strcspn(value, ".@"));
        const size_t gap = name.find('_');
        return {name.substr(0, gap), gap == name.npos ? "" : name.substr(gap + 1)};
    }
    return {};
}

bool Host_UserLocaleIsUtf8() { return UserLocale() != UnicodeLocale(); }

HostUserLocale::HostUserLocale() : before(uselocale(UserLocale())) {}
HostUserLocale::~HostUserLocale() { uselocale(locale_t(before)); }
