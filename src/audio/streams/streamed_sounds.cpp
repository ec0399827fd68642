#include "audio/streams/streamed_sounds.h"

#include "audio/audio.h"
#include "audio/streams/ogg_audio.h"
#include "audio/voices.h"
#include "core/consoles.h"
#include "files/load_save.h"

// --- streams ---

int32_t Audio_CreateStream(std::string_view fileName) {
    const std::string name(fileName);
    auto stream = std::make_unique<CSound>();
    stream->streamed = stream->compressed = true;
    stream->fileName = stream->resolvedPath = LoadSave_FindFile(name.c_str());
    if (stream->fileName.empty()) {
        OutputConsole.Output("audio_create_stream : could not file file '%s'\n", name.c_str());
        return -1;
    }
    const int32_t id = Audio_AddSound(FIRST_STREAM_ID, std::move(stream));
    if (id >= 0) OutputConsole.Output("create stream %d\n", id);
    return id;
}

int32_t Audio_DestroyStream(int32_t id) {
    if (!Audio_IsStreamId(id)) {
        OutputConsole.Output("audio_destroy_stream : Invalid stream id: %d\n", id);
        return -1;
    }
    CSound* stream = Sounds.streams.Get(id - FIRST_STREAM_ID);
    if (!stream) return -1;
    Audio_HardStopSound(id);
    stream->destroyed = true;
    return 1;
}

// --- sync groups ---

int32_t Audio_CreateSyncGroup(int32_t looping) {
    const int32_t group = OggAudio.CreateSyncGroup(looping > 0);
    Audio_CheckError("Audio_CreateSyncGroup");
    return group;
}

void Audio_DestroySyncGroup(int32_t group) { OggAudio.DestroySyncGroup(group); }

int32_t Audio_PlayInSyncGroup(int32_t group, int32_t soundId) {
    CSound* sound = AudioEnabled ? Audio_GetSoundToPlay(soundId) : nullptr;
    if (!sound) return -1;
    if (!sound->IsStreamed()) {
        OutputConsole.Output("Error: cannot play uncompressed sounds in a sync group\n");
        return -1;
    }
    return Audio_CheckGroupLoaded(soundId) ? OggAudio.AddToSyncGroup(*sound, soundId, group) : -1;
}

void Audio_StartSyncGroup(int32_t group) { OggAudio.PlaySyncGroup(group); }

void Audio_StopSyncGroup(int32_t index) {
    if (OggSyncGroup* group = OggAudio.FindSyncGroup(index)) group->Stop();
}

void Audio_PauseSyncGroup(int32_t index) {
    if (OggSyncGroup* group = OggAudio.FindSyncGroup(index)) group->SetPaused(true);
}

void Audio_ResumeSyncGroup(int32_t index) {
    if (OggSyncGroup* group = OggAudio.FindSyncGroup(index)) group->SetPaused(false);
}

double Audio_SyncGroupGetTrackPos(int32_t group) { return OggAudio.GetSyncGroupPosition(group); }

bool Audio_SyncGroupIsPlaying(int32_t index) {
    OggSyncGroup* group = OggAudio.FindSyncGroup(index);
    return group && group->GetStatus().playing;
}
