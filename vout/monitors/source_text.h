// What the settings of a segment say: where its pictures come from and which camera it shows.
#pragma once

#include "vout/monitors/monitors.h"

#include <optional>
#include <string>
#include <string_view>

struct source_text {
    std::string url; // host, "/", path; without the camera; empty: no source
    int camera = 1;  // of the source; 0: whichever it sends
};

// An element of "connections": a URL, or "slaveip=HOST,PARAMETERS" to which `command` is added.
// Nothing, with a line in the log, when it can't be understood.
std::optional<source_text> dissect_connection(std::string_view text, std::string_view command,
                                              int monitor, int segment);

// "slaveip=HOST;USER;PASSWORD,PARAMETERS" and "USER:PASSWORD@HOST/..." also bring a login, which
// must not stay there.
struct source_login {
    std::string host;
    std::string user;
    std::string password;
};
// Takes it out of the text.
std::optional<source_login> take_login(std::string &connection);
// Empty when it names none.
std::string_view host_of_connection(std::string_view connection);

// A vout_connection_type. May wait for the host's address.
int vout_source_type(std::string_view url);
