#include "platform/net/netlink.h"

#include <array>
#include <cerrno>
#include <cstring>

#include <sys/socket.h>
#include <unistd.h>

namespace lan {

netlink_request::netlink_request(int type, int flags, const void *record, std::size_t length) {
    nlmsghdr header{};
    header.nlmsg_type = static_cast<std::uint16_t>(type);
    header.nlmsg_flags = static_cast<std::uint16_t>(NLM_F_REQUEST | flags);
    append(&header, sizeof header);
    append(record, length);
}

void netlink_request::append(const void *data, std::size_t length) {
    const auto *const from = static_cast<const std::byte *>(data);
    bytes_.insert(bytes_.end(), from, from + length);
    bytes_.resize(NLMSG_ALIGN(bytes_.size()));
}

netlink_request &netlink_request::add(int type, const void *data, std::size_t length) {
    const rtattr header{static_cast<std::uint16_t>(RTA_LENGTH(length)),
                        static_cast<std::uint16_t>(type)};
    append(&header, sizeof header);
    append(data, length);
    return *this;
}

std::size_t netlink_request::open(int type) {
    const std::size_t at = bytes_.size();
    add(type, nullptr, 0);
    return at;
}

void netlink_request::close(std::size_t opened) {
    const auto length = static_cast<std::uint16_t>(bytes_.size() - opened);
    std::memcpy(bytes_.data() + opened, &length, sizeof length); // rta_len comes first
}

int netlink_request::send() {
    return exchange(0, nullptr);
}

int netlink_request::ask(std::size_t record_size, const reader &read) {
    return exchange(record_size, &read);
}

namespace {

netlink_request::attributes attributes_of(const nlmsghdr &message, std::size_t record_size) {
    netlink_request::attributes found;
    const std::size_t begin = NLMSG_LENGTH(NLMSG_ALIGN(record_size));
    if (message.nlmsg_len <= begin) return found;
    const auto *const bytes = reinterpret_cast<const std::byte *>(&message);
    std::size_t left = message.nlmsg_len - begin;
    for (auto *each = reinterpret_cast<const rtattr *>(bytes + begin); RTA_OK(each, left);
         each = RTA_NEXT(each, left)) {
        const std::size_t type = each->rta_type & NLA_TYPE_MASK;
        if (found.size() <= type) found.resize(type + 1);
        found[type] = {static_cast<const std::byte *>(RTA_DATA(each)), RTA_PAYLOAD(each)};
    }
    return found;
}

} // namespace

int netlink_request::exchange(std::size_t record_size, const reader *read) {
    auto &header = *reinterpret_cast<nlmsghdr *>(bytes_.data());
    header.nlmsg_len = static_cast<std::uint32_t>(bytes_.size());
    const bool is_list = (header.nlmsg_flags & NLM_F_DUMP) == NLM_F_DUMP;
    if (!is_list) header.nlmsg_flags |= NLM_F_ACK;
    const int socket = ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE);
    if (socket < 0) return errno;
    int result = -1; // goes on
    if (::send(socket, bytes_.data(), bytes_.size(), 0) < 0) result = errno;
    alignas(nlmsghdr) std::array<char, 32768> answer;
    while (result < 0) {
        const ssize_t length = recv(socket, answer.data(), answer.size(), 0);
        if (length <= 0) {
            if (length < 0 && errno == EINTR) continue;
            result = length < 0 ? errno : EIO;
        }
        std::size_t left = length > 0 ? static_cast<std::size_t>(length) : 0;
        for (auto *each = reinterpret_cast<nlmsghdr *>(answer.data());
             result < 0 && NLMSG_OK(each, left); each = NLMSG_NEXT(each, left)) {
            if (each->nlmsg_type == NLMSG_DONE)
                result = 0;
            else if (each->nlmsg_type == NLMSG_ERROR)
                result = -static_cast<const nlmsgerr *>(NLMSG_DATA(each))->error;
            else if (read != nullptr)
                (*read)(*each, NLMSG_DATA(each), attributes_of(*each, record_size));
        }
    }
    ::close(socket);
    return result;
}

} // namespace lan
