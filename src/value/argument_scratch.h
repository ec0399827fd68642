// Built-in functions keep the texts of their arguments in a scratch area (arguments.h), and the game code
// that they run calls built-ins of its own. Whoever runs such code protects what is in the area already.
#pragma once

#include <cstddef>

// Resets within the scope, and the one at its end, release only what was allocated since it began.
class ArgScratchScope {
  public:
    struct Mark {
        size_t block = 0;
        size_t used = 0; // of that block
        size_t values = 0;
    };

    ArgScratchScope();
    ~ArgScratchScope();
    ArgScratchScope(const ArgScratchScope&) = delete;
    ArgScratchScope& operator=(const ArgScratchScope&) = delete;

  private:
    Mark keptBefore;
    bool wasInUse;
};
