/*
 * Reaches the transmitter's registers over I2C and builds on that the hotplug and EDID reads, two
 * console commands and the sound settings that both drivers share. Changes to part of a register
 * go through write_field, which reads, alters and writes back. The chosen sample rate is kept here
 * apart from the chip, so a driver can write it again for another monitor.
 */
#include "vout/hdmi/internal.h"

#include "board/i2c/i2c.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <bit>

namespace hdmi {

int read_register(std::uint8_t number) {
    std::uint8_t value = 0;
    const int status = i2c_get_wait(chip_address, 1, number, 1, &value);
    // A register's value is 0 to 255, so a negative result can only be a failure.
    return status == 0 ? value : -status;
}

int read_field(std::uint8_t number, std::uint8_t mask) {
    const int value = read_register(number);
    // The mask's lowest set bit gives the shift: mask 0x40 moves bit 6 down, so 0x60 gives 1. A
    // failed read looks the same as a field that is 0.
    return value < 0 ? 0 : (value & mask) >> std::countr_zero(mask);
}

int write_field(std::uint8_t number, std::uint8_t mask, int value) {
    int now = 0;
    // A full mask leaves no old bits to keep, which saves the read.
    if (mask != 0xff) now = read_register(number);
    if (now < 0) return -now;
    // With mask 0xf0, value 3 and 0x0a in the register, 0x3a is written. Bits of the value that
    // don't fit the mask are cut off.
    const auto changed =
        static_cast<std::uint8_t>((now & ~mask) | (value << std::countr_zero(mask) & mask));
    return i2c_put_wait(chip_address, 1, number, 1, &changed);
}

int write_registers(std::uint8_t first, std::span<const std::uint8_t> values) {
    // Each byte is a transfer of its own. The first failure ends the loop, and what was written
    // before it stays.
    for (const std::uint8_t value : values)
        if (const int status = i2c_put_wait(chip_address, 1, first++, 1, &value); status != 0)
            return status;
    return 0;
}

void write_fields(std::span<const field_value> fields) {
    for (const field_value &each : fields) write_field(each.number, each.mask, each.value);
}

// ---------------------------------------------------------------- the monitor

int read_hotplug() {
    // A chip that doesn't answer gives 0 and so counts as no monitor.
    return read_field(0x42, 0x40);
}

int read_edid(const edid_rules &rules, int segment, hdmi_sink_caps &caps) {
    std::array<std::uint8_t, edid_segment_size> bytes{};
    if (i2c_get_wait(edid_address, 1, 0, static_cast<int>(bytes.size()), bytes.data()) != 0)
        return EDID_BAD;
    // Cleared only after the bytes have arrived, so a failed transfer leaves the former
    // capabilities alone. Later segments add to what segment 0 told.
    if (segment == 0) caps = {};
    return parse_edid_segment(rules, bytes, segment, caps);
}

// ---------------------------------------------------------------- console commands

namespace {

int run_hdmi(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    unsigned number = 0;
    unsigned value = 0;
    // The command's own word is skipped and not counted: 1 means a register to show, 2 a value to
    // write as well.
    const int fields = std::sscanf(session->line, "%*15s %X %X", &number, &value);
    if (fields < 1 || number > 0xff || value > 0xff) {
        std::fputs("DEC_CTRL: Insufficient arguments\r\n", out);
        return 0;
    }
    const auto chosen = static_cast<std::uint8_t>(number);
    std::fprintf(out, "Cur val for reg 0x%X is 0x%X\r\n", number,
                 static_cast<unsigned>(read_register(chosen)));
    if (fields < 2) return 0;
    std::fprintf(out, "Setting reg 0x%X to 0x%X\r\n", number, value);
    write_field(chosen, 0xff, static_cast<int>(value));
    return 0;
}

int run_registers(tn_session *) {
    constexpr int last = 0xce;
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    for (int number = 0; number <= last; ++number) {
        // An error is printed in place of the value, and the dump goes on with the next register.
        const int value = read_register(static_cast<std::uint8_t>(number));
        if (value < 0)
            std::fprintf(out, "0x%02X: I2C error %d\r\n", static_cast<unsigned>(number), -value);
        else
            std::fprintf(out, "0x%02X: 0x%02X (%d)\r\n", static_cast<unsigned>(number),
                         static_cast<unsigned>(value), value);
    }
    return 0;
}

} // namespace

void add_commands(const char *hdmi_help, const char *registers_help) {
    tn_cmd_add("HDMI", run_hdmi, hdmi_help);
    tn_cmd_add("HD_REGS", run_registers, registers_help);
}

// ---------------------------------------------------------------- sound

namespace {

// The third column picks the entry of words in write_audio_rate. Entry 3 there has no rate in this
// table, hence the step from 2 to 4.
constexpr audio_rate rates[] = {
    {32000, "32 kHz", 0, 2},
    {44100, "44.1 kHz", 1, 1},
    {48000, "48 kHz", 2, 1},
    {96000, "96 kHz", 4, 0},
};
// Points into the constant table and is never null, so the reference that chosen_audio_rate
// returns stays valid after a change.
std::atomic<const audio_rate *> chosen_rate{&rates[2]};

} // namespace

bool choose_audio_rate(const char *driver, int hertz) {
    const audio_rate *const rate = std::ranges::find(rates, hertz, &audio_rate::hertz);
    if (rate == std::end(rates)) {
        log_printf(LOG_DEBUG, "%s: Unsupported audio rate %d\n", driver, hertz);
        return false;
    }
    log_printf(LOG_DEBUG, "%s: %s\n", driver, rate->name);
    chosen_rate = rate;
    return true;
}

const audio_rate &chosen_audio_rate() {
    return *chosen_rate;
}

void write_audio_rate(int index) {
    struct rate_words {
        std::uint8_t code;
        std::uint32_t n; // by which the monitor finds the samples' clock
    };
    static constexpr rate_words words[] = {
        {3, 4096}, {0, 6272}, {2, 6144}, {8, 12544}, {10, 12288}};
    // The index must be 0 to 4.
    const rate_words &chosen = words[index];
    write_field(0x15, 0xf0, chosen.code);
    // Highest byte first, in registers 1 to 3: 6144 is 0x1800 and becomes 0x00, 0x18, 0x00.
    const std::uint8_t n[] = {static_cast<std::uint8_t>(chosen.n >> 16),
                              static_cast<std::uint8_t>(chosen.n >> 8),
                              static_cast<std::uint8_t>(chosen.n)};
    write_registers(0x01, n);
}

void select_i2s() {
    write_field(0x0a, 0x10, 0);
    write_field(0x0c, 0x03, 0);
}

} // namespace hdmi
