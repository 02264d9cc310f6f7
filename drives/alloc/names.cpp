// The names of USB drives. Each carries its own in the room before its first partition, together
// with the serial number of the unit to which it belongs: "K01234567_udd3".
#include "drives/alloc/internal.h"

#include "board/eeprom/eeprom.h"
#include "fs/api/api.h"
#include "fs/devices/devices.h"
#include "fs/partitions/partitions.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdlib>

namespace {

constexpr std::size_t longest_text = 100;
constexpr int least_room = 100; // blocks

std::string printable(std::string_view text) {
    std::string result;
    for (const char each : text)
        if (each > ' ' && each <= '~') result += each;
    return result.substr(0, 22);
}

// The block that holds the text.
struct text_place {
    fs_open_device disk;
    std::int64_t offset = 0;
    std::size_t size = 0;
};

int find_place(const std::string &disk, text_place *place) {
    partition_info table;
    if (const int status = read_partitions(disk.c_str(), &table); status != 0) return status;
    int status = 0;
    place->disk.reset(fs_device_open(disk.c_str(), &status));
    if (place->disk == nullptr) return status;
    fs_media_info media;
    status = fs_device_ioctl(place->disk.get(), FS_DEV_MEDIA, &media);
    if (status != 0) return status;
    if (table.hole_size < std::int64_t{least_room} * media.block_size) return -OS_EBADFORMAT;
    place->offset = table.hole_start;
    place->size = media.block_size;
    return 0;
}

std::string read_text(const std::string &disk) {
    text_place place;
    if (find_place(disk, &place) != 0) return {};
    std::string text(place.size, '\0');
    if (fs_device_read(place.disk.get(), place.offset, text.size(), text.data()) !=
        static_cast<std::int64_t>(text.size()))
        return {};
    text.resize(std::min(text.find('\0'), longest_text));
    const bool is_text =
        std::ranges::all_of(text, [](char each) { return each >= ' ' && each <= '~'; });
    return is_text ? text : std::string();
}

} // namespace

// Boards that come without a number have that of their unit.
std::string serial_number() {
    for (const char *each : {eeprom_cal.pcb_serial, eeprom_cal.machine_serial})
        if (const std::string number = printable(each); !number.empty()) return number;
    return std::string(no_number);
}

std::string whole_drive(std::string mount) {
    if (!mount.empty() && std::isalpha(static_cast<unsigned char>(mount.back())) != 0)
        mount.pop_back();
    return str_lower_copy(mount);
}

bool is_drive_name(const std::string &mount) {
    constexpr std::array kinds{"/hdd", "/mdd", "/idd", "/edd", "/udd"};
    constexpr std::size_t kind_length = 4;
    std::string number = str_lower_copy(mount);
    bool is_known = false;
    for (const char *kind : kinds) is_known = is_known || number.starts_with(kind);
    if (!is_known) return false;
    number.erase(0, kind_length);
    if (!number.empty() && std::isalpha(static_cast<unsigned char>(number.back())) != 0)
        number.pop_back();
    return str_is_digits(number) && number.size() <= 2;
}

bool is_usb_name(const std::string &mount) {
    constexpr std::string_view kind = "/udd";
    const std::string drive = whole_drive(mount);
    if (!drive.starts_with(kind)) return false;
    const std::string number = drive.substr(kind.size());
    return str_is_digits(number) && number.size() <= 2 && std::atoi(number.c_str()) < 16 &&
           number == std::to_string(std::atoi(number.c_str()));
}

std::string usb_disk_at(const std::string &mount) {
    constexpr std::string_view usb = "DU";
    for (const fs_mount_record &each : fs_get_mount_list()) {
        char disk[os_name_size] = {};
        if (stricmp(each.mount_point, mount) == 0 && each.device.starts_with(usb) &&
            fs_get_phys_devname(each.device.c_str(), disk) == 0)
            return disk;
    }
    return {};
}

stick_name read_stick_name(const std::string &disk) {
    const std::string text = read_text(disk);
    const std::size_t end = std::min(text.rfind('_'), text.size());
    const std::string mount = "/" + text.substr(std::min(end + 1, text.size()));
    if (end == 0 || !is_usb_name(mount) || whole_drive(mount) != mount) return {};
    return {text.substr(0, end), mount};
}

std::string read_drive_name(const std::string &disk) {
    const stick_name found = read_stick_name(disk);
    return found.number == serial_number() ? found.mount : "";
}

int write_stick_name(const std::string &disk, const stick_name &name) {
    text_place place;
    if (const int status = find_place(disk, &place); status != 0) return status;
    const std::string text = name.mount.empty() ? "" : name.number + "_" + name.mount.substr(1);
    std::string block = text;
    block.resize(place.size);
    const std::int64_t written =
        fs_device_write(place.disk.get(), place.offset, block.size(), block.data());
    if (written != static_cast<std::int64_t>(block.size()))
        return written < 0 ? static_cast<int>(written) : -OS_EIO;
    if (const int status = fs_device_ioctl(place.disk.get(), FS_DEV_SYNC); status != 0)
        return status;
    if (read_text(disk) != text) return -OS_EIO;
    log_printf(LOG_DEBUG, "DRV_ALLOC: wrote config string {%s} to device %s\n", text.c_str(),
               disk.c_str());
    return 0;
}
