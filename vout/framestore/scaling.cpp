// The task "FSTO_VECS": scales pictures into their segments, one after the other.
#include "vout/framestore/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "vout/display/display.h"

#include <algorithm>
#include <utility>

namespace framestores {

namespace {

struct job_queue {
    os_guarded<std::deque<job>> jobs{"Vectors"};
    os_sem posted;
} queue;

visual_context context = 0;

// ---------------------------------------------------------------- places on the output

disp_area private_area_of(const place &where) {
    const fsto_zone &zone = where.private_area;
    if (zone.left == zone.right || zone.top == zone.bottom) return {};
    // Outwards, to whole pairs of pixels.
    const auto before = [](int thousandths, int size) { return thousandths * size / 1000 & ~1; };
    const auto behind = [](int thousandths, int size) {
        return ((thousandths * size + 999) / 1000 + 1) & ~1;
    };
    const disp_area &area = where.area;
    const int left = before(std::min(zone.left, zone.right), area.width);
    const int top = before(std::min(zone.top, zone.bottom), area.lines);
    return {.x = area.x + left,
            .y = area.y + top,
            .width = behind(std::max(zone.left, zone.right), area.width) - left,
            .lines = behind(std::max(zone.top, zone.bottom), area.lines) - top};
}

// Room for the segment's picture as the display takes it; null when the pool has none.
DISP_BUFF *make_output(const place &where) {
    const int stride = (2 * where.area.width + 15) & ~15;
    DISP_BUFF *const output =
        dispbuff_allocate_size(static_cast<std::size_t>(stride) * where.area.lines);
    if (output == nullptr) return nullptr;
    output->width = where.area.width;
    output->lines = where.area.lines;
    output->stride = stride;
    output->display_mode = DISPLAY_WINDOW;
    output->shown = output->segment = where.area;
    output->private_area = private_area_of(where);
    output->timestamp = where.timestamp;
    return output;
}

void make_black(const place &where) {
    DISP_BUFF *const nothing = dispbuff_allocate_size(0);
    if (nothing == nullptr) {
        log_printf(LOG_DEBUG,
                   "FSTO_DRV_CW: Dispbuf allocate 0 fail (queue framestore clear seg %d)\n",
                   where.segment);
        return;
    }
    nothing->display_mode = DISPLAY_WINDOW | DISPLAY_CLEAR;
    nothing->shown = nothing->segment = where.area;
    display_enqueue(0, nothing, where.segment, DISPLAY_ANY_FIELD);
}

// ---------------------------------------------------------------- the task

job take() {
    OS_SEM_WAIT(&queue.posted);
    const auto jobs = queue.jobs.lock();
    job next = std::move(jobs->front());
    jobs->pop_front();
    return next;
}

void serve_jobs(std::intptr_t, void *) {
    for (;;) {
        job next = take();
        if (next.picture != nullptr)
            next.status = show(next.picture, next.where);
        else if (next.is_clear)
            make_black(next.where);
        complete(next);
    }
}

} // namespace

int show(const raw_ref &picture, const place &where) {
    {
        const auto all = shared().lock();
        if (where.moment <= all->segments[where.segment].ended) return done;
    }
    DISP_BUFF *const output = make_output(where);
    if (output == nullptr) {
        log_printf(LOG_DEBUG, "FSTO_DRV_CW: scale_enqueue dispbuff_alloc %d x %d FAILED\n",
                   where.area.width, where.area.lines);
        return not_shown;
    }
    if (context == 0) context = visualContextCreate();
    const image_descriptor to =
        image_over(output->img_buff, output->width, output->lines, output->stride);
    if (image_scale(context, picture->image, to) != 0) {
        dispbuff_free(output, false);
        return not_shown;
    }
    return display_enqueue(0, output, where.segment, DISPLAY_ANY_FIELD) == 0 ? done : not_shown;
}

void post(job next) {
    queue.jobs.lock()->push_back(std::move(next));
    os_sem_post(&queue.posted);
}

int start_scaling() {
    if (OS_SEM_CREATE(&queue.posted, "Vectors", 0) != 0) {
        log_printf(LOG_DEBUG, "FSTO_DRV_CW: Vectors queue create fail\n");
        return -1;
    }
    return create_task("FSTO_VECS", serve_jobs, 0, nullptr, 8192, 2) != nullptr ? 0 : -1;
}

} // namespace framestores
