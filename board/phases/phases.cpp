/*
 * Brings up the board's hardware in steps that the caller picks by number through
 * hdwr_init_phase(). Phase 0 writes the controller registers and pins directly and sets up the bus
 * and clock, phase 1 starts the bus queue, settles safe mode and turns on the PWM, and phase 2
 * loads and starts the coprocessor. The phases return no failures: a coprocessor that won't start
 * keeps phase 2 from returning at all.
 */
#include "board/phases/phases.h"

#include "board/bootwords/bootwords.h"
#include "board/dspload/dspload.h"
#include "board/gpio/gpio.h"
#include "board/hwconfig/hwconfig.h"
#include "board/i2c/i2c.h"
#include "board/rtc/rtc.h"
#include "platform/chip/chip.h"
#include "platform/chip/map.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <array>

namespace {

// Phase 0 sets up the buses and phase 1 starts their queue, both with this count.
constexpr int i2c_buses = 1;

// The interrupt sources, the most urgent first.
constexpr std::array<std::uint8_t, 44> interrupt_order{
    20, 0,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 21, 23, 24, 25, 27, 28, 29,
    30, 31, 32, 33, 34, 35, 36, 37, 40, 22, 26, 38, 39, 41, 42, 43, 44, 45, 46, 47, 48, 49};

void order_interrupts() {
    constexpr std::uint32_t setup = chip::interrupt_controller_base + 0x10;
    constexpr std::uint32_t priorities = chip::interrupt_controller_base + 0x40;
    // The place in the table picks the register and the value is the source: source 20 goes into
    // the first byte, source 0 into the second.
    for (std::uint32_t n = 0; n < interrupt_order.size(); ++n)
        chip::write8(priorities + n, interrupt_order[n]);
    chip::write32(setup, 3909);
}

void reset_peripherals() {
    constexpr int reset_pin = 41;
    // The level is set low before the pin becomes an output, so it drives low from the start; the
    // last write raises it again.
    gpio_write(reset_pin, 0);
    gpio_set_output(reset_pin, 1);
    gpio_write(reset_pin, 1);
}

void start_pwm() {
    constexpr std::uint32_t enable = 0x20;
    constexpr std::uint32_t phase = 8192;
    // Reading first keeps the register's other bits as they are.
    chip::write32(chip::pwm_base, chip::read32(chip::pwm_base) | enable);
    chip::write32(chip::pwm_base + 4, 0x10000000); // the period
    chip::write32(chip::pwm_base + 8, phase);
    log_printf(LOG_DEBUG, "HDWR_DRV: **** setup pwm phase val %d ****\n", static_cast<int>(phase));
}

void set_up_chain() {
    gpio_serial_set_line(true);
    gpio_shift_out_hex("1FFFFE0FFFFE0080465B87E2505FFC57FFFFFF8F");
}

void start_board() {
    order_interrupts();
    reset_peripherals();
    set_up_chain();
    i2c_setup(i2c_buses);
    rtc_install_clock_chip();
    rtc_var_partition(BOOT_WORDS);
}

void decide_on_safe_mode() {
    log_printf(LOG_DEBUG, "HDWR_DRV: checking reboot count\n");
    // The reason is also kept in safe_mode, which outlives this function.
    const int reason = safe_mode = check_reboot();
    if (reason != SAFE_MODE_NONE) log_printf(LOG_DEBUG, "HDWR_DRV: Safe_mode = %d\n", reason);
}

// Nothing that follows works without the coprocessor.
void start_coprocessor() {
    const auto image = dsp_firmware();
    if (image.empty()) log_printf(LOG_DEBUG, "HDWR_DRV: Error in DSP binary image\n");
    // The start is tried only after a successful load. An empty image is logged above but still
    // goes through here, so the load's result decides.
    if (dsp_load_image(image.data(), image.size(), dsp_load_begin, dsp_load_end) == 0 &&
        dsp_start(dsp_load_begin) == 0)
        return;
    // There is no way out of this loop: the message comes again every 5 seconds and the start-up
    // goes no further.
    for (;;) {
        log_printf(LOG_DEBUG, "CW5631_DSP: Failed to start DSP\n");
        OS_SLEEP(5 * os_ticks_per_second());
    }
}

} // namespace

int hdwr_init_phase(int phase) {
    switch (phase) {
    case 0: start_board(); break;
    case 1:
        i2c_start_queue(i2c_buses);
        decide_on_safe_mode();
        start_pwm();
        break;
    case 2: start_coprocessor(); break;
    default: break;
    }
    return 0;
}
