// Requests to Linux's own network configuration.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include <linux/netlink.h>
#include <linux/rtnetlink.h>

namespace lan {

class netlink_request {
  public:
    // `type` and `flags` of the message, and the record that its type begins with.
    template <typename Record>
    netlink_request(int type, int flags, const Record &record)
        : netlink_request(type, flags, &record, sizeof record) {}

    netlink_request &add(int type, const void *data, std::size_t length);
    template <typename Value> netlink_request &add(int type, const Value &value) {
        return add(type, &value, sizeof value);
    }
    // What is added until `close` lies within this attribute.
    std::size_t open(int type);
    void close(std::size_t opened);

    // Has the change made: 0 or an errno number.
    int send();

    // Each message of the answer to a question, with its attributes by type.
    using attributes = std::vector<std::span<const std::byte>>;
    using reader =
        std::function<void(const nlmsghdr &message, const void *record, const attributes &found)>;
    int ask(std::size_t record_size, const reader &read);

  private:
    netlink_request(int type, int flags, const void *record, std::size_t length);
    int exchange(std::size_t record_size, const reader *read);
    void append(const void *data, std::size_t length);

    std::vector<std::byte> bytes_;
};

} // namespace lan
