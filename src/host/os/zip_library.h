// libzip, loaded when a game first unpacks an archive: its file has another name on each release of the
// system, and a program that asked for one of them at its start would run on that release only.
#pragma once

#include <string>
#include <zip.h>

// clang-format off
#define ZIP_FUNCTIONS(F) \
    F(open) F(discard) F(get_num_entries) F(stat_index) F(fopen_index) F(fread) F(fclose)
// clang-format on

struct ZipLibrary {
#define ZIP_MEMBER(name) decltype(&zip_##name) name = nullptr;
    ZIP_FUNCTIONS(ZIP_MEMBER)
#undef ZIP_MEMBER
    std::string problem; // empty when all of them are there
};

const ZipLibrary& Zip();
