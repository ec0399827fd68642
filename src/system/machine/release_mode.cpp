#include "system/machine/release_mode.h"

#include "data/builtin_tables.h"
#include "graphics/builtin_tables.h"
#include "script/builtin_functions.h"

void Code_SetReleaseMode(bool validating) {
    ValidatingMode = validating;
    DS_RegisterGridAccessors(validating);
    SetVertexWriterFunctions(validating);
}
