#include "streams/ipcams/internal.h"

#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr const char *path = "/appdrive/etc/IP_CAMS.INI";

// What a new application drive gets: cameras that follow the common rules, and units of this kind.
constexpr std::string_view first_types =
    R"(# Cameras of the network. Each section is a type for the setting "ip_cam_type".
# <ip> stands for the camera's address, <cam> for its number there, <res> for the size that is
# wanted (high, med or low), <fps> for the pictures a second. A user and pass may be needed.

[RTSP]
rtsp_url=rtsp://<ip>/

[JPEG]
jpeg_image_url=video.mjpg

[Karto]
jpeg_image_url=display_pic.cgi?cam=<cam>&res=<res>&pps=<fps>
mpeg_image_url=display_pic.cgi?cam=<cam>&res=<res>&pps=<fps>&format=mp4&txmode=binary
rtsp_url=rtsp://<ip>/VideoInput/<cam>/
high=hi
med=med
low=lo
multiple=true
karto=true
)";

bool is_true(const std::string &value) {
    return str_lower_copy(value) == "true" || value == "1";
}

int family_of(const std::string &value) {
    const std::string word = str_lower_copy(value);
    if (is_true(word)) return IPCAM_KARTO;
    if (word.starts_with("comp") || word == "2") return IPCAM_COMPATIBLE;
    return word.starts_with("wren_ip") ? IPCAM_TUNNELLED : IPCAM_OTHER;
}

// Without an address for MPEG-4 the one for JPEG serves both.
void take_picture_url(ipcam_type &type, const std::string &value) {
    type.jpeg_url = value.substr(0, 255);
    if (type.mpeg_url.empty()) type.mpeg_url = type.jpeg_url;
}

struct key {
    std::string_view name;
    void (*take)(ipcam_type &type, const std::string &value);
};

template <std::string ipcam_type::*field, std::size_t size>
void take_text(ipcam_type &type, const std::string &value) {
    type.*field = value.substr(0, size - 1);
}

// A line sets the first key that occurs before its "=", so a longer key stands before one that it
// contains.
constexpr key keys[] = {
    {"name", take_text<&ipcam_type::name, 32>},
    {"mpeg_image_url", take_text<&ipcam_type::mpeg_url, 256>},
    {"rtsp_url", take_text<&ipcam_type::rtsp_url, 256>},
    {"rtsp_low_url", take_text<&ipcam_type::rtsp_low_url, 256>},
    {"image_url", take_picture_url}, // "jpeg_image_url" and "jpg_image_url", too
    {"init_url", take_text<&ipcam_type::init_url, 256>},
    {"high", take_text<&ipcam_type::res_high, 128>},
    {"med", take_text<&ipcam_type::res_med, 128>},
    {"low", take_text<&ipcam_type::res_low, 128>},
    {"user", take_text<&ipcam_type::user, 64>},
    {"pass", take_text<&ipcam_type::password, 64>},
    {"multiple", [](ipcam_type &type, const std::string &v) { type.multiple = is_true(v); }},
    {"karto", [](ipcam_type &type, const std::string &v) { type.family = family_of(v); }},
    {"stream",
     [](ipcam_type &type, const std::string &v) {
         type.raw_jfif = v.find("jfif-raw") != std::string::npos;
     }},
};

void take_line(ipcam_type &type, const std::string &line) {
    const std::size_t equals = line.find('=');
    if (equals == std::string::npos) return;
    const auto found = std::find_if(std::begin(keys), std::end(keys),
                                    [&](const key &each) { return line.find(each.name) < equals; });
    if (found == std::end(keys)) return;
    const std::size_t end = line.find_last_not_of(" \t") + 1;
    found->take(type, line.substr(equals + 1, end - equals - 1));
}

} // namespace

namespace ipcams {

std::vector<ipcam_type> parse_types(std::string_view text) {
    std::vector<ipcam_type> types;
    for (const ini_section &section : ini_sections(text)) {
        ipcam_type &type = types.emplace_back();
        type.name = section.name.substr(0, 31);
        std::ranges::replace(type.name, ' ', '_');
        for (const std::string &line : section.lines) take_line(type, line);
    }
    return types;
}

std::vector<ipcam_type> load_types() {
    if (fs_is_missing(path)) {
        build_tree_for_file(path);
        fs_store_text(std::string("/SAFE_UPD") + path, first_types);
    }
    const auto text = fs_read_text(path);
    if (!text) {
        log_printf(LOG_DEBUG, "IPCAM: Error opening '%s'\n", path);
        return {};
    }
    std::vector<ipcam_type> types = parse_types(*text);
    log_printf(LOG_DEBUG, "IPCAM: found %zu IP camera definitions on disk\n", types.size());
    return types;
}

} // namespace ipcams
