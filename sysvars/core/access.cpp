#include "board/eeprom/eeprom.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"

#include <algorithm>

namespace {

std::atomic<const sys_recording_calls *> recording{nullptr};
std::atomic<const sys_network_calls *> network{nullptr};

// The service's own, or calls that do nothing.
template <typename Calls> const Calls &installed(const std::atomic<const Calls *> &service) {
    static constexpr Calls none;
    const Calls *calls = service;
    return calls != nullptr ? *calls : none;
}

bool is_camera(int camera) {
    return camera >= 0 && camera < most_cameras;
}

bool test_bit(const sv_mask &mask, int bit) {
    return (mask.get() >> bit & 1) != 0;
}

void set_bit(sv_mask &mask, int bit, bool on) {
    sv_word &word = mask.words[static_cast<std::size_t>(bit / 32)];
    const std::uint32_t flag = 1U << bit % 32;
    on ? word.fetch_or(flag) : word.fetch_and(~flag);
}

void set_level(per_camera &levels, int camera, std::uint32_t level) {
    if (is_camera(camera)) levels[static_cast<std::size_t>(camera)] = level;
}

sv_mask flat_cameras; // those whose picture had too little contrast at the last look

} // namespace

// ---------------------------------------------------------------- the unit

std::int32_t sys_utc_offset() {
    return safe_config.utc_offset;
}

const char *sys_unit_name() {
    return safe_config.unit_name;
}

const char *sys_locale() {
    return safe_config.locale;
}

std::string sys_picture_path(std::string_view name) {
    const sv_guard texts;
    return "/" + std::string(eeprom_boot.appdrive) + "/" + safe_config.webpages + "/images/" +
           std::string(name);
}

void sys_state_bit_set(int bit, bool on) {
    const std::uint32_t flag = 1U << (bit & 15);
    on ? safe_config.state_bits.fetch_or(flag) : safe_config.state_bits.fetch_and(~flag);
}

// ---------------------------------------------------------------- cameras

int sys_camera_count() {
    return std::clamp(hw_config.cameras, 0, most_cameras);
}

const char *sys_camera_title(int camera) {
    return is_camera(camera) ? safe_config.camera_titles[camera] : "";
}

void sys_second_cam_mask_set(int camera, bool on) {
    if (is_camera(camera)) set_bit(safe_config.second_cameras, camera, on);
}

void sys_set_light_level(int camera, std::uint32_t level) {
    set_level(safe_config.light_level, camera, level);
}

void sys_set_contrast_level(int camera, std::uint32_t level) {
    set_level(safe_config.contrast_level, camera, level);
}

bool sys_is_low_contrast(int camera) {
    if (!is_camera(camera) || !test_bit(safe_config.low_contrast_detect, camera)) return false;
    const auto index = static_cast<std::size_t>(camera);
    return safe_config.low_contrast_level[index] >= safe_config.contrast_level[index];
}

int sys_update_low_contrast(int camera) {
    if (!is_camera(camera)) return 0;
    const bool is_flat = sys_is_low_contrast(camera);
    if (test_bit(flat_cameras, camera) == is_flat) return 0;
    set_bit(flat_cameras, camera, is_flat);
    return 1;
}

void sys_set_cam_mask(std::uint64_t cameras, int kind) {
    if (kind == SYS_TIMER_RECORDING) safe_config.timer_recording.set(cameras);
    if (kind == SYS_SECOND_RECORDING) safe_config.second_recording.set(cameras);
    installed(recording).evaluate_cameras();
}

void sys_set_recording_calls(const sys_recording_calls *calls) {
    recording = calls;
}

int sys_cam_record_mode(int camera) {
    return installed(recording).record_mode(camera);
}

int sys_timer_rec_active(int camera) {
    return installed(recording).timer_active(camera);
}

int sys_timer_record_mode(int camera) {
    return installed(recording).timer_mode(camera);
}

// ---------------------------------------------------------------- sending

std::uint32_t sys_tx_rate(int port) {
    if (port == 0) return 0;
    return port == 2 ? safe_config.tx_rate_eth1 : safe_config.tx_rate;
}

std::uint32_t sys_tx_image_buffers(int port) {
    if (port == 0) return 3;
    return port == 2 ? safe_config.tx_image_buffers_eth1 : safe_config.tx_image_buffers;
}

void sys_set_network_calls(const sys_network_calls *calls) {
    network = calls;
}

int sys_mtu_set(int eth, std::uint32_t mtu) {
    if (mtu > 1500) mtu = 1500;
    if (mtu < 68) mtu = 1436; // no interface may have less
    const int status = installed(network).set_mtu(eth == 0 ? "eth0" : "eth1", mtu);
    if (status == 0) safe_config.mtu[eth == 0 ? 0 : 1] = mtu;
    return status;
}

std::uint32_t sys_mtu(int eth) {
    const int mtu = installed(network).get_mtu(eth == 0 ? "eth0" : "eth1");
    if (mtu >= 0) return static_cast<std::uint32_t>(mtu);
    log_printf(LOG_ERROR, "SAFE: error getting MTU for Eth%d: %d/%s\n", eth, os_error(),
               os_error_text(os_error()));
    return 0;
}

void sys_retransmit_time_set(std::uint32_t ms) {
    safe_config.retransmit_ticks = ms / os_ms_per_tick();
}

std::uint32_t sys_retransmit_time() {
    return safe_config.retransmit_ticks * os_ms_per_tick();
}
