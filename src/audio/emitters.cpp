#include "audio/emitters.h"

#include <algorithm>
#include <deque>

#include "audio/audio.h"
#include "audio/voices.h"
#include "core/consoles.h"

using namespace WZOpenAL;

namespace {

constexpr char UPDATE_ERROR[] = "Error updating audio emitter %d\n";

std::deque<CAudioEmitter> Emitters;
size_t FirstFree = 0; // all before it are active

CAudioEmitter* Get(int32_t id) { return id >= 0 && id < std::ssize(Emitters) ? &Emitters[id] : nullptr; }

} // namespace

void CAudioEmitter::ApplyFalloff(ALname source) const {
    // The mixer refuses negative values, and would keep those of the source's last sound.
    alSourcef(source, AL_MAX_DISTANCE, std::max(0.0f, falloffMaximum));
    alSourcef(source, AL_REFERENCE_DISTANCE, std::max(0.0f, falloffReference));
    alSourcef(source, AL_ROLLOFF_FACTOR, std::max(0.0f, falloffFactor));
}

void CAudioEmitter::ApplyMotion(ALname source) const {
    alSource3f(source, AL_POSITION, position.x, position.y, position.z);
    alSource3f(source, AL_VELOCITY, velocity.x, velocity.y, velocity.z);
}

// --- their voices ---

void AudioEmitter_AddVoice(CAudioEmitter& emitter, CAudioVoice& voice) {
    voice.emitter = &emitter;
    voice.listenerMask = emitter.listenerMask;
    emitter.voices.push_back(&voice);
}

void AudioEmitter_RemoveVoice(CAudioVoice& voice) {
    if (voice.emitter) std::erase(voice.emitter->voices, &voice);
    voice.emitter = nullptr;
}

CAudioEmitter* Audio_GetEmitterToPlayOn(int32_t id) {
    constexpr int ROUND = 8; // games are told of a table that grows by so many
    if (Audio_EmitterExists(id)) return Get(id);
    if (id >= 0 && id < (Audio_EmitterCount() + ROUND - 1) / ROUND * ROUND)
        OutputConsole.Output("Audio_PlaySound Attempting to play sound on inactive emitter %d\n", id);
    return nullptr;
}

// By voice, as games keep far more emitters than can sound at once.
void Audio_UpdateEmitters() {
    for (CAudioVoice& voice : AudioVoices) {
        if (!voice.emitter || !voice.emitter->active) continue;
        if (voice.usesStream || voice.IsPlaying()) { // a stream is ended by its thread
            voice.emitter->ApplyMotion(voice.source);
            Audio_LogError(UPDATE_ERROR);
        } else {
            Audio_ReleaseVoice(voice);
        }
    }
}

// --- the table ---

int32_t Audio_EmitterCreate() {
    if (!AudioEnabled) return -1;
    while (FirstFree < Emitters.size() && Emitters[FirstFree].active)
        ++FirstFree;
    CAudioEmitter& emitter = FirstFree < Emitters.size() ? Emitters[FirstFree] : Emitters.emplace_back();
    while (!emitter.voices.empty())
        AudioEmitter_RemoveVoice(*emitter.voices.back()); // still fading out
    emitter = {.listenerMask = Audio_GetListenerMask()};
    return static_cast<int32_t>(FirstFree);
}

bool Audio_EmitterExists(int32_t id) { return Get(id) && Get(id)->active; }

void Audio_EmitterFree(int32_t id) {
    CAudioEmitter* emitter = Get(id);
    if (!emitter) return;
    for (CAudioVoice* voice : emitter->voices)
        if (voice->IsLive()) Audio_StopVoice(*voice, false);
    emitter->active = false;
    FirstFree = std::min<size_t>(FirstFree, id);
}

int32_t Audio_EmitterCount() { return static_cast<int32_t>(Emitters.size()); }

void Audio_FreeEmitters() {
    Emitters.clear();
    FirstFree = 0;
}

// --- their values ---

void Audio_EmitterPosition(int32_t id, double x, double y, double z) {
    if (CAudioEmitter* emitter = Get(id)) emitter->position = AudioVector_Of(x, y, z);
}

void Audio_EmitterVelocity(int32_t id, double x, double y, double z) {
    if (CAudioEmitter* emitter = Get(id)) emitter->velocity = AudioVector_Of(x, y, z);
}

void Audio_EmitterFalloff(int32_t id, double reference, double maximum, double factor) {
    CAudioEmitter* emitter = Get(id);
    if (!emitter) return;
    emitter->falloffReference = static_cast<float>(reference);
    emitter->falloffMaximum = static_cast<float>(maximum);
    emitter->falloffFactor = static_cast<float>(factor);
    for (const CAudioVoice* voice : emitter->voices) {
        if (voice->IsPlaying()) emitter->ApplyFalloff(voice->source);
        Audio_LogError(UPDATE_ERROR);
    }
}

void Audio_EmitterGain(int32_t id, double gain) {
    if (Get(id) && gain >= 0) Get(id)->gain = static_cast<float>(gain);
}

void Audio_EmitterPitch(int32_t id, double pitch) {
    CAudioEmitter* emitter = Get(id);
    if (!emitter || !(pitch >= 0)) return;
    emitter->pitch = static_cast<float>(pitch);
    for (const CAudioVoice* voice : emitter->voices)
        if (const CSound* sound = voice->IsLive() ? Audio_GetSound(voice->soundId) : nullptr)
            alSourcef(voice->source, AL_PITCH, sound->pitch * emitter->pitch);
}

void Audio_EmitterSetListenerMask(int32_t id, int32_t mask) {
    if (CAudioEmitter* emitter = Get(id)) emitter->listenerMask = mask;
}

Vector3 Audio_EmitterGetPosition(int32_t id) { return Get(id) ? Get(id)->position : Vector3(); }
Vector3 Audio_EmitterGetVelocity(int32_t id) { return Get(id) ? Get(id)->velocity : Vector3(); }
float Audio_EmitterGetGain(int32_t id) { return Get(id) ? Get(id)->gain : 0; }
float Audio_EmitterGetPitch(int32_t id) { return Get(id) ? Get(id)->pitch : 1; }
int32_t Audio_EmitterGetListenerMask(int32_t id) { return Get(id) ? Get(id)->listenerMask : 1; }
