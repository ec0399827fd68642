// Letter case and the user's language. The process itself stays in the "C" locale, so that numbers are read
// and written the same way everywhere; whoever needs another locale takes it here, for one thread and one
// moment.
#pragma once

#include <string>
#include <string_view>

// By the Unicode tables, whatever the user's language is.
char32_t Host_LowerCase(char32_t character);
char32_t Host_UpperCase(char32_t character);

// The characters of a UTF-8 text. A byte that belongs to none becomes 0xDC00 plus its value, so that
// different texts stay different.
std::u32string Host_DecodeText(std::string_view text);

// What two names have in common when only letter case tells them apart.
std::u32string Host_FoldCase(std::string_view text);

// "cs" and "CZ" for "cs_CZ.UTF-8", whether or not that locale is installed. Empty where the user has not
// said.
struct HostLocaleName {
    std::string language, region;
};
HostLocaleName Host_UserLocaleName();

// Whether other programs that we start take our texts as they are.
bool Host_UserLocaleIsUtf8();

// While it lives, the C library speaks the user's language on this thread: towlower, strftime ...
class HostUserLocale {
  public:
    HostUserLocale();
    ~HostUserLocale();
    HostUserLocale(const HostUserLocale&) = delete;
    HostUserLocale& operator=(const HostUserLocale&) = delete;

  private:
    void* before;
};
