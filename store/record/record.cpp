/*
 * Sets up one recorder for each of two domains and gives the rest of the unit access to them by
 * number. record_init() creates the recorders, then registers the callbacks that use them, and
 * leaves the slow reading of the drives to a task, which afterwards starts a task for each planned
 * domain. Pausing and shutdown reach those tasks as RECORD_CHANGED, pictures from elsewhere
 * through record_add(). Questions are answered from the recorders, whether their tasks run or not.
 */
#include "store/record/record.h"

#include "cameras/camfail/camfail.h"
#include "drives/manager/manager.h"
#include "drives/services/services.h"
#include "drives/setup/setup.h"
#include "runtime/assertions/assertions.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/timers/timers.h"
#include "store/profiles/profiles.h"
#include "store/protect/internal.h"
#include "store/record/recorder.h"
#include "store/record/restart.h"
#include "store/services/services.h"
#include "sysvars/clock/clock.h"
#include "sysvars/core/core.h"

#include <array>
#include <cstdio>
#include <memory>

namespace {

// Null until record_init() has filled them, which is why the functions for other services test for
// it.
std::array<std::unique_ptr<recorder>, rec_domains> recorders;
std::atomic<bool> is_paused{false};
os_sem ended; // by each task

// ---------------------------------------------------------------- the tasks

constexpr int stack_size = 16 * 1024;
constexpr int priority = 8;

void record_process(std::intptr_t, void *own) {
    // A recorder that can't run keeps its task until the unit stops or restarts. The end is posted
    // after either outcome, as stop_recording() counts on it.
    if (!static_cast<recorder *>(own)->run()) wait_for_restart();
    os_sem_post(&ended);
}

void start_domain(int domain) {
    recorder *const own = recorders.at(static_cast<std::size_t>(domain)).get();
    std::array<char, os_name_size> name{};
    std::snprintf(name.data(), name.size(), "VID_REC%d", domain + 1);
    if (create_task(name.data(), record_process, 0, own, stack_size, priority) == nullptr)
        system_error(103);
}

// Reading the realms of a new drive takes a while, for which nobody waits.
void start_recording(std::intptr_t, void *) {
    fs_init_realms(nullptr, !clock_is_set());
    // Bit 0 of the plan is the first domain: 1 starts that alone, 3 starts both.
    for (int domain = 0; domain < rec_domains; ++domain)
        if ((drv_record_plan().domains >> domain & 1) != 0) start_domain(domain);
}

// The drives are still there: what was recorded is closed.
std::intptr_t stop_recording(std::intptr_t value) {
    constexpr std::int64_t patience_seconds = 5;
    // The event goes out before the waiting, since a task that isn't woken may not notice in time
    // that it should end.
    record_set_event_flag(3, RECORD_CHANGED);
    // The semaphore counts ends and not whose they are, so there is one wait for each domain that
    // still holds a partition. Each wait is bounded: a stuck disk delays the shutdown by some
    // seconds, but doesn't prevent it.
    for (const auto &each : recorders)
        if (each->has_partition())
            os_sem_timedwait(&ended, patience_seconds * os_ticks_per_second());
    return value;
}

int skip_command(tn_session *) {
    log_printf(LOG_DEBUG, "RECORD: skip to next write file!\n");
    const int status = record_move_to_next_write_partition(1);
    std::fprintf(OS_THREAD_STDOUT_GET(), status == 0 ? "Skipped to next write file OK!\r\n"
                                                     : "Not recording, nothing skipped\r\n");
    return 0;
}

void count_second(std::uint32_t seconds, void *) {
    for (const auto &each : recorders) each->minute().next_second();
    // Replay looks for no key picture from long before, as one seems to be when the clock was set.
    static std::int64_t begin = 0;
    if (fs_clock_was_set(seconds, begin)) profile_record_key_pictures(~mask64{0});
}

// Each partition has to be decodable without the one before: that is soon overwritten where only
// this one is protected, and doesn't go with it to an archive of alarms.
void begin_videos_anew(const fs_partition_change &change) {
    profile_record_key_pictures(rec_domain_cameras(change.domain));
}

sv_mask recorded;

} // namespace

recorder *recorder_of(int domain) {
    return domain >= 0 && domain < rec_domains
               ? recorders.at(static_cast<std::size_t>(domain)).get()
               : nullptr;
}

void record_tell_cameras() {
    // A camera that fails may still be among those to record, but isn't shown as active. That is
    // why changes in camfail have to come here as well.
    recorded.set(record_cameras() & ~camfail_get_mask());
    sv_post_change("record_active");
}

void record_init() {
    OS_SEM_CREATE(&ended, "rec_end", 0);
    store_calls.drive_access = drive_mgr_access;
    drive_calls.has_recordings = fs_path_is_realm;
    // The recorders must exist before the callbacks below are registered: count_second() and
    // stop_recording() use them without a test for null.
    for (const rec_domain domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY}) {
        recorders.at(static_cast<std::size_t>(domain)) = std::make_unique<recorder>(domain);
        fs_domain_listener_add(begin_videos_anew, domain);
    }
    const sv_definition table[] = {
        {"record_active", SV_UNSIGNED | SV_INDEXED_WHOLE | SV_NO_STORE | SV_READ_ONLY, &recorded, 4,
         2, nullptr, "Mask of the cameras that are being recorded"},
    };
    sv_register(SV_SYSTEM, table);
    tn_cmd_add("SKIPWRITEFILE", skip_command,
               "Skip from the current write file to the next one\r\n");
    camfail_add_listener([](int, bool) { record_tell_cameras(); });
    record_alarms_init();
    record_monitor_start();
    timer_add_second_callback(count_second, nullptr, 0, "record");
    shutdown_hook_add(stop_recording);
    // Comes last, as the new task may run at once and needs the recorders and the hooks set above.
    create_task("FS_INIT", start_recording, 0, nullptr, stack_size, 10);
}

// ---------------------------------------------------------------- from other services

int record_add(rec_domain domain, const img_struct *img) {
    // One domain that takes the picture is enough for 0, and the others are still offered it.
    int result = -1;
    for (const auto &each : recorders)
        if (each != nullptr && (domain == REC_DOMAIN_ALL || each->domain() == domain) &&
            each->add(img) == 0)
            result = 0;
    return result;
}

void record_set_paused(bool paused) {
    log_printf(LOG_DEBUG, "RECORD: Paused set to %d\n", paused);
    // Stored before the event goes out, so that a task woken by it sees the new value.
    is_paused = paused;
    record_set_event_flag(3, RECORD_CHANGED);
}

bool record_is_paused() {
    return is_paused;
}

int record_move_to_next_write_partition(int number) {
    // Another number isn't refused, just logged; rec_domain_from_number() then picks the domain.
    if (number != 1 && number != 2)
        log_printf(LOG_DEBUG, "RECORD: record_move_to_next_write_partition illegal record domain, "
                              "forcing primary\n");
    recorder *const own = recorder_of(rec_domain_from_number(number));
    return own != nullptr ? own->move_on() : -1;
}

// Bit 0 is the first domain: 3 asks both, and a result of 1 says that only the first took the
// event.
std::uint32_t record_set_event_flag(std::uint32_t domains, std::uint32_t events) {
    std::uint32_t reached = 0;
    for (int domain = 0; domain < rec_domains; ++domain) {
        const std::uint32_t bit = 1U << domain;
        recorder *const own = recorder_of(domain);
        if ((domains & bit) != 0 && own != nullptr && own->signal(events)) reached |= bit;
    }
    return reached;
}

// ---------------------------------------------------------------- questions

std::uint32_t record_enabled_mask() {
    std::uint32_t running = 0;
    for (int domain = 0; domain < rec_domains; ++domain)
        if (recorder_of(domain) != nullptr && recorder_of(domain)->is_running())
            running |= 1U << domain;
    return running;
}

bool record_active() {
    return (record_enabled_mask() & 1) != 0;
}

// The union over the domains, so a camera that both record is one bit.
mask64 record_cameras() {
    mask64 cameras = 0;
    for (const auto &each : recorders)
        if (each != nullptr) cameras |= each->cameras();
    return cameras;
}

int record_camera_in_domain(int domain, int camera) {
    if (domain < 0 || domain >= rec_domains) {
        log_printf(LOG_DEBUG, "RECORD: illegal record domain index %d\n", domain);
        return -1;
    }
    // This says whether the camera belongs to the domain, not whether it is being recorded now.
    return mask64_test_bit(rec_domain_cameras(static_cast<rec_domain>(domain)),
                           static_cast<unsigned>(camera - 1))
               ? 1
               : 0;
}

record_minute record_last_minute(int domain) {
    recorder *const own = recorder_of(domain);
    // A domain that there isn't answers with zeros, just like one that stored nothing.
    return own != nullptr ? own->minute().get() : record_minute{};
}
