#include "host/test_display.h"

#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <stdexcept>
#include <sys/wait.h>
#include <unistd.h>

extern char** environ;

TestDisplay::TestDisplay(const char* option) {
    int ends[2];
    if (pipe(ends) != 0) throw std::runtime_error("no pipe");
    std::string number = std::to_string(ends[1]);
    const char* words[] = {"Xvfb",        "-displayfd", number.c_str(), "-screen", "0",
                           "1024x768x24", "-nolisten",  "tcp",          option,    nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addclose(&actions, ends[0]);
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    const int problem =
        posix_spawnp(&server, words[0], &actions, nullptr, const_cast<char* const*>(words), environ);
    posix_spawn_file_actions_destroy(&actions);
    close(ends[1]);
    if (problem != 0) throw std::runtime_error("Xvfb could not be started");

    // The server writes a line with its display number once it is ready, or closes the pipe.
    std::string line;
    for (char letter; read(ends[0], &letter, 1) == 1 && letter != '\n';)
        line += letter;
    close(ends[0]);
    if (line.empty()) throw std::runtime_error("Xvfb found no display number");
    before = std::getenv("DISPLAY") ? std::getenv("DISPLAY") : "";
    setenv("DISPLAY", (":" + line).c_str(), 1);
}

TestDisplay::~TestDisplay() {
    before.empty() ? unsetenv("DISPLAY") : setenv("DISPLAY", before.c_str(), 1);
    if (server <= 0) return;
    kill(server, SIGTERM);
    waitpid(server, nullptr, 0);
}

void TestDisplay::Play(const std::string& actions) {
    // A search for a window that never comes would last for ever.
    ASSERT_EQ(std::system(("timeout 60 xdotool " + actions).c_str()), 0) << "xdotool " << actions;
}
