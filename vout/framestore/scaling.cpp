// The task "FSTO_VECS": scales pictures into their segments, one after the other.
#include "vout/framestore/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/task_queue.h"
#include "runtime/timers/timers.h"
#include "vout/display/display.h"

#include <utility>

namespace framestores {

namespace {

task_queue<job> jobs("Vectors");

// ---------------------------------------------------------------- for the display

// Room for the segment's picture; null when the pool has none.
DISP_BUFF *make_output(const place &where, int camera) {
    const int stride = (2 * where.area.width + 15) & ~15;
    DISP_BUFF *const output =
        dispbuff_allocate_size(static_cast<std::size_t>(stride) * where.area.lines);
    if (output == nullptr) return nullptr;
    output->camera = camera;
    output->width = where.area.width;
    output->lines = where.area.lines;
    output->stride = stride;
    output->shown = output->segment = where.area;
    output->plane = where.plane;
    output->timestamp = where.timestamp;
    return output;
}

// Pictures come so often that it is told once in a while.
void tell_no_memory(const place &where) {
    constexpr std::uint32_t told_every = 10'000; // milliseconds
    static std::uint32_t told = timer_get_ticks() - told_every;
    if (timer_ticks_since(told) < told_every) return;
    told = timer_get_ticks();
    log_printf(LOG_DEBUG, "FSTO_DRV_CW: scale_enqueue dispbuff_alloc %d x %d FAILED\n",
               where.area.width, where.area.lines);
}

// Whether the segment may keep its picture. The cameras need memory more.
bool is_memory_left() {
    int all = 0;
    int used = 0;
    dispbuff_get_stats(&all, &used, nullptr);
    return used < all / 2;
}

// Remembers what the segment shows, and tells whoever follows it.
void note_shown(const raw_ref &picture, const place &where, const fsto_scale_info &info,
                std::uint32_t mode) {
    const bool is_kept = is_memory_left();
    fsto_scale_info info_before;
    std::uint32_t mode_before = 0;
    {
        const auto all = shared().lock();
        segment_state &segment = all->segments[where.segment];
        if (where.moment > segment.ended) {
            segment.picture = is_kept ? picture : nullptr;
            segment.where = where;
            segment.scaled_at = timer_get_ticks();
        }
        info_before = std::exchange(segment.info, info);
        mode_before = std::exchange(segment.mode, mode);
    }
    if (info_before.camera != info.camera || mode_before != mode)
        log_printf(LOG_DEBUG, "FSTO_DRV_CW: seg %d cam %d -> %d,  display_mode 0x%08X -> 0x%08X\n",
                   where.segment, info_before.camera, info.camera, mode_before, mode);
    if (info_before != info) tell_scale(where.segment, info);
}

int show(const raw_ref &picture, const place &where) {
    fsto_lens lens;
    {
        const auto all = shared().lock();
        const segment_state &segment = all->segments[where.segment];
        if (where.moment <= segment.ended) return FSTO_DONE;
        lens = segment.lens;
    }
    DISP_BUFF *const output = make_output(where, picture->camera);
    if (output == nullptr) {
        tell_no_memory(where);
        return FSTO_NOT_SHOWN;
    }
    fsto_scale_info info;
    if (fill_segment(*picture, where, lens, *output, info) != 0) {
        dispbuff_free(output, false);
        return FSTO_NOT_SHOWN;
    }
    const std::uint32_t mode = output->display_mode;
    if (display_enqueue(0, output, where.segment, DISPLAY_ANY_FIELD) != 0) return FSTO_NOT_SHOWN;
    note_shown(picture, where, info, mode);
    return FSTO_DONE;
}

int make_black(const place &where) {
    DISP_BUFF *const nothing = dispbuff_allocate_size(0);
    if (nothing == nullptr) {
        log_printf(LOG_DEBUG,
                   "FSTO_DRV_CW: Dispbuf allocate 0 fail (queue framestore clear seg %d)\n",
                   where.segment);
        return FSTO_NOT_SHOWN;
    }
    nothing->display_mode = DISPLAY_CLEAR;
    nothing->shown = nothing->segment = where.area;
    nothing->plane = where.plane; // what lies in front of it stays
    return display_enqueue(0, nothing, where.segment, DISPLAY_ANY_FIELD) == 0 ? FSTO_DONE
                                                                              : FSTO_NOT_SHOWN;
}

// ---------------------------------------------------------------- the task

void serve_jobs(std::intptr_t, void *) {
    for (;;) {
        job next = jobs.take();
        if (next.is_clear) next.status = make_black(next.where);
        if (next.picture != nullptr) {
            const int status = show(next.picture, next.where);
            if (next.from_decoder) next.status = status; // cameras have another one soon
        }
        complete(next);
    }
}

} // namespace

void post(job next) {
    jobs.add(std::move(next));
}

int start_scaling() {
    return create_task("FSTO_VECS", serve_jobs, 0, nullptr, 8192, 2) != nullptr ? 0 : -1;
}

} // namespace framestores
