// The control's thread. By day the iris keeps the brightness; when it is fully open and the picture
// stays dark, gain or exposure take over, until there is light again.
#include "cameras/lens/internal.h"
#include "cameras/lens/lens.h"

#include "board/hwconfig/hwconfig.h"
#include "board/systemstate/systemstate.h"
#include "cameras/frontend/drivers.h"
#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace lens {

namespace {

constexpr int open_fast = 255;

// In iris and software_gain the control acts on every pass; in the other three it only watches the
// sensor, once a second.
enum class state { fixed, iris, software_gain, sensor_gain, sensor_exposure };

// Touched on the control's thread only, so it has no lock; what others may read is copied into
// `set`.
struct {
    state now = state::fixed;
    int offset = 100; // of the iris's drive; follows the lens
    bool learned = false;
    int software_gain = 0;
    int gain = 0; // by which day and night are told apart
    int brightness_before = -1;
    lasting stays_steady, stays_dark, stays_bright;
    std::uint32_t last_second = 0;
    int speed = -1;
} control;

// Levels go from 0 to 255. Far beyond, it makes no difference where a setting lies.
int level(const sv_int &setting) {
    return std::clamp(setting.load(), -10'000, 10'000);
}

void note_gain(int gain) {
    control.gain = gain;
    set.sensor_gain = gain;
}

// The times begin anew because darkness noted before an earlier switch would otherwise count as
// having lasted ever since, and the next dark pass would switch at once.
void enter(state next) {
    control.now = next;
    control.stays_steady.begin_anew();
    control.stays_dark.begin_anew();
    control.stays_bright.begin_anew();
}

void tell(const char *what, int brightness) {
    if (set.debug != 0)
        log_printf(LOG_DEBUG, "AUTOIRIS_DRV: %s act=%d tgt=%d gain=%d offset=%d\n", what,
                   brightness, level(set.brightness), control.gain, control.offset);
}

// ---------------------------------------------------------------- changes of state

void hold_lens() {
    drive_iris(open_fast, control.learned);
    operations()->lens_fixed();
    enter(state::fixed);
}

void use_iris() {
    operations()->lens_auto();
    operations()->set_gain(0);
    control.software_gain = 0;
    note_gain(0);
    // With the defaults 30 and 130 the offset starts in the middle, at 80, and correct_offset
    // moves it from there.
    control.offset = (level(set.lens_open) + level(set.lens_close)) / 2;
    enter(state::iris);
    tell("IRISMODE", control.brightness_before);
}

void use_gain() {
    drive_iris(open_fast, control.learned);
    control.software_gain = 0;
    switch (operations()->when_open) {
    case autoiris_ops::CONTROL_SETS_GAIN: enter(state::software_gain); break;
    case autoiris_ops::SENSOR_SETS_GAIN:
        operations()->lens_fixed();
        enter(state::sensor_gain);
        break;
    case autoiris_ops::SENSOR_SETS_EXPOSURE:
        operations()->lens_fixed();
        enter(state::sensor_exposure);
        break;
    }
    tell("GAINMODE", control.brightness_before);
    OS_SLEEP(10);
}

// ---------------------------------------------------------------- the states

// The lens moves by itself to where this drive keeps it; what is left of the difference goes into
// the offset, little by little.
void correct_offset(int brightness, int drive) {
    const int difference = std::abs(brightness - level(set.brightness));
    // Only half of the difference is taken at a time. At brightness 60 and target 45 the step is
    // 7: an offset of 80 becomes 87, the drive sinks by 7 and the iris closes a little.
    const int step = brightness < set.brightness ? -difference / 2 : difference / 2;
    // The upper bound is kept from falling below the lower one, which std::clamp requires, even if
    // cam_lens_close is set below cam_lens_open.
    control.offset = std::clamp(control.offset + step, level(set.lens_open),
                                std::max(level(set.lens_open), level(set.lens_close)));
    if (set.lens_autocal == 0) return;
    // cam_lens_offset approaches the drive that holds a steady picture. A difference of 20 first
    // moves it by 5; once within 5 it counts as learned until the next start, and from then on it
    // moves by 1 at a time.
    const int error = drive - level(set.lens_offset);
    if (std::abs(error) <= 5)
        control.learned = true;
    else
        set.lens_offset += control.learned ? (error > 0 ? 1 : -1) : error / 4;
}

void dump(int brightness, int drive) {
    std::FILE *const file = posix::fopen("/mdd0/lens.txt", "w");
    if (file == nullptr) return;
    std::fprintf(file, "A%02X T%02X P%02X O%02X\r\n", brightness, level(set.brightness), drive,
                 control.offset);
    std::fclose(file);
}

void control_iris(int brightness) {
    const int target = level(set.brightness);
    // Each level of brightness takes one from the drive. With target 45 and offset 110, brightness
    // 45 gives 255 - 45 - 65 = 145, and brightness 60 gives 130, which closes the iris further.
    const int drive =
        std::clamp(255 - std::min(brightness, 255) - (control.offset - target), 0, 255);
    drive_iris(drive, control.learned);
    if (set.dumps) dump(brightness, drive);
    const bool is_steady = std::abs(brightness - control.brightness_before) <= 2;
    if (control.stays_steady.holds_for(is_steady,
                                       static_cast<std::uint32_t>(set.lens_tcal) * 1000)) {
        // Without this the condition would go on holding, and the offset would be corrected on
        // every steady pass instead of once in cam_lens_tcal seconds.
        control.stays_steady.begin_anew();
        correct_offset(brightness, drive);
    }
    constexpr std::uint32_t dark_ms = 5000;
    const bool is_dark = control.stays_dark.holds_for(brightness < target - 10, dark_ms);
    // The offset has sunk to its lower limit and the picture is still more than 5 too dark, so no
    // correction is left. This counts at once; darkness that merely lasts counts only after
    // cam_lens_offset is learned.
    const bool is_open =
        control.offset <= set.lens_open && std::abs(brightness - target) > 5 && brightness < target;
    if ((control.learned && is_dark) || is_open) use_gain();
}

void control_gain(int brightness) {
    constexpr int most_gain = 7000;
    const int difference = std::abs(brightness - level(set.brightness));
    if (difference <= 2) return;
    const int gain = control.software_gain;
    // Steps grow with the difference and, from 30 on, depend on the gain reached: at a difference
    // of 35, gain 600 moves by 25 but gain 50 only by 5.
    const int step = difference <= 9    ? 1
                     : difference <= 19 ? 5
                     : difference <= 29 ? 10
                     : gain > 1000      ? 50
                     : gain > 500       ? 25
                     : gain <= 100      ? 5
                                        : 10;
    const int next = gain + (brightness < set.brightness ? step : -step);
    // The gain can't go lower and the picture is still too bright, so the iris takes over. Gain 3
    // less a step of 5 does it; reaching exactly 0 doesn't yet.
    if (next < 0) return use_iris();
    control.software_gain = std::min(next, most_gain);
    operations()->set_gain(control.software_gain);
    note_gain(control.software_gain);
}

// Once a second, while the sensor keeps the brightness itself.
void watch_sensor(int brightness) {
    // Noted in the fixed state too, where nothing else comes of this call, because
    // control_daynight judges by this gain.
    note_gain(operations()->get_gain());
    constexpr std::uint32_t patience_ms = 5000;
    bool is_bright = false;
    if (control.now == state::sensor_gain) {
        is_bright = control.gain <= 1 && brightness > level(set.brightness) - 10;
    } else if (control.now == state::sensor_exposure) {
        constexpr int unity = 17;
        const int shortest = std::atoi(ssi_var_text("mega_minindex").c_str());
        is_bright = control.gain <= unity && operations()->get_speed() <= std::max(shortest, 1) &&
                    brightness > set.brightness;
    }
    if (control.stays_bright.holds_for(is_bright, patience_ms)) use_iris();
}

// ---------------------------------------------------------------- the thread

int brightness_now() {
    if (operations()->get_brightness != nullptr) return operations()->get_brightness();
    // Until a picture has been measured the brightness counts as on target, so control_gain makes
    // no step.
    return measure_picture().value_or(level(set.brightness));
}

void follow_exposure_limit() {
    const int wanted = exposure_limit;
    // Both values start at -1, so the sensor's speed is left alone until a limit is set, and is
    // then sent only when it changes.
    if (std::exchange(control.speed, wanted) != wanted) operations()->set_speed(wanted);
}

// True once a second.
bool second_passed() {
    if (timer_ticks_since(control.last_second) < 1000) return false;
    control.last_second = timer_get_ticks();
    return true;
}

void control_lens(bool is_second) {
    const bool has_iris = set.lens_type == DC_LENS;
    if (!has_iris && control.now != state::fixed) hold_lens();
    // Where the sensor can regulate by itself, it begins, and the iris takes over once
    // watch_sensor has seen enough light for five seconds.
    if (has_iris && control.now == state::fixed)
        operations()->when_open == autoiris_ops::CONTROL_SETS_GAIN ? use_iris() : use_gain();
    // A sensor behind a fixed lens needs no more than to be watched.
    if (!has_iris && !is_second) return;
    const int brightness =
        has_iris || operations()->get_brightness != nullptr ? brightness_now() : 0;
    if (is_second) tell("ACT", brightness);
    switch (control.now) {
    case state::iris: control_iris(brightness); break;
    case state::software_gain: control_gain(brightness); break;
    default:
        if (is_second) watch_sensor(brightness);
    }
    control.brightness_before = brightness;
}

[[noreturn]] void run(std::intptr_t, void *) {
    while (system_up_state() != SYSTEM_UP) OS_SLEEP(os_ticks_per_second());
    OS_SLEEP(3 * os_ticks_per_second());
    // control.now already begins as fixed, so control_lens wouldn't do this for a fixed lens.
    hold_lens();
    read_light_sensor();
    for (;;) {
        control_daynight(control.gain);
        follow_exposure_limit();
        control_lens(second_passed());
        // The iris needs a steady hand, the rest doesn't.
        OS_SLEEP(set.lens_type == DC_LENS ? 4 : 20);
    }
}

const autoiris_ops *find_operations() {
    const auto *const driver = std::ranges::find_if(
        front_end_drivers, [](const auto &each) { return hw_config.front_end == each.name; });
    return driver != std::end(front_end_drivers) ? driver->lens : nullptr;
}

} // namespace

const autoiris_ops *operations() {
    static const autoiris_ops *const of_the_board = find_operations();
    return of_the_board;
}

} // namespace lens

void autoiris_init() {
    using namespace lens;
    // Without a sensor's operations no thread is started, which is why the control's functions
    // call through operations() without asking again.
    if (operations() == nullptr) return;
    set.lens_response = operations()->response;
    set.night_in = operations()->night_in;
    set.night_out = operations()->night_out;
    register_settings();
    add_commands();
    start_iris_drive();
    create_task("AUTOIRIS", run, 0, nullptr, 8192, 6);
}
