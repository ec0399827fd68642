// Ogg Vorbis, from a file or from memory, into 16-bit samples. A decoder belongs to one thread at a time and
// knows nothing of sounds and voices, so the threads that stream never look at the main thread's records.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "audio/mixer/al.h"

struct OggSource {
    std::string name; // for messages
    std::string path; // empty for data in memory
    std::span<const uint8_t> bytes;
    std::shared_ptr<const void> keeper; // of the bytes, when their audio group could be unloaded meanwhile
};

// What streams decode at a time.
constexpr int OGG_CHUNK_BYTES = 16384;
constexpr int OGG_CHUNK_SAMPLES = OGG_CHUNK_BYTES / sizeof(int16_t);

class OggDecoder {
  public:
    static constexpr int NO_FILE = 1;

    OggDecoder();
    ~OggDecoder();

    // 0, NO_FILE, or the library's error, which is negative. More than two channels are refused, and so are
    // files whose parts differ in their channels or rates.
    int Open(const OggSource& source);
    static std::string Explain(const OggSource& source, int error); // a line for the log, or nothing
    void Close();
    bool IsOpen() const { return state != nullptr; }

    // --- while it is open; positions and lengths count frames. After an error nothing more can be had ---
    int Channels() const;
    int Rate() const;
    int32_t Format() const {
        return Channels() == 1 ? WZOpenAL::AL_FORMAT_MONO16 : WZOpenAL::AL_FORMAT_STEREO16;
    }
    int64_t Length() const;
    int64_t Position() const;
    int Seek(int64_t frame); // 0 or the library's error

    // Fills the samples unless the sound ends, which a loop does not. Answers how many it wrote, and in
    // `fault` a line for the log when the data is damaged, which need not be the end of it.
    size_t Read(std::span<int16_t> samples, bool loop, std::string& fault);

  private:
    struct State;
    std::unique_ptr<State> state;
};

// The whole sound in a new buffer, whose samples the caller is to own; 0 after a line in the log.
WZOpenAL::ALname DecompressOgg(const OggSource& source);
