#include "streams/streamfs/object.h"

#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr std::size_t packet_head = 16; // that a packet takes beside its data
constexpr std::size_t gap = 4;          // that stays free

constexpr std::size_t whole_words(std::size_t length) {
    return (length + 3) / 4 * 4;
}

} // namespace

bool stream_object::is(stream_kind kind, int slot, const std::string &name) const {
    return kind_ == kind && slot_ == slot && str_lower_copy(name_) == str_lower_copy(name);
}

int stream_object::refusal(std::size_t length) const {
    if ((modes & posix::WRONLY) == 0) return -STREAM_WRONG_MODE;
    if (!is_connected()) return -STREAM_NOT_CONNECTED;
    const std::size_t taken = packet_head + whole_words(length);
    const std::lock_guard hold(lock_);
    if (taken >= size_ - packet_head) return -STREAM_TOO_LARGE;
    return used_ + taken + gap <= size_ ? 0 : -OS_EAGAIN;
}

int stream_object::write(std::span<const std::uint8_t> packet) {
    if (const int refused = refusal(packet.size()); refused != 0) return refused;
    std::vector<std::uint8_t> own(whole_words(packet.size()));
    std::ranges::copy(packet, own.begin());
    const int count = give(own);
    return count > 0 ? static_cast<int>(packet.size()) : count;
}

int stream_object::give(std::vector<std::uint8_t> &packet) {
    if (const int refused = refusal(packet.size()); refused != 0) return refused;
    if (packet.empty()) return 0;
    const auto count = static_cast<int>(packet.size());
    packet.resize(whole_words(packet.size()));
    const std::size_t taken = packet_head + packet.size();
    {
        const std::lock_guard hold(lock_);
        if (used_ + taken + gap > size_) return -OS_EAGAIN; // another writer was quicker
        used_ += taken;
        packets_.push_back(
            {std::make_shared<const std::vector<std::uint8_t>>(std::exchange(packet, {})),
             kernel::now_ms()});
    }
    if (has_news.count() == 0) has_news.post();
    return count;
}

stream_bytes stream_object::take() {
    stream_bytes packet;
    {
        const std::lock_guard hold(lock_);
        if (packets_.empty()) return nullptr;
        packet = std::move(packets_.front().packet);
        packets_.pop_front();
        used_ -= packet_head + packet->size();
    }
    if (has_room.count() == 0) has_room.post();
    return packet;
}

int stream_object::read(void *buffer, std::size_t length, bool takes_it) {
    if ((modes & posix::RDONLY) == 0) return -STREAM_WRONG_MODE;
    if (!is_connected()) return 0;
    const stream_bytes packet = takes_it ? take() : next();
    if (packet == nullptr) return -OS_EAGAIN;
    const std::size_t count = std::min(length, packet->size());
    if (count > 0) std::memcpy(buffer, packet->data(), count);
    return static_cast<int>(takes_it ? count : packet->size());
}

stream_bytes stream_object::next() const {
    const std::lock_guard hold(lock_);
    return packets_.empty() ? nullptr : packets_.front().packet;
}

void stream_object::purge() {
    {
        const std::lock_guard hold(lock_);
        packets_.clear();
        used_ = 0;
    }
    has_room.post();
}

void stream_object::set_size(std::size_t size) {
    const std::size_t wanted = std::max(smallest_stream, size / 4 * 4);
    const std::lock_guard hold(lock_);
    if (wanted == size_) return;
    size_ = wanted;
    packets_.clear();
    used_ = 0;
}

std::size_t stream_object::size() const {
    const std::lock_guard hold(lock_);
    return size_;
}

std::size_t stream_object::level(bool for_writer) const {
    const std::lock_guard hold(lock_);
    if (for_writer) return used_;
    return packets_.empty() ? 0 : packets_.front().packet->size();
}

std::int64_t stream_object::lag() const {
    const std::lock_guard hold(lock_);
    return packets_.empty() ? 0 : kernel::now_ms() - packets_.front().since;
}

std::size_t stream_object::space() const {
    const std::lock_guard hold(lock_);
    const std::size_t free = size_ - used_ - gap;
    return is_connected() && free > packet_head ? free - packet_head : 0;
}
