#include "audio/audio_groups.h"

#include <algorithm>

#include "audio/audio.h"
#include "audio/voice_controls.h"
#include "audio/voices.h"
#include "core/byte_reader.h"
#include "core/consoles.h"
#include "core/threads.h"
#include "data/structures/ds_maps.h"
#include "files/load_save.h"
#include "network/async_events.h"

namespace {

enum AudioGroupState { UNLOADED, LOADING, LOADED, UNLOADING };

struct CAudioGroup : EngineObject {
    ~CAudioGroup() {
        Thread_RequestStop(thread);
        Thread_Wait(thread);
    }

    void SetState(AudioGroupState newState) {
        constexpr const char* NAMES[] = {"Unloaded", "Loading...", "Loaded", "Unloading..."};
        state = newState;
        OutputConsole.Output("Audio group %d -> %s\n", index, NAMES[state]);
    }

    AudioGroupState state = UNLOADED;
    int32_t index = 0;
    std::optional<std::string> name;
    std::vector<CSound*> members;
    std::atomic<int32_t> loadedCount = 0;
    ThreadRecord thread;
};

// Never destroyed, as threads may go on while the process ends.
auto& Groups = *new std::vector<std::unique_ptr<CAudioGroup>>;

CAudioGroup* GetGroup(int32_t index) {
    return index >= 0 && index < std::ssize(Groups) ? Groups[index].get() : nullptr;
}

bool IsVoiceOfGroup(const CAudioVoice& voice, int32_t group) {
    const CSound* sound = voice.active ? Audio_GetSound(voice.soundId) : nullptr;
    return sound && sound->group == group;
}

} // namespace

// --- the table ---

namespace {

void ReadName(CAudioGroup& group, uint32_t record, const ByteReader& file) {
    try {
        if (const uint32_t text = record ? file.At(record).ReadUInt32() : 0) group.name = file.TextAt(text);
    } catch (const DamagedData& damage) {
        OutputConsole.Output("Audio group %d has no name: %s\n", group.index, damage.what());
    }
}

} // namespace

bool AudioGroup_Load(ByteReader chunk, const ByteReader& file) {
    StartupConsole.Output("AudioGroup_Load()\n");
    Groups.clear();
    try {
        for (int32_t index = 0, count = chunk.ReadCount(4); index < count; ++index) {
            CAudioGroup& group = *Groups.emplace_back(std::make_unique<CAudioGroup>());
            group.index = index;
            ReadName(group, chunk.ReadUInt32(), file);
        }
    } catch (const DamagedData& damage) {
        OutputConsole.Output("The audio groups are left out: %s\n", damage.what());
    }
    return true;
}

bool AudioGroups_Exist() { return !Groups.empty(); }
void AudioGroups_Free() { Groups.clear(); }

void AudioGroups_AssignSounds() {
    for (const auto& sound : Sounds.assets) {
        if (!sound) continue;
        if (!AudioGroups_Exist()) sound->group = 0;
        if (CAudioGroup* group = GetGroup(sound->group)) group->members.push_back(sound.get());
    }
}

// --- loading and unloading ---

namespace {

void Audio_PrepareGroup(CAudioGroup& group) {
    for (CSound* sound : group.members) {
        if (group.thread.stopRequested) return;
        sound->Prepare();
        ++group.loadedCount;
    }
}

int64_t AudioGroup_LoadThread(ThreadRecord* record) {
    Audio_PrepareGroup(*static_cast<CAudioGroup*>(record->userData));
    return 0;
}

std::optional<ByteReader> FindEntries(ByteReader file) {
    try {
        file.Skip(8);
        const bool isAudio = file.ReadText(4) == "AUDO";
        const uint32_t length = file.ReadUInt32();
        if (isAudio && length > 0) return file.Range(file.Position(), length, "AUDO");
    } catch (const DamagedData&) {
        // Too short for what it claims, which is a fault of its format like any other.
    }
    return {};
}

bool ReadGroupFile(int32_t index) {
    const std::string name = "audiogroup" + std::to_string(index) + ".dat";
    std::optional<std::vector<uint8_t>> read = LoadSave_ReadFile(name.c_str());
    if (!read) {
        OutputConsole.Output("Failed to load %s\n", name.c_str());
        return false;
    }
    const auto bytes = std::make_shared<const std::vector<uint8_t>>(std::move(*read));
    const ByteReader file(*bytes, name);
    const std::optional<ByteReader> entries = FindEntries(file);
    if (entries)
        Audio_WAVs(*entries, file, index, bytes);
    else
        OutputConsole.Output("Format error loading %s\n", name.c_str());
    return entries.has_value();
}

// Streamed sounds lie in files of their own.
bool NeedsGroupFile(const CAudioGroup& group) {
    return !std::ranges::all_of(group.members, &CSound::streamed);
}

void StopVoices(int32_t group, bool hard) {
    for (CAudioVoice& voice : AudioVoices)
        if (IsVoiceOfGroup(voice, group)) Audio_StopVoice(voice, hard);
}

bool Audio_GroupIsSilent(int32_t group) {
    return std::ranges::none_of(AudioVoices,
                                [&](const CAudioVoice& voice) { return IsVoiceOfGroup(voice, group); });
}

void FinishLoading(CAudioGroup& group) {
    Thread_Wait(group.thread);
    group.SetState(LOADED);
    AsyncEvent_Post(DsMap_CreateWithValues({{"type", "audiogroup_load"}, {"group_id", group.index}}),
                    ASYNC_SAVE_LOAD);
}

void FinishUnloading(CAudioGroup& group) {
    for (CSound* sound : group.members)
        sound->Unload();
    group.SetState(UNLOADED);
}

} // namespace

bool AudioGroups_LoadGroup(int32_t index) {
    CAudioGroup* group = index > 0 ? GetGroup(index) : nullptr;
    if (!group) return false;
    if (group->state == UNLOADING) {
        StopVoices(index, true);
        FinishUnloading(*group);
    }
    if (group->state != UNLOADED || (NeedsGroupFile(*group) && !ReadGroupFile(index))) return false;
    group->SetState(LOADING);
    group->loadedCount = 0;
    if (!Thread_Start(group->thread, AudioGroup_LoadThread, group, "Audio group load thread", THREAD_NORMAL))
        Audio_PrepareGroup(*group);
    if (!AudioEnabled) FinishLoading(*group); // there is nothing to load, and no frame comes by to see it
    return true;
}

bool AudioGroups_UnloadGroup(int32_t index) {
    CAudioGroup* group = index > 0 ? GetGroup(index) : nullptr;
    if (!group || group->state != LOADED) return false;
    group->SetState(UNLOADING);
    Audio_StopGroup(index);
    if (!AudioEnabled) FinishUnloading(*group);
    return true;
}

void AudioGroups_Tick() {
    for (const auto& group : Groups) {
        if (group->state == LOADING && !group->thread.running) FinishLoading(*group);
        if (group->state == UNLOADING && Audio_GroupIsSilent(group->index)) FinishUnloading(*group);
    }
}

// --- for game code ---

bool AudioGroups_IsLoaded(int32_t index) {
    return index == 0 || (GetGroup(index) && GetGroup(index)->state == LOADED);
}

double AudioGroups_GetProgress(int32_t index) {
    if (AudioGroups_IsLoaded(index)) return 100;
    const CAudioGroup* group = GetGroup(index);
    if (!group || group->state != LOADING) return 0;
    return static_cast<double>(group->loadedCount * 100 / std::max<int64_t>(std::ssize(group->members), 1));
}

const char* AudioGroups_GetName(int32_t index) {
    const CAudioGroup* group = GetGroup(index);
    return group && group->name ? group->name->c_str() : "<undefined>";
}

void Audio_StopGroup(int32_t group) { StopVoices(group, false); }

void Audio_SetGroupGain(int32_t group, float gain, int32_t milliseconds) {
    for (int32_t id = 0; id < std::ssize(Sounds.assets); ++id)
        if (Sounds.assets[id] && Sounds.assets[id]->group == group) Audio_SoundGain(id, gain, milliseconds);
}
