#include "streams/unitlink/wire.h"

#include "runtime/bytes/bytes.h"
#include "streams/packets/packets.h"

#include <algorithm>
#include <cstring>

namespace unitlink {

namespace {

constexpr std::uint32_t command_mark = 0xFAB1;

} // namespace

command_header load_header(std::span<const std::uint8_t, command_header_size> from) {
    return {bytes::load_le32(&from[0]), bytes::load_le32(&from[4]),
            bytes::load_le32(&from[8]) == command_mark};
}

std::vector<std::uint8_t> make_command(command type, std::span<const std::uint8_t> body,
                                       const mac_address &sender, command_remarks remarks) {
    const std::size_t size = body.size() + identity_size;
    std::vector<std::uint8_t> made(command_header_size + size);
    bytes::store_le32(&made[0], std::uint32_t{type});
    bytes::store_le32(&made[4], static_cast<std::uint32_t>(size));
    bytes::store_le32(&made[8], command_mark);
    std::ranges::copy(body, made.begin() + command_header_size);
    std::ranges::copy(sender, made.end() - identity_size);
    made.end()[-2] = remarks.relay_works ? 1 : 0;
    made.end()[-1] = remarks.is_reminder ? 1 : 0;
    return made;
}

mac_address identity_of(std::span<const std::uint8_t> body) {
    mac_address found;
    std::ranges::copy(body.last(identity_size).first(found.size()), found.begin());
    return found;
}

command_remarks remarks_of(std::span<const std::uint8_t> body) {
    return {.relay_works = body.end()[-2] == 1, .is_reminder = body.end()[-1] == 1};
}

// Length, room for a checksum that nobody keeps here, and the length twice more.
std::array<std::uint8_t, record_head_size> record_head(std::size_t length) {
    std::array<std::uint8_t, record_head_size> head{};
    for (const std::size_t at : {0, 8, 12})
        bytes::store_le32(&head[at], static_cast<std::uint32_t>(length));
    return head;
}

bool packet_reader::begins_packet() const {
    const std::uint32_t length = bytes::load_le32(&look_[0]);
    return length >= stream_packet_header_size && length <= longest_ && length % 4 == 0 &&
           bytes::load_le32(&look_[8]) == length && bytes::load_le32(&look_[12]) == length &&
           bytes::load_le32(&look_[record_head_size]) == stream_packet_magic;
}

std::size_t packet_reader::take(std::span<const std::uint8_t> bytes) {
    std::size_t taken = 0;
    while (packet_.empty() && taken < bytes.size()) {
        const std::size_t count = std::min(look_size - seen_, bytes.size() - taken);
        std::ranges::copy(bytes.subspan(taken, count), look_.begin() + seen_);
        seen_ += count;
        taken += count;
        if (seen_ < look_size) break;
        if (begins_packet()) {
            packet_.resize(bytes::load_le32(&look_[0]));
            std::ranges::copy(std::span(look_).subspan(record_head_size), packet_.begin());
            filled_ = look_size - record_head_size;
        } else {
            std::shift_left(look_.begin(), look_.end(), 1);
            --seen_;
        }
    }
    const std::span<std::uint8_t> room = rest();
    const std::size_t count = std::min(room.size(), bytes.size() - taken);
    if (count > 0) std::memcpy(room.data(), &bytes[taken], count);
    came(count);
    return taken + count;
}

std::span<std::uint8_t> packet_reader::rest() {
    return std::span(packet_).subspan(packet_.empty() ? 0 : filled_);
}

void packet_reader::next() {
    packet_.clear();
    filled_ = seen_ = 0;
}

} // namespace unitlink
