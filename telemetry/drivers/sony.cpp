// Sony camera blocks over RS-232: fixed commands for zoom, focus and the camera's functions, which
// presets from 100 on reach, too.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"

namespace {

// Sends fixed byte sequences, each wrapped by the send template and followed by a gap. The lens
// operations ignore the request altogether, so speeds have no effect on them. The camera's
// functions are switched by use, reached either directly through preset_function or through preset
// numbers that goto_preset translates. Nothing is remembered between calls.
constexpr std::uint32_t gap_ms = 20;
constexpr int cameras = 16;

// What stands between the address and the end mark.
template <std::uint8_t... said> void send(tlm_script &script) {
    // The bytes are template arguments, so one that doesn't fit is refused by the compiler. The
    // address byte is the same for all cameras.
    script.send({0x81, 0x01, 0x04, said..., 0xff});
    script.pause(gap_ms);
}

// ---------------------------------------------------------------- the lens

int zoom_in(const tlm_request &, tlm_script &script) {
    // Zooming takes two commands, and zoom_stop answers both: 15 03 against this one, 07 00
    // against the movement.
    send<0x15, 0x02>(script);
    send<0x07, 0x27>(script);
    return TLM_SUCCESS;
}
int zoom_out(const tlm_request &, tlm_script &script) {
    send<0x15, 0x02>(script);
    send<0x07, 0x37>(script);
    return TLM_SUCCESS;
}
int zoom_stop(const tlm_request &, tlm_script &script) {
    send<0x15, 0x03>(script);
    send<0x07, 0x00>(script);
    return TLM_SUCCESS;
}

template <std::uint8_t way> int focus(const tlm_request &, tlm_script &script) {
    send<0x08, way>(script);
    return TLM_SUCCESS;
}
// Named so that stop_all and the table use the same instance.
constexpr tlm_operation focus_stop = focus<0x00>;

int stop_all(const tlm_request &request, tlm_script &script) {
    // The result can be dropped, because zoom_stop has no way to fail.
    zoom_stop(request, script);
    return focus_stop(request, script);
}

// ---------------------------------------------------------------- functions

enum function {
    // The order counts: preset_function passes these numbers in from outside, and goto_preset
    // computes them from the preset.
    fn_tele,
    fn_wide,
    fn_auto_focus,
    fn_shutter,
    fn_infrared,
    fn_backlight,
    fn_stability,
    fn_one_push_focus
};

// The ends of the zoom and the one-push focus happen once and disregard `on`; the others have an
// on and an off form.
int use(const tlm_camera &camera, tlm_script &script, int which, bool on) {
    if (camera.index >= cameras) return TLM_BAD_PARAMETER;
    switch (which) {
    case fn_tele: send<0x47, 0x04, 0, 0, 0>(script); break;
    case fn_wide: send<0x47, 0, 0, 0, 0>(script); break;
    case fn_auto_focus: on ? send<0x38, 0x02>(script) : send<0x38, 0x03>(script); break;
    case fn_shutter:
        if (on) {
            send<0x39, 0x00>(script);
        } else {
            // Off needs a second command with a value behind the first; on is complete with one.
            send<0x39, 0x0a>(script);
            send<0x4a, 0, 0, 0, 0x0f>(script);
        }
        break;
    case fn_infrared:
        if (on) {
            send<0x01, 0x02>(script);
            send<0x63, 0x04>(script);
        } else {
            send<0x01, 0x03>(script);
            send<0x63, 0x00>(script);
        }
        break;
    case fn_backlight: on ? send<0x33, 0x02>(script) : send<0x33, 0x03>(script); break;
    case fn_stability: on ? send<0x34, 0x02>(script) : send<0x34, 0x03>(script); break;
    case fn_one_push_focus: send<0x18, 0x01>(script); break;
    default: return TLM_BAD_PARAMETER;
    }
    return TLM_SUCCESS;
}

int preset_function(const tlm_request &request, tlm_script &script) {
    return use(request.camera, script, request.value, request.state != 0);
}

// 100 and 101 are the ends of the zoom, then two for each function, off and on.
int goto_preset(const tlm_request &request, tlm_script &script) {
    const int preset = request.value;
    if (preset < 100 || preset > 112) return TLM_BAD_PARAMETER;
    if (preset < 102) return use(request.camera, script, preset - 100, true);
    // Even is off, odd is on: 109 gives fn_auto_focus + 7 / 2 = 5, fn_backlight, switched on. The
    // range ends at 112 because one-push focus needs no second number.
    return use(request.camera, script, fn_auto_focus + (preset - 102) / 2, preset % 2 != 0);
}

} // namespace

// Both focus directions and the stop are one template with a different last byte.
const tlm_ops sony_ops = {
    .goto_preset = goto_preset,
    .zoom_in = zoom_in,
    .zoom_out = zoom_out,
    .zoom_stop = zoom_stop,
    .focus_near = focus<0x03>,
    .focus_far = focus<0x02>,
    .focus_stop = focus_stop,
    .stop_all = stop_all,
    .preset_function = preset_function,
};
