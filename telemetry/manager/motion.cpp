// Starting and stopping movements.
#include "telemetry/manager/internal.h"

#include <algorithm>
#include <utility>

using namespace telemetry;

namespace {

using operation = tlm_operation tlm_ops::*;

struct stop {
    std::uint32_t asked, axis;
    operation say;
};
constexpr stop stops[] = {
    {TLM_STOP_PAN, TLM_PAN, &tlm_ops::pan_stop},
    {TLM_STOP_TILT, TLM_TILT, &tlm_ops::tilt_stop},
    {TLM_STOP_ZOOM, TLM_ZOOM, &tlm_ops::zoom_stop},
    {TLM_STOP_FOCUS, TLM_FOCUS, &tlm_ops::focus_stop},
    {TLM_STOP_FOCUS, TLM_IRIS, &tlm_ops::iris_stop},
};

// With `automatic`, asking for the other direction ends the movement and leaves it to the camera.
struct start {
    std::uint32_t asked, axis;
    operation say;
    operation halt = nullptr, automatic = nullptr;
};
constexpr start starts[] = {
    {TLM_PAN_LEFT, TLM_PAN, &tlm_ops::pan_left},
    {TLM_PAN_RIGHT, TLM_PAN, &tlm_ops::pan_right},
    {TLM_TILT_UP, TLM_TILT, &tlm_ops::tilt_up},
    {TLM_TILT_DOWN, TLM_TILT, &tlm_ops::tilt_down},
    {TLM_FOCUS_NEAR, TLM_FOCUS, &tlm_ops::focus_near, &tlm_ops::focus_stop, &tlm_ops::auto_focus},
    {TLM_FOCUS_FAR, TLM_FOCUS, &tlm_ops::focus_far, &tlm_ops::focus_stop, &tlm_ops::auto_focus},
    {TLM_IRIS_OPEN, TLM_IRIS, &tlm_ops::iris_open, &tlm_ops::iris_stop, &tlm_ops::auto_iris},
    {TLM_IRIS_CLOSE, TLM_IRIS, &tlm_ops::iris_close, &tlm_ops::iris_stop, &tlm_ops::auto_iris},
    {TLM_ZOOM_IN, TLM_ZOOM, &tlm_ops::zoom_in, &tlm_ops::zoom_stop, &tlm_ops::auto_zoom},
    {TLM_ZOOM_OUT, TLM_ZOOM, &tlm_ops::zoom_out, &tlm_ops::zoom_stop, &tlm_ops::auto_zoom},
};
constexpr std::uint32_t all_starts = TLM_PAN | TLM_TILT | TLM_FOCUS | TLM_IRIS | TLM_ZOOM;

// A stop that didn't get through can be asked for again.
int stop_axis(camera_state &camera, operation say, std::uint32_t axis) {
    camera.motion &= ~axis;
    camera.under_way &= ~axis;
    const int result = run_stop(camera, camera.ops->*say);
    if (result != TLM_SUCCESS) camera.under_way |= axis;
    return result;
}

int begin(camera_state &camera, const start &wanted) {
    const std::uint32_t before = camera.motion;
    if (wanted.halt != nullptr && (before & wanted.axis) != 0) {
        const int result = stop_axis(camera, wanted.halt, wanted.axis);
        run(camera, camera.ops->*wanted.automatic);
        return result;
    }
    camera.motion = (before & ~wanted.axis) | wanted.asked;
    const int result = run(camera, camera.ops->*wanted.say);
    if (result != TLM_SUCCESS) camera.motion = before;
    return result;
}

int move(camera_state &camera, std::uint32_t asked) {
    int result = TLM_SUCCESS;
    const auto note = [&result](int failed) {
        if (result == TLM_SUCCESS) result = failed;
    };
    const bool was_moving = camera.moves();
    camera.patrol = camera.autopan = 0;
    restart_park_timer(camera.index);

    for (const stop &each : stops)
        if ((asked & each.asked) != 0 && ((camera.motion | camera.under_way) & each.axis) != 0)
            note(stop_axis(camera, each.say, each.axis));
    if ((asked & TLM_STOP_ALL) != 0) note(stop_axis(camera, &tlm_ops::stop_all, all_starts));

    if (const std::uint32_t fresh = asked & all_starts & ~camera.motion; fresh != 0) {
        camera.preset = -1;
        camera.under_way = 0;
        for (const start &each : starts)
            if ((fresh & each.asked) != 0) note(begin(camera, each));
    }
    if (!was_moving && camera.motion != 0) look_away(camera.index, 0);
    if (was_moving && camera.motion == 0) look_back(camera.index);
    return result;
}

} // namespace

int tlm_motion_control(int camera, int client, std::uint32_t motion) {
    return with_camera(camera, client, "Motion control",
                       [motion](camera_state &state) { return move(state, motion); });
}

int tlm_speed_control(int camera, int client, int axis, int speed) {
    struct axis_speed {
        int tlm_camera::*speed;
        operation say;
        std::uint32_t bits;
    };
    static constexpr axis_speed axes[] = {
        {&tlm_camera::pan_speed, &tlm_ops::pan_speed, TLM_PAN},
        {&tlm_camera::tilt_speed, &tlm_ops::tilt_speed, TLM_TILT},
        {&tlm_camera::zoom_speed, &tlm_ops::zoom_speed, TLM_ZOOM},
        {&tlm_camera::focus_speed, &tlm_ops::focus_speed, TLM_FOCUS}};
    static constexpr const char *names[] = {"Pan speed", "Tilt speed", "Zoom speed", "Focus speed"};
    if (axis < TLM_AXIS_PAN || axis > TLM_AXIS_FOCUS) return TLM_BAD_PARAMETER;
    return with_camera(camera, client, names[axis], [axis, speed](camera_state &state) {
        const int usual = tlm_protocol_table[state.protocol].default_speed;
        const int wanted = std::clamp(speed < 0 ? usual : speed, 0, 15);
        const int before = std::exchange(state.*axes[axis].speed, wanted);
        if (wanted == before && (state.motion & axes[axis].bits) != 0) return +TLM_SUCCESS;
        return run(state, state.ops->*axes[axis].say, wanted);
    });
}
