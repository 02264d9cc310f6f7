/*
 * Models the registers through which the rings' counts are read and moved. The low six bits of an
 * offset pick the register, the bits above them the ring. A post also tells the receiving side: by
 * an interrupt for rings from the cores, by `take_messages` for rings to them.
 */
#include "platform/dsp/internal.h"
#include "platform/kernel/kernel.h"

namespace dsp {

namespace {

unsigned ring_of(std::uint32_t offset) {
    // Offset 0x48 lies in block 0x40, which is ring 2. The search ends only at a match, so the
    // offset must be below 0x100.
    unsigned ring = 0;
    while (mailbox::block(ring) != (offset & ~0x3fU)) ++ring;
    return ring;
}

} // namespace

mailboxes &the_mailboxes() {
    static mailboxes model;
    return model;
}

std::uint32_t mailboxes::read(std::uint32_t offset, unsigned) {
    const unsigned ring = ring_of(offset);
    switch (offset & 0x3f) {
    case mailbox::write_count: return written(ring);
    case mailbox::next_slot:
    case mailbox::read_count: return taken(ring);
    case mailbox::both_counts: return written(ring) | std::uint32_t{taken(ring)} << 16;
    default: return 0;
    }
}

void mailboxes::write(std::uint32_t offset, std::uint32_t value, unsigned) {
    const unsigned ring = ring_of(offset);
    switch (offset & 0x3f) {
    case mailbox::post:
        if (value == 1) post(ring);
        break;
    case mailbox::acknowledge:
        if (value == 1) acknowledge(ring);
        break;
    case mailbox::write_count: rings_[ring].written = static_cast<std::uint16_t>(value); break;
    case mailbox::read_count: rings_[ring].taken = static_cast<std::uint16_t>(value); break;
    default: break;
    }
}

void mailboxes::post(unsigned ring) {
    // Counted before anyone is told, so that the receiver finds the new slot.
    ++rings_[ring].written;
    switch (ring) {
    case ring_from_dsp: kernel::interrupt_raise(mailbox::vector_from_dsp); break;
    case ring_from_sap: kernel::interrupt_raise(mailbox::vector_from_sap); break;
    default: take_messages(); break;
    }
}

void mailboxes::acknowledge(unsigned ring) {
    // If `taken` passed `written`, the two would differ and old slots would pass for new messages.
    if (taken(ring) != written(ring)) ++rings_[ring].taken;
}

} // namespace dsp
