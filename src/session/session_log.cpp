#include "session/session_log.h"

#include <algorithm>
#include <cctype>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "host/desktop/dialogs.h"
#include "host/os/clock.h"
#include "host/os/process.h"

int Env_GetInt(const char* name) {
    return static_cast<int>(std::strtol(Host_GetEnvironment(name).value_or("").c_str(), nullptr, 10));
}

bool Env_GetBool(const char* name) {
    const auto lower = [](unsigned char letter) { return static_cast<char>(std::tolower(letter)); };
    return Env_GetInt(name) != 0 ||
           std::ranges::equal(Host_GetEnvironment(name).value_or(""), std::string("true"), {}, lower);
}

namespace {

// Stays open for the rest of the process.
std::FILE* OpenLog() {
    if (!Env_GetBool("rollback_log_file")) return stdout;
    std::FILE* file = std::fopen(("log-" + std::to_string(Host_ProcessId()) + ".log").c_str(), "w");
    return file ? file : stdout;
}

} // namespace

bool session_log_detail::MayBeOn = true;

void session_log_detail::Write(const char* format, ...) {
    static const bool isOn = MayBeOn = Env_GetBool("rollback_log");
    if (!isOn) return;
    static std::FILE* const log = OpenLog();
    static const uint32_t start = Host_Milliseconds();

    const uint32_t elapsed = Host_Milliseconds() - start;
    std::fprintf(log, "%u.%03u : ", elapsed / 1000, elapsed % 1000);
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(log, format, arguments);
    va_end(arguments);
    std::fflush(log);
}

void RollbackAssert(const char* expression, const char* file, int line) {
    char text[1024];
    std::snprintf(text, sizeof text, "Assertion: %s @ %s:%d (pid:%d)", expression, file, line,
                  Host_ProcessId());
    RollbackLog("%s\n\n\n\n", text);
    Host_ShowMessage({.caption = "Rollback Assertion Failed", .text = text});
    std::exit(1); // whoever uses this library may have something to save
}
