// Holders for the objects of the stream codecs' library.
#pragma once

#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/log.h>
}

namespace dsp {

// The library's functions take the address of a pointer and set it to null. Here that is the
// parameter, a copy, which is enough because the holder gives its own up.
struct av_release {
    void operator()(AVCodecContext *context) const { avcodec_free_context(&context); }
    void operator()(AVFrame *frame) const { av_frame_free(&frame); }
    void operator()(AVPacket *packet) const { av_packet_free(&packet); }
};
using av_context = std::unique_ptr<AVCodecContext, av_release>;
using av_frame = std::unique_ptr<AVFrame, av_release>;
using av_packet = std::unique_ptr<AVPacket, av_release>;

} // namespace dsp
