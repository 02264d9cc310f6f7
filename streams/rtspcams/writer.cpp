#include "streams/rtspcams/internal.h"

#include "cameras/capabilities/capabilities.h"
#include "pictures/jfif/jfif.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "streams/packets/packets.h"

#include <utility>

namespace rtspcams {

namespace {

int format_of(rtp_payload codec, const rtp_picture &picture) {
    switch (codec) {
    case rtp_payload::h264: return picture.is_key ? PIC_MODE_H264_I : PIC_MODE_H264_P;
    case rtp_payload::mpeg4: return picture.is_key ? PIC_MODE_MPEG4_I : PIC_MODE_MPEG4_P;
    case rtp_payload::jpeg: break;
    }
    pic_struct header;
    parse_jfif_header_ext(picture.data, &header, nullptr, false);
    return header.vid_format;
}

} // namespace

void stream_writer::write(rtp_payload codec, const rtp_picture &picture) {
    const int format = format_of(codec, picture);
    if (picture.is_key &&
        (picture.width != width_ || picture.height != height_ || format != vid_format_)) {
        log_printf(LOG_DEBUG, "IPCAM_STREAMS: resolution change from %dx%d to %dx%d\n", width_,
                   height_, picture.width, picture.height);
        width_ = picture.width;
        height_ = picture.height;
        vid_format_ = format;
        const capability_stream stream{.width = width_, .height = height_, .vid_format = format};
        capability_str_build(camera_, &stream);
    }
    if (waits_for_key_ && !picture.is_key) return;
    const auto packet = stream_network_packet({.camera = camera_,
                                               .vid_format = format,
                                               .width = picture.width,
                                               .height = picture.height,
                                               .data = picture.data});
    const int result = stream_write(stream_, packet);
    if (result > 0) {
        if (std::exchange(waits_for_key_, false))
            log_printf(LOG_DEBUG, "IPCAM_STREAMS: Stream continuing\n");
        return;
    }
    if (std::exchange(waits_for_key_, true)) return;
    if (result == -STREAM_TOO_LARGE)
        log_printf(LOG_DEBUG, "IPCAM_STREAMS: Invalid message size %zu bytes\n", packet.size());
    else if (result == -OS_EAGAIN)
        log_printf(LOG_DEBUG,
                   "IPCAM_STREAMS: Full stream buffer detected, cam %d waiting till next I frame\n",
                   camera_);
}

} // namespace rtspcams
