// Whether pictures keep coming. A unit that should record and doesn't restarts, as a last resort.
#include "board/systemstate/systemstate.h"
#include "cameras/camfail/camfail.h"
#include "fs/api/api.h"
#include "runtime/assertions/assertions.h"
#include "runtime/errorlog/errorlog.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/profiles/profiles.h"
#include "store/record/recorder.h"
#include "store/record/restart.h"
#include "sysvars/core/core.h"
#include "sysvars/errlog/errlog.h"

#include <algorithm>
#include <map>
#include <string>
#include <utility>

namespace {

constexpr int check_seconds = 60;
constexpr std::uint32_t not_recording = 0x40; // as a system exception

sv_int minutes_to_restart{-1};

// Cameras that come over the network may be silent for reasons that a restart doesn't mend.
mask64 own_cameras() {
    mask64 own = 0;
    for (unsigned index = 0; index < most_cameras; ++index)
        if (safe_config.camera_types[index] <= 2) mask64_set_bit(own, index);
    return own;
}

void restart() {
    for (int domain = 0; domain < rec_domains; ++domain)
        if (recorder_of(domain)->is_running()) recorder_of(domain)->log_state();
    system_exception(not_recording);
}

// Cameras whose pictures should have come and haven't. The first time they are told. The second
// time the unit restarts when nothing at all is heard of them: what fails for a reason would fail
// again.
void check_cameras(const recorder &one, mask64 &told) {
    const mask64 silent = one.silent_cameras() & own_cameras() & ~camfail_get_mask();
    const mask64 known = std::exchange(told, silent);
    if (silent == 0) return;
    const std::string list = mask64_to_list_string(silent);
    const int domain = rec_domain_number(one.domain());
    if ((silent & ~known) != 0) {
        log_printf(LOG_DEBUG,
                   "RECORD: recording stopped on cameras %s, domain %d, test again before "
                   "restarting\n",
                   list.c_str(), domain);
        critical_system_warning(("Warning: Recording stopped on some cameras " + list).c_str());
    } else if ((silent & one.stuck_cameras()) != 0) {
        log_printf(LOG_ERROR, "Cameras not recording: %s, domain %d\n", list.c_str(), domain);
        restart();
    }
}

// Pictures come, but none can be stored although there are partitions.
void check_progress(const recorder::counts &minute) {
    log_printf(LOG_DEBUG, "RECORD: picture count %d, fail count %d, lost %d\n", minute.stored,
               minute.failed, minute.lost);
    if (minute.lost == 0 || minute.stored > 0) return;
    log_printf(LOG_ERROR, "RECORD: No pictures recorded, system exception (1)\n");
    restart();
}

bool has_place(rec_domain domain) {
    return std::ranges::any_of(fs_list_realms(), [=](const fs_realm_record &each) {
        return !each.path.empty() && each.domain == domain;
    });
}

// Cameras should be recorded, and there is no partition for them. Who waited before does so until
// something is stored: there may be a minute in which nothing was tried.
bool waits_for_room(const recorder &one, const recorder::counts &minute, bool has_waited) {
    const bool has_none = fs_domain_partitions(one.domain()) == 0;
    if (one.is_running())
        return one.cameras() != 0 &&
               (has_none || (minute.stored == 0 && (has_waited || minute.without_room > 0)));
    return has_none && has_place(one.domain()) &&
           (profile_recorded_cameras() & rec_domain_cameras(one.domain())) != 0;
}

// Whoever relies on the recordings hears that there is no room for them: once, until there is.
// Every drive that was recorded on is gone: at once. One that was missing at the start may be
// checked just now, or come late.
struct room_watch {
    int minutes = 0;
    bool is_told = false;
};
void check_room(const recorder &one, const recorder::counts &minute, room_watch &watch) {
    if (!waits_for_room(one, minute, watch.minutes > 0)) {
        watch = {};
        return;
    }
    const bool has_lost_all = one.is_running() && fs_domain_partitions(one.domain()) == 0;
    if (++watch.minutes < (has_lost_all ? 1 : 5) || std::exchange(watch.is_told, true)) return;
    critical_system_warning("Warning: Nothing is recorded, no drive can be used");
}

// The others go on, but hold less, and what it keeps can't be found. It may be checked just now, or
// somebody exchanges it.
void check_drives() {
    constexpr int patience = 5; // minutes
    static std::map<std::string, int> away;
    const auto mounts = fs_get_mount_list();
    std::map<std::string, int> now;
    for (const fs_realm_record &each : fs_list_realms())
        if (!each.path.empty() && !each.is_removed &&
            std::ranges::none_of(mounts, [&](const fs_mount_record &mount) {
                return stricmp(mount.mount_point, each.drive) == 0;
            }))
            now[each.drive] = away[each.drive] + 1;
    for (const auto &[drive, minutes] : now)
        if (minutes == patience)
            errlog_printf("Recordings: %s is missing, which keeps video", drive.c_str());
    away = std::move(now);
}

void check(std::uint32_t, void *) {
    static int seconds = 0;
    static std::array<mask64, rec_domains> told{};
    static std::array<room_watch, rec_domains> rooms{};
    if (++seconds % check_seconds != 0 || system_up_state() != SYSTEM_UP) return;
    check_drives();
    for (int domain = 0; domain < rec_domains; ++domain) {
        recorder *const one = recorder_of(domain);
        if (record_is_paused()) continue;
        const recorder::counts minute = one->take_counts();
        if (one->is_running()) {
            check_cameras(*one, told.at(static_cast<std::size_t>(domain)));
            check_progress(minute);
        }
        check_room(*one, minute, rooms.at(static_cast<std::size_t>(domain)));
    }
}

} // namespace

void record_monitor_start() {
    const sv_definition table[] = {
        {"record_fail_reboot_counter", SV_SIGNED | SV_NO_STORE | SV_READ_ONLY, &minutes_to_restart,
         4, 1, nullptr, "Minutes until the unit restarts since it can't record; -1: it needn't"},
    };
    sv_register(SV_SYSTEM, table);
    timer_add_second_callback(check, nullptr, 0, "record");
}

void wait_for_restart() {
    constexpr int minutes = 15;
    const auto sleep_minute = [] { OS_SLEEP(60 * os_ticks_per_second()); };
    while (system_up_state() != SYSTEM_STOPPING && profile_recorded_cameras() == 0) {
        log_printf(LOG_DEBUG, "RECORD: system not configured to record...\n");
        sleep_minute();
    }
    for (int left = minutes; system_up_state() != SYSTEM_STOPPING; sleep_minute()) {
        minutes_to_restart = left;
        sv_post_change("record_fail_reboot_counter");
        if (record_is_paused()) continue;
        if (left == 0) {
            log_printf(LOG_ERROR, "RECORD: No pictures recorded, system exception (no codecs)\n");
            return system_exception(not_recording);
        }
        log_printf(LOG_ERROR, "RECORD: No pictures recorded, restart in %d minutes\n", left--);
    }
    minutes_to_restart = -1;
}
