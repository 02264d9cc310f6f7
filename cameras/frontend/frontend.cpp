#include "cameras/frontend/frontend.h"

#include "board/gpio/gpio.h"
#include "board/hwconfig/hwconfig.h"
#include "cameras/frontend/drivers.h"
#include "platform/chip/map.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace {

constexpr int registrable_cameras = 1;
constexpr int bad_argument = 22;

struct installed_driver {
    std::uint32_t cameras = 0; // bit n: camera n
    const dmsd_ops *ops = nullptr;
};

// Filled while the board is detected, read afterwards.
std::array<installed_driver, 4> drivers;
int board_type = DMSD_BOARD_UNKNOWN;

// The driver of camera 0 serves all decoders of the board.
const dmsd_ops *find_driver(int decoder) {
    const bool is_there = decoder >= 0 && decoder < hw_config.decoders;
    const auto number = static_cast<std::uint8_t>(is_there ? 0 : decoder);
    const std::uint32_t bit = number < 32 ? 1U << number : 0;
    const auto *const found = std::ranges::find_if(
        drivers, [bit](const auto &each) { return (each.cameras & bit) != 0; });
    return found != drivers.end() ? found->ops : nullptr;
}

const dmsd_ops *driver_for(int decoder, const char *operation) {
    const dmsd_ops *const ops = find_driver(decoder);
    if (ops == nullptr)
        log_printf(LOG_DEBUG, "DMSD_DRV: Error, no DMSD functions installed (%s)\n", operation);
    return ops;
}

void tell_every_driver(dmsd_ops::setting dmsd_ops::*setting, int camera, int value) {
    for (const installed_driver &each : drivers)
        if (each.ops != nullptr) (each.ops->*setting)(camera, value);
}

void fail(dmsd_completion done, void *argument) {
    if (done != nullptr) done(argument, -1);
}

} // namespace

void dmsd_reset_chip() {
    gpio_write(chip::imager_reset_pin, 0);
    gpio_set_output(chip::imager_reset_pin, 1);
    OS_SLEEP(2);
    gpio_write(chip::imager_reset_pin, 1);
    OS_SLEEP(2);
}

int dmsd_register(int camera, int type, const dmsd_ops *ops) {
    if (camera < 0 || camera >= registrable_cameras || type <= 0 || ops == nullptr)
        return bad_argument;
    auto *entry = std::ranges::find(drivers, ops, &installed_driver::ops);
    if (entry == drivers.end()) entry = std::ranges::find(drivers, nullptr, &installed_driver::ops);
    if (entry == drivers.end()) {
        log_printf(LOG_DEBUG, "DMSD_DRV: Exhausted number of driver entries\n");
        return -1;
    }
    for (installed_driver &each : drivers) each.cameras &= ~(1U << camera);
    entry->ops = ops;
    entry->cameras |= 1U << camera;
    board_type = type;
    return 0;
}

int board_get_hw_type() {
    if (board_type != DMSD_BOARD_UNKNOWN) return board_type;
    for (const front_end_driver &each : front_end_drivers)
        if (hw_config.front_end == each.name) dmsd_register(0, each.board_type, each.ops);
    return board_type;
}

int vid_get_board_type() {
    constexpr int grab_service_boards[] = {5, 6};
    return std::ranges::count(grab_service_boards, board_get_hw_type()) > 0 ? 1 : 0;
}

int dmsd_probe(int decoder, int standard) {
    board_get_hw_type();
    const dmsd_ops *const ops = find_driver(decoder);
    if (ops != nullptr) return ops->init(decoder, standard);
    log_printf(LOG_DEBUG, "DMSD_DRV: ERROR, no DMSD hardware detected\n");
    return -1;
}

// ---------------------------------------------------------------- calls for one decoder

int dmsd_get_max_res(int decoder, int standard, int *width, int *height) {
    const dmsd_ops *const ops = driver_for(decoder, "dmsd_get_max_res");
    return ops != nullptr ? ops->get_max_res(decoder, standard, *width, *height) : -1;
}

int dmsd_check_video_present(int decoder, int input, int flag) {
    const dmsd_ops *const ops = driver_for(decoder, "dmsd_check_video_present");
    return ops != nullptr ? ops->check_video_present(decoder, input, flag) : -1;
}

std::uint32_t dmsd_get_chan_mask() {
    const dmsd_ops *const ops = driver_for(0, "dmsd_get_chan_mask");
    return ops != nullptr ? ops->get_chan_mask() : 0;
}

void dmsd_get_settling_details(dmsd_settling *details) {
    const dmsd_ops *const ops = driver_for(0, "dmsd_get_settling_details");
    if (ops != nullptr) ops->get_settling_details(*details);
}

void dmsd_select_input_cb(int decoder, int input, dmsd_completion done, void *argument) {
    const dmsd_ops *const ops = driver_for(decoder, "dmsd_select_input_cb");
    if (ops == nullptr) return fail(done, argument);
    ops->select_input(decoder, input, done, argument);
}

void dmsd_decoder_output_enable(int decoder, int enable) {
    const dmsd_ops *const ops = driver_for(decoder, "dmsd_decoder_output_enable");
    if (ops != nullptr) ops->output_enable(decoder, enable, nullptr, nullptr);
}

void dmsd_decoder_output_enable_cb(int decoder, int enable, dmsd_completion done, void *argument) {
    const dmsd_ops *const ops = driver_for(decoder, "dmsd_decoder_output_enable_cb");
    if (ops == nullptr) return fail(done, argument);
    ops->output_enable(decoder, enable, done, argument);
}

void dmsd_set_image_format(int decoder, int standard, int input, const dmsd_format *format) {
    const dmsd_ops *const ops = driver_for(decoder, "dmsd_set_image_format");
    if (ops != nullptr) ops->set_image_format(decoder, standard, input, *format, nullptr, nullptr);
}

void dmsd_set_image_format_cb(int decoder, int standard, int input, const dmsd_format *format,
                              dmsd_completion done, void *argument) {
    const dmsd_ops *const ops = driver_for(decoder, "dmsd_set_image_format_cb");
    if (ops == nullptr) return fail(done, argument);
    ops->set_image_format(decoder, standard, input, *format, done, argument);
}

dmsd_handler dmsd_int_attach(int decoder, int event, dmsd_handler handler) {
    const dmsd_ops *const ops = driver_for(decoder, "dmsd_int_attach");
    return ops != nullptr ? ops->int_attach(decoder, event, handler) : nullptr;
}

int dmsd_int_control(int decoder, int event, int enable) {
    const dmsd_ops *const ops = driver_for(decoder, "dmsd_int_control");
    return ops != nullptr ? ops->int_control(decoder, event, enable) : -1;
}

// ---------------------------------------------------------------- settings

void dmsd_set_contrast(int camera, int level) {
    tell_every_driver(&dmsd_ops::set_contrast, camera, level);
}
void dmsd_set_colour(int camera, int level) {
    tell_every_driver(&dmsd_ops::set_colour, camera, level);
}
void dmsd_set_comb_filter(int camera, int, int on) {
    tell_every_driver(&dmsd_ops::set_comb_filter, camera, on);
}
void dmsd_set_flip(int camera, int on) {
    tell_every_driver(&dmsd_ops::set_flip, camera, on);
}
void dmsd_set_mirror(int camera, int on) {
    tell_every_driver(&dmsd_ops::set_mirror, camera, on);
}
void dmsd_set_white_balance(int camera, int mode) {
    tell_every_driver(&dmsd_ops::set_white_balance, camera, mode);
}
void dmsd_set_ae_mode(int camera, int mode) {
    tell_every_driver(&dmsd_ops::set_ae_mode, camera, mode);
}
void dmsd_set_ae_target(int camera, int target) {
    tell_every_driver(&dmsd_ops::set_ae_target, camera, target);
}
void dmsd_set_cam_local(int camera, int local) {
    tell_every_driver(&dmsd_ops::set_cam_local, camera, local);
}
