// What game code does with Ogg Vorbis beyond playing its assets: streams, which are sounds made from a file's
// name, and sync groups. Failures answer -1 after a line in the log.
#pragma once

#include <cstdint>
#include <string_view>

int32_t Audio_CreateStream(std::string_view fileName);
int32_t Audio_DestroyStream(int32_t id);

int32_t Audio_CreateSyncGroup(int32_t looping);
void Audio_DestroySyncGroup(int32_t group);
int32_t Audio_PlayInSyncGroup(int32_t group, int32_t soundId); // the sound's number in the group
void Audio_StartSyncGroup(int32_t group);
void Audio_StopSyncGroup(int32_t group);
void Audio_PauseSyncGroup(int32_t group);
void Audio_ResumeSyncGroup(int32_t group);
double Audio_SyncGroupGetTrackPos(int32_t group);
bool Audio_SyncGroupIsPlaying(int32_t group);
