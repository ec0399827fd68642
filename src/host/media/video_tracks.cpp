#include "host/media/video_tracks.h"

#include <algorithm>
#include <utility>

#include "host/media/ffmpeg_library.h"

namespace {

template<auto Free> struct Deleter {
    template<class Thing> void operator()(Thing* thing) const { (Ffmpeg().*Free)(&thing); }
};
template<class Thing, auto Free> using Owned = std::unique_ptr<Thing, Deleter<Free>>;
using Frame = Owned<AVFrame, &FfmpegLibrary::av_frame_free>;

Frame NewFrame() {
    Frame frame(Ffmpeg().av_frame_alloc());
    if (!frame) throw std::bad_alloc();
    return frame;
}

// --- one stream of a file ----------------------------------------------------------------------------------

class Decoder {
  public:
    bool Open(const std::string& path, AVMediaType kind, std::string& problem);
    int64_t Duration() const { return std::max<int64_t>(file->duration, 0); }
    const AVStream& Stream() const { return *stream; }

    bool Seek(int64_t time); // to there or before
    bool Decode(AVFrame& frame);
    std::optional<int64_t> TimeOf(const AVFrame& frame) const;

  private:
    int OpenFile(const std::string& path);
    int OpenStream(AVMediaType kind);
    double Origin() const { return file->start_time == AV_NOPTS_VALUE ? 0 : double(file->start_time); }
    double Tick() const { return av_q2d(stream->time_base) * 1e6; }

    Owned<AVFormatContext, &FfmpegLibrary::avformat_close_input> file;
    Owned<AVCodecContext, &FfmpegLibrary::avcodec_free_context> codec;
    Owned<AVPacket, &FfmpegLibrary::av_packet_free> packet;
    AVStream* stream = nullptr;
};

// A video is one file. What lists further ones can name itself, or wait for ever for more of a broadcast.
// Some of these do not come through here: they meet an empty list of allowed protocols.
int OpenOnlyOneFile(AVFormatContext* video, AVIOContext** file, const char* name, int flags,
                    AVDictionary** options) {
    return video->pb ? AVERROR(EPERM) : Ffmpeg().avio_open2(file, name, flags, nullptr, options);
}

// The library would take some names for addresses.
int Decoder::OpenFile(const std::string& path) {
    AVFormatContext* opened = Ffmpeg().avformat_alloc_context();
    if (!opened) return AVERROR(ENOMEM);
    opened->io_open = OpenOnlyOneFile;
    opened->interrupt_callback.callback = [](void*) { return 1; }; // whoever waits here waits for other files
    AVDictionary* options = nullptr;
    Ffmpeg().av_dict_set(&options, "protocol_whitelist", "", 0);
    const int error = Ffmpeg().avformat_open_input(&opened, ("file:" + path).c_str(), nullptr, &options);
    Ffmpeg().av_dict_free(&options);
    file.reset(opened);
    if (error < 0) return error;
    opened->interrupt_callback.callback = nullptr; // it would end the search for streams
    return Ffmpeg().avformat_find_stream_info(opened, nullptr);
}

int Decoder::OpenStream(AVMediaType kind) {
    const AVCodec* method = nullptr;
    const int index = Ffmpeg().av_find_best_stream(file.get(), kind, -1, -1, &method, 0);
    if (index < 0) return index;
    stream = file->streams[index];
    for (AVStream* other : std::span(file->streams, file->nb_streams))
        if (other != stream) other->discard = AVDISCARD_ALL;
    codec.reset(Ffmpeg().avcodec_alloc_context3(method));
    packet.reset(Ffmpeg().av_packet_alloc());
    if (!codec || !packet) return AVERROR(ENOMEM);
    if (const int error = Ffmpeg().avcodec_parameters_to_context(codec.get(), stream->codecpar); error < 0)
        return error;
    codec->pkt_timebase = stream->time_base;
    if (kind == AVMEDIA_TYPE_VIDEO) codec->thread_count = 0; // as many as the machine has
    return Ffmpeg().avcodec_open2(codec.get(), method, nullptr);
}

bool Decoder::Open(const std::string& path, AVMediaType kind, std::string& problem) {
    int error = OpenFile(path);
    if (error >= 0) error = OpenStream(kind);
    if (error >= 0) return true;
    char text[AV_ERROR_MAX_STRING_SIZE] = "";
    Ffmpeg().av_strerror(error, text, sizeof text);
    problem = text;
    return false;
}

// Whatever a damaged file says, sums of a few such numbers still fit.
int64_t Bounded(double number) { return number > -1e17 ? int64_t(std::min(number, 1e17)) : -int64_t(1e17); }

bool Decoder::Seek(int64_t time) {
    const int64_t ticks = Bounded((double(time) + Origin()) / Tick());
    Ffmpeg().avcodec_flush_buffers(codec.get());
    return Ffmpeg().av_seek_frame(file.get(), stream->index, ticks, AVSEEK_FLAG_BACKWARD) >= 0 ||
           Ffmpeg().av_seek_frame(file.get(), stream->index, ticks, 0) >= 0; // the stream begins later
}

// Damaged packets are left out; where the file cannot be read any further, it ends.
bool Decoder::Decode(AVFrame& frame) {
    for (;;) {
        const int state = Ffmpeg().avcodec_receive_frame(codec.get(), &frame);
        if (state >= 0 || state == AVERROR_EOF) return state >= 0;
        if (Ffmpeg().av_read_frame(file.get(), packet.get()) < 0) {
            if (Ffmpeg().avcodec_send_packet(codec.get(), nullptr) < 0) return false; // brings out the rest
            continue;
        }
        if (packet->stream_index == stream->index) Ffmpeg().avcodec_send_packet(codec.get(), packet.get());
        Ffmpeg().av_packet_unref(packet.get());
    }
}

std::optional<int64_t> Decoder::TimeOf(const AVFrame& frame) const {
    if (frame.best_effort_timestamp == AV_NOPTS_VALUE) return std::nullopt;
    return Bounded(double(frame.best_effort_timestamp) * Tick() - Origin());
}

// --- pictures ----------------------------------------------------------------------------------------------

// How much of each colour the two differences hold, in 256ths.
struct ColourRule {
    int redInRed, blueInGreen, redInGreen, blueInBlue;
};
constexpr ColourRule USUAL_RULE = {409, 100, 208, 516}, BT709_RULE = {459, 55, 136, 541};

// As television has it, brightness goes from 16 to 235. Two neighbours share their colour. In pairs, and by
// numbers that it knows, the compiler turns this into fast vector instructions.
template<ColourRule rule>
void PaintRow(const uint8_t* brightness, const uint8_t* blueness, const uint8_t* redness, int width,
              uint8_t* __restrict pixels) {
    const auto paint = [&](int x, int pair) {
        const int c = 298 * (brightness[x] - 16) + 128, u = blueness[pair] - 128, v = redness[pair] - 128;
        const auto level = [](int sum) { return uint8_t(std::min(std::max(sum >> 8, 0), 255)); };
        pixels[4 * x] = level(c + rule.redInRed * v);
        pixels[4 * x + 1] = level(c - rule.blueInGreen * u - rule.redInGreen * v);
        pixels[4 * x + 2] = level(c + rule.blueInBlue * u);
        pixels[4 * x + 3] = 255;
    };
    for (int pair = 0; pair < width / 2; ++pair) {
        paint(2 * pair, pair);
        paint(2 * pair + 1, pair);
    }
    if (width % 2) paint(width - 1, width / 2);
}

// Files can have that mark on pictures of red, green and blue, too, which are converted by the usual rule.
bool IsBt709(const AVFrame& picture) {
    constexpr uint64_t CONVERTED = AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_PAL;
    const AVPixFmtDescriptor* format = Ffmpeg().av_pix_fmt_desc_get(AVPixelFormat(picture.format));
    return picture.colorspace == AVCOL_SPC_BT709 && format && !(format->flags & CONVERTED);
}

class PictureTrack final : public HostPictureTrack {
  public:
    ~PictureTrack() override {
        if (scaler) Ffmpeg().sws_freeContext(scaler);
    }

    bool Open(const std::string& path, std::string& problem) {
        if (!decoder.Open(path, AVMEDIA_TYPE_VIDEO, problem)) return false;
        DecodeNext();
        if (!hasNext) problem = "none of its pictures can be decoded";
        return AdvanceTo(0);
    }

    int64_t Duration() const override { return decoder.Duration(); }
    HostSize Size() const override { return {shown->width, shown->height}; }
    bool IsOver(int64_t time) const override { return !hasNext && time >= nextTime; }

    bool Seek(int64_t time) override {
        if (!decoder.Seek(time)) return false;
        nextTime = time;
        DecodeNext();
        showAtOnce = true;
        return true;
    }

    bool AdvanceTo(int64_t time) override {
        bool changed = false;
        while (hasNext && (std::exchange(showAtOnce, false) || nextTime <= time)) {
            std::swap(shown, next);
            DecodeNext();
            changed = true;
        }
        return changed;
    }

    void Paint(uint8_t* pixels) override {
        const bool isUsual = shown->format == AV_PIX_FMT_YUV420P;
        if (!isUsual && !Convert()) return;
        const AVFrame& planes = isUsual ? *shown : *converted;
        const auto row = [&planes](int plane, ptrdiff_t y) {
            return planes.data[plane] + y * planes.linesize[plane];
        };
        const auto paintRow = IsBt709(*shown) ? PaintRow<BT709_RULE> : PaintRow<USUAL_RULE>;
        for (int y = 0; y < planes.height; ++y)
            paintRow(row(0, y), row(1, y >> isUsual), row(2, y >> isUsual), planes.width,
                     pixels + size_t(y) * planes.width * 4);
    }

  private:
    // After the last picture, `nextTime` is when that has been shown for long enough.
    void DecodeNext() {
        const AVRational rate = decoder.Stream().avg_frame_rate;
        const int64_t expected = nextTime + Bounded(1e6 / (rate.num > 0 && rate.den > 0 ? av_q2d(rate) : 30));
        hasNext = decoder.Decode(*next);
        nextTime = hasNext ? decoder.TimeOf(*next).value_or(expected) : expected;
    }

    bool Convert() {
        const auto [width, height] = Size();
        if (converted->width != width || converted->height != height)
            Ffmpeg().av_frame_unref(converted.get());
        scaler =
            Ffmpeg().sws_getCachedContext(scaler, width, height, AVPixelFormat(shown->format), width, height,
                                          AV_PIX_FMT_YUV422P, SWS_POINT, nullptr, nullptr, nullptr);
        return scaler && Ffmpeg().sws_scale_frame(scaler, converted.get(), shown.get()) >= 0;
    }

    Decoder decoder;
    Frame shown = NewFrame(), next = NewFrame(), converted = NewFrame();
    SwsContext* scaler = nullptr;
    int64_t nextTime = 0;
    bool hasNext = false;
    bool showAtOnce = true; // the first picture, also if its time has not come
};

// --- sound -------------------------------------------------------------------------------------------------

class SoundTrack final : public HostSoundTrack {
  public:
    bool Open(const std::string& path, std::string& problem) {
        return resampler && decoder.Open(path, AVMEDIA_TYPE_AUDIO, problem);
    }

    int64_t Duration() const override { return decoder.Duration(); }

    bool Seek(int64_t time) override {
        Ffmpeg().swr_close(resampler.get());
        reached = FramesIn(time);
        isInStep = isWaiting = false;
        return decoder.Seek(time);
    }

    // The sound stays in step with the file's times: gaps become silence, and what comes too late is left
    // out.
    bool Read(std::vector<float>& samples) override {
        if (!isWaiting && !DecodeNext()) return false;
        const int64_t tolerance = isInStep ? FORMAT.rate / 20 : 0; // some files round their times
        const int64_t lead = start - reached;
        isWaiting = lead > tolerance;
        isInStep = false;
        if (isWaiting) {
            samples.assign(std::min<int64_t>(lead, FORMAT.rate / 10) * FORMAT.channels, 0);
        } else {
            const int64_t late = -lead > tolerance ? std::min<int64_t>(-lead, converted->nb_samples) : 0;
            const auto* first = reinterpret_cast<const float*>(converted->data[0]);
            samples.assign(first + late * FORMAT.channels, first + converted->nb_samples * FORMAT.channels);
            isInStep = !samples.empty();
        }
        reached += std::ssize(samples) / FORMAT.channels;
        return true;
    }

  private:
    static int64_t FramesIn(int64_t time) { return Bounded(double(time) * FORMAT.rate / 1e6); }

    bool DecodeNext() {
        if (!decoder.Decode(*decoded)) return false;
        const std::optional<int64_t> time = decoder.TimeOf(*decoded);
        start = time ? FramesIn(*time) : reached;
        if (decoded->ch_layout.order == AV_CHANNEL_ORDER_UNSPEC)
            Ffmpeg().av_channel_layout_default(&decoded->ch_layout, decoded->ch_layout.nb_channels);
        if (Convert()) return true;
        Ffmpeg().swr_close(resampler.get()); // the format has changed on the way
        return Convert();
    }

    bool Convert() {
        Ffmpeg().av_frame_unref(converted.get());
        converted->format = AV_SAMPLE_FMT_FLT;
        converted->sample_rate = FORMAT.rate;
        Ffmpeg().av_channel_layout_default(&converted->ch_layout, FORMAT.channels);
        return Ffmpeg().swr_convert_frame(resampler.get(), converted.get(), decoded.get()) >= 0;
    }

    Decoder decoder;
    Frame decoded = NewFrame(), converted = NewFrame();
    Owned<SwrContext, &FfmpegLibrary::swr_free> resampler{Ffmpeg().swr_alloc()};
    int64_t reached = 0;    // frames handed out, counted from the file's start
    int64_t start = 0;      // of the converted ones
    bool isWaiting = false; // they are not due yet
    bool isInStep = false;
};

template<class Track> std::unique_ptr<Track> OpenTrack(const std::string& path, std::string& problem) {
    if (!Ffmpeg().problem.empty()) {
        problem = Ffmpeg().problem;
        return nullptr;
    }
    auto track = std::make_unique<Track>();
    return track->Open(path, problem) ? std::move(track) : nullptr;
}

} // namespace

std::unique_ptr<HostPictureTrack> HostPictureTrack::Open(const std::string& path, std::string& problem) {
    return OpenTrack<PictureTrack>(path, problem);
}

std::unique_ptr<HostSoundTrack> HostSoundTrack::Open(const std::string& path, std::string& problem) {
    return OpenTrack<SoundTrack>(path, problem);
}
