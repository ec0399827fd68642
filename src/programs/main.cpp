// The entry point of both programs.
#include <cstdio>

int main() {
    std::puts("Zorvane cannot start a game yet: the runner, which reads the game's data file and plays it, "
              "is not built.");
    return 1;
}
