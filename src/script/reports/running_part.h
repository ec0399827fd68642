// Which part of the game runs code outside of events, for the reports of errors.
#pragma once

#include "core/scoped_change.h"

struct RunningPart : ScopedChange<const char*> {
    explicit RunningPart(const char* name) : ScopedChange(Current, name) {}

    static inline const char* Current = nullptr; // as it reads behind "of"; null: nobody has said
};
