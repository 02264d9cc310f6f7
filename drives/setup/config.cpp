// The tables of drives: which device is mounted where, and the short names of the mounts.
#include "drives/setup/setup.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "fs/paths/paths.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <initializer_list>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace {

// The boards that a row is for, by their platform number.
constexpr unsigned platforms(std::initializer_list<int> numbers) {
    // Bit n stands for platform n, so {0, 2, 3} gives 1 + 4 + 8 = 13.
    unsigned mask = 0;
    for (const int number : numbers) mask |= 1U << number;
    return mask;
}
constexpr unsigned every_platform = 0x1ff;
constexpr unsigned with_usb = platforms({0, 1, 2, 3, 4, 5, 6});

bool is_for_this_board(unsigned mask) {
    const int platform = hw_config.platform;
    // A platform number outside 0 to 8 is treated as 0, so an unknown board gets the rows of
    // platform 0 instead of none, and the shift stays in range.
    return (mask & 1U << (platform >= 0 && platform <= 8 ? platform : 0)) != 0;
}

// Devices of one kind with consecutive numbers, mounted under consecutive numbers.
struct device_row {
    unsigned boards;
    const char *device;
    int first;
    int last;
    const char *mount;
    // Mount number of the device `first`; the others keep their distance to it. On platform 5 the
    // row of DH10 has first 10 and first_mount 2, so it mounts at "/hdd2".
    int first_mount;
    std::uint32_t flags;
};

// Taken together by format_and_mount: a removable medium is formatted as a whole, while a fixed
// disk is partitioned by its size, its first partition starting at 1 MiB from 16 MiB of capacity
// on.
constexpr std::uint32_t usb_flags = DRV_WHOLE_IF_REMOVABLE | DRV_LEAVE_ROOM | DRV_PLAN_AUTO;
// A count in the low byte of the flags: a partition table with one partition, unlike 0, which puts
// the file system straight on the device.
constexpr std::uint32_t one_partition = 1;

constexpr device_row device_rows[] = {
    {platforms({0, 2, 3, 4, 6}), "DH", 0, 19, "/hdd", 0, DRV_PLAN_AUTO},
    {platforms({1, 7, 8}), "DH", 0, 1, "/hdd", 0, DRV_PLAN_AUTO},
    {platforms({1}), "DH", 4, 19, "/hdd", 4, DRV_PLAN_AUTO},
    {platforms({5}), "DH", 0, 0, "/hdd", 0, DRV_PLAN_AUTO},
    {platforms({5}), "DH", 5, 5, "/hdd", 1, DRV_PLAN_AUTO},
    {platforms({5}), "DH", 10, 10, "/hdd", 2, DRV_PLAN_AUTO},
    {platforms({5}), "DH", 15, 15, "/hdd", 3, DRV_PLAN_AUTO},
    {platforms({5}), "DH", 20, 20, "/hdd", 4, DRV_PLAN_AUTO},
    {platforms({7, 8}), "DH", 5, 6, "/hdd", 5, DRV_PLAN_AUTO},
    {platforms({7, 8}), "DH", 10, 11, "/hdd", 10, DRV_PLAN_AUTO},
    {platforms({7}), "DH", 15, 16, "/hdd", 15, DRV_PLAN_AUTO},
    {platforms({0}), "DI", 0, 1, "/idd", 0, DRV_PLAN_AUTO},
    {every_platform, "DR", 0, 0, "/rdd", 0, DRV_FORMAT_ON_FAILURE},
    {with_usb, "DU", 0, 10, "/udd", 0, usb_flags},
    {platforms({4, 7}), "DS", 0, 6, "/sdd", 0, usb_flags},
    {with_usb, "DM", 0, 1, "/mdd", 0, one_partition},
    {platforms({0}), "DM", 10, 10, "/mdd", 10, one_partition},
    {every_platform, "DE", 0, 63, "/edd", 0, 0}, // partitions of shared disks
};

std::vector<drv_config> build_table() {
    std::vector<drv_config> table;
    for (const device_row &row : device_rows) {
        if (!is_for_this_board(row.boards)) continue;
        for (int number = row.first; number <= row.last; ++number)
            table.push_back({row.device + std::to_string(number),
                             row.mount + std::to_string(row.first_mount + number - row.first),
                             row.flags});
    }
    return table;
}

// Mounts with consecutive numbers and letters.
struct letter_row {
    unsigned boards;
    char letter;
    const char *mount;
    int first;
    int last;
};
constexpr letter_row letter_rows[] = {
    {every_platform, 'A', "/rdd", 0, 0},
    {platforms({0, 2, 3, 6}), 'C', "/hdd", 0, 19},
    {platforms({1, 7, 8}), 'C', "/hdd", 0, 1},
    {platforms({1}), 'C', "/hdd", 4, 5},
    {platforms({1}), 'I', "/hdd", 6, 19},
    {platforms({4}), 'C', "/hdd", 0, 2},
    {platforms({5}), 'C', "/hdd", 0, 4},
    {platforms({7, 8}), 'E', "/hdd", 5, 6},
    {platforms({7, 8}), 'G', "/hdd", 10, 11},
    {platforms({7}), 'I', "/hdd", 15, 16},
    {platforms({4, 7}), 'L', "/sdd", 0, 6},
    {with_usb, 'X', "/udd", 0, 1},
    {with_usb, 'W', "/mdd", 0, 0},
};

struct drive_role {
    const char *path;
    std::string drive;
};
std::vector<drive_role> drive_roles() {
    // Held until the names are copied into the result, so none is read while it changes and
    // callers go on without the lock.
    const sv_guard others_set_them;
    return {{"/appdrive", eeprom_boot.appdrive},   {"/ftpdrive", eeprom_boot.ftpdrive},
            {"/webdrive", eeprom_boot.webdrive},   {"/datadrive", eeprom_boot.datadrive},
            {"/tempdrive", eeprom_boot.tempdrive}, {"/pcappdrive", eeprom_boot.pcappdrive},
            {"/logdrive", eeprom_boot.logdrive},   {"/dbase_drive", eeprom_boot.dbasedrive}};
}

os_guarded<std::map<std::string, std::string>> &other_mounts() {
    static os_guarded<std::map<std::string, std::string>> mounts("DRV_MOUNTS");
    return mounts;
}

} // namespace

// Changes only what later lookups return; a mounted disk stays where it is. The name has to be
// spelled as in the table, since the map tells upper from lower case.
void drv_set_mount(const std::string &disk, const std::string &mount) {
    const auto mounts = other_mounts().lock();
    if (mount.empty())
        mounts->erase(disk);
    else
        (*mounts)[disk] = mount;
}

std::optional<drv_config> drv_config_lookup(const std::string &device) {
    // Built at the first call and kept, so hw_config has to hold the platform by then.
    static const std::vector<drv_config> table = build_table();
    std::string name = device;
    // A partition shares the row of its disk: "DH0B" is looked up as "DH0". One letter is taken
    // off at most.
    if (!name.empty() && std::isalpha(static_cast<unsigned char>(name.back())) != 0)
        name.pop_back();
    for (drv_config each : table) {
        if (stricmp(each.device, name) != 0) continue;
        const auto mounts = other_mounts().lock();
        if (const auto found = mounts->find(each.device); found != mounts->end())
            each.mount = found->second;
        return each;
    }
    // The second disk of a NAND device ends in a letter as a second partition does.
    constexpr std::string_view kept_on_nand = "RAM";
    // "nandRAM0" has "RAM" at 4, and what follows it, "0", gives "/nramd0". Flags of 0 mean that
    // such a disk is formatted as a whole.
    if (const std::size_t at = name.find(kept_on_nand); at != std::string::npos)
        return drv_config{name, "/nramd" + name.substr(at + kept_on_nand.size()), 0};
    return std::nullopt;
}

std::string drv_logname_lookup(const std::string &mount) {
    for (const letter_row &row : letter_rows) {
        if (!is_for_this_board(row.boards)) continue;
        // On platform 0 "/hdd3" gives 'C' + 3 - 0, which is "/F". The whole mount is compared, so
        // further partitions such as "/hdd3b" get no letter.
        for (int number = row.first; number <= row.last; ++number)
            if (stricmp(row.mount + std::to_string(number), mount) == 0)
                return std::string("/") + static_cast<char>(row.letter + number - row.first);
    }
    return {};
}

void setup_bootdata_lognames(const std::string &mount, const std::string &logical) {
    for (const drive_role &role : drive_roles()) {
        const std::string drive = "/" + role.drive;
        // A size of 1 is the slash alone, a role without a drive. A role may name its drive by
        // mount or by letter, but its path is pointed at the mount in both cases.
        if (drive.size() == 1 || (stricmp(drive, mount) != 0 && stricmp(drive, logical) != 0))
            continue;
        const int status = fs_set_logname(role.path, mount.c_str());
        if (status != 0)
            log_printf(LOG_DEBUG,
                       "DRIVES: setup_bootdata_lognames, failed to set logname %s = %s, %s\n",
                       role.path, mount.c_str(), os_error_text(-status));
    }
}

void drv_default_log_drives() {
    const auto set_default = [](char(&drive)[8], const char *name) {
        if (drive[0] != '\0') {
            log_printf(LOG_DEBUG, "DRIVES: %s = [%s]\n", name, drive);
            return;
        }
        log_printf(LOG_DEBUG, "DRIVES: %s not set, defaulting to data_drive\n", name);
        // All 8 bytes are copied, terminator included; when the data drive is empty too, the role
        // stays empty.
        std::memcpy(drive, eeprom_boot.datadrive, sizeof drive);
    };
    const sv_guard others_set_them;
    set_default(eeprom_boot.dbasedrive, "dbase_drive");
    set_default(eeprom_boot.logdrive, "log_drive");
    std::ranges::copy(eeprom_boot.dbasedrive, eeprom_boot_pending.dbasedrive);
    std::ranges::copy(eeprom_boot.logdrive, eeprom_boot_pending.logdrive);
    eeprom_write_boot(eeprom_boot);
}

void drv_set_role_drives(const char *data, const char *application, const char *temporary) {
    const auto set = [](char(eeprom_boot_data::*drive)[8], const char *name) {
        if (name == nullptr) return;
        std::string plain(name);
        // "/rdd0/" and "rdd0:" both become "rdd0", since the roles are kept without separators and
        // their readers put the slash in front.
        std::erase_if(plain, [](char c) { return c == '/' || c == '\\' || c == ':'; });
        for (eeprom_boot_data *each : {&eeprom_boot, &eeprom_boot_pending}) {
            // string::copy adds no terminator, so the field is cleared first and at most 7
            // characters are copied; longer names are cut.
            std::ranges::fill(each->*drive, '\0');
            plain.copy(each->*drive, sizeof(each->*drive) - 1);
        }
    };
    const sv_guard others_set_them;
    set(&eeprom_boot_data::datadrive, data);
    set(&eeprom_boot_data::appdrive, application);
    set(&eeprom_boot_data::tempdrive, temporary);
}
