// Sets of sounds that are in memory only while the game wants them. Group 0 lies in the data file and is
// always loaded; every other has a file of its own, which the main thread reads and a thread prepares.
// Loading and unloading both end in a later frame; without sound, where there is nothing to load, at once.
#pragma once

#include <cstdint>

class ByteReader;

bool AudioGroup_Load(ByteReader chunk, const ByteReader& file);
bool AudioGroups_Exist(); // without any, all sounds belong to group 0
void AudioGroups_AssignSounds();
void AudioGroups_Tick();
void AudioGroups_Free(); // waits for their threads

bool AudioGroups_LoadGroup(int32_t group);
bool AudioGroups_UnloadGroup(int32_t group);
bool AudioGroups_IsLoaded(int32_t group);
double AudioGroups_GetProgress(int32_t group); // in percent
const char* AudioGroups_GetName(int32_t group);

void Audio_StopGroup(int32_t group);
void Audio_SetGroupGain(int32_t group, float gain, int32_t milliseconds);
