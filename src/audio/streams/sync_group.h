// Sounds that must stay in step to the sample. The group's thread decodes a chunk of each and sums them
// before the mixer sees anything, so one source plays them all. The first one's channels and rate are the
// group's, and the others are converted.
#pragma once

#include <array>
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
        int64_t framesPlayed = 0; // as they are heard; within the longest member's length
        int rate = 1;
        int underruns = 0;
    };

    OggSyncGroup(int index, bool loop, int capacity);
    ~OggSyncGroup();

    int Add(Member member); // its number; -1 when the group is full. It joins with the next start
    void TakeGains();       // from the members' sounds, which the thread must not look at
    bool Start();           // its thread, unless it has one. Without, it must be polled
    void Play();
    void Stop();
    void Halt(); // waits until it is silent, and until its thread has ended
    void SetPaused(bool paused);

    Status GetStatus();
    std::vector<Member> Members();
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
    void FillAll(WZOpenAL::ALname buffer);
    void Decode(Channel& channel, size_t frames); // until it has so many, or all that are left
    size_t FillSyncChunk(Channel& channel, float gain, std::span<int16_t> sum); // how many frames it had
    void StartSource();
    void FollowPause();
    void CountFrames(); // under the lock

    const bool loop;
    const size_t capacity;
    WZOpenAL::ALname source = 0, buffers[2] = {};

    // Under the lock.
    std::vector<Member> members;
    Requests requests;
    bool paused = false;
    bool underWay = false; // the source plays what was last asked for
    Status status;
    double longest = 1; // of the members' lengths, in frames of the group

    // The thread's own.
    std::vector<std::unique_ptr<Channel>> channels;
    bool running = false; // from the first chunk until the last one has been played
    int32_t format = 0;
    size_t sides = 1; // one or two
    // Of the buffers, while it runs: a game that begins anew may forget its groups.
    std::array<std::vector<int16_t>, 2> halves;
};
