// The functions of sound. Nearly all of them are the folder's own, with their arguments read by type.
#include "audio/audio.h"
#include "audio/audio_groups.h"
#include "audio/buffer_sounds.h"
#include "audio/builtin_tables.h"
#include "audio/emitters.h"
#include "audio/listener.h"
#include "audio/recording.h"
#include "audio/streams/streamed_sounds.h"
#include "audio/voice_controls.h"
#include "audio/voices.h"
#include "audio/with_sound.h"
#include "core/consoles.h"

namespace {

void StopAll() { Audio_StopAll(false); }
bool Audio_GetSystem() { return AudioEnabled; }
bool IsAvailable() { return true; }

template<float Vector3::*Axis> float Position(int32_t emitter) {
    return Audio_EmitterGetPosition(emitter).*Axis;
}
template<float Vector3::*Axis> float Velocity(int32_t emitter) {
    return Audio_EmitterGetVelocity(emitter).*Axis;
}

int32_t Audio_GetListenerCount() { return 1; }
void ListenerPosition(double x, double y, double z) { Audio_ListenerSetPosition(0, x, y, z); }
void ListenerVelocity(double x, double y, double z) { Audio_ListenerSetVelocity(0, x, y, z); }
void ListenerOrientation(double atX, double atY, double atZ, double upX, double upY, double upZ) {
    Audio_ListenerSetOrientation(0, atX, atY, atZ, upX, upY, upZ);
}
void MasterGain(double gain) { Audio_SetMasterGain(0, gain); }

// --- what older games still call ---

void Deprecated(const char* function) { OutputConsole.Output("%s :: deprecated function\n", function); }
void PlayMusic() { Deprecated("audio_play_music"); }
void StopMusic() { Deprecated("audio_stop_music"); }
void PauseMusic() { Deprecated("audio_pause_music"); }
void ResumeMusic() { Deprecated("audio_resume_music"); }
void MusicGain() { Deprecated("audio_music_gain"); }
bool MusicIsPlaying() {
    Deprecated("audio_music_is_playing");
    return false;
}

// This system has nobody who takes such commands, so none gets a reply.
const char* MultimediaCommand(std::string_view) { return ""; }

// The counts of audio_get_listener_info, audio_free_play_queue and audio_play_in_sync_group are not those of
// their arguments, but games have been compiled against them.
constexpr BuiltinRow TABLE[] = {
    {"audio_play_sound", WithSound<Audio_PlaySimpleSound>, 3},
    {"audio_play_sound_on", WithSound<Audio_PlaySound>, 4},
    {"audio_play_sound_at", WithSound<Audio_PlaySoundAt>, 9},
    {"audio_stop_sound", WithSound<Audio_StopSound>, 1},
    {"audio_stop_all", WithSound<StopAll>, 0},
    {"audio_pause_sound", WithSound<Audio_PauseSound>, 1},
    {"audio_resume_sound", WithSound<Audio_ResumeSound>, 1},
    {"audio_pause_all", WithSound<Audio_PauseAll>, 0},
    {"audio_resume_all", WithSound<Audio_ResumeAll>, 0},
    {"audio_is_playing", WithSound<Audio_IsPlaying>, 1},
    {"audio_is_paused", WithSound<Audio_IsPaused>, 1},
    {"audio_exists", WithSound<Audio_Exists>, 1},
    {"audio_sound_is_playable", PlainRoutine<Audio_Exists>, 1},
    {"audio_get_type", WithSound<Audio_GetType>, 1},
    {"audio_get_name", WithSound<Audio_GetSoundName>, 1},
    {"audio_sound_length", WithSound<Audio_GetSoundLength>, 1},
    {"audio_sound_gain", WithSound<Audio_SoundGain>, 3},
    {"audio_sound_get_gain", WithSound<Audio_GetGain>, 1},
    {"audio_sound_pitch", WithSound<Audio_SoundPitch>, 2},
    {"audio_sound_get_pitch", WithSound<Audio_GetPitch>, 1},
    {"audio_sound_set_track_position", WithSound<Audio_SetTrackPosition>, 2},
    {"audio_sound_get_track_position", WithSound<Audio_GetTrackPosition>, 1},
    {"audio_channel_num", WithSound<Audio_SetChannelCount>, 1},
    {"audio_system", WithSound<Audio_GetSystem>, 0},
    {"audio_system_is_available", PlainRoutine<IsAvailable>, 0},

    {"audio_emitter_create", WithSound<Audio_EmitterCreate>, 0},
    {"audio_emitter_free", WithSound<Audio_EmitterFree>, 1},
    {"audio_emitter_exists", WithSound<Audio_EmitterExists>, 1},
    {"audio_emitter_position", WithSound<Audio_EmitterPosition>, 4},
    {"audio_emitter_velocity", WithSound<Audio_EmitterVelocity>, 4},
    {"audio_emitter_falloff", WithSound<Audio_EmitterFalloff>, 4},
    {"audio_emitter_gain", WithSound<Audio_EmitterGain>, 2},
    {"audio_emitter_pitch", WithSound<Audio_EmitterPitch>, 2},
    {"audio_emitter_get_gain", WithSound<Audio_EmitterGetGain>, 1},
    {"audio_emitter_get_pitch", WithSound<Audio_EmitterGetPitch>, 1},
    {"audio_emitter_get_x", WithSound<Position<&Vector3::x>>, 1},
    {"audio_emitter_get_y", WithSound<Position<&Vector3::y>>, 1},
    {"audio_emitter_get_z", WithSound<Position<&Vector3::z>>, 1},
    {"audio_emitter_get_vx", WithSound<Velocity<&Vector3::x>>, 1},
    {"audio_emitter_get_vy", WithSound<Velocity<&Vector3::y>>, 1},
    {"audio_emitter_get_vz", WithSound<Velocity<&Vector3::z>>, 1},
    {"audio_emitter_get_listener_mask", WithSound<Audio_EmitterGetListenerMask>, 1},
    {"audio_emitter_set_listener_mask", WithSound<Audio_EmitterSetListenerMask>, 2},

    {"audio_sound_get_listener_mask", WithSound<Audio_GetVoiceListenerMask>, 1},
    {"audio_sound_set_listener_mask", WithSound<Audio_SetVoiceListenerMask>, 2},
    {"audio_get_listener_mask", WithSound<Audio_GetListenerMask>, 0},
    {"audio_set_listener_mask", WithSound<Audio_SetListenerMask>, 1},
    {"audio_listener_position", WithSound<ListenerPosition>, 3},
    {"audio_listener_velocity", WithSound<ListenerVelocity>, 3},
    {"audio_listener_orientation", WithSound<ListenerOrientation>, 6},
    {"audio_listener_set_position", WithSound<Audio_ListenerSetPosition>, 4},
    {"audio_listener_set_velocity", WithSound<Audio_ListenerSetVelocity>, 4},
    {"audio_listener_set_orientation", WithSound<Audio_ListenerSetOrientation>, 7},
    {"audio_listener_get_data", WithSound<Audio_ListenerGetData>, 1},
    {"audio_get_listener_info", WithSound<Audio_GetListenerInfo>, 0},
    {"audio_get_listener_count", WithSound<Audio_GetListenerCount>, 0},
    {"audio_master_gain", WithSound<MasterGain>, 1},
    {"audio_set_master_gain", WithSound<Audio_SetMasterGain>, 2},
    {"audio_get_master_gain", WithSound<Audio_GetMasterGain>, 1},
    {"audio_falloff_set_model", WithSound<Audio_SetFalloffModel>, 1},

    {"audio_group_load", WithSound<AudioGroups_LoadGroup>, 1},
    {"audio_group_unload", WithSound<AudioGroups_UnloadGroup>, 1},
    {"audio_group_is_loaded", WithSound<AudioGroups_IsLoaded>, 1},
    {"audio_group_load_progress", WithSound<AudioGroups_GetProgress>, 1},
    {"audio_group_name", WithSound<AudioGroups_GetName>, 1},
    {"audio_group_stop_all", WithSound<Audio_StopGroup>, 1},
    {"audio_group_set_gain", WithSound<Audio_SetGroupGain>, 3},

    {"audio_create_buffer_sound", WithSound<Audio_CreateBufferSound>, 6},
    {"audio_free_buffer_sound", WithSound<Audio_FreeBufferSound>, 1},
    {"audio_create_play_queue", WithSound<Audio_CreatePlayQueue>, 3},
    {"audio_free_play_queue", WithSound<Audio_FreePlayQueue>, 0},
    {"audio_queue_sound", WithSound<Audio_QueueSound>, 4},
    {"audio_create_stream", WithSound<Audio_CreateStream>, 1},
    {"audio_destroy_stream", WithSound<Audio_DestroyStream>, 1},

    {"audio_create_sync_group", WithSound<Audio_CreateSyncGroup>, 1},
    {"audio_destroy_sync_group", WithSound<Audio_DestroySyncGroup>, 1},
    {"audio_play_in_sync_group", WithSound<Audio_PlayInSyncGroup>, 4},
    {"audio_start_sync_group", WithSound<Audio_StartSyncGroup>, 1},
    {"audio_stop_sync_group", WithSound<Audio_StopSyncGroup>, 1},
    {"audio_pause_sync_group", WithSound<Audio_PauseSyncGroup>, 1},
    {"audio_resume_sync_group", WithSound<Audio_ResumeSyncGroup>, 1},
    {"audio_sync_group_get_track_pos", WithSound<Audio_SyncGroupGetTrackPos>, 1},
    {"audio_sync_group_is_playing", WithSound<Audio_SyncGroupIsPlaying>, 1},

    {"audio_start_recording", WithSound<Audio_StartRecording>, 1},
    {"audio_stop_recording", PlainRoutine<Audio_StopRecording>, 1},
    {"audio_get_recorder_count", WithSound<Audio_GetRecorderCount>, 0},
    {"audio_get_recorder_info", WithSound<Audio_GetRecorderInfo>, 1},

    {"audio_play_music", WithSound<PlayMusic>, 2},
    {"audio_stop_music", WithSound<StopMusic>, 0},
    {"audio_pause_music", WithSound<PauseMusic>, 0},
    {"audio_resume_music", WithSound<ResumeMusic>, 0},
    {"audio_music_gain", WithSound<MusicGain>, 2},
    {"audio_music_is_playing", WithSound<MusicIsPlaying>, 0},
    {"MCI_command", PlainRoutine<MultimediaCommand>, 1},
};

} // namespace

BuiltinTable Audio_Builtins() { return TABLE; }
