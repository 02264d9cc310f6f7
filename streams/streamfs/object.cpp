#include "streams/streamfs/object.h"

#include "fs/posix/posix.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <cstring>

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

int stream_object::write(std::span<const std::uint8_t> packet) {
    if ((modes & posix::WRONLY) == 0) return -STREAM_WRONG_MODE;
    if (!is_connected()) return -STREAM_NOT_CONNECTED;
    if (packet.empty()) return 0;
    const std::size_t taken = packet_head + whole_words(packet.size());
    const auto has_room = [&] { return used_ + taken + gap <= size_; };
    {
        const std::lock_guard hold(lock_);
        if (taken >= size_ - packet_head) return -STREAM_TOO_LARGE;
        if (!has_room()) return -OS_EAGAIN;
    }
    auto kept = std::make_shared<std::vector<std::uint8_t>>(whole_words(packet.size()));
    std::ranges::copy(packet, kept->begin());
    const std::lock_guard hold(lock_);
    if (!has_room()) return -OS_EAGAIN; // another writer was quicker, or the size has changed
    used_ += taken;
    packets_.push_back(std::move(kept));
    return static_cast<int>(packet.size());
}

int stream_object::read(void *buffer, std::size_t length, bool takes_it) {
    if ((modes & posix::RDONLY) == 0) return -STREAM_WRONG_MODE;
    if (!is_connected()) return 0;
    std::shared_ptr<const std::vector<std::uint8_t>> packet;
    {
        const std::lock_guard hold(lock_);
        if (packets_.empty()) return -OS_EAGAIN;
        packet = packets_.front();
        if (takes_it) {
            packets_.pop_front();
            used_ -= packet_head + packet->size();
        }
    }
    const std::size_t count = std::min(length, packet->size());
    if (count > 0) std::memcpy(buffer, packet->data(), count);
    return static_cast<int>(takes_it ? count : packet->size());
}

void stream_object::purge() {
    const std::lock_guard hold(lock_);
    packets_.clear();
    used_ = 0;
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
    return packets_.empty() ? 0 : packets_.front()->size();
}

std::size_t stream_object::space() const {
    const std::lock_guard hold(lock_);
    const std::size_t free = size_ - used_ - gap;
    return is_connected() && free > packet_head ? free - packet_head : 0;
}
