#include "script/reports/out_of_memory.h"

#include <cstdio>
#include <new>

#include "core/scoped_change.h"
#include "host/os/process.h"
#include "script/errors.h"
#include "script/reports/error_report.h"

namespace {

thread_local const char* BeingReported = nullptr;

} // namespace

void Error_RaiseOutOfMemory(const char* message) {
    if (!Host_IsMainThread()) throw std::bad_alloc(); // no game code runs here that could catch more than that
    if (BeingReported) Error_EndOutOfMemory(BeingReported);
    const ScopedChange report(BeingReported, message);
    try {
        Error_Raise("%s", message);
    } catch (const std::bad_alloc&) {
        Error_EndOutOfMemory(message);
    }
}

// Past the consoles, which need memory of their own.
void Error_EndOutOfMemory(const char* message) {
    std::fputs(message, stdout);
    std::fflush(stdout);
    Error_SaveFiles();
    Host_Exit(1);
}
