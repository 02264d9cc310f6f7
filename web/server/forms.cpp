// CGI functions with their arguments, and forms: what a page sets in the unit.
#include "web/server/internal.h"

#include "board/eeprom/eeprom.h"
#include "board/systemstate/systemstate.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "sysvars/registry/sysvars.h"
#include "web/realms/realms.h"

#include <algorithm>
#include <vector>

namespace {

constexpr std::size_t most_arguments = 256; // of a function
constexpr std::size_t longest_form_name = 80;
// Answers wait in memory for whoever reads slowly, and one page may ask thousands of times.
constexpr std::size_t longest_answer = 1 << 20;

struct assignment {
    std::string name;
    std::string value;
    bool has_value = false;
};

assignment take_apart(const std::string &text) {
    const std::size_t equals = text.find('=');
    if (equals == std::string::npos) return {text, "", false};
    return {text.substr(0, equals), text.substr(equals + 1), true};
}

// Scripts read what isn't a setting from this file: a line for each value, with "+" for blanks.
bool keep_for_scripts(const std::string &name, std::vector<std::string> values) {
    std::string text;
    for (std::string &each : values) {
        std::ranges::replace_if(
            each, [](char c) { return c >= 0 && c <= ' '; }, '+');
        text += each + "\r\n";
    }
    return fs_store_text(path_join(eeprom_boot.appdrive, "/frm_data/" + name), text) == 0;
}

// A form without a function of its own: it sets variables, and tells those that it only names.
bool set_variables(const web_request &request, const std::string &name,
                   const std::vector<std::string> &values) {
    std::string answer;
    std::vector<std::string> for_scripts;
    for (const std::string &each : values) {
        const assignment wanted = take_apart(each);
        if (find_sysvar(wanted.name.c_str()) == nullptr) {
            for_scripts.push_back(each);
        } else if (!wanted.has_value && answer.size() < longest_answer) {
            std::string text(4096, '\0');
            sv_full_value(wanted.name.c_str(), text.data(), text.size(), true, false, true);
            answer += text.substr(0, text.find('\0')) + "\r\n";
        } else if (!wanted.has_value ||
                   set_sysvar_changed(wanted.name.c_str(), wanted.value.c_str()) != 0) {
            answer += "refused: " + wanted.name + "\r\n";
        }
    }
    if (!for_scripts.empty() && !keep_for_scripts(name, std::move(for_scripts)))
        answer += "not stored\r\n";
    return http_respond(request.socket, http_text_type("text/plain"), answer) == 0;
}

} // namespace

std::string allowed_query(const cgi_entry &entry, std::string_view query,
                          const web_request &request) {
    std::string asked = encoded_query(query);
    if (entry.shows == camera_kind::neither) return asked;
    std::string_view own; // those that the function shows when nobody names any
    for (const cgi_argument &each : entry.arguments)
        if (std::string_view(each.name) == "cammask") own = each.value;
    const std::string cameras = realm_user_cameras(request.realm, request.user, entry.shows);
    return realm_filter_camera_params(request.realm, asked, cameras, entry.shows, own);
}

void cgi_call(const cgi_entry &entry, std::string_view query, const web_request &request) {
    http_request call{request.socket, request.peer, request.user, entry.arguments};
    call.realm = request.realm;
    call.is_browser = request.is_browser;
    call.values = argument_values(entry.arguments, query);
    entry.function(call);
}

bool execute_form(const web_request &request) {
    if (system_up_state() < SYSTEM_UP && !request.is_local()) {
        static_cast<void>(http_send_response_code(request.socket, HTTP_UNAVAILABLE));
        return false;
    }
    const std::string name(request.target.name().substr(0, longest_form_name));
    std::vector<std::string> values = parse_form(request.target.query);
    if (const cgi_entry *entry = cgi_find(name)) {
        values.resize(std::min(values.size(), most_arguments));
        entry->function(
            {request.socket, request.peer, request.user, entry->arguments, std::move(values)});
        return true;
    }
    log_printf(LOG_DEBUG, "WEBPROC: FRM function <%s>not found\n", loggable(name).c_str());
    return set_variables(request, name, values);
}
