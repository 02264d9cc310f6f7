/*
 * Brings the pixels of a requested picture into a collection, from a live grab, a JPEG to decode
 * or a buffer that came with the request. Each way settles width, lines and stride and then sends
 * the collection to shared.filled, at once or from a completion callback; what fails before that
 * goes to fail(). The callbacks hold a bare pointer, so a collection must outlive its pending
 * request. Live pictures also hold a grab place, which is given back on success and on failure.
 */
#include "capture/collection/source_picture.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/frontend/frontend.h"
#include "cameras/iproc/iproc.h"
#include "cameras/resolution/resolution.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"

#include <algorithm>
#include <atomic>

namespace collecting {

namespace {

// The picture's place in a field of the signal.
constexpr int signal_pixels = 720;
// Lines of one field, half of a full picture.
int signal_lines() {
    return shared.ntsc ? 240 : 288;
}

// The memory of a picture that is to come; null when the pool has none.
bool take_buffer(collection &one) {
    one.buffer = dispbuff_allocate_size(static_cast<std::size_t>(one.stride) * one.lines);
    if (one.buffer == nullptr) {
        static std::atomic<std::uint32_t> last_told{0};
        static std::atomic<int> failures{0};
        ++failures;
        // The first failure is logged at once, later ones at most once in 10,000 ticks, with the
        // number that has gathered since.
        if (last_told == 0 || timer_ticks_since(last_told) > 10'000) {
            // Setting the lowest bit keeps the stored time from being 0, which stands for "never
            // told".
            last_told = timer_get_ticks() | 1;
            log_printf(LOG_DEBUG, "IMG_COLLECTION: Dispbuff alloc failed %d times\r\n",
                       failures.exchange(0));
        }
        return false;
    }
    one.buffer->camera = one.request.camera;
    one.buffer->width = one.width;
    one.buffer->lines = one.lines;
    one.buffer->stride = one.stride;
    return true;
}

// ---------------------------------------------------------------- grabbing

// Only pictures of full height show more than one field has.
bool wants_both_fields(const pic_info &request) {
    if (takes_one_field(request.camera)) return false;
    for (int stream = 0; stream < most_streams; ++stream) {
        const int code = request.streams[stream].resolution;
        if (request.streams[stream].picture_count == 0) continue;
        // Lets through RES_4CIF and the codes from RES_VGA up, except RES_MOTION. One such stream
        // that still has pictures to come and a handler is enough.
        if (code != RES_4CIF && (code < RES_VGA || code == RES_MOTION)) continue;
        if (handler_of(request.camera, stream) != nullptr) return true;
    }
    return false;
}

void choose_window(collection &one) {
    img_grab &grab = one.grab;
    // A sensor delivers its full size as a single field, so the centring below is for signals
    // only.
    if (hw_config.image_sensors) {
        dmsd_get_max_res(0, shared.ntsc ? 1 : 0, &grab.pixels, &grab.lines);
        grab.fields = IMG_GRAB_FIRST_FIELD;
        return;
    }
    one.both_fields = wants_both_fields(one.request);
    grab.fields = one.both_fields ? IMG_GRAB_BOTH_FIELDS : IMG_GRAB_FIRST_FIELD;
    // The request counts lines of a whole picture and a field has half of them: 576 becomes 288.
    grab.lines = std::min(one.request.height / 2, signal_lines());
    grab.pixels = std::min(one.request.width, signal_pixels);
    grab.start_line = (signal_lines() - grab.lines) / 2;
    grab.start_pixel = (signal_pixels - grab.pixels) / 2;
}

// Runs for good and bad grabs alike; a good one leaves the status as it was.
void grab_done(img_grab *grab) {
    auto &one = *static_cast<collection *>(grab->context);
    one.seconds = grab->seconds;
    one.milliseconds = grab->milliseconds;
    if (grab->result == IMG_GRAB_ABANDONED)
        one.status = PICTURE_GRAB_ABANDONED;
    else if (grab->result != IMG_GRAB_DONE)
        one.status = PICTURE_GRAB_FAILED;
    leave_grab_place(one.request.camera);
    // Comes last, because whoever receives the collection may use it at once, on another thread.
    shared.filled.send(&one);
}

} // namespace

void fetch_live(collection &one) {
    choose_window(one);
    img_grab &grab = one.grab;
    one.width = grab.pixels;
    // Two fields of 288 lines make a picture of 576.
    one.lines = one.both_fields ? 2 * grab.lines : grab.lines;
    one.stride = 2 * one.width;
    if (!take_buffer(one)) {
        // No grab was requested, so grab_done() won't give the place back.
        leave_grab_place(one.request.camera);
        return fail(one, PICTURE_NO_MEMORY);
    }
    grab.operation = IMG_GRAB_PICTURE;
    grab.camera = one.request.camera;
    grab.buffers[0] = one.buffer->img_buff;
    grab.buffers[1] = one.both_fields ? one.buffer->img_buff + one.stride : nullptr;
    grab.line_bytes = one.both_fields ? 2 * one.stride : one.stride;
    grab.callback = grab_done;
    grab.context = &one;
    const int status = img_grab_request(&grab, 1);
    // From here the callback is in charge and may already have passed the collection on, so
    // nothing touches it any more.
    if (status == 0) return;
    log_printf(LOG_DEBUG, "REQUEST: Error submitting grab request (%d/%s)\r\n", status,
               fsto_strerror(status));
    leave_grab_place(one.request.camera);
    fail(one, PICTURE_GRAB_FAILED);
}

// ---------------------------------------------------------------- coded pictures

void fetch_decoded(collection &one) {
    const pic_info &request = one.request;
    // Rounds up to a multiple of 8: a width of 700 gets lines of 704 pixels, 1408 bytes.
    one.width = (request.width + 7) / 8 * 8;
    one.lines = request.height;
    one.stride = 2 * one.width;
    if (!take_buffer(one)) return fail(one, PICTURE_NO_MEMORY);
    one.decoding = {.data = request.source,
                    .format = request.source_format,
                    .length = request.source_length,
                    .pixels = request.width,
                    .lines = request.height,
                    .q_factor = request.source_quality,
                    .output =
                        image_over(one.buffer->img_buff, request.width, one.lines, one.stride),
                    .camera = request.camera,
                    .completed =
                        [](decomp_request *decoded) {
                            auto &waiting = *static_cast<collection *>(decoded->context);
                            if (decoded->result != 0) {
                                log_printf(LOG_DEBUG,
                                           "IMG_COLLECTION: Error decompressing image for "
                                           "transcode (%d)\r\n",
                                           decoded->result);
                                // Only the status tells of a failed decode; the collection is sent
                                // on either way.
                                waiting.status = PICTURE_NO_MEMORY;
                            }
                            shared.filled.send(&waiting);
                        },
                    .context = &one};
    // Back to the width that was asked for, while the stride stays rounded. Has to happen before
    // the request goes out, since its callback may hand the collection on straight away.
    one.width = request.width;
    const int status = jpeg_decompress_image(&one.decoding);
    if (status == 0) return;
    log_printf(LOG_DEBUG, "IMG_COLLECTION: Error submitting decomp image for transcode - %d\n",
               status);
    fail(one, PICTURE_NO_MEMORY);
}

void fetch_from_buffer(collection &one) {
    // Takes the buffer out of the request, so that only the collection refers to it from now on.
    one.buffer = std::exchange(one.request.buffer, nullptr);
    if (one.buffer == nullptr) return fail(one, PICTURE_GRAB_FAILED);
    one.width = one.request.width;
    one.lines = one.request.height;
    // The same rounding as in fetch_decoded(): the buffer's lines must be laid out in multiples of
    // 8 pixels, two bytes each.
    one.stride = (one.width + 7) / 8 * 8 * 2;
    // There is no grab to supply a time, so the picture gets the time of this call.
    time_ms(&one.seconds, &one.milliseconds);
    shared.filled.send(&one);
}

} // namespace collecting
