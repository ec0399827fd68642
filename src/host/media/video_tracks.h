// The pictures and the sound of a video file. Each track reads the file by itself, so that neither has to
// keep what the other has not asked for yet. Times are microseconds from the file's start. A track belongs to
// one thread; the decoding of pictures runs ahead on threads of its own.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/desktop/window.h"
#include "host/media/sound_devices.h"

class HostPictureTrack {
  public:
    // Null when the file has none, or cannot be played; `problem` says why.
    static std::unique_ptr<HostPictureTrack> Open(const std::string& path, std::string& problem);
    virtual ~HostPictureTrack() = default;

    virtual int64_t Duration() const = 0; // of the whole file; 0 where nobody knows
    virtual bool Seek(int64_t time) = 0;
    virtual bool AdvanceTo(int64_t time) = 0; // true when another picture is due than before
    virtual bool IsOver(int64_t time) const = 0;

    virtual HostSize Size() const = 0;
    virtual void Paint(uint8_t* pixels) = 0; // the picture that is due: red, green, blue, 255
};

class HostSoundTrack {
  public:
    static constexpr HostSoundFormat FORMAT = {48000, 2};

    static std::unique_ptr<HostSoundTrack> Open(const std::string& path, std::string& problem);
    virtual ~HostSoundTrack() = default;

    virtual int64_t Duration() const = 0;
    virtual bool Seek(int64_t time) = 0;
    // The next samples, which follow on the ones before, or on the time that was sought. False at the end.
    virtual bool Read(std::vector<float>& samples) = 0;
};
