// The scripts that game code runs before and after a layer is drawn.
#pragma once

#include <cstdint>

#include "value/rvalue.h"

class CInstance;

// Scripts that are given by number run with one instance of the engine's own as self. Methods get that of the
// cameras.
extern CInstance* LayerScriptInstance; // null until a layer has a script
void Layer_MakeScriptInstance();       // unless it is there
void Layer_EndScriptInstance();

void Layer_RunScript(int32_t layerID, const RValue& script, int32_t eventType, int32_t eventNumber);
