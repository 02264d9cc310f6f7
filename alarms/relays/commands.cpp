// Relays for operators and scripts: settings and the console's commands.
#include "alarms/relays/internal.h"

#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <atomic>
#include <cstdio>

namespace relays {

namespace {

constexpr int most_listed = 256;

sv_mask contacts;
sv_word on_bus{0};
sv_mask allowed;
sv_word low_close{0}, low_open{0}, states{0};
sv_mask close_request, open_request;
// As they stand, a trigger switches its relay on for one second.
sv_word follow_state{1}, follow_time{1000}, follow_relay{0};
// Null until create_relay_settings has run, so list_devices mustn't be called before it.
char **names = nullptr;
std::array<sv_word, most_listed> name_outputs{};

// Requests wait here for "NR_PULSE", since whoever set them holds the variables.
std::atomic<mask64> to_close{0};
std::atomic<mask64> to_open{0};
std::atomic<std::uint32_t> to_follow{0};

// The latest request for a relay wins while both wait: closing relays 1 and 2 (mask 3) and then
// opening relay 1 (mask 1) leaves 2 in to_close and 1 in to_open. Each side's bits are taken out
// of the other before its own are added.
void ask(mask64 close, mask64 open) {
    to_close &= ~open;
    to_open &= ~close;
    to_close |= close;
    to_open |= open;
    wake();
}

void list_devices() {
    // Copied before the variables are held, so the devices aren't gathered under that lock.
    const std::vector<relay_device> all = devices();
    const sv_guard held;
    // Goes through the whole table, not just the devices: places past the last one become empty
    // with 0 outputs, and devices beyond the 256th aren't shown.
    for (std::size_t i = 0; i < most_listed; ++i) {
        strncpy_term({names[i], 32}, i < all.size() ? all[i].name : "");
        name_outputs[i] = i < all.size() ? static_cast<std::uint32_t>(all[i].outputs) : 0;
    }
}

// Counts from 0, as mask bits do. It is asked when a request is served, so a change of
// relay_enable still counts for one that waits.
bool may_switch(unsigned relay) {
    return mask64_test_bit(allowed.get(), relay);
}

void print_device(std::FILE *out, const relay_device &device) {
    std::fprintf(out, "%s\t%s\t %d contacts", device.name.c_str(), device.description.c_str(),
                 device.outputs);
    if (!device.host.empty()) std::fprintf(out, ", host %s", device.host.c_str());
    std::fprintf(out, "\r\n");
}

int list_command(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    std::array<char, 64> name{};
    // The command word is skipped; 63 characters and the terminator fill the buffer. Without a
    // name, sscanf doesn't return 1 and the whole list follows.
    if (std::sscanf(session->line, "%*s %63s", name.data()) == 1) {
        if (const auto device = await_device(name.data()))
            print_device(out, *device);
        else
            std::fprintf(out,
                         "No device named <%s>\r\n"
                         "Usage: NAMED-DEVICES to list all devices\r\n"
                         "Usage: NAMED-DEVICES <name> to show details of a single device\r\n",
                         name.data());
        return 0;
    }
    (void)await_boards();
    for (const relay_device &each : devices())
        std::fprintf(out, "%-15s %-48s %d contact%s\r\n", each.name.c_str(),
                     each.description.c_str(), each.outputs, each.outputs == 1 ? "" : "s");
    return 0;
}

int test_command(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    int relay = 0;
    int state = 0;
    std::array<char, 64> name{};
    if (std::sscanf(session->line, "%*s %d %d %63s", &relay, &state, name.data()) != 3) {
        std::fprintf(out, "USAGE: relay-test <relay> <state> <device name>\r\n");
        return 0;
    }
    // Operators count outputs from 1, drive_named_relay from 0: relay 1 of a device with 8 outputs
    // is output 0, and 9 is refused. Any state but 0 means on.
    const auto device = await_device(name.data());
    if (!device)
        std::fprintf(out, "No device named <%s>\r\n", name.data());
    else if (relay < 1 || relay > device->outputs)
        std::fprintf(out, "Invalid relay (valid range 1 - %d)\r\n", device->outputs);
    else if (drive_named_relay(name.data(), relay - 1, state != 0) != 0)
        std::fprintf(out, "The relay can't be driven\r\n");
    return 0;
}

} // namespace

void create_relay_settings() {
    log_printf(LOG_DEBUG, "RELAYS: add system variables\n");
    allowed.set(~mask64{0});
    constexpr int request = SV_UNSIGNED | SV_NO_STORE;
    // A 64-bit mask is registered as two elements of four bytes.
    constexpr int wide = SV_INDEXED_WHOLE;
    constexpr int shown = SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY;
    const sv_definition table[] = {
        {"relay_close", request, &low_close, 4, 1, [](const sv_change &) { ask(low_close, 0); },
         "Switches the relays of the mask on"},
        {"relay_close64", request | wide, &close_request, 4, 2,
         [](const sv_change &) { ask(close_request.get(), 0); }, "The same with up to 64 relays"},
        {"relay_open", request, &low_open, 4, 1, [](const sv_change &) { ask(0, low_open); },
         "Switches the relays of the mask off"},
        {"relay_open64", request | wide, &open_request, 4, 2,
         [](const sv_change &) { ask(0, open_request.get()); }, "The same with up to 64 relays"},
        {"relay_close_mask", shown, &states, 4, 1, nullptr, "Mask of the relays that are on"},
        {"relay_contacts", shown | wide, &contacts, 4, 2, nullptr,
         "Mask of the relays that there are"},
        {"relay_extern", shown, &on_bus, 4, 1, nullptr, "How many of them are on other boards"},
        {"relay_enable", SV_UNSIGNED | wide, &allowed, 4, 2, nullptr,
         "Mask of the relays that these settings may switch"},
        {"relay_follow_contact_val", SV_UNSIGNED, &follow_state, 4, 1, nullptr,
         "What relay_follow_trigger does to a relay. 1: on, 0: off"},
        {"relay_follow_msec", SV_UNSIGNED, &follow_time, 4, 1, nullptr,
         "For how many milliseconds; 0: it stays"},
        {"relay_follow_trigger", request, &follow_relay, 4, 1,
         [](const sv_change &) {
             to_follow = follow_relay.load();
             wake();
         },
         "Switches the relay of this number for a while"},
        {"named_devices_contacts", shown | SV_INDEXED, name_outputs.data(), 4, most_listed, nullptr,
         "How many outputs each of them has"},
    };
    sv_register(SV_ALARMS, table);
    names = sv_create_string_array(SV_ALARMS, "named_devices", most_listed, 32,
                                   SV_STRING | SV_NO_STORE | SV_READ_ONLY | SV_INDEXED, nullptr,
                                   nullptr, "Names of the relay devices");
}

void serve_relay_settings() {
    // Taking and clearing are one step, so a request that comes after it stays for the next call.
    const mask64 close = to_close.exchange(0);
    const mask64 open = to_open.exchange(0);
    // Bits count from 0 and relays from 1: bit 5 is relay 6. A relay in either mask is set to its
    // bit in close.
    for (unsigned relay = 0; relay < 64; ++relay)
        if (mask64_test_bit(close | open, relay) && may_switch(relay))
            (void)relay_set(static_cast<int>(relay) + 1, mask64_test_bit(close, relay));
    // One number is kept, so a second trigger before this call replaces the first. State and time
    // are read here, not when the trigger was set; a time of 0 makes it an order without a pulse.
    const std::uint32_t follow = to_follow.exchange(0);
    if (follow >= 1 && follow <= 64 && may_switch(follow - 1))
        (void)relay_set(static_cast<int>(follow), follow_state != 0, follow_time);
    contacts.set(present());
    // With 8 relays of its own and one board answering, 24 bits are present and 24 - 8 = 16 are on
    // the bus.
    on_bus = static_cast<std::uint32_t>(mask64_count_bits(present()) - own_relays());
    // One word holds relays 1 to 32.
    states = static_cast<std::uint32_t>(relay_states());
    list_devices();
}

void add_commands() {
    tn_cmd_add("NAMED-DEVICES", list_command, "List the named relay devices\r\n");
    tn_cmd_add("RELAY-TEST", test_command, "Drive the named relay\r\n");
}

} // namespace relays
