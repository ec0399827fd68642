#include "core/game_format.h"

bool LayersEnabled = false;
