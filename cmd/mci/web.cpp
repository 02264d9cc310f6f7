// "mci.cgi": messages from a form, one or more with "$" between them, and a page to go on with,
// which shows the answer of the last one as the variable "mci_response".
#include "cmd/mci/mci.h"

#include "board/eeprom/eeprom.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"
#include "web/http/http.h"
#include "web/server/target.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

namespace {

constexpr std::size_t longest = 255; // of a message, and of the line that answers it
constexpr int nothing_was_done = 3;

char response[1024];

constexpr cgi_argument arguments[] = {{"cmd"}, {"page", "default"}, {"result", "0"}};

// Everything that the message prints, in a buffer of this request.
class captured_output {
  public:
    captured_output() : stream_(open_memstream(&text_, &length_)), before_(OS_THREAD_STDOUT_GET()) {
        if (stream_ != nullptr) OS_THREAD_STDOUT_SET(stream_);
    }
    ~captured_output() {
        if (stream_ == nullptr) return;
        OS_THREAD_STDOUT_SET(before_);
        std::fclose(stream_);
        std::free(text_);
    }
    captured_output(const captured_output &) = delete;
    captured_output &operator=(const captured_output &) = delete;

    std::string first_line() const {
        if (stream_ == nullptr || std::fflush(stream_) != 0) return {};
        const std::string_view all(text_, length_);
        return std::string(all.substr(0, std::min(all.find_first_of("\r\n"), longest)));
    }

  private:
    char *text_ = nullptr;
    std::size_t length_ = 0;
    std::FILE *stream_;
    std::FILE *before_;
};

void keep_response(const std::string &line) {
    const std::string encoded = http_url_encode(line);
    {
        const sv_guard guard;
        strncpy_term(response, encoded);
    }
    sv_mark_changed("mci_response");
}

int run(const std::string &typed) {
    // Passwords stay as they were typed.
    const std::size_t secrets = mci_secrets_begin(typed);
    const std::string message = (str_upper_copy(typed.substr(0, secrets)) +
                                 (secrets < typed.size() ? typed.substr(secrets) : std::string()))
                                    .substr(0, longest);
    log_printf(LOG_DEBUG, "MCICGI: command = %s\n",
               loggable(mci_loggable(message.c_str())).c_str());
    const captured_output output;
    const int result = process_mci_msg(message.c_str());
    const std::string line = output.first_line();
    log_printf(LOG_DEBUG, "MCICGI: response = %s\n", loggable(line).c_str());
    keep_response(line);
    // Some commands fail with 0, since consoles get the help with anything else.
    return result == 0 && line.starts_with("\x1bP\\NOK") ? nothing_was_done : result;
}

// A path on this unit, whatever the form says: it goes into a script.
std::string page_of(std::string name) {
    std::ranges::replace(name, '\\', '/');
    name.erase(0, std::min(name.find_first_not_of('/'), name.size()));
    const bool is_path = std::ranges::all_of(name, [](unsigned char each) {
        return std::isalnum(each) != 0 ||
               std::string_view("/_-.~").find(static_cast<char>(each)) != std::string_view::npos;
    });
    if (!name.empty() && name != "default" && is_path) return "/" + name + ".shtml";
    const sv_guard others_set_it;
    return "/" + std::string(eeprom_boot.webdrive) + "/mci.shtml";
}

void serve(const http_request &request) {
    int result = nothing_was_done;
    for (const std::string &each : str_split(request.value("cmd"), '$'))
        if (!each.empty()) result = run(each);
    if (request.number("result") != 0) {
        http_respond(request.socket, http_text_type("text/html"),
                     "FF_RESULT:" + std::to_string(result));
        return;
    }
    http_respond(request.socket, http_text_type("text/html"),
                 "<html>\n<script>\nthis.location='" + page_of(request.value("page")) +
                     "'\n</script>\n</html>\n");
}

} // namespace

void mci_start() {
    const sv_definition table[] = {
        {"mci_response", SV_STRING | SV_NO_STORE, response, sizeof response, 1, nullptr,
         "Answer to the last machine command that came from a page"},
    };
    sv_register(SV_SYSTEM, table);
    cgi_add("mci.cgi", camera_kind::neither, serve, arguments);
}
