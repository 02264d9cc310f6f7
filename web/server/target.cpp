#include "web/server/target.h"

#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <set>

namespace {

constexpr std::string_view separators = "/\\:"; // "c:/x" is a drive's path, too

bool is_control(char c) {
    return (c >= 0 && c < ' ') || c == 127;
}

std::vector<std::string_view> components(std::string_view path) {
    std::vector<std::string_view> found;
    while (!path.empty()) {
        const std::size_t end = std::min(path.find_first_of(separators), path.size());
        // Drives ignore blanks and dots at the end of a name.
        const std::string_view name = str_trim_right_set(path.substr(0, end), " ");
        const std::string_view kept = str_trim_right_set(name, " .");
        if (!kept.empty())
            found.push_back(kept);
        else if (name == ".." && !found.empty())
            found.pop_back();
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return found;
}

std::string joined(const std::vector<std::string_view> &names) {
    std::string path;
    for (const std::string_view each : names) {
        if (!path.empty()) path += '/';
        path += each;
    }
    return path;
}

// Where the path ends, and where the parameters begin. Some clients encode the "?" as well.
struct split_target {
    std::string_view path;
    std::string_view query;
    bool has_query = false;
};

split_target split(std::string_view text) {
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '?') return {text.substr(0, i), text.substr(i + 1), true};
        if (strnicmp(text.substr(i), "%3f", 3) == 0)
            return {text.substr(0, i), text.substr(i + 3), true};
    }
    return {text, {}, false};
}

// Takes the first parameter and the "&" behind it off the query.
std::string_view next_parameter(std::string_view &query, bool quoted) {
    std::size_t opening = std::string_view::npos;
    std::size_t end = 0;
    for (; end < query.size(); ++end) {
        if (quoted && (query[end] == '"' || query.substr(end, 3) == "%22"))
            opening = opening == std::string_view::npos ? end : std::string_view::npos;
        else if (query[end] == '&' && opening == std::string_view::npos)
            break;
    }
    // A quote that nobody closes is a character like any other.
    if (opening != std::string_view::npos) end = std::min(query.find('&', opening), query.size());
    const std::string_view first = query.substr(0, end);
    query.remove_prefix(std::min(end + 1, query.size()));
    return first;
}

bool mentions_etc(std::string_view query) {
    std::string text = str_lower_copy(http_url_decode(query));
    std::ranges::replace(text, '\\', '/');
    constexpr std::string_view folder = "/etc";
    for (std::size_t at = 0; (at = text.find(folder, at)) != std::string::npos;) {
        at += folder.size();
        if (at == text.size() || std::isalnum(static_cast<unsigned char>(text[at])) == 0)
            return true;
    }
    return false;
}

// "USER:PASSWORD@HOST", or "slaveip=HOST;USER;PASSWORD"
bool has_login(std::string_view text) {
    const std::size_t at = text.rfind('@');
    if (at != text.npos && text.substr(0, at).find(':') != text.npos) return true;
    const std::size_t other_unit = text.find("slaveip=");
    return other_unit != text.npos && text.find(';', other_unit) != text.npos;
}

// Without what follows the "=", which some clients encode; nothing of a text without one.
std::string hidden(std::string_view parameter) {
    const std::size_t equals =
        std::min({parameter.find('='), parameter.find("%3d"), parameter.find("%3D")});
    const bool has_name = equals != parameter.npos;
    return std::string(parameter.substr(0, has_name ? equals : 0)) + (has_name ? "=" : "") +
           "********";
}

// "rtsp://USER:PASSWORD@HOST/live"
std::string without_login(std::string_view path) {
    const std::size_t mark = path.find("://");
    if (mark == path.npos) return std::string(path);
    const std::size_t begin = mark + 3;
    const std::string_view host = path.substr(begin, path.find('/', begin) - begin);
    const std::size_t at = host.rfind('@');
    if (at == host.npos) return std::string(path);
    return std::string(path.substr(0, begin)) + "********" + std::string(path.substr(begin + at));
}

bool names_secret(std::string_view parameter, bool of_form) {
    constexpr std::array words{"pass", "pwd", "key", "pin=", "secret", "uninit", "community"};
    const std::string text = str_lower_copy(http_url_decode(parameter));
    if (has_login(text) || std::ranges::any_of(words, [&](const char *word) {
            return text.find(word) != std::string::npos;
        }))
        return true;
    if (!of_form) return false;
    const sysvar_entry *variable = find_sysvar(text.substr(0, text.find('=')).c_str());
    return variable != nullptr && (variable->flags & SV_NO_ECHO) != 0;
}

// Functions know each parameter by one spelling, apart from cameras, which nobody may slip past
// those who take them out.
std::string read_as(const std::string &name) {
    constexpr std::array cameras{"cam", "seq", "cammask"};
    std::string lower = str_lower_copy(name);
    return std::ranges::find(cameras, lower) != cameras.end() ? lower : name;
}

} // namespace

std::string_view web_target::name() const {
    return std::string_view(path).substr(path.rfind('/') + 1);
}

std::string_view web_target::extension() const {
    const std::size_t dot = name().rfind('.');
    return dot == std::string_view::npos ? std::string_view() : name().substr(dot + 1);
}

bool web_target::is_form() const {
    return stricmp(extension(), "frm") == 0 || stricmp(extension(), "var") == 0;
}

std::optional<web_target> parse_target(std::string_view text) {
    if (!text.starts_with('/')) return std::nullopt;
    const split_target parts = split(text);
    const std::string path = http_url_decode(parts.path);
    // No drive has such names, and a zero byte would end the path early for some of its readers.
    if (std::any_of(path.begin(), path.end(), [](char c) { return is_control(c) || c == '?'; }))
        return std::nullopt;
    web_target target{joined(components(path)), std::string(parts.query), parts.has_query};
    if (target.path.empty()) target.path = "index.html";
    return target;
}

bool is_protected(const web_target &target) {
    // Communities and keys of users; all settings, which also lie on sticks and discs.
    constexpr std::array secret_files{"snmpd.conf", "master.sfm", "safevars.sfm"};
    bool in_forms = false;
    bool in_upgrades = false;
    for (const std::string_view each : components(target.path)) {
        if (stricmp(each, "etc") == 0) return true;
        // Archives that wait for the next start may bring accounts.
        if (in_upgrades && stristr(each, ".zip") != nullptr) return true;
        in_upgrades = in_upgrades || stricmp(each, "upgrade") == 0;
        if (std::ranges::any_of(secret_files,
                                [&](const char *name) { return stristr(each, name); }))
            return true;
        if (in_forms && stristr(each, ".sfm") != nullptr) return true;
        in_forms = in_forms || stricmp(each, "frm_data") == 0;
    }
    return mentions_etc(target.query);
}

std::vector<web_parameter> parse_query(std::string_view query) {
    std::vector<web_parameter> found;
    while (!query.empty()) {
        const std::string_view each = next_parameter(query, false);
        if (each.empty()) continue;
        const std::size_t equals = std::min(each.find('='), each.size());
        found.push_back({http_url_decode(each.substr(0, equals)),
                         http_url_decode(each.substr(std::min(equals + 1, each.size())))});
    }
    return found;
}

std::vector<std::string> argument_values(std::span<const cgi_argument> arguments,
                                         std::string_view query) {
    std::vector<std::string> values;
    for (const cgi_argument &each : arguments) values.emplace_back(each.value);
    for (web_parameter &each : parse_query(query)) {
        const auto known = std::ranges::find_if(
            arguments, [&](const cgi_argument &argument) { return each.name == argument.name; });
        if (known == arguments.end())
            log_printf(LOG_DEBUG, "WEBPROC: CGI parameter <%s> not found\n",
                       loggable(each.name).c_str());
        else
            values[static_cast<std::size_t>(known - arguments.begin())] = std::move(each.value);
    }
    return values;
}

std::vector<std::string> parse_form(std::string_view query) {
    std::vector<std::string> found;
    while (!query.empty()) found.push_back(http_url_decode(next_parameter(query, true)));
    return found;
}

std::string readable_request(const web_target &target) {
    if (!target.has_query) return target.path;
    std::string query;
    if (target.is_form()) {
        query = http_url_decode(target.query);
    } else {
        std::vector<web_parameter> given = parse_query(target.query);
        std::set<std::string> names;
        std::ranges::reverse(given);
        std::erase_if(given, [&](const web_parameter &each) {
            return !names.insert(read_as(each.name)).second;
        });
        std::ranges::reverse(given);
        for (const web_parameter &each : given)
            query.append(query.empty() ? "" : "&").append(each.name + "=" + each.value);
    }
    std::ranges::replace_if(query, is_control, ' ');
    return target.path + "?" + query;
}

std::string encoded_query(std::string_view query) {
    std::string text;
    for (const web_parameter &each : parse_query(query))
        text.append(text.empty() ? "" : "&")
            .append(http_url_encode(each.name) + "=" + http_url_encode(each.value));
    return text;
}

std::string loggable(std::string_view request) {
    split_target parts = split(request);
    std::string text = without_login(parts.path);
    const std::string path = http_url_decode(text);
    const bool is_form = stristr(path, ".frm") != nullptr || stristr(path, ".var") != nullptr;
    for (char before = '?'; !parts.query.empty(); before = '&') {
        const std::string_view each = next_parameter(parts.query, is_form);
        text += before;
        text += names_secret(each, is_form) ? hidden(each) : std::string(each);
    }
    std::ranges::replace_if(text, is_control, ' ');
    return text;
}
