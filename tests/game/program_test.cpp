// The program as a player has it: started from its folder, in a window, until the player closes it.
#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <spawn.h>
#include <stdexcept>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include "host/test_display.h"

extern char** environ;

namespace {

pid_t Start(std::vector<const char*> words, const posix_spawn_file_actions_t* files = nullptr) {
    words.insert(words.begin(), BAT_AND_BALL_PROGRAM);
    words.push_back(nullptr);
    unsetenv("SDL_VIDEODRIVER");
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1); // a bus of its own would be one more process
    // Under nohup and in a script's background these are ignored, which the game would inherit.
    for (const int signal : {SIGHUP, SIGINT})
        std::signal(signal, SIG_DFL);
    pid_t program = -1;
    if (posix_spawn(&program, words[0], files, nullptr, const_cast<char**>(words.data()), environ) != 0)
        throw std::runtime_error("the program cannot be started"); // a signal to nobody would reach everybody
    return program;
}

void Pause(int milliseconds) { std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds)); }

// Unlike one that has ended and that nobody has asked for its state.
bool Runs(pid_t process) {
    return std::ifstream("/proc/" + std::to_string(process) + "/cmdline").peek() != EOF;
}

// On the test's display. A search fails when any window goes while it looks, as some do at the start.
void WaitUntilItPlays() {
    constexpr char SEARCH[] =
        "timeout 60 xdotool search --sync --onlyvisible --name 'Bat and Ball' >/dev/null 2>&1";
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (std::system(SEARCH) != 0)
        ASSERT_LT(std::chrono::steady_clock::now(), deadline) << "no window";
    Pause(1500);
}

// How it ended; one that does not is killed after half a minute.
int StateAtTheEnd(pid_t program) {
    int state = 0;
    for (int tries = 0; tries < 3000; ++tries) {
        if (waitpid(program, &state, WNOHANG) == program) return state;
        Pause(10);
    }
    kill(program, SIGKILL);
    waitpid(program, &state, 0);
    return state;
}

// A message box is a process of its own. Answers it, and the words that it was started with.
std::pair<pid_t, std::string> WaitForMessage(pid_t program) {
    const std::string task = "/proc/" + std::to_string(program) + "/task/" + std::to_string(program);
    for (pid_t box = 0; waitpid(program, nullptr, WNOHANG) == 0; Pause(10)) {
        if (!(std::ifstream(task + "/children") >> box)) continue;
        std::string words;
        std::getline(std::ifstream("/proc/" + std::to_string(box) + "/cmdline"), words);
        if (words.find("--show-message") != words.npos) return {box, words}; // it has taken over
    }
    ADD_FAILURE() << "no message";
    return {};
}

} // namespace

TEST(BatAndBallProgram, PlaysInItsWindowUntilItIsClosed) {
    TestDisplay display;
    const pid_t program = Start({});
    WaitUntilItPlays();
    int state = 0;
    EXPECT_EQ(waitpid(program, &state, WNOHANG), 0) << "the game ended by itself";
    display.Play("keydown alt keydown F4 keyup F4 keyup alt");
    state = StateAtTheEnd(program);
    EXPECT_TRUE(WIFEXITED(state));
    EXPECT_EQ(WEXITSTATUS(state), 0);
}

TEST(BatAndBallProgram, OutlivesWhoeverReadsItsLogButNotItsTerminal) {
    TestDisplay display;
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    close(ends[0]);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, ends[1], STDERR_FILENO); // nobody reads there
    posix_spawn_file_actions_adddup2(&files, ends[1], STDOUT_FILENO);
    for (bool closed : {false, true}) {
        if (closed) posix_spawn_file_actions_addclose(&files, STDOUT_FILENO);
        const pid_t program = Start({}, &files);
        WaitUntilItPlays();
        for (int times = 0; times < 2; ++times) // the system tells it, and so does the shell
            kill(program, SIGHUP);
        const int state = StateAtTheEnd(program);
        EXPECT_TRUE(WIFEXITED(state) && WEXITSTATUS(state) == 0) << state << " with a closed log: " << closed;
    }
    posix_spawn_file_actions_destroy(&files);
    close(ends[1]);
}

TEST(BatAndBallProgram, EndsWithCtrlCAlsoBehindAMessage) {
    TestDisplay display;
    pid_t program = Start({});
    WaitUntilItPlays();
    kill(program, SIGINT);
    int state = StateAtTheEnd(program);
    EXPECT_TRUE(WIFEXITED(state)) << "the game ends in its usual way";

    program = Start({"-game", "/nowhere/data.win"});
    const auto [box, words] = WaitForMessage(program);
    EXPECT_EQ(words.find("Unable to find"), words.npos)
        << "everybody may read what a process was started with";
    kill(program, SIGINT);
    state = StateAtTheEnd(program);
    EXPECT_TRUE(WIFEXITED(state) && WEXITSTATUS(state) == 1) << state;
    for (int tries = 0; Runs(box) && tries < 500; ++tries)
        Pause(10);
    EXPECT_FALSE(Runs(box)) << "the message stays behind";
}

TEST(BatAndBallProgram, TellsThePlayerWhereNothingCanDraw) {
    TestDisplay display;
    constexpr const char* LIBRARIES[] = {"SDL_OPENGL_LIBRARY", "__EGL_VENDOR_LIBRARY_FILENAMES"};
    for (const char* library : LIBRARIES)
        setenv(library, "/nowhere", 1);
    const pid_t program = Start({});
    for (const char* library : LIBRARIES)
        unsetenv(library);
    WaitForMessage(program);
    kill(program, SIGINT);
    const int state = StateAtTheEnd(program);
    EXPECT_TRUE(WIFEXITED(state) && WEXITSTATUS(state) == 1) << state;
}

TEST(BatAndBallProgram, NeedsNoDisplay) {
    for (const char* display : {"DISPLAY", "WAYLAND_DISPLAY"})
        unsetenv(display);
    const int state = StateAtTheEnd(Start({"-headless"}));
    EXPECT_TRUE(WIFEXITED(state) && WEXITSTATUS(state) == 0) << state;
}
