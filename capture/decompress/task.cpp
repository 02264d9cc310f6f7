#include "capture/decompress/internal.h"

#include "capture/picdecoder/picdecoder.h"
#include "runtime/logger/logger.h"
#include "runtime/pipes/pipes.h"
#include "runtime/threads/threads.h"

#include <array>

namespace {

constexpr std::size_t most_requests = 256;
constexpr int queue_full = -6;

os_queue requests;
std::array<void *, most_requests> request_room; // each leads to a decomp_request

// ---------------------------------------------------------------- the task

int copy_raw(const decomp_request &request, visual_context context) {
    const std::int64_t size = std::int64_t{2} * request.pixels * request.lines;
    if (request.length < size) return -1;
    const image_descriptor source =
        image_over(request.data, request.pixels, request.lines, 2 * request.pixels);
    return image_scale(context, source, request.output);
}

int decode(const decomp_request &request, visual_context context, const image_descriptor &output) {
    switch (request.format) {
    case DECOMP_JPEG_422:
    case DECOMP_JPEG_420: return decode_jpeg(request, context, output);
    case DECOMP_MP4_RAW_P:
    case DECOMP_MP4_RAW_I:
    case DECOMP_MP4_GOV_P:
    case DECOMP_MP4_GOV_I:
    case DECOMP_H264_I:
    case DECOMP_H264_P: return decode_stream(request, context, output);
    default:
        log_printf(LOG_DEBUG, "DECOMP_TASK: Invalid image format (%d)\r\n", request.format);
        return -1;
    }
}

int serve(const decomp_request &request) {
    if (request.data == nullptr) {
        log_printf(LOG_DEBUG, "DECOMP_TASK: NULL buffer pointer\r\n");
        return -1;
    }
    decoded_picture &last = last_picture();
    os_mutex_guard hold(last.lock);
    if (last.context == 0) last.context = visualContextCreate();
    if (request.format == DECOMP_RAW_422I) return copy_raw(request, last.context);
    const image_descriptor &output = request.output;
    const frame_size size = shown_size({request.pixels, request.lines});
    if (!request.is_kept && output.format == image_format::ycc420 && output.width == size.width &&
        output.height == size.height)
        return decode(request, last.context, output);
    if (!last.resize(size.width, size.height)) {
        log_printf(LOG_DEBUG, "DECOMP_TASK: Couldn't allocate prescale buffer\r\n");
        return -1;
    }
    const int result = decode(request, last.context, *last.image);
    if (result != 0) return result;
    last.valid = true;
    const int status = image_scale(last.context, *last.image, output);
    if (status == 0) return 0;
    log_printf(LOG_DEBUG, "DECOMP_TASK: Error decimating decompressed image (rv=%d)\r\n", status);
    return -1;
}

void serve_requests(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "Decompress task started\r\n");
    for (;;) {
        void *next = nullptr;
        const int status = OS_QUEUE_RECV_WAIT(&requests, &next, sizeof next);
        if (status < 0) {
            log_printf(LOG_DEBUG, "DECOMP_TASK: Error on request queue pend (%d)\r\n", status);
            return;
        }
        auto *const request = static_cast<decomp_request *>(next);
        request->result = serve(*request);
        if (request->completed != nullptr) request->completed(request);
    }
}

} // namespace

int decomp_start(int priority) {
    if (requests.created) return 0;
    if (OS_QUEUE_CREATE(&requests, "decomp_q", request_room.data(), most_requests,
                        sizeof request_room.front()) != 0) {
        log_printf(LOG_DEBUG, "DECOMP_TASK: Error creating queue\n");
        return -1;
    }
    if (create_task("DECOMP", serve_requests, 0, nullptr, 16384, priority) != nullptr) return 0;
    log_printf(LOG_DEBUG, "DECOMP_TASK: Error creating decompress task\n");
    os_queue_delete(&requests);
    return -1;
}

int jpeg_decompress_image(decomp_request *request) {
    if (!requests.created) return -2;
    void *const next = request;
    if (OS_QUEUE_SEND_TRYWAIT(&requests, &next, sizeof next) == 0) return 0;
    log_printf(LOG_DEBUG, "DECOMP_TASK: jpeg_decompress_image, DECOMP_ERR_QUEUE_FULL\n");
    return queue_full;
}
