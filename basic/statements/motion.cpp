// Motion detection and analytics. Cameras and zones count from 1; zone 0 is all of a camera.
#include "basic/statements/statements.h"

#include "analytics/settings/settings.h"
#include "analytics/vmd/vmd.h"
#include "basic/errors/errors.h"
#include "basic/events/events.h"
#include "basic/processes/process.h"
#include "platform/kernel/kernel.h"

#include <vector>

namespace {

bool is_camera(int camera) {
    return camera >= 1 && camera <= vmd_most_cameras;
}
bool moves(int camera, int zone) {
    return is_camera(camera) && zone >= 0 && zone <= vmd_zones && vmd_zone_in_motion(camera, zone);
}

void switch_zones(bas_statement_run &run, void (*change)(int camera, int zone)) {
    const int camera = bas_integer_argument(run);
    const int zone = bas_comma(run) ? bas_integer_argument(run) : 0;
    if (is_camera(camera) && zone >= 0 && zone <= vmd_zones) change(camera, zone);
}

std::vector<int> integer_list(bas_statement_run &run) {
    std::vector<int> values;
    do values.push_back(bas_integer_argument(run));
    while (bas_comma(run));
    return values;
}

} // namespace

bas_flow bas_vmdenable(bas_statement_run &run) {
    switch_zones(run, vmd_zone_enable);
    return bas_flow::next;
}
bas_flow bas_vmddisable(bas_statement_run &run) {
    switch_zones(run, vmd_zone_disable);
    return bas_flow::next;
}
bas_flow bas_vmdreset(bas_statement_run &) {
    return bas_flow::next;
}

// A camera's zone, its corners, the percentages of a pixel and of the pixels, seconds, and its
// type.
bas_flow bas_vmdset(bas_statement_run &run) {
    std::vector<int> values = integer_list(run);
    if (values.size() < 9) bas_error(BAS_SYNTAX);
    values.resize(10);
    const int camera = values[0], zone = values[1];
    if (is_camera(camera) && zone >= 1 && zone <= vmd_zones)
        vmd_zone_set(camera, zone,
                     {.x0 = values[2],
                      .y0 = values[3],
                      .x1 = values[4],
                      .y1 = values[5],
                      .type = values[9],
                      .pixel_percent = values[6],
                      .count_percent = values[7],
                      .seconds = values[8]});
    return bas_flow::next;
}

// camera, value | camera, zone, value, either with a time and a line behind it.
bas_flow bas_vmdwait(bas_statement_run &run) {
    const std::vector<int> values = integer_list(run);
    if (values.size() < 2 || values.size() > 5) bas_error(BAS_SYNTAX);
    const bool has_zone = values.size() % 2 == 1;
    const int camera = values[0], zone = has_zone ? values[1] : 0;
    const int value = values[has_zone ? 2 : 1];
    constexpr int camera_channel = 256; // above those of contacts, for PROCS
    bas_wait wait{.state = BAS_WAITS_MOTION, .channel = camera + camera_channel, .is_over = [=] {
                      return int{moves(camera, zone)} == value;
                  }};
    if (values.size() >= 4) {
        const int seconds = values[values.size() - 2], line = values.back();
        if (seconds > 0 && line != 0) {
            wait.on_timeout = line_find_or_fail(line);
            wait.gives_up_at = kernel::now_ms() + seconds * std::int64_t{1000};
        }
    }
    bas_process_wait(run.process, std::move(wait));
    return bas_flow::next;
}

// A line, a camera, its zone, and what the process gets.
bas_flow bas_vmdevent(bas_statement_run &run) {
    const int line = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const int camera = bas_integer_argument(run);
    const int zone = bas_comma(run) ? bas_integer_argument(run) : 0;
    bas_event_entry event;
    event.watched.kind = bas_event_kind::motion;
    event.watched.address = camera;
    event.watched.bit = zone;
    event.value = [=]() -> std::optional<int> { return int{moves(camera, zone)}; };
    if (bas_comma(run)) event.hands_over = bas_exp(run.text, run.position);
    if (line == 0) {
        event_remove(event.watched);
        return bas_flow::next;
    }
    event.line = line_find_or_fail(line);
    event_set(std::move(event));
    return bas_flow::next;
}

bas_flow bas_vapause(bas_statement_run &run) {
    const int camera = bas_integer_argument(run);
    const bool paused = !bas_comma(run) || bas_integer_argument(run) != 0;
    constexpr int all_cameras = -1;
    if (camera >= 0) va_pause_set(camera > 0 ? camera : all_cameras, paused);
    return bas_flow::next;
}

bas_value fnc_vmdsense(bas_arguments arguments) {
    if (arguments.size() < 2) fnc_check_count(arguments, 1, 2, "VMDSENSE");
    fnc_check_count(arguments, 1, 2, "SENSE");
    const int zone = arguments.size() > 1 ? bas_integer(arguments[1]) : 0;
    return bas_value::of_integer(moves(bas_integer(arguments[0]), zone));
}

// Bit 0 is zone 1.
bas_value fnc_vmdzone(bas_arguments arguments) {
    if (arguments.empty()) fnc_check_count(arguments, 1, 1, "vmdzone");
    fnc_check_count(arguments, 1, 1, "SENSE");
    const int camera = bas_integer(arguments[0]);
    unsigned zones = 0;
    for (int zone = 1; zone <= vmd_zones; ++zone)
        if (moves(camera, zone)) zones |= 1U << (zone - 1);
    return bas_value::of_integer(static_cast<std::int32_t>(zones));
}

// No pictures are kept that a pixel could be read from.
bas_value fnc_pixel(bas_arguments arguments) {
    if (arguments.size() < 3) fnc_check_count(arguments, 3, 3, "PIXEL");
    fnc_check_count(arguments, 3, 3, "SENSE");
    return bas_value::of_integer(-1);
}
