// What game code runs around the drawing of a layer: its begin and end script, and the effect that filters
// its picture.
#pragma once

#include <cstdint>

#include "room/layers.h"

// Scripts that are given by number run with one instance of the engine's own as self. The collector asks for
// it through Run_GetEngineInstances.
extern CInstance* LayerScriptInstance; // null until a layer has a script
void Layer_MakeScriptInstance();       // unless it is there
void Layer_EndScriptInstance();

void Layer_RunScript(int32_t layerID, const RValue& script, int32_t eventType, int32_t eventNumber);

void Layer_SetFX(RoomLayer& layer, const RValue& effect);
// Calls "layer_begin" or "layer_end" of the layer's effect, if it has one that is enabled.
void Layer_CallEffectMethod(const RoomLayer& layer, const char* method, int32_t eventType,
                            int32_t eventNumber);

// --- once a frame, and once a room ---
void FX_StepAll();                         // the effects of the current room
void FX_CallRoomEvent(const char* method); // "room_start" or "room_end"
void FX_RebuildRoomEffects();              // makes what the data file asks for, when the game starts
