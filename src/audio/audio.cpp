#include "audio/audio.h"

#include "audio/audio_groups.h"
#include "audio/buffer_sounds.h"
#include "audio/emitters.h"
#include "audio/listener.h"
#include "audio/mixer/al_context.h"
#include "audio/mixer/devices.h"
#include "audio/recording.h"
#include "audio/streams/ogg_audio.h"
#include "audio/voice_controls.h"
#include "audio/voices.h"
#include "core/consoles.h"
#include "core/profiler_marks.h"
#include "core/shared_work.h"
#include "core/time/timing.h"
#include "data/structures/ds_maps.h"
#include "network/async_events.h"

using namespace WZOpenAL;

bool AudioSwitchedOff = false;
bool AudioEnabled = false;

void Audio_Init(bool switchedOff, bool wantedByGame) {
    constexpr int CHANNELS_AT_START = 128;
    AudioSwitchedOff = switchedOff;
    AudioEnabled = wantedByGame && !switchedOff;
    SoundHardware::Init();
    if (!AudioEnabled) return;
    if (!Sounds.assets.empty()) SoundHardware::StartOutput();
    Audio_CreateSources(CHANNELS_AT_START);
    alDistanceModel(AL_INVERSE_DISTANCE);
    AudioListener_Commit();
    Audio_CheckError("Audio_Init");
}

void Audio_Prepare() {
    constexpr size_t LITTLE = 50'000; // bytes to decode, which takes about 10 ms
    if (!AudioEnabled) return;
    AudioGroups_AssignSounds();
    std::vector<CSound*> sounds;
    size_t toDecode = 0;
    for (const auto& sound : Sounds.assets) {
        if (!sound || sound->group != 0) continue;
        sounds.push_back(sound.get());
        if (sound->decodeOnLoad) toDecode += sound->audioData.size();
    }
    Work_Share({.pieces = sounds.size(),
                .mostAtOnce = toDecode < LITTLE ? 1 : sounds.size(),
                .work = [&](size_t index) { sounds[index]->Prepare(); }});
    CurrentAudioTime = Timing_Time(); // for fades that begin before the first frame
}

void Audio_PostSystemStatus() {
    AsyncEvent_Post(DsMap_CreateWithValues({{"event_type", "audio_system_status"}, {"status", "available"}}),
                    ASYNC_SYSTEM);
}

namespace {

void ReadClock() {
    CurrentAudioTime = Timing_Time();
    const LockedContext context;
    if (context->lastMixTime == 0) context->lastMixTime = CurrentAudioTime;
}

} // namespace

void Audio_Tick() {
    if (!AudioEnabled) return;
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_SOUND_TICK);
    SoundHardware::ReplaceFailedOutput();
    ReadClock();
    AudioGroups_Tick();
    AudioListener_Commit();
    Audio_CheckError("Audio_Tick Start");
    OggAudio.Update();
    Audio_AdvanceSoundFades();
    Audio_UpdateVoices();
    Audio_UpdateEmitters();
    Audio_UpdateRecorders();
    Audio_UpdatePlayQueues();
    Audio_CheckError("Audio_Tick End");
}

void Audio_PollStreams() {
    if (OggAudio.pollsOnMainThread) OggAudio.Update();
}

void Audio_Shutdown() {
    SoundHardware::StopOutput();
    Audio_FreeRecorders();
    OggAudio.Shutdown();
    OggAudio = {};
    Audio_FreeEmitters();
    Audio_FreeVoices();
    Audio_FreeSounds();
    WZOpenAL_Close();
    AudioSwitchedOff = AudioEnabled = false;
}

int32_t Audio_CheckError(const char* label) {
    const int32_t error = alGetError();
    if (error) OutputConsole.Output("OpenAL error: %d (%s)\n", error, label);
    return error;
}

int32_t Audio_LogError(const char* format) {
    const int32_t error = alGetError();
    if (error) OutputConsole.Output(format, error);
    return error;
}
