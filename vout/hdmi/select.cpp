/*
 * Tries the drivers in turn at the first hdmi_select_and_call and passes later calls on to the one
 * whose chip answered. Until then, or when none did, the other functions give their results for a
 * missing transmitter.
 */
#include "vout/hdmi/hdmi.h"

#include "vout/hdmi/internal.h"

#include <atomic>

namespace {

// The AD9889 takes any chip at its address for its own, so it comes last.
constexpr const hdmi_driver_ops *drivers[] = {&hdmi_ad7523, &hdmi_ad9889};

std::atomic<bool> has_looked{false};
std::atomic<const hdmi_driver_ops *> chosen{nullptr};

} // namespace

int hdmi_select_and_call() {
    if (!has_looked) {
        for (const hdmi_driver_ops *const each : drivers) {
            if (each->initialise() < 0) continue;
            chosen = each;
            break;
        }
        // Set even when no driver fitted, so that a board without a transmitter isn't searched at
        // every poll.
        has_looked = true;
    }
    const hdmi_driver_ops *const driver = chosen;
    return driver != nullptr ? driver->initialise() : 0;
}

int hdmi_set_audio_rate(int hertz) {
    const hdmi_driver_ops *const driver = chosen;
    return driver != nullptr ? driver->set_audio_rate(hertz) : -1;
}

int hdmi_hotplug_state() {
    const hdmi_driver_ops *const driver = chosen;
    return driver != nullptr ? driver->hotplug_state() : 0;
}
