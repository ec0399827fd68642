#include "audio/streams/sync_group.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "audio/mixer/al_context.h"
#include "audio/sounds.h"
#include "core/consoles.h"

using namespace WZOpenAL;

namespace {
constexpr int32_t LISTENER_MASK = 1;
}

struct OggSyncGroup::Channel {
    size_t Frames() const { return decoded.size() / sides; }
    float Sample(size_t frame, size_t side, size_t sidesOfGroup) const;
    float SampleAt(double place, size_t side, size_t sidesOfGroup) const;

    OggDecoder decoder; // closed when it has given all it has
    size_t sides = 1;   // one or two
    float appliedGain = 1;
    int64_t position = 0, length = 0;

    std::vector<int16_t> decoded; // from the frame on at which, or behind which, the next chunk begins
    double offset = 0;            // of the chunk from there
    double step = 1;              // in frames of the sound, from one frame of the group to the next
};

// One channel is heard on both sides; a group that has only one gets the mean of both.
float OggSyncGroup::Channel::Sample(size_t frame, size_t side, size_t sidesOfGroup) const {
    const int16_t* samples = &decoded[std::min(frame, Frames() - 1) * sides];
    if (sides > sidesOfGroup) return (static_cast<float>(samples[0]) + samples[1]) / 2;
    return samples[std::min(side, sides - 1)];
}

float OggSyncGroup::Channel::SampleAt(double place, size_t side, size_t sidesOfGroup) const {
    const auto frame = static_cast<size_t>(place);
    const float before = Sample(frame, side, sidesOfGroup), after = Sample(frame + 1, side, sidesOfGroup);
    return before + (after - before) * static_cast<float>(place - static_cast<double>(frame));
}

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
    if (!requests.stop && !requests.play) FollowPause(); // else its thread does, when it comes by
}

OggSyncGroup::Status OggSyncGroup::GetStatus() {
    const ScopedLock held(lock);
    CountFrames();
    return status;
}

void OggSyncGroup::CountFrames() {
    if (!underWay) return;
    const auto frames = static_cast<double>(alGetFramesPlayed(source));
    status.framesPlayed = static_cast<int64_t>(loop ? std::fmod(frames, longest) : std::min(frames, longest));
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
    halves = {};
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
        channel.sides = channel.decoder.Channels();
        const ScopedLock held(lock);
        members[channels.size() - 1].length = channel.length;
    }
    return true;
}

void OggSyncGroup::Begin() {
    constexpr double LONGEST_STEP = 100; // a damaged file can claim any rate, and would take all memory
    if (!OpenChannels()) {
        End();
        const ScopedLock held(lock);
        status = {.failed = true};
        return;
    }
    const OggDecoder& first = channels[0]->decoder;
    format = first.Format();
    sides = first.Channels();
    ScopedLock held(lock);
    status.rate = first.Rate();
    longest = 1;
    for (const auto& channel : channels) {
        channel->step = std::min(static_cast<double>(channel->decoder.Rate()) / first.Rate(), LONGEST_STEP);
        longest = std::max(longest, static_cast<double>(channel->length) / channel->step);
    }
    held.Unlock();
    alSourcei(source, AL_BUFFER, 0);
    alSourcef(source, AL_GAIN, 1);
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
    std::vector<int16_t>& sum = halves[buffer == buffers[1]];
    sum.assign(OGG_CHUNK_SAMPLES, 0);
    size_t frames = 0;
    for (size_t number = 0; number < channels.size(); ++number) {
        ScopedLock held(lock);
        const float gain = members[number].gain;
        held.Unlock();
        frames = std::max(frames, FillSyncChunk(*channels[number], gain, sum));
    }
    if (frames == 0) return;
    alBufferData(buffer, format, sum.data(), static_cast<int32_t>(frames * sides * sizeof(int16_t)),
                 status.rate);
    alSourceQueueBuffers(source, 1, &buffer);
}

void OggSyncGroup::Decode(Channel& channel, size_t frames) {
    OggDecoder& decoder = channel.decoder;
    const size_t before = channel.decoded.size(), wanted = frames * channel.sides;
    if (!decoder.IsOpen() || before >= wanted) return;
    if (decoder.Position() != channel.position && channel.position < channel.length)
        if (const int error = decoder.Seek(channel.position))
            Report("ov_pcm_seek error " + std::to_string(error) + "\n");
    channel.decoded.resize(wanted);
    std::string fault;
    const size_t count = decoder.Read(std::span(channel.decoded).subspan(before), loop, fault);
    Report(fault);
    channel.decoded.resize(before + count);
    channel.position += static_cast<int64_t>(count / channel.sides);
    if (loop && channel.length > 0) channel.position %= channel.length;
    if (channel.decoded.size() < wanted) decoder.Close();
}

namespace {

void OggSyncGroup_MixInto(int16_t& sum, float sample) {
    constexpr float LOUDEST = 32767;
    const float mixed = sum + sample;
    sum = static_cast<int16_t>(mixed > -LOUDEST ? std::min(mixed, LOUDEST) : -LOUDEST);
}

} // namespace

size_t OggSyncGroup::FillSyncChunk(Channel& channel, float gain, std::span<int16_t> sum) {
    const size_t wanted = sum.size() / sides;
    const double end = channel.offset + static_cast<double>(wanted) * channel.step;
    Decode(channel, static_cast<size_t>(end) + 2); // the last frame may lie between two
    const float from = std::exchange(channel.appliedGain, gain);
    const float slope = (gain - from) / static_cast<float>(wanted);
    size_t count = 0;
    for (; count < wanted; ++count) {
        const double place = channel.offset + static_cast<double>(count) * channel.step;
        if (place >= static_cast<double>(channel.Frames())) break;
        const float level = from + slope * static_cast<float>(count);
        for (size_t side = 0; side < sides; ++side)
            OggSyncGroup_MixInto(sum[count * sides + side], channel.SampleAt(place, side, sides) * level);
    }
    const size_t passed = std::min(static_cast<size_t>(end), channel.Frames()) * channel.sides;
    channel.decoded.erase(channel.decoded.begin(), channel.decoded.begin() + static_cast<ptrdiff_t>(passed));
    channel.offset = end - std::floor(end);
    return count;
}
