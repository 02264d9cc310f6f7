// How requests go to the framestores, and what happens when they are over.
#include "vout/decoder/internal.h"

#include "cameras/iproc/iproc.h"
#include "runtime/logger/logger.h"
#include "vout/display/display.h"

#include <algorithm>

namespace decoder {

namespace {

// Hands requests to the framestores and keeps counters for the segments that tell which answers
// still matter. make_request() stamps a request with the segment's turn, follow_live() gives a
// live one its serial, and submit() lets go of it until complete() has seen its last completion.
// complete() runs in the framestore's task, where it updates the atomics and leaves work that may
// wait to the task for events. What it marks as filled becomes seen in wait_for_pictures(), and
// has_picture() goes by that.
constexpr int sources = vout_framestores;
constexpr unsigned pictures_under_way = 2; // of a source

struct places {
    places() {
        // Starts at the number of places, so two claims go through at once and the third waits for
        // a release.
        for (os_sem &each : free) OS_SEM_CREATE(&each, "DEC_IMG", pictures_under_way);
    }
    std::array<os_sem, sources> free;
};
os_sem &places_of(int channel, int source) {
    static auto &all = *new std::array<places, vout_framestores>; // tasks never end
    // A channel or source out of range throws here instead of reaching another's semaphore.
    return all.at(static_cast<std::size_t>(channel)).free.at(static_cast<std::size_t>(source));
}

// Of each segment.
struct segment_progress {
    std::atomic<std::uint32_t> serial{0}; // of the live request that counts
    std::atomic<bool> has_failed{false};  // it was told that it gets no picture
    std::atomic<std::uint32_t> turn{0};   // how often it turned black
    std::atomic<std::uint32_t> filled{0}; // the last turn that has brought a picture
    std::atomic<std::uint32_t> seen{0};   // the last one whose picture is on the monitor
};
std::array<std::array<segment_progress, most_vout_segments>, vout_framestores> all_progress;

segment_progress &progress_of(int channel, int segment) {
    return all_progress.at(static_cast<std::size_t>(channel)).at(static_cast<std::size_t>(segment));
}

void note_live_picture(const request &one) {
    const fsto_display &display = one.framestore.display;
    segment_progress &state = progress_of(one.channel, display.segment);
    // A live request that follow_live() has replaced may still complete. Its serial is old by
    // then, and what it says no longer concerns the segment.
    if (state.serial != one.serial) return;
    // The exchange reacts to the change alone: the first good picture after a failure brings the
    // texts back, and those after it post nothing.
    if (one.framestore.status == FSTO_DONE && state.has_failed.exchange(false))
        post_texts_changed();
    // One report per loss. The answers no signal, no signal, done, no signal give two reports, for
    // the first and the last.
    if (one.framestore.status != FSTO_NO_SIGNAL || state.has_failed.exchange(true)) return;
    log_printf(LOG_DEBUG,
               "DECODER: framestore %d (seg %d) request returned cam fail (operation %d) status = "
               "%d\n",
               one.channel, display.segment, display.operation, one.framestore.status);
    post_camera_failure(one.channel, display.segment, display.camera, one.serial);
}

// A name that comes before its picture would stand over another camera's.
void note_picture(const request &one) {
    segment_progress &state = progress_of(one.channel, one.framestore.display.segment);
    // A picture asked for before the segment turned black has an older turn and doesn't count.
    // With turn 3 and filled at 2, the first picture sets 3 and posts, and the next finds 3 and
    // stays silent.
    if (state.turn == one.turn && state.filled.exchange(one.turn) != one.turn) post_texts_changed();
}

// Runs in the framestore's task.
void complete(int, fsto_request *framestore) {
    auto *const one = static_cast<request *>(framestore->context);
    const fsto_display &display = framestore->display;
    const int status = framestore->status;
    if (status != FSTO_DONE && status != FSTO_NO_SIGNAL && status != FSTO_HALTED)
        log_printf(LOG_DEBUG,
                   "DECODER: framestore %d request completed with error (operation %d), %s\n",
                   one->channel, display.operation, fsto_status_text(status));
    if (display.operation == FSTO_LIVE) note_live_picture(*one);
    const bool is_picture = display.operation == FSTO_LIVE || display.operation == FSTO_DECOMPRESS;
    if (is_picture && status == FSTO_DONE) note_picture(*one);
    // A repeated request completes many times and must stay alive until the last of them.
    if (!framestore->is_last) return;
    // Frees the request at the end of the function, after the callback, because display refers
    // into it.
    const std::unique_ptr<request> over(one);
    // Goes before the callback, so the place is free again by the time the callback runs.
    if (over->source >= 0) release_source(over->channel, over->source);
    if (over->halted != nullptr) os_sem_post(over->halted.get());
    if (over->done != nullptr)
        over->done(over->channel, display.segment, display.camera, over->argument, status);
}

} // namespace

std::unique_ptr<request> make_request(int channel, int operation, int segment, int camera,
                                      const vout_segment &place) {
    auto made = std::make_unique<request>();
    made->channel = channel;
    // Read when the request is made, so a begin_turn() after that makes its picture count as old.
    made->turn = progress_of(channel, segment).turn;
    made->framestore.display = {
        .operation = operation,
        .camera = camera,
        .segment = segment,
        .scale = place.scale,
        .x = place.x,
        .y = place.y,
        .width = place.width,
        .height = place.height,
        .overlay_plane = place.plane,
        .fields = place.field,
    };
    made->framestore.callback = complete;
    // The address stays good when the pointer is moved into submit(), as the request itself
    // doesn't move.
    made->framestore.context = made.get();
    return made;
}

int submit(std::unique_ptr<request> made, int repeats) {
    request *const one = made.release(); // it may be over before the framestore answers
    const int channel = one->channel;
    const int operation = one->framestore.display.operation;
    const int answer = fsto_submit_request(channel, &one->framestore, repeats);
    if (answer == 0) return 0;
    log_printf(LOG_DEBUG,
               "DECODER: framestore request not accepted by channel %d (operation %d), %s (%d)\n",
               channel, operation, fsto_strerror(answer), answer);
    // A refused request is taken back and freed on return. complete() doesn't run for it, so a
    // place claimed for its source is still held, and the caller has to release it.
    made.reset(one);
    return answer;
}

bool claim_source(int channel, int source) {
    constexpr int ten_seconds = 1000;
    // True leaves the caller with a place, which complete() gives back if the request carries the
    // source. After false there is nothing to release.
    if (os_sem_timedwait(&places_of(channel, source), ten_seconds) == 0) return true;
    log_printf(LOG_ERROR, "DECODER: timed out waiting for framestore %d (collector %d)\n", channel,
               source);
    return false;
}

void release_source(int channel, int source) {
    os_sem_post(&places_of(channel, source));
}

// Comes before submit(), which takes the request away. Clearing the failure lets the new request
// report its own, even if the one before it had failed too.
void follow_live(request &made) {
    segment_progress &state = progress_of(made.channel, made.framestore.display.segment);
    made.serial = ++state.serial;
    state.has_failed = false;
}

void begin_turn(int channel, int segment) {
    // From here on has_picture() is false until a picture of the new turn has come and been waited
    // for.
    ++progress_of(channel, segment).turn;
}

void wait_for_pictures(int channel) {
    auto &segments = all_progress.at(static_cast<std::size_t>(channel));
    std::array<std::uint32_t, most_vout_segments> filled{};
    // Noted before the wait. A picture that comes during it may not be on the monitor yet, so it
    // is left for the next call.
    std::ranges::transform(segments, filled.begin(), [](auto &each) { return each.filled.load(); });
    const auto is_seen = [](const auto &each, std::uint32_t turn) { return each.seen == turn; };
    // With nothing new since the last call there is no wait at all.
    if (std::ranges::equal(segments, filled, is_seen)) return;
    display_wait_shown();
    for (std::size_t i = 0; i < filled.size(); ++i) segments[i].seen = filled[i];
}

bool has_picture(int channel, int segment) {
    const segment_progress &state = progress_of(channel, segment);
    // If turn goes from 3 to 4, seen is still 3 and the answer is no. A picture sets filled to 4,
    // the next wait copies that to seen, and the answer is yes.
    return state.seen == state.turn;
}

bool has_failed(int channel, int segment) {
    return progress_of(channel, segment).has_failed;
}

bool is_current(int channel, int segment, std::uint32_t serial) {
    return progress_of(channel, segment).serial == serial;
}

} // namespace decoder
