// Bus 0: the chip's I2C controller. A state machine moves the bytes; it runs in the interrupt, for
// the first request on an idle bus in the caller, and after a time-out in the tick. Always with
// interrupts masked.
#include "board/i2c/internal.h"

#include "platform/chip/chip.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/assertions/assertions.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <utility>

namespace i2c {

namespace {

enum reg : std::uint32_t {
    control = 0x00,
    target_address = 0x04,
    data_command = 0x10,
    clock_counts = 0x14, // six words: high and low of the standard, fast and high speed
    interrupt_status = 0x2c,
    interrupt_mask = 0x30,
    receive_threshold = 0x38,
    transmit_threshold = 0x3c,
    clear_all = 0x40,
    clear_abort = 0x54,
    clear_stop = 0x60,
    enable = 0x6c,
    fifo_status = 0x70,
    parameters = 0xf4,
};

constexpr std::uint32_t master_at_standard_speed = 0x63;
constexpr std::uint32_t read_one_byte = 0x100;
constexpr std::uint32_t refill_level = 16;

constexpr std::uint32_t can_send = 1 << 1;
constexpr std::uint32_t has_received = 1 << 3;

constexpr std::uint32_t is_aborted = 1 << 6;
constexpr std::uint32_t is_stopped = 1 << 9;
constexpr std::uint32_t when_ended = is_aborted | is_stopped;
constexpr std::uint32_t when_received = 1 << 2;
constexpr std::uint32_t when_sent = 1 << 4;

// Periods of the controller's 48 MHz clock, from hundredths of a microsecond.
constexpr std::uint32_t clocks(std::uint32_t hundredths) {
    return chip::ticks_per_us * hundredths / 100;
}
constexpr std::array<std::uint32_t, 6> clock_periods = {clocks(430) + 1, clocks(570) + 1,
                                                        clocks(60) + 1,  clocks(130) + 1,
                                                        clocks(6) + 1,   clocks(16) + 1};

constexpr int watchdog_ms = 20;
constexpr std::uint32_t polling_limit = 20'000 * chip::ticks_per_us;
constexpr int most_timeouts_in_a_row = 5;
constexpr std::uint32_t i2c_exception = 0x2000;

enum class bus_state { idle, start, transmit, receive, wait_for_stop };

struct {
    bus_state state = bus_state::idle;
    i2c_request *current = nullptr;
    int to_do = 0;       // bytes to send, or reads to ask for
    int outstanding = 0; // reads asked for and not yet received
    int receive_depth = 0;
    int watchdog = 0;
    int timeouts_in_a_row = 0;
    unsigned unexpected_interrupts = 0;
    bool is_set_up = false;
    request_list pending;
    request_list completed;
    void (*finished)(i2c_request &) = nullptr; // null while polled
    os_interrupt interrupt;
} bus;

std::uint32_t get(reg offset) {
    return chip::read32(chip::i2c_base + offset);
}
void put(reg offset, std::uint32_t value) {
    chip::write32(chip::i2c_base + offset, value);
}

void program() {
    put(enable, 0);
    put(control, master_at_standard_speed);
    for (std::uint32_t n = 0; n < clock_periods.size(); ++n)
        put(static_cast<reg>(clock_counts + 4 * n), clock_periods[n]);
}

void report_failure(const i2c_request &request, int status) {
    log_printf(LOG_DEBUG, "I2C_DRV_5631: i2c_operation_complete, status %d\n", status);
    log_printf(LOG_DEBUG,
               "I2C_DRV_5631: dev_addr 0x%X, operation %d, sub_addr[0]=%X, sub_addr[1]=%X,"
               "data_count %d,rem_bytes %d\n",
               request.device, static_cast<int>(request.operation), request.sub_address[0],
               request.sub_address[1], request.count, request.remaining);
    if (status != I2C_ERR_TIMEOUT || ++bus.timeouts_in_a_row <= most_timeouts_in_a_row) return;
    log_printf(LOG_DEBUG, "I2C_DRV_5631: i2c timeout count > 5, restart\n");
    system_exception(i2c_exception);
}

// Ends the current request and takes the next. True when there is one to go on with.
bool i2c_operation_complete(int status) {
    get(clear_all);
    put(interrupt_mask, 0);
    bus.watchdog = 0;
    i2c_request &done = *bus.current;
    if (status != 0) {
        report_failure(done, status);
        program();
    } else {
        bus.timeouts_in_a_row = 0;
    }
    done.status = status;
    if (bus.finished != nullptr) {
        if (done.callback != nullptr) {
            bus.completed.push(done);
            OS_INTERRUPT_POST_HISR(&bus.interrupt);
        } else {
            bus.finished(done);
        }
    }
    bus.current = bus.pending.pop();
    bus.state = bus.current != nullptr ? bus_state::start : bus_state::idle;
    return bus.current != nullptr;
}

bool fail_early(std::uint32_t status) {
    const bool aborted = (status & is_aborted) != 0;
    get(aborted ? clear_abort : clear_stop);
    return i2c_operation_complete(aborted ? I2C_ERR_ABORT : I2C_ERR_EARLY_STOP);
}

// All bytes are moved. True when the transfer has already ended.
bool await_stop() {
    put(interrupt_mask, when_ended);
    bus.state = bus_state::wait_for_stop;
    return (get(interrupt_status) & is_stopped) != 0;
}

// Each of these does what can be done now. True when the next state's turn has come, false when
// the controller's interrupt must come first.

bool start() {
    i2c_request &request = *bus.current;
    bus.to_do = request.remaining = request.count;
    bus.outstanding = 0;
    request.cursor = request.data;
    put(target_address, (request.device & 0xff) >> 1);
    put(enable, 1);
    for (unsigned n = 0; n < std::min(request.sub_length, 2U); ++n)
        put(data_command, request.sub_address[n]);
    get(clear_all);
    bus.state = request.operation == i2c_operation::read ? bus_state::receive : bus_state::transmit;
    bus.watchdog = watchdog_ms;
    return true;
}

bool transmit() {
    i2c_request &request = *bus.current;
    while (bus.to_do > 0 && (get(fifo_status) & can_send) != 0) {
        put(data_command, *request.cursor++);
        request.remaining = --bus.to_do;
    }
    if (bus.to_do == 0) return await_stop();
    if (const std::uint32_t status = get(interrupt_status) & when_ended; status != 0)
        return fail_early(status);
    put(transmit_threshold, refill_level);
    put(interrupt_mask, when_ended | when_sent);
    return false;
}

bool receive() {
    i2c_request &request = *bus.current;
    while ((get(fifo_status) & has_received) != 0) {
        OS_ASSERT(bus.outstanding > 0, bus.outstanding);
        *request.cursor++ = static_cast<std::uint8_t>(get(data_command));
        --bus.outstanding;
    }
    while (bus.to_do > 0 && bus.outstanding < bus.receive_depth &&
           (get(fifo_status) & can_send) != 0) {
        put(data_command, read_one_byte);
        --bus.to_do;
        ++bus.outstanding;
    }
    request.remaining = bus.to_do;
    if (bus.to_do == 0 && bus.outstanding == 0) return await_stop();
    if (const std::uint32_t status = get(interrupt_status) & when_ended; status != 0)
        return fail_early(status);
    put(receive_threshold, static_cast<std::uint32_t>(bus.outstanding - 1));
    if (bus.to_do > 0) put(transmit_threshold, refill_level);
    put(interrupt_mask, when_ended | when_received | (bus.to_do > 0 ? when_sent : 0));
    return false;
}

bool wait_for_stop() {
    const std::uint32_t status = get(interrupt_status);
    OS_ASSERT((status & when_ended) != 0, status);
    const bool aborted = (status & is_aborted) != 0;
    if (aborted) get(clear_abort);
    get(clear_stop);
    return i2c_operation_complete(aborted ? I2C_ERR_ABORT : 0);
}

void run_state_machine() {
    constexpr std::array<bool (*)(), 5> handlers = {nullptr, start, transmit, receive,
                                                    wait_for_stop};
    if (bus.state == bus_state::idle) {
        log_printf(LOG_DEBUG, "I2C_DRV: Unexpected entry to statemachine. INTSTAT %X\n",
                   get(interrupt_status));
        ++bus.unexpected_interrupts;
        return;
    }
    while (handlers[static_cast<std::size_t>(bus.state)]()) {
    }
}

void serve_interrupt(os_interrupt *) {
    bus.watchdog = watchdog_ms;
    run_state_machine();
}

void deliver_completed(os_interrupt *, std::uint32_t) {
    for (;;) {
        i2c_request done;
        {
            kernel::interrupt_mask masked;
            i2c_request *const first = bus.completed.pop();
            if (first == nullptr) return;
            done = *first;
            bus.finished(*first); // free before the caller goes on, who may need it at once
        }
        done.callback(&done);
    }
}

void count_down() {
    kernel::interrupt_mask masked;
    if (bus.state == bus_state::idle || bus.watchdog == 0 || --bus.watchdog > 0) return;
    log_printf(LOG_DEBUG, "I2C_DRV_5631: watchdog timeout\n");
    if (!i2c_operation_complete(I2C_ERR_TIMEOUT)) return;
    log_printf(LOG_DEBUG, "I2C_DRV_5631: Queue after watchdog\n");
    run_state_machine();
}

} // namespace

void set_up_controller() {
    if (std::exchange(bus.is_set_up, true)) return;
    os_interrupt_mask(chip::i2c_vector);
    program();
    bus.receive_depth = static_cast<int>(get(parameters) >> 8 & 0xff) + 1;
}

int run_polled(i2c_request &request) {
    if (bus.state != bus_state::idle) return I2C_ERR_BUSY;
    bus.current = &request;
    bus.state = bus_state::start;
    while (bus.state != bus_state::idle) {
        run_state_machine();
        const std::uint32_t begin = chip::hw_ticks();
        while (bus.state != bus_state::idle && get(interrupt_status) == 0)
            if (chip::hw_ticks() - begin > polling_limit) i2c_operation_complete(I2C_ERR_POLL);
    }
    return request.status;
}

void submit(i2c_request &request) {
    if (bus.state != bus_state::idle) return bus.pending.push(request);
    bus.current = &request;
    bus.state = bus_state::start;
    run_state_machine();
}

void use_interrupt(void (*finished)(i2c_request &request)) {
    bus.finished = finished;
    OS_INTERRUPT_CREATE(&bus.interrupt, "I2C", chip::i2c_vector, 1, serve_interrupt,
                        deliver_completed, nullptr);
    os_interrupt_attach(&bus.interrupt);
    os_interrupt_unmask(chip::i2c_vector);
    timer_add_tick_callback(count_down);
}

} // namespace i2c
