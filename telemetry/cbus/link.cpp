// The link: who is meant by a frame, who answers it, and the thread in which that happens.
#include "telemetry/cbus/internal.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <utility>

namespace cbus {

namespace {

using busline::is_answer;
using busline::wants_answer;

constexpr std::size_t channels = 4;

std::array<std::atomic<std::uint8_t>, channels> own_addresses{no_address, no_address, no_address,
                                                              no_address};
std::atomic<std::uint16_t> acknowledged_broadcasts{0};
std::array<std::atomic<message_handler>, busline::type_mask + 1> handlers{};

enum event : std::uint32_t { frames_arrived = 1, second_passed = 2 };
os_event_flags events;
os_timer second_timer;
std::atomic<bool> running{false};

// What arrived and waits for the thread, oldest first; used with interrupts masked.
cbus_com_buffer *first_waiting = nullptr;
// Points to the pointer that the next frame is hung on: `first_waiting` itself while the queue is
// empty, else the `next` of the newest buffer.
cbus_com_buffer **last_waiting = &first_waiting;

// The lowest bit set gives the place, so 4 gives 2. A mask of 0 gives place 0, and bits beyond the
// fourth end at 3.
std::size_t index_of(std::uint16_t channel) {
    return channel == 0 ? 0 : std::min<std::size_t>(std::countr_zero(channel), channels - 1);
}

bool take_frame(cbus_com_buffer *buffer) {
    buffer->next = nullptr;
    *last_waiting = buffer;
    last_waiting = &buffer->next;
    // Set after the buffer is in the queue, so that the thread finds it when it wakes.
    os_event_flag_set(&events, frames_arrived, OS_EVENT_OR);
    return true;
}

cbus_com_buffer *next_frame() {
    kernel::interrupt_mask masked;
    cbus_com_buffer *const buffer = first_waiting;
    if (buffer == nullptr) return nullptr;
    first_waiting = buffer->next;
    // With the queue empty again the tail must return to the head; left in the buffer just taken,
    // it would hang the next frame on memory that serve_frames gives back.
    if (first_waiting == nullptr) last_waiting = &first_waiting;
    return buffer;
}

// Frames for others are dropped, except those of a rival for the address being claimed. A handler
// that returns true has dealt with the answer itself; after false the link acknowledges if that is
// due. For a broadcast it is due just on the channels set by acknowledge_broadcasts.
void answer(const message &received) {
    const std::uint8_t destination = received.frame[busline::at_destination];
    const std::uint8_t own = own_address(received.channel);
    if (destination != everybody && destination != own && !is_rival(received)) return;
    if (received.source() == own && own != no_address) return; // an echo
    const bool is_due =
        received.wants_answer() &&
        (destination != everybody || (acknowledged_broadcasts & received.channel) != 0);
    const message_handler handler = handlers[received.type()];
    if (handler != nullptr) {
        if (!handler(received) && is_due) send(build_reply(received, message_type::acknowledge));
        return;
    }
    if (is_due) refuse(received);
}

void serve_frames() {
    // Runs until the queue is empty, because several frames may have set the same flag just once.
    while (cbus_com_buffer *const buffer = next_frame()) {
        const message received{buffer->length, buffer->channel, buffer->frame};
        // The message is a copy, so the buffer can go back before the handlers run, however long
        // they take.
        cbus_com_free_buffer(buffer);
        note_traffic(received, false);
        answer(received);
    }
}

void serve_second() {
    update_links();
    repeat_lost_writes();
    poll();
}

} // namespace

message_handler set_handler(unsigned type, message_handler handler) {
    return type < handlers.size() ? handlers[type].exchange(handler) : nullptr;
}

// The frame starts as zeros, so payload bytes that the caller doesn't fill go out as 0.
message build(std::uint16_t channel, std::uint8_t destination, unsigned command,
              std::size_t payload_length) {
    message built;
    built.length = static_cast<std::uint16_t>(busline::header_size + payload_length);
    built.channel = channel;
    built.frame[busline::at_command] = static_cast<std::uint8_t>(command);
    built.frame[busline::at_source] = own_address(channel);
    built.frame[busline::at_destination] = destination;
    return built;
}

message build_reply(const message &received, unsigned type, std::size_t payload_length) {
    return build(received.channel, received.source(),
                 type | (received.wants_answer() ? is_answer : 0U), payload_length);
}

int send(const message &message) {
    note_traffic(message, true);
    return plat_cbus_send(message.frame.data(), message.length);
}

void refuse(const message &received) {
    constexpr std::uint8_t not_supported = 3;
    message refusal = build_reply(received, message_type::refuse, 1);
    *refusal.body() = not_supported;
    send(refusal);
}

void request_status(std::uint8_t device, bool answer_wanted) {
    send(build(only_channel, device,
               message_type::request_status | (answer_wanted ? wants_answer : 0U)));
}

void set_own_address(std::uint16_t mask, std::uint8_t address) {
    // Bit n stands for channel n: a mask of 5 sets channels 0 and 2.
    for (std::size_t n = 0; n < channels; ++n)
        if (mask == 0 || (mask >> n & 1) != 0) own_addresses[n] = address;
}
std::uint8_t own_address(std::uint16_t channel) {
    return own_addresses[index_of(channel)];
}

void acknowledge_broadcasts(std::uint16_t mask, bool on) {
    // (1 << 4) - 1 = 15, the bits of all four channels.
    if (mask == 0) mask = (1 << channels) - 1;
    if (on)
        acknowledged_broadcasts |= mask;
    else
        acknowledged_broadcasts &= static_cast<std::uint16_t>(~mask);
}

bool link_is_running() {
    return running;
}

void run_link() {
    if (OS_EVENT_FLAG_CREATE(&events, "cbus") != 0) {
        log_printf(LOG_ERROR, "CBUS: failed to create CBus event group\n");
        return;
    }
    // The event flags must exist by now, since take_frame sets them from the first frame on.
    cbus_com_connect_receive(take_frame);
    if (plat_cbus_receive_enable() != 0) return;
    constexpr std::int32_t second_ms = 1000;
    // Without the timer the loop still serves frames, but the work of serve_second isn't done.
    if (OS_TIMER_CREATE(
            &second_timer, "CBUSSTICK",
            [](void *) { os_event_flag_set(&events, second_passed, OS_EVENT_OR); }, nullptr,
            second_ms, second_ms, true, OS_TIMER_DEFERRED) != 0)
        log_printf(LOG_ERROR, "CBUS: failed to create CBus Polling timer\n");
    running = true;
    for (;;) {
        std::uint32_t happened = 0;
        OS_EVENT_FLAG_WAIT(&events, frames_arrived | second_passed, OS_EVENT_ANY | OS_EVENT_CONSUME,
                           &happened);
        // Both flags may have come together; frames go first, so that what they brought is stored
        // before the work of the second. Seconds that passed during long work have merged into one
        // flag and are served once.
        if ((happened & frames_arrived) != 0) serve_frames();
        if ((happened & second_passed) != 0) serve_second();
    }
}

} // namespace cbus
