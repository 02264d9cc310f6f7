/*
 * Carries messages between a core and the two rings described in the shared page. `take` copies a
 * slot out before acknowledging it, since the acknowledgement lets the sender reuse the slot.
 * Sending goes through a queue under a lock, so messages leave in the order they were queued even
 * when the ring was full in between.
 */
#include "platform/dsp/link.h"

#include "platform/dsp/internal.h"
#include "runtime/bytes/bytes.h"

namespace dsp {

bool core_link::ring::open() {
    const auto *const descriptor =
        static_cast<const std::byte *>(chip::host_pointer(shared_page)) + ring_descriptor(number);
    const std::uint32_t count = bytes::load_le32(descriptor);
    slots = static_cast<std::byte *>(chip::host_pointer(bytes::load_le32(descriptor + 4)));
    // Masking equals a modulo only for a count that is a power of two.
    mask = count - 1;
    return slots != nullptr && count > 0;
}

void core_link::open() {
    std::lock_guard hold(sending_);
    waiting_.clear();
    usable_ = in_.open() && out_.open();
}

std::optional<message> core_link::take() {
    mailboxes &boxes = the_mailboxes();
    const std::uint16_t next = boxes.taken(in_.number);
    if (!usable_ || boxes.written(in_.number) == next) return std::nullopt;
    const message content = read_slot(in_.slot(next));
    boxes.acknowledge(in_.number);
    return content;
}

bool core_link::send(message content) {
    content.target = core_unit;
    content.sender = core_;
    std::lock_guard hold(sending_);
    waiting_.push_back(content);
    return flush_locked();
}

bool core_link::flush() {
    std::lock_guard hold(sending_);
    return flush_locked();
}

bool core_link::flush_locked() {
    mailboxes &boxes = the_mailboxes();
    for (; !waiting_.empty(); waiting_.pop_front()) {
        const std::uint16_t next = boxes.written(out_.number);
        // One slot stays empty: with 8 slots, 7 written and 0 taken give (7 + 1 - 0) & 7 = 0,
        // which is full. The mask of 0 before `open` looks full too.
        if (((next + 1U - boxes.taken(out_.number)) & out_.mask) == 0) return false;
        write_slot(out_.slot(next), waiting_.front());
        boxes.post(out_.number);
    }
    return true;
}

} // namespace dsp
