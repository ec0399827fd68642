#include "core/consoles.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "core/game_format.h"

namespace {

std::string Contents(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::stringstream text;
    text << file.rdbuf();
    return text.str();
}

class Consoles : public testing::Test {
  protected:
    ~Consoles() override {
        LayersEnabled = false;
        Console_SetOutputFile("");
        Console_SetDebugOutputFile("");
        std::filesystem::remove_all(folder);
    }
    std::string File(const char* name) { return folder + "/" + name; }

    template<class Action> std::string Printed(Action action) {
        testing::internal::CaptureStdout();
        action();
        return testing::internal::GetCapturedStdout();
    }

    std::string folder = [] {
        std::string name = (std::filesystem::temp_directory_path() / "consoles-XXXXXX").string();
        return std::string(mkdtemp(name.data()));
    }();
};

TEST_F(Consoles, StandardOutputDependsOnTheKindOfGame) {
    const std::string longText(5000, 'x');
    auto print = [&] {
        OutputConsole.Output("%s|%d", "a\r\nb\n\rc\rd", 7);
        DebugConsole.Output("%s", longText.c_str());
    };
    EXPECT_EQ(Printed(print), "a\r\nb\n\rc\rd|7" + longText);
    LayersEnabled = true;
    EXPECT_EQ(Printed(print), "a\nb\nc\rd|7" + longText.substr(0, 4095));
    EXPECT_EQ(Printed([] { OutputConsole.Output(nullptr); }), "");
    EXPECT_EQ(Printed([] { Console_DebugPrintf("%s%%d", "%s"); }), "%s%d");
}

TEST_F(Consoles, EachLogFileGetsItsOwnLines) {
    EXPECT_EQ(Printed([] { StartupConsole.Output("nobody reads this\n"); }), "");
    std::ofstream(File("game.txt")) << "before\n";
    Console_SetOutputFile(File("game.txt"));
    Console_SetDebugOutputFile(File("debug.txt"));
    LayersEnabled = true;
    const std::string printed = Printed([] {
        StartupConsole.Output("Create Window\n");
        OutputConsole.Output("hello\r\n");
        DebugConsole.Output("careful\n");
    });
    EXPECT_EQ(printed, "Create Window\nhello\ncareful\n");
    // Lines can be read while the consoles go on.
    EXPECT_EQ(Contents(File("game.txt")), "before\nhello\r\n");
    EXPECT_EQ(Contents(File("debug.txt")), "Create Window\ncareful\n");

    Console_SetOutputFile(folder); // cannot be opened
    EXPECT_EQ(Printed([] { OutputConsole.Output("still here\n"); }), "still here\n");
}

TEST_F(Consoles, LinesOfManyThreadsStayWhole) {
    Console_SetOutputFile(File("game.txt"));
    Printed([] {
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([i] {
                for (int line = 0; line < 500; ++line)
                    OutputConsole.Output("%s\n", std::string(50, static_cast<char>('a' + i)).c_str());
            });
        for (std::thread& thread : threads)
            thread.join();
    });
    std::istringstream lines(Contents(File("game.txt")));
    int count = 0;
    for (std::string line; std::getline(lines, line); ++count)
        ASSERT_EQ(line, std::string(50, line[0]));
    EXPECT_EQ(count, 2000);
}

TEST_F(Consoles, TheDebuggerGetsWhatFits) {
    Debug_SetConsoleForwarding(true);
    Printed([] { OutputConsole.Output("first"); });
    Debug_SetConsoleForwarding(false);
    Printed([] { OutputConsole.Output("not this"); });
    Debug_ForwardConsoleText(std::string(32762, 'x').c_str()); // one too many
    Debug_ForwardConsoleText(std::string(32761, 'y').c_str());
    EXPECT_EQ(Debug_TakeConsoleText(), "first" + std::string(32761, 'y'));
    EXPECT_EQ(Debug_TakeConsoleText(), "");
}

TEST_F(Consoles, ReportsKeepAllTheirText) {
    TErrStreamConsole report;
    std::string wanted;
    for (int i = 0; i < 20000; ++i) {
        report.Output("line %d\n", i);
        wanted += "line " + std::to_string(i) + "\n";
    }
    EXPECT_EQ(report.Text(), wanted);
}

} // namespace
