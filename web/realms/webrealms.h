// Inside web/realms: what the web server's realm file says.
#pragma once

#include "web/http/http.h"

#include <string>
#include <string_view>
#include <vector>

// Of a realm that has no login of its own; see realm_has_unreadable_users.
inline constexpr const char *built_in_login = "Built-in login";

struct web_realm {
    std::string name;
    bool covers_everything = false;
    bool covers_cgi = false;
    std::string live_cameras = "1-999";
    std::string replay_cameras = "1-999";
    std::vector<std::string> patterns;

    const std::string &cameras(camera_kind kind) const {
        return kind == camera_kind::live ? live_cameras : replay_cameras;
    }
};

// In the order of the file. They are read while the web server starts, and stay.
const std::vector<web_realm> &web_realms();
const web_realm *find_web_realm(std::string_view name);
// There were some, and their file can't be read. The built-in login stands for all of them.
bool web_realms_are_lost();

// Whether the log tells which realm matches a request.
bool realm_debug();
