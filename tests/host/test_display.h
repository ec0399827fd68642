// A display of its own for tests that need a real window, keys and a mouse: an X server that draws into
// memory, on the first free display number, ended with the object. Throws when the server cannot start.
#pragma once

#include <string>
#include <sys/types.h>

class TestDisplay {
  public:
    // One more option for the server. By itself it would start anew whenever everybody has left, and refuse a
    // game that comes just then.
    explicit TestDisplay(const char* option = "-noreset");
    ~TestDisplay();
    TestDisplay(const TestDisplay&) = delete;
    TestDisplay& operator=(const TestDisplay&) = delete;

    // Has xdotool act as the player: "mousemove 10 20 mousedown 1 mouseup 1". `key` is too short for a frame;
    // use keydown and keyup.
    void Play(const std::string& actions);

  private:
    pid_t server = -1;
    std::string before; // the DISPLAY of whoever runs the tests
};
