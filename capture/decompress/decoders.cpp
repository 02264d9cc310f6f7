#include "capture/decompress/internal.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <utility>

namespace {

visual_data data_of(const decomp_request &request) {
    return {.data = {static_cast<const std::byte *>(request.data),
                     static_cast<std::size_t>(std::max(request.length, 0))},
            .width = request.pixels,
            .height = request.lines,
            .q_factor = request.q_factor,
            .chroma_lines_halved = request.format != DECOMP_JPEG_422};
}

bool is_key(int format) {
    return format == DECOMP_MP4_RAW_I || format == DECOMP_MP4_GOV_I || format == DECOMP_H264_I;
}
// Without groups of pictures, only a new sequence is sure to build on nothing before it.
bool is_raw(int format) {
    return format == DECOMP_MP4_RAW_P || format == DECOMP_MP4_RAW_I;
}
bool is_h264(int format) {
    return format == DECOMP_H264_I || format == DECOMP_H264_P;
}

// ---------------------------------------------------------------- streams

struct stream_decoders {
    stream_decoder mpeg4{codec::mpeg4};
    stream_decoder h264{codec::h264};
};

stream_decoders &decoders_of(int stream) {
    static std::array<std::unique_ptr<stream_decoders>, decomp_streams> all;
    auto &own = all.at(stream);
    if (own == nullptr) own = std::make_unique<stream_decoders>();
    return *own;
}

void close(const decomp_request &request, stream_decoder &decoder, visual_context context) {
    if (const int status = decoder.session.close(context); status != 0)
        log_printf(LOG_DEBUG,
                   "DECOMP_TASK: Error closing previous session on cam %d, stream %d (%d)\r\n",
                   request.camera, request.stream, status);
    decoder.headers.clear();
}

void open(const decomp_request &request, stream_decoder &decoder, visual_context context,
          std::span<const std::uint8_t> headers) {
    const char *const name = is_h264(request.format) ? "H264" : "MPEG4";
    if (decoder.session.is_open()) close(request, decoder, context);
    if (const int status = decoder.session.open(context); status != 0) {
        log_printf(LOG_DEBUG,
                   "DECOMP_TASK: Failed to open %s session for cam %d (%d), stream_id %d\r\n", name,
                   request.camera, status, request.stream);
        return;
    }
    decoder.skip_until_key = true;
    decoder.headers.assign(headers.begin(), headers.end());
    log_printf(LOG_DEBUG, "DECOMP_TASK: Opened new %s session for cam %d, stream_id %d\r\n", name,
               request.camera, request.stream);
}

} // namespace

int decode_stream(const decomp_request &request, visual_context context,
                  const image_descriptor &output) {
    if (request.stream < 0 || request.stream >= decomp_streams) {
        log_printf(LOG_DEBUG, "DECOMP_TASK: Invalid MPEG stream id (%d)\r\n", request.stream);
        return -1;
    }
    const bool h264 = is_h264(request.format);
    stream_decoders &both = decoders_of(request.stream);
    stream_decoder &decoder = h264 ? both.h264 : both.mpeg4;
    if (stream_decoder &other = h264 ? both.mpeg4 : both.h264; other.session.is_open()) {
        log_printf(LOG_DEBUG,
                   "DECOMP_TASK: Closing %s session due to switch to %s (cam %d, stream %d)\n",
                   h264 ? "MP4" : "H264", h264 ? "H264" : "MP4", request.camera, request.stream);
        close(request, other, context);
    }

    decoder.skip_until_key |= request.begins;

    const visual_data data = data_of(request);
    const auto [headers, has_picture] =
        find_sequence_start(h264 ? codec::h264 : codec::mpeg4,
                            {static_cast<const std::uint8_t *>(request.data), data.data.size()});
    if (!headers.empty() &&
        (!decoder.session.is_open() || !std::ranges::equal(headers, decoder.headers)))
        open(request, decoder, context, headers);
    if (!decoder.session.is_open()) {
        log_printf(LOG_DEBUG, "DECOMP_TASK: Skipping frame until next Start of Sequence\r\n");
        return -1;
    }
    if (decoder.skip_until_key && !is_key(request.format) && headers.empty()) {
        log_printf(LOG_DEBUG,
                   "DECOMP_TASK: Skipping P frames until next I-frame (%d bytes) vid_format=%d "
                   "camera = %d\r\n",
                   request.length, request.format, request.camera);
        return -1;
    }
    const int status = decoder.session.decode(context, data, output);
    if (!has_picture && !headers.empty()) return -2;
    decoder.skip_until_key = status != 0;
    if (status == 0) return 0;
    if (is_raw(request.format)) close(request, decoder, context);
    log_printf(LOG_DEBUG,
               "DECOMP_TASK: Error decoding %s frame (%d/%d bytes) vid_format=%d camera = %d\r\n",
               h264 ? "H264" : "MPEG4", status, request.length, request.format, request.camera);
    return -1;
}

// ---------------------------------------------------------------- JPEG

int decode_jpeg(const decomp_request &request, visual_context context,
                const image_descriptor &output) {
    static decoder_session &session = *new decoder_session(codec::jpeg); // "DECOMP" never ends
    if (!session.is_open()) {
        log_printf(LOG_DEBUG, "DECOMP_TASK: Opening JPEG session\n");
        if (session.open(context) != 0) {
            log_printf(LOG_DEBUG, "DECOMP_TASK: Error opening JPEG session\n");
            return -1;
        }
    }
    const int status = session.decode(context, data_of(request), output);
    if (status == 0) return 0;
    log_printf(LOG_DEBUG,
               "DECOMP_TASK: Error decoding JPEG frame (%d) (%d/%d bytes) vid_format=%d camera = "
               "%d\r\n",
               status, request.length, request.length, request.format, request.camera);
    return -1;
}

// ---------------------------------------------------------------- sessions

int decoder_session::open(visual_context context) {
    if (session_ == nullptr) session_ = visual_session_create();
    if (session_ == nullptr) return -1;
    int status = visualDecoderSelect(session_, kind_);
    if (status == 0) status = visualDecoderOpen(session_, context);
    open_ = status == 0;
    return status;
}

int decoder_session::close(visual_context context) {
    return std::exchange(open_, false) ? visualDecoderClose(session_, context) : 0;
}

int decoder_session::decode(visual_context context, const visual_data &data,
                            const image_descriptor &output) {
    return visualDecoderDecode(session_, context, data, output);
}
