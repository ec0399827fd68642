#include "core/profiler_marks.h"

// No profiler has been built yet: nothing sets the flag, so nobody calls these.
bool ProfilerEnabled = false;
void Profiler_Push(int, int) {}
void Profiler_Pop() {}
