#include "vout/display/internal.h"

#include "runtime/sync/guarded.h"
#include "vout/display/pacing.h"

#include <array>
#include <utility>
#include <vector>

namespace displaying {

namespace {

constexpr int most_untimed = 3; // further ones would only delay what follows
constexpr int most_waiting = 8; // while the monitor has no raster

struct segment_queue {
    display_segment waiting;
    picture_pacing pacing;
};

struct queue_state {
    std::array<segment_queue, display_segments> segments;
    int clears = 0; // that wait
    statistics counts;
};
os_guarded<queue_state> queues("display queues");

bool is_clear(const DISP_BUFF &buffer) {
    return (buffer.display_mode & DISPLAY_CLEAR) != 0;
}

DISP_BUFF *next_of(const display_links *buffer) {
    return buffer != nullptr ? static_cast<DISP_BUFF *>(buffer->next[0]) : nullptr;
}

DISP_BUFF *first_of(const display_segment &waiting) {
    return static_cast<DISP_BUFF *>(waiting.fields[0].head);
}

// Takes out the one behind `before`, or the first one.
DISP_BUFF *take(display_segment &waiting, display_links *before = nullptr) {
    auto &[head, tail] = waiting.fields[0];
    display_links *&link = before != nullptr ? before->next[0] : head;
    display_links *const taken = link;
    link = taken->next[0];
    if (tail == taken) tail = before;
    --waiting.queued;
    return static_cast<DISP_BUFF *>(taken);
}

// The oldest picture. What makes a segment black must happen.
DISP_BUFF *take_oldest_picture(display_segment &waiting) {
    DISP_BUFF *before = nullptr;
    for (DISP_BUFF *each = first_of(waiting); each != nullptr; before = each, each = next_of(each))
        if (!is_clear(*each)) return take(waiting, before);
    return nullptr;
}

std::int32_t place_of(const DISP_BUFF &buffer) {
    return static_cast<std::int32_t>(buffer.timestamp);
}

bool is_overtaken(const segment_queue &segment, const DISP_BUFF &first) {
    const DISP_BUFF *const next = next_of(&first);
    if (next == nullptr) return false;
    if (first.timestamp == 0) return segment.waiting.queued > most_untimed;
    return segment.pacing.is_overtaken_by(place_of(*next));
}

void let_go(const std::vector<DISP_BUFF *> &buffers) {
    for (DISP_BUFF *each : buffers) dispbuff_free(each, true);
}

} // namespace

void enqueue(DISP_BUFF &buffer, int segment) {
    std::vector<DISP_BUFF *> surplus;
    {
        const auto all = queues.lock();
        auto &[waiting, pacing] = all->segments[segment];
        const bool is_timed = (buffer.display_mode & DISPLAY_UNTIMED) == 0;
        buffer.timestamp =
            is_timed ? static_cast<std::uint32_t>(pacing.arrive(buffer.timestamp, waiting.queued))
                     : 0;
        // Nobody needs what is about to turn black.
        while (is_clear(buffer) || waiting.queued >= most_waiting) {
            DISP_BUFF *const oldest = take_oldest_picture(waiting);
            if (oldest == nullptr) break;
            surplus.push_back(oldest);
        }
        all->counts.skipped += static_cast<int>(surplus.size());
        if (is_clear(buffer)) ++all->clears;
        disp_queue_append(waiting, buffer, 0);
        ++waiting.queued;
    }
    let_go(surplus);
}

DISP_BUFF *take_clear(int segment) {
    const auto all = queues.lock();
    display_segment &waiting = all->segments[segment].waiting;
    const DISP_BUFF *const first = first_of(waiting);
    if (first == nullptr || !is_clear(*first)) return nullptr;
    --all->clears;
    return take(waiting);
}

DISP_BUFF *take_due(int segment) {
    std::vector<DISP_BUFF *> overtaken;
    DISP_BUFF *first = nullptr;
    {
        const auto all = queues.lock();
        auto &[waiting, pacing] = all->segments[segment];
        first = first_of(waiting);
        if (first == nullptr) {
            pacing.ran_dry(segment);
            return nullptr;
        }
        // A clear may reach over other segments, and must not meet what came after it.
        if (all->clears > 0 || !pacing.is_due(segment, place_of(*first))) return nullptr;
        while (is_overtaken(all->segments[segment], *first)) {
            overtaken.push_back(take(waiting));
            first = first_of(waiting);
        }
        take(waiting);
        pacing.shown(place_of(*first));
        ++all->counts.collected;
        all->counts.skipped += static_cast<int>(overtaken.size());
    }
    let_go(overtaken);
    return first;
}

statistics take_statistics() {
    return std::exchange(queues.lock()->counts, {});
}

} // namespace displaying
