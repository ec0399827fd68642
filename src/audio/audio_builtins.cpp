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
#include "core/consoles.h"
#include "script/builtin_parameters.h"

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
    {"audio_play_sound", PlainRoutine<Audio_PlaySimpleSound>, 3},
    {"audio_play_sound_on", PlainRoutine<Audio_PlaySound>, 4},
    {"audio_play_sound_at", PlainRoutine<Audio_PlaySoundAt>, 9},
    {"audio_stop_sound", PlainRoutine<Audio_StopSound>, 1},
    {"audio_stop_all", PlainRoutine<StopAll>, 0},
    {"audio_pause_sound", PlainRoutine<Audio_PauseSound>, 1},
    {"audio_resume_sound", PlainRoutine<Audio_ResumeSound>, 1},
    {"audio_pause_all", PlainRoutine<Audio_PauseAll>, 0},
    {"audio_resume_all", PlainRoutine<Audio_ResumeAll>, 0},
    {"audio_is_playing", PlainRoutine<Audio_IsPlaying>, 1},
    {"audio_is_paused", PlainRoutine<Audio_IsPaused>, 1},
    {"audio_exists", PlainRoutine<Audio_Exists>, 1},
    {"audio_sound_is_playable", PlainRoutine<Audio_Exists>, 1},
    {"audio_get_type", PlainRoutine<Audio_GetType>, 1},
    {"audio_get_name", PlainRoutine<Audio_GetSoundName>, 1},
    {"audio_sound_length", PlainRoutine<Audio_GetSoundLength>, 1},
    {"audio_sound_gain", PlainRoutine<Audio_SoundGain>, 3},
    {"audio_sound_get_gain", PlainRoutine<Audio_GetGain>, 1},
    {"audio_sound_pitch", PlainRoutine<Audio_SoundPitch>, 2},
    {"audio_sound_get_pitch", PlainRoutine<Audio_GetPitch>, 1},
    {"audio_sound_set_track_position", PlainRoutine<Audio_SetTrackPosition>, 2},
    {"audio_sound_get_track_position", PlainRoutine<Audio_GetTrackPosition>, 1},
    {"audio_channel_num", PlainRoutine<Audio_SetChannelCount>, 1},
    {"audio_system", PlainRoutine<Audio_GetSystem>, 0},
    {"audio_system_is_available", PlainRoutine<IsAvailable>, 0},

    {"audio_emitter_create", PlainRoutine<Audio_EmitterCreate>, 0},
    {"audio_emitter_free", PlainRoutine<Audio_EmitterFree>, 1},
    {"audio_emitter_exists", PlainRoutine<Audio_EmitterExists>, 1},
    {"audio_emitter_position", PlainRoutine<Audio_EmitterPosition>, 4},
    {"audio_emitter_velocity", PlainRoutine<Audio_EmitterVelocity>, 4},
    {"audio_emitter_falloff", PlainRoutine<Audio_EmitterFalloff>, 4},
    {"audio_emitter_gain", PlainRoutine<Audio_EmitterGain>, 2},
    {"audio_emitter_pitch", PlainRoutine<Audio_EmitterPitch>, 2},
    {"audio_emitter_get_gain", PlainRoutine<Audio_EmitterGetGain>, 1},
    {"audio_emitter_get_pitch", PlainRoutine<Audio_EmitterGetPitch>, 1},
    {"audio_emitter_get_x", PlainRoutine<Position<&Vector3::x>>, 1},
    {"audio_emitter_get_y", PlainRoutine<Position<&Vector3::y>>, 1},
    {"audio_emitter_get_z", PlainRoutine<Position<&Vector3::z>>, 1},
    {"audio_emitter_get_vx", PlainRoutine<Velocity<&Vector3::x>>, 1},
    {"audio_emitter_get_vy", PlainRoutine<Velocity<&Vector3::y>>, 1},
    {"audio_emitter_get_vz", PlainRoutine<Velocity<&Vector3::z>>, 1},
    {"audio_emitter_get_listener_mask", PlainRoutine<Audio_EmitterGetListenerMask>, 1},
    {"audio_emitter_set_listener_mask", PlainRoutine<Audio_EmitterSetListenerMask>, 2},

    {"audio_sound_get_listener_mask", PlainRoutine<Audio_GetVoiceListenerMask>, 1},
    {"audio_sound_set_listener_mask", PlainRoutine<Audio_SetVoiceListenerMask>, 2},
    {"audio_get_listener_mask", PlainRoutine<Audio_GetListenerMask>, 0},
    {"audio_set_listener_mask", PlainRoutine<Audio_SetListenerMask>, 1},
    {"audio_listener_position", PlainRoutine<ListenerPosition>, 3},
    {"audio_listener_velocity", PlainRoutine<ListenerVelocity>, 3},
    {"audio_listener_orientation", PlainRoutine<ListenerOrientation>, 6},
    {"audio_listener_set_position", PlainRoutine<Audio_ListenerSetPosition>, 4},
    {"audio_listener_set_velocity", PlainRoutine<Audio_ListenerSetVelocity>, 4},
    {"audio_listener_set_orientation", PlainRoutine<Audio_ListenerSetOrientation>, 7},
    {"audio_listener_get_data", PlainRoutine<Audio_ListenerGetData>, 1},
    {"audio_get_listener_info", PlainRoutine<Audio_GetListenerInfo>, 0},
    {"audio_get_listener_count", PlainRoutine<Audio_GetListenerCount>, 0},
    {"audio_master_gain", PlainRoutine<MasterGain>, 1},
    {"audio_set_master_gain", PlainRoutine<Audio_SetMasterGain>, 2},
    {"audio_get_master_gain", PlainRoutine<Audio_GetMasterGain>, 1},
    {"audio_falloff_set_model", PlainRoutine<Audio_SetFalloffModel>, 1},

    {"audio_group_load", PlainRoutine<AudioGroups_LoadGroup>, 1},
    {"audio_group_unload", PlainRoutine<AudioGroups_UnloadGroup>, 1},
    {"audio_group_is_loaded", PlainRoutine<AudioGroups_IsLoaded>, 1},
    {"audio_group_load_progress", PlainRoutine<AudioGroups_GetProgress>, 1},
    {"audio_group_name", PlainRoutine<AudioGroups_GetName>, 1},
    {"audio_group_stop_all", PlainRoutine<Audio_StopGroup>, 1},
    {"audio_group_set_gain", PlainRoutine<Audio_SetGroupGain>, 3},

    {"audio_create_buffer_sound", PlainRoutine<Audio_CreateBufferSound>, 6},
    {"audio_free_buffer_sound", PlainRoutine<Audio_FreeBufferSound>, 1},
    {"audio_create_play_queue", PlainRoutine<Audio_CreatePlayQueue>, 3},
    {"audio_free_play_queue", PlainRoutine<Audio_FreePlayQueue>, 0},
    {"audio_queue_sound", PlainRoutine<Audio_QueueSound>, 4},
    {"audio_create_stream", PlainRoutine<Audio_CreateStream>, 1},
    {"audio_destroy_stream", PlainRoutine<Audio_DestroyStream>, 1},

    {"audio_create_sync_group", PlainRoutine<Audio_CreateSyncGroup>, 1},
    {"audio_destroy_sync_group", PlainRoutine<Audio_DestroySyncGroup>, 1},
    {"audio_play_in_sync_group", PlainRoutine<Audio_PlayInSyncGroup>, 4},
    {"audio_start_sync_group", PlainRoutine<Audio_StartSyncGroup>, 1},
    {"audio_stop_sync_group", PlainRoutine<Audio_StopSyncGroup>, 1},
    {"audio_pause_sync_group", PlainRoutine<Audio_PauseSyncGroup>, 1},
    {"audio_resume_sync_group", PlainRoutine<Audio_ResumeSyncGroup>, 1},
    {"audio_sync_group_get_track_pos", PlainRoutine<Audio_SyncGroupGetTrackPos>, 1},
    {"audio_sync_group_is_playing", PlainRoutine<Audio_SyncGroupIsPlaying>, 1},

    {"audio_start_recording", PlainRoutine<Audio_StartRecording>, 1},
    {"audio_stop_recording", PlainRoutine<Audio_StopRecording>, 1},
    {"audio_get_recorder_count", PlainRoutine<Audio_GetRecorderCount>, 0},
    {"audio_get_recorder_info", PlainRoutine<Audio_GetRecorderInfo>, 1},

    {"audio_play_music", PlainRoutine<PlayMusic>, 2},
    {"audio_stop_music", PlainRoutine<StopMusic>, 0},
    {"audio_pause_music", PlainRoutine<PauseMusic>, 0},
    {"audio_resume_music", PlainRoutine<ResumeMusic>, 0},
    {"audio_music_gain", PlainRoutine<MusicGain>, 2},
    {"audio_music_is_playing", PlainRoutine<MusicIsPlaying>, 0},
    {"MCI_command", PlainRoutine<MultimediaCommand>, 1},
};

} // namespace

BuiltinTable Audio_Builtins() { return TABLE; }
