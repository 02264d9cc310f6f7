// The driver of the OV10633 image sensor. Its registers have 16-bit addresses and 8-bit values.
#include "cameras/frontend/drivers.h"

#include "board/i2c/i2c.h"
#include "cameras/frontend/register_command.h"
#include "cameras/frontend/sensor.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::uint32_t address = 0x60;

enum place : std::uint16_t {
    identity = 0x300a,
    output_colours = 0x3030,
    flip = 0x381c,
    mirror = 0x381d,
    exposure_held = 0x56d0,
    gain_high = 0x56d1,
    gain_low = 0x56d2,
    array_order = 0x6900,
    colour_matrix = 0xc318,
};

int read(unsigned number) {
    std::uint8_t value = 0;
    return i2c_get_wait(address, 2, number, 1, &value) == 0 ? value : -1;
}

void write(unsigned number, unsigned value) {
    const auto byte = static_cast<std::uint8_t>(value);
    i2c_put_wait(address, 2, number, 1, &byte);
}

void change_bits(unsigned number, unsigned mask, bool set) {
    const unsigned now = static_cast<unsigned>(std::max(read(number), 0));
    write(number, set ? now | mask : now & ~mask);
}

struct register_value {
    std::uint16_t number;
    std::uint8_t value;
};

constexpr register_value nominal_settings[] = {
    {0x4300, 0x3A}, {0x4701, 0x20}, {0x4709, 0x10}, {0x3003, 0x14}, {0x3004, 0x11},
    {0x3005, 0x20}, {0x3006, 0x21}, {0x3024, 0x01}, {0x3808, 0x05}, {0x3809, 0x00},
    {0x380A, 0x02}, {0x380B, 0xD0}, {0x380E, 0x03}, {0x380F, 0x4F}, {0x0100, 0x01}};

constexpr sensor_config_format config_format = {
    .value_digits = 2,
    .write = write,
    // The version has two bytes.
    .special =
        [](unsigned number, unsigned value) {
            static unsigned high_byte = 0;
            if (number == 0xfff1) {
                high_byte = value << 8;
            } else if (number == 0xfff2) {
                sensor_config_version = static_cast<int>(value | high_byte);
            } else {
                return false;
            }
            return true;
        },
};

int load(int standard) {
    OS_SLEEP(os_ticks_per_second());
    const int chip = read(identity);
    if (chip < 0) return chip;
    log_printf(LOG_DEBUG, "DMSD: device id is %X\r\n", chip);
    OS_SLEEP(2 * os_ticks_per_second());
    for (const auto &[number, value] : nominal_settings) write(number, value);
    sensor_load_config(standard == 0 ? "ov10633_pal.cfg" : "ov10633_ntsc.cfg", config_format);
    return 0;
}

// ---------------------------------------------------------------- settings

sv_int sharpness{2};

struct sharpness_row {
    std::uint16_t number;
    std::array<std::uint8_t, 5> values; // for each sharpness
};
constexpr sharpness_row sharpness_rows[] = {
    {0x5288, {0x10, 0x10, 0x06, 0x06, 0x04}}, {0x5289, {0x30, 0x30, 0x20, 0x20, 0x18}},
    {0x528C, {0x00, 0x00, 0x00, 0x06, 0x0A}}, {0x528D, {0x00, 0x02, 0x08, 0x0A, 0x14}},
    {0x528E, {0x10, 0x10, 0x10, 0x0C, 0x0C}}, {0x528F, {0x60, 0x60, 0x60, 0x50, 0x50}},
    {0x5290, {0x20, 0x20, 0x20, 0x18, 0x18}}, {0x5291, {0x60, 0x60, 0x60, 0x50, 0x50}},
    {0x5293, {0x10, 0x10, 0x12, 0x1F, 0x1F}}, {0x52C8, {0x10, 0x10, 0x06, 0x10, 0x0C}},
    {0x52C9, {0x30, 0x30, 0x20, 0x30, 0x20}}, {0x52CC, {0x00, 0x00, 0x00, 0x01, 0x03}},
    {0x52CD, {0x00, 0x00, 0x04, 0x03, 0x06}}, {0x52CE, {0x10, 0x10, 0x10, 0x0C, 0x0C}},
    {0x52CF, {0x60, 0x60, 0x60, 0x50, 0x50}}, {0x52D0, {0x20, 0x20, 0x20, 0x18, 0x18}},
    {0x52D1, {0x60, 0x60, 0x60, 0x50, 0x50}}, {0x52D3, {0x10, 0x10, 0x12, 0x1F, 0x1F}}};

void apply_sharpness() {
    const int wanted = sharpness;
    if (wanted < 0 || wanted > 4) {
        log_printf(LOG_DEBUG, "DMSD_DRV_OV10633: set_cam_sharpness invalid %d\r\n", wanted);
        return;
    }
    const sensor_guard guard;
    for (const auto &[number, values] : sharpness_rows)
        write(number, values.at(static_cast<std::size_t>(wanted)));
}

void apply_exposure() {
    const int target = std::clamp(sensor.ae_target.load(), 0, 100);
    const auto scaled = [target](int range, int begin) {
        return static_cast<unsigned>(target * range / 100 + begin);
    };
    const sensor_guard guard;
    write(0xC464, scaled(39, 104));
    write(0xC46A, scaled(116, 4));
    write(0xC46D, scaled(92, 4));
    write(exposure_held, sensor.lens_exposes || sensor.ae_mode == 0 ? 1 : 0);
}

void apply_orientation() {
    // This model's sensor is mounted upside down.
    const bool turned = sensor_is_in_model("PEXIL_720WDN");
    const bool flipped = (sensor.flip != 0) != turned;
    const bool mirrored = (sensor.mirror != 0) != turned;
    const sensor_guard guard;
    change_bits(flip, 0xc0, flipped);
    change_bits(mirror, 0x03, mirrored);
    write(array_order, mirrored ? 0x11 : 0x12);
}

// Signed pairs of bytes, for two kinds of light.
constexpr std::uint8_t day_colours[] = {
    0x00, 0x0C, 0x00, 0xE0, 0x00, 0x14, 0x00, 0xC5, 0xFF, 0x4B, 0xFF, 0xF0, 0xFF, 0xE8, 0x00, 0x46,
    0xFF, 0xD2, 0xFF, 0xE4, 0xFF, 0xBB, 0x00, 0x61, 0xFF, 0xF9, 0x00, 0xD9, 0x00, 0x2E, 0x00, 0xB1,
    0xFF, 0x65, 0xFF, 0xEB, 0xFF, 0xE8, 0x00, 0x48, 0xFF, 0xD0, 0xFF, 0xEC, 0xFF, 0xAD, 0x00, 0x66};

// At night the infrared light would colour everything, so the picture becomes grey.
void apply_daynight() {
    const bool is_day = sensor.is_day;
    sensor_apply_filter();
    const sensor_guard guard;
    for (unsigned n = 0; n < std::size(day_colours); ++n) {
        constexpr unsigned half = std::size(day_colours) / 2;
        constexpr unsigned kept_at_night = 6;
        if (is_day || n % half >= kept_at_night)
            write(colour_matrix + n, is_day ? day_colours[n] : 0);
    }
    write(output_colours, is_day ? 0x8E : 0x8C);
}

const sv_definition variables[] = {
    {"cam_sharpness", SV_SIGNED, &sharpness, 4, 1,
     [](const sv_change &) { sensor_later(apply_sharpness); }, "Sharpness, 0 to 4"},
};

// ---------------------------------------------------------------- console commands

int get_register(tn_session *session) {
    constexpr register_texts texts = {"Usage dmsd_reg <reg> [new_val]\r\n", "Reg %04X is %02X\r\n",
                                      ""};
    return register_command(*session, texts, read, nullptr);
}

int set_register(tn_session *session) {
    constexpr register_texts texts = {"Usage dmsd_reg <reg> [new_val]\r\n", "Reg %04X is %02X\r\n",
                                      "Setting reg %04X to %02X\r\n"};
    return register_command(*session, texts, read, write);
}

constexpr sensor_driver driver = {
    .log_name = "DMSD_DRV_OV10633",
    .width = 1280,
    .height = 720,
    .load = load,
    .apply_exposure = apply_exposure,
    .apply_view = apply_orientation,
    .apply_colours = apply_sharpness,
    .apply_daynight = apply_daynight,
    .config_format = config_format,
    .variables = variables,
    .add_commands =
        [] {
            tn_cmd_add("DMSD_GET", get_register, "<reg>\r\n");
            tn_cmd_add("DMSD_SET", set_register, "<reg> [new val]\r\n");
        },
};

} // namespace

const dmsd_ops ov10633_operations = sensor_operations<driver>();

const autoiris_ops ov10633_lens = [] {
    // Full sunshine can give a little less than none.
    autoiris_ops lens = sensor_lens([] {
        const sensor_guard guard;
        const int raw = (read(gain_high) & 3) << 8 | read(gain_low);
        return 43 * (raw - 24) / 100;
    });
    lens.when_open = autoiris_ops::SENSOR_SETS_GAIN;
    lens.night_in = 380;
    lens.night_out = 200;
    return lens;
}();
