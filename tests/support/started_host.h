// What the program's entry point does around Runner_Main, with nothing to be seen or heard.
#pragma once

#include <cstdlib>
#include <string>
#include <vector>

#include "host/os/process.h"

class StartedHost {
  public:
    explicit StartedHost(std::vector<std::string> words) {
        setenv("SDL_VIDEODRIVER", "offscreen", 1);
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        words.insert(words.begin(), "zorvane");
        std::vector<char*> arguments;
        for (std::string& word : words)
            arguments.push_back(word.data());
        Host_Start(static_cast<int>(arguments.size()), arguments.data(), "test");
    }
    ~StartedHost() { Host_Stop(); }
    StartedHost(const StartedHost&) = delete;
    StartedHost& operator=(const StartedHost&) = delete;
};
