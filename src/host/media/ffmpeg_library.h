// FFmpeg's libraries, loaded when a game first opens a video. With all that they bring along they would add a
// tenth of a second to the start of every game, and most games never need them.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/pixdesc.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}
#include <string>

// clang-format off
#define FFMPEG_FUNCTIONS(F) \
    F(av_log_set_level) F(av_strerror) F(av_dict_set) F(av_dict_free) F(av_channel_layout_default) \
    F(av_frame_alloc) F(av_frame_free) F(av_frame_unref) F(av_packet_alloc) F(av_packet_free) F(av_packet_unref) \
    F(av_pix_fmt_desc_get) \
    F(avformat_alloc_context) F(avformat_open_input) F(avformat_close_input) F(avformat_find_stream_info) \
    F(avio_open2) F(av_find_best_stream) F(av_read_frame) F(av_seek_frame) \
    F(avcodec_alloc_context3) F(avcodec_free_context) F(avcodec_parameters_to_context) F(avcodec_open2) \
    F(avcodec_send_packet) F(avcodec_receive_frame) F(avcodec_flush_buffers) \
    F(sws_getCachedContext) F(sws_freeContext) F(sws_scale_frame) \
    F(swr_alloc) F(swr_free) F(swr_close) F(swr_convert_frame)
// clang-format on

struct FfmpegLibrary {
#define FFMPEG_MEMBER(name) decltype(&::name) name = nullptr;
    FFMPEG_FUNCTIONS(FFMPEG_MEMBER)
#undef FFMPEG_MEMBER
    std::string problem; // empty when all of them are there
};

const FfmpegLibrary& Ffmpeg();
