// Built-in functions keep the texts of their arguments in a scratch area (arguments.h), and the game code
// that they run calls built-ins of its own. Whoever runs such code protects what is in the area already.
#pragma once

#include <cstddef>

#include "value/arguments.h"

// Resets within the scope, and the one at its end, release only what was allocated since it began.
class ArgScratchScope {
  public:
    struct Mark {
        size_t block = 0;
        size_t used = 0; // of that block
        size_t values = 0;
    };

    // What is not in use holds nothing beyond what is protected already.
    ArgScratchScope() {
        if (wasInUse) Protect();
    }
    ~ArgScratchScope() {
        Arg_ResetStringScratch();
        if (wasInUse) Unprotect();
    }
    ArgScratchScope(const ArgScratchScope&) = delete;
    ArgScratchScope& operator=(const ArgScratchScope&) = delete;

  private:
    void Protect();
    void Unprotect();

    Mark keptBefore;
    const bool wasInUse = argument_detail::ScratchInUse;
};
