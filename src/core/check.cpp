#include "core/check.h"

#include <cstdio>
#include <cstdlib>

void Check_ReportBrokenRule(const char* rule, const char* file, int line) {
    std::fflush(stdout); // what led to it comes first
    std::fprintf(stderr, "%s:%d: a rule is broken: %s\n", file, line, rule);
    std::abort();
}
