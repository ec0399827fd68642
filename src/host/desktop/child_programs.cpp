#include "host/desktop/child_programs.h"

#include <csignal>
#include <sys/mman.h>
#include <sys/wait.h>
#include <thread>

pid_t Child_Start(std::vector<std::string> words, const posix_spawn_file_actions_t& files,
                  char** environment) {
    std::vector<char*> pointers;
    for (std::string& word : words)
        pointers.push_back(word.data());
    pointers.push_back(nullptr);

    // A signal that this program ignores would be ignored by the other one too.
    sigset_t usual;
    sigemptyset(&usual);
    sigaddset(&usual, SIGPIPE);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setsigdefault(&attributes, &usual);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF);
    pid_t process = -1;
    if (posix_spawnp(&process, pointers[0], &files, &attributes, pointers.data(), environment) != 0)
        process = -1;
    posix_spawnattr_destroy(&attributes);
    return process;
}

int Child_MakeInput(const std::string& text) {
    const int file = memfd_create("input", MFD_CLOEXEC);
    if (file < 0 ||
        (write(file, text.data(), text.size()) == ssize_t(text.size()) && lseek(file, 0, SEEK_SET) == 0))
        return file;
    close(file);
    return -1;
}

// Somebody has to ask how it ended, or its entry stays in the system's list.
void Child_Forget(pid_t process) {
    if (process > 0) std::thread([process] { waitpid(process, nullptr, 0); }).detach();
}
