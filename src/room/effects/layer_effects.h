// A layer can carry an effect, which filters its picture or all that lies behind it. The effect itself is a
// struct (effect_objects.h); here is when it is made and called.
#pragma once

#include <cstdint>

#include "value/rvalue.h"

class RoomLayer;

void Layer_SetFX(RoomLayer& layer, const RValue& effect); // the caller enters the layer into the room's set
// The layer's effect, if it is enabled; else null.
WZObjectBase* Layer_GetEffectHost(const RoomLayer& layer);
// Calls "layer_begin" or "layer_end". Null does nothing.
void Layer_CallEffectMethod(WZObjectBase* host, int32_t layerID, const char* method, int32_t eventType,
                            int32_t eventNumber);

// --- for the current room ---
void FX_StepAll();                         // once a frame
void FX_CallRoomEvent(const char* method); // "room_start" or "room_end"

void FX_RebuildRoomEffects(); // when the game starts: makes what the data file asks for
void FX_FreeAll();            // when it ends, or begins anew
