// Holds the place of paths.
#include "object/instance.h"

bool CInstance::AdvancePath() { return false; } // no path can be started
