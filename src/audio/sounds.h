// Everything that can be played, and the one space of ids by which game code names it: the data file's sounds
// from 0, then buffer sounds, play queues, streams and voices, each from a round number of its own.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "audio/fading_gain.h"
#include "audio/streams/ogg_decoder.h"
#include "core/memory_manager.h"
#include "data/buffers/buffer_loan.h"
#include "data/handle_table.h"

class ByteReader;

constexpr int32_t IDS_OF_A_KIND = 100'000;
constexpr int32_t FIRST_BUFFER_SOUND_ID = 100'000;
constexpr int32_t FIRST_QUEUE_ID = 200'000;
constexpr int32_t FIRST_STREAM_ID = 300'000;
constexpr int32_t VOICE_ID_BASE = 400'000;

constexpr bool Audio_IsQueueId(int32_t id) { return id >= FIRST_QUEUE_ID && id < FIRST_STREAM_ID; }
constexpr bool Audio_IsStreamId(int32_t id) { return id >= FIRST_STREAM_ID && id < VOICE_ID_BASE; }
constexpr bool Audio_IsVoiceId(int32_t id) { return id >= VOICE_ID_BASE; }

class CSound : public EngineObject {
  public:
    ~CSound() { Unload(); }

    void InitFromChunk(ByteReader record, const ByteReader& file);
    void Prepare(); // also on the thread that loads its group; writes nothing but `alBuffer`
    void Unload();

    // Decoded while it plays, from a file or from memory.
    bool IsStreamed() const { return streamed || compressed; }
    bool FindFile(); // true also for sounds that need none
    OggSource Ogg() const;

    std::string name, fileName;
    FadingGain gain;
    float pitch = 1;
    float startOffset = 0; // in seconds, for new voices
    float length = 0;      // in seconds; not above 0 until it is known
    int32_t sampleRate = 0, channels = 1;
    std::atomic<WZOpenAL::ALname> alBuffer = 0;

    // Sounds of the data file.
    int32_t group = 0, entryIndex = 0;
    std::span<const uint8_t> audioData;    // empty while its group is not loaded
    std::shared_ptr<const void> groupFile; // in which that lies
    bool streamed = false, compressed = false, decodeOnLoad = false;
    std::string resolvedPath;

    // Buffer sounds.
    int32_t sourceBuffer = -1;
    std::optional<BufferLoan> loan;

    // Play queues.
    int32_t queueFormat = 0, queueChannelKind = 0;

    // Streams: no longer found, but a voice or a sync group still has its id.
    bool destroyed = false;
};

struct SoundTables {
    std::vector<std::unique_ptr<CSound>> assets; // may have gaps
    HandleTable<CSound> bufferSounds, queues, streams;
    std::unordered_map<WZOpenAL::ALname, int32_t> chunkIds; // of the buffer sounds that wait in play queues
};
// Never destroyed, as the mixer may go on while the process ends.
extern SoundTables& Sounds;

// --- the data file. A damaged sound stays silent, with a line in the log ---

bool Audio_Load(ByteReader chunk, const ByteReader& file);
// Gives the group's sounds their data, which stays in the file.
void Audio_WAVs(ByteReader chunk, const ByteReader& file, int32_t group,
                std::shared_ptr<const void> groupFile = {});
void Audio_FreeSounds(); // and their groups

// --- by id ---

int32_t Audio_AddSound(int32_t firstIdOfKind, std::unique_ptr<CSound> sound); // -1 when its ids are used up
CSound* Audio_GetSound(int32_t id);                                           // null when there is none
CSound* Audio_GetSoundToPlay(int32_t id);                                     // the same, and says so
bool Audio_CheckGroupLoaded(int32_t id); // of a sound; says when it is not

bool Audio_Exists(int32_t id); // never for buffer sounds
int32_t Audio_Find(const char* name);
const char* Audio_GetName(int32_t asset);
const char* Audio_GetSoundName(int32_t id);
int32_t Audio_GetType(int32_t id); // 1 when it is streamed from a file
float Audio_GetSoundLength(int32_t id);

void Audio_AdvanceSoundFades();
