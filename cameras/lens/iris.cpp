// The DC lens hangs on a pulse-width output. Eight pulses in turn make its steps finer: some of
// them are a step longer than the others.
#include "cameras/lens/internal.h"

#include "platform/chip/chip.h"
#include "platform/chip/map.h"
#include "runtime/timers/timers.h"

#include <algorithm>

namespace lens {

namespace {

constexpr int pulses = 8;

// In eighths of a step.
std::atomic<int> wanted_duty{0};

// In interrupt context, once a millisecond.
void next_pulse() {
    constexpr std::uint32_t step = 256;
    static int pulse = 0;
    static std::uint32_t written = 0;
    pulse = (pulse + 1) % pulses;
    const int duty = wanted_duty;
    const std::uint32_t word =
        static_cast<std::uint32_t>(duty / pulses + (pulse < duty % pulses ? 1 : 0)) * step;
    if (word == written) return;
    written = word;
    chip::write32(chip::pwm_base, word);
}

} // namespace

void drive_iris(int level, bool learned) {
    const int response = std::clamp(set.lens_response.load(), 10, learned ? 50 : 20);
    wanted_duty = std::max(level * 10 / response - 1450 / response + 145, 0);
}

void start_iris_drive() {
    timer_add_tick_callback(next_pulse);
}

} // namespace lens
