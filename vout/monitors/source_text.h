// What the settings of a segment say: where its pictures come from and which camera it shows.
#pragma once

#include "vout/monitors/monitors.h"

#include <optional>
#include <string>
#include <string_view>

struct source_text {
    std::string url; // host, "/", path; without the camera; empty: no source
    int camera = 1;  // of the source; 0: whichever it sends
    // Of the host, if the text has a login.
    std::string host;
    std::string user;
    std::string password;
};

// An element of "connections": a URL, or "slaveip=HOST;USER;PASSWORD,PARAMETERS" to which `command`
// is added. Nothing, with a line in the log, when it can't be understood.
std::optional<source_text> dissect_connection(std::string_view text, std::string_view command,
                                              int monitor, int segment);

// The same text without the password and its user.
std::string connection_without_login(std::string_view text);

// A vout_connection_type. May wait for the host's address.
int vout_source_type(std::string_view url);
