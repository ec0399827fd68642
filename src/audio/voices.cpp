#include "audio/voices.h"

#include <algorithm>

#include "audio/audio.h"
#include "audio/buffer_sounds.h"
#include "audio/emitters.h"
#include "audio/listener.h"
#include "audio/streams/ogg_audio.h"
#include "core/consoles.h"

using namespace WZOpenAL;

std::deque<CAudioVoice> AudioVoices;
int32_t LastVoiceId = VOICE_ID_BASE;

namespace {

std::vector<ALname> Sources;

bool IsUnderWay(ALname source) {
    const int32_t state = alGetSourcei(source, AL_SOURCE_STATE);
    return state == AL_PLAYING || state == AL_PAUSED;
}

} // namespace

bool CAudioVoice::IsPlaying() const {
    return active && Audio_GetSound(soundId) && (usesStream || IsUnderWay(source));
}

void CAudioVoice::ApplyGain() const {
    const CSound* sound = Audio_GetSound(soundId);
    const float product = (sound ? sound->gain.value : 1) * gain.value * (emitter ? emitter->gain : 1);
    alSourcef(source, AL_GAIN, product > 0 ? product : 0);
}

// --- the pool ---

void Audio_CreateSources(int32_t count) {
    Sources.resize(count);
    alGenSources(count, Sources.data());
    Audio_LogError("Error creating audio sources %d\n");
    for (const ALname source : Sources)
        alSourcei(source, AL_SOURCE_NO_PANNING, 0); // it may have been a sync group's
    OggAudio.Init(Sources);
    Audio_CheckError("Audio_CreateSources");
}

void Audio_SetChannelCount(int32_t count) {
    constexpr int32_t MOST_CHANNELS = 16384; // far more than a processor can mix
    if (!AudioEnabled) return;
    count = std::clamp(count, 2, MOST_CHANNELS);
    count += count % 4; // not always a multiple of four, but what games have come to expect
    if (count == std::ssize(Sources)) return;
    OutputConsole.Output("Audio setting channel count to %d\n", count);
    Audio_StopAll(true);
    OggAudio.Shutdown();
    for (CAudioVoice& voice : AudioVoices)
        Audio_ResetVoice(voice);
    AudioVoices.clear();
    alDeleteSources(static_cast<int>(Sources.size()), Sources.data());
    Audio_CreateSources(count);
}

void Audio_FreeVoices() {
    AudioVoices.clear();
    Sources.clear();
    LastVoiceId = VOICE_ID_BASE;
}

CAudioVoice* Audio_FindVoiceById(int32_t voiceId) {
    const auto found = std::ranges::find_if(
        AudioVoices, [&](const CAudioVoice& voice) { return voice.id == voiceId && voice.IsLive(); });
    return found != AudioVoices.end() ? &*found : nullptr;
}

CAudioVoice* Audio_FindVoiceBySound(int32_t soundId) {
    const auto found = std::ranges::find_if(AudioVoices, [&](const CAudioVoice& voice) {
        return voice.soundId == soundId && !voice.IsStopping();
    });
    return found != AudioVoices.end() ? &*found : nullptr;
}

bool Audio_IsPlaying(int32_t id) {
    bool playing = false;
    Audio_ForLiveVoices(id, [&](const CAudioVoice& voice) { playing = playing || voice.IsPlaying(); });
    return playing;
}

// --- finding a voice ---

namespace {

CAudioVoice* FindIdleVoice() {
    for (CAudioVoice& voice : AudioVoices) {
        if (Audio_IsQueueId(voice.soundId) && alGetSourcei(voice.source, AL_BUFFERS_QUEUED) > 0) continue;
        if (voice.active && (voice.usesStream || IsUnderWay(voice.source))) continue;
        Audio_ResetVoice(voice);
        return &voice;
    }
    if (AudioVoices.size() == Sources.size()) return nullptr;
    const auto slot = static_cast<int32_t>(AudioVoices.size());
    return &AudioVoices.emplace_back(CAudioVoice{.sourceSlot = slot, .source = Sources[slot]});
}

// A stream's source is free only when its thread has let go of it, so only another stream can follow at once.
CAudioVoice* StealVoice(float priority, bool forStream) {
    CAudioVoice* victim = nullptr;
    for (CAudioVoice& voice : AudioVoices)
        if ((forStream || !voice.usesStream) && voice.priority < (victim ? victim->priority : priority))
            victim = &voice;
    if (victim) Audio_StopVoice(*victim, true);
    return victim;
}

CAudioVoice* Audio_AllocVoice(int32_t soundId, float priority) {
    CAudioVoice* voice = Audio_IsQueueId(soundId) ? Audio_FindVoiceBySound(soundId) : nullptr;
    if (!voice) voice = FindIdleVoice();
    return voice ? voice : StealVoice(priority, Audio_GetSound(soundId)->IsStreamed());
}

// A voice that knows nothing of its last use.
CAudioVoice* TakeVoice(int32_t soundId, float priority, bool loop) {
    CAudioVoice* voice = Audio_AllocVoice(soundId, priority);
    if (!voice || !Audio_GetSoundToPlay(soundId)) return nullptr; // the voice was a queue's, with this chunk
    AudioEmitter_RemoveVoice(*voice);
    LastVoiceId = LastVoiceId < INT32_MAX ? LastVoiceId + 1 : VOICE_ID_BASE + 1;
    voice->id = LastVoiceId;
    voice->soundId = soundId;
    voice->loop = loop;
    voice->priority = priority;
    voice->stopCountdown = 0;
    voice->gain = {};
    voice->pitch = 1;
    voice->listenerMask = Audio_GetListenerMask();
    return voice;
}

} // namespace

// --- playing ---

namespace {

void SetGainAndPitch(const CAudioVoice& voice) {
    voice.ApplyGain();
    alSourcef(voice.source, AL_PITCH,
              Audio_GetSound(voice.soundId)->pitch * (voice.emitter ? voice.emitter->pitch : 1));
}

void PlaceInSpace(const CAudioVoice& voice, const CAudioEmitter& place) {
    alSourcei(voice.source, AL_SOURCE_RELATIVE, 0);
    alSourcei(voice.source, AL_DISTANCE_MODEL, Audio_GetFalloffModelCode());
    place.ApplyFalloff(voice.source);
    place.ApplyMotion(voice.source);
    SetGainAndPitch(voice);
}

bool StartFromBuffer(const CSound& sound, const CAudioVoice& voice) {
    if (!sound.alBuffer) return false;
    alSourcei(voice.source, AL_BUFFER, static_cast<int32_t>(sound.alBuffer));
    alSetBufferName(sound.alBuffer, sound.fileName.c_str());
    Audio_LogError("Error setting audio sample buffer %d\n");
    alSourcei(voice.source, AL_LOOPING, voice.loop);
    alSourcef(voice.source, AL_SEC_OFFSET, sound.startOffset);
    Audio_CheckError("Failed to set track position");
    alSourcePlayWithMask(voice.source, voice.listenerMask);
    return true;
}

// Answers the voice's id even when it does not start; the id then names nothing.
int32_t StartVoice(CAudioVoice& voice, const char* errorFormat) {
    CSound& sound = *Audio_GetSound(voice.soundId);
    bool started = true;
    if (Audio_IsQueueId(voice.soundId))
        alSourcePlayWithMask(voice.source, voice.listenerMask);
    else
        started = sound.IsStreamed() ? OggAudio.PlaySound(sound, voice) : StartFromBuffer(sound, voice);
    if (started) {
        voice.active = true;
        voice.stopped = false;
        voice.usesStream = sound.IsStreamed();
    } else {
        AudioEmitter_RemoveVoice(voice);
    }
    Audio_LogError(errorFormat);
    return voice.id;
}

bool QueueIsPlaying(int32_t soundId) {
    const CAudioVoice* voice = Audio_IsQueueId(soundId) ? Audio_FindVoiceBySound(soundId) : nullptr;
    return voice && alGetSourcei(voice->source, AL_SOURCE_STATE) == AL_PLAYING;
}

} // namespace

CAudioVoice* Audio_ReserveVoice(int32_t soundId, float priority, bool loop) {
    CAudioVoice* voice = TakeVoice(soundId, priority, loop);
    if (!voice) return nullptr;
    const CAudioEmitter atTheListener;
    alSourcei(voice->source, AL_SOURCE_RELATIVE, 1);
    alSourcei(voice->source, AL_DISTANCE_MODEL, AL_NONE); // that of its last sound could make it louder
    atTheListener.ApplyFalloff(voice->source);
    atTheListener.ApplyMotion(voice->source);
    SetGainAndPitch(*voice);
    return voice;
}

int32_t Audio_PlaySimpleSound(int32_t soundId, double priority, int32_t loop) {
    if (!AudioEnabled) return -1;
    if (!Audio_GetSoundToPlay(soundId) || !Audio_CheckGroupLoaded(soundId)) return -1;
    if (QueueIsPlaying(soundId)) return -1;
    Audio_LogError("Error before playing sample %d\n");
    CAudioVoice* voice = Audio_ReserveVoice(soundId, static_cast<float>(priority), loop > 0);
    return voice ? StartVoice(*voice, "Error playing simple sound %d\n") : -1;
}

int32_t Audio_PlaySoundAt(int32_t soundId, double x, double y, double z, double falloffReference,
                          double falloffMaximum, double falloffFactor, int32_t loop, double priority) {
    if (!AudioEnabled) return -1;
    if (!Audio_GetSoundToPlay(soundId) || !Audio_CheckGroupLoaded(soundId)) return -1;
    CAudioVoice* voice = TakeVoice(soundId, static_cast<float>(priority), loop > 0);
    if (!voice) return -1;
    Audio_LogError("Error prior to playing sample %d\n");
    PlaceInSpace(*voice, {.position = AudioVector_Of(x, y, z),
                          .falloffReference = static_cast<float>(falloffReference),
                          .falloffMaximum = static_cast<float>(falloffMaximum),
                          .falloffFactor = static_cast<float>(falloffFactor)});
    Audio_LogError("Error updating audio sample position %d\n");
    return StartVoice(*voice, "Error playing sample %d\n");
}

int32_t Audio_PlaySound(int32_t emitterId, int32_t soundId, int32_t loop, double priority) {
    if (!AudioEnabled) return -1;
    Audio_LogError("Error prior to playing sample 2 %d\n");
    CAudioEmitter* emitter = Audio_GetEmitterToPlayOn(emitterId);
    if (!emitter) return -1;
    if (!Audio_GetSoundToPlay(soundId) || !Audio_CheckGroupLoaded(soundId)) return -1;
    CAudioVoice* voice = TakeVoice(soundId, static_cast<float>(priority), loop > 0);
    if (!voice) return -1;
    AudioEmitter_AddVoice(*emitter, *voice);
    Audio_LogError("Error prior to playing sample %d\n");
    PlaceInSpace(*voice, *emitter);
    return StartVoice(*voice, "Error playing sample %d\n");
}

// --- stopping ---

namespace {

void BeginSoftStop(CAudioVoice& voice) {
    constexpr float FIRST_TO_BE_STOLEN = -1e9f;
    if (voice.IsStopping()) return;
    if (!voice.active) return Audio_StopVoice(voice, true); // a queue that waits: no frame would count for it
    voice.stopCountdown = 1;
    voice.gain.Set(0);
    voice.priority = FIRST_TO_BE_STOLEN;
    alSourcef(voice.source, AL_GAIN, 0);
}

} // namespace

void Audio_StopVoice(CAudioVoice& voice, bool hard) {
    if (!voice.active && !Audio_IsQueueId(voice.soundId)) return;
    if (!hard) return BeginSoftStop(voice);
    voice.stopped = true;
    if (voice.usesStream) return OggAudio.StopStream(voice.sourceSlot);
    alSourceStop(voice.source);
    if (const int32_t error = alGetError())
        OutputConsole.Output("Error stopping sound %d error code %d\n", voice.soundId, error);
    Audio_ResetVoice(voice);
}

void Audio_StopSound(int32_t id) {
    if (Audio_IsQueueId(id)) {
        if (CAudioVoice* voice = Audio_FindVoiceBySound(id)) Audio_StopVoice(*voice, false);
        return;
    }
    Audio_ForLiveVoices(id, [](CAudioVoice& voice) { Audio_StopVoice(voice, false); });
}

void Audio_HardStopSound(int32_t soundId) {
    for (CAudioVoice& voice : AudioVoices)
        if (voice.soundId == soundId) Audio_StopVoice(voice, true);
}

void Audio_StopAll(bool hard) {
    for (CAudioVoice& voice : AudioVoices)
        Audio_StopVoice(voice, hard);
    OggAudio.StopSyncGroups(hard);
}

void Audio_ReleaseVoice(CAudioVoice& voice) {
    voice.active = voice.stopped = voice.usesStream = false;
    voice.stopCountdown = 0;
    AudioEmitter_RemoveVoice(voice);
}

void Audio_ResetVoice(CAudioVoice& voice) {
    Audio_ReleaseVoice(voice);
    Audio_ProcessQueueBuffers(voice, true);
    alSourcei(voice.source, AL_BUFFER, 0);
    voice.soundId = -1; // a play queue takes a new voice for its next chunk
}

// --- every frame ---

void Audio_UpdateVoices() {
    constexpr int32_t HARD_STOP_AT = 3;
    for (CAudioVoice& voice : AudioVoices) {
        if (!voice.active || voice.stopped) continue;
        if (voice.stopCountdown == 0) {
            voice.gain.Advance(CurrentAudioTime);
            voice.ApplyGain();
        } else if (++voice.stopCountdown == HARD_STOP_AT) {
            Audio_StopVoice(voice, true);
        }
    }
}
