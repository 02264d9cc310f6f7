#include "web/server/reader.h"

#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"

#include <algorithm>

namespace {

constexpr int patience_ms = 10'000;
constexpr std::int64_t head_ms = 60'000;

} // namespace

request_reader::request_reader(int socket)
    : socket_(socket), deadline_(kernel::now_ms() + head_ms) {}

bool request_reader::fill() {
    const int count = sock_read(socket_, buffer_.data(), buffer_.size(), patience_ms);
    begin_ = 0;
    end_ = count > 0 ? static_cast<std::size_t>(count) : 0;
    return count > 0;
}

request_reader::outcome request_reader::line(std::string &text) {
    text.clear();
    for (;;) {
        if (begin_ == end_ && (kernel::now_ms() > deadline_ || !fill())) return outcome::ended;
        const auto from = buffer_.begin() + static_cast<std::ptrdiff_t>(begin_);
        const auto to = buffer_.begin() + static_cast<std::ptrdiff_t>(end_);
        const auto feed = std::find(from, to, '\n');
        text.append(from, feed);
        begin_ = static_cast<std::size_t>(feed - buffer_.begin());
        if (feed != to) {
            ++begin_;
            if (text.ends_with('\r')) {
                text.pop_back();
                return outcome::complete;
            }
            text += '\n'; // belongs to the line: only CR LF ends it
        }
        if (text.size() >= longest_request) return outcome::too_long;
    }
}

std::size_t request_reader::body(char *buffer, std::size_t length) {
    if (begin_ == end_ && !fill()) return 0;
    const std::size_t count = std::min(length, end_ - begin_);
    std::copy_n(buffer_.data() + begin_, count, buffer);
    begin_ += count;
    return count;
}
