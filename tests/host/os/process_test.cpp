// The process: memory, crashes, letters.
#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <set>

#include "host/os/crashes.h"
#include "host/os/language.h"
#include "host/os/process.h"

namespace {

size_t StackLeftBelow(int levels) {
    volatile char room[1024];
    room[0] = char(levels);
    return levels == 0 ? Host_StackBytesLeft() : StackLeftBelow(levels - 1) + (room[0] - char(levels));
}

int Endless(volatile int* depth) {
    volatile int here = *depth + 1;
    return here == 0 ? 0 : Endless(&here) + here; // it never is
}

} // namespace

TEST(Process, TheStackShrinksWithEveryCall) {
    const size_t top = StackLeftBelow(0);
    EXPECT_GT(top, 100'000u);
    EXPECT_LT(top, size_t(1) << 40);
    EXPECT_GE(top - StackLeftBelow(50), 40'000u);
}

// Also when the stack has run out, and without changing what the process dies of.
TEST(ProcessDeathTest, ACrashIsReportedAndStaysACrash) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer handles signals itself";
#endif
    const HostCrashHandler report = [](const HostCrash& crash) {
        std::fprintf(stderr, "caught: %s\n", crash.name);
    };
    EXPECT_EXIT(
        {
            Host_InstallCrashHandler(report);
            volatile int depth = 0;
            Endless(&depth);
        },
        testing::KilledBySignal(SIGSEGV), "caught: segmentation fault");
    EXPECT_EXIT(
        {
            Host_InstallCrashHandler(report);
            std::abort();
        },
        testing::KilledBySignal(SIGABRT), "caught: aborted");
    EXPECT_EXIT(
        {
            Host_BreakIntoDebugger(); // there is none
            Host_Exit(7);
        },
        testing::ExitedWithCode(7), "");
}

TEST(Process, IdsHaveTheirForm) {
    std::set<std::string> ids;
    for (int i = 0; i < 100; ++i) {
        const std::string id = Host_NewUuid();
        EXPECT_EQ(id.size(), 36u);
        EXPECT_EQ(std::string({id[8], id[13], id[14], id[18], id[23]}), "--4--") << id;
        ids.insert(id);
    }
    EXPECT_EQ(ids.size(), 100u);
    EXPECT_EQ(Host_GetMachineId(), Host_GetMachineId());
    EXPECT_NE(Host_GetMachineId(), "");
}

TEST(Language, TextsAreDecodedAndDamageStaysVisible) {
    EXPECT_EQ(Host_DecodeText("aß€😀"), U"aß€😀");
    const struct {
        const char* text;
        std::u32string characters;
    } damaged[] = {
        {"\xC3", {0xDCC3}},                                     // cut off
        {"\xC3x", {0xDCC3, 'x'}},                               // the next letter survives
        {"\xC0\x80", {0xDCC0, 0xDC80}},                         // a zero in disguise
        {"\xED\xA0\x80", {0xDCED, 0xDCA0, 0xDC80}},             // half a pair
        {"\xF4\x90\x80\x80", {0xDCF4, 0xDC90, 0xDC80, 0xDC80}}, // beyond the last character
    };
    for (const auto& [text, characters] : damaged)
        EXPECT_EQ(Host_DecodeText(text), characters);
    EXPECT_EQ(Host_FoldCase("ÄÖ-Straße Ж"), Host_FoldCase("äö-STRAßE ж"));
    EXPECT_NE(Host_FoldCase("\xE4"), Host_FoldCase("\xC4"));
}
