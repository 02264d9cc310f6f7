/*
 * Turns a connection setting into a URL and a camera number, splits logins off such settings, and
 * sorts finished URLs by who supplies their pictures. A setting comes either as a plain URL or
 * with slaveip= in front, and host_of_connection finds the host in both. dissect_connection
 * doesn't strip logins, so take_login has to run on the text before it. vout_source_type works on
 * the finished URL, which no longer has its scheme.
 */
#include "vout/monitors/source_text.h"

#include "board/hwconfig/hwconfig.h"
#include "net/hosts/hosts.h"
#include "net/ipv4/ipv4.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "web/server/target.h"

#include <algorithm>
#include <bit>
#include <charconv>

namespace {

// Measured on the finished URL, after the scheme and the camera are gone and the command has been
// added.
constexpr std::size_t longest_url = 255;
constexpr std::size_t longest_login = 31;
constexpr std::string_view old_style = "slaveip=";
constexpr std::string_view scheme = "http://"; // as copied from a browser

// Where the server of a URL begins, and how long it is with its login.
std::size_t server_begin(std::string_view url) {
    return url.starts_with(scheme) ? scheme.size() : 0;
}
std::string_view server_of(std::string_view url) {
    const std::string_view text = url.substr(server_begin(url));
    const std::size_t end = text.find('/');
    return end == text.npos ? "" : text.substr(0, end);
}

// Returns nullopt_t rather than an optional, so that functions with different optional results can
// return it directly.
std::nullopt_t refuse(int monitor, int segment, const char *why) {
    log_printf(LOG_DEBUG, "VOUTPUT2: dissect_connection (%d/%d), %s\n", monitor, segment, why);
    return std::nullopt;
}

// ---------------------------------------------------------------- the camera among the parameters

// Where a parameter of that name begins; npos when there is none. `text` may be a whole URL.
std::size_t find_parameter(std::string_view text, std::string_view name) {
    // A hit inside a longer name doesn't count: in "webcam=4" the "cam=" at 3 follows a "b", so
    // the search goes on from 4.
    for (std::size_t at = text.find(name); at != std::string_view::npos;
         at = text.find(name, at + 1))
        if (at == 0 || text[at - 1] == '&' || text[at - 1] == '?') return at;
    return std::string_view::npos;
}

// Parameters without one of them.
std::string without(std::string_view text, std::size_t at, std::size_t length) {
    std::string_view before = text.substr(0, at);
    std::string_view behind = text.substr(std::min(at + length, text.size()));
    // One "&" has to go with the parameter. "cam=4&res=hi" loses the one behind it;
    // "res=hi&seq=10" has none behind, so the next line takes the one before. A "?" stays.
    if (!behind.empty()) behind.remove_prefix(1); // the "&"
    if (behind.empty() && before.ends_with('&')) before.remove_suffix(1);
    return std::string(before).append(behind);
}

struct camera_choice {
    std::string text; // without the camera
    int camera = 0;
};

// "dwell=" wins over the others and leaves them in the text: "seq=f&dwell=5;rest" becomes
// "seq=f&dwell=5" with camera 0. Otherwise "cam=" is tried before "seq=", and just the one that
// was used is taken out.
std::optional<camera_choice> take_camera(std::string_view text, int monitor, int segment) {
    // The source shows its cameras in turn, and says itself which.
    if (find_parameter(text, "dwell=") != std::string_view::npos)
        return camera_choice{std::string(text.substr(0, text.find(';'))), 0};
    for (const std::string_view name : {"cam=", "seq="}) {
        const std::size_t at = find_parameter(text, name);
        if (at == std::string_view::npos) continue;
        const std::string_view rest = text.substr(at + name.size());
        const std::string_view value = rest.substr(0, rest.find('&'));
        const bool is_mask = name == "seq=";
        // std::from_chars knows no "0x": it would read the 0, stop at the x and yield an empty
        // mask.
        const bool has_prefix = is_mask && (value.starts_with("0x") || value.starts_with("0X"));
        const std::string_view digits = value.substr(has_prefix ? 2 : 0);
        std::uint64_t number = 0;
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(),
                                                  number, is_mask ? 16 : 10);
        // An empty mask must not pass, since countr_zero of 0 is 64 and would give camera 65. As
        // the number is unsigned, "-4" is an error already; "cam=0" passes and leaves the choice
        // to the source.
        if (error != std::errc() || (is_mask && number == 0) || (!is_mask && number > 0xFFFF))
            return refuse(monitor, segment,
                          is_mask ? "sscanf seq failed" : "sscanf server_camera_number failed");
        // The lowest bit of the mask names the camera, counted from 1: "seq=10" is 0x10, bit 4,
        // camera 5.
        return camera_choice{without(text, at, name.size() + value.size()),
                             is_mask ? std::countr_zero(number) + 1 : static_cast<int>(number)};
    }
    return refuse(monitor, segment, "no seq or cam parameter found in connection string");
}

} // namespace

std::optional<source_text> dissect_connection(std::string_view text, std::string_view command,
                                              int monitor, int segment) {
    source_text source;
    // No source is a valid setting, so this returns the defaults, an empty URL and camera 1, and
    // not a refusal.
    if (text.empty() || text.starts_with(',')) return source;
    const bool is_old = text.starts_with(old_style);
    const std::string host(host_of_connection(text));
    if (is_old) {
        text.remove_prefix(old_style.size() + host.size());
        if (text.empty()) return refuse(monitor, segment, "missing [,]");
        text.remove_prefix(1);
    } else {
        if (server_of(text).empty()) return refuse(monitor, segment, "no URL");
        text.remove_prefix(server_begin(text));
    }
    auto choice = take_camera(text, monitor, segment);
    if (!choice) return std::nullopt;
    source.camera = choice->camera;
    // The old form is put in lower case as a whole, parameters included; a plain URL keeps its
    // case.
    source.url = is_old ? str_lower_copy(host + "/" + std::string(command) + choice->text)
                        : std::move(choice->text);
    if (source.url.size() > longest_url) return refuse(monitor, segment, "strings are too long");
    return source;
}

// ---------------------------------------------------------------- logins

std::string_view host_of_connection(std::string_view connection) {
    if (!connection.starts_with(old_style)) {
        const std::string_view server = server_of(connection);
        // The last "@" counts, so a password may contain one. Without any, npos + 1 wraps to 0 and
        // the whole server remains.
        return server.substr(server.rfind('@') + 1);
    }
    connection.remove_prefix(old_style.size());
    return connection.substr(0, connection.find_first_of(";,"));
}

// "USER:PASSWORD@HOST" at `begin`
static std::optional<source_login> take_server_login(std::string &text, std::size_t begin,
                                                     const std::string &server) {
    const std::size_t end = server.rfind('@');
    if (end == server.npos) return std::nullopt;
    // `server` has to be a copy: a view into `text` would show shifted characters after this.
    text.erase(begin, end + 1);
    const std::string login = server.substr(0, end);
    // The first colon divides, so "guard:a:b" has the password "a:b". Without a colon both limits
    // fall on `end`, which makes the password empty and keeps substr in range.
    const std::size_t colon = std::min(login.find(':'), end);
    return source_login{server.substr(end + 1), login.substr(0, colon),
                        login.substr(std::min(colon + 1, end))};
}

std::optional<source_login> take_login(std::string &connection) {
    if (!connection.starts_with(old_style))
        return take_server_login(connection, server_begin(connection),
                                 std::string(server_of(connection)));
    const std::string_view host = host_of_connection(connection);
    if (host.find('@') != host.npos)
        return take_server_login(connection, old_style.size(), std::string(host));
    const std::size_t begin = old_style.size() + host.size();
    if (host.empty() || begin >= connection.size() || connection[begin] != ';') return std::nullopt;
    const std::size_t end = std::min(connection.find(',', begin), connection.size());
    const std::string text = connection.substr(begin + 1, end - begin - 1);
    const std::size_t user_end = std::min(text.find(';'), text.size());
    source_login login = {std::string(host), text.substr(0, user_end), ""};
    if (user_end < text.size()) login.password = text.substr(user_end + 1);
    const char *fault = nullptr;
    if (user_end == text.size())
        fault = "no ';' terminator for username";
    else if (end == connection.size())
        fault = "no ',' terminator for password";
    else if (login.user.size() > longest_login)
        fault = "username string too long";
    else if (login.password.size() > longest_login)
        fault = "password string too long";
    connection.erase(begin, end - begin);
    if (fault == nullptr) return login;
    log_printf(LOG_DEBUG, "VOUTPUT2: %s\n", fault);
    return std::nullopt;
}

// ---------------------------------------------------------------- what a URL says

namespace {

// Expects a URL without scheme or login, since the host is taken to end at the first ":" or "/".
bool is_this_unit(std::string_view url) {
    constexpr std::size_t longest_host = 63;
    const std::string_view server = url.substr(0, url.find('/'));
    const std::string host(server.substr(0, server.find(':')));
    if (host.empty() || host.size() > longest_host) return false;
    // Several units may share an address, each with ports of its own.
    const std::string_view port = server.substr(host.size());
    if (!port.empty() && port != ":80" && port != ":" + std::to_string(80 + hw_port_offset()))
        return false;
    // A name that only DNS knows is another unit's, and nobody here may wait for an answer.
    ip_address address{};
    if (const auto dotted = ip_parse(host))
        address = *dotted;
    else if (net_host_find(host.c_str(), &address) != 0)
        return false;
    // Loopback alone counts as this unit; its address on the network is treated like another
    // unit's.
    return address[0] == 127;
}

// As a server reads it. Whoever writes the URL may not have this unit call functions that show no
// pictures: at other units, and at itself, it may do more than he may.
std::string function_of(std::string_view url) {
    // A request line ends its target at a space, so in "/useradmin.cgi /display_pic.cgi" the
    // second name must not count.
    url = url.substr(0, url.find(' '));
    const auto target = parse_target(url.substr(std::min(url.find('/'), url.size())));
    return target ? std::string(target->name()) : "";
}

} // namespace

// Endings are compared, so "zr_replay_pic.cgi" counts as well. Just the replay function needs to
// know the host; the others are told apart by name, even at 127.0.0.1.
int vout_source_type(std::string_view url) {
    if (url.empty()) return VOUT2_NONE;
    const std::string function = function_of(url);
    if (function.ends_with("imgtext.cgi")) return VOUT2_LOCAL_LIVE;
    if (function.ends_with("display_pic.cgi")) return VOUT2_REMOTE_LIVE;
    if (function.ends_with("replay_pic.cgi"))
        return is_this_unit(url) ? VOUT2_LOCAL_REPLAY : VOUT2_REMOTE_REPLAY;
    return VOUT2_NONE;
}
