// The main thread's way to everything that is decoded while it plays: it finds the thread and the channel of
// a voice, keeps the sync groups, and once a frame ends the voices whose streams are over.
#pragma once

#include <array>
#include <memory>

#include "audio/streams/stream_thread.h"
#include "audio/streams/sync_group.h"
#include "data/handle_table.h"

class CSound;
struct CAudioVoice;

class COggAudio {
  public:
    void Init(std::vector<WZOpenAL::ALname> voiceSources);
    void Update();
    void Shutdown(); // waits for all threads, and destroys the sync groups

    static void ReadStreamInfo(CSound& sound); // its length, rate and channels, if it can be opened

    // --- streams, by the source slot of a voice that has been played here ---
    bool PlaySound(CSound& sound, const CAudioVoice& voice);
    void StopStream(int slot) { ThreadOf(slot).Stop(slot / THREADS); }
    void PauseStream(int slot) { ThreadOf(slot).SetPaused(slot / THREADS, true); }
    void ResumeStream(int slot) { ThreadOf(slot).SetPaused(slot / THREADS, false); }
    void SeekStream(int slot, float seconds) { ThreadOf(slot).Seek(slot / THREADS, seconds); }
    void SetStreamListenerMask(int slot, int32_t mask) {
        ThreadOf(slot).SetListenerMask(slot / THREADS, mask);
    }
    bool IsStreamPaused(int slot) { return ThreadOf(slot).IsPaused(slot / THREADS); }
    double GetStreamPosition(int slot) { return ThreadOf(slot).Position(slot / THREADS); }

    // --- sync groups ---
    int CreateSyncGroup(bool loop);
    void DestroySyncGroup(int group) { syncGroups.Take(group); }
    OggSyncGroup* FindSyncGroup(int group) const { return syncGroups.Get(group); } // null when there is none
    void PlaySyncGroup(int group);
    void StopSyncGroups(bool hard); // a hard stop also ends their threads
    int SyncGroupSlots() const { return syncGroups.SlotCount(); }
    int AddToSyncGroup(CSound& sound, int32_t soundId, int group);
    double GetSyncGroupPosition(int group); // -1 when there is none

    int debugGroup = 0;             // which the overlay shows
    bool pollsOnMainThread = false; // since the system has refused a thread

  private:
    static constexpr int THREADS = 4;

    OggStreamThread& ThreadOf(int slot) { return *threads[slot % THREADS]; }
    void StartThread(int index);
    void FreeDestroyedStreams();
    bool IsInUse(int32_t soundId) const;

    std::vector<WZOpenAL::ALname> sources;
    std::array<std::unique_ptr<OggStreamThread>, THREADS> threads; // each from its first use on
    HandleTable<OggSyncGroup> syncGroups;
};

// Never destroyed, as its threads may go on while the process ends.
extern COggAudio& OggAudio;
