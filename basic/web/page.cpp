// "basic.cgi": the browser's side.
#include "basic/web/web.h"

#include "basic/processes/interpreter.h"
#include "basic/web/pages.h"
#include "fs/posix/descriptor.h"
#include "platform/kernel/kernel.h"
#include "runtime/encodings/encodings.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"
#include "web/http/http.h"
#include "web/realms/realms.h"
#include "web/server/pagetext.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>

namespace {

constexpr cgi_argument arguments[] = {{"form"}, {"value"}};

// The program answers in any case, when only to say that it can't; this is for one that was ended.
constexpr std::int64_t patience_ms = 160'000;

// Where the answers to one connection arrive. Its number was somebody else's before.
class answers {
  public:
    answers(const char *kind, int connection)
        : pipe_(str_printf("/tool/pipe/%s%d", kind, connection), posix::RDONLY) {
        std::array<char, 1024> old;
        while (pipe_ && posix::read(pipe_.fd(), old.data(), old.size()) > 0) continue;
    }

    // A line, or nothing when none comes while the program runs.
    std::optional<std::string> next() {
        const std::int64_t until = kernel::now_ms() + patience_ms;
        while (pipe_ && kernel::now_ms() < until) {
            if (const std::size_t end = text_.find('\n'); end != std::string::npos) {
                std::string line = text_.substr(0, end);
                text_.erase(0, end + 1);
                return line;
            }
            std::array<char, 1024> part;
            const int count = posix::read(pipe_.fd(), part.data(), part.size());
            if (count > 0)
                text_.append(part.data(), static_cast<std::size_t>(count));
            else
                kernel::thread_sleep(10);
        }
        return std::nullopt;
    }

  private:
    const posix::descriptor pipe_;
    std::string text_;
};

// Open until the answer has come: a program that has just begun finds the request then.
posix::descriptor ask(const char *pipe, const std::string &what, int connection) {
    posix::descriptor out(pipe, posix::WRONLY);
    const std::string line = str_printf("%s %d\n", what.c_str(), connection);
    if (out && posix::write(out.fd(), line.data(), line.size()) != static_cast<int>(line.size()))
        out.close();
    bas_wake();
    return out;
}

void refuse(const http_request &request) {
    static_cast<void>(http_send_response_code(request.socket, HTTP_UNAVAILABLE));
}

bool is_running() {
    const bas_guard hold;
    return bas_is_running();
}

// A file in the middle of the page, as the viewer may see it.
std::string file_text(const http_request &viewer, const std::string &name) {
    if (name.find_first_of("\"<>\r\n") != std::string::npos) return {};
    return web_page_text("<!--#include file=\"" + name + "\"-->", viewer);
}

std::optional<std::string> page_for(const http_request &request) {
    answers coming("frm", request.socket);
    const auto asked = ask("/tool/pipe/frm_req", request.value("form"), request.socket);
    if (!asked) return std::nullopt;
    std::string page;
    while (const std::optional<std::string> line = coming.next()) {
        page += page_take(request.socket);
        if (*line == "1") return page;
        if (!line->starts_with("2 ")) break;
        page += file_text(request, line->substr(2));
        ask("/tool/pipe/respond", "", request.socket);
    }
    return std::nullopt;
}

void send_page(const http_request &request) {
    page_begin(request.socket);
    const std::optional<std::string> page = page_for(request);
    page_end(request.socket);
    if (page)
        http_respond(request.socket, http_text_type("text/html"), *page);
    else
        refuse(request);
}

// The program's variables tell where something moves, which isn't for everybody. Some functions
// take their names as texts, which may be put together.
bool may_ask(const http_request &request) {
    const std::string expression = str_upper_copy(request.value("value"));
    const auto stands_there = [&](const char *word) {
        return expression.find(word) != std::string::npos;
    };
    constexpr const char *telling[] = {"VMD_ALARM", "TOSTRING$", "INARRAY", "DIFFARRAY"};
    if (std::ranges::none_of(telling, stands_there)) return true;
    const realm_visit visit(request.realm, request.user);
    return std::countr_one(visit.cameras(camera_kind::live)) >= sys_camera_count();
}

void send_value(const http_request &request) {
    if (!may_ask(request)) {
        static_cast<void>(http_send_response_code(request.socket, HTTP_FORBIDDEN));
        return;
    }
    answers coming("exp", request.socket);
    // Blanks would end it.
    const std::string expression = http_url_encode(request.value("value"));
    const auto asked = ask("/tool/pipe/exp_req", expression, request.socket);
    const std::optional<std::string> value = asked ? coming.next() : std::nullopt;
    if (value)
        http_respond(request.socket, http_text_type("text/plain"), *value + "\n");
    else
        refuse(request);
}

void basic_cgi(const http_request &request) {
    const std::string &form = request.value("form");
    const bool is_name = form.find_first_of(" \r\n") == std::string::npos;
    if (!is_running() || !is_name)
        refuse(request);
    else if (!form.empty())
        send_page(request);
    else
        send_value(request);
}

} // namespace

void basic_cgi_add() {
    cgi_add("basic.cgi", camera_kind::neither, basic_cgi, arguments);
}
