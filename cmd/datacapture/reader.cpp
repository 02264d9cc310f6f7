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

// True when that was an end.
bool packet_reader::take_up_to(std::string_view ends, std::string &packet) {
    const std::string_view next = waiting_.substr(0, longest_ - packet.size());
    const std::size_t end = next.find_first_of(ends);
    const bool is_over = end != std::string_view::npos;
    take(packet, is_over ? end + 1 : next.size());
    return is_over;
}

packet_reader::outcome packet_reader::read(std::string &packet, std::string_view ends,
                                           int patience_ms) {
    packet.clear();
    while (packet.size() < longest_) {
        if (waiting_.empty())
            if (const outcome came = wait_for_more(patience_ms); came != outcome::whole)
                return came;
        if (take_up_to(ends, packet)) break;
    }
    return outcome::whole;
}

packet_reader::outcome packet_reader::read_some(std::string &packet, std::string_view ends,
                                                int patience_ms) {
    packet.clear();
    if (waiting_.empty())
        if (const outcome came = wait_for_more(patience_ms); came != outcome::whole) return came;
    take_up_to(ends, packet);
    return outcome::whole;
}

void packet_reader::take_filling(std::string &packet) {
    const std::string_view next = waiting_.substr(0, longest_ - packet.size());
    take(packet, std::min(next.find_first_not_of('\0'), next.size()));
}
