/*
 * Runs the work on shared disks as jobs, one after another, on a single task. aoe_post queues a
 * job by its due time and wakes the task, which saves the table after each. Devices and texts are
 * watched only once the table is loaded, and their callbacks just post jobs. aoe_ask waits for its
 * job, so it must not be called from the task itself: the job could never start.
 */
#include "drives/aoemon/monitor.h"

#include "drives/aoe/aoe.h"
#include "drives/aoemon/commands.h"
#include "drives/setup/setup.h"
#include "fs/devices/devices.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"

#include <map>
#include <memory>
#include <mutex>

namespace {

struct {
    std::mutex lock;
    // Jobs due at the same time keep the order in which they were posted.
    std::multimap<std::int64_t, std::function<void()>> waiting; // by the time of the kernel's clock
    os_sem news;
} jobs;

std::function<void()> take_job() {
    for (;;) {
        std::int64_t left = kernel::forever;
        {
            const std::lock_guard hold(jobs.lock);
            const auto next = jobs.waiting.begin();
            if (next != jobs.waiting.end()) {
                left = next->first - kernel::now_ms();
                // Taken out under the lock but run after it is released, so a job can post others.
                if (left <= 0) return jobs.waiting.extract(next).mapped();
            }
        }
        // Rounded up, so as not to wake too early: 25 ms at 10 ms a tick would be 3 ticks. A new
        // job ends the wait, and the loop looks again for the earliest.
        os_sem_timedwait(&jobs.news, left < 0 ? left : left / kernel::ms_per_tick + 1);
    }
}

void monitor_task(std::intptr_t, void *) {
    for (;;) {
        take_job()();
        aoe_save_table();
    }
}

// Before anything else; again when the application drive can't be read yet.
void load_table() {
    constexpr int retry_ms = 5000;
    if (!aoe_load_table()) return aoe_post(load_table, retry_ms);
    fs_device_monitor(
        [](const fs_device_record &device, bool arrived) {
            if (!device.parent.empty()) return;
            aoe_post([name = device.name, arrived] {
                log_printf(LOG_DEBUG, "AOE_MON: Physical device %s %s\n", name.c_str(),
                           arrived ? "installed" : "removed");
                if (arrived)
                    aoe_check_disk(name, true);
                else
                    aoe_disk_went(name);
            });
        },
        FS_TYPE_DISK | aoe_attachment, true);
    aoe_post(aoe_watch_disks);
    aoe_watch_strings(
        [](const std::string &device) { aoe_post([device] { aoe_check_disk(device, false); }); });
}

} // namespace

void aoe_post(std::function<void()> work, int after_ms) {
    {
        const std::lock_guard hold(jobs.lock);
        jobs.waiting.emplace(kernel::now_ms() + after_ms, std::move(work));
    }
    os_sem_post(&jobs.news);
}

int aoe_ask(std::function<int()> work) {
    struct answer {
        int result = 0;
        kernel::semaphore is_there{0};
    };
    const auto shared = std::make_shared<answer>(); // the caller may be cancelled
    aoe_post([work = std::move(work), shared] {
        shared->result = work();
        // Saved before the caller goes on, not only afterwards by monitor_task.
        aoe_save_table();
        shared->is_there.post();
    });
    shared->is_there.wait();
    return shared->result;
}

void aoe_mon_init() {
    // Has to exist before the first aoe_post; jobs posted before the task starts wait in the
    // queue.
    OS_SEM_CREATE(&jobs.news, "AOE_MON", 0);
    aoe_create_settings();
    aoe_add_commands();
    aoe_post(load_table);
    drv_on_application_drive([] { aoe_post(aoe_look_at_new_drive); });
    if (create_task("AOE_MON", monitor_task, 0, nullptr, 32 * 1024, 8) == nullptr)
        log_printf(LOG_ERROR, "AOE_MON: the task can't be created\n");
}
