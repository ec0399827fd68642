#include "host/media/ffmpeg_library.h"

#include <iterator>

#include "host/os/libraries.h"

namespace {

// The versions whose headers we were built with: their records differ from one to the next.
constexpr const char* FILES[] = {
    "libavutil.so." AV_STRINGIFY(LIBAVUTIL_VERSION_MAJOR),
    "libswresample.so." AV_STRINGIFY(LIBSWRESAMPLE_VERSION_MAJOR),
    "libswscale.so." AV_STRINGIFY(LIBSWSCALE_VERSION_MAJOR),
    "libavcodec.so." AV_STRINGIFY(LIBAVCODEC_VERSION_MAJOR),
    "libavformat.so." AV_STRINGIFY(LIBAVFORMAT_VERSION_MAJOR),
};

FfmpegLibrary Load() {
    static HostLibrary* libraries = new HostLibrary[std::size(FILES)]; // never closed: they have threads
    FfmpegLibrary ffmpeg;
    for (size_t index = 0; index < std::size(FILES); ++index)
        if (!libraries[index].Open(FILES[index], ffmpeg.problem)) return ffmpeg;
    const auto find = [&ffmpeg](const char* name) -> void* {
        for (size_t index = 0; index < std::size(FILES); ++index)
            if (void* function = libraries[index].Find(name)) return function;
        ffmpeg.problem = std::string("FFmpeg has no ") + name;
        return nullptr;
    };
#define FFMPEG_FIND(name) ffmpeg.name = reinterpret_cast<decltype(ffmpeg.name)>(find(#name));
    FFMPEG_FUNCTIONS(FFMPEG_FIND)
#undef FFMPEG_FIND
    if (ffmpeg.problem.empty()) ffmpeg.av_log_set_level(AV_LOG_QUIET);
    return ffmpeg;
}

} // namespace

const FfmpegLibrary& Ffmpeg() {
    static const FfmpegLibrary& ffmpeg = *new FfmpegLibrary(Load());
    return ffmpeg;
}
