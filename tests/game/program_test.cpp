// The program as a player has it: started from its folder, in a window, until the player closes it.
#include <gtest/gtest.h>

#include <chrono>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>

#include "host/test_display.h"

extern char** environ;

TEST(BatAndBallProgram, PlaysInItsWindowUntilItIsClosed) {
    TestDisplay display;
    unsetenv("SDL_VIDEODRIVER");
    const char* words[] = {BAT_AND_BALL_PROGRAM, nullptr};
    pid_t program;
    ASSERT_EQ(posix_spawn(&program, words[0], nullptr, nullptr, const_cast<char**>(words), environ), 0);
    display.Play("search --sync --onlyvisible --name 'Bat and Ball' >/dev/null");
    std::this_thread::sleep_for(std::chrono::milliseconds(1500));
    int state = 0;
    EXPECT_EQ(waitpid(program, &state, WNOHANG), 0) << "the game ended by itself";
    display.Play("keydown alt keydown F4 keyup F4 keyup alt");
    ASSERT_EQ(waitpid(program, &state, 0), program);
    EXPECT_TRUE(WIFEXITED(state));
    EXPECT_EQ(WEXITSTATUS(state), 0);
}
