// Sounds that must stay in step to the sample. The group's thread decodes a chunk of each and sums them
// before the mixer sees anything, so one source plays them all. They are taken to have the channels and the
// rate of the first. Only a group that has been started has a thread.
#pragma once

#include <memory>
#include <vector>

#include "audio/streams/ogg_decoder.h"
#include "audio/streams/ogg_worker.h"

class OggSyncGroup final : public OggWorker {
  public:
    struct Member {
        int32_t soundId;
        OggSource sound;
        float gain;
        int64_t length = INT64_MAX; // in frames, once it has been played
    };
    struct Status {
        bool playing = false, failed = false;
        int64_t samplesPlayed = 0; // as far as they are decoded
        int underruns = 0;
    };

    OggSyncGroup(int index, bool loop, int capacity);
    ~OggSyncGroup();

    int Add(Member member); // its number; -1 when the group is full. It joins with the next start
    void TakeGains();       // from the members' sounds, which the thread must not look at
    void Play();
    void Stop();
    void Halt(); // waits until it is silent, and until its thread has ended
    void SetPaused(bool paused);

    Status GetStatus();
    std::vector<Member> Members();
    int32_t FirstSoundId(); // -1 for none
    bool HasSound(int32_t soundId);
    WZOpenAL::ALname Source() const { return source; }

  private:
    struct Channel;
    struct Requests {
        bool stop = false, play = false;
    };

    void Step() override;
    void Begin();
    bool OpenChannels();
    void End();
    void Refill();
    bool FillAll(WZOpenAL::ALname buffer);
    void FillSyncChunk(Channel& channel, float gain, std::span<int16_t> sum);
    void FollowPause();

    const bool loop;
    const size_t capacity;
    WZOpenAL::ALname source = 0, buffers[2] = {};

    // Under the lock.
    std::vector<Member> members;
    Requests requests;
    bool paused = false;
    Status status;

    // The thread's own.
    std::vector<std::unique_ptr<Channel>> channels;
    bool running = false; // some channel has more to give
    int32_t format = 0, rate = 0;
    int16_t halves[2][OGG_CHUNK_SAMPLES], decoded[OGG_CHUNK_SAMPLES];
};
