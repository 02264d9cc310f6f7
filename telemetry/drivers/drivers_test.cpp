// What every driver says for every request: a row of the table for each thing worth knowing, and
// all operations with numbers that nobody should send.
#include "telemetry/drivers/drivers.h"

#include "platform/kernel/kernel.h"
#include "runtime/text/text.h"
#include "telemetry/services/services.h"
#include "tests/support/tcp_pair.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using operation = tlm_operation tlm_ops::*;

// ---------------------------------------------------------------- requests

struct setup {
    // run() adds the bit of the movement asked for, so a row lists just those that go on beside
    // it. Naming the same one again changes nothing, because the bits are or'ed.
    std::uint32_t motion = 0; // beside what is asked for
    // One number serves for both, so a driver that keeps its state by index keeps it apart for
    // each address used here. At 0, the default, Pelco D's frames show camera 01 and Pelco P's
    // show 00.
    int address = 0;          // also the camera's index
    // These are the speeds noted at the camera, apart from the request's value. A driver may read
    // either, which is why the Ernitec row for tilt_speed gives 8 twice.
    int pan_speed = 7, tilt_speed = 7, zoom_speed = 15, fixed_zoom_speed = 0;
    // stop_patrol with value 0 names no patrol, so rows that end a certain one give its number
    // here: 2 for the CS600, 4 for Vantage and Samsung.
    int patrol = 0;
    // Turns a movement into a key of the menu for some drivers: at speed 15, pan_left on Ultrak is
    // 01 80 80 without it and 45 80 80 with it.
    bool menu_open = false;
};

// What went to cameras of the network: pages, with a name where a newer one takes their place, and
// datagrams as bytes.
std::string over_network;
// The separator is the one said() puts between steps, so a row reads alike whether its parts were
// pages, datagrams or frames.
void add_over_network(const std::string &text) {
    over_network += (over_network.empty() ? "" : " | ") + text;
}

// One camera, at the second input of its server.
void play_network_camera() {
    // The password and channel 2 reappear in the expected pages and datagrams, so a change here
    // must be made in the rows as well. The answer is filled in even for a camera that is then
    // refused.
    telemetry_calls.ip_camera = [](int camera, telemetry_ip_camera *found) {
        *found = {.host = "10.0.0.9", .user = "root", .password = "secret", .channel = 2};
        // Rows at index 0 find this camera and the row at address 3 doesn't, so the number that
        // arrives here counts from 1.
        return camera == 1;
    };
    // Nothing waits in this fake: each page is noted at once, in the order of the calls, with its
    // name in front if it has one. The driver gets 0 back.
    telemetry_calls.ip_request = [](int, const std::string &page, const std::string &state) {
        add_over_network(state.empty() ? page : state + ": " + page);
        return 0;
    };
    // Writes the port and then each byte in hex, so port 4000 with three bytes becomes 4000: 00 00
    // 29. The size goes back, as a socket would report a datagram that went out whole.
    telemetry_calls.ip_datagram = [](int, int port, std::span<const std::uint8_t> data) {
        std::string text = std::to_string(port) + ":";
        for (const std::uint8_t byte : data) text += str_printf(" %02x", byte);
        add_over_network(text);
        return int(data.size());
    };
}
// The operation is a pointer to a member of the driver's table, not a function, so one request can
// be put to any protocol. The order of the fields matters: rows give value and state by position
// and often leave out the rest.
struct asked {
    operation what;
    int value = 0, state = 0;
    setup camera = {};
    std::string_view text = {};
};

// What the manager has noted when it calls a driver.
std::uint32_t started_by(operation what) {
    // Starts only. An operation that is missing here reaches its driver with no more motion than
    // the row itself gives.
    static constexpr std::pair<operation, std::uint32_t> starts[] = {
        {&tlm_ops::pan_left, TLM_PAN_LEFT},     {&tlm_ops::pan_right, TLM_PAN_RIGHT},
        {&tlm_ops::tilt_up, TLM_TILT_UP},       {&tlm_ops::tilt_down, TLM_TILT_DOWN},
        {&tlm_ops::zoom_in, TLM_ZOOM_IN},       {&tlm_ops::zoom_out, TLM_ZOOM_OUT},
        {&tlm_ops::focus_near, TLM_FOCUS_NEAR}, {&tlm_ops::focus_far, TLM_FOCUS_FAR},
        {&tlm_ops::iris_open, TLM_IRIS_OPEN},   {&tlm_ops::iris_close, TLM_IRIS_CLOSE},
    };
    for (const auto &[start, motion] : starts)
        if (start == what) return motion;
    // This is why pan_stop with a tilt in motion leaves just the tilt going, and why pan_speed
    // without any motion finds a camera at rest.
    return 0;
}

// Calls the driver directly and leaves what it wants sent in the script; the clock isn't touched.
// Neither the table's pointer nor the operation is checked here, and the limits test goes through
// the whole list of operations, so a driver needs something callable behind each of them.
int run(int protocol, const asked &request, tlm_script &script) {
    // New for each request, so nothing is carried over in the camera. What a driver remembers
    // between two requests, such as a recording or a running patrol, is its own state.
    tlm_camera camera;
    camera.protocol = protocol;
    camera.index = camera.address = request.camera.address;
    camera.motion = request.camera.motion | started_by(request.what);
    camera.pan_speed = request.camera.pan_speed;
    camera.tilt_speed = request.camera.tilt_speed;
    camera.zoom_speed = request.camera.zoom_speed;
    camera.fixed_zoom_speed = request.camera.fixed_zoom_speed;
    camera.patrol = request.camera.patrol;
    camera.menu_open = request.camera.menu_open;
    return (tlm_protocol_table[protocol].ops->*request.what)(
        {camera, request.value, request.state, request.text}, script);
}

// One byte alone is shown in hex even if it is printable: Sanyo sends 25 as a step of its own,
// which would come out as a percent sign. 2 and 3 count as text because Panasonic's words stand
// between them. One byte outside the range, such as ff, turns the whole frame to hex.
bool is_text(const std::vector<std::uint8_t> &frame) {
    return frame.size() > 1 && std::ranges::all_of(frame, [](std::uint8_t byte) {
               return byte == 2 || byte == 3 || (byte >= ' ' && byte <= '~');
           });
}

// "ff 01 00 07 00 05 0d": a frame, or its text; "every 500": it is repeated; "wait 100", but for
// the short gaps between frames; "|" between steps; "*201:" for the line's camera. A refused
// request gives its reason, one that sends nothing "".
std::string said(int protocol, const asked &request) {
    tlm_script script;
    // Cleared before the clock moves, so whatever an earlier request still had waiting and sent
    // during those 100 ms would show in this answer.
    over_network.clear();
    kernel::advance(100); // some cameras want to be left alone between requests
    // A refusal is told by its reason alone; the script isn't looked at. That it is empty in such
    // a case is checked by the limits test.
    if (const int result = run(protocol, request, script); result != TLM_SUCCESS)
        return tlm_reason(result);
    // The datagram reaches the fake after the driver has returned, so the text must not be read
    // before that work is done.
    if (protocol == TLM_JVC_IP) kernel::settle(); // in the background
    std::string text = over_network;
    const auto add = [&](const std::string &more) { text += (text.empty() ? "" : " ") + more; };
    // The name takes the place of the network's text instead of following it. QV_RS232 names its
    // line this way, *200 for address 16 and *218 for address 17, with the keys behind the colon.
    if (!script.name().empty())
        text = std::string(script.name().begin(), script.name().end()) + ":";
    for (const auto &step : script.steps()) {
        // Steps are told apart by where they are, not by what they hold, since one frame can occur
        // twice in a script, as in Ultrak's store_preset. The first gets a bar as well if pages or
        // datagrams stand before it.
        if (&step != &script.steps().front() || !over_network.empty()) add("|");
        // A step without a frame prints no bytes, just its pause: Pelco D's stop_all begins with
        // one and so reads wait 100 before the bar.
        if (is_text(step.frame))
            add(std::string(step.frame.begin(), step.frame.end()));
        else
            for (const std::uint8_t byte : step.frame) add(str_printf("%02x", byte));
        if (step.repeat_ms != 0) add("every " + std::to_string(step.repeat_ms));
        // Below 100 ms a driver's gap can change without touching its rows. From there on the
        // number is exact, and pauses behind one frame add up: Ernitec's gap of 100 and its 1200
        // read wait 1300.
        if (step.pause_ms >= 100) add("wait " + std::to_string(step.pause_ms));
    }
    return text;
}

// ---------------------------------------------------------------- the table

struct row {
    int protocol;
    asked request;
    // Compared as a whole, so one changed byte or a step in another place fails the row. An empty
    // text means that the request was accepted and nothing was sent.
    const char *expected;
    // Played first at the same protocol, through said() too, so each takes its 100 ms of the
    // clock; what they say isn't compared. They have their own setup, which means address 0 unless
    // they give another.
    std::vector<asked> before = {};
};

// Rows run from top to bottom on drivers that keep their state, so a new row can be changed by
// those above it; init in before gives it a fresh start. To check a frame by hand: Pelco D's
// preset 5 ends in 0d, the sum of 01, 00, 07, 00 and 05. Philips' zoom_in adds up to 15b hex, of
// which seven bits leave 5b.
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

    // Kalatel: a camera rests when it no longer hears its movements
    {TLM_KALATEL, {&tlm_ops::goto_preset, 5, 0, {.address = 3}}, "03 83 05"},
    {TLM_KALATEL, {&tlm_ops::store_preset, 64}, "Bad Parameter"},
    {TLM_KALATEL,
     {&tlm_ops::tilt_up, 0, 0, {.motion = TLM_PAN_LEFT}},
     "00 91 0e 00 88 0e every 80",
     {{&tlm_ops::init}, {&tlm_ops::pan_left}}},
    {TLM_KALATEL,
     {&tlm_ops::pan_stop, 0, 0, {.motion = TLM_TILT_UP}},
     "00 88 0e every 80",
     {{&tlm_ops::init}, {&tlm_ops::pan_left}, {&tlm_ops::tilt_up}}},
    {TLM_KALATEL,
     {&tlm_ops::tilt_up},
     "00 88 0e every 80",
     {{&tlm_ops::pan_left}}}, // a preset has ended that
    {TLM_KALATEL, {&tlm_ops::pan_stop}, "", {{&tlm_ops::init}, {&tlm_ops::pan_left}}},
    {TLM_KALATEL, {&tlm_ops::stop_patrol, 0}, "00 91 04"},
    {TLM_KALATEL, {&tlm_ops::menu_on}, "00 9e 2b | 00 9e 3a | 00 9e 28"},

    // Panasonic: each model's own words, only 64 presets
    {TLM_PANASONIC_CS600, {&tlm_ops::init}, "\2ADZZ:RON:7\3"},
    {TLM_PANASONIC_CS600,
     {&tlm_ops::pan_left, 0, 0, {.address = 4, .pan_speed = 15, .tilt_speed = 15}},
     "\2AD05;GCF:2021368:2022770\3 every 1000"},
    {TLM_PANASONIC_CS600,
     {&tlm_ops::zoom_in, 0, 0, {.motion = TLM_PAN_LEFT}},
     "\2AD01;GC7:2021228\3 every 1000 | \2AD01;GCF:2021368:2022330\3 every 1000"},
    {TLM_PANASONIC_CS600,
     {&tlm_ops::store_preset, 17},
     "\2AD01;GCV:2021540:2022100:2021542:2021543\3"},
    {TLM_PANASONIC_CS600, {&tlm_ops::stop_patrol, 0, 0, {.patrol = 2}}, "\2AD01;GC7:2021431\3"},
    {TLM_PANASONIC_CS850, {&tlm_ops::goto_preset, 1}, "\2AD01;GC7:9030000\3"},
    {TLM_PANASONIC_CS850, {&tlm_ops::store_preset, 1}, "\2AD01;GC7:9030064\3"},
    {TLM_PANASONIC_CS850, {&tlm_ops::goto_preset, 101}, "Bad Parameter"}, // would store 1
    {TLM_PANASONIC_CS850,
     {&tlm_ops::tilt_down, 0, 0, {.motion = TLM_ZOOM_OUT}},
     "\2AD01;GC7:9027E77\3 every 1000"},
    {TLM_PANASONIC_CS850, {&tlm_ops::pan_left, 0, 0, {.menu_open = true}}, "\2AD01;GC7:0021945\3"},
    {TLM_PANASONIC_CS850,
     {&tlm_ops::menu_select, 0},
     "\2AD01;GC7:90300A5\3", // ends the recording
     {{&tlm_ops::patrol_select, 1}}},

    // Philips: seven bits of the sum
    {TLM_PHILIPS, {&tlm_ops::stop_all}, "87 00 00 05 00 00 00 0c"},
    {TLM_PHILIPS, {&tlm_ops::pan_left}, "87 00 00 05 00 38 02 46"},
    {TLM_PHILIPS, {&tlm_ops::zoom_in}, "87 00 00 05 77 38 20 5b"},
    {TLM_PHILIPS_232, {&tlm_ops::goto_preset, 200}, "86 00 00 07 15 48 6a"},
    {TLM_PHILIPS,
     {&tlm_ops::menu_on, 0, 0, {.address = 31}},
     "86 00 1f 07 02 5a 08 wait 270 | 86 00 1f 07 01 2e 5b"},
    {TLM_PHILIPS, {&tlm_ops::menu_select}, "Bad Context", {{&tlm_ops::init}}},

    // Sensormatic: only what moves is repeated
    {TLM_SENSORMATIC, {&tlm_ops::stop_all}, "01 93 6c"},
    {TLM_SENSORMATIC, {&tlm_ops::goto_preset, 5}, "01 bc 43"},
    {TLM_SENSORMATIC, {&tlm_ops::store_preset, 1, 0, {.motion = TLM_PAN_LEFT}}, "01 a8 57"},
    {TLM_SENSORMATIC, {&tlm_ops::store_preset, 8}, "Bad Parameter"},
    {TLM_SENSORMATIC, {&tlm_ops::pan_left}, "01 c0 81 1a a4 every 10000"},
    {TLM_SENSORMATIC,
     {&tlm_ops::pan_stop, 0, 0, {.motion = TLM_TILT_DOWN}},
     "01 83 7c | 01 c0 85 1a a0 every 10000"},
    {TLM_SENSORMATIC, {&tlm_ops::stop_patrol, 1}, "01 9a 65 | 01 b0 4f | 01 9b 64"},
    {TLM_SENSORMATIC,
     {&tlm_ops::aux_control, 0, 1},
     "01 e5 1a",
     {{&tlm_ops::init}, {&tlm_ops::aux_control, 2, 1}}},
    {TLM_SENSORMATIC, {&tlm_ops::menu_exit}, "01 b8 47", {{&tlm_ops::patrol_select, 2}}},

    // Corbel
    {TLM_CORBEL, {&tlm_ops::stop_all}, "aa 02 01 00 00 00 00 01 03"},
    {TLM_CORBEL, {&tlm_ops::tilt_up, 0, 0, {.motion = TLM_PAN_LEFT}}, "aa 02 01 05 00 77 77 f4 03"},
    {TLM_CORBEL, {&tlm_ops::clear_preset, 11}, "aa 02 01 85 00 00 00 86 03"},
    {TLM_CORBEL, {&tlm_ops::clear_preset, 8}, "Bad Parameter"},
    {TLM_CORBEL,
     {&tlm_ops::stop_patrol, 0},
     "aa 02 01 01 00 33 00 35 03 | aa 02 01 00 00 00 00 01 03"},
    {TLM_CORBEL,
     {&tlm_ops::patrol_select, 5},
     "aa 02 01 90 01 01 00 93 03 | aa 02 01 87 0d 00 00 95 03"},

    // Vantage: 1b is marked wherever it stands
    {TLM_VANTAGE, {&tlm_ops::stop_all}, "41 20 01 02 40 00 00 00 53 1b 00"},
    {TLM_VANTAGE, {&tlm_ops::pan_left, 0, 0, {.pan_speed = 0}}, "41 20 01 02 40 c5 00 00 8e 1b 00"},
    {TLM_VANTAGE, {&tlm_ops::pan_speed, 10}, ""}, // it rests
    {TLM_VANTAGE,                                 // the pan has ended with a preset
     {&tlm_ops::tilt_up},
     "41 20 01 02 40 00 3b 00 18 1b 00",
     {{&tlm_ops::pan_left}}},
    {TLM_VANTAGE, {&tlm_ops::goto_preset, 27}, "41 20 01 40 04 02 00 1b 03 34 1b 00"},
    {TLM_VANTAGE, {&tlm_ops::goto_preset, 170}, "41 20 01 40 07 02 00 0a 42 1b 00"},
    {TLM_VANTAGE, {&tlm_ops::stop_patrol, 0, 0, {.patrol = 4}}, "41 20 01 40 05 01 01 4f 1b 00"},

    // Ernitec: the iris keys are the menu's
    {TLM_ERNITEC, {&tlm_ops::pan_left}, "02 00 01 02 00 05 every 1000 wait 100"},
    {TLM_ERNITEC,
     {&tlm_ops::tilt_speed, 8, 0, {.pan_speed = 15, .tilt_speed = 8}},
     "02 00 0e f0 80 80 wait 100"},
    {TLM_ERNITEC, {&tlm_ops::iris_open}, "Unsupported Cmd"},
    {TLM_ERNITEC,
     {&tlm_ops::store_preset, 5, 0, {.motion = TLM_PAN_LEFT}},
     "02 00 05 05 0c wait 100"},
    {TLM_ERNITEC, {&tlm_ops::goto_preset, 261}, "Bad Parameter"}, // not 5
    {TLM_ERNITEC,
     {&tlm_ops::stop_patrol, 3},
     "02 00 01 06 00 09 wait 100 | 02 00 0e 10 70 90 wait 1300 | 02 00 0e 00 70 80 wait 100 | "
     "02 00 01 00 00 03 wait 600 | 02 00 02 67 6b wait 100",
     {{&tlm_ops::init}, {&tlm_ops::stop_patrol, 2}}},

    // Samsung
    {TLM_SAMSUNG, {&tlm_ops::stop_all}, "a0 fe 01 01 00 00 00 00 ff"},
    {TLM_SAMSUNG, {&tlm_ops::pan_left, 0, 0, {.pan_speed = 0}}, "a0 fe 01 01 00 01 0d 00 f1"},
    {TLM_SAMSUNG,
     {&tlm_ops::pan_right, 0, 0, {.pan_speed = 15}},
     "a0 fe 01 01 00 02 40 00 bd", // without the other direction
     {{&tlm_ops::init}, {&tlm_ops::pan_left}}},
    {TLM_SAMSUNG, {&tlm_ops::menu_numeric_key, 3}, "a0 fe 01 03 04 ff ff ff fc"},
    {TLM_SAMSUNG, {&tlm_ops::stop_patrol, 0, 0, {.patrol = 4}}, "a0 fe 01 03 13 00 ff ff ec"},
    {TLM_SAMSUNG,
     {&tlm_ops::auto_focus},
     "a0 fe 01 01 04 00 00 00 fb | a0 fe 01 01 00 00 00 00 ff",
     {{&tlm_ops::init}}},

    // Ultrak
    {TLM_ULTRAK, {&tlm_ops::stop_all}, "00 00 80 80 80 e0"},
    {TLM_ULTRAK, {&tlm_ops::pan_right, 0, 0, {.pan_speed = 15}}, "00 00 ff 80 80 a0"},
    {TLM_ULTRAK, {&tlm_ops::pan_left, 0, 0, {.pan_speed = 15}}, "00 00 01 80 80 20"},
    {TLM_ULTRAK,
     {&tlm_ops::pan_left, 0, 0, {.pan_speed = 15, .menu_open = true}},
     "00 00 45 80 80 40 wait 600"},
    {TLM_ULTRAK, {&tlm_ops::goto_preset, 7, 0, {.address = 3}}, "b0 03 50 07 00 00"},
    {TLM_ULTRAK,
     {&tlm_ops::store_preset, 7},
     "b0 00 51 00 00 00 | b0 00 4a 30 00 c0 | b0 00 4a 37 00 20 | b0 00 4a 0d 00 80 | "
     "b0 00 4a 50 00 60 | b0 00 4a 53 00 00 | b0 00 4a 30 00 c0 | b0 00 4a 37 00 20 | "
     "b0 00 4a 27 00 60 wait 1500 | b0 00 4a 0d 00 80 | b0 00 4a 53 00 00"},
    {TLM_ULTRAK,
     {&tlm_ops::aux_control, 2, 0},
     "b0 00 f5 00 3f 80",
     {{&tlm_ops::init}, {&tlm_ops::aux_control, 2, 1}}},

    // BBV
    {TLM_BBV_RS485, {&tlm_ops::stop_all}, "b0 00 00 00 00 00 bf 0f"},
    {TLM_BBV_RS485, {&tlm_ops::pan_right}, "b0 00 00 02 1e 1e bf 0d"},
    {TLM_BBV_RS485, {&tlm_ops::aux_control, 1, 1}, "b0 00 00 09 00 03 bf 05"},
    {TLM_BBV_RS485, {&tlm_ops::aux_control, 3, 0}, "b0 00 00 0b 00 01 bf 05"},
    {TLM_BBV_RS485, {&tlm_ops::zoom_speed, 12}, "b0 00 00 25 00 02 bf 28"},
    {TLM_BBV_RS485,
     {&tlm_ops::stop_patrol, 0},
     "b0 00 00 00 04 1e bf 15 | b0 00 00 04 04 1e bf 11 | b0 00 00 00 00 00 bf 0f"},

    // Mark Mercer
    {TLM_MARKMERCER, {&tlm_ops::pan_left, 0, 0, {.pan_speed = 9}}, "[@01TL30]", {{&tlm_ops::init}}},
    {TLM_MARKMERCER,
     {&tlm_ops::zoom_in, 0, 0, {.motion = TLM_PAN_RIGHT, .pan_speed = 15, .zoom_speed = 7}},
     "[@01TR60I15]",
     {{&tlm_ops::init}, {&tlm_ops::pan_right}}},
    {TLM_MARKMERCER,
     {&tlm_ops::pan_speed, 0, 0, {.motion = TLM_PAN_LEFT, .pan_speed = 0}},
     "[@01*]",
     {{&tlm_ops::init}, {&tlm_ops::pan_left}}},
    {TLM_MARKMERCER,
     {&tlm_ops::tilt_up},
     "[@01TU20]",
     {{&tlm_ops::pan_left}}}, // a preset has ended that
    {TLM_MARKMERCER, {&tlm_ops::store_preset, 45}, "[@01P450103NYNN]"},
    {TLM_MARKMERCER, {&tlm_ops::store_preset, 125}, "[@01P1250103NNNN]"},
    {TLM_MARKMERCER, {&tlm_ops::menu_select}, "Bad Context", {{&tlm_ops::init}}},
    {TLM_MARKMERCER, {&tlm_ops::stop_patrol, 7}, "[@001L133]"},

    // JVC
    {TLM_JVC, {&tlm_ops::stop_patrol, 2}, "b1 01 01 83 42 26 01 | b1 01 01 83 42 27 01"},
    {TLM_JVC,
     {&tlm_ops::pan_left},
     "b1 01 01 83 42 26 00 | b1 01 01 83 45 01 17", // the patrol first
     {{&tlm_ops::stop_patrol, 2}}},
    {TLM_JVC, {&tlm_ops::pan_speed, 7}, ""}, // it rests
    {TLM_JVC, {&tlm_ops::zoom_stop, 0, 0, {.address = 31}}, "b1 01 20 82 45 0e"},
    {TLM_JVC, {&tlm_ops::store_preset, 64}, "b1 01 01 83 45 28 40"},
    {TLM_JVC, {&tlm_ops::clear_preset, 64}, "Bad Parameter"},

    // Sanyo: the byte behind the word keeps the camera moving
    {TLM_SANYO,
     {&tlm_ops::tilt_up, 0, 0, {.motion = TLM_PAN_LEFT, .pan_speed = 0, .tilt_speed = 0}},
     "wait 200 | f1 | 01 | f4 | 01 wait 110 | fd wait 110 | 25 | 06 | 00 wait 110 | 1f every 50"},
    {TLM_SANYO,
     {&tlm_ops::pan_left, 0, 0, {.pan_speed = 15, .tilt_speed = 15}},
     "wait 200 | f1 | 01 | f4 | 01 wait 110 | fd wait 110 | 25 | 02 | 3f wait 110 | 1f every 50"},
    {TLM_SANYO,
     {&tlm_ops::stop_all},
     "wait 200 | f1 | 01 | f4 | 01 wait 110 | fd wait 110 | 25 | 00 | 00 wait 110"},
    {TLM_SANYO,
     {&tlm_ops::patrol_goto_preset, 2},
     "wait 200 | f1 | 01 | f4 | 01 wait 110 | fd wait 110 | 28 wait 110 | 02 wait 110"},
    {TLM_SANYO, {&tlm_ops::iris_open}, "f1 01 f4 01 14 every 500"},
    {TLM_SANYO, {&tlm_ops::goto_preset, 0}, "Bad Parameter"},

    // Vicon
    {TLM_VICON, {&tlm_ops::goto_preset, 12, 0, {.address = 20}}, "81 55 | 00 00 00 00 10 0c 00 00"},
    {TLM_VICON, {&tlm_ops::goto_preset, 5}, "80 51 | 00 00 00 25 10 05 00 00"},
    {TLM_VICON, {&tlm_ops::goto_preset, 261}, "Bad Parameter"}, // not 5
    {TLM_VICON,
     {&tlm_ops::pan_left, 0, 0, {.pan_speed = 15, .tilt_speed = 0}},
     "80 51 | 40 00 00 00 08 00 00 00"},
    {TLM_VICON,
     {&tlm_ops::patrol_goto_preset, 0},
     "80 51 | 00 00 00 00 03 5d 03 5d | 80 51 | 04 00 00 00 03 5d 03 5d",
     {{&tlm_ops::init}, {&tlm_ops::patrol_goto_preset, 1}}},

    // Sony camera blocks
    {TLM_SONY_232, {&tlm_ops::zoom_in}, "81 01 04 15 02 ff | 81 01 04 07 27 ff"},
    {TLM_SONY_232,
     {&tlm_ops::stop_all},
     "81 01 04 15 03 ff | 81 01 04 07 00 ff | 81 01 04 08 00 ff"},
    {TLM_SONY_232, {&tlm_ops::goto_preset, 112}, "81 01 04 18 01 ff"},
    {TLM_SONY_232, {&tlm_ops::goto_preset, 99}, "Bad Parameter"},
    {TLM_SONY_232,
     {&tlm_ops::preset_function, 3, 0},
     "81 01 04 39 0a ff | 81 01 04 4a 00 00 00 0f ff"},

    // Tressa and QV domes: 02, 03 and 1b are stuffed
    {TLM_TRESSA,
     {&tlm_ops::stop_all},
     "02 49 01 04 00 00 4c 03 | 02 4a 01 05 00 00 4e 03",
     {{&tlm_ops::init}}},
    {TLM_TRESSA, {&tlm_ops::store_preset, 3}, "02 49 01 09 1b 82 43 03", {{&tlm_ops::init}}},
    {TLM_TRESSA,
     {&tlm_ops::pan_right, 0, 0, {.motion = TLM_TILT_UP}},
     "02 49 01 04 c8 38 bc 03",
     {{&tlm_ops::init}}},
    {TLM_TRESSA, {&tlm_ops::goto_preset, 251}, "Bad Parameter"},
    {TLM_TRESSA, {&tlm_ops::menu_exit}, "Unsupported Cmd"},
    {TLM_TRESSA, {&tlm_ops::relative_zoom, 50}, "Unsupported Cmd"}, // QV domes only
    {TLM_QV_RS485, {&tlm_ops::menu_exit}, "02 49 01 71 39 03", {{&tlm_ops::init}}},
    {TLM_QV_RS485, {&tlm_ops::define_zone, 3, 1}, "Bad Context", {{&tlm_ops::define_zone, 2, 0}}},

    // QV domes
    {TLM_QV_RS232, {&tlm_ops::goto_preset, 99}, "*201: *999"},
    {TLM_QV_RS232, {&tlm_ops::goto_preset, 100}, "*201: *882100"},
    {TLM_QV_RS232, {&tlm_ops::goto_preset, 1000}, "Bad Parameter"},
    {TLM_QV_RS232, {&tlm_ops::pan_left, 0, 0, {.address = 16}}, "*200: 34"},
    {TLM_QV_RS232, {&tlm_ops::pan_left, 0, 0, {.address = 17}}, "*218: 34"}, // not camera 1
    {TLM_QV_RS232, {&tlm_ops::relative_pan_tilt, 100, 50}, "*201: *829950"},

    // Cameras of the network
    {TLM_AXIS_IP,
     {&tlm_ops::tilt_down, 0, 0, {.motion = TLM_PAN_LEFT, .pan_speed = 15}},
     "turn: axis-cgi/com/ptz.cgi?continuouspantiltmove=-100,-46,&camera=2"},
    {TLM_AXIS_IP, {&tlm_ops::pan_speed, 7}, ""}, // it rests
    {TLM_AXIS_IP,
     {&tlm_ops::zoom_in},
     "/axis-cgi/admin/param.cgi?action=update&GuardTour.G0.Running=no | "
     "zoom: axis-cgi/com/ptz.cgi?continuouszoommove=100&camera=2",
     {{&tlm_ops::stop_patrol, 1}}},
    {TLM_AXIS_IP, {&tlm_ops::zoom_in, 0, 0, {.address = 3}}, "Bad Parameter"}, // no such camera
    {TLM_AXIS_IP, {&tlm_ops::aux_control, 1, 1}, "Unsupported Cmd"},
    {TLM_SONY_IP,
     {&tlm_ops::pan_right, 0, 0, {.motion = TLM_TILT_UP, .pan_speed = 15}},
     "turn: command/ptzf.cgi?Move=up-right,24"},
    {TLM_SONY_IP,
     {&tlm_ops::pan_stop, 0, 0, {.motion = TLM_TILT_UP, .pan_speed = 0, .tilt_speed = 0}},
     "command/ptzf.cgi?Move=stop,motor: command/ptzf.cgi?Move=stop,motor | "
     "turn: command/ptzf.cgi?Move=up,1"},
    {TLM_SONY_IP, {&tlm_ops::store_preset, 5}, "command/ptzf.cgi?PresetSet=5,preset5"},
    {TLM_JVC_IP,
     {&tlm_ops::pan_left, 0, 0, {.pan_speed = 15, .tilt_speed = 8}},
     "4000: 00 00 29 00 73 65 63 72 65 74 00 00 01 00 01 00 01 00 00 00 01 00 00 00 01 00 00 00 "
     "01 00 00 00 00 00 07 00"},
    {TLM_JVC_IP, {&tlm_ops::store_preset, 7}, "SetTblPos.cgi?TableNum=7"},
};

// A row that differs doesn't stop the loop, so one run lists all of them and still reaches the
// lines that put the services back.
TEST(Drivers, SayWhatTheirCamerasUnderstand) {
    // The fakes go into the one global table of services. Without this copy, put back at the end,
    // later tests would go on talking to the camera made up here.
    const telemetry_services before = telemetry_calls;
    play_network_camera();
    for (const row &each : rows) {
        for (const asked &earlier : each.before) said(each.protocol, earlier);
        // Several rows share a protocol's name, so the message adds the row's place in the table,
        // counted from 1.
        EXPECT_EQ(said(each.protocol, each.request), each.expected)
            << tlm_protocol_table[each.protocol].name << ", row " << &each - rows + 1;
    }
    telemetry_calls = before;
    // Gives the last cameras the same 100 ms that said() leaves between requests, so the next test
    // doesn't begin within a pause.
    kernel::advance(100);
}

// Its camera wants a pause behind each. Who steers doesn't wait for that.
TEST(Drivers, ThatPauseHoldUpNobodyAndSendTheNewestMotion) {
    const telemetry_services before = telemetry_calls;
    play_network_camera();
    over_network.clear();
    const std::int64_t begun = kernel::now_ms();
    // Lets the background work run after each request, up to where it has to wait. The first
    // motion can thus go out before the second is asked for, and those that follow meet a camera
    // in its pause.
    const auto ask = [](const asked &request) {
        tlm_script script;
        EXPECT_EQ(run(TLM_JVC_IP, request, script), TLM_SUCCESS);
        kernel::settle();
    };
    // The motion is given here because pan_speed adds none, and a camera at rest would be sent
    // nothing. A hundred requests for one movement must not queue up in front of the preset and
    // the stop that follow.
    for (int n = 0; n < 100; ++n) ask({&tlm_ops::pan_speed, 7, 0, {.motion = TLM_PAN_LEFT}});
    ask({&tlm_ops::goto_preset, 5});
    ask({&tlm_ops::stop_all});
    // All 102 requests were accepted without the clock having moved.
    EXPECT_EQ(kernel::now_ms(), begun);
    // Has to be enough for all three expected datagrams, so the two pauses between them may take
    // 250 ms together at most.
    kernel::advance(250);
    // The first two bytes of each datagram are left open, while the table's row for pan_left
    // spells them out. The password is the fake camera's, one byte for each character and 00
    // behind it.
    const std::string head = "4000: .. .. ", password = " 00 73 65 63 72 65 74 00 00 ";
    // The order counts: motion, preset, stop. 29 stands in both movements and 24 in the preset,
    // and 01 00 01 against 01 00 00 tells turning from rest. The bar is escaped because it would
    // mean a choice in a regular expression.
    EXPECT_THAT(over_network, testing::MatchesRegex(head + "29" + password + "01 00 01 .* \\| " +
                                                    head + "24" + password + "05 00 03 00 \\| " +
                                                    head + "29" + password + "01 00 00 .*"));
    // The stop has its pause behind it as well, which runs out here while the fakes are still in
    // place.
    kernel::advance(100);
    telemetry_calls = before;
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

// Goes to the edges of a byte, of two and three digits and of 16 bits. Many of these numbers are
// legal for one driver and not for another, so the first part accepts either result and checks
// what a refusal leaves behind; the second part demands the refusal.
TEST(Drivers, RefuseNumbersThatTheirFramesHaveNoRoomFor) {
    constexpr int numbers[] = {INT_MIN, -1,  0,   1,   15,   16,    99,
                               100,     255, 256, 999, 1000, 65536, INT_MAX};
    for (int protocol = 0; protocol < tlm_protocols; ++protocol) {
        // Such a protocol has a row in the table but no driver, and run() would follow the null
        // pointer.
        if (tlm_protocol_table[protocol].ops == nullptr) continue;
        // Adds the protocol's name to each failure below, which would otherwise look the same for
        // all drivers.
        SCOPED_TRACE(tlm_protocol_table[protocol].name);
        // That makes 14 numbers, 4 states and 2 addresses, 112 requests for each operation.
        // Drivers keep their state from one to the next, so they are also met in the middle of
        // things, such as a recording or a half-defined zone.
        for (const operation what : operations)
            for (const int value : numbers)
                for (const int state : {0, 1, -1, INT_MAX})
                    for (const int address : {0, 63}) {
                        // A new one each time, or is_empty() would speak of earlier requests too.
                        tlm_script script;
                        // ~0U sets all motion bits at once, left with right and in with out, which
                        // no row of the table does. Address 63 is also the index, and beyond what
                        // some drivers take: Ernitec stops at 32 cameras.
                        const int result =
                            run(protocol, {what, value, state, {~0U, address}}, script);
                        // A refused request must leave no steps, not even the first part of a
                        // sequence, so a driver has to check its numbers before it sends. An
                        // accepted one may leave the script empty.
                        EXPECT_TRUE(result == TLM_SUCCESS || script.is_empty());
                        EXPECT_GE(result, TLM_MISC_ERROR);
                    }
        // 65537 has 1 in its low byte and in its low 16 bits, so a driver that merely cut it down
        // would go to preset 1. In the same way -1 and INT_MAX would become ff in a byte.
        for (const operation what : numbered)
            for (const int value : {-1, 65536 + 1, INT_MAX}) {
                tlm_script script;
                // Errors are negative, so 0 and above count as accepted. The operation is printed
                // as its place in operations, counted from 0, since a pointer to member has no
                // readable form; an entry of numbered that isn't in that list would show the place
                // behind its end.
                EXPECT_LT(run(protocol, {what, value}, script), 0)
                    << value << " for operation "
                    << std::find(std::begin(operations), std::end(operations), what) - operations;
            }
    }
}

// ---------------------------------------------------------------- documents

// A camera that wants a login, and gets it for what it has refused.
TEST(Drivers, PutDocumentsWithTheCamerasLogin) {
    const telemetry_services before = telemetry_calls;
    // A real socket, because this driver's documents don't pass through the ip_request fake: they
    // go out over TCP, and the test plays the camera's side.
    const auto [listener, port] = listen_locally();
    // Static, so that the lambda can read it without a capture. The port is assigned separately
    // because an initialiser would run just once, even if the test is repeated in one process.
    static int its_port;
    its_port = port;
    // Answers for whatever camera is asked, unlike the fake above. The port travels within the
    // host's text and leads the driver to the listener.
    telemetry_calls.ip_camera = [](int, telemetry_ip_camera *found) {
        *found = {"127.0.0.1:" + std::to_string(its_port), "root", "secret", 2};
        return true;
    };
    // Empty, since the driver leaves no step in the script and returns before the camera has
    // answered; the answers are given further down.
    EXPECT_EQ(said(TLM_PSIA_IP, {&tlm_ops::pan_left, 0, 0, {.pan_speed = 15}}), "");

    // Plays the camera for one connection: takes it, reads the request, answers and closes.
    // accept() blocks this thread until the driver connects, so the document has to come from
    // another one.
    const auto hear = [listening = listener](const char *answer) {
        const int peer = accept(listening, nullptr, nullptr);
        std::string request;
        std::array<char, 2000> data;
        // TCP may deliver the header and the document in pieces, so reading goes on to the
        // document's closing tag. If the other side closes or fails first, the loop ends with what
        // has come.
        while (!request.ends_with("</PTZData>")) {
            const ssize_t count = recv(peer, data.data(), data.size(), 0);
            if (count <= 0) break;
            request.append(data.data(), std::size_t(count));
        }
        // With MSG_NOSIGNAL a connection that is gone gives an error; a SIGPIPE would end the
        // whole test program.
        send(peer, answer, std::strlen(answer), MSG_NOSIGNAL);
        close(peer);
        return request;
    };
    // The first try is turned away with a challenge for Basic authentication, and its text is
    // dropped. As the connection is closed, the second try needs a new one, which the next call
    // accepts.
    hear("HTTP/1.1 401 No\r\nWWW-Authenticate: Basic realm=\"a\"\r\nConnection: close\r\n"
         "Content-Length: 0\r\n\r\n");
    const std::string request =
        hear("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
    // Channel 2 comes from the fake camera and must turn up in the path.
    EXPECT_TRUE(request.starts_with("PUT /PSIA/PTZ/channels/2/continuous HTTP/1.1\r\n"));
    EXPECT_NE(request.find("Authorization: Basic cm9vdDpzZWNyZXQ=\r\n"), std::string::npos);
    // Speed 15 to the left becomes -100, as in the Axis row: the sign is the direction. The
    // document names all three axes, so those at rest are there with 0.
    EXPECT_NE(request.find("<pan>-100</pan><tilt>0</tilt><zoom>0</zoom>"), std::string::npos);
    // The background work has to be over before the listener and the fake it uses go away.
    kernel::settle();
    close(listener);
    telemetry_calls = before;
}

} // namespace
