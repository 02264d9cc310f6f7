#include "board/hwconfig/hwconfig.h"

#include "platform/machine/machine.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <ctime>

namespace {

// 1.0 in the first two digits; bit 16 marks a development build.
constexpr std::uint32_t firmware_version = 0x1000'0000;

// When this file was compiled: a release is built from nothing.
std::tm build_time() {
    std::tm built{};
    strptime(__DATE__ " " __TIME__, "%b %d %Y %H:%M:%S", &built);
    return built;
}

} // namespace

hw_config_record hw_config{
    .version = version_date_str(firmware_version, "", "build", build_time()),
    .development_build = version_is_development(firmware_version),
};
std::atomic<int> safe_mode{SAFE_MODE_NONE};

int get_num_cameras() {
    return hw_config.camera_inputs;
}

void hw_config_detect() {
    hw_config.front_end = machine::front_end();
    hw_config.image_sensors = hw_config.front_end != "tw9910";
    hw_config.camera_inputs = machine::camera_inputs();
    hw_config.ip_cameras = machine::network_cameras();
    // Memory for their pictures on the way, coded and raw. The coprocessor sees no more of the
    // latter, and needs it only for cameras that somebody watches.
    constexpr int most_raw = 1400;
    hw_config.large_pool_size += std::uint64_t{8 << 20} * hw_config.ip_cameras;
    hw_config.disp_buff_alloc += std::min(100 * hw_config.ip_cameras, most_raw);
    hw_config.decoders = machine::decoders();
    hw_config.codecs =
        static_cast<int>(std::clamp<std::int64_t>(machine::number("board.codecs", 4), 1, 16));
    hw_config.ethernet_ports =
        static_cast<int>(std::clamp<std::int64_t>(machine::number("board.network_ports", 1), 0, 2));
    hw_config.drive_settle_seconds = static_cast<int>(machine::number("board.drive_settle", 5));
    hw_config.network_boot = machine::number("board.network_boot") != 0;
    hw_config.reserves_for_archives = machine::number("board.archive_reserve") != 0;
    hw_config.saves_forms_by_ftp = hw_config.network_boot;
    hw_config.ram_disk_pages = 16 << 10;
}

int hw_port_offset() {
    return machine::port_offset();
}

bool hw_has_new_card() {
    return machine::has_new_card();
}

void hw_card_is_ready() {
    machine::card_is_ready();
}

const char *safe_mode_name(int reason) {
    switch (reason) {
    case SAFE_MODE_REBOOTS: return "Reboot count";
    case SAFE_MODE_DISK: return "Disk Error";
    case SAFE_MODE_NO_CODECS: return "No codecs";
    case SAFE_MODE_USER: return "User";
    case SAFE_MODE_BOOT_LINK: return "Boot link";
    case SAFE_MODE_INIT: return "Init";
    case SAFE_MODE_CODEC_FAIL: return "Codec fail";
    case SAFE_MODE_CODEC_INCOMPATIBLE: return "Codec incompatible";
    case SAFE_MODE_USER_UPGRADE: return "User upgrade";
    case SAFE_MODE_APP_LOAD: return "App load failed";
    default: return "";
    }
}

std::string console_prompt() {
    constexpr std::size_t room = 62;
    const std::string &prompt = hw_config.console_prompt;
    const int reason = safe_mode;
    if (reason == SAFE_MODE_NONE) return prompt;
    return prompt.substr(0, std::min(prompt.find('>'), room)) + " (SAFE MODE " +
           safe_mode_name(reason) + ") > ";
}
