// Relays, inputs, zones, motion and analytics.
#include "qnc/library/families.h"
#include "qnc/library/pulses.h"

#include "alarms/relays/relays.h"
#include "analytics/settings/settings.h"
#include "analytics/vmd/vmd.h"
#include "sysvars/core/core.h"
#include "telemetry/cbus/cbus.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>

namespace qnc {

namespace {

void drive_multiple(int device, int outputs) {
    cbus_relays_write(device, outputs);
}

int drive_named(const std::string &device, int output, bool on, std::uint32_t pulse_ms) {
    return drive_named_relay(device, output, on, pulse_ms);
}

// It ends by itself, some seconds after the last time.
void trigger_alarm(int camera, int kind) {
    if (kind == 0 || camera < 1 || camera > sys_camera_count()) return;
    constexpr std::array others = {VMD_PLATE, VMD_ANALYTICS, VMD_SMOKE, VMD_OTHER_PLATE};
    const auto own = std::ranges::find(others, kind);
    vmd_trigger(camera, own != others.end() ? *own : VMD_MOTION);
}

void pause_analytics(std::uint32_t cameras, bool paused) {
    for (int camera = 1; camera <= analytics_cameras; ++camera)
        if ((cameras >> (camera - 1) & 1) != 0) va_pause_set(camera, paused);
}

int end_zone(int zone) {
    return set_zone(zone, false);
}

constexpr qnc_builtin rows[] = {
    {"drive", 34, "iii", pass<cbus_drive_output>, true},
    {"drive_pulse", 35, "iiii", pass<cbus_drive_pulse>, true},
    {"drive_multiple", 36, "ii", pass<drive_multiple>, true},
    {"sense", 37, "ii", pass<cbus_sense_input>},
    {"sense_multiple", 38, "i", pass<cbus_inputs_get>},
    {"nr_drive", 39, "piii", pass<drive_named>, true},
    {"nr_sense", 40, "pi", missing<0>}, // relay devices have no inputs

    {"zone_active", 253, "ii", pass<set_zone>, true},
    {"zone_clear", 254, "i", pass<end_zone>, true},
    {"zone_pulse", 255, "ii", pass<pulse_zone>, true},
    {"profile_pulse", 256, "ii", pass<pulse_event_profile>, true},

    {"vmd_trigger", 53, "ii", pass<trigger_alarm>, true},
    {"va_pause", 52, "ii", pass<pause_analytics>, true},
};

} // namespace

constinit const functions alarm_functions = rows;

} // namespace qnc
