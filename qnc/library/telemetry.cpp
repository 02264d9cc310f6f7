// Cameras that turn. Scripts count cameras from 0, and say with `client` who asks.
#include "qnc/library/families.h"

#include "sysvars/core/core.h"
#include "telemetry/manager/manager.h"

#include <string>
#include <vector>

namespace qnc {

namespace {

qnc_result set_all_protocols(const qnc_call &call) {
    std::vector<int> protocols;
    for (int camera = 0; camera < sys_camera_count(); ++camera)
        protocols.push_back(static_cast<int>(call.memory.word(
            call.address(1) + static_cast<qnc_address>(camera) * sizeof(std::uint32_t))));
    return tlm_api_table.init_cameras(call.integer(0), protocols);
}

qnc_result send_raw(const qnc_call &call) {
    return tlm_api_table.raw_command(call.integer(0), call.integer(1),
                                     std::string(call.text(2)).c_str(), call.integer(3));
}

template <auto entry> qnc_result ask(const qnc_call &call) {
    return call_plain(tlm_api_table.*entry, call);
}

constexpr qnc_builtin rows[] = {
    {"tlm_select_protocol", 123, "iii", ask<&tlm_api::change_protocol>, true},
    {"tlm_types_update", 125, "ip", set_all_protocols, true},
    {"tlm_assign_port", 111, "iii", ask<&tlm_api::assign_port>, true},
    {"tlm_release_port", 121, "i", ask<&tlm_api::release_port>, true},
    {"tlm_select_monitor", 122, "iii", ask<&tlm_api::select_monitor>, true},
    {"tlm_motion_control", 117, "iii", ask<&tlm_api::motion>, true},
    {"tlm_motion_speed", 118, "iiii", ask<&tlm_api::speed>, true},
    {"tlm_aux_control", 113, "iiii", ask<&tlm_api::aux_control>, true},
    {"tlm_lamps_control", 116, "iii", ask<&tlm_api::aux_toggle>, true},
    {"tlm_wash_control", 126, "iii", ask<&tlm_api::aux_pulse>, true},
    {"tlm_wipe_control", 127, "iii", ask<&tlm_api::aux_on>, true},
    {"tlm_autopan_control", 112, "iiii", ask<&tlm_api::autopan>, true},
    {"tlm_patrol_control", 119, "iiii", ask<&tlm_api::patrol>, true},
    {"tlm_preset_control", 120, "iiii", ask<&tlm_api::preset_control>, true},
    {"tlm_alarm_control", 110, "iii", ask<&tlm_api::alarm_state>, true},
    {"tlm_define_zone", 114, "iiii", ask<&tlm_api::define_zone>, true},
    {"tlm_pan_tilt_relative", 128, "iiii", ask<&tlm_api::relative_pan_tilt>, true},
    {"tlm_zoom_relative", 129, "iii", ask<&tlm_api::relative_zoom>, true},
    {"tlm_forward_raw_protocol_command", 115, "iipi", send_raw, true},
};

} // namespace

constinit const functions telemetry_functions = rows;

} // namespace qnc
