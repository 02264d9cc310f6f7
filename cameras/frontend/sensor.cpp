#include "cameras/frontend/sensor.h"

#include "board/eeprom/eeprom.h"
#include "board/gpio/gpio.h"
#include "board/videoin/videoin.h"
#include "cameras/frontend/frame_sync.h"
#include "platform/chip/map.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/task_queue.h"

#include <cstdio>
#include <string>
#include <utility>

sensor_state sensor;

namespace {

const sensor_driver *the_driver = nullptr; // from the first start on

os_mutex &registers_lock() {
    static os_mutex lock("sensor");
    return lock;
}

// ---------------------------------------------------------------- start

void apply_all() {
    the_driver->apply_exposure();
    the_driver->apply_view();
    the_driver->apply_colours();
    the_driver->apply_daynight();
}

} // namespace

int sensor_reset() {
    const sensor_guard guard;
    dmsd_reset_chip();
    const int status = the_driver->load(sensor.standard);
    if (status == 0) apply_all();
    return status;
}

void sensor_note_reading(bool failed) {
    static std::atomic<int> failures{0};
    if (!failed) {
        failures = 0;
    } else if (++failures > 1) {
        log_printf(LOG_DEBUG, "%s: I2C error reading sensor, reseting sensor...\r\n",
                   the_driver->log_name);
        sensor_reset();
    }
}

namespace {

int reset_command(tn_session *) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    std::fprintf(out, "%s: reseting sensor...\r\n", the_driver->log_name);
    const int status = sensor_reset();
    std::fprintf(out, status == 0 ? "%s: completed\r\n" : "%s: failed\r\n", the_driver->log_name);
    return 0;
}

int load_config_command(tn_session *session) {
    char name[64];
    if (std::sscanf(session->line, "%*s %63s", name) != 1) return 0;
    const sensor_guard guard;
    sensor_load_config(name, the_driver->config_format);
    return 0;
}

// ---------------------------------------------------------------- work for later

task_queue<std::function<void()>> work_list("DMSD updates");

[[noreturn]] void do_work(std::intptr_t, void *) {
    for (;;) work_list.take()();
}

const sv_definition shared_variables[] = {
    {"cam_cfg_ver", SV_SIGNED | SV_READ_ONLY | SV_NO_STORE, &sensor_config_version, 4, 1, nullptr,
     "Version of the sensor's configuration file"},
};

void port_takes_all(int width, int height) {
    constexpr std::uint32_t runs_on = 1U << 17;
    vi_set_board({.control = runs_on, .crops = true});
    vi_set_crop(0, {0, width, 0, height});
}

void set_image_format(int, int, int, const dmsd_format &format, dmsd_completion done,
                      void *argument) {
    const int status = vi_set_crop(0, {format.horizontal_start, format.horizontal_active,
                                       format.vertical_start, format.vertical_active});
    if (done != nullptr) done(argument, status);
}

} // namespace

sensor_guard::sensor_guard() {
    os_mutex_lock(&registers_lock());
}
sensor_guard::~sensor_guard() {
    os_mutex_unlock(&registers_lock());
}

void sensor_later(std::function<void()> work) {
    work_list.add(std::move(work));
}

void sensor_apply_filter() {
    gpio_write(chip::infrared_cut_pin, sensor.is_day ? 1 : 0);
    gpio_set_output(chip::infrared_cut_pin, 1);
}

bool sensor_is_in_model(std::string_view name) {
    return std::string_view(eeprom_boot.model).starts_with(name);
}

static void install(const sensor_driver &driver, int standard) {
    the_driver = &driver;
    sensor.standard = standard;
    create_task("DMSD Updater", do_work, 0, nullptr, 8192, 6);
    sv_register(SV_SYSTEM, shared_variables);
    sv_register(SV_SYSTEM, driver.variables);
    tn_cmd_add("DMSD_RESET", reset_command, "Reset sensor\r\n");
    tn_cmd_add("DMSD_LOADCFG", load_config_command, "Load camera config file\r\n");
    driver.add_commands();
    frame_sync_init(0);
    port_takes_all(driver.width, driver.height);
}

int sensor_init(const sensor_driver &driver, int decoder, int standard) {
    if (decoder != 0) {
        log_printf(LOG_DEBUG, "DMSD_DRV: dmsd_init() - invalid decoder number %d\r\n", decoder);
        return 1;
    }
    static bool is_loaded = false;
    if (the_driver != &driver) {
        install(driver, standard);
        is_loaded = false;
    }
    if (is_loaded) return 0;
    const int status = sensor_reset();
    is_loaded = status == 0;
    if (status != 0)
        log_printf(LOG_DEBUG,
                   "DMSD_DRV: dmsd_init() - decoder number %d, initialisation error %d\r\n",
                   decoder, status);
    return status;
}

namespace {

constexpr char flip[] = "image flip";
constexpr char mirror[] = "image mirror";
constexpr char white_balance[] = "white balance mode";
constexpr char exposure_mode[] = "auto exposure mode";
constexpr char exposure_target[] = "auto exposure target";

template <const char *name, std::atomic<int> sensor_state::*setting,
          void (*sensor_driver::*apply)()>
void set(int camera, int value) {
    if (camera != 1 || (sensor.*setting).exchange(value) == value || the_driver == nullptr) return;
    log_printf(LOG_DEBUG, "DMSD %s %d, camera %d\n", name, value, camera);
    (the_driver->*apply)();
}

void set_target(int camera, int target) {
    set<exposure_target, &sensor_state::ae_target, &sensor_driver::apply_exposure>(camera, target);
    // The lens control aims at the same.
    if (camera == 1) set_sysvar_changed("cam_brightness", std::to_string(target).c_str());
}

void let_lens_expose(bool lens) {
    sensor.lens_exposes = lens;
    the_driver->apply_exposure();
}

void set_daynight(int day) {
    if (sensor.is_day.exchange(day != 0) != (day != 0)) the_driver->apply_daynight();
}

} // namespace

dmsd_ops usual_sensor_operations() {
    return {
        .select_input = [](int, int, dmsd_completion done, void *argument) { done(argument, 0); },
        .output_enable =
            [](int, int, dmsd_completion done, void *argument) {
                if (done != nullptr) done(argument, 0);
            },
        .set_image_format = set_image_format,
        .int_attach = frame_sync_attach,
        .int_control = frame_sync_control,
        .check_video_present = [](int, int, int) { return 1; },
        .get_settling_details =
            [](dmsd_settling &details) {
                details = {1000, 200, 40};
            },
        .set_flip = set<flip, &sensor_state::flip, &sensor_driver::apply_view>,
        .set_mirror = set<mirror, &sensor_state::mirror, &sensor_driver::apply_view>,
        .set_white_balance =
            set<white_balance, &sensor_state::white_balance, &sensor_driver::apply_colours>,
        .set_ae_mode = set<exposure_mode, &sensor_state::ae_mode, &sensor_driver::apply_exposure>,
        .set_ae_target = set_target,
    };
}

autoiris_ops sensor_lens(int (*get_gain)()) {
    return {.lens_fixed = [] { let_lens_expose(false); },
            .lens_auto = [] { let_lens_expose(true); },
            .get_gain = get_gain,
            .set_daynight = set_daynight};
}
