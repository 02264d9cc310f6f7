#include "basic/statements/pictures.h"

#include "basic/errors/errors.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "store/snapshots/snapshots.h"

#include <deque>

namespace {

constexpr std::size_t most_waiting = 64;

struct waiting_pictures {
    std::deque<wanted_picture> list;
    bool has_task = false;
};
os_guarded<waiting_pictures> waiting{"al_pic"};
os_sem news;

void record_pic_task(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "BAS_VID: collect/compress/record task started\n");
    for (;;) {
        OS_SEM_WAIT(&news);
        wanted_picture next;
        {
            const auto pictures = waiting.lock();
            next = std::move(pictures->list.front());
            pictures->list.pop_front();
        }
        log_printf(LOG_DEBUG, "BAS_VID: record_pic_task: %d,%s,%s,%s\n", next.camera,
                   next.file.c_str(), next.resolution.c_str(), next.title.c_str());
        if (record_alarm_pic_capture(next.camera, next.file, next.resolution, next.title) != 0)
            log_printf(LOG_ERROR, "BAS_VID: no picture of camera %d in %s\n", next.camera,
                       next.file.c_str());
    }
}

} // namespace

void picture_take(wanted_picture wanted) {
    const auto pictures = waiting.lock();
    if (!pictures->has_task) {
        OS_SEM_CREATE(&news, "al_pic", 0);
        pictures->has_task =
            create_task("pic_task", record_pic_task, 0, nullptr, 16384, 10) != nullptr;
        if (!pictures->has_task) bas_error("Couldn't launch collect/compress/record file task");
    }
    if (pictures->list.size() >= most_waiting) {
        log_printf(LOG_DEBUG, "BAS_VID: too many pictures are waited for: %s is left out\n",
                   wanted.file.c_str());
        return;
    }
    pictures->list.push_back(std::move(wanted));
    os_sem_post(&news);
}
