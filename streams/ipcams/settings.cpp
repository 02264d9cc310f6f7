#include "streams/ipcams/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "runtime/commands/commands.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "telemetry/services/services.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::size_t cameras = 32;

std::vector<ipcam_type> types; // read once, before anybody asks
char **type_names = nullptr;
char **addresses = nullptr;
std::array<sv_word, cameras> ports;
std::array<sv_int, cameras> numbers;
sv_word type_count{0};

bool is_network_camera(int camera) {
    return camera >= 1 && camera <= static_cast<int>(cameras) &&
           vidfncs_camera_mode(camera) >= CAMERA_IP;
}

std::string text_of(char **texts, int camera) {
    const sv_guard held;
    return texts != nullptr ? texts[camera - 1] : "";
}

void create_settings() {
    static std::vector<char *> names;
    for (ipcam_type &each : types) names.push_back(each.name.data());
    type_count = static_cast<std::uint32_t>(names.size());
    type_names = sv_create_string_array(SV_IPCAM, "ip_cam_type", cameras, 32,
                                        SV_STRING | SV_INDEXED, nullptr, nullptr,
                                        "Type of each camera of the network: a section of "
                                        "etc/IP_CAMS.INI on the application drive");
    addresses = sv_create_string_array(
        SV_IPCAM, "ip_cam_url", cameras, 128, SV_STRING | SV_INDEXED, nullptr, nullptr,
        "Address or name of each camera of the network (cam_mode 3 to 5)");
    constexpr int each = SV_UNSIGNED | SV_INDEXED;
    const sv_definition table[] = {
        {"ip_cam_port", each, ports.data(), 4, cameras, nullptr,
         "TCP port of its web server; 0: the usual one"},
        {"ip_cam_number", SV_SIGNED | SV_INDEXED, numbers.data(), 4, cameras, nullptr,
         "Its number on its own server, from 1"},
        {"n_ipcam_types", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &type_count, 4, 1, nullptr,
         "How many types of cameras the file has"},
        {"ip_cams", SV_STRING | SV_INDEXED | SV_NO_STORE | SV_READ_ONLY, names.data(), 32,
         static_cast<int>(names.size()), nullptr, "Their names"},
    };
    sv_register(SV_IPCAM, std::span(table).first(names.empty() ? 3 : 4));
}

bool tell_telemetry(int camera, telemetry_ip_camera *found) {
    if (!is_network_camera(camera) || ipcam_host(camera).empty()) return false;
    found->host = ipcam_host(camera);
    found->channel = std::max(ipcam_number_get(camera), 1);
    if (const ipcam_type *const type = ipcam_type_of(camera)) {
        found->user = type->user;
        found->password = type->password;
    }
    return true;
}

} // namespace

void ipcam_init() {
    types = ipcams::load_types();
    create_settings();
    telemetry_calls.ip_camera = tell_telemetry;
    telemetry_calls.ip_request = ipcam_tcp_out_post;
    telemetry_calls.ip_datagram = ipcam_udp_send;
    tn_cmd_add(
        "IPCAMS", [](tn_session *) { return ipcams::list_types(), 0; },
        "List the types of IP cameras\r\n");
}

std::span<const ipcam_type> ipcam_types() {
    return types;
}

const ipcam_type *ipcam_type_of(int camera) {
    if (!is_network_camera(camera)) return nullptr;
    const auto found = std::ranges::find(types, text_of(type_names, camera), &ipcam_type::name);
    return found != types.end() ? &*found : nullptr;
}

bool ipcam_by_rtsp(int camera) {
    const int mode = vidfncs_camera_mode(camera);
    if (mode != CAMERA_IP) return mode == CAMERA_STREAM;
    const ipcam_type *const type = ipcam_type_of(camera);
    return type != nullptr && !type->rtsp_url.empty() && type->jpeg_url.empty() &&
           type->mpeg_url.empty();
}

std::string ipcam_host(int camera) {
    if (!is_network_camera(camera)) return {};
    const std::string address = text_of(addresses, camera);
    const std::uint32_t port = ports[camera - 1];
    return address.empty() || port == 0 ? address : address + ":" + std::to_string(port);
}

int ipcam_number_get(int camera) {
    return is_network_camera(camera) ? numbers[camera - 1].load() : -1;
}
