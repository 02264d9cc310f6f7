#include "transfer/ftpserver/internal.h"

#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cerrno>

#include <sys/socket.h>

namespace ftpserver {

namespace {

bool has_command(std::string_view lines, std::string_view name) {
    return std::ranges::any_of(str_split(lines, '\n'), [&](std::string_view line) {
        // Telnet's signs stand before it.
        while (!line.empty() && std::isalpha(static_cast<unsigned char>(line.front())) == 0)
            line.remove_prefix(1);
        return strnicmp(line, name, name.size()) == 0;
    });
}

} // namespace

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
    // Some say goodbye and go without waiting for the answer.
    return has_command(heard_, "ABOR") || (is_gone && !has_command(heard_, "QUIT"));
}

} // namespace ftpserver
