// Linked into every benchmark. The figures go to std::cout and the engine's log to stdout, which is led
// nowhere here, so that the figures stand alone. std::cout has been made by then, and keeps the real one.
#include <cstdio>
#include <iostream>

namespace {

const bool logIsDropped = [] {
    FILE* nowhere = std::fopen("/dev/null", "w");
    if (nowhere) stdout = nowhere;
    return nowhere != nullptr;
}();

} // namespace
