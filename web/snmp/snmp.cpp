/*
 * Serves three pages: the unit's own load and memory, and two that put an SNMP question to another
 * machine. The answers of the latter are passed on line by line as they arrive, through a
 * line_sender that lives as long as the question. It holds the header back until the first line,
 * because an error status can be sent just as long as nothing else has been. snmp_cgi_add enters
 * the pages together with the defaults of their arguments.
 */
#include "web/snmp/snmp.h"

#include "net/snmp/snmp.h"
#include "runtime/logger/logger.h"
#include "runtime/pools/pools.h"
#include "runtime/text/text.h"
#include "web/http/http.h"

#include <utility>

namespace {

// The answer begins with its first line, so that a question that fails ends in an error.
class line_sender {
  public:
    explicit line_sender(const http_request &request) : request_(request) {}

    // False when the client can't be written to; the reader hands that back to whoever asks the
    // question.
    bool send(const std::string &line) {
        return begin() && http_put_line(request_.socket, line + "\n") == 0;
    }
    void end(snmp_outcome outcome) {
        // An answer without lines still needs its header, hence begin() for `answered`. Once lines
        // are out, an error can't be reported any more, and the answer simply ends.
        if (outcome == snmp_outcome::answered || is_begun_)
            begin();
        else if (outcome == snmp_outcome::unreachable)
            http_send_response_code(request_.socket, HTTP_BAD_REQUEST);
        else if (outcome == snmp_outcome::refused)
            http_send_not_found(request_.socket, "The machine has no such value.");
        else
            http_send_response_code(request_.socket, HTTP_UNAVAILABLE);
    }

  private:
    bool begin() {
        // The flag is set before anything is written, so the header and the notice are tried once
        // at most, even if writing them fails.
        if (std::exchange(is_begun_, true)) return true;
        // Another "type" gets the bare lines without an HTTP header.
        const bool has_header = request_.value("type") == "http";
        if (has_header &&
            http_send_header(request_.socket, {.content_type = http_text_type("text/plain")}) != 0)
            return false;
        return request_.value("version") != "3" ||
               http_put_line(request_.socket, "SNMPv3 client not supported, default to SNMPv1\n") ==
                   0;
    }

    // A reference, so the request has to outlive the sender.
    const http_request &request_;
    bool is_begun_ = false;
};

snmp_question question_of(const http_request &request) {
    return {request.value("peer"), request.value("oid"), request.value("version"),
            request.value("community")};
}

// The load comes in tenths: 123 is shown as "12.3", and 5 as " 0.5".
std::string load_line(int processor) {
    const snmp_load load = snmp_processor_load(processor);
    return str_printf("CPU%d: %2d.%1d, %2d.%1d\r\n", processor, load.first / 10, load.first % 10,
                      load.second / 10, load.second % 10);
}

void figures(const http_request &request) {
    const std::string variable = str_lower_copy(request.value("variable"));
    std::string text;
    if (variable == "cpu") {
        // A negative index, the default, lists every processor. One that is too large shows
        // processor 0 instead of an error.
        const int wanted = request.number("index");
        if (wanted < 0)
            for (int i = 0; i < snmp_processors(); ++i) text += load_line(i);
        else
            text = load_line(wanted < snmp_processors() ? wanted : 0);
    } else if (variable == "mem") {
        const pool_figures memory = pool_mallinfo();
        text = str_printf("%zu,%zu\n", memory.free, memory.largest_free);
    } else {
        return void(http_send_response_code(request.socket, HTTP_BAD_REQUEST));
    }
    if (request.value("type") == "http")
        http_respond(request.socket, http_text_type("text/plain"), text);
    else
        http_put_line(request.socket, text);
}

// `question` takes the reader and returns the outcome. As the argument of end(), it has run to its
// end, with its lines sent, before the outcome is judged.
template <typename Ask> void ask(const http_request &request, Ask question) {
    line_sender sender(request);
    sender.end(question([&](const std::string &line) { return sender.send(line); }));
}

void get(const http_request &request) {
    ask(request, [&](const snmp_reader &reader) { return snmp_get(question_of(request), reader); });
}

void walk(const http_request &request) {
    ask(request, [&](const snmp_reader &reader) {
        return snmp_walk(question_of(request), request.value("end_oid"), reader);
    });
}

constexpr cgi_argument figure_arguments[] = {
    {"variable", "cpu"}, {"type", "http"}, {"index", "-1"}};
constexpr cgi_argument get_arguments[] = {{"peer", "127.0.0.1"},
                                          {"oid", ".1.3.6.1.2.1.1.5.0"},
                                          {"version", "1"},
                                          {"community"},
                                          {"type", "http"}};
constexpr cgi_argument walk_arguments[] = {{"peer", "127.0.0.1"}, {"oid", ".1.3.6.1.2.1.1"},
                                           {"end_oid", "auto"},   {"version", "1"},
                                           {"community"},         {"type", "http"}};

} // namespace

void snmp_cgi_add() {
    const auto add = [](const char *name, cgi_function function,
                        std::span<const cgi_argument> arguments) {
        // A page that can't be added is logged, and the others are still tried.
        if (cgi_add(name, camera_kind::neither, function, arguments) != 0)
            log_printf(LOG_ERROR, "SNMP_GET: error adding %s\n", name);
    };
    add("snmp.cgi", figures, figure_arguments);
    add("snmp_get.cgi", get, get_arguments);
    add("snmp_walk.cgi", walk, walk_arguments);
}
