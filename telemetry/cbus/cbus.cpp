/*
 * Brings the peripheral bus up and ties it to the settings and the alarms. The settings are
 * registered first; the start then installs commands and handlers and creates two tasks, one that
 * runs the link and one that claims an address once the link is up. Threads that ask about a
 * device wait on is_looking_for_address, which the second task clears whether or not the link came
 * up.
 */
#include "telemetry/cbus/cbus.h"

#include "alarms/services/services.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "sysvars/registry/sysvars.h"
#include "telemetry/cbus/internal.h"

#include <atomic>
#include <utility>

namespace cbus {

namespace {

sv_int wanted_address{16};
sv_int wants_to_be_master{1};
sv_int scanned{0};

std::atomic<bool> is_looking_for_address{false};

// Answers arrive by themselves.
void scan(const sv_change &change) {
    // The range is checked before the cast to eight bits, which would turn 300 into device 44.
    if (change.number == -1)
        search_anew();
    else if (is_address(static_cast<int>(change.number)))
        request_status(static_cast<std::uint8_t>(change.number), true);
    else
        log_printf(LOG_DEBUG, "CBUS: illegal unit_id %d\n", static_cast<int>(change.number));
}

constexpr int word = sizeof(std::int32_t);
const sv_definition settings[] = {
    {"cbus_address", SV_SIGNED, &wanted_address, word, 1, nullptr,
     "the unit's address on the peripheral bus, 1 to 254; if it is taken, the next free one. Used "
     "from the next start on"},
    {"cbus_master", SV_SIGNED, &wants_to_be_master, word, 1, nullptr,
     "1: the unit searches the peripheral bus at the start and answers for everybody, which it may "
     "at address 16 only. Used from the next start on"},
    {"cbus_scan", SV_SIGNED | SV_NO_STORE, &scanned, word, 1, scan,
     "asks the device with this address on the peripheral bus; -1 looks for new boards quickly"},
};

void run_bus(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "CBUS: init cbus\n");
    run_link();
}

// Beside the start, which goes on to the recordings. A link that doesn't come up holds up nobody.
void find_address(std::intptr_t, void *) {
    constexpr int patience_ticks = 500;
    // Gives up after 500 ticks without a link.
    for (int n = 0; !link_is_running() && n < patience_ticks; ++n) OS_SLEEP(1);
    if (link_is_running())
        claim_address(only_channel, wanted_address, wants_to_be_master != 0);
    else
        log_printf(LOG_ERROR, "CBUS: the bus doesn't work\n");
    // Cleared after a failure too, or whoever waits in wait_for_address would hang.
    is_looking_for_address = false;
}

// Whether the device has ever answered. What it is told while it is unplugged it does when it is
// back. Only the first question waits; boards that come later are found by the search.
bool has_answered(int address) {
    if (!is_address(address)) return false;
    wait_for_address();
    // The lock ends with this lambda, so it isn't held during cbus_device_check, which can take a
    // second. Reading and setting was_asked under one lock lets just one of several threads ask.
    const auto is_known = [address](bool *was_asked) {
        const auto all = devices.lock();
        device &one = (*all)[static_cast<std::size_t>(address)];
        *was_asked = std::exchange(one.was_asked, true);
        return one.type != 0;
    };
    bool was_asked = false;
    // For an unknown board the first call asks on the line; the second finds was_asked set and
    // returns false at once.
    return is_known(&was_asked) || (!was_asked && cbus_device_check(address) != 0);
}

void offer_to_alarms() {
    alarm_calls.bus_device_answers = has_answered;
    alarm_calls.bus_input = [](int device, int input) {
        const int state = cbus_sense_input(device, input);
        // No reading (-1) becomes 0xFFFF, which differs from both 0 and 1.
        return state < 0 ? 0xFFFF : state != 0 ? 1 : 0;
    };
    alarm_calls.bus_input_changed = [](int device, int input) {
        return cbus_input_latch_clear(device, input) != 0;
    };
    alarm_calls.bus_drive_output = [](int device, int output, bool on) {
        cbus_drive_output(device, output, on ? 1 : 0);
        return 0;
    };
    alarm_calls.bus_output = cbus_relay_state_get;
    alarm_calls.bus_pulse = [](int output, bool on, std::uint32_t ms) {
        return cbus_drive_pulse(15, output, on ? 1 : 0, static_cast<int>(ms));
    };
}

} // namespace

void wait_for_address() {
    while (is_looking_for_address) OS_SLEEP(1);
}

} // namespace cbus

using namespace cbus;

void cbus_settings_init() {
    sv_register(SV_TELEM, settings);
}

void cbus_start() {
    add_commands();
    install_device_handlers();
    install_keyboard_handlers();
    start_pulses();
    offer_to_alarms();
    constexpr std::size_t stack_size = 16384;
    constexpr int priority = 4;
    // Set before the tasks exist: find_address could otherwise clear it first, and it would then
    // stay true.
    is_looking_for_address = true;
    // If the first task can't be created, the second isn't tried; without find_address nobody else
    // would clear the flag.
    if (create_task("CBUS", run_bus, 0, nullptr, stack_size, priority) == nullptr ||
        create_task("CBUS_ADDRESS", find_address, 0, nullptr, stack_size, priority) == nullptr)
        is_looking_for_address = false;
}
