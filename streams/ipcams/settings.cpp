#include "streams/ipcams/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "capture/netpictures/netpictures.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "store/profiles/profiles.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "telemetry/services/services.h"
#include "web/server/target.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>

namespace {

constexpr std::size_t cameras = 32;

std::vector<ipcam_type> types; // read once, before anybody asks
char **type_names = nullptr;
char **addresses = nullptr;
std::array<sv_word, cameras> ports;
std::array<sv_int, cameras> numbers;
std::array<sv_word, cameras> rates;
sv_word type_count{0};

// How each camera is recorded, by the unit's state as in profile_schedule.
using camera_words = std::array<sv_word, cameras>;
std::array<camera_words, 3> recorded_sizes, recorded_codings;
std::array<sv_mask, 3> recorded;
sv_mask recoded;

// Of the camera's type, for pages on which somebody chooses one.
char no_text[] = "n/a";
using camera_texts = std::array<char *, cameras>;
camera_texts high_texts, medium_texts, low_texts;

sv_int traced{0}; // bits

bool is_network_camera(int camera) {
    return camera >= 1 && camera <= static_cast<int>(cameras) &&
           vidfncs_camera_mode(camera) >= CAMERA_IP;
}

std::string text_of(char **texts, int camera) {
    const sv_guard held;
    return texts != nullptr ? texts[camera - 1] : "";
}

void show_sizes_of(std::size_t camera, ipcam_type *type) {
    const auto text = [type](std::string ipcam_type::*field) {
        return type != nullptr && !(type->*field).empty() ? (type->*field).data() : no_text;
    };
    high_texts.at(camera) = text(&ipcam_type::res_high);
    medium_texts.at(camera) = text(&ipcam_type::res_med);
    low_texts.at(camera) = text(&ipcam_type::res_low);
}

void type_changed(const sv_change &change) {
    const std::string name = type_names[change.index];
    const auto found = std::ranges::find(types, name, &ipcam_type::name);
    if (found == types.end() && !name.empty())
        log_printf(LOG_DEBUG, "IPCAM: camera type <%s> not supported\n", loggable(name).c_str());
    show_sizes_of(static_cast<std::size_t>(change.index), found != types.end() ? &*found : nullptr);
}

std::uint32_t count_network_cameras() {
    std::uint32_t count = 0;
    for (int camera = 1; camera <= sys_camera_count(); ++camera)
        count += vidfncs_camera_mode(camera) == CAMERA_IP ? 1 : 0;
    return count;
}

void create_recording_settings() {
    constexpr const char *states[] = {"unset", "set", "over"};
    constexpr int each = SV_UNSIGNED | SV_INDEXED;
    for (std::size_t n = 0; n < recorded_sizes.size(); ++n) {
        const std::string begin = std::string("ipc_normal_") + states[n] + "_rec_";
        const std::string size = begin + "res", coding = begin + "type";
        const sv_definition table[] = {
            {size.c_str(), each, recorded_sizes[n].data(), 4, cameras, nullptr,
             "Size in which each camera of the network is recorded in that state of the unit: 0 "
             "high, 1 medium, 2 low"},
            {coding.c_str(), each, recorded_codings[n].data(), 4, cameras, nullptr,
             "What it is asked for in that state. 0: JPEG pictures, 1: MPEG-4"},
        };
        sv_register(SV_IPCAM, table);
        recorded[n].set(~std::uint64_t{0});
    }
    recoded.set(~std::uint64_t{0});
    constexpr int mask = SV_UNSIGNED | SV_INDEXED_WHOLE;
    const sv_definition masks[] = {
        {"ipc_unset_rec_mask", mask, &recorded[PROFILE_UNSET], 4, 2, nullptr,
         "Mask of the cameras of the network with cam_mode 3 that are recorded while the unit is "
         "unset, where rec_prof_unset_rec_mask has them, too"},
        {"ipc_set_rec_mask", mask, &recorded[PROFILE_SET], 4, 2, nullptr,
         "The same for a unit that is set"},
        {"ipc_override_rec_mask", mask, &recorded[PROFILE_OVERRIDE], 4, 2, nullptr,
         "The same in override"},
        {"ipc_recode_mask", mask, &recoded, 4, 2,
         [](const sv_change &) { netpictures_set_recoded(recoded.get()); },
         "Mask of the cameras of the network whose JPEG pictures this unit makes itself, in the "
         "sizes of its profiles; the others show what they send"},
    };
    sv_register(SV_IPCAM, masks);
}

// A login there would be shown to everybody, and not be used: it belongs to the camera's type.
void drop_login(const sv_change &change) {
    char *const text = addresses[change.index];
    const char *const at = std::strrchr(text, '@');
    if (at == nullptr) return;
    std::memmove(text, at + 1, std::strlen(at));
    log_printf(LOG_ERROR,
               "IPCAM: camera %d: its login belongs into IP_CAMS.INI, not into its address\n",
               change.index + 1);
}

void create_settings() {
    static std::vector<char *> names;
    for (ipcam_type &each : types) names.push_back(each.name.data());
    type_count = static_cast<std::uint32_t>(names.size());
    type_names = sv_create_string_array(SV_IPCAM, "ip_cam_type", cameras, 32,
                                        SV_STRING | SV_INDEXED, type_changed, nullptr,
                                        "Type of each camera of the network: a section of "
                                        "etc/IP_CAMS.INI on the application drive");
    addresses = sv_create_string_array(
        SV_IPCAM, "ip_cam_url", cameras, 128, SV_STRING | SV_INDEXED, drop_login, nullptr,
        "Address or name of each camera of the network (cam_mode 3 to 5)");
    for (sv_word &each : rates) each = 4;
    for (std::size_t camera = 0; camera < cameras; ++camera) show_sizes_of(camera, nullptr);
    constexpr int each = SV_UNSIGNED | SV_INDEXED;
    constexpr int shown = SV_INDEXED | SV_NO_STORE | SV_READ_ONLY;
    const sv_definition table[] = {
        {"ip_cam_port", each, ports.data(), 4, cameras, nullptr,
         "TCP port of its web server; 0: the usual one"},
        {"ip_cam_number", SV_SIGNED | SV_INDEXED, numbers.data(), 4, cameras, nullptr,
         "Its number on its own server, from 1; 0 counts as 1"},
        {"ip_cam_fps", each, rates.data(), 4, cameras, nullptr,
         "Pictures a second that it is asked for"},
        {"ip_cam_rx", SV_UNSIGNED | shown, ipcams::received_kib.data(), 4, cameras, nullptr,
         "KiB that came from it in the last second"},
        {"ip_cam_pic_rx", SV_UNSIGNED | shown, ipcams::received_pictures.data(), 4, cameras,
         nullptr, "Pictures that came from it in the last second"},
        {"ip_cam_res_high", SV_STRING | shown, high_texts.data(), 128, cameras, nullptr,
         "What its type calls the high resolution"},
        {"ip_cam_res_med", SV_STRING | shown, medium_texts.data(), 128, cameras, nullptr,
         "The same for the medium one"},
        {"ip_cam_res_low", SV_STRING | shown, low_texts.data(), 128, cameras, nullptr,
         "The same for the low one"},
        {"number_ip_cameras", SV_F_UINT | SV_NO_STORE | SV_READ_ONLY,
         sv_function(count_network_cameras), 4, 1, nullptr,
         "How many cameras have the mode of the network (cam_mode 3)"},
        {"ip_db_level", SV_SIGNED, &traced, 4, 1, nullptr,
         "What is traced in the log, as the command IPDEBUG sets it"},
        {"n_ipcam_types", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &type_count, 4, 1, nullptr,
         "How many types of cameras the file has"},
        {"ip_cams", SV_STRING | SV_INDEXED | SV_NO_STORE | SV_READ_ONLY, names.data(), 32,
         static_cast<int>(names.size()), nullptr, "Their names"},
    };
    sv_register(SV_IPCAM, std::span(table).first(std::size(table) - (names.empty() ? 1 : 0)));
    static sv_word is_supported{1};
    const sv_definition system_table[] = {
        {"IP_cam_support", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &is_supported, 4, 1, nullptr,
         "1: this unit takes cameras of the network"},
    };
    sv_register(SV_SYSTEM, system_table);
    create_recording_settings();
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

// "IPDEBUG 9" switches a level on, "IPDEBUG -9" off, "IPDEBUG 0" all of them.
int set_trace(tn_session *session) {
    constexpr int all = -99;
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    int level = 0;
    if (std::sscanf(session->line, "%*s %d", &level) != 1) {
        std::fprintf(out, "Usage: IPDEBUG <debug level> -<debug level>\r\n"
                          "\t1 - intensive local streams debug\r\n"
                          "\t5 - intensive img_streams debug\r\n"
                          "\t6 - intensive RTSP debug\r\n"
                          "\t7 - simulate IP streams UDP packet loss\r\n"
                          "\t8 - intensive IP streams debug\r\n"
                          "\t9 - intensive IP camera debug\r\n"
                          "\t10 - intensive packet type debug\r\n"
                          "\t11 - intensive IP camera fail debug\r\n");
        return 0;
    }
    std::fprintf(out, "IPDEBUG now at level %d\r\n", level);
    const int bit = level == all ? 0 : 1 << (std::abs(level) & 31);
    if (level == all)
        traced = -1;
    else if (level == 0)
        traced = 0;
    else
        traced = level > 0 ? traced | bit : traced & ~bit;
    std::fprintf(out, "New debug level is %X\r\n", static_cast<unsigned>(traced.load()));
    sv_mark_changed("ip_db_level");
    return 0;
}

} // namespace

void ipcam_init() {
    types = ipcams::load_types();
    create_settings();
    telemetry_calls.ip_camera = tell_telemetry;
    telemetry_calls.ip_request = ipcam_tcp_out_post;
    telemetry_calls.ip_datagram = ipcam_udp_send;
    tn_cmd_add(
        "IPCAMS",
        [](tn_session *) {
            ipcams::list_types();
            ipcams::list_connections();
            return 0;
        },
        "List the known IP Camera types & config strings\r\n");
    tn_cmd_add("IPDEBUG", set_trace,
               "<debug level> set IP camera debug to the specified level\r\n");
}

bool ip_debug_has(ip_debug_level level) {
    return (static_cast<unsigned>(traced.load()) >> level & 1) != 0;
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

namespace ipcams {

mask64 ip_cameras() {
    mask64 found = 0;
    for (int camera = 1; camera <= std::min(sys_camera_count(), most_ip_cameras); ++camera)
        if (vidfncs_camera_mode(camera) == CAMERA_IP)
            mask64_set_bit(found, static_cast<unsigned>(camera - 1));
    return found;
}

mask64 http_cameras() {
    mask64 found = ip_cameras();
    for (int camera = 1; camera <= most_ip_cameras; ++camera)
        if (ipcam_by_rtsp(camera) || ipcam_host(camera).empty())
            mask64_clear_bit(found, static_cast<unsigned>(camera - 1));
    return found;
}

int fps_of(int camera) {
    return static_cast<int>(std::min(rates[camera - 1].load(), 100U));
}

mask64 recorded_cameras(int schedule) {
    return recorded.at(static_cast<std::size_t>(schedule)).get();
}

picture_choice recorded_choice(int camera, int schedule) {
    const auto when = static_cast<std::size_t>(schedule),
               index = static_cast<std::size_t>(camera - 1);
    return {.resolution = static_cast<int>(std::min(recorded_sizes.at(when).at(index).load(), 2U)),
            .is_video = recorded_codings.at(when).at(index) != 0};
}

} // namespace ipcams
