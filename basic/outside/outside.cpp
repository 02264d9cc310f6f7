#include "basic/outside/outside.h"

#include "alarms/setstate/setstate.h"
#include "analytics/vmd/vmd.h"
#include "basic/values/values.h"
#include "cameras/camfail/camfail.h"
#include "net/interfaces/interfaces.h"
#include "platform/kernel/kernel.h"
#include "store/record/record.h"
#include "telemetry/frontend/frontend.h"
#include "vout/statusline/statusline.h"

#include <algorithm>
#include <optional>
#include <string>

namespace {

struct constant {
    const char *name;
    int value;
};
// Programs name devices, zones and kinds of signals by them.
constexpr constant constants[] = {
    {"RESTART", 3},      {"GROUP1", 4}, {"GROUP2", 5}, {"GROUP3", 6}, {"LOCAL_ALARM", 1},
    {"LOCAL_RELAY", 1},  {"ASYS", 2},   {"LED", 2},    {"RELAY", 3},  {"ALARM1", 4},
    {"ALARM2", 5},       {"ALARM3", 6}, {"TONE", 7},   {"MSG", 8},    {"STU", 9},
    {"AUXOUT", 10},      {"AUXIN", 11}, {"EXMASK", 0}, {"EXCHGD", 0}, {"GPS_EVENT", 0},
    {"PLAYBACKMASK", 0}, {"POWER", 0},
};

// A variable that follows the unit. The program may write it, too, until the next change.
class follower {
  public:
    explicit constexpr follower(const char *name) : name_(name) {}
    void begin(int value) { var_set_int(name_, last_ = value); }
    void follow(int value) {
        if (value != last_) begin(value);
    }

  private:
    const char *name_;
    int last_ = 0;
};

// The two words of a mask.
class mask_follower {
  public:
    constexpr mask_follower(const char *low, const char *high) : low_(low), high_(high) {}
    void begin(mask64 mask) {
        low_.begin(static_cast<int>(mask));
        high_.begin(static_cast<int>(mask >> 32));
    }
    void follow(mask64 mask) {
        low_.follow(static_cast<int>(mask));
        high_.follow(static_cast<int>(mask >> 32));
    }

  private:
    follower low_, high_;
};

follower camera("CAMERA");
mask_follower failed_cameras("FAILED_CAMS", "FAILED_CAMS_HI");
mask_follower moving_cameras("VMD_ALARM", "VMD_ALARM_HI");

int value_of(const char *name) {
    return bas_element{var_find(name), 0}.get().integer;
}

// ---------------------------------------------------------------- what the program says

// Cameras that it wants recorded as at an alarm.
void set_alarms(mask64 cameras) {
    static mask64 told = 0;
    if (cameras != std::exchange(told, cameras)) as_alarm_mask_changed(cameras, ALARM_MASK_INPUTS);
}

void look_at_alarms() {
    const auto low = static_cast<std::uint32_t>(value_of("ACTIVE_ALM"));
    const auto high = static_cast<std::uint32_t>(value_of("ACTIVE_ALM_HI"));
    set_alarms(mask64{high} << 32 | low);
}

// On the monitors.
void show_status(const std::string &text) {
    static std::string shown;
    static std::optional<int> message;
    if (text == shown) return;
    if (message) status_line_remove_message(*std::exchange(message, std::nullopt));
    if (!text.empty()) message = status_line_add_message(text, -1);
    shown = text;
}

// ---------------------------------------------------------------- the network

// A program that writes -1 there wants to know no more.
void tell_link(const char *name, bool is_up) {
    if (value_of(name) != -1) var_set_int(name, is_up ? 1 : 0);
}

void look_at_network() {
    const std::vector<dialled_link> links = net_links();
    constexpr const char *names[] = {"PPP_LINK1", "PPP_LINK2", "PPP_LINK3"};
    for (std::size_t n = 0; n < std::size(names); ++n)
        tell_link(names[n], n < links.size() && links[n].is_up);
    const std::vector<std::string> ports = net_if_names();
    tell_link("ETHER1",
              std::ranges::find(ports, "eth0") != ports.end() && net_device_ready("eth0") == 1);
}

std::int64_t next_network_look = 0;

} // namespace

void outside_begin() {
    for (const constant &each : constants) var_set_int(each.name, each.value);
    for (const char *name : {"ACTIVE_ALM", "ACTIVE_ALM_HI", "PPP_LINK1", "PPP_LINK2", "PPP_LINK3",
                             "ETHER1", "SYSTEM_SET"})
        var_set_int(name, 0);
    var_set_str("STATUS$", "");
    set_alarms(0);
    show_status("");
    camera.begin(0);
    failed_cameras.begin(0);
    moving_cameras.begin(0);
    next_network_look = 0;
}

void outside_look() {
    camera.follow(telem_selected_camera());
    failed_cameras.follow(camfail_get_mask());
    moving_cameras.follow(vmd_active_get());
    var_set_int("SYSTEM_SET", system_state_profile());
    look_at_alarms();
    show_status(bas_element{var_find("STATUS$"), 0}.get().text);
    if (kernel::now_ms() < next_network_look) return;
    next_network_look = kernel::now_ms() + 1000;
    look_at_network();
}
