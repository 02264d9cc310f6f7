/*
 * Sets up and adjusts the WM8750 over I2C. A setter checks or clamps its value and passes it to
 * set(), which remembers it and, once the chip runs, lets apply() turn it into register bits.
 * wm8750_init resets the chip, writes fixed start values and the rate, powers it up and then
 * applies what is remembered. All of this state, the register copy included, is used under the
 * lock of the_codec, which the helpers that take a register_copy expect to be held.
 */
#include "vout/audiocodec/audiocodec.h"

#include "board/hwconfig/hwconfig.h"
#include "board/i2c/i2c.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"
#include "vout/hdmi/hdmi.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <iterator>

namespace {

constexpr std::uint32_t chip_address = 0x34;
constexpr int master_clock = 24000000;
constexpr int of_this_clock = 0x41; // in the rate's register
constexpr int channels = 2;

// ---------------------------------------------------------------- registers

enum chip_register : int {
    left_gain = 0, // the right side's follows, as everywhere
    left_volume = 2,
    adc_control = 5,
    interface_format = 7,
    sample_rate = 8,
    reset = 15,
    level_control = 17,
    power = 25,
    output_power = 26,
    adc_mode = 31,
    left_input = 32,
    left_mixer = 34,
    right_mixer = 37,
    registers = 43,
};

// The chip can't be read, so the driver remembers what it has written.
using register_copy = std::array<std::uint16_t, registers>;

// A register has 9 bits, so the value's top bit rides in the first byte behind the number: 0x17f
// for register 1 goes out as 0x03, 0x7f. The copy changes only after a successful write.
int write_register(register_copy &copy, int number, int value) {
    const std::uint8_t bytes[] = {static_cast<std::uint8_t>(number << 1 | (value >> 8 & 1)),
                                  static_cast<std::uint8_t>(value)};
    if (i2c_put_wait(chip_address, 0, 0, sizeof(bytes), bytes) != 0) return -1;
    copy[static_cast<std::size_t>(number)] = static_cast<std::uint16_t>(value & 0x1ff);
    return 0;
}

// The bits outside the mask come from the copy, so the register must have been written since the
// last reset. start_values covers the registers for which this is used.
int change_bits(register_copy &copy, int number, int mask, int bits) {
    return write_register(copy, number,
                          (copy[static_cast<std::size_t>(number)] & ~mask) | (bits & mask));
}

// ---------------------------------------------------------------- settings

// In the order in which the start applies them.
enum class setting { gain, boost, volume, source, high_pass, bias, levels, adc };

struct setting_rule {
    setting which;
    int otherwise; // what a start with defaults uses
    bool of_both_sides = false;
};
constexpr int default_gain = 0x5c00;
// wanted has one row for each rule and is indexed by the setting's number, so a new setting needs
// a rule here as well.
constexpr setting_rule rules[] = {
    {setting::gain, default_gain}, {setting::boost, 0},
    {setting::volume, 60222},      {setting::source, 0},
    {setting::high_pass, 1, true}, {setting::bias, 0, true},
    {setting::levels, 0},          {setting::adc, 0},
};

int apply(register_copy &copy, setting which, int side, int value) {
    switch (which) {
    case setting::gain: {
        // Six bits of gain: 65535 gives 63 and so 0x17f, the default 0x5c00 gives 23. Only 0
        // itself mutes; 1 to 1023 are the lowest step.
        constexpr int zero_cross = 0x40, mute = 0x80, update = 0x100;
        return write_register(copy, left_gain + side,
                              value >> 10 | zero_cross | update | (value == 0 ? mute : 0));
    }
    // Boost, in bits 4 and 5, shares its register with the source, in bits 6 and 7, so each must
    // leave the other alone: source 2 with boost 1 is 0x90.
    case setting::boost: return change_bits(copy, left_input + side, 0x30, value << 4);
    case setting::volume:
        // Maps 1 to 65535 onto 48 to 127; the default 60222 gives 121.
        return write_register(copy, left_volume + side,
                              0x180 | (value == 0 ? 0 : 48 + value * 80 / 65536));
    case setting::source: return change_bits(copy, left_input + side, 0xc0, value << 6);
    // The bit turns the filter off, hence the reversed value.
    case setting::high_pass: return change_bits(copy, adc_control, 1, value == 0 ? 1 : 0);
    case setting::bias: return change_bits(copy, power, 2, value != 0 ? 2 : 0);
    case setting::levels: {
        const int bit = side == 0 ? 0x100 : 0x80;
        return change_bits(copy, level_control, bit, value != 0 ? bit : 0);
    }
    case setting::adc: {
        const int bit = 0x10 << side;
        return change_bits(copy, adc_mode, bit, value != 0 ? bit : 0);
    }
    }
    return -1;
}

struct rate_rule {
    int below; // requests up to here
    int hertz;
    int code;
};
// Must stay ascending, because the first row whose limit lies above the request wins: 38049 gives
// 32000, but 38050 already 44100. Negative requests give 8000.
constexpr rate_rule rates[] = {
    {10000, 8000, 0x0c},  {11500, 11025, 0x32}, {14000, 12000, 0x10},
    {19025, 16000, 0x14}, {23025, 22050, 0x36}, {28000, 24000, 0x38},
    {38050, 32000, 0x18}, {46050, 44100, 0x22}, {INT32_MAX, 48000, 0x00},
};
const rate_rule &nearest_rate(int hertz) {
    return *std::ranges::find_if(rates, [=](const rate_rule &each) { return hertz < each.below; });
}

struct codec_state {
    bool runs = false;
    register_copy copy{};
    int hertz = 8000;
    // By setting and side. What nobody has set is 0, so a start without defaults leaves such a
    // gain or volume muted.
    std::array<std::array<int, channels>, std::size(rules)> wanted{};

    int set_rate(const rate_rule &rate) {
        log_printf(LOG_DEBUG, "WM8750: Configuring codec for %d Hz MCLK\n", master_clock);
        // The codes leave the bits of 0x41 free, so adding works like an or: 0x22 for 44100 makes
        // 0x63.
        return write_register(copy, sample_rate, of_this_clock + rate.code);
    }
};
os_guarded<codec_state> the_codec{"wm8750"};

// The value is remembered before the chip is asked, so it holds for the next start even if this
// write fails.
int set(setting which, int side, int value) {
    if (side < 0 || side >= channels) return -2;
    const auto codec = the_codec.lock();
    codec->wanted[static_cast<std::size_t>(which)][static_cast<std::size_t>(side)] = value;
    return codec->runs ? apply(codec->copy, which, side, value) : 0;
}

// ---------------------------------------------------------------- start

struct register_value {
    int number;
    int value;
};
// Brings chip and copy into agreement after a reset. Register 7 is written twice, and its last
// value stays.
constexpr register_value start_values[] = {
    {0, 0x97},  {1, 0x97},  {2, 0x79},  {3, 0x79},  {5, 0x08},  {7, 0x0a},
    {8, 0},     {10, 0xff}, {11, 0xff}, {12, 0x0f}, {13, 0x0f}, {16, 0},
    {17, 0x7b}, {18, 0},    {19, 0x32}, {20, 0},    {21, 0xc3}, {22, 0xc3},
    {23, 0xc1}, {24, 0},    {25, 0},    {26, 0},    {27, 0},    {31, 0},
    {32, 0},    {33, 0},    {34, 0x50}, {35, 0x50}, {36, 0x50}, {37, 0x50},
    {38, 0x50}, {39, 0x50}, {40, 0x79}, {41, 0x79}, {42, 0x79}, {interface_format, 0x02},
};

// The start values leave the inputs muted by 0x80 in registers 0 and 1; here 0x97 becomes 0x117.
// The power register's mask leaves out 0x02, which belongs to the bias setting.
void power_up(register_copy &copy) {
    constexpr int update = 0x100;
    change_bits(copy, power, 0x1fc, 0xfc);
    change_bits(copy, output_power, 0x1e6, 0x1e6);
    for (const int mixer : {left_mixer, right_mixer}) change_bits(copy, mixer, update, update);
    for (const int side : {0, 1}) change_bits(copy, left_gain + side, 0x180, update);
    change_bits(copy, adc_control, 0x08, 0);
}

int run_command(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    unsigned number = 0;
    unsigned value = 0;
    constexpr unsigned most_value = 0x1ff;
    // The command's own name is skipped and not counted, so without arguments the result is below
    // 1.
    const int fields = std::sscanf(session->line, "%*15s %X %X", &number, &value);
    const auto codec = the_codec.lock();
    const auto show = [&](unsigned each) {
        std::fprintf(out, "Cur val for codec %d reg 0x%X is 0x%X\r\n", 0, each,
                     static_cast<unsigned>(codec->copy[each]));
    };
    if (fields < 1)
        for (unsigned each = 0; each < registers; ++each) show(each);
    if (fields < 1) return 0;
    if (number >= registers || value > most_value) {
        std::fprintf(out, "Registers 0x0 to 0x%X take values up to 0x%X\r\n", registers - 1U,
                     most_value);
        return 0;
    }
    show(number);
    if (fields < 2) return 0;
    std::fprintf(out, "Setting codec %d reg 0x%X to 0x%X\r\n", 0, number, value);
    // Doesn't reach wanted, so it is gone after the next start.
    write_register(codec->copy, static_cast<int>(number), static_cast<int>(value));
    return 0;
}

} // namespace

int wm8750_init(bool use_defaults) {
    // Static, so that repeated starts add the command only once.
    static const int command_added = tn_cmd_add(
        "WM_CTRL", run_command, "Set or enquire codec registers <reg_num> [new_val]\r\n");
    static_cast<void>(command_added);
    const auto codec = the_codec.lock();
    // The one write here whose result counts: it shows whether a chip answers. If not, the
    // remembered settings stay for a later try.
    if (write_register(codec->copy, reset, 0) != 0) {
        log_printf(LOG_DEBUG, "WM8750: Codec dead or not present\r\n");
        return 0;
    }
    for (const register_value &each : start_values)
        write_register(codec->copy, each.number, each.value);
    if (use_defaults) codec->hertz = 8000;
    codec->set_rate(nearest_rate(codec->hertz));
    power_up(codec->copy);
    for (const setting_rule &each : rules)
        for (int side = 0; side < (each.of_both_sides ? 1 : channels); ++side) {
            int &wanted =
                codec->wanted[static_cast<std::size_t>(each.which)][static_cast<std::size_t>(side)];
            if (use_defaults) wanted = each.otherwise;
            apply(codec->copy, each.which, side, wanted);
        }
    codec->runs = true;
    return channels;
}

int wm8750_set_sample_rate(int hertz) {
    const rate_rule &rate = nearest_rate(hertz);
    const auto codec = the_codec.lock();
    // A rate that the chip didn't take isn't remembered, though the caller still gets the nearest
    // one as the result.
    if (!codec->runs || codec->set_rate(rate) == 0) codec->hertz = rate.hertz;
    return rate.hertz;
}

int wm8750_set_in_gain(int channel, int gain) {
    return set(setting::gain, channel, std::clamp(gain, 0, 65535));
}

int wm8750_set_in_mode(int channel, int level) {
    return set(setting::boost, channel, std::clamp(level, 0, 3));
}

int wm8750_set_out_volume(int channel, int volume) {
    return set(setting::volume, channel, std::clamp(volume, 0, 65535));
}

int wm8750_ctrl_in_262(int channel, int source) {
    return source < 0 || source > 2 ? -2 : set(setting::source, channel, source);
}

int wm8750_ctrl_in_263(int channel, int on) {
    return channel < 0 || channel >= channels ? -2 : set(setting::high_pass, 0, on);
}

int wm8750_ctrl_in_264(int channel, int on) {
    return channel < 0 || channel >= channels ? -2 : set(setting::bias, 0, on);
}

int wm8750_ctrl_in_265(int channel, int on) {
    return set(setting::levels, channel, on);
}

int wm8750_ctrl_266(int channel, int mode) {
    constexpr int preset = 2;
    if (mode < 0 || mode > preset) return -1;
    if (mode != preset) return set(setting::adc, channel, mode);
    // A bad channel ends the call here, before anything has changed.
    const int result = set(setting::adc, channel, 0);
    if (result != 0) return result;
    set(setting::levels, channel, 0);
    return set(setting::gain, channel, default_gain);
}

void audio_codec_start() {
    constexpr int hertz = 32000;
    if (wm8750_init(true) == 0) {
        log_printf(LOG_DEBUG, "ACI_DRV_5631: No audio channels found\r\n");
        // Without a chip the unit has no audio channels, and the sound of the HDMI output isn't
        // set up either.
        hw_config.audio_inputs = hw_config.audio_outputs = 0;
        return;
    }
    wm8750_set_sample_rate(hertz);
    hdmi_select_and_call();
    hdmi_set_audio_rate(hertz); // also for a monitor that comes later
}
