// A thread that decodes for some of the voices, each on a channel with two buffers that are played and filled
// in turn. The main thread only leaves requests. From a request to play until the channel is no longer
// active, the voice's source is the thread's to fill and to start.
#pragma once

#include <memory>
#include <vector>

#include "audio/streams/ogg_decoder.h"
#include "audio/streams/ogg_worker.h"

struct SOggChannel;

class OggStreamThread final : public OggWorker {
  public:
    // One channel for each source, numbered in their order.
    OggStreamThread(int index, const std::vector<WZOpenAL::ALname>& sources);
    ~OggStreamThread();

    bool Start();

    void Play(int channel, OggSource sound, bool loop, float seconds, int32_t listenerMask);
    void Stop(int channel);
    void Seek(int channel, float seconds);
    void SetPaused(int channel, bool paused);
    void SetListenerMask(int channel, int32_t mask);

    bool IsActive(int channel);
    bool IsPaused(int channel);
    double Position(int channel); // in seconds; a loop goes on counting

  private:
    void Step() override;
    void Serve(SOggChannel& channel);
    bool Open(SOggChannel& channel, const OggSource& sound);
    void Begin(SOggChannel& channel, float seconds);
    bool FillBuffer(SOggChannel& channel, WZOpenAL::ALname buffer);
    void Refill(SOggChannel& channel);
    void StartSource(SOggChannel& channel);
    void Close(SOggChannel& channel);
    void End(SOggChannel& channel);

    std::vector<std::unique_ptr<SOggChannel>> channels;
};
