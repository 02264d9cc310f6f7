// The drives' system variables, the RAM disk's size and the choice of the video configuration.
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "drives/alloc/alloc.h"
#include "drives/manager/manager.h"
#include "drives/setup/setup.h"
#include "drives/setup/vidcfg.h"
#include "fs/api/api.h"
#include "fs/partitions/partitions.h"
#include "fs/posix/descriptor.h"
#include "fs/posix/posix.h"
#include "fs/ramdisk/ramdisk.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"
#include "sysvars/forms/forms.h"
#include "sysvars/pending/pending.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include <unistd.h>

namespace {

// Counts the entry "default" too, so at most 255 files are listed.
constexpr std::size_t most_vidcfgs = 256;
constexpr std::uint32_t sector = 512;

char default_file_name[33];
char video_disk_config[32];
sv_word video_record_tasks{1};
sv_word vidcfg_files{1};
// In KiB, one for each RAM disk. drv_ramdisk_blocks overwrites it with the real size, so a chosen
// value has to be read before that call.
std::array<sv_word, 2> ramdisk_kib;
// Set from the video configuration by drives_sysvars_init and replaced by
// check_required_record_domains, which therefore has to come second.
record_plan plan;

const char *no_text() {
    return "";
}

char application_drive[8]; // the chosen one; the unit may work with another until it starts anew

// Without its application drive the unit has neither accounts nor settings, and its next start
// waits for it in vain. The other roles may name a drive that comes later.
void choose_application_drive(const sv_change &) {
    if (drv_choose_application(application_drive)) return;
    // The variable already holds the refused name, so the one that counts is put back before the
    // refusal: the network boot drive, or the drive pending for the next start.
    strncpy_term(application_drive,
                 hw_config.network_boot ? network_boot_drive : eeprom_boot_pending.appdrive);
    sv_refuse();
}

// Old settings name the size that the disk had then, though nobody chose it: too little for the
// pictures of a few mails.
constexpr std::uint32_t old_ramdisk_kib = 32;

// All of it may be taken from the machine's memory.
void limit_ramdisk(const sv_change &change) {
    const std::uint64_t memory_kib =
        std::uint64_t(sysconf(_SC_PHYS_PAGES)) * std::uint64_t(sysconf(_SC_PAGESIZE)) / 1024;
    sv_word &size = ramdisk_kib.at(static_cast<std::size_t>(change.index));
    // ram_disk_pages can stand for KiB because drives_init makes pages of 2 sectors of 512 bytes,
    // which is 1 KiB each.
    if (size == old_ramdisk_kib) size = hw_config.ram_disk_pages;
    // With 65536 KiB of memory a larger size is cut to 16384.
    size = static_cast<std::uint32_t>(std::min<std::uint64_t>(size, memory_kib / 4));
}

void register_drives() {
    constexpr int role = SV_STRING | SV_NO_STORE;
    constexpr int size = 8;
    // app_drive gets a buffer of its own, since mount_drive and etc_path go on using
    // eeprom_boot.appdrive as the drive in use. The other roles are shown straight from
    // eeprom_boot.
    strncpy_term(application_drive, eeprom_boot.appdrive);
    const sv_definition table[] = {
        {"default_file_name", SV_STRING | SV_NO_STORE | SV_READ_ONLY, default_file_name,
         sizeof default_file_name, 1, nullptr, "Always empty; clients ask for it"},
        {"app_drive", role, application_drive, size, 1, choose_application_drive,
         "Drive of the application; it has to be there. One without settings gets the unit's, with "
         "the accounts, and is in use from then on; another one holds from the next start on"},
        {"data_drive", role, eeprom_boot.datadrive, size, 1, pending_store_variable,
         "Drive of the recordings"},
        {"pc_app_drive", role, eeprom_boot.pcappdrive, size, 1, pending_store_variable,
         "Drive of the PC applications"},
        {"log_drive", role, eeprom_boot.logdrive, size, 1, pending_store_variable,
         "Drive of the log files"},
        {"dbase_drive", role, eeprom_boot.dbasedrive, size, 1, pending_store_variable,
         "Drive of the event database"},
        {"ftp_drive", role, eeprom_boot.ftpdrive, size, 1, pending_store_variable,
         "Drive that FTP users see"},
        {"nvr_drive", role, eeprom_boot.nvrdrive, size, 1, pending_store_variable,
         "Drive of the flash"},
        {"web_drive", role, eeprom_boot.webdrive, size, 1, pending_store_variable,
         "Drive of the web pages"},
        {"disk_string", SV_F_STRING | SV_READ_ONLY, sv_function(no_text), 0, 1, nullptr,
         "Always empty; clients ask for it"},
        {"ramdisk_size", SV_UNSIGNED | SV_INDEXED, ramdisk_kib.data(), 4, 2, limit_ramdisk,
         "Size of the RAM disks in KiB, up to a quarter of the memory; 0 and 32 leave them as the "
         "board has them"},
        {"video_disk_config", SV_STRING, video_disk_config, sizeof video_disk_config, 1, nullptr,
         "Name of the video configuration in etc/vidcfg"},
    };
    sv_register(SV_DISK, table);
}

std::string etc_path(const std::string &name) {
    return path_join(eeprom_boot.appdrive, "/etc/" + name);
}

// "default" first, then what lies in etc/vidcfg, by name.
std::vector<vidcfg> list_vidcfgs() {
    std::vector<vidcfg> found;
    const std::string folder = etc_path("vidcfg");
    if (posix::open_directory listing(folder); listing) {
        while (const posix::dir_entry *entry = listing.next()) {
            const std::string name = entry->name;
            // Asking for more than 4 characters leaves out a file that is called just ".ini".
            const bool wanted = (entry->mode & posix::MODE_REG) != 0 && name.size() > 4 &&
                                stricmp(path_get_extension(name), "ini") == 0 &&
                                stricmp(name, "domain_mask.ini") != 0;
            if (wanted && found.size() + 1 < most_vidcfgs)
                found.push_back(vidcfg_read(folder + "/" + name));
        }
    }
    log_printf(LOG_DEBUG, "DRIVES: found %zu vidcfg ini files\n", found.size());
    // Sorted before "default" is put in, which keeps that one first whatever the files are called.
    std::sort(found.begin(), found.end(),
              [](const vidcfg &a, const vidcfg &b) { return a.name < b.name; });
    found.insert(found.begin(), {"default", "Default Video Disk Configuration", {}});
    return found;
}

void register_vidcfgs(const std::vector<vidcfg> &list) {
    const int count = static_cast<int>(list.size());
    constexpr int flags = SV_NO_STORE | SV_READ_ONLY;
    char **names =
        sv_create_string_array(SV_DISK, "vidcfg_name", count, 32, flags, nullptr, nullptr,
                               "Names of the video configurations in etc/vidcfg");
    char **texts = sv_create_string_array(SV_DISK, "vidcfg_desc", count, 132, flags, nullptr,
                                          nullptr, "What each video configuration says of itself");
    // If either array is missing, the count is not registered either, so vidcfg_files does not
    // promise names that are not there.
    if (names == nullptr || texts == nullptr) return;
    for (std::size_t i = 0; i < list.size(); ++i) {
        // string::copy writes no terminator: the last byte of each slot is left alone and has to
        // be zero already. Longer texts are cut.
        list[i].name.copy(names[i], 31);
        list[i].description.copy(texts[i], 131);
    }
    vidcfg_files = static_cast<std::uint32_t>(count);
    const sv_definition table[] = {
        {"vidcfg_files", SV_UNSIGNED | flags, &vidcfg_files, 4, 1, nullptr,
         "Video configurations in etc/vidcfg"},
        {"video_record_tasks", SV_UNSIGNED | SV_READ_ONLY, &video_record_tasks, 4, 1, nullptr,
         "Tasks that record, as the video configuration says"},
    };
    sv_register(SV_DISK, table);
}

} // namespace

bool drv_is_mounted(const std::string &drive) {
    const std::string mount = "/" + drive;
    return std::ranges::any_of(fs_get_mount_list(), [&](const fs_mount_record &each) {
        // Mounts without a device, such as "/DEVICE", are no drives.
        return !each.device.empty() && stricmp(each.mount_point, mount) == 0;
    });
}

std::string drv_vidcfg_path() {
    const std::string named = etc_path("vidcfg/" + std::string(video_disk_config) + ".ini");
    if (video_disk_config[0] != '\0' && !fs_is_missing(named.c_str())) return named;
    if (video_disk_config[0] != '\0')
        log_printf(LOG_DEBUG, "RECORD: config file %s not found, using default\n", named.c_str());
    return etc_path("vidcfg.ini");
}

void drives_sysvars_init() {
    register_drives();
    drive_mgr_settings_init();
    register_vidcfgs(list_vidcfgs());
    // The stored values have to be loaded before the path is made, as video_disk_config is part of
    // it, and before the chosen size of the RAM disk is compared.
    for (const char *name : {"ramdisk_size", "video_disk_config"}) sv_load_specific(0, name);
    const std::string path = drv_vidcfg_path();
    log_printf(LOG_DEBUG, "DRIVES: using video configuration %s\n", path.c_str());
    plan = vidcfg_read(path).plan;
    video_record_tasks = static_cast<std::uint32_t>(plan.tasks);
    log_printf(LOG_DEBUG, "DRIVES: video configuration specifies %d record tasks\n", plan.tasks);
    // Taken out first, because drv_ramdisk_blocks below replaces ramdisk_kib[0] by the size that
    // the disk has.
    const std::uint32_t chosen = ramdisk_kib[0];
    // Two sectors are 1 KiB: 2048 blocks match a choice of 1024.
    const bool has_that_size = drv_ramdisk_blocks(0) / 2 == chosen;
    const bool is_in_use = hw_config.network_boot; // it holds the settings
    // A resize empties the disk, so it is done only for a size that was chosen and differs.
    // Otherwise the variable goes on showing the size that drv_ramdisk_blocks found.
    if (chosen == 0 || has_that_size || is_in_use) return;
    config_ramdisk(0, chosen, 2);
    // Put back, since the comparison above has replaced it by the former size.
    ramdisk_kib[0] = chosen;
}

record_plan drv_record_plan() {
    return plan;
}

void check_required_record_domains(const std::vector<int> &realm_domains) {
    // Starts from zero and not from the defaults of record_plan, which already count one task for
    // domain 1.
    record_plan required{0, 0};
    for (const int domain : realm_domains) {
        // The mask has room for domains 1 to 32; other numbers are ignored, and a domain that
        // comes again is not counted twice. {1, 3, 3, 40} gives two tasks and the mask 1 + 4 = 5.
        if (domain < 1 || domain > 32) continue;
        const std::uint32_t bit = std::uint32_t{1} << (domain - 1);
        if ((required.domains & bit) == 0) ++required.tasks;
        required.domains |= bit;
    }
    log_printf(LOG_DEBUG,
               "DRIVES: check_required_record_domains() n_realms = %zu, domain_count = %d, "
               "domain_mask = %u\n",
               realm_domains.size(), required.tasks, required.domains);
    // Without a usable domain the plan so far stays.
    if (required.tasks != 0) plan = required;
}

// Asks the device and not the variable, and stores the answer in ramdisk_kib on the way: a disk of
// 1 MiB gives 2048 sectors and sets 1024 KiB. A disk that cannot be opened or asked gives 0 and
// leaves the variable alone.
std::uint32_t drv_ramdisk_blocks(int disk) {
    if (disk < 0 || disk >= static_cast<int>(ramdisk_kib.size())) return 0;
    dte *device = fs_device_open(("DR" + std::to_string(disk)).c_str());
    if (device == nullptr) return 0;
    fs_media_info media;
    const int status = fs_device_ioctl(device, FS_DEV_MEDIA, &media);
    fs_device_close(device);
    if (status != 0) return 0;
    ramdisk_kib[static_cast<std::size_t>(disk)] = static_cast<std::uint32_t>(media.capacity / 1024);
    return static_cast<std::uint32_t>(media.capacity / sector);
}

// The mounts and then the partitions have to be let go before the size changes under them.
// Formatting follows only a resize that worked; after a failed one the disk stays unmounted. As
// formatting ends in mount_drive, the hooks of the application drive run again when the RAM disk
// has that role.
bool config_ramdisk(int disk, std::uint32_t pages, std::uint32_t sectors_per_page) {
    log_printf(LOG_DEBUG, "DRIVES: config_ramdisk, driveno %d, npages = %u, page_size = %u\n", disk,
               pages, sectors_per_page);
    const std::string name = "DR" + std::to_string(disk);
    const auto config = drv_config_lookup(name);
    if (!config) {
        log_printf(LOG_DEBUG, "DRIVES: Device %s, no formatting info\r\n", name.c_str());
        return false;
    }
    // The star takes in the mounts of partitions too, such as one of "DR0A".
    for (const fs_mount_record &each : fs_get_mount_list((name + "*").c_str()))
        fs_umount(each.mount_point.c_str());
    unload_partitions(name.c_str());
    dte *device = fs_device_open(name.c_str());
    if (device == nullptr) return false;
    ram_disk_size size{pages, sectors_per_page * sector};
    const int status = fs_device_ioctl(device, FS_RAM_RESIZE, &size);
    fs_device_close(device);
    return status == 0 && format_and_mount(name, *config) == 0;
}
