#include "audio/streams/sync_group.h"

#include <algorithm>
#include <utility>

#include "audio/mixer/al_context.h"
#include "audio/sounds.h"
#include "core/consoles.h"

using namespace WZOpenAL;

namespace {
constexpr int32_t LISTENER_MASK = 1;
}

struct OggSyncGroup::Channel {
    OggDecoder decoder; // closed when the sound is over
    float appliedGain = 1;
    int64_t position = 0, length = 0;
};

OggSyncGroup::OggSyncGroup(int index, bool loop, int capacity)
    : OggWorker(index), loop(loop), capacity(capacity) {
    alGenBuffers(2, buffers);
    alGenSources(1, &source); // which may have been a voice's
    alSourcei(source, AL_DISTANCE_MODEL, AL_NONE);
    alSourcei(source, AL_SOURCE_NO_PANNING, 1);
    alSourcei(source, AL_LOOPING, 0);
    alSourcef(source, AL_PITCH, 1);
    alSourcef(source, AL_GAIN, 0);
}

OggSyncGroup::~OggSyncGroup() {
    Halt();
    PrintErrors();
    alDeleteSources(1, &source);
    alDeleteBuffers(2, buffers);
}

// --- the main thread's side ---

int OggSyncGroup::Add(Member member) {
    const ScopedLock held(lock);
    if (members.size() >= capacity) {
        OutputConsole.Output("Too many sounds added to sync group, not adding this one.\n");
        return -1;
    }
    members.push_back(std::move(member));
    return static_cast<int>(members.size()) - 1;
}

void OggSyncGroup::TakeGains() {
    const ScopedLock held(lock);
    for (Member& member : members)
        if (const CSound* sound = Audio_GetSound(member.soundId)) member.gain = sound->gain.value;
}

bool OggSyncGroup::Start() {
    const int error = HasThread() ? 0 : StartThread("Ogg Sync Thread", THREAD_BELOW_NORMAL);
    if (error) OutputConsole.Output("Error %d creating ogg thread\n", error);
    return error == 0;
}

void OggSyncGroup::Play() {
    const ScopedLock held(lock);
    if (members.empty()) return;
    TakeGains();
    if (status.playing && !paused)
        return Report("OggSyncThread already playing, ignoring new play request\n");
    requests.play = status.playing = true;
    paused = underWay = false;
    status.framesPlayed = 0;
}

void OggSyncGroup::Stop() {
    const ScopedLock held(lock);
    requests = {.stop = true};
    status.playing = false;
}

void OggSyncGroup::Halt() {
    Stop();
    StopThread();
    End();
}

void OggSyncGroup::SetPaused(bool value) {
    const ScopedLock held(lock);
    paused = value;
}

OggSyncGroup::Status OggSyncGroup::GetStatus() {
    const ScopedLock held(lock);
    CountFrames();
    return status;
}

void OggSyncGroup::CountFrames() {
    if (!underWay) return;
    const int64_t frames = alGetFramesPlayed(source);
    status.framesPlayed = loop ? frames % longest : std::min(frames, longest);
}

std::vector<OggSyncGroup::Member> OggSyncGroup::Members() {
    const ScopedLock held(lock);
    return members;
}

bool OggSyncGroup::HasSound(int32_t soundId) {
    const ScopedLock held(lock);
    return std::ranges::count(members, soundId, &Member::soundId) > 0;
}

// --- the group's thread ---

void OggSyncGroup::Step() {
    ScopedLock held(lock);
    const Requests wanted = std::exchange(requests, {});
    held.Unlock();
    if (wanted.stop || wanted.play) End();
    if (wanted.play) Begin();
    if (running) Refill();
    FollowPause();
}

void OggSyncGroup::End() {
    ScopedLock held(lock);
    CountFrames();
    underWay = false;
    held.Unlock();
    StopAndEmpty(source);
    channels.clear();
    samples.reset();
    running = false;
}

bool OggSyncGroup::OpenChannels() {
    for (const Member& member : Members()) {
        Channel& channel = *channels.emplace_back(std::make_unique<Channel>());
        if (const int error = channel.decoder.Open(member.sound)) {
            Report("failed to open stream file!\n" + OggDecoder::Explain(member.sound, error));
            return false;
        }
        channel.appliedGain = member.gain;
        channel.length = channel.decoder.Length();
        const ScopedLock held(lock);
        members[channels.size() - 1].length = channel.length;
    }
    return true;
}

void OggSyncGroup::Begin() {
    if (!OpenChannels()) {
        End();
        const ScopedLock held(lock);
        status = {.failed = true};
        return;
    }
    const OggDecoder& first = channels[0]->decoder;
    format = first.Format();
    frameSamples = first.Channels();
    ScopedLock held(lock);
    status.rate = first.Rate();
    longest = 1;
    for (const auto& channel : channels)
        longest = std::max(longest, channel->length);
    held.Unlock();
    alSourcei(source, AL_BUFFER, 0);
    alSourcef(source, AL_GAIN, 1);
    samples = std::make_unique<Samples>();
    running = true;
    for (const ALname buffer : buffers)
        FillAll(buffer);
    StartSource();
}

void OggSyncGroup::StartSource() {
    const ScopedLock held(lock);
    if (requests.stop || requests.play) return; // out of date before it was heard
    const LockedContext noMixing;
    underWay = true;
    alSourcePlayWithMask(source, LISTENER_MASK);
    FollowPause();
}

void OggSyncGroup::Refill() {
    for (int count = alGetSourcei(source, AL_BUFFERS_PROCESSED); count > 0; --count) {
        ALname buffer = 0;
        alSourceUnqueueBuffers(source, 1, &buffer);
        FillAll(buffer);
    }
    const bool over = alGetSourcei(source, AL_BUFFERS_QUEUED) == 0;
    const bool ranDry =
        alGetSourcei(source, AL_SOURCE_STATE) == AL_STOPPED && alGetSourcei(source, AL_BUFFER);
    if (over) End();
    if (ranDry) StartSource();
    const ScopedLock held(lock);
    status.underruns += ranDry;
    if (over && !requests.play) status.playing = false;
}

void OggSyncGroup::FollowPause() {
    const ScopedLock held(lock);
    const LockedContext noMixing;
    const int32_t state = alGetSourcei(source, AL_SOURCE_STATE);
    if (paused && state == AL_PLAYING) alSourcePause(source);
    if (!paused && state == AL_PAUSED) alSourcePlayWithMask(source, LISTENER_MASK);
}

// Sums and queues the next chunk, which is the last one when it is not full. Queues nothing after that.
void OggSyncGroup::FillAll(ALname buffer) {
    const std::span<int16_t> sum = samples->halves[buffer == buffers[1]];
    std::ranges::fill(sum, 0);
    size_t filled = 0;
    for (size_t number = 0; number < channels.size(); ++number) {
        ScopedLock held(lock);
        const float gain = members[number].gain;
        held.Unlock();
        if (channels[number]->decoder.IsOpen())
            filled = std::max(filled, FillSyncChunk(*channels[number], gain, sum));
    }
    if (filled == 0) return;
    filled += filled % frameSamples; // of a sound with fewer channels than the first
    alBufferData(buffer, format, sum.data(), static_cast<int32_t>(filled * sizeof(int16_t)), status.rate);
    alSourceQueueBuffers(source, 1, &buffer);
}

namespace {

void OggSyncGroup_MixInto(std::span<int16_t> sum, std::span<const int16_t> samples, float from, float to) {
    constexpr float LOUDEST = 32767;
    const float slope = (to - from) / static_cast<float>(samples.size());
    for (size_t at = 0; at < samples.size(); ++at) {
        const float mixed = sum[at] + samples[at] * (from + slope * static_cast<float>(at));
        sum[at] = static_cast<int16_t>(mixed > -LOUDEST ? std::min(mixed, LOUDEST) : -LOUDEST);
    }
}

} // namespace

size_t OggSyncGroup::FillSyncChunk(Channel& channel, float gain, std::span<int16_t> sum) {
    OggDecoder& decoder = channel.decoder;
    if (decoder.Position() != channel.position && channel.position < channel.length)
        if (const int error = decoder.Seek(channel.position))
            Report("ov_pcm_seek error " + std::to_string(error) + "\n");
    const std::span<int16_t> decoded = samples->decoded;
    std::string fault;
    const size_t count = decoder.Read(decoded, loop, fault);
    Report(fault);
    OggSyncGroup_MixInto(sum, decoded.first(count), std::exchange(channel.appliedGain, gain), gain);
    channel.position += static_cast<int64_t>(count) / decoder.Channels();
    if (loop && channel.length > 0) channel.position %= channel.length;
    if (count < decoded.size()) decoder.Close();
    return count;
}
