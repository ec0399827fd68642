#include "audio/buffer_sounds.h"

#include <algorithm>

#include "audio/audio.h"
#include "audio/voices.h"
#include "core/consoles.h"
#include "data/buffers/buffer_table.h"
#include "data/structures/ds_maps.h"
#include "network/async_events.h"
#include "script/errors.h"

using namespace WZOpenAL;

namespace {

enum ChannelKind { AUDIO_MONO, AUDIO_STEREO, AUDIO_3D };

int32_t PlayableRate(int32_t rate) { return std::clamp(rate, 1000, 48000); }

bool CheckFormat(const char* function, int32_t format) {
    if (format == buffer_u8 || format == buffer_s16) return true;
    Error_Raise("%s: unsupported format (use buffer_u8,buffer_s16)", function);
    return false;
}

bool CheckChannelKind(const char* function, int32_t kind) {
    if (kind >= AUDIO_MONO && kind <= AUDIO_3D) return true;
    Error_Raise("%s: channels should be audio_mono, audio_stereo, or audio_3d", function);
    return false;
}

} // namespace

// --- buffer sounds ---

namespace {

IBuffer* GetPlayableBuffer(int32_t index) {
    IBuffer* buffer = Buffer_Get(index);
    if (!buffer)
        OutputConsole.Output("audio_create_buffer_sound: Invalid buffer id: %d\n", index);
    else if (buffer->kind == buffer_grow)
        OutputConsole.Output("audio_create_buffer_sound: unsupported buffer type (buffer_grow)\n");
    else if (buffer->usedSize == 0)
        OutputConsole.Output("audio_create_buffer_sound: not queueing data, buffer %d is empty\n", index);
    else
        return buffer;
    return nullptr;
}

} // namespace

int32_t Audio_CreateBufferSound(int32_t index, int32_t format, int32_t rate, int32_t offset, int32_t length,
                                int32_t channelKind) {
    constexpr char FUNCTION[] = "audio_create_buffer_sound";
    if (!CheckFormat(FUNCTION, format)) return -1;
    IBuffer* buffer = GetPlayableBuffer(index);
    if (!buffer || !CheckChannelKind(FUNCTION, channelKind)) return -1;
    const int32_t start = std::max(offset, 0), used = std::min(buffer->usedSize, buffer->size);
    if (length < 0 || int64_t{start} + length > used) {
        OutputConsole.Output("%s: not enough data in buffer to create sound with offset %d length %d\n",
                             FUNCTION, start, length);
        return -1;
    }
    if (length == 0) length = used - start;

    auto sound = std::make_unique<CSound>();
    const int sampleBytes = Buffer_SizeOfType(format);
    sound->sourceBuffer = index;
    sound->loan.emplace(*buffer);
    sound->channels = channelKind == AUDIO_STEREO ? 2 : 1;
    sound->sampleRate = PlayableRate(rate);
    sound->length =
        static_cast<float>(length) / static_cast<float>(sound->sampleRate * sound->channels * sampleBytes);
    Audio_CheckError("Audio_CreateBufferSound(1)");
    sound->alBuffer = alCreateBufferFromPCM(buffer->data + start, length, sound->channels, sampleBytes * 8,
                                            sound->sampleRate);
    if (sound->alBuffer) return Audio_AddSound(FIRST_BUFFER_SOUND_ID, std::move(sound));
    Audio_CheckError("Audio_CreateBufferSound(2)");
    OutputConsole.Output("%s: can't create buffer from this data - please check the parameters\n", FUNCTION);
    return -1;
}

bool Audio_FreeBufferSound(int32_t id) {
    if (id < FIRST_BUFFER_SOUND_ID || !Sounds.bufferSounds.Get(id - FIRST_BUFFER_SOUND_ID)) return false;
    Audio_HardStopSound(id);
    if (const auto sound = Sounds.bufferSounds.Take(id - FIRST_BUFFER_SOUND_ID))
        Sounds.chunkIds.erase(sound->alBuffer);
    return true;
}

// --- play queues ---

int32_t Audio_CreatePlayQueue(int32_t format, int32_t rate, int32_t channelKind) {
    constexpr char FUNCTION[] = "audio_create_play_queue";
    if (!CheckChannelKind(FUNCTION, channelKind) || !CheckFormat(FUNCTION, format)) return -1;
    auto queue = std::make_unique<CSound>();
    queue->sampleRate = PlayableRate(rate);
    queue->queueFormat = format;
    queue->queueChannelKind = channelKind;
    const int32_t id = Audio_AddSound(FIRST_QUEUE_ID, std::move(queue));
    if (id >= 0) OutputConsole.Output("create queue %d\n", id);
    return id;
}

bool Audio_FreePlayQueue(int32_t queueId) {
    if (!Audio_IsQueueId(queueId) || !Audio_GetSound(queueId)) return false;
    Audio_HardStopSound(queueId); // which reports its chunks
    Sounds.queues.Take(queueId - FIRST_QUEUE_ID);
    return true;
}

int32_t Audio_QueueSound(int32_t queueId, int32_t buffer, int32_t offset, int32_t length) {
    constexpr float QUEUE_PRIORITY = 10;
    if (!AudioEnabled) return -1;
    const CSound* queue = Audio_IsQueueId(queueId) ? Audio_GetSound(queueId) : nullptr;
    if (!queue) {
        OutputConsole.Output("audio_queue_buffer_sound : Invalid queue id: %d\n", queueId);
        return -1;
    }
    const int32_t chunk = Audio_CreateBufferSound(buffer, queue->queueFormat, queue->sampleRate, offset,
                                                  length, queue->queueChannelKind);
    if (chunk < 0) {
        OutputConsole.Output("audio_queue_buffer_sound : Invalid buffer sound id: %d\n", chunk);
        return -1;
    }
    const CAudioVoice* voice = Audio_FindVoiceBySound(queueId);
    if (!voice) voice = Audio_ReserveVoice(queueId, QUEUE_PRIORITY, false);
    if (!voice) {
        Audio_FreeBufferSound(chunk);
        return -1;
    }
    const ALname alBuffer = Audio_GetSound(chunk)->alBuffer;
    Sounds.chunkIds[alBuffer] = chunk;
    alSourcei(voice->source, AL_LOOPING, 0);
    alSourceQueueBuffers(voice->source, 1, &alBuffer);
    Audio_LogError("audio_queue_buffer_sound : OpenAL Error queueing buffer %d\n");
    return voice->id;
}

void Audio_ProcessQueueBuffers(const CAudioVoice& voice, bool shutdown) {
    if (!Audio_IsQueueId(voice.soundId)) return;
    for (int count = alGetSourcei(voice.source, AL_BUFFERS_PROCESSED); count > 0; --count) {
        ALname alBuffer = 0;
        alSourceUnqueueBuffers(voice.source, 1, &alBuffer);
        const int32_t chunk = Sounds.chunkIds.at(alBuffer);
        const int32_t buffer = Audio_GetSound(chunk)->sourceBuffer;
        Audio_FreeBufferSound(chunk);
        AsyncEvent_Post(
            DsMap_CreateWithValues(
                {{"queue_id", voice.soundId}, {"buffer_id", buffer}, {"queue_shutdown", shutdown ? 1 : 0}}),
            ASYNC_AUDIO_PLAYBACK);
    }
}

void Audio_UpdatePlayQueues() {
    for (const CAudioVoice& voice : AudioVoices)
        if (!voice.IsStopping()) Audio_ProcessQueueBuffers(voice, false);
}
