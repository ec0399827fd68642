// The program as a player has it: started from its folder, in a window, until the player closes it.
#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <fstream>
#include <spawn.h>
#include <stdexcept>
#include <sys/wait.h>
#include <thread>
#include <vector>

#include "host/test_display.h"

extern char** environ;

namespace {

pid_t Start(std::vector<const char*> words) {
    words.insert(words.begin(), BAT_AND_BALL_PROGRAM);
    words.push_back(nullptr);
    unsetenv("SDL_VIDEODRIVER");
    pid_t program = -1;
    if (posix_spawn(&program, words[0], nullptr, nullptr, const_cast<char**>(words.data()), environ) != 0)
        throw std::runtime_error("the program cannot be started"); // a signal to nobody would reach everybody
    return program;
}

int StateAtTheEnd(pid_t program) {
    int state = 0;
    EXPECT_EQ(waitpid(program, &state, 0), program);
    return state;
}

} // namespace

TEST(BatAndBallProgram, PlaysInItsWindowUntilItIsClosed) {
    TestDisplay display;
    const pid_t program = Start({});
    display.Play("search --sync --onlyvisible --name 'Bat and Ball' >/dev/null");
    std::this_thread::sleep_for(std::chrono::milliseconds(1500));
    int state = 0;
    EXPECT_EQ(waitpid(program, &state, WNOHANG), 0) << "the game ended by itself";
    display.Play("keydown alt keydown F4 keyup F4 keyup alt");
    state = StateAtTheEnd(program);
    EXPECT_TRUE(WIFEXITED(state));
    EXPECT_EQ(WEXITSTATUS(state), 0);
}

TEST(BatAndBallProgram, EndsWithCtrlCAlsoBehindAMessage) {
    TestDisplay display;
    pid_t program = Start({});
    display.Play("search --sync --onlyvisible --name 'Bat and Ball' >/dev/null");
    kill(program, SIGINT);
    int state = StateAtTheEnd(program);
    EXPECT_TRUE(WIFEXITED(state)) << "the game ends in its usual way";

    // A message box is a process of its own.
    program = Start({"-game", "/nowhere/data.win"});
    const std::string task = "/proc/" + std::to_string(program);
    pid_t box = 0;
    while (!(std::ifstream(task + "/task/" + std::to_string(program) + "/children") >> box)) {
        ASSERT_EQ(waitpid(program, &state, WNOHANG), 0) << "no message";
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    kill(program, SIGINT);
    state = StateAtTheEnd(program);
    EXPECT_TRUE(WIFSIGNALED(state) && WTERMSIG(state) == SIGINT);
    for (int tries = 0; kill(box, 0) == 0 && tries < 500; ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_NE(kill(box, 0), 0) << "the message stays behind";
}
