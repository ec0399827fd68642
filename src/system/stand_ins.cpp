// Holds the place of extension packages: none can be loaded yet, so no function belongs to one.
#include "script/errors.h"
#include "script/upcalls.h"

int Extension_FindFunctionId(const char*) { return -1; }
void Extension_CallFunction(CInstance*, CInstance*, int, int, RValue*, RValue&) {
    Error_Raise("Extension functions are not available yet");
}
