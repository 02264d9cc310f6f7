#include "web/variable/variable.h"

#include "sysvars/registry/sysvars.h"
#include "web/http/http.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::array arguments{cgi_argument{"variable"}};

// "name=value": an array's elements with commas between them, unless one is named. Secrets are
// masked.
std::string describe(const std::string &name) {
    constexpr std::size_t longest = 32768;
    std::string text(longest, '\0');
    if (name.find('[') == std::string::npos || name.ends_with("[]")) {
        sv_full_value(name.c_str(), text.data(), text.size(), true, false, true);
        return text.c_str();
    }
    std::string registered;
    if (find_sysvar_value(name.c_str(), text.data(), text.size(), true, &registered) != 0)
        return "";
    return registered + "=" + text.c_str();
}

void show(const http_request &request) {
    const std::string &name = request.value("variable");
    std::string text = find_sysvar(name.c_str()) != nullptr ? describe(name) : "";
    // A text with a line end would look like a second setting.
    std::ranges::replace_if(
        text, [](char each) { return each == '\r' || each == '\n'; }, ' ');
    if (text.empty()) {
        http_send_not_found(request.socket, "This unit has no such setting (variable).");
        return;
    }
    // Callers take what follows the line with the type, so that has to be the header's last one.
    http_send_header(request.socket, {.content_type = http_text_type("text/plain")});
    http_put_line(request.socket, text + "\r\n");
}

} // namespace

void variable_cgi_add() {
    cgi_add("variable.cgi", camera_kind::neither, show, arguments);
}
