// Sony cameras of the network.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"
#include "telemetry/drivers/pages.h"

namespace {

// Steers cameras by fetching their control pages. Movements and stops go through fetch_state_page
// with a key that says which waiting request a newer one may replace, while presets use
// fetch_page. The script goes unused, and speeds travel with the movement itself.
constexpr int cameras = 16;

template <const char *format> int preset(const tlm_request &request, tlm_script &) {
    if (request.camera.index >= cameras || request.value < 0 || request.value > 999)
        return TLM_BAD_PARAMETER;
    // The number is given twice because store_preset has two places for it; the other formats have
    // one and leave the second argument unused.
    return fetch_page(request.camera, format, request.value, request.value);
}
constexpr char goto_preset[] = "command/ptzf.cgi?PresetCall=%d,24";
constexpr char store_preset[] = "command/ptzf.cgi?PresetSet=%d,preset%d";
constexpr char clear_preset[] = "command/ptzf.cgi?PresetClear=%d";

// Who taps the stick asks for more than a camera takes. A stop that waits gives way to the same one
// only, so that it always finds room and is the last that the camera hears.
template <const char *page> int say(const tlm_request &request, tlm_script &) {
    // The page serves as its own key, so stops of different kinds don't replace each other.
    return fetch_state_page(request.camera, page, page);
}
constexpr char cancel[] = "command/ptzf.cgi?Cancel=on";
constexpr char stop_motor[] = "command/ptzf.cgi?Move=stop,motor";
constexpr char stop_zoom[] = "command/ptzf.cgi?Move=stop,zoom";
constexpr char stop_focus[] = "command/ptzf.cgi?Move=stop,focus";

// Both axes move at the faster one's speed.
int turn(const tlm_request &request, tlm_script &) {
    const tlm_camera &camera = request.camera;
    const std::uint32_t motion = camera.motion;
    const std::string tilt = (motion & TLM_TILT_UP) != 0     ? "up"
                             : (motion & TLM_TILT_DOWN) != 0 ? "down"
                                                             : "";
    const std::string pan = (motion & TLM_PAN_LEFT) != 0    ? "left"
                            : (motion & TLM_PAN_RIGHT) != 0 ? "right"
                                                            : "";
    const std::string way = tilt + (!tilt.empty() && !pan.empty() ? "-" : "") + pan;
    // Scales 15 to 24, so 8 becomes 12. The lower bound of 1 keeps a movement at speed 0 within
    // the range.
    const int speed = speed_of(std::max(camera.pan_speed, camera.tilt_speed)) * 24 / 15;
    return fetch_state_page(
        camera, "turn",
        str_printf("command/ptzf.cgi?Move=%s,%d", way.c_str(), std::clamp(speed, 1, 24)));
}

// The camera stops both axes together.
int stop_axis(const tlm_request &request, tlm_script &script) {
    // The stop has to go first: the other axis halts with it and is then started again by turn. If
    // pan stops while the camera still tilts up, the pages are the motor stop and Move=up. With
    // neither axis left, or after a failed stop, turn isn't called.
    const int result = say<stop_motor>(request, script);
    if (result != TLM_SUCCESS || (request.camera.motion & (TLM_PAN | TLM_TILT)) == 0) return result;
    return turn(request, script);
}

// `page` is both format and key. Keying by the unfilled format lets requests for one direction
// share a key whatever their speed; 15 goes out as 8, and 1, which scales to 0, as 1.
template <const char *page, int tlm_camera::*speed>
int lens(const tlm_request &request, tlm_script &) {
    const int scaled = speed_of(request.camera.*speed) * 8 / 15;
    return fetch_state_page(request.camera, page, str_printf(page, std::clamp(scaled, 1, 8)));
}
constexpr char zoom_in[] = "command/ptzf.cgi?Move=tele,%d";
constexpr char zoom_out[] = "command/ptzf.cgi?Move=wide,%d";
constexpr char focus_near[] = "command/ptzf.cgi?Move=near,%d";
constexpr char focus_far[] = "command/ptzf.cgi?Move=far,%d";

} // namespace

// The starts of pan and tilt share turn, which reads both axes from the camera.
const tlm_ops sony_ip_ops = {
    .goto_preset = preset<goto_preset>,
    .store_preset = preset<store_preset>,
    .zoom_in = lens<zoom_in, &tlm_camera::zoom_speed>,
    .zoom_out = lens<zoom_out, &tlm_camera::zoom_speed>,
    .zoom_stop = say<stop_zoom>,
    .focus_near = lens<focus_near, &tlm_camera::focus_speed>,
    .focus_far = lens<focus_far, &tlm_camera::focus_speed>,
    .focus_stop = say<stop_focus>,
    .pan_left = turn,
    .pan_right = turn,
    .pan_stop = stop_axis,
    .tilt_up = turn,
    .tilt_down = turn,
    .tilt_stop = stop_axis,
    .stop_all = say<cancel>,
    .tilt_speed = tlm_nothing_to_do, // goes with the next movement
    .pan_speed = tlm_nothing_to_do,
    .zoom_speed = tlm_nothing_to_do,
    .focus_speed = tlm_nothing_to_do,
    .clear_preset = preset<clear_preset>,
};
