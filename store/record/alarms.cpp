// Recording for a reason: single pictures at once, and cameras that record with their event
// profile.
#include "capture/pretrig/pretrig.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "store/profiles/profiles.h"
#include "store/record/recorder.h"
#include "sysvars/core/core.h"

#include <numeric>

namespace {

// Beside those of alarm_mask_kind, what others set with sys_set_cam_mask.
enum own_kinds : int { TIMED_CAMERAS = 4, SYNCHRONOUS_CAMERAS = 5, KINDS = 6 };

// A camera may have its event for several reasons at once, so each kind keeps its own mask. `all`
// is the union of `kinds`, and set_mask() changes both under one lock.
struct alarm_masks {
    std::array<mask64, KINDS> kinds{};
    mask64 all = 0;
};
os_guarded<alarm_masks> &masks() {
    static os_guarded<alarm_masks> the_masks("alm_masks");
    return the_masks;
}

// `camera` counts from 1. A start also archives what was captured before the event; a stop needs
// just the profile.
void set_event(int camera, bool on) {
    log_printf(LOG_DEBUG, "RECORD: alarm mask changed - %s event on cam %d\n",
               on ? "Start" : "Stop", camera);
    profile_set_event(camera, on);
    if (on) pretrig_archive(camera);
}

// Cameras are told only when the union changes for them. With inputs at 6 and motion at 2, inputs
// going to 0 takes the union from 6 to 2: camera 3 loses its event, while camera 2 keeps it for
// the motion.
void set_mask(mask64 cameras, int kind) {
    mask64 changed = 0;
    {
        const auto known = masks().lock();
        known->kinds.at(static_cast<std::size_t>(kind)) = cameras;
        const mask64 all =
            std::accumulate(known->kinds.begin(), known->kinds.end(), mask64{0}, std::bit_or<>());
        changed = all ^ known->all;
        known->all = all;
        // The lock is still held here, so that two masks changing at once reach the profiles in
        // the same order as they reach `all`.
        for (unsigned index = 0; index < profile_cameras; ++index)
            if (mask64_test_bit(changed, index))
                set_event(static_cast<int>(index) + 1, mask64_test_bit(all, index));
    }
    // 3 stands for both domains, whose tasks then look again at what to record.
    if (changed != 0) record_set_event_flag(3, RECORD_CHANGED);
}

bool may_be_recorded(int camera) {
    const mask64 cameras = rec_domain_cameras(REC_DOMAIN_PRIMARY) & safe_config.live_cameras.get();
    // The camera is tested first, since 0 would give an index far beyond the mask.
    return camera > 0 && mask64_test_bit(cameras, static_cast<unsigned>(camera - 1));
}

int is_recorded(int camera) { // from 0
    return mask64_test_bit(record_cameras(), static_cast<unsigned>(camera)) ? 1 : 0;
}

constexpr sys_recording_calls calls = {
    .evaluate_cameras =
        [] {
            set_mask(safe_config.timer_recording.get(), TIMED_CAMERAS);
            set_mask(safe_config.second_recording.get(), SYNCHRONOUS_CAMERAS);
        },
    .record_mode = [](int camera) { return profile_is_event(camera + 1) ? 1 : 0; },
    .timer_active = is_recorded,
    .timer_mode = is_recorded,
};

} // namespace

mask64 record_alarm_cameras() {
    return masks().lock()->all;
}

void record_alarms_init() {
    sys_set_recording_calls(&calls);
    // The configured masks apply from the start, not just from their next change.
    calls.evaluate_cameras();
}

void as_alarm_mask_changed(mask64 cameras, int kind) {
    log_printf(LOG_DEBUG, "RECORD: as_alarm_mask_changed - 0x%016llX, %d\n",
               static_cast<unsigned long long>(cameras), kind);
    // Kinds 4 and 5 belong to the system variables, so a caller can't overwrite them from here;
    // anything beyond would make at() throw.
    if (kind >= ALARM_MASK_MOTION && kind <= ALARM_MASK_SCRIPTS) set_mask(cameras, kind);
}

void async_record(int camera, std::string_view resolution, std::string_view text, const char *file,
                  int line) {
    log_printf(LOG_DEBUG, "RECORD: async_record() called from %s:%d\n", file, line);
    recorder *const primary = recorder_of(REC_DOMAIN_PRIMARY);
    if (primary == nullptr || !primary->is_running()) return;
    if (!may_be_recorded(camera)) {
        log_printf(LOG_DEBUG, "RECORD: Async request on non-enabled camera %d\n", camera);
        return;
    }
    // Whoever wants a picture at once has an event.
    const int code = stricmp(resolution, "REC") == 0
                         ? profile_get_record_param(PROFILE_RESOLUTION, camera - 1, 1)
                         : imgrequest_resolution_code(resolution, false, camera);
    primary->take_picture(camera, code, text);
}
