/*
 * Builds the board's devices once and joins them to register addresses, interrupt vectors and the
 * host's lines. Whoever first asks for the pins, the bus or `power_on` creates the board, so other
 * modules can plug chips into the bus before the controller's registers are attached. The devices
 * live in one object that is never deleted, and references to them stay valid.
 */
#include "platform/busline/boards.h"
#include "platform/cameras/dome.h"
#include "platform/chip/clock_chip.h"
#include "platform/chip/gpio.h"
#include "platform/chip/i2c.h"
#include "platform/chip/map.h"
#include "platform/chip/serial_line.h"
#include "platform/chip/watchdog.h"
#include "platform/kernel/kernel.h"
#include "platform/kernel/process.h"
#include "platform/machine/machine.h"
#include "platform/modem/modem.h"

namespace chip {

namespace {

// The clock chip leaves this byte of the battery memory to the watchdog.
constexpr std::uint32_t bite_offset = 8;

bool watchdog_has_bitten() {
    std::uint8_t bitten = 0;
    machine::battery_read(bite_offset, &bitten, 1);
    return bitten != 0;
}

void note_watchdog_bite(bool bitten) {
    const std::uint8_t byte = bitten ? 1 : 0;
    machine::battery_write(bite_offset, &byte, 1);
}

struct board {
    gpio_block pins;
    // The wall clock, which may be set, comes first and the uptime second; both have the same
    // type, so the compiler wouldn't notice a swap.
    clock_chip clock{
        {machine::battery_read, machine::battery_write, kernel::wall_ms, kernel::now_ms}};
    i2c_bus bus;
    i2c_controller controller{bus, i2c_vector};
    watchdog dog{{kernel::process_restart, watchdog_has_bitten, note_watchdog_bite}};
    std::array<uart, 3> uarts{uart(uart_vector[0]), uart(uart_vector[1]), uart(uart_vector[2])};
    uart bus_uart{bus_uart_vector};
};

board &the_board() {
    static board *const only = new board; // devices answer until the process is gone
    return *only;
}

} // namespace

gpio_block &board_pins() {
    return the_board().pins;
}
i2c_bus &board_i2c() {
    return the_board().bus;
}

void power_on() {
    board &here = the_board();
    // Comes before the controller is attached, as the bus takes chips only before its use.
    here.bus.attach(clock_chip::address, here.clock);
    attach_device(gpio_base, 0x100, here.pins);
    attach_device(i2c_base, 0x100, here.controller);
    attach_device(watchdog_base, 0x10, here.dog);
    constexpr std::array names = {"com1", "com2", "com3"};
    // One index picks address, vector, name and host line: 1 stands for 0x0012b100, vector 25 and
    // "com2".
    for (std::size_t n = 0; n < here.uarts.size(); ++n) {
        attach_device(uart_base[n], 0x100, here.uarts[n]);
        const machine::serial_line line = machine::serial(static_cast<int>(n));
        // Modems are sorted out here because `connect_serial_line` can't open a line of that kind.
        if (line.kind == machine::line_kind::modem)
            modem::connect(here.uarts[n], line.port, names[n]);
        else
            connect_serial_line(here.uarts[n], line, names[n], cameras::domes_on(names[n]));
    }
    attach_device(bus_uart_base, 0x100, here.bus_uart);
    if (machine::has_bus_boards())
        busline::connect_boards(here.bus_uart);
    else
        connect_serial_line(here.bus_uart, machine::bus_line(), "bus");
}

} // namespace chip
