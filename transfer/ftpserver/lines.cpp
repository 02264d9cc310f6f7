#include "transfer/ftpserver/internal.h"

#include <array>
#include <cerrno>

#include <sys/socket.h>

namespace ftpserver {

line_reader::outcome line_reader::next(std::string *line, int patience_ms) {
    constexpr std::size_t longest = 1024;
    for (;;) {
        if (const std::size_t end = heard_.find('\n'); end != heard_.npos) {
            *line = heard_.substr(0, end);
            heard_.erase(0, end + 1);
            if (line->ends_with('\r')) line->pop_back();
            const bool is_rest = skips_;
            skips_ = false;
            return is_rest || line->size() > longest ? outcome::too_long : outcome::line;
        }
        if (heard_.size() > longest) {
            heard_.clear();
            skips_ = true;
        }
        std::array<char, 512> bytes{};
        const int count = sock_read(socket_, bytes.data(), bytes.size(), patience_ms);
        if (count == 0) return outcome::closed;
        if (count < 0) return errno == EAGAIN ? outcome::silent : outcome::closed;
        heard_.append(bytes.data(), static_cast<std::size_t>(count));
    }
}

bool line_reader::has_given_up() {
    constexpr std::size_t most_waiting = 64 * 1024;
    std::array<char, 512> bytes{};
    ssize_t count = 0;
    while (heard_.size() < most_waiting &&
           (count = ::recv(socket_, bytes.data(), bytes.size(), MSG_DONTWAIT)) > 0)
        heard_.append(bytes.data(), static_cast<std::size_t>(count));
    const bool is_gone = heard_.size() < most_waiting && (count == 0 || errno != EAGAIN);
    return is_gone || heard_.find("ABOR") != heard_.npos;
}

} // namespace ftpserver
