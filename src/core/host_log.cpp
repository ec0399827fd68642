#include "host/upcalls.h"

#include <cstdio>

void Host_Log(const char* text) { std::fputs(text, stdout); }
