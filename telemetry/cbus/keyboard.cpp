// The keyboard that steers cameras. One is attached at a time, until it leaves or falls silent.
#include "telemetry/cbus/internal.h"

#include "runtime/logger/logger.h"
#include "telemetry/frontend/frontend.h"

#include <algorithm>
#include <atomic>

namespace cbus {

namespace {

std::atomic<std::uint8_t> attached{0};

// Succeeds when nobody is attached, or for the holder again: a failed exchange writes the present
// holder into `none`. With 33 attached, 33 gets true and 34 false.
bool attach(std::uint8_t keyboard) {
    std::uint8_t none = 0;
    return is_keyboard(keyboard) &&
           (attached.compare_exchange_strong(none, keyboard) || none == keyboard);
}

bool take_request(const message &received) {
    if (attach(received.source()))
        send(build_reply(received, message_type::attach_accept));
    else if (received.wants_answer())
        refuse(received);
    // The answer, if one is due, has gone out here, so the link must add none.
    return true;
}

bool take_keys(const message &received) {
    // Keys from another keyboard are dropped, and returning true keeps the link from acknowledging
    // them.
    if (received.source() != attached) {
        if (received.wants_answer()) refuse(received);
        return true;
    }
    std::string keys;
    // Bytes outside the printable ASCII range, from space to tilde, are left out.
    std::ranges::copy_if(received.payload(), std::back_inserter(keys),
                         [](std::uint8_t key) { return key >= ' ' && key <= '~'; });
    if (!keys.empty() && telem_local_chars_send(keys) < 0)
        log_printf(LOG_DEBUG, "CBUS_KEYB: nobody takes the keys of keyboard %d\n",
                   received.source());
    return false;
}

} // namespace

void install_keyboard_handlers() {
    set_handler(message_type::write_output, take_keys);
    set_handler(message_type::attach_request, take_request);
    set_handler(message_type::detach_request, [](const message &received) {
        detach_keyboard(received.source());
        return false;
    });
}

void offer_attachment(std::uint8_t keyboard) {
    if (own_address(only_channel) == no_address) return; // where would it send its keys?
    if (attach(keyboard)) send(build(only_channel, keyboard, message_type::attach_accept));
}

// Nobody else could let its stick go.
void detach_keyboard(std::uint8_t keyboard) {
    // Without the test for 0, a call while nobody is attached would exchange 0 for 0 and report a
    // keyboard leaving. The exchange also ignores a keyboard that isn't the attached one.
    if (keyboard != 0 && attached.compare_exchange_strong(keyboard, 0)) telem_local_keyboard_left();
}

void forget_keyboard() {
    detach_keyboard(attached);
}

} // namespace cbus
