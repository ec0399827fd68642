// Letter case and the user's language. The process itself stays in the "C" locale, so that numbers are read
// and written the same way everywhere; whoever needs another locale takes it here, for one thread and one
// moment.
#pragma once

// By the Unicode tables, whatever the user's language is.
char32_t Host_LowerCase(char32_t character);
char32_t Host_UpperCase(char32_t character);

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
