#include <link.h>
#include <string>
#include <vector>

#include <gmock/gmock.h>

using testing::Contains;
using testing::Not;
using testing::StartsWith;

// A program asks for a library by a name that holds its version, and does not start where that has moved on.
TEST(Libraries, ThatChangeWithTheSystemAreNotNeededToStart) {
    const char* names = nullptr;
    for (const ElfW(Dyn)* entry = _DYNAMIC; entry->d_tag != DT_NULL; ++entry)
        if (entry->d_tag == DT_STRTAB) names = reinterpret_cast<const char*>(entry->d_un.d_ptr);
    std::vector<std::string> needed;
    for (const ElfW(Dyn)* entry = _DYNAMIC; entry->d_tag != DT_NULL; ++entry)
        if (entry->d_tag == DT_NEEDED) needed.emplace_back(names + entry->d_un.d_val);
    EXPECT_THAT(needed, Contains(StartsWith("libSDL2")));
    for (const char* changing : {"libzip", "libcurl", "libav", "libsw"})
        EXPECT_THAT(needed, Not(Contains(StartsWith(changing))));
}
