#include "cameras/camfail/camfail.h"

#include "board/bootwords/bootwords.h"
#include "board/hwconfig/hwconfig.h"
#include "cameras/detect/cam_detect.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "sysvars/sysevents/sysevents.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <vector>

camfail_services camfail_calls;

namespace {

struct camera_record {
    int fail_count = 2; // the first failure after the start counts at once
    int restore_count = 0;
    std::uint32_t last_fail = 0; // 0: never
};

struct failure_table {
    std::array<camera_record, most_cameras> cameras;
    mask64 detected = 0;
};
os_guarded<failure_table> failures("CAMFAIL");

std::atomic<mask64> failed_cameras{0};
sv_int detection_is_disabled{0};
sv_mask buzzing_cameras;   // "cam_fail_buzzer"
sv_int excludes_failed{0}; // "exclude_failed_cams"
os_guarded<std::vector<camfail_listener>> listeners("CAMFAIL_L");

bool is_failed(int index) {
    return mask64_test_bit(failed_cameras, static_cast<unsigned>(index));
}

// ---------------------------------------------------------------- what is told

const char *failed_list() {
    static thread_local std::array<char, 80> text;
    mask64_to_list_string_n(text.data(), camfail_get_mask(), text.size());
    return text.data();
}

const char *failed_mask() {
    static thread_local std::array<char, 20> text;
    std::snprintf(text.data(), text.size(), "%016llX",
                  static_cast<unsigned long long>(camfail_get_mask()));
    return text.data();
}

void give_present(std::uint32_t *words, int) {
    mask64 present = 0;
    for (int camera = 1; camera <= most_cameras; ++camera)
        if (cam_detect_status(camera) == CAM_PRESENT) present |= mask64{1} << (camera - 1);
    words[0] = static_cast<std::uint32_t>(present);
    words[1] = static_cast<std::uint32_t>(present >> 32);
}

void tell(int index, bool failed) {
    if (failed) boot_merge_sticky_cam_fail(mask64{1} << index); // for whoever comes after a restart
    for (const char *name : {"cam_fail", "cam_fail_mask", "cam_fail_string"}) sv_post_change(name);
    sysevent_post(sysevent_kind::camera_fail, index, 0, failed ? 1 : 0);
    camfail_calls.count(failed);
    camfail_calls.signal_output(index, failed);
    const std::vector<camfail_listener> all = *listeners.lock();
    for (const camfail_listener each : all) each(index + 1, failed);
}

// ---------------------------------------------------------------- cameras that are switched on

void switch_on(mask64 cameras) {
    const mask64 live = safe_config.live_cameras.get();
    if ((live | cameras) != live) vidfncs_set_live_cameras(live | cameras);
}

// A camera that somebody connects needn't be switched on by hand.
void failhand_detect(int camera, bool detected, const char *message, const char *reporter) {
    const auto bit = static_cast<unsigned>(camera - 1);
    {
        const auto table = failures.lock();
        detected ? mask64_set_bit(table->detected, bit) : mask64_clear_bit(table->detected, bit);
    }
    log_printf(LOG_DEBUG, "FAILHAND: failhand_detect, %sprocess %s reported camera %d: %s\n",
               detected ? " " : "", reporter, camera, message);
    if (!detected || detection_is_disabled != 0 || vidfncs_camera_mode(camera) == CAMERA_IP ||
        mask64_test_bit(safe_config.live_cameras.get(), bit))
        return;
    log_printf(LOG_DEBUG, "FAILHAND: Camera not enabled, enable it now\n");
    switch_on(mask64{1} << bit);
}

void detection_changed(const sv_change &) {
    if (detection_is_disabled != 0) return;
    const mask64 detected = failures.lock()->detected; // the lock isn't held while it is applied
    switch_on(detected);
}

// ---------------------------------------------------------------- reports

struct verdict {
    bool has_changed = false;
    bool detected = false;
    const char *message = nullptr; // null: nothing to say
};

// Of a camera in the network its own service knows best.
bool needs_no_proof(int index) {
    return vidfncs_camera_mode(index + 1) > CAMERA_ON;
}

verdict note_failure(camera_record &camera, int index) {
    constexpr std::uint32_t least_fail_period = 2;
    const std::uint32_t now = timer_wall_seconds();
    camera.last_fail = camera.last_fail == 0 ? now - least_fail_period : now;
    camera.restore_count = 0;
    if (is_failed(index)) return {};
    if (++camera.fail_count <= 0 && !needs_no_proof(index))
        return {.detected = true, .message = "failed, not reached min fail count, check again"};
    camera.fail_count = 0;
    failed_cameras |= mask64{1} << index;
    return {.has_changed = true, .message = "exceeded min fail count"};
}

verdict note_success(camera_record &camera, int index) {
    camera.fail_count = 0;
    if (!is_failed(index)) return {};
    const std::uint32_t now = timer_wall_seconds();
    if (now >= camera.last_fail && now <= camera.last_fail + 1)
        return {.message = "restored during minimum cam fail period, still marked as failed"};
    if (camera.restore_count++ < 0 && !needs_no_proof(index))
        return {.message = "pulse extension expired, wait for double knock"};
    camera.restore_count = 0;
    failed_cameras &= ~(mask64{1} << index);
    return {.has_changed = true,
            .detected = true,
            .message = "restored, detected twice after minimum cam fail period"};
}

} // namespace

void camfail_set_state(int index, bool failed, const char *reporter) {
    if (index < 0 || index >= sys_camera_count()) return;
    const verdict now = [&] {
        const auto table = failures.lock();
        camera_record &camera = table->cameras.at(static_cast<std::size_t>(index));
        return failed ? note_failure(camera, index) : note_success(camera, index);
    }();
    if (now.message != nullptr && !(now.has_changed && needs_no_proof(index)))
        failhand_detect(index + 1, now.detected, now.message, reporter);
    if (now.has_changed) tell(index, failed);
}

mask64 camfail_get_mask() {
    return failed_cameras & sys_nonlive_cam_mask();
}

const char *camfail_reason(std::uint32_t flags) {
    constexpr const char *reasons[] = {"Camera OK",        "presel signal check", "signal check",
                                       "Vsync timeout",    "Compress timeout",    "Cam Detect Task",
                                       "unknown reason 6", "unknown reason 7"};
    return reasons[flags & 7];
}

void camfail_add_listener(camfail_listener listener) {
    listeners.lock()->push_back(listener);
}

// ---------------------------------------------------------------- the start

void camfail_init() {
    constexpr int shown = SV_F_STRING | SV_NO_STORE | SV_READ_ONLY;
    static const sv_definition table[] = {
        {"cam_fail", shown, sv_function(failed_list), 80, 1, nullptr,
         "The cameras that have failed, as a list: 1-3,7"},
        {"cam_fail_mask", shown, sv_function(failed_mask), 20, 1, nullptr,
         "The same as 16 digits in hex, camera 1 in the lowest bit"},
        {"cam_fail_string", shown, sv_function(failed_mask), 20, 1, nullptr,
         "Another name of cam_fail_mask"},
        {"cam_ana_present_mask", SV_F_ARRAY | SV_NO_STORE | SV_READ_ONLY | SV_INDEXED,
         sv_function(give_present), 4, 2, nullptr,
         "Mask of the cameras that are plugged into the unit and give a signal"},
        {"cam_fail_buzzer", SV_UNSIGNED | SV_INDEXED_WHOLE | SV_NOT_BUILT, &buzzing_cameras, 4, 2,
         nullptr, "Mask of the cameras whose failures sound the buzzer"},
        {"exclude_failed_cams", SV_SIGNED | SV_NOT_BUILT, &excludes_failed, 4, 1, nullptr,
         "Leaves out cameras that have failed"},
        {"disable_cam_detect", SV_SIGNED, &detection_is_disabled, 4, 1, detection_changed,
         "0: a camera that is found working is switched on by itself; 1: it isn't, and a cut cable "
         "at the unit's own inputs no longer shows in cam_fail"},
    };
    sv_register(SV_SYSTEM, table);
}

void failhand_start() {
    const auto report = [](int camera, cam_detect_state state) {
        if (state == CAM_UNKNOWN || detection_is_disabled != 0) return;
        camfail_set_state(camera - 1, state == CAM_FAILED, "CAM_DTCT_TASK");
    };
    if (cam_detect_register(report, 1) != 0) {
        log_printf(LOG_ERROR, "FAILHAND: callback attach failed\n");
        return;
    }
    // What was found before.
    for (int camera = 1; camera <= get_num_cameras(); ++camera)
        if (const int state = cam_detect_status(camera); state != CAM_UNKNOWN)
            camfail_set_state(camera - 1, state == CAM_FAILED, "INIT");
}
