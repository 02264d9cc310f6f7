// AXIS cameras and video servers.
#include "telemetry/drivers/drivers.h"
#include "telemetry/drivers/frames.h"
#include "telemetry/drivers/pages.h"

#include <array>
#include <utility>

namespace {

constexpr int cameras = 16;
constexpr char run_tour_page[] = "/axis-cgi/admin/param.cgi?action=update&GuardTour.G0.Running=yes";
constexpr char end_tour_page[] = "/axis-cgi/admin/param.cgi?action=update&GuardTour.G0.Running=no";

std::array<bool, tlm_cameras> on_tour;

// Its number on the server that it is plugged into; 0 for none.
int channel_of(const tlm_camera &camera) {
    telemetry_ip_camera found;
    if (!telemetry_calls.ip_camera(camera.index + 1, &found)) return 0;
    return found.channel >= 1 && found.channel <= 16 ? found.channel : 0;
}

// Whatever steers the camera ends its tour first. The format ends with the channel.
template <typename... values>
int steer_state(const tlm_camera &camera, const char *state, const char *format, values... given) {
    const int channel = channel_of(camera);
    if (channel == 0) return TLM_BAD_PARAMETER;
    if (std::exchange(on_tour[camera.index], false)) fetch_page(camera, end_tour_page);
    return fetch_state_page(camera, state, str_printf(format, given..., channel));
}
template <typename... values>
int steer(const tlm_camera &camera, const char *format, values... given) {
    return steer_state(camera, "", format, given...);
}

template <const char *page> int say(const tlm_request &request, tlm_script &) {
    return steer(request.camera, page);
}

// ---------------------------------------------------------------- motion

// -100 to 100.
int signed_speed(const tlm_camera &camera, int speed, tlm_motion forward, tlm_motion backward) {
    const int scaled = speed_of(speed) * 100 / 15;
    return (camera.motion & forward) != 0 ? scaled : (camera.motion & backward) != 0 ? -scaled : 0;
}

int turn(const tlm_request &request, tlm_script &) {
    const tlm_camera &camera = request.camera;
    return steer_state(camera, "turn",
                       "axis-cgi/com/ptz.cgi?continuouspantiltmove=%d,%d,&camera=%d",
                       signed_speed(camera, camera.pan_speed, TLM_PAN_RIGHT, TLM_PAN_LEFT),
                       signed_speed(camera, camera.tilt_speed, TLM_TILT_UP, TLM_TILT_DOWN));
}

int zoom(const tlm_request &request, tlm_script &) {
    const tlm_camera &camera = request.camera;
    return steer_state(camera, "zoom", "axis-cgi/com/ptz.cgi?continuouszoommove=%d&camera=%d",
                       signed_speed(camera, camera.zoom_speed, TLM_ZOOM_IN, TLM_ZOOM_OUT));
}

int focus(const tlm_request &request, tlm_script &) {
    const std::uint32_t motion = request.camera.motion;
    return steer_state(request.camera, "focus",
                       "axis-cgi/com/ptz.cgi?continuousfocusmove=%d&camera=%d",
                       (motion & TLM_FOCUS_NEAR) != 0  ? 10
                       : (motion & TLM_FOCUS_FAR) != 0 ? -10
                                                       : 0);
}

// A speed tells a resting camera nothing.
template <std::uint32_t axis, tlm_operation tell>
int set_speed(const tlm_request &request, tlm_script &script) {
    return (request.camera.motion & axis) != 0 ? tell(request, script) : TLM_SUCCESS;
}

int set_focus_speed(const tlm_request &request, tlm_script &script) {
    tlm_camera camera = request.camera;
    if ((camera.motion & TLM_FOCUS) == 0) return TLM_SUCCESS;
    if (request.value == 0) camera.motion &= ~TLM_FOCUS;
    return focus({camera}, script);
}

int stop_all(const tlm_request &request, tlm_script &script) {
    tlm_camera still = request.camera;
    still.motion = 0;
    int result = TLM_SUCCESS;
    for (const tlm_operation stop : {zoom, turn, focus})
        if (const int failed = stop({still}, script); failed != TLM_SUCCESS) result = failed;
    return result;
}

constexpr char iris_open[] = "axis-cgi/com/ptz.cgi?riris=1000&camera=%d";
constexpr char iris_close[] = "axis-cgi/com/ptz.cgi?riris=-1000&camera=%d";
constexpr char auto_focus[] = "axis-cgi/com/ptz.cgi?autofocus=on&camera=%d";
constexpr char auto_iris[] = "axis-cgi/com/ptz.cgi?autoiris=on&camera=%d";

// ---------------------------------------------------------------- presets and tours

int goto_preset(const tlm_request &request, tlm_script &) {
    if (request.value < 0 || request.value > 999) return TLM_BAD_PARAMETER;
    return steer(request.camera, "axis-cgi/com/ptz.cgi?gotoserverpresetno=%d&camera=%d",
                 request.value);
}

int store_preset(const tlm_request &request, tlm_script &) {
    const int channel = channel_of(request.camera);
    if (request.value < 0 || request.value > 999 || channel == 0) return TLM_BAD_PARAMETER;
    return fetch_page(request.camera, "axis-cgi/com/ptzconfig.cgi?setserverpresetno=%d&camera=%d",
                      request.value, channel);
}

int run_tour(const tlm_request &request, tlm_script &) {
    const tlm_camera &camera = request.camera;
    if (camera.index >= cameras || request.value < 0 || request.value > 99)
        return TLM_BAD_PARAMETER;
    on_tour[camera.index] = request.value != 0;
    return fetch_page(camera, request.value != 0 ? run_tour_page : end_tour_page);
}

int init(const tlm_request &request, tlm_script &) {
    on_tour[request.camera.index] = false;
    return request.camera.index < cameras ? fetch_page(request.camera, end_tour_page) : TLM_SUCCESS;
}

} // namespace

const tlm_ops axis_ip_ops = {
    .init = init,
    .goto_preset = goto_preset,
    .store_preset = store_preset,
    .stop_patrol = run_tour,
    .zoom_in = zoom,
    .zoom_out = zoom,
    .zoom_stop = zoom,
    .focus_near = focus,
    .focus_far = focus,
    .focus_stop = focus,
    .iris_open = say<iris_open>,
    .iris_close = say<iris_close>,
    .iris_stop = tlm_nothing_to_do, // each step ends by itself
    .pan_left = turn,
    .pan_right = turn,
    .pan_stop = turn,
    .tilt_up = turn,
    .tilt_down = turn,
    .tilt_stop = turn,
    .stop_all = stop_all,
    .tilt_speed = set_speed<TLM_TILT, turn>,
    .pan_speed = set_speed<TLM_PAN, turn>,
    .zoom_speed = set_speed<TLM_ZOOM, zoom>,
    .focus_speed = set_focus_speed,
    .auto_focus = say<auto_focus>,
    .auto_iris = say<auto_iris>,
};
