// A voice is one playing of a sound, on one of a fixed number of the mixer's sources. Its record is used
// again for later playings, its id never is. A sound that ends by itself leaves its voice active until
// another sound needs it, so "active" alone does not mean that it is heard.
#pragma once

#include <deque>

#include "audio/sounds.h"

struct CAudioEmitter;

struct CAudioVoice {
    bool IsStopping() const { return stopCountdown > 0 || stopped; }
    bool IsLive() const { return active && !IsStopping(); } // game code can still steer it
    bool IsPlaying() const;                                 // or paused
    void ApplyGain() const;                                 // its own, its sound's and its emitter's

    int32_t sourceSlot = -1;
    WZOpenAL::ALname source = 0;
    int32_t id = 0, soundId = -1;
    bool active = false, loop = false, usesStream = false;
    int32_t stopCountdown = 0; // frames of a soft stop, in which the mixer fades it out
    bool stopped = false;      // for good, but its stream's thread has yet to let go of the source
    float priority = 1, pitch = 1;
    FadingGain gain;
    int32_t listenerMask = 1;
    CAudioEmitter* emitter = nullptr;
};

extern std::deque<CAudioVoice> AudioVoices; // by source slot, as many as have been needed
extern int32_t LastVoiceId;

void Audio_CreateSources(int32_t count);
void Audio_SetChannelCount(int32_t count); // stops everything, and destroys the sync groups
void Audio_UpdateVoices();
void Audio_FreeVoices();

// Null when there is none. The one of a sound need not be active: a play queue has one before it is played.
CAudioVoice* Audio_FindVoiceById(int32_t voiceId);
CAudioVoice* Audio_FindVoiceBySound(int32_t soundId);

// The voice of a voice's id, or all of a sound's id, unless they are stopping.
template<class Visit> void Audio_ForLiveVoices(int32_t id, Visit visit) {
    for (CAudioVoice& voice : AudioVoices)
        if (voice.IsLive() && (Audio_IsVoiceId(id) ? voice.id : voice.soundId) == id) visit(voice);
}

// --- playing. These answer the voice's id; -1, which names nothing, when there is no sound or no voice ---

int32_t Audio_PlaySimpleSound(int32_t soundId, double priority, int32_t loop);
int32_t Audio_PlaySoundAt(int32_t soundId, double x, double y, double z, double falloffReference,
                          double falloffMaximum, double falloffFactor, int32_t loop, double priority);
int32_t Audio_PlaySound(int32_t emitter, int32_t soundId, int32_t loop, double priority);

// A voice with a new id that is heard everywhere alike, and not started; null when there is none.
CAudioVoice* Audio_ReserveVoice(int32_t soundId, float priority, bool loop);

// --- stopping. A soft stop is silent at once, and becomes a hard one two frames later ---

void Audio_StopVoice(CAudioVoice& voice, bool hard);
void Audio_StopSound(int32_t id);
void Audio_HardStopSound(int32_t soundId);
void Audio_StopAll(bool hard);               // the sync groups too
void Audio_ReleaseVoice(CAudioVoice& voice); // frees it for other sounds; a play queue keeps its chunks
void Audio_ResetVoice(CAudioVoice& voice);   // the same, and its source is emptied

bool Audio_IsPlaying(int32_t id);
