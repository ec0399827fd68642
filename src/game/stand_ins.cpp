// Holds the place of the compiled bat-and-ball game.
#include <cstdio>

#include "runner/upcalls.h"

int Game_FillLinkRecord(GameLinkRecord&) {
    std::puts("The bat-and-ball game is not built yet: only games with bytecode of their own can run.");
    return 0;
}
