#include "streams/unitlink/watching.h"

#include "alarms/relays/relays.h"
#include "alarms/services/services.h"
#include "analytics/vmdserv/vmdserv.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/bytes/bytes.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "streams/ipcams/ipcams.h"
#include "streams/unitlink/client.h"
#include "streams/unitlink/link.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <optional>
#include <set>

namespace unitlink {

namespace {

// Nothing until somebody has said something.
struct camera_settings {
    std::optional<std::optional<vmd_activity_config>> activity;
    std::optional<bool> wants_zones;
};
os_guarded<std::array<camera_settings, vmd_most_cameras>> &settings() {
    static os_guarded<std::array<camera_settings, vmd_most_cameras>> all("ip_stream_svar");
    return all;
}

// What is said of an own camera is no business of the unit whose camera takes its place later.
template <typename Change> void change(int camera, Change made) {
    if (camera < 1 || camera > vmd_most_cameras) return;
    const bool is_remote = vidfncs_camera_mode(camera) == CAMERA_REMOTE;
    {
        const auto all = settings().lock();
        camera_settings &own = (*all)[static_cast<std::size_t>(camera - 1)];
        is_remote ? made(own) : void(own = {});
    }
    if (is_remote) want_settings(camera);
}

// As its pictures are asked for.
int number_there(int camera) {
    return std::max(ipcam_number_get(camera), 1);
}

// The camera there, and whether it is to be watched.
template <std::size_t Size>
std::array<std::uint8_t, Size> begin_command(int camera, bool is_watched) {
    std::array<std::uint8_t, Size> body{};
    bytes::store_le32(&body[0], static_cast<std::uint32_t>(number_there(camera)));
    bytes::store_le32(&body[4], is_watched ? 1U : 0U);
    return body;
}

bool tell_activity(int camera, const std::optional<vmd_activity_config> &activity) {
    auto body = begin_command<44>(camera, activity.has_value());
    if (activity) {
        bytes::store_le32(&body[8], activity->sensitivity);
        for (std::size_t row = 0; row < activity->mask.size(); ++row)
            bytes::store_le16(&body[12 + 2 * row], activity->mask[row]);
    }
    return ask_unit(ipcam_host(camera), CMD_SETUP_ACTIVITY, body) == 0;
}

// The zones as the setting has them: the camera's number, then theirs.
bool tell_zones(int camera, bool is_wanted) {
    auto body = begin_command<524>(camera, is_wanted);
    const sysvar_entry *const zones = find_sysvar(str_printf("vmd_chan%d", camera).c_str());
    if (zones != nullptr && zones->element_size == 4) {
        const auto *const values = static_cast<const sv_int *>(zones->value);
        const std::size_t count = std::min<std::size_t>(zones->n_elements, (body.size() - 8) / 4);
        for (std::size_t i = 0; i < count; ++i)
            bytes::store_le32(&body[8 + 4 * i], static_cast<std::uint32_t>(values[i].load()));
    }
    return ask_unit(ipcam_host(camera), CMD_SETUP_VMD, body) == 0;
}

// Counts from 0 here, from 1 there.
int drive_relay(void *host, int output, relay_order order) {
    std::array<std::uint8_t, 8> body{};
    bytes::store_le32(&body[0], static_cast<std::uint32_t>(output) + 1);
    bytes::store_le32(&body[4], order.on ? 1U : 0U);
    return ask_unit(*static_cast<const std::string *>(host), CMD_RELAY_DRIVE, body, {},
                    {.relay_works = order.is_work, .is_reminder = order.is_reminder});
}

} // namespace

void begin_to_set_up_cameras() {
    vmd_stream_calls.want_results = [](int camera, bool wanted) {
        change(camera, [wanted](camera_settings &own) { own.wants_zones = wanted; });
    };
    vmd_stream_calls.set_up_activity = [](int camera, const vmd_activity_config *activity) {
        change(camera, [activity](camera_settings &own) {
            own.activity = activity != nullptr ? std::optional(*activity) : std::nullopt;
        });
    };
    capability_calls.fetch = fetch_capability;
    alarm_calls.show_text = show_text;
}

bool comes_from(int camera, const std::string &host) {
    const std::string own = ipcam_host(camera);
    return vidfncs_camera_mode(camera) == CAMERA_REMOTE && !own.empty() &&
           stricmp(own.substr(0, own.find(':')), host.substr(0, host.find(':'))) == 0;
}

bool tell_settings(int camera) {
    if (camera > vmd_most_cameras) return true;
    const camera_settings own = (*settings().lock())[static_cast<std::size_t>(camera - 1)];
    return (!own.activity || tell_activity(camera, *own.activity)) &&
           (!own.wants_zones || tell_zones(camera, *own.wants_zones));
}

// A header as texts of tills have it: the time, the camera from 0, the length. Then the line with
// its end.
bool tell_text(int camera, std::string_view line) {
    constexpr std::size_t head = 16;
    constexpr std::size_t longest = most_command_body - head - 2 - identity_size;
    const std::size_t length = std::min(line.size(), longest);
    std::vector<std::uint8_t> body(head + length + 2);
    bytes::store_le32(&body[4], timer_wall_seconds());
    bytes::store_le16(&body[10], static_cast<std::uint16_t>(number_there(camera) - 1));
    bytes::store_le16(&body[12], static_cast<std::uint16_t>(length + 1));
    std::ranges::copy(line.substr(0, length), body.begin() + head);
    body[head + length] = '\n';
    return ask_unit(ipcam_host(camera), CMD_TEXT_IN_IMAGE, body) == 0;
}

std::optional<std::string> fetch_capability(int camera) {
    std::array<std::uint8_t, 4> body{};
    std::array<std::uint8_t, capability_size> answer{};
    if (vidfncs_camera_mode(camera) != CAMERA_REMOTE || ipcam_host(camera).empty()) return {};
    bytes::store_le32(body.data(), static_cast<std::uint32_t>(number_there(camera)));
    if (ask_unit(ipcam_host(camera), CMD_CAPABILITY, body, answer) != 0) return {};
    const std::string_view text = bytes::as_text(answer);
    const std::string_view told = text.substr(0, text.find('\0'));
    return told.empty() ? std::nullopt : std::optional<std::string>(told);
}

void offer_relays(int camera) {
    // Devices stay until the unit restarts, and so do the names of their hosts.
    static os_guarded<std::set<std::string>> offered("ip_stream_relays");
    const auto known = capability_str_parse(capability_str_get(camera));
    if (!known || known->relays <= 0) return;
    const std::string *host = nullptr;
    {
        const auto all = offered.lock();
        host = &*all->insert(ipcam_host(camera)).first;
    }
    // Also when it's known: it may have been away, and hears which relays are wanted on.
    relay_add_device({.name = *host,
                      .description = "Relays of another unit",
                      .host = *host,
                      .outputs = known->relays,
                      .drive = drive_relay,
                      .device = const_cast<std::string *>(host)});
}

} // namespace unitlink
