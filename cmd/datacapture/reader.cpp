#include "cmd/datacapture/reader.h"

#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <cerrno>

#include <sys/socket.h>

packet_reader::packet_reader(int socket, std::size_t longest)
    : socket_(socket), longest_(longest), buffer_(4096) {}

int packet_reader::receive(int patience_ms) {
    if (patience_ms != forever)
        return sock_read(socket_, buffer_.data(), buffer_.size(), patience_ms);
    const kernel::outside_kernel waiting;
    return static_cast<int>(recv(socket_, buffer_.data(), buffer_.size(), 0));
}

packet_reader::outcome packet_reader::wait_for_more(int patience_ms) {
    const int count = receive(patience_ms);
    if (count <= 0) return count < 0 && errno == EAGAIN ? outcome::silence : outcome::gone;
    waiting_ = {buffer_.data(), static_cast<std::size_t>(count)};
    return outcome::whole;
}

void packet_reader::take(std::string &packet, std::size_t count) {
    packet += waiting_.substr(0, count);
    waiting_.remove_prefix(count);
}

packet_reader::outcome packet_reader::read(std::string &packet, int delimiter, int patience_ms) {
    const bool has_delimiter = delimiter >= 0 && delimiter <= 255;
    packet.clear();
    while (packet.size() < longest_) {
        if (waiting_.empty())
            if (const outcome came = wait_for_more(patience_ms); came != outcome::whole)
                return came;
        const std::string_view next = waiting_.substr(0, longest_ - packet.size());
        const std::size_t end =
            has_delimiter ? next.find(static_cast<char>(delimiter)) : std::string_view::npos;
        const bool is_over = end != std::string_view::npos;
        take(packet, is_over ? end + 1 : next.size());
        if (is_over) break;
    }
    return outcome::whole;
}

packet_reader::outcome packet_reader::read_some(std::string &packet, int patience_ms) {
    packet.clear();
    if (waiting_.empty())
        if (const outcome came = wait_for_more(patience_ms); came != outcome::whole) return came;
    const std::string_view next = waiting_.substr(0, longest_);
    const std::size_t end = next.find('\0');
    take(packet, end != std::string_view::npos ? end + 1 : next.size());
    return outcome::whole;
}
