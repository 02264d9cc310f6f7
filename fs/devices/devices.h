// The device table: every disk, card, RAM disk, partition and optical drive of the unit by its name
// ("DM0", "DH0", "DR0"). Drivers install devices, everybody else opens them by name.
//
// For threads. Every function of this layer and of its drivers returns 0, a count or a handle, or
// minus an error number of runtime/threads/errors.h: `return -OS_EIO;`.
#pragma once

#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct dte;

// ---------------------------------------------------------------- control codes

// The codes name themselves: bits 31 and 30 say that a record comes out or goes in, 29 that there
// is none; then the record's length on the wire, its group and number. Records are passed as the
// types named here.
enum fs_device_code : std::uint32_t {
    FS_DEV_READY = 0x20000001, // -OS_ENXIO when the device doesn't answer
    // What the device was given is on the medium afterwards; of a RAM disk kept on NAND within ten
    // seconds, as a whole.
    FS_DEV_FLUSH = 0x20001000,
    FS_DEV_SYNC = 0x20001001, // at once, before an unmount
    FS_DEV_STANDBY = 0x2000100E,
    FS_DEV_WAKE = 0x2000100F,
    FS_DEV_SET_WINDOW = 0x4010100C, // fs_window
    FS_DEV_GET_WINDOW = 0x8010100D, // fs_window
    FS_DEV_MEDIA = 0x801C100B,      // fs_media_info; every block driver answers it
    FS_DEV_IDENTITY = 0x807C0000,   // fs_device_identity
    FS_DEV_GEOMETRY = 0x80142000,   // fs_geometry; optional, see fs_device_get_geometry
    FS_DEV_DIAGNOSE = 0xC10C0021,   // fs_diagnosis; optional

    // Disks that watch themselves.
    FS_DEV_ACTIVITY = 0x20001013,    // answers 1 when it was used since the last call
    FS_DEV_CHECK = 0x20001014,       // -OS_EINVAL: it expects to fail
    FS_DEV_SMART = 0xC2082100,       // fs_smart_data; -OS_EACCES on a disk that has none
    FS_DEV_QUIRKS = 0x800C0002,      // fs_device_quirks, found by trying
    FS_DEV_ENCLOSURE_C = 0x20000005, // answers its temperature

    // Disks in the network keep a text that every unit sees: std::string, up to 1024 bytes.
    FS_DEV_READ_CONFIG = 0x8404A200,
    FS_DEV_WRITE_CONFIG = 0x4404A201,

    // Disc writers.
    FS_CD_LOCK = 0x20001010, // the door
    FS_CD_UNLOCK = 0x20001011,
    FS_CD_EJECT = 0x20001012,
    FS_CD_CALIBRATE = 0x20003002,
    FS_CD_ERASE = 0x40043004,            // std::uint32_t: nonzero for the whole disc
    FS_CD_SET_SPEED = 0xC0043001,        // fs_disc_speed, in multiples of a CD's; 0 keeps it
    FS_CD_WRITE_PARAMETERS = 0x40383003, // std::array<std::uint8_t, 56>
    FS_CD_CUE_SHEET = 0x44043000,        // std::vector<std::uint8_t>
    FS_CD_BUFFER = 0x80083005,           // fs_disc_buffer
    FS_CD_RESERVE = 0x40043006,          // std::uint32_t, sectors
    FS_CD_CLOSE = 0x40043007,            // fs_disc_track
    FS_CD_TIME_STAMP = 0x40243008,       // std::tm

    // Managed NAND devices.
    FS_NAND_FORMAT = 0x801C1019,   // fs_nand_format
    FS_NAND_VERSIONS = 0xC10C101A, // fs_nand_versions

    // Answered by the table itself.
    FS_DEV_SUSPEND_WRITES = 0x40040012,   // std::uint32_t: nonzero once more, zero once less
    FS_DEV_WRITES_SUSPENDED = 0x80040013, // std::uint32_t
    FS_DEV_SET_SETTING = 0x40180014,      // fs_device_setting
    FS_DEV_GET_SETTING = 0xC0180015,      // fs_device_setting
    FS_DEV_DROP_SETTING = 0x40180016,     // fs_device_setting
};

// The part of the medium that a device shows, in bytes. {0, 0} is the whole of a disk and nothing
// of a partition.
struct fs_window {
    std::int64_t start = 0;
    std::int64_t length = 0;
};

enum fs_media_flags : std::uint32_t {
    FS_MEDIA_REMOVABLE = 0x1,
    FS_MEDIA_PRESENT = 0x2,
    FS_MEDIA_WRITE_PROTECTED = 0x8,
    FS_MEDIA_BLANK = 0x10,
    FS_MEDIA_ERASABLE = 0x20,
    FS_MEDIA_READABLE = 0x10000000,
    FS_MEDIA_WRITABLE = 0x20000000,
};

struct fs_media_info {
    std::uint64_t capacity = 0; // bytes; the window's length where one is set
    std::uint32_t block_size = 0;
    std::uint32_t alignment = 0;  // preferred, in bytes
    std::uint32_t flags = 0;      // fs_media_flags
    std::uint16_t changes = 0;    // another number means that the medium was changed
    std::uint16_t disc_class = 0; // 16 CD, 17 DVD
    std::uint16_t disc_kind = 0;
};

struct fs_device_identity { // as scripts read it
    std::uint32_t type = 0;
    std::uint16_t unit = 0;
    std::uint16_t unused = 0;
    char vendor[13] = {};
    char product[41] = {};
    char revision[9] = {};
    char serial[21] = {};
    char reserved[32] = {};
};
static_assert(offsetof(fs_device_identity, serial) == 71 && sizeof(fs_device_identity) == 124);

struct fs_geometry {
    std::uint64_t size = 0; // of the whole cylinders
    std::uint32_t block_size = 0;
    std::uint16_t heads = 0;
    std::uint16_t sectors = 0; // per track
    std::uint16_t cylinders = 0;
    std::uint8_t media_descriptor = 0; // 0xF0 removable, 0xF8 fixed
};

using fs_smart_data = std::array<std::uint8_t, 512>;
struct fs_device_quirks {
    std::uint32_t type = 0; // of the device, as the quirks are kept for it
    std::uint32_t quirks = 0;
};

struct fs_disc_speed {
    std::uint16_t read = 0;
    std::uint16_t write = 0;
};
struct fs_disc_buffer {
    std::uint32_t size = 0; // bytes
    std::uint32_t free = 0;
};
struct fs_disc_track {
    bool whole_session = false;
    std::uint16_t track = 0;
};

// A driver's own tests, which tell what they find on a console. Test 0 lists them.
enum fs_diagnosis_result : int { FS_DIAGNOSIS_GOOD, FS_DIAGNOSIS_WARNING, FS_DIAGNOSIS_FAULT };
struct fs_diagnosis {
    int test = 0;
    std::FILE *output = nullptr;
    int result = FS_DIAGNOSIS_GOOD;
};

// A managed NAND device is written in whole blocks, each of which is stored when its write returns.
// The driver gives a block another version number with every write, also with one that a power cut
// ended, and starts a new sequence when the device is set up anew.
struct fs_nand_format {
    std::uint32_t sequence = 0;
};
struct fs_nand_versions {
    std::uint32_t first_block = 0;
    std::array<std::uint32_t, 64> numbers{}; // of the blocks from there on, as far as there are any
};

// Names and values are compared and kept as all their bytes.
struct fs_device_setting {
    char name[8] = {};
    char value[16] = {};
};

// ---------------------------------------------------------------- drivers

// Type words: class (bits 28 to 31), media (20 to 27), attachment (16 to 19), kind (8 to 15) and
// sub-kind. A mask matches when each of its nonzero fields does.
enum fs_device_type : std::uint32_t {
    FS_TYPE_DISK = 0x10000100,
    FS_TYPE_OPTICAL = 0x10000400,
    FS_TYPE_RAM_DISK = 0x14080103,
    FS_TYPE_NAND = 0x10000A00,
    FS_TYPE_NAND_RAM_DISK = 0x10000108,
    FS_TYPE_REMOVABLE = 0x02000000, // added to the others
    FS_TYPE_FIXED = 0x04000000,
};
constexpr bool fs_is_disk(std::uint32_t type) {
    return (type & 0xF000FF00) == FS_TYPE_DISK;
}
constexpr bool fs_is_nand(std::uint32_t type) {
    return (type & 0xF000FF00) == FS_TYPE_NAND;
}
bool fs_type_matches(std::uint32_t mask, std::uint32_t type);

inline constexpr int fs_wait_forever = -1;

// A driver's operations. Offsets and counts are bytes; a transfer returns what
// it moved, 0 at or beyond the end. The table holds no lock while it calls them.
struct blkdev_ops {
    int (*open)(dte &device) = [](dte &) { return 0; }; // the first user came
    std::int64_t (*read)(dte &device, std::int64_t offset, std::size_t count, void *buffer,
                         int timeout) = [](dte &, std::int64_t, std::size_t, void *,
                                           int) -> std::int64_t { return -OS_ENOTSUP; };
    // Without a buffer it writes zeros.
    std::int64_t (*write)(dte &device, std::int64_t offset, std::size_t count, const void *buffer,
                          int timeout) = [](dte &, std::int64_t, std::size_t, const void *,
                                            int) -> std::int64_t { return -OS_ENOTSUP; };
    int (*ioctl)(dte &device, std::uint32_t code,
                 void *argument) = [](dte &, std::uint32_t, void *) { return -OS_ENOTSUP; };
    int (*raw)(dte &device, std::uint32_t,
               std::uint32_t) = [](dte &, std::uint32_t, std::uint32_t) { return -OS_ENOTSUP; };
    int (*close)(dte &device) = [](dte &) { return 0; }; // the last user left
    // The device was uninstalled and nobody uses it any more.
    void (*remove)(dte &device) = [](dte &) {};
};

struct fs_device_info {
    std::uint32_t type = 0;
    std::uint16_t unit = 0;
    void *state = nullptr;    // the driver's record of the disk
    std::uint32_t number = 0; // and a number for it
};

enum fs_device_flags : std::uint8_t {
    FS_DFLAG_USED = 0x01,
    FS_DFLAG_VALID = 0x02,  // listed and usable
    FS_DFLAG_ALIAS = 0x04,  // opens and closes its parent in place of a driver
    FS_DFLAG_NEW = 0x40,    // until the driver's first open has set the device up
    FS_DFLAG_REMOVE = 0x80, // uninstalled while in use
};

// A device as its driver and its users see it.
struct dte {
    char name[os_name_size] = {};
    fs_device_info info;
    fs_window window; // the driver's, under its own lock
    std::atomic<std::uint8_t> flags{0};
    bool on_other = false; // a partition or alias: it shows part of another device
};

// What a driver does with the window, under its own lock. `capacity` is the whole medium's.
std::uint64_t fs_window_length(const dte &device, std::uint64_t capacity);
// -OS_EINVAL when it doesn't fit the medium.
int fs_set_window(dte &device, const fs_window &window, std::uint64_t capacity);
// Where a transfer of whole blocks begins on the medium, and how much of it lies inside the window.
// A place that isn't on a block's border gives -OS_EINVAL in `start`.
struct fs_span {
    std::int64_t start = 0;
    std::size_t count = 0;
};
fs_span fs_find_span(const dte &device, std::uint64_t capacity, std::uint32_t block_size,
                     std::int64_t offset, std::size_t count);

// What a driver says of its disk. Texts that are too long are cut.
fs_device_identity fs_identify(const dte &device, std::string_view vendor, std::string_view product,
                               std::string_view revision, std::string_view serial);
struct fs_disk_figures {
    std::uint64_t capacity; // the whole medium's
    fs_media_info media;
    fs_device_identity identity;
};
// The codes that disks answer alike: standby, the window, media and identity. Under the driver's
// lock; -OS_ENOTSUP for any other code.
int fs_disk_ioctl(dte &device, std::uint32_t code, void *argument, const fs_disk_figures &disk);

// 0, -OS_EEXIST, -OS_ENFILE, -OS_EINVAL.
int fs_device_install(const char *name, const fs_device_info &info, const blkdev_ops &ops);
int fs_device_install_as_child(const char *name, const fs_device_info &info, const blkdev_ops &ops,
                               const char *parent);
// A second name for a device, with a window and settings of its own.
int fs_device_duplicate(const char *name, const char *existing);
// Takes the device and everything on it out of the table. Who still has it open gets -OS_EACCES.
int fs_device_uninstall(const char *name);

// The lowest free unit number of a group, -1 when all 64 are taken.
enum fs_device_group : unsigned {
    FS_UNITS_OPTICAL = 0,
    FS_UNITS_REMOVABLE = 1,
    FS_UNITS_FIXED = 2
};
int fs_devnum_alloc(unsigned group);
void fs_devnum_free(int number, unsigned group);
void fs_cd_device_name(char *buffer, int number); // "CD%d"

// ---------------------------------------------------------------- using a device

// Null with the reason in `status`.
dte *fs_device_open(const char *name, int *status = nullptr);
int fs_device_close(dte *device);
// An open device that closes itself.
struct fs_device_closer {
    void operator()(dte *device) const { fs_device_close(device); }
};
using fs_open_device = std::unique_ptr<dte, fs_device_closer>;

std::int64_t fs_device_read(dte *device, std::int64_t offset, std::size_t count, void *buffer,
                            int timeout = fs_wait_forever);
std::int64_t fs_device_write(dte *device, std::int64_t offset, std::size_t count,
                             const void *buffer, int timeout = fs_wait_forever);
int fs_device_ioctl(dte *device, std::uint32_t code, void *argument = nullptr);
int fs_device_raw(dte *device, std::uint32_t first, std::uint32_t second);
// The driver's own answer, or one that suits the medium's size.
int fs_device_get_geometry(dte *device, fs_geometry *geometry);

// ---------------------------------------------------------------- looking around

struct fs_device_record {
    std::string name;
    std::uint32_t type = 0;
    std::uint16_t unit = 0;
    unsigned users = 0;
    std::string parent; // empty for a device that lies on no other
};

std::vector<fs_device_record> fs_get_device_list(std::uint32_t type_mask, bool top_level_only);
// Everything on the device, each followed by what lies on it. -OS_ENODEV, -OS_EINVAL.
int fs_get_child_device_list(const char *name, std::vector<fs_device_record> *devices);
// The name of the disk at the bottom; `physical` holds 32 characters.
int fs_get_phys_devname(const char *name, char *physical);

// Called on arrival (true) and removal, and with every matching device at once. It may use the
// device, but not add or remove monitors.
using fs_device_callback = void (*)(const fs_device_record &device, bool arrived);
int fs_device_monitor(fs_device_callback callback, std::uint32_t type_mask, bool add);
