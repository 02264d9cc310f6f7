/*
 * Decides between day and night and moves the infrared-cut filter to match. The control's thread
 * calls in on every pass; after the filter has been exercised once, the chosen mode picks the side
 * by gain, sun or a fixed choice. All switches go through one function, which does nothing when
 * the wanted side is already reached and otherwise informs the sensor, the published state and the
 * hook. That published state also tells the gain rule which change to look for next.
 */
#include "cameras/lens/internal.h"

#include "board/i2c/i2c.h"
#include "cameras/lens/lens.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <array>
#include <utility>

namespace lens {

namespace {

std::atomic<void (*)(int)> daynight_hook{nullptr};

void follow_gain(int gain) {
    static lasting is_dark, is_light, is_full_light;
    const auto patience = static_cast<std::uint32_t>(set.daynight_tsec) * 1000;
    const bool is_day = set.daynight_state != 0;
    constexpr std::uint32_t certain_ms = 3000;
    // Each condition includes the present side, so its time can't run while that side is already
    // reached, and night and day can't both come in one pass.
    const bool night_comes = is_dark.holds_for(is_day && gain > set.night_in, patience);
    // Gain 0 is sure light and needs only three seconds. It is also the only way back to day when
    // cam_night_out is 0, since no gain from 0 up lies below that.
    const bool day_comes = is_light.holds_for(!is_day && gain < set.night_out, patience) ||
                           is_full_light.holds_for(!is_day && gain == 0, certain_ms);
    if (night_comes || day_comes) go_to(day_comes);
}

// ---------------------------------------------------------------- the ambient light sensor

// The APDS9300's address depends on the board; its third one is the HDMI transmitter's here.
constexpr std::array<std::uint32_t, 2> addresses = {0x52, 0x92};

std::uint32_t find_light_sensor() {
    for (const std::uint32_t address : addresses) {
        constexpr std::uint8_t power_up = 3;
        std::uint8_t identity = 0;
        if (i2c_get_wait(address, 1, 0x8A, 1, &identity) != 0) continue;
        i2c_put_wait(address, 1, 0x80, 1, &power_up);
        log_printf(LOG_DEBUG, "APDS9300: Found device at %02X product id %02X\n", address,
                   identity);
        return address;
    }
    return 0;
}

void read_channel(std::uint32_t address, std::uint32_t command, sv_int &count) {
    std::array<std::uint8_t, 2> bytes{};
    // The low byte comes first: 0x34 and 0x12 make 0x1234. When the read fails, the former count
    // stays.
    if (i2c_get_wait(address, 1, command, bytes.size(), bytes.data()) == 0)
        count = bytes[0] | bytes[1] << 8;
}

// What is looked at now and then only.
bool is_time_to_look() {
    constexpr std::uint32_t period_ms = 50'000;
    // Set back by a whole period, so the first call already finds it time to look.
    static std::uint32_t last_look = timer_get_ticks() - period_ms;
    if (timer_ticks_since(last_look) < period_ms) return false;
    last_look = timer_get_ticks();
    return true;
}

} // namespace

void read_light_sensor() {
    static const std::uint32_t address = find_light_sensor();
    if (address == 0) return;
    read_channel(address, 0xAC, set.light_amb);
    read_channel(address, 0xAE, set.light_ir);
}

// Each switch moves the filter, so it is only told when something changes.
void go_to(bool day) {
    if ((set.daynight_state != 0) == day) return;
    log_printf(LOG_DEBUG, "AUTOIRIS: switching %s night mode\n", day ? "OFF" : "ON");
    operations()->set_daynight(day ? 1 : 0);
    set.daynight_state = day ? 1 : 0;
    if (const auto hook = daynight_hook.load(); hook != nullptr) hook(day ? 1 : 0);
}

void control_daynight(int gain) {
    const bool sun_shines = sun_is_up(); // today's times are shown in every mode
    // The filter sticks unless it is moved now and then: it goes out and in after each start.
    constexpr std::uint32_t filter_goes_out_ms = 5000;
    constexpr std::uint32_t filter_comes_back_ms = 10'000;
    static const std::uint32_t started = timer_get_ticks();
    static bool is_exercised = false;
    if (!is_exercised) {
        const std::uint32_t passed = timer_ticks_since(started);
        if (passed < filter_goes_out_ms) return;
        if (passed < filter_comes_back_ms) return go_to(false);
        is_exercised = true;
    }
    static int mode_before = -1;
    const int mode = set.daynight_mode;
    // Passes during the filter's exercise return before this, so the first one after it counts as
    // new and the light sensor's mode puts the filter back in.
    const bool is_new = std::exchange(mode_before, mode) != mode;
    switch (mode) {
    case ALWAYS_DAY: return go_to(true);
    case ALWAYS_NIGHT: return go_to(false);
    case BY_GAIN: return follow_gain(gain);
    case BY_SUN: return go_to(sun_shines);
    case BY_LIGHT_SENSOR:
        if (is_new) go_to(true);
        if (is_time_to_look()) read_light_sensor();
        return;
    default: return;
    }
}

} // namespace lens

// The hook isn't told the present state, only the next change; null removes it.
void autoiris_set_daynight_hook(void (*hook)(int day)) {
    lens::daynight_hook = hook;
}
