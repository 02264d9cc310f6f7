// The driver of the MT9V136 image sensor. Its registers have 16-bit addresses and values; a change
// becomes effective with a command.
#include "cameras/frontend/drivers.h"

#include "board/i2c/i2c.h"
#include "cameras/frontend/register_command.h"
#include "cameras/frontend/sensor.h"
#include "cameras/frontend/sensor_config.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <string>

namespace {

constexpr std::uint32_t address = 0x90;

enum place : std::uint16_t {
    command = 0x0040,
    identity = 0x3000,
    reset_control = 0x301a,
    sharpness = 0x326c,
    night_colours = 0x332e,
    exposure_target = 0xa812,
    exposure_mode = 0xa814,
    measured_brightness = 0xa816,
    exposure_gain = 0xa834,
    refresh = 0xdc28,
};

// Of the exposure mode.
constexpr unsigned exposes_itself = 8;
constexpr unsigned exposure_held = 255;
constexpr int unity_gain = 32;

sv_int day_sharpness{0};
sv_int night_sharpness{0};

int read(unsigned number) {
    std::array<std::uint8_t, 2> value{};
    if (i2c_get_wait(address, 2, number, value.size(), value.data()) != 0) return -1;
    return value[0] << 8 | value[1];
}

void write(unsigned number, unsigned value) {
    const std::array bytes = {static_cast<std::uint8_t>(value >> 8),
                              static_cast<std::uint8_t>(value)};
    i2c_put_wait(address, 2, number, bytes.size(), bytes.data());
}

void write_all(std::initializer_list<std::pair<unsigned, unsigned>> values) {
    const sensor_guard guard;
    for (const auto &[number, value] : values) write(number, value);
}

// The sensor's processor answers within a second, or it is dead.
bool wait_until_reads(unsigned number, int value) {
    for (int tries = 0; tries < 100; ++tries) {
        if (read(number) == value) return true;
        OS_SLEEP(10);
    }
    log_printf(LOG_DEBUG, "DMSD_DRV_MT9V136: register poll timeout\n");
    return false;
}

// ---------------------------------------------------------------- files

constexpr sensor_config_format config_format = {
    .value_digits = 4,
    .write =
        [](unsigned number, unsigned value) {
            write(number, value);
            OS_SLEEP(1);
        },
    .special =
        [](unsigned number, unsigned value) {
            enum poll : unsigned { poll_answer = 0xfffe, poll_command = 0xffff };
            if (number != poll_answer && number != poll_command) return false;
            wait_until_reads(number == poll_answer ? 0x0990 : +command, static_cast<int>(value));
            return true;
        },
};

// Patches of the sensor's firmware 0103 0611, one behind the other in its memory. A file's name
// tells its number.
void load_patches() {
    unsigned place = 0;
    for (const unsigned number : {0x0211U, 0x0511U, 0x0611U, 0x0711U, 0x0911U}) {
        char path[48];
        std::snprintf(path, sizeof path, "/mdd0/etc/cam/patch_01030611_%04x.bin", number);
        const std::optional<std::string> patch = fs_read_text(path);
        if (!patch) continue;
        log_printf(LOG_DEBUG, "Patch %s found\r\n", path);
        const unsigned begin = place;
        write(0x0982, 1);
        for (std::size_t at = 0; at + 16 <= patch->size(); at += 16, place += 16) {
            write(0x098a, place);
            for (unsigned n = 0; n < 16; n += 2)
                write(0x0990 + n, static_cast<std::uint8_t>((*patch)[at + n]) << 8 |
                                      static_cast<std::uint8_t>((*patch)[at + n + 1]));
        }
        write_all({{0x098e, 0x7c06},
                   {0x098e, 0x7c00},
                   {0x0990, begin},
                   {0x0992, number},
                   {0x0994, 0x0103},
                   {0x0996, 0x0611},
                   {command, 0x8702}});
        wait_until_reads(command, 0);
    }
}

int load(int standard) {
    log_printf(LOG_DEBUG, "Reset Reg value %X\r\n", read(reset_control));
    OS_SLEEP(os_ticks_per_second());
    const int chip = read(identity);
    if (chip < 0) return chip;
    log_printf(LOG_DEBUG, "DMSD: device id is %X\r\n", chip);
    OS_SLEEP(2 * os_ticks_per_second());
    load_patches();
    write_all({{0x098e, 0x7c00}, {0xfc00, 0x3000}, {command, 0x8801}});
    sensor_load_config(standard == 0 ? "camera_pal.cfg" : "camera_ntsc.cfg", config_format);
    return 0;
}

// ---------------------------------------------------------------- settings

void apply_exposure() {
    const bool held = sensor.lens_exposes || sensor.ae_mode == 0;
    write_all({{exposure_target, static_cast<unsigned>(sensor.ae_target.load())},
               {exposure_mode, held ? exposure_held : exposes_itself},
               {exposure_gain, unity_gain},
               {refresh, 3}});
}

void apply_orientation() {
    // In the sensor's arrays, its processor and its output.
    constexpr unsigned none[] = {0, 0, 72, 0x0041};
    constexpr unsigned mirrored[] = {0, 1, 74, 0x4041};
    constexpr unsigned flipped[] = {0, 2, 76, 0x8041};
    constexpr unsigned both[] = {0x0100, 3, 78, 0xc041};
    const unsigned *const values = sensor.flip != 0 ? (sensor.mirror != 0 ? both : flipped)
                                                    : (sensor.mirror != 0 ? mirrored : none);
    write_all({{0xfc00, values[0]},
               {command, 0x8604},
               {0x3254, values[1]},
               {0x3780, values[2]},
               {0xc80a, values[3]},
               {refresh, 1}});
}

void apply_colours() {
    const int wanted = sensor.is_day ? day_sharpness : night_sharpness;
    write_all({{0x098e, 0x1806},
               {0x9806, sensor.white_balance != 0 ? 255 : 0},
               {refresh, 3},
               {sharpness, static_cast<unsigned>(wanted & 0x3f) << 8}});
}

void apply_daynight() {
    constexpr unsigned grey = 4;
    const bool shows_grey = !sensor.is_day && (sensor_is_in_model("PEXIL_500DN") ||
                                               sensor_is_in_model("PEXIL_VRD500DN"));
    sensor_apply_filter();
    write_all({{night_colours, shows_grey ? grey : 0}});
    apply_colours();
}

const sv_definition variables[] = {
    {"cam_sharpness", SV_SIGNED, &day_sharpness, 4, 1,
     [](const sv_change &) { sensor_later(apply_colours); }, "Sharpness by day, 0 to 63"},
    {"cam_sharpness_night", SV_SIGNED, &night_sharpness, 4, 1,
     [](const sv_change &) { sensor_later(apply_colours); }, "Sharpness at night, 0 to 63"},
};

// ---------------------------------------------------------------- console commands

int get_register(tn_session *session) {
    constexpr register_texts texts = {"Usage dmsd_reg <reg> [new_val]\r\n", "Reg %X is %X\r\n", ""};
    return register_command(*session, texts, read, nullptr);
}

int set_register(tn_session *session) {
    constexpr register_texts texts = {"Usage dmsd_reg <reg> [new_val]\r\n", "Reg %X is %X\r\n",
                                      "Setting reg %04X to %04X\r\n"};
    std::fputs("Detected device Micron MT9V136\r\n", OS_THREAD_STDOUT_GET());
    return register_command(*session, texts, read, write);
}

int print_registers(tn_session *) {
    for (unsigned n = 0; n <= 64; ++n)
        std::fprintf(OS_THREAD_STDOUT_GET(), "Reg %04X %04X\r\n", n, read(n));
    return 0;
}

constexpr sensor_driver driver = {
    .log_name = "DMSD_DRV_MT9V136",
    .width = 640,
    .height = 480,
    .load = load,
    .apply_exposure = apply_exposure,
    .apply_view = apply_orientation,
    .apply_colours = apply_colours,
    .apply_daynight = apply_daynight,
    .config_format = config_format,
    .variables = variables,
    .add_commands =
        [] {
            tn_cmd_add("DMSD_REGS", print_registers, "Dump regs\r\n");
            tn_cmd_add("DMSD_GET", get_register, "<reg>\r\n");
            tn_cmd_add("DMSD_SET", set_register, "<reg> [new val]\r\n");
        },
};

} // namespace

const dmsd_ops mt9v136_operations = sensor_operations<driver>();

const autoiris_ops mt9v136_lens = [] {
    autoiris_ops lens = sensor_lens([] { return read(exposure_gain); });
    lens.get_brightness = [] {
        const int brightness = read(measured_brightness);
        sensor_note_reading(brightness < 0);
        return brightness < 0 ? 255 : brightness;
    };
    lens.set_gain = [](int gain) {
        write_all({{exposure_gain, static_cast<unsigned>(std::min(gain + unity_gain, 7000))}});
    };
    return lens;
}();
