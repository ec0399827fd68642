#include "audio/streams/stream_thread.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "audio/audio.h"
#include "audio/mixer/al_context.h"
#include "core/consoles.h"

using namespace WZOpenAL;

struct SOggChannel {
    // A later request takes the place of an earlier one, but a seek only moves a start that still waits.
    struct Request {
        enum { NONE, PLAY, SEEK, STOP } kind = NONE;
        OggSource sound;
        bool loop = false;
    };

    explicit SOggChannel(ALname source) : source(source) {
        Audio_CheckError("SOggChannel before alGenBuffers");
        alGenBuffers(2, buffers);
        Audio_CheckError("SOggChannel alGenBuffers");
    }
    ~SOggChannel() { alDeleteBuffers(2, buffers); }

    const ALname source;
    ALname buffers[2] = {};

    // Under the lock.
    Request request;
    bool active = false, paused = false;
    bool underWay = false; // the source has the sound from `startTime` on
    float startTime = 0;
    int32_t listenerMask = 1;
    int rate = 1;

    // The thread's own.
    OggDecoder decoder;
    bool loop = false, draining = false;
    std::vector<int16_t> samples[2]; // of the buffers
};

OggStreamThread::OggStreamThread(int index, const std::vector<ALname>& sources) : OggWorker(index) {
    for (const ALname source : sources)
        channels.push_back(std::make_unique<SOggChannel>(source));
}

OggStreamThread::~OggStreamThread() {
    StopThread();
    for (const auto& channel : channels)
        Close(*channel);
}

bool OggStreamThread::Start() {
    const int error = StartThread("OggThread", THREAD_TIME_CRITICAL);
    if (error) OutputConsole.Output("Error %d creating ogg thread, swapping to main thread polling\n", error);
    return error == 0;
}

// --- requests ---

void OggStreamThread::Play(int number, OggSource sound, bool loop, float seconds, int32_t listenerMask) {
    const ScopedLock held(lock);
    SOggChannel& channel = *channels[number];
    for (const ALname buffer : channel.buffers)
        alSetBufferName(buffer, sound.name.c_str());
    channel.request = {SOggChannel::Request::PLAY, std::move(sound), loop};
    channel.active = true;
    channel.paused = channel.underWay = false;
    channel.startTime = seconds;
    channel.listenerMask = listenerMask;
}

// Silent at once: a stream that steals the voice gives the source its own gain before the thread comes by.
void OggStreamThread::Stop(int number) {
    const ScopedLock held(lock);
    channels[number]->request = {SOggChannel::Request::STOP};
    alSourceStop(channels[number]->source);
}

void OggStreamThread::Seek(int number, float seconds) {
    const ScopedLock held(lock);
    SOggChannel& channel = *channels[number];
    if (channel.request.kind == SOggChannel::Request::NONE) channel.request.kind = SOggChannel::Request::SEEK;
    channel.startTime = seconds;
    channel.underWay = false;
}

void OggStreamThread::SetPaused(int number, bool paused) {
    const ScopedLock held(lock);
    const LockedContext noMixing;
    SOggChannel& channel = *channels[number];
    channel.paused = paused;
    const int32_t state = alGetSourcei(channel.source, AL_SOURCE_STATE);
    if (paused && state == AL_PLAYING) alSourcePause(channel.source);
    if (!paused && state == AL_PAUSED) alSourcePlayWithMask(channel.source, channel.listenerMask);
}

void OggStreamThread::SetListenerMask(int number, int32_t mask) {
    const ScopedLock held(lock);
    channels[number]->listenerMask = mask;
}

bool OggStreamThread::IsActive(int number) {
    const ScopedLock held(lock);
    return channels[number]->active;
}

bool OggStreamThread::IsPaused(int number) {
    const ScopedLock held(lock);
    return channels[number]->active && channels[number]->paused;
}

double OggStreamThread::Position(int number) {
    const ScopedLock held(lock);
    const SOggChannel& channel = *channels[number];
    if (!channel.underWay) return channel.startTime;
    return channel.startTime + static_cast<double>(alGetFramesPlayed(channel.source)) / channel.rate;
}

// --- the thread ---

void OggStreamThread::Step() {
    for (const auto& channel : channels)
        Serve(*channel);
}

void OggStreamThread::Serve(SOggChannel& channel) {
    ScopedLock held(lock);
    const SOggChannel::Request request = std::exchange(channel.request, {});
    const float seconds = channel.startTime;
    held.Unlock();

    if (request.kind == SOggChannel::Request::STOP) return End(channel);
    if (request.kind == SOggChannel::Request::PLAY) {
        channel.loop = request.loop;
        return Open(channel, request.sound) ? Begin(channel, seconds) : End(channel);
    }
    if (!channel.decoder.IsOpen()) return;
    request.kind == SOggChannel::Request::SEEK ? Begin(channel, seconds) : Refill(channel);
}

bool OggStreamThread::Open(SOggChannel& channel, const OggSource& sound) {
    Close(channel);
    const int error = channel.decoder.Open(sound);
    if (error == OggDecoder::NO_FILE)
        Report("Could not open Ogg file " + sound.path + "\n");
    else if (error)
        Report((sound.path.empty() ? "ov_open_callbacks error " : "ov_open error ") + std::to_string(error) +
               "\n");
    Report(OggDecoder::Explain(sound, error));
    return error == 0;
}

namespace {

// Beyond its end a loop goes round, and any other sound is over.
bool SeekTo(OggDecoder& decoder, float seconds, bool loop) {
    const auto length = static_cast<double>(decoder.Length());
    double frame = std::round(double{seconds} * decoder.Rate());
    if (loop) frame = std::fmod(frame, length);
    if (!(frame < length)) return false;
    return static_cast<int64_t>(frame) == decoder.Position() ||
           decoder.Seek(static_cast<int64_t>(frame)) == 0;
}

} // namespace

void OggStreamThread::Begin(SOggChannel& channel, float seconds) {
    StopAndEmpty(channel.source);
    alSourcei(channel.source, AL_BUFFER, 0);
    alSourcei(channel.source, AL_LOOPING, 0);
    channel.draining = false;
    if (!SeekTo(channel.decoder, seconds, channel.loop) || !FillBuffer(channel, channel.buffers[0]))
        return End(channel);
    FillBuffer(channel, channel.buffers[1]);

    const ScopedLock held(lock);
    channel.rate = channel.decoder.Rate();
    StartSource(channel);
}

namespace {

// A buffer must last for several passes of the thread, at whatever pitch it is played.
size_t SamplesPerBuffer(ALname source) {
    constexpr float PITCH_OF_ONE_CHUNK = 2, MOST_CHUNKS = 32;
    const float chunks = std::ceil(alGetSourcef(source, AL_PITCH) / PITCH_OF_ONE_CHUNK);
    return OGG_CHUNK_SAMPLES * static_cast<size_t>(std::clamp(chunks, 1.0f, MOST_CHUNKS));
}

} // namespace

// Also queues the buffer. False, from then on, when the sound has no more.
bool OggStreamThread::FillBuffer(SOggChannel& channel, ALname buffer) {
    if (channel.draining) return false;
    std::vector<int16_t>& samples = channel.samples[buffer == channel.buffers[1]];
    samples.resize(SamplesPerBuffer(channel.source));
    std::string fault;
    const size_t count = channel.decoder.Read(samples, channel.loop, fault);
    Report(fault);
    channel.draining = count < samples.size();
    if (count == 0) return false;
    alBufferData(buffer, channel.decoder.Format(), samples.data(),
                 static_cast<int32_t>(count * sizeof(int16_t)), channel.decoder.Rate());
    alSourceQueueBuffers(channel.source, 1, &buffer);
    return true;
}

void OggStreamThread::Refill(SOggChannel& channel) {
    for (int count = alGetSourcei(channel.source, AL_BUFFERS_PROCESSED); count > 0; --count) {
        ALname buffer = 0;
        alSourceUnqueueBuffers(channel.source, 1, &buffer);
        FillBuffer(channel, buffer);
    }
    if (alGetSourcei(channel.source, AL_SOURCE_STATE) != AL_STOPPED) return;
    if (alGetSourcei(channel.source, AL_BUFFER))
        StartSource(channel); // it had run dry
    else if (channel.draining)
        End(channel);
}

void OggStreamThread::StartSource(SOggChannel& channel) {
    const ScopedLock held(lock);
    if (channel.request.kind != SOggChannel::Request::NONE) return; // out of date before it was heard
    const LockedContext noMixing;
    channel.underWay = true;
    alSourcePlayWithMask(channel.source, channel.listenerMask);
    if (channel.paused) alSourcePause(channel.source);
}

// The source of a closed channel may be playing another voice's sound by now.
void OggStreamThread::Close(SOggChannel& channel) {
    if (!channel.decoder.IsOpen()) return;
    StopAndEmpty(channel.source);
    channel.decoder.Close();
}

void OggStreamThread::End(SOggChannel& channel) {
    Close(channel);
    const ScopedLock held(lock);
    // The voice may have been stolen meanwhile.
    channel.active = channel.request.kind == SOggChannel::Request::PLAY;
}
