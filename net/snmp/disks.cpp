// Disks and what lies on them.
#include "net/snmp/mib.h"

#include "drives/manager/manager.h"
#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "fs/devices/devices.h"
#include "fs/qos/qos.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "store/realms/realms.h"

#include <limits>
#include <optional>

namespace snmp {

namespace {

constexpr int kib = 1 << 10;
constexpr int mib = 1 << 20;

struct disk {
    std::string name;
    std::string mount; // "" when it isn't mounted
    std::uint32_t type = 0;
    std::optional<disk_qos_report> rates = {};
    std::optional<fs_device_identity> identity = {};
    std::optional<fs_media_info> media = {};
};

std::string mount_of(const std::string &device) {
    const auto mounts = fs_get_mount_list(device.c_str());
    return mounts.empty() ? std::string() : mounts.front().mount_point;
}

template <typename record> std::optional<record> ask(dte *device, std::uint32_t code) {
    record answer{};
    if (fs_device_ioctl(device, code, &answer) < 0) return std::nullopt;
    return answer;
}

std::vector<disk> read_disks() {
    std::vector<disk> disks;
    for (const fs_device_record &each : fs_get_device_list(FS_TYPE_DISK, true)) {
        disk own{.name = each.name, .mount = mount_of(each.name), .type = each.type};
        if (const fs_open_device device{fs_device_open(each.name.c_str())}) {
            own.rates = ask<disk_qos_report>(device.get(), FS_DEV_QOS);
            own.identity = ask<fs_device_identity>(device.get(), FS_DEV_IDENTITY);
            own.media = ask<fs_media_info>(device.get(), FS_DEV_MEDIA);
        } else {
            log_printf(LOG_DEBUG, "SNMP_DISKS: failed to open device %s\n", each.name.c_str());
        }
        disks.push_back(std::move(own));
    }
    return disks;
}
recent<std::vector<disk>> disks{read_disks};

// Disks and their partitions, by their mounts.
std::vector<std::string> read_mounts() {
    std::vector<std::string> mounts;
    for (const fs_device_record &each : fs_get_device_list(FS_TYPE_DISK, false))
        mounts.push_back(mount_of(each.name));
    return mounts;
}
recent<std::vector<std::string>> mounts{read_mounts};

constexpr table disk_rows{[] { return static_cast<int>(disks.get().size()); }};
constexpr table mount_rows{[] { return static_cast<int>(mounts.get().size()); }};

// ---------------------------------------------------------------- a disk

value disk_name(int row) {
    const disk *const own = row_of(disks.get(), row);
    return own != nullptr ? value(own->name) : value();
}

template <auto figure> value of_rates(int row) {
    const disk *const own = row_of(disks.get(), row);
    if (own == nullptr || !own->rates) return {};
    return static_cast<std::int64_t>(figure(*own->rates));
}

template <auto direction, auto rate> value kib_a_second(int row) {
    return of_rates<[](const disk_qos_report &all) { return all.*direction.*rate / kib; }>(row);
}

template <auto text> value of_identity(int row) {
    const disk *const own = row_of(disks.get(), row);
    if (own == nullptr || !own->identity) return {};
    return std::string(str_trim(own->identity.value().*text));
}

std::string description(std::uint32_t type) {
    constexpr const char *interfaces[] = {nullptr, "PATA",  "SCSI",   "Firewire", "USB", "I2C",
                                          "AoE",   "SATA",  "Memory", "MMC/SD",   "I2S", "SPI",
                                          nullptr, nullptr, nullptr,  "---"};
    constexpr const char *kinds[] = {nullptr,
                                     "Hard disk",
                                     "Floppy disk",
                                     "RAM disk",
                                     "Non-volatile RAM disk",
                                     "Flash memory device",
                                     "MMC card",
                                     "SD card"};
    const char *const interface = interfaces[type >> 16 & 15];
    std::string text = std::string(interface != nullptr ? interface : "Unknown interface") + ", ";
    if ((type & 1U << 26) != 0)
        text += "Fixed, ";
    else if ((type & 1U << 25) != 0)
        text += "Removable media, ";
    else if ((type & 1U << 24) != 0)
        text += "Removable device, ";
    const std::uint32_t kind = type & 0xff;
    return text + (kind >= 1 && kind < std::size(kinds) ? kinds[kind] : "Generic");
}

// As the disk itself counts them; of temperatures the first byte alone is one.
template <int attribute> value smart(int row) {
    const disk *const own = row_of(disks.get(), row);
    if (own == nullptr) return {};
    constexpr bool is_temperature = attribute == 190 || attribute == 194;
    const auto found = drive_mgr_attribute(own->name, attribute, !is_temperature);
    return found ? value(std::int64_t{*found}) : value();
}

// ---------------------------------------------------------------- what lies on it

template <auto figure> value of_mount(int row) {
    const std::string *const mount = row_of(mounts.get(), row);
    return mount != nullptr ? value(std::int64_t{figure(*mount)}) : value();
}

constexpr std::int64_t yes_or_no(bool is_true) {
    return is_true ? 1 : 2;
}

template <fs_realm_figure figure> std::int64_t of_store(const std::string &mount) {
    return mount.empty() ? 0 : fs_realm_query(mount.c_str(), figure);
}

using report = disk_qos_report;
using rates = disk_qos_rates;

constexpr object objects[] = {
    {{1}, kind::integer, [](int) -> value { return std::int64_t{disk_rows.rows()}; }},

    {{2, 1, 1}, kind::integer, index_of, &disk_rows},
    {{2, 1, 2}, kind::text, disk_name, &disk_rows},
    {{2, 1, 3},
     kind::integer,
     of_rates<[](const report &all) { return std::int64_t{all.seconds} * 1000; }>,
     &disk_rows},
    {{2, 1, 4},
     kind::integer,
     of_rates<[](const report &all) { return all.bytes_read / mib; }>,
     &disk_rows},
    {{2, 1, 5},
     kind::integer,
     of_rates<[](const report &all) { return all.bytes_written / mib; }>,
     &disk_rows},
    {{2, 1, 6}, kind::integer, kib_a_second<&report::read, &rates::rate>, &disk_rows},
    {{2, 1, 7}, kind::integer, kib_a_second<&report::written, &rates::rate>, &disk_rows},
    {{2, 1, 8}, kind::integer, kib_a_second<&report::read, &rates::smoothed_rate>, &disk_rows},
    {{2, 1, 9}, kind::integer, kib_a_second<&report::written, &rates::smoothed_rate>, &disk_rows},
    {{2, 1, 10}, kind::integer, kib_a_second<&report::read, &rates::busy_rate>, &disk_rows},
    {{2, 1, 11}, kind::integer, kib_a_second<&report::written, &rates::busy_rate>, &disk_rows},
    {{2, 1, 12},
     kind::integer,
     kib_a_second<&report::read, &rates::smoothed_busy_rate>,
     &disk_rows},
    {{2, 1, 13},
     kind::integer,
     kib_a_second<&report::written, &rates::smoothed_busy_rate>,
     &disk_rows},
    {{2, 1, 14}, kind::integer, kib_a_second<&report::read, &rates::peak_busy_rate>, &disk_rows},
    {{2, 1, 15}, kind::integer, kib_a_second<&report::written, &rates::peak_busy_rate>, &disk_rows},
    {{2, 1, 16},
     kind::text,
     [](int row) {
         const disk *const own = row_of(disks.get(), row);
         return own != nullptr ? value(description(own->type)) : value();
     },
     &disk_rows},

    {{3, 1, 1}, kind::integer, index_of, &disk_rows},
    {{3, 1, 2}, kind::text, disk_name, &disk_rows},
    {{3, 1, 3}, kind::integer, smart<1>, &disk_rows},
    {{3, 1, 4}, kind::integer, smart<5>, &disk_rows},
    {{3, 1, 5}, kind::integer, smart<7>, &disk_rows},
    {{3, 1, 6}, kind::integer, smart<190>, &disk_rows},
    {{3, 1, 7}, kind::integer, smart<194>, &disk_rows},
    {{3, 1, 8}, kind::integer, smart<195>, &disk_rows},

    {{4, 1, 1}, kind::integer, index_of, &disk_rows},
    {{4, 1, 2}, kind::text, disk_name, &disk_rows},
    {{4, 1, 3},
     kind::text,
     [](int row) {
         const disk *const own = row_of(disks.get(), row);
         return own != nullptr ? value(own->mount) : value();
     },
     &disk_rows},
    {{4, 1, 4}, kind::text, of_identity<&fs_device_identity::product>, &disk_rows},
    {{4, 1, 5}, kind::text, of_identity<&fs_device_identity::revision>, &disk_rows},
    {{4, 1, 6}, kind::text, of_identity<&fs_device_identity::serial>, &disk_rows},
    {{4, 1, 7},
     kind::integer,
     [](int row) -> value {
         const disk *const own = row_of(disks.get(), row);
         if (own == nullptr || !own->media) return {};
         return static_cast<std::int64_t>(own->media->capacity / 1'000'000'000);
     },
     &disk_rows},

    {{5}, kind::integer, [](int) -> value { return std::int64_t{mount_rows.rows()}; }},

    {{6, 1, 1}, kind::integer, index_of, &mount_rows},
    {{6, 1, 2},
     kind::text,
     [](int row) {
         const std::string *const mount = row_of(mounts.get(), row);
         return mount != nullptr ? value(*mount) : value();
     },
     &mount_rows},
    {{6, 1, 3},
     kind::integer,
     of_mount<[](const std::string &mount) {
         return yes_or_no(!mount.empty() && drv_root_ioctl(mount.c_str() + 1) == 0);
     }>,
     &mount_rows},
    {{6, 1, 4},
     kind::integer,
     of_mount<[](const std::string &mount) {
         return yes_or_no(!mount.empty() && fs_path_is_realm(mount.c_str()));
     }>,
     &mount_rows},
    {{6, 1, 5}, kind::integer, of_mount<of_store<FS_REALM_DOMAIN>>, &mount_rows},
    {{6, 1, 6}, kind::integer, of_mount<of_store<FS_REALM_PARTITIONS>>, &mount_rows},
    {{6, 1, 7},
     kind::integer,
     of_mount<[](const std::string &mount) {
         return of_store<FS_REALM_PARTITION_SIZE>(mount) / mib;
     }>,
     &mount_rows},
    {{6, 1, 8},
     kind::integer,
     of_mount<[](const std::string &mount) {
         return yes_or_no(of_store<FS_REALM_IS_WRITTEN>(mount) != 0);
     }>,
     &mount_rows},
};
static_assert(in_order(objects));

} // namespace

std::span<const group> disk_groups() {
    static const group groups[] = {{"zrDisk", own_root({4}), objects}};
    return groups;
}

} // namespace snmp
