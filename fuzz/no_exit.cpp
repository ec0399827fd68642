// The engine leaves without exit handlers, so a fuzzer would simply vanish, and the input with it. The linker
// puts this in the place of Host_Exit.
#include <cstdlib>

[[noreturn]] void ExitIsAFinding(int) asm("__wrap__Z9Host_Exiti");
void ExitIsAFinding(int) { std::abort(); }
