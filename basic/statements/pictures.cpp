#include "basic/statements/pictures.h"

#include "basic/errors/errors.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/sync/task_queue.h"
#include "store/snapshots/snapshots.h"

namespace {

constexpr std::size_t most_waiting = 64;

task_queue<wanted_picture> waiting("al_pic", most_waiting);
os_guarded<bool> has_task("al_pic");

void record_pic_task(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "BAS_VID: collect/compress/record task started\n");
    for (;;) {
        const wanted_picture next = waiting.take();
        log_printf(LOG_DEBUG, "BAS_VID: record_pic_task: %d,%s,%s,%s\n", next.camera,
                   next.file.c_str(), next.resolution.c_str(), next.title.c_str());
        if (record_alarm_pic_capture(next.camera, next.file, next.resolution, next.title) != 0)
            log_printf(LOG_ERROR, "BAS_VID: no picture of camera %d in %s\n", next.camera,
                       next.file.c_str());
    }
}

} // namespace

void picture_take(wanted_picture wanted) {
    {
        const auto runs = has_task.lock();
        if (!*runs)
            *runs = create_task("pic_task", record_pic_task, 0, nullptr, 16384, 10) != nullptr;
        if (!*runs) bas_error("Couldn't launch collect/compress/record file task");
    }
    if (!waiting.add(std::move(wanted)))
        log_printf(LOG_DEBUG, "BAS_VID: too many pictures are waited for: %s is left out\n",
                   wanted.file.c_str());
}
