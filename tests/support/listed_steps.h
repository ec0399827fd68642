// What the translator makes of a program's scripts, for tests that care how code runs and not only what comes
// out, and for whoever looks into a failure.
#pragma once

#include <string>
#include <vector>

#include "script/scripts.h"
#include "vm/debugging/listing.h"
#include "vm/frame.h"

inline std::vector<std::string> StepsOf(const char* script) {
    CCode& entry = *Script_Get(Script_FindByName(script) - FIRST_SCRIPT_ID)->code;
    const VMFunction& function = *VM_FunctionOf(entry, nullptr, {});
    std::vector<std::string> steps;
    for (size_t index = 0; index < function.steps.size(); ++index)
        steps.push_back(VM_StepText(function, static_cast<int>(index)));
    return steps;
}
