// Points in space that carry the voices played on them along. A freed emitter keeps its record and its values
// until its id is given out again. Ids that name nothing are ignored, and get neutral answers.
#pragma once

#include <cstdint>
#include <vector>

#include "audio/listener.h"
#include "audio/mixer/al.h"

struct CAudioVoice;

struct CAudioEmitter {
    void ApplyFalloff(WZOpenAL::ALname source) const;
    void ApplyMotion(WZOpenAL::ALname source) const;

    Vector3 position, velocity;
    bool active = true;
    float falloffReference = 100, falloffMaximum = 100'000, falloffFactor = 1;
    float gain = 1, pitch = 1;
    int32_t listenerMask = 1;
    std::vector<CAudioVoice*> voices; // exactly those whose emitter it is
};

void AudioEmitter_AddVoice(CAudioEmitter& emitter, CAudioVoice& voice);
void AudioEmitter_RemoveVoice(CAudioVoice& voice);   // from whichever it has
CAudioEmitter* Audio_GetEmitterToPlayOn(int32_t id); // null when it is not active
void Audio_UpdateEmitters();
void Audio_FreeEmitters();    // together with the voices
int32_t Audio_EmitterCount(); // freed ones too

int32_t Audio_EmitterCreate(); // -1 without sound
bool Audio_EmitterExists(int32_t id);
void Audio_EmitterFree(int32_t id); // stops its voices

// Position, velocity and gain reach the voices with the next frame, the mask only new ones.
void Audio_EmitterPosition(int32_t id, double x, double y, double z);
void Audio_EmitterVelocity(int32_t id, double x, double y, double z);
void Audio_EmitterFalloff(int32_t id, double reference, double maximum, double factor);
void Audio_EmitterGain(int32_t id, double gain);
void Audio_EmitterPitch(int32_t id, double pitch);
void Audio_EmitterSetListenerMask(int32_t id, int32_t mask);

Vector3 Audio_EmitterGetPosition(int32_t id);
Vector3 Audio_EmitterGetVelocity(int32_t id);
float Audio_EmitterGetGain(int32_t id);
float Audio_EmitterGetPitch(int32_t id);
int32_t Audio_EmitterGetListenerMask(int32_t id);
