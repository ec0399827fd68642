// The same program where nobody can see it: on a build server, or run with dialogs switched off.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "host/desktop/dialogs.h"
#include "host/desktop/events.h"
#include "host/os/process.h"
#include "host/os/threads.h"
#include "support/fake_dialogs.h"

TEST(Offscreen, WindowsWorkAndDialogsAreCancelledAtOnce) {
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    char name[] = "test", word[] = "-game", path[] = "größe und \"zeichen\"";
    char* arguments[] = {name, word, path};
    Host_Start(3, arguments, "TestClass");
    EXPECT_THAT(Host_CommandLine(), testing::ElementsAre("-game", path));
    EXPECT_FALSE(Host_HasDisplay());

    HostWindow* window = Host_CreateWindow({"", {}, {320, 240}, {}});
    ASSERT_TRUE(window);
    Host_ShowWindow(window);
    Host_SetWindowSize(window, {0, 200});
    EXPECT_EQ(Host_GetWindowSize(window), (HostSize{1, 200}));
    Host_SetWindowLimits(window, {100, -1}, {50, 0}); // contradict each other: the smaller one wins
    EXPECT_EQ(Host_GetWindowSize(window), (HostSize{100, 200}));
    for (HostCursor cursor : {HostCursor::none, HostCursor::upArrow, HostCursor::hand, HostCursor::arrow})
        Host_SetCursor(cursor);

    testing::internal::CaptureStdout();
    EXPECT_EQ(Host_ShowMessage({"Caption", "Is lost", {"Yes", "No"}}), -1);
    EXPECT_FALSE(Host_Ask({HostQuestionKind::openFile, "Caption", "Which?", "x", {}, {}}).accepted);
    std::fflush(stdout);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::AllOf(testing::HasSubstr("Is lost"), testing::HasSubstr("Which?")));
    {
        HostFakeDialogs player;
        player.buttons = {1};
        player.answers = {{true, "Ann"}};
        EXPECT_EQ(Host_ShowMessage({"Caption", "Sure?", {"Yes", "No"}}), 1);
        EXPECT_EQ(Host_ShowMessage({"Caption", "Sure?"}), -1);
        EXPECT_EQ(Host_Ask({HostQuestionKind::text, "Name", "Who?", "", {}, {}}).text, "Ann");
        EXPECT_THAT(player.asked, testing::ElementsAre("Caption: Sure?", "Caption: Sure?", "Name: Who?"));
    }

    // Events belong to the main thread alone.
    Host_PostQuit();
    HostThread thread;
    ASSERT_TRUE(thread.Start(
        "poll", HostPriority::normal,
        [](void*) -> int64_t {
            HostEvent event;
            return Host_PollEvent(event);
        },
        nullptr));
    EXPECT_EQ(thread.Join(), 0);
    HostEvent event;
    while (Host_PollEvent(event) && event.kind != HostEventKind::quit) {
    }
    EXPECT_EQ(event.kind, HostEventKind::quit);
    Host_DestroyWindow(window);
    Host_Stop();
    unsetenv("SDL_VIDEODRIVER");
}
