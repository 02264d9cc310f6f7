// What a CGI function answers, without its header.
#pragma once

#include "tests/support/in_task.h"
#include "web/http/internal.h"

#include <string>
#include <utility>
#include <vector>

#include <sys/socket.h>
#include <unistd.h>

// Arguments that aren't given have their defaults.
inline std::string ask_cgi(const char *name,
                           const std::vector<std::pair<std::string, std::string>> &given = {}) {
    const cgi_entry *const entry = cgi_find(name);
    int ends[2];
    if (entry == nullptr || socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) return "none";
    http_request request;
    request.socket = ends[0];
    request.user = http_no_user; // as on a unit without accounts
    request.arguments = entry->arguments;
    for (const cgi_argument &each : entry->arguments) {
        request.values.emplace_back(each.value);
        for (const auto &[argument, value] : given)
            if (argument == each.name) request.values.back() = value;
    }
    in_task([&] { entry->function(request); });
    close(ends[0]);
    std::string text(20'000, '\0');
    text.resize(static_cast<std::size_t>(recv(ends[1], text.data(), text.size(), MSG_WAITALL)));
    close(ends[1]);
    return text.substr(text.find("\r\n\r\n") + 4);
}
