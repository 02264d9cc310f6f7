// The driver of the TW9910 video decoder, whose four inputs are the unit's cameras.
#include "cameras/frontend/drivers.h"

#include "board/gpio/gpio.h"
#include "board/i2c/i2c.h"
#include "cameras/frontend/frame_sync.h"
#include "cameras/frontend/register_command.h"
#include "cameras/frontend/tw9910_levels.h"
#include "cameras/vidfncs/vidfncs.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <atomic>
#include <bitset>
#include <cstdio>
#include <span>

namespace {

constexpr std::uint32_t address = 0x88;
constexpr std::size_t register_count = 0x70;

enum place : std::uint8_t {
    identity = 0x00,
    chip_status = 0x01,
    input_selection = 0x02,
    output_control = 0x03,
    format_high_bits = 0x07,
    brightness_level = 0x10,
    contrast_level = 0x11,
    blue_level = 0x13,
    red_level = 0x14,
    colour_killer = 0x2a,
};

struct register_value {
    std::uint8_t number, value;
};
constexpr register_value pal_registers[] = {
    {0x03, 0x87}, {0x05, 0x02}, {0x08, 0x19}, {0x09, 0x1F}, {0x19, 0x57}, {0x12, 0x15},
    {0x17, 0x32}, {0x1A, 0x0F}, {0x1B, 0x00}, {0x29, 0x03}, {0x2D, 0x06}, {0x4C, 0x0D},
    {0x55, 0x00}, {0x6B, 0x26}, {0x6C, 0x36}, {0x6D, 0xF0}, {0x6E, 0x28}, {0x06, 0x80},
    {0x28, 0x04}, {0x2E, 0x2D}, {0x2F, 0x00}, {0x1C, 0x01}, {0x19, 0x06}, {0x23, 0xD2}};
constexpr register_value ntsc_registers[] = {
    {0x03, 0x87}, {0x05, 0x02}, {0x08, 0x13}, {0x09, 0xF2}, {0x19, 0x57}, {0x1A, 0x0F},
    {0x1B, 0x00}, {0x29, 0x03}, {0x2D, 0x06}, {0x4C, 0x0D}, {0x55, 0x00}, {0x6B, 0x26},
    {0x6C, 0x36}, {0x6D, 0xF0}, {0x6E, 0x28}, {0x06, 0x80}, {0x28, 0x04}, {0x2E, 0x2D},
    {0x2F, 0x00}, {0x1C, 0x00}, {0x19, 0x06}, {0x23, 0xD2}};

// Changed with interrupts masked. The I2C driver sends straight from the wanted values, so that a
// value that is overtaken by a newer one is never the last to arrive.
struct {
    std::array<std::uint8_t, register_count> wanted{};
    std::bitset<register_count> unsent;
} registers;

bool is_initialised = false;

// ---------------------------------------------------------------- writing in the background

// Changed registers on their way, and who waits for them.
struct update {
    dmsd_completion done;
    void *argument;
    std::atomic<int> open{1};
    std::atomic<int> status{0};

    void leave() {
        if (--open > 0) return;
        if (done != nullptr) done(argument, status);
        delete this;
    }
};

void note_failure(update &owner, std::size_t first, std::size_t count) {
    owner.status = -1;
    kernel::interrupt_mask masked;
    for (std::size_t n = first; n < first + count; ++n) registers.unsent.set(n);
}

void run_sent(i2c_request *request) {
    auto &owner = *static_cast<update *>(request->callback_data);
    if (request->status != 0)
        note_failure(owner, request->user_word, static_cast<std::size_t>(request->count));
    owner.leave();
}

// Takes out the next run of unsent registers. A few unchanged ones are sent along, since a new
// transfer costs as much as four bytes.
std::span<const std::uint8_t> take_run() {
    kernel::interrupt_mask masked;
    std::size_t first = 0;
    while (first < register_count && !registers.unsent[first]) ++first;
    std::size_t end = first;
    for (std::size_t n = first; n < register_count && n < end + 4; ++n)
        if (registers.unsent[n]) end = n + 1;
    for (std::size_t n = first; n < end; ++n) registers.unsent.reset(n);
    return std::span(registers.wanted).subspan(first, end - first);
}

void send_changes(dmsd_completion done = nullptr, void *argument = nullptr) {
    auto *const owner = new update{done, argument};
    for (auto run = take_run(); !run.empty() && owner->status == 0; run = take_run()) {
        const auto first = static_cast<std::size_t>(run.data() - registers.wanted.data());
        ++owner->open;
        if (i2c_put_nowait(address, 1, static_cast<std::uint32_t>(first),
                           static_cast<int>(run.size()), run.data(), run_sent, owner, first) == 0)
            continue;
        note_failure(*owner, first, run.size());
        owner->leave();
    }
    owner->leave();
}

void want(std::uint8_t number, int value, int mask = 0xff) {
    kernel::interrupt_mask masked;
    const auto next =
        static_cast<std::uint8_t>((registers.wanted[number] & ~mask) | (value & mask));
    if (next == registers.wanted[number]) return;
    registers.wanted[number] = next;
    registers.unsent.set(number);
}

// ---------------------------------------------------------------- start

int read_register(unsigned number) {
    std::uint8_t value = 0;
    return i2c_get_wait(address, 1, number, 1, &value) == 0 ? value : -1;
}

void write_register(unsigned number, unsigned value) {
    if (number >= register_count) return;
    want(static_cast<std::uint8_t>(number), static_cast<int>(value));
    const auto byte = static_cast<std::uint8_t>(value);
    i2c_put_wait(address, 1, number, 1, &byte);
}

int wanted(std::uint8_t number) {
    kernel::interrupt_mask masked;
    return registers.wanted[number];
}

int selected_input() {
    return wanted(input_selection) >> 2 & 3;
}

void want_colours(int input) {
    const tw9910_colours colours = tw9910_colours_of(input);
    want(brightness_level, colours.brightness);
    want(contrast_level, colours.contrast);
    want(blue_level, colours.blue);
    want(red_level, colours.red);
}

void add_commands();

int init(int decoder, int standard) {
    if (decoder != 0) return -1;
    if (is_initialised) return 0;
    [[maybe_unused]] static const bool once = (add_commands(), true);
    gpio_write(chip::imager_power_down_pin, 0);
    gpio_set_output(chip::imager_power_down_pin, 1);
    dmsd_reset_chip();

    constexpr int expected_chip = 11;
    const int found = read_register(identity);
    if (found < 0 || found >> 3 != expected_chip) {
        log_printf(LOG_DEBUG, "TW9910: Decoder %d wrong ID %X (reg %X)\n", decoder, found >> 3,
                   found);
        return -1;
    }
    log_printf(LOG_DEBUG, "TW9910: Detected decoder %d revision %X (reg %X)\n", decoder, found & 7,
               found);
    for (unsigned n = 0; n < register_count; ++n)
        registers.wanted[n] = static_cast<std::uint8_t>(std::max(read_register(n), 0));
    const std::span<const register_value> list =
        standard == 0 ? std::span<const register_value>(pal_registers) : ntsc_registers;
    for (const auto &[number, value] : list) write_register(number, value);
    tw9910_load_calibration(standard);
    want_colours(selected_input());
    send_changes();
    frame_sync_init();
    is_initialised = true;
    vidfncs_set_colour_killer([](int level) {
        want(colour_killer, level);
        send_changes();
    });
    return 0;
}

// ---------------------------------------------------------------- pictures

void select_input(int, int input, dmsd_completion done, void *argument) {
    want(input_selection, input << 2, 3 << 2);
    send_changes(done, argument);
}

void output_enable(int, int enable, dmsd_completion done, void *argument) {
    want(output_control, enable != 0 ? 0xA0 : 0xA7);
    send_changes(done, argument);
}

void set_image_format(int, int standard, int input, const dmsd_format &format, dmsd_completion done,
                      void *argument) {
    const int vertical_delay = format.vertical_start + (standard == 0 ? 23 : 21);
    const int horizontal_delay = format.horizontal_start + format.horizontal_active - 710;
    const auto high = [](int value) { return value >> 8 & 3; };
    const int values[] = {
        high(vertical_delay) << 6 | high(format.vertical_active) << 4 |
            high(horizontal_delay) << 2 | high(format.horizontal_active),
        vertical_delay,
        format.vertical_active + 1,
        horizontal_delay,
        format.horizontal_active,
        wanted(0x0c),
        format.vertical_scale,
        (format.vertical_scale >> 8 & 15) << 4 | (format.horizontal_scale >> 8 & 15),
        format.horizontal_scale,
    };
    std::uint8_t number = format_high_bits;
    for (const int value : values) want(number++, value);
    want_colours(input);
    send_changes(done, argument);
}

int check_video_present(int, int, int) {
    constexpr int no_signal = 0x80;
    const int status = OS_CURRENT_CONTEXT() == OS_CONTEXT_THREAD ? read_register(chip_status)
                                                                 : wanted(chip_status);
    return status >= 0 && (status & no_signal) == 0 ? 1 : 0;
}

template <tw9910_level which> void set_level(int camera, int value) {
    if (!tw9910_set_level(camera, which, value) || !is_initialised) return;
    {
        kernel::interrupt_mask masked;              // or the input changes in between
        if (camera - 1 != selected_input()) return; // it gets them with its next picture
        want_colours(camera - 1);
    }
    send_changes();
}

} // namespace

const dmsd_ops tw9910_operations = {
    .init = init,
    .select_input = select_input,
    .output_enable = output_enable,
    .set_image_format = set_image_format,
    .int_attach = frame_sync_attach,
    .int_control = frame_sync_control,
    .check_video_present = check_video_present,
    .get_settling_details =
        [](dmsd_settling &details) {
            details = {35, 120, 20};
        },
    .get_max_res =
        [](int, int standard, int &width, int &height) {
            width = 704;
            height = standard == 0 ? 256 : 240;
            return 0;
        },
    .set_contrast = set_level<tw9910_level::contrast>,
    .set_brightness = set_level<tw9910_level::brightness>,
    .set_colour = set_level<tw9910_level::colour>,
};

// ---------------------------------------------------------------- console commands

namespace {

int control_register(tn_session *session) {
    constexpr register_texts texts = {"DEC_CTRL: Insufficient arguments\r\n",
                                      "Cur val for decoder 0 reg 0x%X is 0x%X\r\n",
                                      "Setting decoder 0 reg 0x%X to 0x%X\r\n"};
    return register_command(*session, texts, read_register, write_register);
}

int set_register(tn_session *session) {
    constexpr register_texts texts = {"Usage dmsd_reg <reg> [new_val]\r\n", "Reg %04X is %02X\r\n",
                                      "Setting reg %04X to %02X\r\n"};
    return register_command(*session, texts, read_register, write_register);
}

int print_registers(tn_session *) {
    for (unsigned n = 0; n < register_count; ++n)
        std::fprintf(OS_THREAD_STDOUT_GET(), "%X %X\r\n", n, read_register(n));
    return 0;
}

void add_commands() {
    tn_cmd_add("DEC_CTRL", control_register,
               "Set or enquire decoder registers <reg_num> [new_val]\r\n");
    tn_cmd_add("DEC_REGS", print_registers, "\r\n");
    tn_cmd_add("DEC_SET", set_register, "\r\n");
}

} // namespace
