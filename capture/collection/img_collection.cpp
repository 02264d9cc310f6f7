/*
 * Moves a fixed set of records round in a circle: an empty one gets the source's next request, has
 * its picture grabbed or decoded, arrives in `filled` whether that went well or not, is processed,
 * and returns to `empty`. Whoever sends a record on must not touch it again. The source is asked
 * until it has nothing, and then again after a wake. Places counted for each camera bound the
 * grabs under way, and the table of handlers may change while pictures are handed out.
 */
#include "capture/collection/source_picture.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <array>
#include <atomic>

namespace collecting {

state shared;

namespace {

constexpr int spare_collections = 10;
constexpr int report_ms = 60'001;

// At most this many pictures of one camera lie between grab and processing.
constexpr unsigned grabs_per_camera = 2;
// A place is taken in fetch before a live grab and given back by leave_grab_place. One that isn't
// returned would in the end block "imgcollr", and with it the requests of all cameras.
std::array<os_sem, most_collected_cameras> grab_places;

std::array<std::array<std::atomic<stream_handler>, most_streams>, most_collected_cameras> handlers;

// ---------------------------------------------------------------- "imgcollr"

// What the thread waited for, in counts of the free-running counter.
struct {
    int requests = 0;
    std::uint32_t place = 0;
    std::uint32_t collection = 0;
    std::uint32_t last_report = 0;
} figures;

// Adds the time spent in the wait to a total. The unsigned difference stays right when the counter
// wraps: from 0xFFFFFFF0 to 0x10 is 32.
template <typename Wait> auto timed(std::uint32_t &total, Wait wait) {
    const std::uint32_t begin = chip::hw_ticks();
    const auto result = wait();
    total += chip::hw_ticks() - begin;
    return result;
}

// Looked at after each request, so it needs no timer. Only "imgcollr" touches the figures, hence
// no lock.
void report_figures() {
    ++figures.requests;
    if (timer_ticks_since(figures.last_report) < report_ms) return;
    constexpr std::uint32_t counts_per_ms = 1000 * chip::ticks_per_us;
    log_printf(LOG_DEBUG, "IMG_COLLECTION: %d grab requests/min (waits: %ums sem, %ums pic)\n",
               figures.requests, figures.place / counts_per_ms, figures.collection / counts_per_ms);
    figures = {.last_report = timer_get_ticks()};
}

os_event_flags work;

void fetch(collection &one) {
    const int camera = one.request.camera;
    if (camera < 1 || camera > most_collected_cameras) return fail(one, PICTURE_GRAB_FAILED);
    switch (one.request.kind) {
    case COLLECTION_LIVE:
        timed(figures.place, [&] { return OS_SEM_WAIT(&grab_places[camera - 1]); });
        return fetch_live(one);
    case COLLECTION_RE_COMPRESS: return fetch_decoded(one);
    case COLLECTION_IN_BUFFER: return fetch_from_buffer(one);
    default:
        log_printf(LOG_DEBUG, "IMG_COLLECTION: Unknown request type %d \n", one.request.kind);
        return fail(one, PICTURE_GRAB_FAILED);
    }
}

void take_requests(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "IMG_COLLECTION: request_thread started\r\n");
    figures.last_report = timer_get_ticks();
    for (;;) {
        // The record comes first: while none is free, requests stay with the source. It is wiped
        // because it still holds its last request.
        collection *const one = timed(figures.collection, [] { return shared.empty.receive(); });
        *one = {};
        // A wake that comes between the question and the wait stays set in the flag and ends the
        // wait at once. Several wakes may count as one, which is enough, since the source is asked
        // until it says no.
        while (!shared.source.next(one->request))
            OS_EVENT_FLAG_WAIT(&work, 1, OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr);
        fetch(*one);
        report_figures();
    }
}

// ---------------------------------------------------------------- "imgcollp"

void process_pictures(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "IMG_COLLECTION: process_thread started\r\n");
    visual_context context = 0;
    for (;;) {
        collection *const one = shared.filled.receive();
        // A coprocessor that was too busy to answer is asked again with the next picture.
        if (context == 0) context = visualContextCreate();
        process(context, *one);
        // Nothing may use the record after this: "imgcollr" can wipe it at once.
        shared.empty.send(one);
    }
}

} // namespace

// Failures go the same way as good pictures, so that process finishes the wanted streams and frees
// what came with the request.
void fail(collection &one, picture_status why) {
    one.status = why;
    shared.filled.send(&one);
}

void leave_grab_place(int camera) {
    // The place is free before the wake, so that a source which then asks img_collection_can_grab
    // finds it.
    os_sem_post(&grab_places[camera - 1]);
    img_collection_wake();
}

stream_handler handler_of(int camera, int stream) {
    return handlers[camera - 1][stream];
}

} // namespace collecting

// The exchange doesn't wait for a call that is under way in "imgcollp", so whatever the old
// handler uses must outlive that call.
stream_handler register_stream_handler_func(int camera, int stream, stream_handler handler) {
    if (camera >= 1 && camera <= most_collected_cameras && stream >= 0 && stream < most_streams)
        return collecting::handlers[camera - 1][stream].exchange(handler);
    log_printf(LOG_DEBUG,
               "IMG_COLLECTION: register_stream_handler_func, couldn't add function for "
               "camera/stream %d/%d (max %d/%d)\n",
               camera, stream, most_collected_cameras, most_streams);
    return nullptr;
}

void img_collection_wake() {
    os_event_flag_set(&collecting::work, 1, OS_EVENT_OR);
}

bool img_collection_can_grab(int camera) {
    // With false, such a request would wait for a place that never comes; with true, fetch gets it
    // and fails it.
    if (camera < 1 || camera > most_collected_cameras) return true; // which is told as a failure
    int places = 0;
    os_sem_count(&collecting::grab_places[camera - 1], &places);
    return places > 0;
}

int img_collection_init(bool ntsc, const collection_calls &source) {
    using namespace collecting;
    shared.ntsc = ntsc;
    shared.source = source;
    register_picture_settings();
    OS_EVENT_FLAG_CREATE(&work, "imgcollr");
    for (os_sem &each : grab_places)
        if (OS_SEM_CREATE(&each, "grabcnt", grabs_per_camera) != 0) return -1;
    // Both queues have room for all records, so a send can't find one full. With 16 outstanding
    // grabs there are 26 records.
    const auto count =
        static_cast<std::size_t>(hw_config.max_outstanding_grabs + spare_collections);
    if (shared.empty.create("empty_pic_q", count) != 0 ||
        shared.filled.create("proc_pic_q", count) != 0)
        return -1;
    // They live as long as the unit.
    auto *const all = new collection[count];
    for (std::size_t n = 0; n < count; ++n) shared.empty.send(&all[n]);
    // The threads start last because they use the queues, the flag and the semaphores at once.
    // Without "imgcollp" the other isn't started.
    const bool started =
        create_task("imgcollp", process_pictures, 0, nullptr, 0x8000, 4) != nullptr &&
        create_task("imgcollr", take_requests, 0, nullptr, 0x8000, 4) != nullptr;
    return started ? 0 : -1;
}
