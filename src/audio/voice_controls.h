// Steering what plays. Every id here is that of a voice or that of a sound; a sound's gain and pitch hold for
// all of its voices, now and later. Ids that name nothing are ignored, and get neutral answers.
#pragma once

#include <cstdint>

void Audio_PauseSound(int32_t id);
void Audio_ResumeSound(int32_t id);
void Audio_PauseAll();
void Audio_ResumeAll();
bool Audio_IsPaused(int32_t id);

void Audio_SoundGain(int32_t id, float gain, int32_t milliseconds);
float Audio_GetGain(int32_t id);
void Audio_SoundPitch(int32_t id, float pitch);
float Audio_GetPitch(int32_t id);

// In seconds. That of a sound is where its next voices begin.
void Audio_SetTrackPosition(int32_t id, float seconds);
float Audio_GetTrackPosition(int32_t id);

// These two know only voices.
void Audio_SetVoiceListenerMask(int32_t id, int32_t mask);
int32_t Audio_GetVoiceListenerMask(int32_t id);
