// What the engine offers to the library of an extension: addresses, in an order that libraries are built
// against, so an entry never moves. A library copies the record while it is initialised.
#pragma once

struct WZRunnerInterface {
    const void* entries[94];
};

WZRunnerInterface RunnerInterface_Make();
