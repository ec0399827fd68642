#include "audio/streams/ogg_audio.h"

#include <algorithm>

#include "audio/sounds.h"
#include "audio/voices.h"
#include "core/consoles.h"
#include "files/sandbox.h"

using namespace WZOpenAL;

COggAudio& OggAudio = *new COggAudio;

void COggAudio::Init(std::vector<ALname> voiceSources) { sources = std::move(voiceSources); }

void COggAudio::Shutdown() {
    threads = {};
    syncGroups = {};
    sources.clear();
}

void COggAudio::ReadStreamInfo(CSound& sound) {
    if (!sound.FindFile()) {
        OutputConsole.Output("can't find file for %s at %s\n", sound.fileName.c_str(),
                             LoadSave_ResolveReadPath(sound.fileName.c_str()).c_str());
        return;
    }
    OggDecoder decoder;
    if (decoder.Open(sound.Ogg()) != 0) return;
    sound.sampleRate = decoder.Rate();
    sound.channels = decoder.Channels();
    sound.length = static_cast<float>(static_cast<double>(decoder.Length()) / decoder.Rate());
}

// --- streams ---

namespace {

bool CanPlay(CSound& sound) {
    if (sound.FindFile()) return true;
    OutputConsole.Output("COggAudio::PlaySound- could not find audio file for sound %s\n",
                         sound.fileName.c_str());
    return false;
}

} // namespace

void COggAudio::StartThread(int index) {
    std::vector<ALname> served;
    for (size_t slot = index; slot < sources.size(); slot += THREADS)
        served.push_back(sources[slot]);
    threads[index] = std::make_unique<OggStreamThread>(index, served);
    if (!pollsOnMainThread) pollsOnMainThread = !threads[index]->Start();
}

bool COggAudio::PlaySound(CSound& sound, const CAudioVoice& voice) {
    if (!CanPlay(sound)) return false;
    const int slot = voice.sourceSlot;
    if (!threads[slot % THREADS]) StartThread(slot % THREADS);
    ThreadOf(slot).Play(slot / THREADS, sound.Ogg(), voice.loop, sound.startOffset, voice.listenerMask);
    return true;
}

// --- sync groups ---

int COggAudio::CreateSyncGroup(bool loop) {
    int index = 0; // which the group needs for its messages before the table has it
    while (syncGroups.Get(index))
        ++index;
    return syncGroups.Add(
        std::make_unique<OggSyncGroup>(index, loop, static_cast<int>(sources.size()) / THREADS));
}

int COggAudio::AddToSyncGroup(CSound& sound, int32_t soundId, int index) {
    if (!CanPlay(sound)) return -1;
    OggSyncGroup* group = FindSyncGroup(index);
    return group ? group->Add({soundId, sound.Ogg(), sound.gain.value}) : 0;
}

void COggAudio::PlaySyncGroup(int index) {
    OggSyncGroup* group = FindSyncGroup(index);
    if (!group) return;
    if (!pollsOnMainThread) pollsOnMainThread = !group->Start();
    group->Play();
}

void COggAudio::StopSyncGroups(bool hard) {
    for (int index = 0; index < syncGroups.SlotCount(); ++index)
        if (OggSyncGroup* group = FindSyncGroup(index)) hard ? group->Halt() : group->Stop();
}

double COggAudio::GetSyncGroupPosition(int index) {
    OggSyncGroup* group = FindSyncGroup(index);
    if (!group) return -1;
    const OggSyncGroup::Status status = group->GetStatus();
    return static_cast<double>(status.framesPlayed) / status.rate;
}

// --- every frame ---

void COggAudio::Update() {
    for (const auto& thread : threads) {
        if (!thread) continue;
        thread->Poll();
        thread->PrintErrors();
    }
    for (CAudioVoice& voice : AudioVoices)
        if (voice.active && voice.usesStream &&
            !ThreadOf(voice.sourceSlot).IsActive(voice.sourceSlot / THREADS))
            Audio_ResetVoice(voice);
    FreeDestroyedStreams();
    for (int index = 0; index < syncGroups.SlotCount(); ++index) {
        OggSyncGroup* group = FindSyncGroup(index);
        if (!group) continue;
        group->Poll();
        group->PrintErrors();
        group->TakeGains();
        if (group->GetStatus().failed) DestroySyncGroup(index);
    }
}

bool COggAudio::IsInUse(int32_t soundId) const {
    for (int index = 0; index < syncGroups.SlotCount(); ++index)
        if (OggSyncGroup* group = FindSyncGroup(index); group && group->HasSound(soundId)) return true;
    return std::ranges::any_of(
        AudioVoices, [&](const CAudioVoice& voice) { return voice.active && voice.soundId == soundId; });
}

// Not before nothing knows their ids any more, which the next streams get.
void COggAudio::FreeDestroyedStreams() {
    for (int slot = 0; slot < Sounds.streams.SlotCount(); ++slot) {
        const CSound* stream = Sounds.streams.Get(slot);
        if (stream && stream->destroyed && !IsInUse(FIRST_STREAM_ID + slot)) Sounds.streams.Take(slot);
    }
}
