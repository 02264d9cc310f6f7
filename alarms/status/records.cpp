// What status packets say of the unit, its cameras and its disks.
#include "alarms/status/internal.h"

#include "board/bootwords/bootwords.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "cameras/camfail/camfail.h"
#include "cameras/resolution/resolution.h"
#include "fs/api/api.h"
#include "platform/kernel/kernel.h"
#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"
#include "store/profiles/profiles.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>

namespace status {

namespace {

// A variable that can't be found reads as an empty text.
std::string setting(const char *name) {
    std::array<char, 64> text{};
    return find_sysvar_value(name, text.data(), text.size(), true) == 0 ? text.data() : "";
}

// The cameras that get records of their own and can fail. What sys_cam_mask has beyond them shows
// up in the status as CAM_MASKED.
mask64 cameras() {
    return sys_nonlive_cam_mask();
}

// Bit 0 is camera 1: a set with bits 0 and 2 gives 1 and 3.
std::vector<int> numbers_of(mask64 set) {
    std::vector<int> numbers;
    for (unsigned n = 0; n < 64; ++n)
        if (mask64_test_bit(set, n)) numbers.push_back(static_cast<int>(n) + 1);
    return numbers;
}

struct disk {
    std::string mount;
    std::uint64_t size;
};
// Takes mounts by the first four characters of their names, in either case, so "/HDD0" counts as
// "/hdd". A volume that doesn't tell its capacity is left out. Packets number disks by their place
// in this list, not by their mount.
std::vector<disk> disks() {
    std::vector<disk> found;
    for (const fs_mount_record &each : fs_get_mount_list()) {
        const std::string kind = str_lower_copy(std::string_view(each.mount_point).substr(0, 4));
        fs_volume_info info;
        if ((kind == "/hdd" || kind == "/mdd" || kind == "/udd") &&
            fs_control(each.mount_point.c_str(), FS_VOL_INFO, &info) == 0)
            found.push_back({each.mount_point, info.capacity});
    }
    return found;
}

bool has_drive_failed() {
    // Any bit from 8 to 15 means a failure: 0x0100 counts, 0x00ff doesn't.
    constexpr std::uint32_t failures = 0xff00;
    return (boot_word_read(BOOT_WORD_COUNTERS) & failures) != 0;
}

// Empty while the cameras still have time to start: with 30 seconds set, nothing fails before
// 30,000 ms have passed. After that, only cameras in cameras() can count.
mask64 failed_cameras() {
    const std::int64_t up_ms = kernel::now_ms() - kernel::first_ms();
    return up_ms < std::int64_t{1000} * seconds_for_cameras() ? 0 : camfail_get_mask() & cameras();
}

// ---------------------------------------------------------------- records

std::string unit_device() {
    // Tells the receiver whom a packet is about; the unit's record and its status both start with
    // it.
    return str_printf("DEV_TYPE=DVR\tDEV_ID=%d\t", device_id());
}

std::string unit_record() {
    // Versions are joined by semicolons, and the third one appears only on units that have a
    // framestore version.
    std::string versions = hw_config.version + ";" + setting("codec_version");
    if (const std::string framestore = setting("framestore_version"); !framestore.empty())
        versions += ";" + framestore;
    return unit_device() +
           str_printf("MANUF=QUORVANE\tSERIALNO=%s\tMODEL=%s\tFW_VER=%s\tFREE_TEXT=\t",
                      eeprom_boot.serial_number, hw_config.display_name.c_str(), versions.c_str());
}

std::string camera_device(int camera) {
    return str_printf("DEV_TYPE=CAMERA\tDEV_ID=%d\t", camera);
}

// The last letter tells the compression. A JPEG size of 20,480 gives "20KBJ" and an H.264 bit rate
// of 512,000 gives "512KBPSH"; whatever else is set ends in M. The index counts from 0.
std::string quality(int index) {
    const auto recorded = [index](int parameter) {
        return profile_get_record_param(parameter, index, 0);
    };
    switch (recorded(PROFILE_COMPRESSION)) {
    case PROFILE_JPEG: return str_printf("%dKBJ", recorded(PROFILE_JPEG_SIZE) / 1024);
    case PROFILE_H264: return str_printf("%dKBPSH", recorded(PROFILE_BIT_RATE) / 1000);
    default: return str_printf("%dKBPSM", recorded(PROFILE_BIT_RATE) / 1000);
    }
}

std::string camera_record(int camera) {
    // Cameras count from 1, the profile's parameters from 0; profile_record_interval takes the
    // camera's number itself.
    const int index = camera - 1;
    // In milliseconds. 40 gives a rate of 25, and 2000 gives 1, as slow recording mustn't look
    // like none. Zero is kept apart, as it can't be a divisor, and gives 0.
    const std::uint32_t interval = profile_record_interval(camera);
    const std::string size(
        imgrequest_resolution_name(profile_get_record_param(PROFILE_RESOLUTION, index, 0)));
    return camera_device(camera) +
           str_printf("PICT_SIZE=%s\tFRAME_RATE=%u\tQUALITY=%s\tFW_VER=%s;%s\t", size.c_str(),
                      interval != 0 ? std::max(1000 / interval, 1U) : 0, quality(index).c_str(),
                      hw_config.version.c_str(), setting("codec_version").c_str());
}

std::string disk_record(int number, const disk &of) {
    // Decimal, as disks are sold: 500,107,862,016 bytes become "500.1GB".
    constexpr double gigabyte = 1e9;
    return str_printf("DEV_TYPE=DISK\tDEV_ID=%d\tDISK_SIZE=%.1fGB\t", number,
                      static_cast<double>(of.size) / gigabyte);
}

// Unit 1 with cameras 1 and 2 and one disk has a DEV_CNT of 4, the unit included, and the list
// "DVR;1;CAMERA;1;CAMERA;2;DISK;1;". The list is a single pair, so its one tab comes at the very
// end.
std::string system_record() {
    const auto all_cameras = numbers_of(cameras());
    const std::size_t all_disks = disks().size();
    std::string text = str_printf("SYSTEM_NAME=DVR%d\tDEV_CNT=%zu\tDEV_LIST=", device_id(),
                                  1 + all_cameras.size() + all_disks);
    text += str_printf("DVR;%d;", device_id());
    for (const int camera : all_cameras) text += str_printf("CAMERA;%d;", camera);
    for (std::size_t n = 1; n <= all_disks; ++n) text += str_printf("DISK;%zu;", n);
    return text + '\t';
}

std::vector<std::string> status_records() {
    // In the order of the enum fault, whose value is the index.
    constexpr std::array names = {"NOFAULT", "MINOR", "MAJOR"};
    const std::string worst = names.at(static_cast<std::size_t>(worst_fault()));
    // The unit's own record comes first and carries the worst fault of all, so a failed camera
    // makes it MINOR too. Failed cameras follow, then masked ones; cameras that work get no record
    // here.
    std::vector<std::string> all{unit_device() + "DEV_STATUS=" + worst + "\t" +
                                 (has_drive_failed() ? "DEV_STATUS_TEXT=DISK_FAIL\t" : "")};
    for (const int camera : numbers_of(failed_cameras()))
        all.push_back(camera_device(camera) + "DEV_STATUS=MINOR\tDEV_STATUS_TEXT=CAM_FAIL\t");
    for (const int camera : numbers_of(sys_cam_mask() & ~cameras()))
        all.push_back(camera_device(camera) + "DEV_STATUS=NOFAULT\tDEV_STATUS_TEXT=CAM_MASKED\t");
    return all;
}

} // namespace

// Upper and lower case are the same. Null means that there is no such message, which callers must
// check.
const message_name *find_message(std::string_view name) {
    const auto *const found = std::ranges::find_if(
        messages, [name](const message_name &each) { return stricmp(name, each.name) == 0; });
    return found != std::end(messages) ? found : nullptr;
}

// System and unit give exactly one text each and the status at least one. Cameras and disks may
// give none, and then nothing is sent.
std::vector<std::string> records(message what) {
    std::vector<std::string> all;
    switch (what) {
    case message::system: return {system_record()};
    case message::unit: return {unit_record()};
    case message::status: return status_records();
    case message::cameras:
        for (const int camera : numbers_of(cameras())) all.push_back(camera_record(camera));
        break;
    case message::disks:
        // The number comes from what is already in the list, so the first disk is 1.
        for (const disk &each : disks())
            all.push_back(disk_record(static_cast<int>(all.size()) + 1, each));
    }
    return all;
}

fault worst_fault() {
    // Asked first, since a failed drive outweighs whatever the cameras do.
    if (has_drive_failed()) return fault::major;
    return failed_cameras() != 0 ? fault::minor : fault::none;
}

} // namespace status
