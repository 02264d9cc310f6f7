// Which disk devices become drives, where they are mounted, and how a blank one is prepared.
//
// A device is a row of a table ("DM0" mounts at "/mdd0"), or a RAM disk kept on NAND ("nandRAM0"
// mounts at "/nramd0"); the disk mount monitor (drives/diskmon) mounts what appears. Functions
// return 0 or minus an error number. For threads.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

enum drv_flags : std::uint32_t {
    DRV_PLAN_MASK = 0xff, // equal partitions; 0: none, the whole device
    DRV_PLAN_SYSTEM = 254,
    DRV_PLAN_AUTO = 255,
    DRV_FORMAT_ON_FAILURE = 0x10000, // the RAM disk comes up blank
    DRV_WHOLE_IF_REMOVABLE = 0x20000,
    DRV_GPT = 0x40000,
    DRV_LEAVE_ROOM = 0x80000, // 1 MiB before the first partition, where the drive's name is kept
};

struct drv_config {
    std::string device; // "DH0"
    std::string mount;  // "/hdd0"
    std::uint32_t flags;
};

// Registers the file systems, installs the RAM disk and starts the disk mount monitor. Called once.
void drives_init();
void drives_sysvars_init();

// For a device or one of its partitions; nothing when no drive is made of it.
std::optional<drv_config> drv_config_lookup(const std::string &device);
// Gives a disk ("DU0") another mount than its row of the table has; an empty one takes that back.
void drv_set_mount(const std::string &disk, const std::string &mount);
// "/C" for "/hdd0"; empty when the mount has no short name.
std::string drv_logname_lookup(const std::string &mount);

// Partitions as the row says, formats and mounts. Everything on the device is lost. The first
// error, though the other partitions are still prepared.
int format_and_mount(const std::string &device, const drv_config &config);
// Formats and mounts one device or partition. `label` names the volume.
int mkfs_and_mount(const std::string &device, const drv_config &config, const std::string &label);
// Mounts a device that holds a file system.
int mount_drive(const std::string &device, const drv_config &config);

// Adds what whoever mounts the application drive calls, each time: it may be another one, or
// formatted.
void drv_on_application_drive(void (*hook)());
void drv_application_drive_arrived(); // calls them

// "/hdd0" for "DH0" and "DH0A", "/hdd0b" for "DH0B".
std::string drv_mount_point(const std::string &device, const drv_config &config);

// Gives a RAM disk another size; it is empty afterwards.
bool config_ramdisk(int disk, std::uint32_t pages, std::uint32_t sectors_per_page);
// Its sectors, also told by the variable "ramdisk_size"; 0 when there is no such disk.
std::uint32_t drv_ramdisk_blocks(int disk);

// Whether there is such a drive ("mdd0"), which the role of the application drive needs.
bool drv_is_mounted(const std::string &drive);
// 0 when the drive ("mdd0") is mounted and answers.
int drv_root_ioctl(const char *drive);
// Gives the database and log drives that nobody chose the data drive's name.
void drv_default_log_drives();
// Names with or without separators; a null one leaves its role as it is.
void drv_set_role_drives(const char *data, const char *application, const char *temporary);
// Points the paths of the drives' roles ("/appdrive") at a mount that has them.
void setup_bootdata_lognames(const std::string &mount, const std::string &logical);

// How many record tasks the video configuration asks for, and for which domains.
struct record_plan {
    int tasks = 1;
    std::uint32_t domains = 1; // bit d - 1 for domain d
};
record_plan drv_record_plan();
// The file with the video configuration that was chosen; it may not be there.
std::string drv_vidcfg_path();
// The record domains of the realms that are configured, where there are some, decide instead.
void check_required_record_domains(const std::vector<int> &realm_domains);
