#include "web/server/pagetext.h"

#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "web/server/files.h"

#include <array>
#include <memory>

#include <sys/socket.h>
#include <unistd.h>

namespace {

struct page {
    std::string text;
    web_request request;
};

// Functions write to a connection, so there is one.
void write_page(std::intptr_t, void *argument) {
    const std::unique_ptr<page> own(static_cast<page *>(argument));
    send_with_includes(own->request, own->text);
    ::close(own->request.socket);
}

std::string text_for(const std::string &text, web_request request) {
    constexpr int patience_ms = 60'000;
    constexpr std::size_t longest = 1 << 20;
    if (text.find("<!--#") == text.npos) return text;
    std::array<int, 2> ends{};
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()) != 0) return text;
    request.socket = ends[1];
    auto wanted = std::make_unique<page>(page{text, std::move(request)});
    std::string answer;
    if (create_task("PAGE_TEXT", write_page, 0, wanted.get(), 128 * 1024, 10) != nullptr) {
        static_cast<void>(wanted.release()); // the task's
        std::array<char, 4096> piece{};
        int count = 0;
        while (answer.size() < longest &&
               (count = sock_read(ends[0], piece.data(), piece.size(), patience_ms)) > 0)
            answer.append(piece.data(), static_cast<std::size_t>(count));
    } else {
        ::close(ends[1]);
    }
    ::close(ends[0]);
    return answer;
}

} // namespace

std::string web_page_text(const std::string &text) {
    web_request request;
    request.peer = {127, 0, 0, 1};
    request.user = "unit"; // who wrote the text may have all that the unit has
    return text_for(text, std::move(request));
}

std::string web_page_text(const std::string &text, const http_request &viewer) {
    web_request request;
    request.peer = viewer.peer;
    request.user = viewer.user;
    request.realm = viewer.realm;
    request.is_browser = viewer.is_browser;
    return text_for(text, std::move(request));
}
