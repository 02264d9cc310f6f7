/*
 * Moves raw pictures through two tasks, one that codes and one that hands over, with three queues
 * between them. A fixed set of records goes round: collection takes an empty one and fills it, the
 * coder adds the coded data, and after the consumer has seen it the record is empty again. The
 * number of records is thus the limit for pictures on their way, and when none is left a picture
 * is reported as failed at once. Start-up builds this from the back to the front, so that
 * collection begins only when everything behind it runs.
 */
#include "capture/compress/compress.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/resolution/resolution.h"
#include "capture/compress/coder.h"
#include "capture/compress/settings.h"
#include "capture/pretrig/pretrig.h"
#include "runtime/assertions/assertions.h"
#include "runtime/logger/logger.h"
#include "runtime/pipes/record_queue.h"

#include <algorithm>
#include <atomic>

namespace {

constexpr std::size_t usual_ring = 2 << 20;
// Of a collection, for recording and for viewers of every level.
constexpr int most_coded_streams = 8;

// The queues pass pointers to records, and whoever has received one owns it until he sends it on;
// the records therefore need no lock.
struct {
    collection_calls source{};
    coded_ring ring;
    record_queue<PICREQ> empty;
    record_queue<PICREQ> to_code;
    record_queue<PICREQ> to_hand_over;
    std::atomic<bool> is_ready{false};
} compression;

// ---------------------------------------------------------------- "Compress"

// Runs in the collection's thread, which must not wait: what finds no place is dropped.
void take_picture(PICREQ &request) {
    // Doesn't wait when the queue is empty, unlike the receive of the two tasks.
    PICREQ *const place = compression.empty.try_receive();
    if (place != nullptr) {
        *place = request;
        return compression.to_code.send(place);
    }
    // The raw picture is given back before the consumer hears of the failure, which he does in the
    // collection's thread and not in "Hostwrite".
    img_collection_free_image(request);
    request.status = PICTURE_NO_MEMORY;
    compression.source.finished(request);
}

void code_pictures(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "Compress task started\r\n");
    // Lives in the task, so that the state of all streams is touched by this thread alone.
    picture_coder coder(compression.ring);
    for (;;) {
        PICREQ *const request = compression.to_code.receive();
        coder.code(*request);
        // Given back as soon as it is coded. A slow consumer then holds up coded data but no
        // display buffers.
        img_collection_free_image(*request);
        compression.to_hand_over.send(request);
    }
}

// ---------------------------------------------------------------- "Hostwrite"

void hand_over(PICREQ &request) {
    // Must come before the release, since the consumer reads the data straight from the ring.
    // Pictures are released in the order they were coded in, as the ring demands.
    compression.source.finished(request);
    for (const coded_picture &each : request.coded)
        if (each.data != nullptr) compression.ring.release(each.data, each.size);
}

void hand_pictures_over(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "Host write task started\r\n");
    for (;;) {
        PICREQ *const request = compression.to_hand_over.receive();
        hand_over(*request);
        // Only now can the record be used again; a consumer who stalls here in the end leaves
        // take_picture without any.
        compression.empty.send(request);
    }
}

// ---------------------------------------------------------------- start

bool create_queues() {
    // A slow machine codes pictures later, but leaves none out: all that codecs may have find a
    // place.
    const auto count = static_cast<std::size_t>(std::max(hw_config.codecs, 1) * most_collections *
                                                most_coded_streams);
    // Each queue has room for all records, so wherever they gather, a send finds a place.
    if (compression.empty.create("empty_pic_q", count) != 0 ||
        compression.to_code.create("compress_q", count) != 0 ||
        compression.to_hand_over.create("host_write_q", count) != 0)
        return false;
    // They live as long as the unit.
    auto *const all = new PICREQ[count];
    for (std::size_t n = 0; n < count; ++n) compression.empty.send(&all[n]);
    return true;
}

void start_task(const char *name, os_task_entry entry, int priority) {
    // Without one of its tasks the way of a picture would end in a queue, so a failure here is no
    // ordinary error.
    OS_ASSERT(create_task(name, entry, 0, nullptr, 0x8000, priority) != nullptr, 0);
}

} // namespace

// Each step that fails ends the start, and compress_ready then stays at 0. The source is stored
// first because the tasks and handlers call it.
void compress_init(bool ntsc, const collection_calls &source) {
    compression.source = source;
    if (hw_config.max_outstanding_grabs == 0 || hw_config.disp_buff_alloc == 0) {
        log_printf(LOG_DEBUG, "COMPRESS: Uninitialised config items. At least one of "
                              "max_outstanding_grabs, disp_buff_alloc is zero\n");
        return;
    }
    const std::size_t ring_size =
        hw_config.coded_picture_memory != 0 ? hw_config.coded_picture_memory : usual_ring;
    if (!compression.ring.create(ring_size)) {
        log_printf(LOG_DEBUG, "COMPRESS: compressed_image_buffer Memory allocation failure\n");
        return;
    }
    if (dispbuff_init(hw_config.disp_buff_alloc) != 0) {
        log_printf(LOG_DEBUG, "COMPRESS: dispbuff_init failed\r\n");
        return;
    }
    compress_register_settings();
    if (!create_queues()) {
        log_printf(LOG_DEBUG, "COMPRESS: Error creating compressReqQ\n");
        return;
    }
    pretrig_init();
    start_task("Hostwrite", hand_pictures_over, 8);
    start_task("Compress", code_pictures, 7);
    // Before the collection starts, or its first pictures would find no handler. Cameras count
    // from 1, streams from 0; streams that aren't accepted here are left to those who want raw
    // pictures.
    for (int camera = 1; camera <= most_collected_cameras; ++camera)
        for (int stream = 0; stream < most_streams; ++stream)
            if (compress_res_accepted(stream))
                register_stream_handler_func(camera, stream, take_picture);
    // From here on pictures come.
    if (img_collection_init(ntsc, source) != 0) {
        log_printf(LOG_DEBUG, "COMPRESS: image collection doesn't start\n");
        return;
    }
    // Last of all, and atomic, as other threads may ask.
    compression.is_ready = true;
}

int compress_ready() {
    return compression.is_ready ? 1 : 0;
}

void compress_print_ring() {
    compression.ring.log_state();
}
