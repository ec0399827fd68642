// The one listener, number 0, and what holds for all sounds in space: the falloff model and the mask that new
// voices and emitters take. Other numbers of listeners are ignored. The mixer learns of the listener's moves
// with the next frame.
#pragma once

#include <cstdint>

#include "core/vector3.h"

inline Vector3 AudioVector_Of(double x, double y, double z) {
    return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
}

void AudioListener_Commit();

void Audio_ListenerSetPosition(int32_t listener, double x, double y, double z);
void Audio_ListenerSetVelocity(int32_t listener, double x, double y, double z);
void Audio_ListenerSetOrientation(int32_t listener, double atX, double atY, double atZ, double upX,
                                  double upY, double upZ);
void Audio_SetMasterGain(int32_t listener, double gain);
float Audio_GetMasterGain(int32_t listener);

// New maps, or -1.
int32_t Audio_GetListenerInfo(int32_t listener);
int32_t Audio_ListenerGetData(int32_t listener);

// A voice is heard when its mask has the lowest bit.
int32_t Audio_GetListenerMask();
void Audio_SetListenerMask(int32_t mask);

void Audio_SetFalloffModel(int32_t model); // for sounds that are played from now on
int32_t Audio_GetFalloffModelCode();       // as the mixer knows it
