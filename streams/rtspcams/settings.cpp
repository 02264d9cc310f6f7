#include "streams/rtspcams/internal.h"
#include "streams/rtspcams/rtspcams.h"

#include "runtime/encodings/encodings.h"
#include "runtime/text/text.h"
#include "streams/ipcams/ipcams.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace rtspcams {

namespace {

constexpr int longest_url = 256;
constexpr std::string_view scheme = "rtsp://";

sv_word is_available{1};
std::array<sv_int, most_cameras> by_tcp;
sv_int drops_p_frame{0};

// An address in place of the type's, and its login: "HOST;USER;PASSWORD", which nobody sees.
struct override_setting {
    const char *name;
    const char *login_name;
    char **urls = nullptr;
    char **logins = nullptr;
};
override_setting main_override = {"rtsp_uri_override", "rtsp_uri_login"};
override_setting low_override = {"rtsp_uri_override_low", "rtsp_uri_login_low"};

override_setting &override_of(const source &from) {
    return from.choice == stream_choice::second ? low_override : main_override;
}

std::string host_of(std::string_view url) {
    const std::size_t begin = url.find("://") != url.npos ? url.find("://") + 3 : 0;
    return std::string(url.substr(begin, url.find('/', begin) - begin));
}

// A login goes only to the host that it came with. Called with the variables locked.
void override_changed(override_setting &setting, int index) {
    char *const url = setting.urls[index];
    char *const kept = setting.logins[index];
    std::string text = url;
    const auto login = take_login(text);
    const std::string host = host_of(text) + ";";
    std::string now = std::string_view(kept).starts_with(host) ? kept : "";
    if (login) now = host + login->user + ";" + login->password;
    strncpy_term({url, longest_url}, text);
    if (now == kept) return;
    strncpy_term({kept, 2 * longest_url}, now);
    sv_mark_dirty(setting.login_name);
}

void create(override_setting &setting, const char *help, sv_callback changed, int more = 0) {
    setting.urls = sv_create_string_array(SV_IPCAM, setting.name, most_cameras, longest_url,
                                          SV_STRING | SV_INDEXED | more, changed, nullptr, help);
    setting.logins =
        sv_create_string_array(SV_IPCAM, setting.login_name, most_cameras, 2 * longest_url,
                               SV_STRING | SV_INDEXED | SV_NO_ECHO | more, nullptr, nullptr,
                               "The logins of the addresses, which come from there");
}

// "%40" is a "@". A "+" is itself here.
std::string decoded(std::string text) {
    for (std::size_t at = 0; (at = text.find('+', at)) != text.npos; at += 3)
        text.replace(at, 1, "%2B");
    return http_url_decode(text);
}

std::optional<url_login> login_of(const source &from) {
    const std::string text = login_text(from);
    const std::size_t user = text.find(';');
    const std::size_t password = user != text.npos ? text.find(';', user + 1) : text.npos;
    if (password == text.npos) return std::nullopt;
    return url_login{decoded(text.substr(user + 1, password - user - 1)),
                     decoded(text.substr(password + 1))};
}

std::string with_scheme(const std::string &url) {
    return str_lower_copy(url).starts_with(scheme) ? url : std::string(scheme) + url;
}

// As its type has it: a whole address, or a page of the camera's.
std::string type_url(const source &from, const ipcam_type &type) {
    const bool is_second = from.choice == stream_choice::second;
    const std::string &pattern = is_second ? type.rtsp_low_url : type.rtsp_url;
    std::string host = ipcam_host(from.camera);
    if (host.ends_with(":80")) host.resize(host.size() - 3); // that of its web server
    if (pattern.empty() || host.empty()) return {};
    constexpr int high = 0, low = 2;
    const std::string url = ipcam_build_url(from.camera, pattern, host, is_second ? low : high);
    if (str_lower_copy(url).starts_with(scheme)) return url;
    return std::string(scheme) + host + (url.starts_with("/") ? "" : "/") + url;
}

std::string override_url(const override_setting &setting, int camera) {
    const sv_guard held;
    return setting.urls[camera - 1];
}

} // namespace

std::optional<source> parse_name(const std::string &name) {
    source found;
    std::string_view text = name;
    const bool is_direct = text.starts_with('v') || text.starts_with('V');
    if (is_direct) text.remove_prefix(1);
    const std::size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
    if (digits == 0 || digits > 2) return std::nullopt;
    found.camera = std::atoi(std::string(text.substr(0, digits)).c_str());
    if (found.camera < 1 || found.camera > most_cameras) return std::nullopt;
    if (str_lower_copy(text).find("/2nd") != text.npos) found.choice = stream_choice::second;
    if (!is_direct) return found;
    const std::size_t begin = text.find("://");
    if (begin == text.npos) return std::nullopt;
    found.choice = stream_choice::direct;
    found.url = std::string(scheme).append(text.substr(begin + 3));
    return found;
}

std::optional<url_login> take_login(std::string &url) {
    const std::size_t begin = url.find("://") != url.npos ? url.find("://") + 3 : 0;
    std::size_t end = std::min(url.find('/', begin), url.size());
    const std::size_t colon = url.find(':', begin);
    // A port is a number. Anything else there is a password, which may have a "/" in it.
    if (colon < end && !str_is_digits(std::string_view(url).substr(colon + 1, end - colon - 1)) &&
        url.substr(begin, end - begin).find('@') == url.npos)
        end = std::min(url.find('@', end), url.size() - 1) + 1;
    const std::size_t at = end > begin ? url.rfind('@', end - 1) : url.npos;
    if (at == url.npos || at < begin) return std::nullopt;
    const std::string login = url.substr(begin, at - begin);
    url.erase(begin, at + 1 - begin);
    const std::size_t user = std::min(login.find(':'), login.size());
    return url_login{login.substr(0, user), login.substr(std::min(user + 1, login.size()))};
}

std::optional<rtsp_wish> wish_of(const source &from) {
    const ipcam_type *const type = ipcam_type_of(from.camera);
    rtsp_wish wish{.url = from.url};
    std::optional<url_login> login;
    if (wish.url.empty()) {
        const override_setting &own = override_of(from);
        wish.url = override_url(own, from.camera);
        if (!wish.url.empty()) {
            wish.url = with_scheme(wish.url);
            login = login_of(from);
        }
    }
    if (wish.url.empty() && type != nullptr) wish.url = type_url(from, *type);
    if (wish.url.empty()) return std::nullopt;
    // Those of types may have one inside, too. It isn't for the log, nor for each request.
    if (const auto own = take_login(wish.url))
        login = url_login{decoded(own->user), decoded(own->password)};
    if (!login && type != nullptr) login = url_login{type->user, type->password};
    if (login) {
        wish.user = login->user;
        wish.password = login->password;
    }
    constexpr int first_ports[] = {39008, 39072, 39136};
    wish.port = first_ports[static_cast<int>(from.choice)] + 2 * from.camera;
    wish.by_tcp = by_tcp.at(static_cast<std::size_t>(from.camera - 1)) != 0;
    wish.goes_on_after_lost_b = drops_p_frame == 0;
    wish.is_traced = ip_debug_has(IP_DEBUG_RTSP);
    return wish;
}

setting_values settings_of(const source &from) {
    setting_values values;
    for (const char *name :
         {"cam_mode", "ip_cam_url", "ip_cam_port", "ip_cam_type", "ip_cam_number", "ip_cam_fps",
          "rtsp_transport", static_cast<const char *>(override_of(from).name)}) {
        std::array<char, longest_url> text{};
        find_sysvar_value(str_printf("%s[%d]", name, from.camera - 1).c_str(), text.data(),
                          text.size(), true);
        values.emplace_back(name, text.data());
    }
    return values;
}

std::string login_text(const source &from) {
    const sv_guard held;
    return override_of(from).logins[from.camera - 1];
}

} // namespace rtspcams

using namespace rtspcams;

void rtsp_cameras_init() {
    create(main_override,
           "RTSP address of each camera of the network, in place of its type's: "
           "\"rtsp://USER:PASSWORD@10.0.0.7/live\", whose login isn't shown again",
           [](const sv_change &change) { override_changed(main_override, change.index); });
    create(
        low_override, "The same for its second, smaller stream",
        [](const sv_change &change) { override_changed(low_override, change.index); },
        SV_NOT_BUILT);
    const sv_definition table[] = {
        {"rtsp_available", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &is_available, 4, 1, nullptr,
         "1: this unit takes cameras that speak RTSP"},
        {"rtsp_transport", SV_SIGNED | SV_INDEXED, by_tcp.data(), 4, most_cameras, nullptr,
         "0: pictures of the camera come by UDP; 1: by TCP, through the connection that asks for "
         "them, which suits lines that lose packets"},
        {"rtsp_drop_p_frame", SV_SIGNED, &drops_p_frame, 4, 1, nullptr,
         "1: a damaged picture always costs all up to the next key picture; 0: it may be missing "
         "alone where no other picture refers to it"},
    };
    sv_register(SV_IPCAM, table);
}
