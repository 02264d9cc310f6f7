// What every driver says for every request: a row of the table for each thing worth knowing, and
// all operations with numbers that nobody should send.
#include "telemetry/drivers/drivers.h"

#include "runtime/text/text.h"

#include <climits>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

using operation = tlm_operation tlm_ops::*;

// ---------------------------------------------------------------- requests

struct setup {
    std::uint32_t motion = 0; // with what is asked for
    int address = 0;          // also the camera's index
    int pan_speed = 7, tilt_speed = 7, fixed_zoom_speed = 0;
};
struct asked {
    operation what;
    int value = 0, state = 0;
    setup camera = {};
    std::string_view text = {};
};

int run(int protocol, const asked &request, tlm_script &script) {
    tlm_camera camera;
    camera.protocol = protocol;
    camera.index = camera.address = request.camera.address;
    camera.motion = request.camera.motion;
    camera.pan_speed = request.camera.pan_speed;
    camera.tilt_speed = request.camera.tilt_speed;
    camera.fixed_zoom_speed = request.camera.fixed_zoom_speed;
    return (tlm_protocol_table[protocol].ops->*request.what)(
        {camera, request.value, request.state, request.text}, script);
}

// "ff 01 00 07 00 05 0d": a frame; "every 500": it is repeated; "wait 100"; "|" between steps. A
// refused request gives its reason, one that sends nothing "".
std::string said(int protocol, const asked &request) {
    tlm_script script;
    if (const int result = run(protocol, request, script); result != TLM_SUCCESS)
        return tlm_reason(result);
    std::string text;
    const auto add = [&](const std::string &more) { text += (text.empty() ? "" : " ") + more; };
    for (const auto &step : script.steps()) {
        if (!text.empty()) add("|");
        for (const std::uint8_t byte : step.frame) add(str_printf("%02x", byte));
        if (step.repeat_ms != 0) add("every " + std::to_string(step.repeat_ms));
        if (step.pause_ms != 0) add("wait " + std::to_string(step.pause_ms));
    }
    return text;
}

// ---------------------------------------------------------------- the table

struct row {
    int protocol;
    asked request;
    const char *expected;
    std::vector<asked> before = {};
};

const row rows[] = {
    // Pelco
    {TLM_PELCO_P, {&tlm_ops::stop_all}, "a0 00 00 00 00 00 af 0f"},
    {TLM_PELCO_D, {&tlm_ops::stop_all}, "wait 100 | ff 01 00 00 00 00 01"},
    {TLM_PELCO_D, {&tlm_ops::goto_preset, 5}, "ff 01 00 07 00 05 0d"},
    {TLM_PELCO_D, {&tlm_ops::goto_preset, 256}, "Bad Parameter"},
    {TLM_PELCO_P,
     {&tlm_ops::pan_left,
      0,
      0,
      {.motion = TLM_PAN_LEFT | TLM_TILT_DOWN, .address = 2, .pan_speed = 15}},
     "a0 02 00 14 3f 2d af 0b every 500"},
    {TLM_PELCO_D,
     {&tlm_ops::focus_far, 0, 0, {.motion = TLM_FOCUS_FAR | TLM_IRIS_OPEN}},
     "wait 100 | ff 01 02 80 00 00 83 every 500"},
    {TLM_PELCO_D, {&tlm_ops::pan_speed, 3}, ""}, // it rests
    {TLM_PELCO_D, {&tlm_ops::zoom_speed, 15}, "ff 01 00 25 00 03 29"},
    {TLM_PELCO_D, {&tlm_ops::zoom_speed, 15, 0, {.fixed_zoom_speed = -1}}, ""},
    {TLM_PELCO_P, {&tlm_ops::aux_control, 1, 1}, "a0 00 00 09 00 02 af 04"},
    {TLM_PELCO_D, {&tlm_ops::aux_control, 3, 0}, "ff 01 00 0b 00 02 0e"},
    {TLM_PELCO_D, {&tlm_ops::stop_patrol, 120}, "ff 01 00 23 00 78 9c"},
    {TLM_PELCO_D, {&tlm_ops::stop_patrol, 121}, "Bad Parameter"},
    {TLM_PELCO_D,
     {&tlm_ops::menu_select, 1},
     "ff 01 04 00 00 00 05 wait 200 | ff 01 00 00 00 00 01"},
    {TLM_PELCO_D,
     {&tlm_ops::menu_select, 1},
     "ff 01 00 21 00 04 26", // ends the recording
     {{&tlm_ops::patrol_select, 4}}},
    {TLM_PELCO_D, {&tlm_ops::define_zone, 2, 1}, "Bad Context", {{&tlm_ops::define_zone, 1, 0}}},
    {TLM_PELCO_D,
     {&tlm_ops::define_zone, 1, 1},
     "ff 01 00 13 00 01 15",
     {{&tlm_ops::define_zone, 1, 0}}},
};

TEST(Drivers, SayWhatTheirCamerasUnderstand) {
    for (const row &each : rows) {
        for (const asked &earlier : each.before) said(each.protocol, earlier);
        EXPECT_EQ(said(each.protocol, each.request), each.expected)
            << tlm_protocol_table[each.protocol].name << ", row " << &each - rows + 1;
    }
}

// ---------------------------------------------------------------- numbers beyond all limits

constexpr operation operations[] = {
    &tlm_ops::init,
    &tlm_ops::select_monitor,
    &tlm_ops::select_camera,
    &tlm_ops::aux_control,
    &tlm_ops::goto_preset,
    &tlm_ops::store_preset,
    &tlm_ops::sequence_control,
    &tlm_ops::stop_patrol,
    &tlm_ops::zoom_in,
    &tlm_ops::zoom_out,
    &tlm_ops::zoom_stop,
    &tlm_ops::focus_near,
    &tlm_ops::focus_far,
    &tlm_ops::focus_stop,
    &tlm_ops::iris_open,
    &tlm_ops::iris_close,
    &tlm_ops::iris_stop,
    &tlm_ops::pan_left,
    &tlm_ops::pan_right,
    &tlm_ops::pan_stop,
    &tlm_ops::tilt_up,
    &tlm_ops::tilt_down,
    &tlm_ops::tilt_stop,
    &tlm_ops::stop_all,
    &tlm_ops::raw_command,
    &tlm_ops::tilt_speed,
    &tlm_ops::pan_speed,
    &tlm_ops::zoom_speed,
    &tlm_ops::focus_speed,
    &tlm_ops::release_camera,
    &tlm_ops::patrol_goto_preset,
    &tlm_ops::clear_preset,
    &tlm_ops::alarm_state,
    &tlm_ops::auto_zoom,
    &tlm_ops::auto_focus,
    &tlm_ops::auto_iris,
    &tlm_ops::menu_on,
    &tlm_ops::menu_exit,
    &tlm_ops::menu_cursor_up,
    &tlm_ops::menu_cursor_down,
    &tlm_ops::menu_cursor_left,
    &tlm_ops::menu_cursor_right,
    &tlm_ops::menu_select,
    &tlm_ops::menu_numeric_key,
    &tlm_ops::status_poll,
    &tlm_ops::patrol_select,
    &tlm_ops::autopan_select,
    &tlm_ops::define_zone,
    &tlm_ops::reset_dome,
    &tlm_ops::colour_mono,
    &tlm_ops::preset_function,
    &tlm_ops::absolute_pan_tilt,
    &tlm_ops::relative_pan_tilt,
    &tlm_ops::relative_zoom,
    &tlm_ops::set_origin,
    &tlm_ops::write_variable,
};

// Where a wrong number would be another position or output of the camera.
constexpr operation numbered[] = {
    &tlm_ops::aux_control, &tlm_ops::goto_preset,  &tlm_ops::store_preset,
    &tlm_ops::stop_patrol, &tlm_ops::clear_preset, &tlm_ops::define_zone,
};

TEST(Drivers, RefuseNumbersThatTheirFramesHaveNoRoomFor) {
    constexpr int numbers[] = {INT_MIN, -1,  0,   1,   15,   16,    99,
                               100,     255, 256, 999, 1000, 65536, INT_MAX};
    for (int protocol = 0; protocol < tlm_protocols; ++protocol) {
        if (tlm_protocol_table[protocol].ops == nullptr) continue;
        SCOPED_TRACE(tlm_protocol_table[protocol].name);
        for (const operation what : operations)
            for (const int value : numbers)
                for (const int state : {0, 1, -1, INT_MAX})
                    for (const int address : {0, 63}) {
                        tlm_script script;
                        const int result =
                            run(protocol, {what, value, state, {~0U, address}}, script);
                        EXPECT_TRUE(result == TLM_SUCCESS || script.is_empty());
                        EXPECT_GE(result, TLM_MISC_ERROR);
                    }
        for (const operation what : numbered)
            for (const int value : {-1, 65536 + 1, INT_MAX}) {
                tlm_script script;
                EXPECT_LT(run(protocol, {what, value}, script), 0)
                    << value << " for operation "
                    << std::find(std::begin(operations), std::end(operations), what) - operations;
            }
    }
}

} // namespace
