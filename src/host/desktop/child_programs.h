// Other programs that the host starts. Used only in this folder.
#pragma once

#include <spawn.h>
#include <string>
#include <unistd.h>
#include <vector>

// Looks for the first word as a shell does, but no shell reads the words. Answers the process id, or -1.
pid_t Child_Start(std::vector<std::string> words, const posix_spawn_file_actions_t& files,
                  char** environment = environ);
int Child_MakeInput(const std::string& text); // a file for its input, which nobody else reads; or -1
void Child_Forget(pid_t process);             // it may go on for longer than this program
