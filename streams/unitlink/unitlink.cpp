#include "streams/unitlink/unitlink.h"

#include "cameras/vidfncs/vidfncs.h"
#include "cmd/daemons/daemons.h"
#include "runtime/bytes/bytes.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "streams/ipcams/ipcams.h"
#include "streams/unitlink/client.h"
#include "streams/unitlink/link.h"
#include "streams/unitlink/peer.h"
#include "streams/unitlink/watching.h"

#include <algorithm>
#include <array>

using namespace unitlink;

namespace {

bool is_other_units(int camera) {
    return vidfncs_camera_mode(camera) == CAMERA_REMOTE && ipcam_number_get(camera) > 0 &&
           !ipcam_host(camera).empty();
}

} // namespace

void unitlink_init() {
    create_peer_settings();
    create_command_settings();
    bring_streams();
    begin_to_set_up_cameras();
}

void unitlink_start() {
    daemon_entry service;
    service.name = "streamcmd";
    service.port = command_port;
    service.handler = serve_command;
    daemon_start(service);
    service.name = "tcp_str_wr";
    service.port = data_port;
    service.handler = serve_data;
    daemon_start(service);
    create_task("ip_str_udp_resend_rx", hear_udp_answers, 0, nullptr, 16384, 8);
}

// A header as texts of tills have it: the time, the camera from 0, the length. Then the line with
// its end.
int unitlink_send_text(int camera, std::string_view text) {
    constexpr std::size_t head = 16;
    constexpr std::size_t longest = most_command_body - head - 2 - identity_size;
    if (!is_other_units(camera)) return -1;
    const std::size_t length = std::min(text.size(), longest);
    std::vector<std::uint8_t> body(head + length + 2);
    bytes::store_le32(&body[4], timer_wall_seconds());
    bytes::store_le16(&body[10], static_cast<std::uint16_t>(ipcam_number_get(camera) - 1));
    bytes::store_le16(&body[12], static_cast<std::uint16_t>(length + 1));
    std::ranges::copy(text.substr(0, length), body.begin() + head);
    body[head + length] = '\n';
    return ask_unit(ipcam_host(camera), CMD_TEXT_IN_IMAGE, body);
}

int unitlink_drive_relay(int camera, int relay, bool on) {
    std::array<std::uint8_t, 8> body{};
    if (!is_other_units(camera)) return -1;
    bytes::store_le32(&body[0], static_cast<std::uint32_t>(relay));
    bytes::store_le32(&body[4], on ? 1U : 0U);
    return ask_unit(ipcam_host(camera), CMD_RELAY_DRIVE, body);
}
