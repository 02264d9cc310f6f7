// How the unit finds its place on the bus when it starts.
#include "telemetry/cbus/internal.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <atomic>
#include <random>

namespace cbus {

namespace {

// The only address at which a video recorder may be master.
constexpr int master_address = 16;

constexpr bool is_recorder(int type) {
    return type >= 33 && type <= 39;
}

device look_at(int address) {
    return (*devices.lock())[static_cast<std::size_t>(address)];
}

// What the unit is about to take. Recorders that get their power together all find the same address
// free: whoever has asked first answers the others there.
std::atomic<std::uint8_t> tried{no_address};
std::atomic<std::int64_t> asked_ms{0};

void ask_for(std::uint8_t address) {
    asked_ms = kernel::now_ms();
    tried = address;
    request_status(address, true);
}

// Asks twice: questions of the very same moment destroy each other, but hardly a second time.
bool is_free(int address) {
    if (!is_address(address)) return false;
    constexpr int patience_ticks = 140;
    const int second_question = 20 + static_cast<int>(std::random_device()() % 100);
    const std::uint32_t before = look_at(address).reports;
    for (int tick = 0; tick < patience_ticks; ++tick) {
        if (tick == 0 || tick == second_question) ask_for(static_cast<std::uint8_t>(address));
        OS_SLEEP(1);
        if (look_at(address).reports != before) return false;
    }
    return true;
}

// The wanted one, else one of its sixteen, else any.
std::uint8_t find_free_address(int wanted) {
    if (is_free(wanted)) return static_cast<std::uint8_t>(wanted);
    const int block = wanted & 0xf0;
    for (int n = 0; n < 16; ++n)
        if (block + n != wanted && is_free(block + n)) return static_cast<std::uint8_t>(block + n);
    for (int address = 1; is_address(address); ++address)
        if ((address & 0xf0) != block && is_free(address))
            return static_cast<std::uint8_t>(address);
    return no_address;
}

// Asks everybody until nobody new answers.
void find_devices(std::uint16_t channel) {
    announce_devices(false);
    for (int before = -1; before != count_devices();) {
        before = count_devices();
        send(build(channel, everybody, message_type::request_status));
        OS_SLEEP(os_ticks_per_second() / 2);
    }
    announce_devices(true);
}

void read_inputs() {
    constexpr int tries = 2;
    constexpr int looks = 2;
    constexpr int ticks = 10;
    for (int address = 1; is_address(address); ++address) {
        const auto is_done = [address] {
            const device now = look_at(address);
            return now.type == 0 || now.inputs_known;
        };
        for (int n = 0; n < tries * looks && !is_done(); ++n) {
            if (n % looks == 0) request_inputs(static_cast<std::uint8_t>(address));
            OS_SLEEP(ticks);
        }
    }
}

bool has_other_master(int own) {
    constexpr int controller = 32;
    constexpr int gateway = 128;
    const auto all = devices.lock();
    const int type_at_master = (*all)[master_address].type;
    return is_recorder(type_at_master) ||
           std::any_of(all->begin(), all->begin() + own, [](const device &each) {
               return each.type == controller || each.type == gateway;
           });
}

// They may have come while the unit had no address.
void offer_to_keyboards() {
    for (int address = 1; is_address(address); ++address)
        if (is_keyboard(address) && look_at(address).online)
            offer_attachment(static_cast<std::uint8_t>(address));
}

// They were closed before the unit started again.
void open_old_relays() {
    const auto all = devices.lock();
    for (int address = 1; is_address(address); ++address)
        if (device &each = (*all)[static_cast<std::size_t>(address)]; each.online)
            restore_outputs(static_cast<std::uint8_t>(address), each, true);
}

} // namespace

bool is_rival(const message &received) {
    constexpr std::int64_t echo_ms = 20; // on some lines the unit hears itself
    return received.type() == message_type::request_status && received.source() == no_address &&
           received.frame[busline::at_destination] == tried &&
           kernel::now_ms() - asked_ms > echo_ms;
}

void leave_address(std::uint8_t taken) {
    tried.compare_exchange_strong(taken, no_address);
}

std::uint8_t claim_address(std::uint16_t channel, int wanted, bool as_master) {
    forget_keyboard();
    set_own_address(channel, no_address);
    const std::uint8_t address = find_free_address(wanted);
    set_own_address(channel, address);
    tried = no_address;
    bool wins = address != no_address && as_master && wanted == master_address;
    if (wins) {
        find_devices(channel);
        read_inputs();
        wins = !has_other_master(address);
    }
    set_own_mode(has_started | (wins ? 0U : +is_not_master) |
                 (address == no_address ? +has_no_address : 0U));
    acknowledge_broadcasts(channel, wins);
    if (wins) open_old_relays();
    offer_to_keyboards();
    log_printf(LOG_DEBUG, "CBUS: address %d%s\n", address, wins ? ", master" : "");
    return address;
}

} // namespace cbus
