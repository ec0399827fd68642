#include "audio/voice_controls.h"

#include <cmath>

#include "audio/audio.h"
#include "audio/emitters.h"
#include "audio/mixer/al_context.h"
#include "audio/streams/ogg_audio.h"
#include "audio/voices.h"
#include "core/consoles.h"

using namespace WZOpenAL;

namespace {

CSound* GetSound(int32_t id) { return AudioEnabled ? Audio_GetSound(id) : nullptr; }

} // namespace

// --- pausing ---

namespace {

void Audio_PauseVoice(CAudioVoice& voice) {
    if (!voice.active) return;
    if (voice.usesStream) return OggAudio.PauseStream(voice.sourceSlot);
    const LockedContext noMixing; // a sound that ended in between would begin again when it is resumed
    if (alGetSourcei(voice.source, AL_SOURCE_STATE) == AL_PLAYING) alSourcePause(voice.source);
    if (const int32_t error = alGetError())
        OutputConsole.Output("Error pausing sound %d error code %d\n", voice.soundId, error);
}

void Audio_ResumeVoice(CAudioVoice& voice) {
    if (!voice.active) return;
    if (voice.usesStream) return OggAudio.ResumeStream(voice.sourceSlot);
    if (alGetSourcei(voice.source, AL_SOURCE_STATE) == AL_PAUSED)
        alSourcePlayWithMask(voice.source, voice.listenerMask);
    if (const int32_t error = alGetError())
        OutputConsole.Output("Error resuming sound %d error code %d\n", voice.soundId, error);
}

bool IsPaused(const CAudioVoice& voice) {
    if (voice.usesStream) return OggAudio.IsStreamPaused(voice.sourceSlot);
    return alGetSourcei(voice.source, AL_SOURCE_STATE) == AL_PAUSED;
}

} // namespace

void Audio_PauseSound(int32_t id) { Audio_ForLiveVoices(id, Audio_PauseVoice); }
void Audio_ResumeSound(int32_t id) { Audio_ForLiveVoices(id, Audio_ResumeVoice); }
void Audio_PauseAll() { std::ranges::for_each(AudioVoices, Audio_PauseVoice); }
void Audio_ResumeAll() { std::ranges::for_each(AudioVoices, Audio_ResumeVoice); }

bool Audio_IsPaused(int32_t id) {
    return std::ranges::any_of(AudioVoices, [&](const CAudioVoice& voice) {
        const bool meant = Audio_IsVoiceId(id) ? voice.id == id && !voice.IsStopping() : voice.soundId == id;
        return meant && voice.active && IsPaused(voice);
    });
}

// --- gain and pitch ---

namespace {

FadingGain* GainOf(int32_t id) {
    if (CSound* sound = GetSound(id)) return &sound->gain;
    CAudioVoice* voice = Audio_FindVoiceById(id);
    return voice ? &voice->gain : nullptr;
}

float* PitchOf(int32_t id) {
    if (CSound* sound = GetSound(id)) return &sound->pitch;
    CAudioVoice* voice = Audio_FindVoiceById(id);
    return voice ? &voice->pitch : nullptr;
}

} // namespace

void Audio_SoundGain(int32_t id, float value, int32_t milliseconds) {
    if (FadingGain* gain = GainOf(id)) gain->Set(value, milliseconds, CurrentAudioTime);
    Audio_ForLiveVoices(id, [](const CAudioVoice& voice) { voice.ApplyGain(); });
}

float Audio_GetGain(int32_t id) {
    const FadingGain* gain = GainOf(id);
    return gain ? gain->value : 0;
}

void Audio_SoundPitch(int32_t id, float value) {
    constexpr float LOWEST = 0.0039f, HIGHEST = 256;
    value = value > LOWEST ? std::min(value, HIGHEST) : LOWEST;
    if (float* pitch = PitchOf(id)) *pitch = value;
    Audio_ForLiveVoices(id, [&](const CAudioVoice& voice) {
        const bool withEmitter = voice.emitter && !Audio_IsVoiceId(id);
        alSourcef(voice.source, AL_PITCH, withEmitter ? value * voice.emitter->pitch : value);
    });
}

float Audio_GetPitch(int32_t id) {
    const float* pitch = PitchOf(id);
    return pitch ? *pitch : 1;
}

// --- where in the sound ---

namespace {

float StreamPosition(const CAudioVoice& voice) {
    CSound* sound = Audio_GetSound(voice.soundId);
    if (sound && sound->sampleRate < 1) COggAudio::ReadStreamInfo(*sound);
    if (!sound || sound->length <= 0) return 0;
    const double seconds = OggAudio.GetStreamPosition(voice.sourceSlot);
    Audio_CheckError("Audio_GetTrackPos");
    if (seconds <= sound->length) return static_cast<float>(seconds);
    return voice.loop ? static_cast<float>(std::fmod(seconds, sound->length)) : sound->length;
}

void SetVoicePosition(const CAudioVoice& voice, float seconds) {
    if (voice.usesStream) return OggAudio.SeekStream(voice.sourceSlot, seconds);
    if (voice.IsPlaying()) alSourcef(voice.source, AL_SEC_OFFSET, seconds);
    Audio_CheckError("Set track position failed");
}

} // namespace

float Audio_GetTrackPosition(int32_t id) {
    if (!Audio_IsVoiceId(id) && !Audio_IsQueueId(id)) return GetSound(id) ? GetSound(id)->startOffset : 0;
    const CAudioVoice* voice = Audio_IsVoiceId(id) ? Audio_FindVoiceById(id) : Audio_FindVoiceBySound(id);
    if (!voice) return 0;
    return voice->usesStream ? StreamPosition(*voice) : alGetSourcef(voice->source, AL_SEC_OFFSET);
}

void Audio_SetTrackPosition(int32_t id, float seconds) {
    seconds = seconds > 0 ? std::min(seconds, FLT_MAX) : 0;
    if (Audio_IsQueueId(id))
        OutputConsole.Output("Error: audio_sound_set_track_position not supported on sound queues.\n");
    else if (const CAudioVoice* voice = Audio_FindVoiceById(id))
        SetVoicePosition(*voice, seconds);
    else if (CSound* sound = GetSound(id); sound && seconds < Audio_GetSoundLength(id))
        sound->startOffset = seconds;
}

// --- who hears it ---

void Audio_SetVoiceListenerMask(int32_t id, int32_t mask) {
    CAudioVoice* voice = Audio_FindVoiceById(id);
    if (!voice) return;
    voice->listenerMask = mask;
    if (voice->usesStream) OggAudio.SetStreamListenerMask(voice->sourceSlot, mask);
    alSetSourceListenerMask(voice->source, mask);
}

int32_t Audio_GetVoiceListenerMask(int32_t id) {
    const CAudioVoice* voice = Audio_FindVoiceById(id);
    return voice ? voice->listenerMask : 1;
}
