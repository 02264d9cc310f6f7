#include "board/ipc/ipc.h"

#include "platform/chip/chip.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <array>
#include <atomic>
#include <bit>
#include <optional>
#include <thread>

namespace {

namespace mailbox = dsp::mailbox;
using dsp::message;
using dsp::message_kind;

struct ring {
    std::uint32_t mask = 0;
    std::byte *slots = nullptr;
};
std::array<ring, dsp::ring_count> rings; // fixed once the cores run

struct core_record {
    std::atomic<std::uint32_t> round_trip{0};
    std::atomic<std::uint32_t> state{IPC_SILENT};
};
std::array<core_record, 3> cores;

std::atomic<ipc_handler> call_handler{nullptr};
std::atomic<ipc_handler> completion_handler{nullptr};

std::uint32_t reg(unsigned ring, std::uint32_t offset) {
    return mailbox::base + mailbox::block(ring) + offset;
}

std::byte *slot_at(unsigned number, std::uint32_t count) {
    return rings[number].slots + (count & rings[number].mask) * dsp::slot_size;
}

// Interrupts are masked: one sender at a time.
void put(unsigned number, const message &content) {
    const auto has_room = [&](std::uint32_t counts) {
        return ((counts + 1 - (counts >> 16)) & rings[number].mask) != 0;
    };
    std::uint32_t counts = chip::read32(reg(number, mailbox::both_counts));
    for (; !has_room(counts); counts = chip::read32(reg(number, mailbox::both_counts)))
        std::this_thread::yield();
    dsp::write_slot(slot_at(number, counts & 0xffff), content);
    chip::write32(reg(number, mailbox::post), 1);
}

// The next message, copied: its slot is the sender's again as soon as it is acknowledged.
std::optional<message> look(unsigned number) {
    const std::uint32_t counts = chip::read32(reg(number, mailbox::both_counts));
    if ((counts & 0xffff) == counts >> 16) return std::nullopt;
    return dsp::read_slot(slot_at(number, counts >> 16));
}

void acknowledge(unsigned number) {
    chip::write32(reg(number, mailbox::acknowledge), 1);
}

void call(const std::atomic<ipc_handler> &handler, std::uint32_t request) {
    if (const ipc_handler function = handler) function(request);
}

void receive(const message &content, unsigned from) {
    switch (content.kind) {
    case message_kind::ping: ipc_send(message_kind::ping_answer, from, content); break;
    case message_kind::ping_answer:
        cores[from].round_trip = chip::hw_ticks() - content.number;
        cores[from].state = IPC_ANSWERED;
        break;
    case message_kind::notification: break; // nothing here waits for one
    case message_kind::call: call(call_handler, content.request); break;
    case message_kind::completion: call(completion_handler, content.completed); break;
    default:
        log_printf(LOG_DEBUG, "IPC: Core %u sent a message of unknown kind %u\n", from,
                   static_cast<unsigned>(content.kind));
    }
}

// ---------------------------------------------------------------- interrupts

struct receiving_ring {
    unsigned number;
    unsigned core;
    unsigned vector;
    const char *name;
    os_interrupt interrupt{};
};
std::array<receiving_ring, 2> receiving = {{
    {dsp::ring_from_dsp, dsp::core_dsp, mailbox::vector_from_dsp, "IPC_DSP"},
    {dsp::ring_from_sap, dsp::core_sap, mailbox::vector_from_sap, "IPC_SAP"},
}};

// Somebody waits for a completion, and it takes a few instructions: it is handled at once. An
// answer to a core may have to wait for room in its ring, so the rest is left to the deferred
// routine.
void service(os_interrupt *interrupt) {
    const auto &from = *static_cast<const receiving_ring *>(interrupt->data);
    while (const std::optional<message> content = look(from.number)) {
        if (content->kind != message_kind::completion) {
            os_interrupt_mask(interrupt->vector);
            OS_INTERRUPT_POST_HISR(interrupt);
            return;
        }
        acknowledge(from.number);
        receive(*content, from.core);
    }
}

void drain(os_interrupt *interrupt, std::uint32_t) {
    const auto &from = *static_cast<const receiving_ring *>(interrupt->data);
    while (const std::optional<message> content = look(from.number)) {
        acknowledge(from.number);
        receive(*content, from.core);
    }
    os_interrupt_unmask(interrupt->vector);
}

void listen_to(receiving_ring &from) {
    if (from.interrupt.service != nullptr) return;
    OS_INTERRUPT_CREATE(&from.interrupt, from.name, from.vector, 10, service, drain, &from);
    os_interrupt_attach(&from.interrupt);
    os_interrupt_unmask(from.vector);
}

} // namespace

int ipc_register_ring(unsigned number, std::uint32_t slots, std::uint32_t base) {
    if (number >= rings.size() || !std::has_single_bit(slots)) return -1;
    kernel::interrupt_mask masked;
    auto *const descriptor = static_cast<std::byte *>(chip::host_pointer(dsp::shared_page)) +
                             dsp::ring_descriptor(number);
    bytes::store_le32(descriptor, slots);
    bytes::store_le32(descriptor + 4, base);
    rings[number] = {slots - 1, static_cast<std::byte *>(chip::host_pointer(base))};
    return 0;
}

int ipc_init() {
    if (rings[dsp::ring_to_dsp].slots == nullptr || rings[dsp::ring_to_sap].slots == nullptr)
        return -1;
    kernel::interrupt_mask masked;
    cores[dsp::core_unit].state = IPC_ANSWERED;
    for (unsigned number = 0; number < rings.size(); ++number) {
        chip::write32(reg(number, mailbox::write_count), 0);
        chip::write32(reg(number, mailbox::read_count), 0);
    }
    for (receiving_ring &each : receiving) listen_to(each);
    for (const unsigned core : {dsp::core_dsp, dsp::core_sap}) {
        cores[core].state = IPC_PINGED;
        ipc_send(message_kind::ping, core, {});
    }
    return 0;
}

int ipc_send(message_kind kind, unsigned target, const message &content) {
    message sent = content;
    sent.kind = kind;
    sent.target = static_cast<std::uint8_t>(target);
    sent.sender = dsp::core_unit;
    if (kind == message_kind::ping) sent.number = chip::hw_ticks();
    if (target == dsp::core_unit) {
        receive(sent, dsp::core_unit);
        return 0;
    }
    const unsigned number = target == dsp::core_dsp ? dsp::ring_to_dsp : dsp::ring_to_sap;
    if (target > dsp::core_unit || rings[number].slots == nullptr) return -1;
    kernel::interrupt_mask masked;
    put(number, sent);
    return 0;
}

void ipc_set_call_handler(ipc_handler handler) {
    call_handler = handler;
}
void ipc_set_completion_handler(ipc_handler handler) {
    completion_handler = handler;
}

ipc_core_status ipc_status(unsigned core) {
    return core < cores.size() ? ipc_core_status{cores[core].round_trip, cores[core].state}
                               : ipc_core_status{};
}
