// The driver of the MT9D131 image sensor. Most of what it does is set through variables of the
// sensor's own firmware, and becomes effective with a refresh.
#include "cameras/frontend/mt9d131.h"

#include "board/i2c/i2c.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/frontend/drivers.h"
#include "cameras/frontend/sensor.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>

namespace mt9d131 {

namespace {

// Sets the sensor up and keeps it to the camera's settings on two levels: registers, reached
// through a page and a byte, and firmware variables, reached through one register for the address
// and one for the value. Page and address are shared by all accesses, so the sensor's lock is held
// across the steps of an access and across changes that belong together; it is taken again inside
// and has to be recursive. Handlers of settings leave the bus traffic to sensor_later, which runs
// the apply functions. The tables at the end offer these to the front end and the lens control.
constexpr std::uint32_t address = 0xba;

enum place : std::uint16_t {
    identity = 0x000,
    orientation = 0x020,
    boot_state = 0x065,
    page = 0x0f0,
    sensor_width = 0x112,
    aperture = 0x136,
    variable_address = 0x1c6,
    variable_value = 0x1c8,
};
constexpr int just_started = 0xe000; // the boot state after a reset

// The high byte goes first: 0x1234 is sent as 12, 34. Takes no lock, so the caller has to hold it
// from the page to the register.
void put(std::uint8_t number, unsigned value) {
    const std::array bytes = {static_cast<std::uint8_t>(value >> 8),
                              static_cast<std::uint8_t>(value)};
    i2c_put_wait(address, 1, number, bytes.size(), bytes.data());
}

void select(const variable &which, unsigned offset) {
    // The address carries the width too: exposure_target, one byte at offset 6 of part 2, becomes
    // 0xA206, and virtual_gain, two bytes at 32, 0x2220. The lock must be held until the value is
    // moved, or another access could change the address.
    const unsigned byte_wide = which.size == 1 ? 0x8000 : 0;
    write(variable_address, which.firmware_part << 8U | offset | 0x2000 | byte_wide);
}

} // namespace

int read(unsigned number) {
    const sensor_guard guard;
    put(page, number >> 8);
    std::array<std::uint8_t, 2> value{};
    if (i2c_get_wait(address, 1, number & 0xff, value.size(), value.data()) != 0) return -1;
    return value[0] << 8 | value[1];
}

void write(unsigned number, unsigned value) {
    const sensor_guard guard;
    put(page, number >> 8);
    put(static_cast<std::uint8_t>(number), value);
}

int get(const variable &which) {
    const sensor_guard guard;
    select(which, which.offset);
    const int low = read(variable_value);
    // Four bytes come as two halves, the low one first: 0x5678 and then 0x1234 make 0x12345678.
    // Shorter variables are complete after the first reading.
    if (which.size < 4 || low < 0) return low;
    select(which, which.offset + 2U);
    return low | read(variable_value) << 16;
}

void set(const variable &which, int value) {
    const sensor_guard guard;
    select(which, which.offset);
    write(variable_value, static_cast<unsigned>(value) & 0xffff);
    if (which.size < 4) return;
    select(which, which.offset + 2U);
    write(variable_value, static_cast<unsigned>(value) >> 16);
}

namespace {

// ---------------------------------------------------------------- start

constexpr sensor_config_format config_format = {
    .value_digits = 4,
    .write = write,
    .special =
        [](unsigned number, unsigned) {
            const bool waits = number == 0xfffe || number == 0xffff;
            if (waits) OS_SLEEP(10);
            return waits;
        },
};

int load(int standard) {
    // Sleeps for five seconds in all, besides the pauses in the file, so it belongs in a thread
    // that may wait.
    const int second = os_ticks_per_second();
    // A silent sensor reads as -1, and max makes 0 of it; otherwise all bits would be written as
    // ones.
    write(0x1C3, static_cast<unsigned>(std::max(read(0x1C3), 0)) | 1);
    write(boot_state, 0xA000);
    OS_SLEEP(second);
    write(0x00D, 0x21);
    OS_SLEEP(2);
    write(0x00D, 0);
    write(0x1C3, static_cast<unsigned>(std::max(read(0x1C3), 0)) & ~1U);
    OS_SLEEP(second);
    const int chip = read(identity);
    if (chip < 0) return chip;
    log_printf(LOG_DEBUG, "DMSD: device id is %X\r\n", chip);
    OS_SLEEP(2 * second);

    for (const auto &[number, value] :
         {std::pair{0x065U, 0xA000U}, {0x066U, 0x4C0CU}, {0x067U, 0x0500U}})
        write(number, value);
    OS_SLEEP(2);
    for (const auto &[number, value] : {std::pair{0x065U, 0x2000U},
                                        {0x006U, 0x0050U},
                                        {0x008U, 0x0032U},
                                        {0x20DU, 0x003FU},
                                        {0x109U, 0x0009U},
                                        {0x10AU, 0x0F8FU}})
        write(number, value);
    set(sequencer_command, preview);
    OS_SLEEP(second);
    // Last, so that the file has the final word on registers that were also written above.
    sensor_load_config(standard == 0 ? "mt9d131_pal.cfg" : "mt9d131_ntsc.cfg", config_format);
    return 0;
}

// ---------------------------------------------------------------- settings

sv_int lowest_index_setting{1};  // "mega_minindex"
sv_int highest_index_setting{4}; // "mega_maxindex"
sv_int longest_exposure{25};     // "mega_exptime": a part of a second
sv_int shortest_exposure{0};     // "mega_exptime_min"
sv_int integration_setting{0};   // "mega_r9"
sv_int preview_mode{0};          // "mega_preview_mode"
sv_int sharpness{0};             // "cam_sharpness"
sv_int is_square{1};             // "cam_aspect_ratio"
sv_int read_errors{0};           // "cam_error"

// Counts the exposure steps of a second, 10 ms each in PAL and 8.3 ms in NTSC. Divided by a part
// of a second it gives an index: 100 / 25 is 4 steps, or 40 ms.
int fields_per_second() {
    return sensor.standard == 0 ? 100 : 120;
}

// Sends what decides about exposure in one go. Where the lens exposes or the mode is 0, the
// sequencer gets 14 instead of 15 and the sensor doesn't follow the light by itself. A lowest
// index of 6 with a highest of 4 goes out as 4.
void apply_exposure() {
    constexpr int follows_light = 1;
    const sensor_guard guard;
    const bool held = sensor.lens_exposes || sensor.ae_mode == 0;
    set(exposure_target, sensor.ae_target);
    if (integration_setting != 0) set(integration, integration_setting);
    // Set before the group and cleared behind the two refreshes; a return put in between would
    // have to clear it as well.
    write(0x00D, 0x8000);
    set(lowest_index, std::min(lowest_index_setting.load(), highest_index_setting.load()));
    set(highest_index, highest_index_setting);
    set(sequencer_mode, held ? 14 : 14 | follows_light);
    set(capture_mode, held ? 34 : 50);
    set(sequencer_command, refresh_mode);
    set(sequencer_command, refresh);
    write(0x00D, 0);
}

// The whole sensor, or as much as 16:9 leaves of it.
struct picture_size {
    int width, height, sensor_lines;
};
// For 16:9, 1600 by 900 pixels of the sensor are scaled to 1280 by 720; for 4:3 its 1600 by 1200
// go out unscaled.
picture_size size_of_pictures() {
    return is_square != 0 ? picture_size{1600, 1200, 1200} : picture_size{1280, 720, 900};
}

void apply_view() {
    const auto [width, height, sensor_lines] = size_of_pictures();
    const sensor_guard guard;
    set(crop_width, 1600);
    set(crop_height, sensor_lines);
    set(output_width, width);
    set(output_height, height);
    set(sequencer_command, refresh);
    // Bits 0 and 1 are cleared before mirror and flip are put in, so both on gives 3. Bits 11 to
    // 13 stay cleared, and the others keep what they had.
    const unsigned now = static_cast<unsigned>(std::max(read(orientation), 0)) & ~0x3803U;
    write(orientation, now | (sensor.mirror != 0 ? 1 : 0) | (sensor.flip != 0 ? 2 : 0));
}

void apply_colours() {
    const sensor_guard guard;
    int wanted = std::clamp(sharpness.load(), 0, 63);
    // A multiple of 8 goes up by one, so the low three bits are never all zero: 0 becomes 1, 56
    // becomes 57. The top value, 63, is no multiple, so the limit holds.
    if (wanted % 8 == 0) ++wanted;
    const unsigned now = static_cast<unsigned>(std::max(read(aperture), 0));
    write(aperture, static_cast<unsigned>(wanted) << 8 | (now & 0xff));
}

void note_exposure(const sv_change &) {
    sensor_later(apply_exposure);
}

// What follows from an exposure time is there as soon as it is set.
void note_longest_exposure(const sv_change &change) {
    if (longest_exposure == 0) longest_exposure = 1;
    highest_index_setting = std::max(fields_per_second() / longest_exposure, 1);
    note_exposure(change);
}
// 50 gives index 2 in PAL, and 0 or less gives 1. An index above the highest one may result here,
// as apply_exposure limits it.
void note_shortest_exposure(const sv_change &change) {
    constexpr int no_limit = 1;
    lowest_index_setting =
        shortest_exposure > 0 ? std::max(fields_per_second() / shortest_exposure, 1) : no_limit;
    note_exposure(change);
}

// These are other names of the camera's settings, which are what is stored.
template <const char *name, std::atomic<int> sensor_state::*value, void (*apply)()>
void pass_on(const sv_change &) {
    // Name, value and function are template arguments, so the work done later needs no captures.
    // The value is read only then: mega_flip at 1 turns the picture and afterwards sets
    // cam_flip[0] to 1.
    sensor_later([] {
        apply();
        set_sysvar_changed(name, std::to_string(sensor.*value).c_str());
    });
}
constexpr char camera_target[] = "cam_auto_exp_target[0]";
constexpr char camera_flip[] = "cam_flip[0]";
constexpr char camera_mirror[] = "cam_mirror[0]";

// Pictures of 4:3 or 16:9, with the unit's settings that belong to them, where it has such a form.
void change_shape() {
    const picture_size size = size_of_pictures();
    apply_view();
    set_sysvar_changed("sys_hres[0]", std::to_string(size.width).c_str());
    set_sysvar_changed("sys_vres[0]", std::to_string(size.height).c_str());
    capability_str_update_config_strs(1);
    const std::optional<std::string> form = fs_read_text(
        is_square != 0 ? "/mdd0/FRM_DATA/default43.sfm" : "/mdd0/FRM_DATA/default169.sfm");
    // Without a form the old default stays; the picture and the two size settings have changed by
    // then.
    if (!form || form->empty()) return;
    if (fs_store_text("/SAFE_UPD/mdd0/FRM_DATA/default.sfm", *form) == 0)
        log_printf(LOG_DEBUG, "Dmsd_drv_mt9d131: set_cam_res - creating %s default.sfm\n",
                   is_square != 0 ? "4:3" : "16:9");
}

const sv_definition variables[] = {
    {"cam_sharpness", SV_SIGNED, &sharpness, 4, 1,
     [](const sv_change &) { sensor_later(apply_colours); }, "Sharpness, 0 to 63"},
    {"cam_aspect_ratio", SV_SIGNED, &is_square, 4, 1,
     [](const sv_change &) { sensor_later(change_shape); }, "1: pictures are 4:3, 0: 16:9"},
    {"cam_error", SV_SIGNED | SV_READ_ONLY | SV_NO_STORE, &read_errors, 4, 1, nullptr,
     "How often the sensor had to be reset"},
    {"mega_target", SV_SIGNED | SV_NO_STORE, &sensor.ae_target, 4, 1,
     pass_on<camera_target, &sensor_state::ae_target, apply_exposure>,
     "The brightness at which the sensor's exposure aims"},
    {"mega_r9", SV_SIGNED, &integration_setting, 4, 1, note_exposure,
     "Lines for which a pixel is exposed; 0: the sensor's own"},
    {"mega_minindex", SV_SIGNED, &lowest_index_setting, 4, 1, note_exposure,
     "The shortest exposure, in units of 10 ms (PAL) or 8.3 ms"},
    {"mega_maxindex", SV_SIGNED, &highest_index_setting, 4, 1, note_exposure,
     "The longest exposure, in the same units"},
    {"mega_exptime", SV_SIGNED, &longest_exposure, 4, 1, note_longest_exposure,
     "The longest exposure as a part of a second; sets mega_maxindex"},
    {"mega_exptime_min", SV_SIGNED, &shortest_exposure, 4, 1, note_shortest_exposure,
     "The shortest exposure as a part of a second; sets mega_minindex"},
    {"mega_flip", SV_SIGNED | SV_NO_STORE, &sensor.flip, 4, 1,
     pass_on<camera_flip, &sensor_state::flip, apply_view>, "1: turned upside down"},
    {"mega_mirror", SV_SIGNED | SV_NO_STORE, &sensor.mirror, 4, 1,
     pass_on<camera_mirror, &sensor_state::mirror, apply_view>, "1: mirrored"},
    {"mega_preview_mode", SV_SIGNED, &preview_mode, 4, 1, nullptr, "Kept for scripts"},
};

constexpr sensor_driver driver = {
    .log_name = "DMSD_DRV_MT9D131",
    .width = 1600,
    .height = 1200,
    .load = load,
    .apply_exposure = apply_exposure,

    .apply_view = apply_view,
    .apply_colours = apply_colours,
    .apply_daynight = sensor_apply_filter,
    .config_format = config_format,
    .variables = variables,
    .add_commands = add_commands,
};

// ---------------------------------------------------------------- for the lens control

// The sensor can lose its settings, and then says so itself.
int get_brightness() {
    constexpr int full_width = 1600;
    const int state = read(boot_state);
    const int width = read(sensor_width);
    const int brightness = get(current_brightness);
    const bool silent = state < 0 || width < 0 || brightness < 0;
    // Silence is ruled out first, because a width of -1 also differs from 1600 and would pass for
    // a restart. After a restart the target is returned as the brightness, so the lens control
    // sees no difference to correct.
    if (!silent && (state == just_started || width != full_width)) {
        log_printf(LOG_DEBUG, "DMSD_DRV_MT9D131: Sensor Rebooted\r\n");
        ++read_errors;
        sensor_reset();
        return sensor.ae_target;
    }
    sensor_note_reading(silent);
    return silent ? 255 : brightness;
}

// Parts of a second.
constexpr std::array pal_exposures = {1, 2, 6, 12, 25, 50, 100};
constexpr std::array ntsc_exposures = {1, 2, 7, 15, 30, 60, 120};
const std::array<int, 7> &exposures() {
    return sensor.standard == 0 ? pal_exposures : ntsc_exposures;
}

int get_speed() {
    // Where the sensor exposes by itself this is the firmware's index, otherwise the position of
    // the setting in the table: 25 is at 4. A setting that isn't in the table gives 7, which
    // set_speed refuses.
    if (!sensor.lens_exposes) return get(exposure_index);
    return static_cast<int>(std::ranges::find(exposures(), longest_exposure.load()) -
                            exposures().begin());
}

void set_speed(int speed) {
    // A speed outside the table changes nothing. In PAL speed 0 allows 100 / 1 = 100 steps and
    // speed 6 just 100 / 100 = 1, so the index never falls to 0.
    if (speed < 0 || speed >= static_cast<int>(exposures().size())) return;
    highest_index_setting = fields_per_second() / exposures().at(static_cast<std::size_t>(speed));
    apply_exposure();
}

} // namespace

} // namespace mt9d131

const dmsd_ops mt9d131_operations = [] {
    dmsd_ops operations = sensor_operations<mt9d131::driver>();
    operations.get_max_res = [](int, int, int &width, int &height) {
        const mt9d131::picture_size size = mt9d131::size_of_pictures();
        width = size.width;
        height = size.height;
        return 0;
    };
    return operations;
}();

const autoiris_ops mt9d131_lens = [] {
    autoiris_ops lens = sensor_lens([] { return mt9d131::get(mt9d131::virtual_gain); });
    lens.get_brightness = mt9d131::get_brightness;
    // Turns a gain of 0 to 1000 into 16 to 128, with 500 giving 72. The multiplication has to come
    // first: 112 / 1000 alone would be 0.
    lens.set_gain = [](int gain) { mt9d131::set(mt9d131::virtual_gain, gain * 112 / 1000 + 16); };
    lens.get_speed = mt9d131::get_speed;
    lens.set_speed = mt9d131::set_speed;
    lens.when_open = autoiris_ops::SENSOR_SETS_EXPOSURE;
    lens.night_in = 750;
    lens.night_out = 300;
    lens.response = 25;
    return lens;
}();
