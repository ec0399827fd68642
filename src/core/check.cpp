#include "core/check.h"

#include <cstdio>
#include <cstdlib>

#include "host/os/process.h"

bool Check_OnMainThread() { return Host_IsMainThread() || StandsInForMainThread; }

void Check_ReportBrokenRule(const char* rule, const char* file, int line) {
    std::fflush(stdout); // what led to it comes first
    std::fprintf(stderr, "%s:%d: a rule is broken: %s\n", file, line, rule);
    std::abort();
}
