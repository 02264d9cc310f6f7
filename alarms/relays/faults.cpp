// Global outputs that tell of the unit's own failures.
#include "alarms/relays/internal.h"

#include "board/bootwords/bootwords.h"
#include "cameras/camfail/camfail.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"
#include "store/services/services.h"
#include "sysvars/registry/sysvars.h"

#include <map>
#include <string>
#include <utility>

namespace relays {

namespace {

sv_word failed_drives{0};

// Who has silenced a buzzer isn't called again by what comes and goes: it is news an hour after it
// failed last.
bool is_news(const std::string &what) {
    constexpr std::uint64_t hour = 3'600'000;
    static os_guarded<std::map<std::string, std::uint64_t>> failures("grelay_news");
    const std::uint64_t now = timer_get_ticks64();
    const auto known = failures.lock();
    const auto [last, is_first] = known->try_emplace(what, now);
    return now - std::exchange(last->second, now) >= hour || is_first;
}

// Restarts don't make a failed drive whole: its relay stays on until somebody has seen to it.
void forget_drives(const sv_change &) {
    failed_drives = 0;
    boot_counter_take(BOOT_COUNTER_EVENTS);
    grelay_set(GRELAY_DRIVE_FAULT, false);
}

void note_failed_drive(const char *path) {
    boot_counter_increment(BOOT_COUNTER_EVENTS);
    ++failed_drives;
    grelay_set(GRELAY_DRIVE_FAULT, true, is_news(path));
    sv_post_change("sticky_drive_fail");
}

} // namespace

void follow_cameras(int newly_failed) {
    const mask64 failed = camfail_get_mask();
    const bool is_new = newly_failed > 0 &&
                        mask64_test_bit(failed, static_cast<unsigned>(newly_failed - 1)) &&
                        is_news("camera " + std::to_string(newly_failed));
    grelay_set(GRELAY_FAULT, failed != 0, is_new);
}

void create_fault_settings() {
    const sv_definition row[] = {
        {"sticky_drive_fail", SV_UNSIGNED | SV_NO_STORE, &failed_drives, 4, 1, forget_drives,
         "How many drives have failed, also before a restart, until this is set"}};
    sv_register(SV_SYSTEM, row);
}

void watch_faults() {
    failed_drives = boot_word_read(BOOT_WORD_COUNTERS) >> 8 & 0xff;
    grelay_set(GRELAY_DRIVE_FAULT, failed_drives != 0);
    grelay_set(GRELAY_NO_HEALTH, true); // until the watchdog has found it
    store_calls.drive_failed = note_failed_drive;
    camfail_add_listener([](int camera, bool failed) { follow_cameras(failed ? camera : 0); });
}

} // namespace relays
