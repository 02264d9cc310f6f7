/*
 * Puts cards into the device table as disks and answers the calls that reach them there.
 * Installing fills an mmc_disk from the card's registers, tries the medium and hands the disk to
 * the device as its state, from where open, ioctl and remove fetch it. The flags is_loaded and
 * is_offline carry what the checks found from one call to the next, so they are used with the bus
 * locked. The device's name is made from bus and slot alone, which is how a pulled card's device
 * is found again.
 */
#include "fs/mmcdisk/mmcdisk.h"

#include "fs/mmcdisk/internal.h"
#include "fs/quirks/quirks.h"
#include "runtime/logger/logger.h"

#include <array>
#include <cstdio>
#include <memory>

namespace {

mmc_disk &disk_of(const dte &device) {
    return *static_cast<mmc_disk *>(device.info.state);
}

// The slot goes in the low digit and the bus in the next one: bus 1, slot 2 is 0x12. Both are cut
// to three bits, so bus 8 would get the units of bus 0.
std::uint16_t unit_of(int bus, int slot) {
    return static_cast<std::uint16_t>((slot & 7) | (bus & 7) << 4);
}

// In hex, so that the digits are those of unit_of: 0x12 becomes "DM12".
std::string name_of(unsigned unit) {
    std::array<char, 8> name{};
    std::snprintf(name.data(), name.size(), "DM%x", unit & 0xff);
    return name.data();
}

std::uint32_t type_of(const mmc_card_info &card) {
    const std::uint32_t kind = card.type == mmc_card_type::mmc ? 6 : 7;
    return card.host_word | FS_TYPE_DISK | kind |
           (card.is_removable ? FS_TYPE_REMOVABLE : FS_TYPE_FIXED);
}

// What the makers of cards expect to be written at once.
std::uint32_t allocation_unit(std::uint64_t capacity) {
    constexpr std::uint64_t mib = 1024 * 1024;
    // The bounds belong to the smaller step: exactly 64 MiB gives 512 KiB, and 1500 MiB gives 4
    // MiB.
    if (capacity <= 64 * mib) return mib / 2;
    if (capacity <= 256 * mib) return mib;
    if (capacity <= 512 * mib) return 2 * mib;
    return capacity <= 8192 * mib ? 4 * mib : 8 * mib;
}

// ---------------------------------------------------------------- operations

int open(dte &device) {
    mmc_disk &disk = disk_of(device);
    const mmc_bus_guard hold(disk.card.bus);
    // A loaded disk opens without a command to the card, even while it is offline; ioctl turns
    // callers away then.
    if (disk.is_loaded) return 0;
    // Comes before the look at the medium, since this is what clears is_offline.
    if (!check_disk_alive(disk)) {
        log_printf(LOG_DEBUG, "MMC_DISK: _mmc_disk_open, check_disk_alive failed\r\n");
        return -OS_EIO;
    }
    if (check_media_loaded(disk) != DSTAT_OK) {
        log_printf(LOG_DEBUG, "MMC_DISK: _mmc_disk_open, check_media_loaded failed\r\n");
        return -OS_EIO;
    }
    device.window = {};
    return 0;
}

// The capacity is that of the device's window, while the alignment goes by the whole card.
fs_media_info media_of(const dte &device, const mmc_disk &disk) {
    const mmc_card_info &card = disk.info;
    return {
        .capacity = fs_window_length(device, card.capacity),
        .block_size = sdcard::block_size,
        .alignment = allocation_unit(card.capacity),
        .flags = FS_MEDIA_PRESENT | FS_MEDIA_READABLE |
                 (card.is_removable ? std::uint32_t{FS_MEDIA_REMOVABLE} : 0) |
                 (card.is_write_protected ? FS_MEDIA_WRITE_PROTECTED : FS_MEDIA_WRITABLE),
        .changes = disk.changes,
    };
}

int ioctl(dte &device, std::uint32_t code, void *argument) {
    mmc_disk &disk = disk_of(device);
    // Handled before the guard is taken, so mmc_devbus_store is called without this function
    // holding the bus.
    if (code == FS_DEV_FLUSH || code == FS_DEV_SYNC) return mmc_devbus_store(disk.card);
    const mmc_bus_guard hold(disk.card.bus);
    // Has to come before the test for offline: it is the call that brings a disk back, and would
    // be refused otherwise.
    if (code == FS_DEV_READY) return check_disk_alive(disk) ? 0 : -OS_ENXIO;
    if (!disk.is_loaded || disk.is_offline) return -OS_ENXIO;
    if (code == FS_DEV_QOS)
        return disk_qos_get_stats(&disk.transfers, static_cast<disk_qos_report *>(argument));
    if (code == FS_DEV_QUIRKS) { // cards have none
        *static_cast<fs_device_quirks *>(argument) = {device.info.type, 0};
        return 0;
    }
    const mmc_card_info &card = disk.info;
    return fs_disk_ioctl(
        device, code, argument,
        {card.capacity, media_of(device, disk),
         fs_identify(device, card.vendor, card.product, card.revision, card.serial)});
}

void remove(dte &device) {
    // The disk stays when such a device goes; it is freed with the device that doesn't have this
    // set.
    if (device.on_other) return;
    // Takes the disk back from the device, to be freed at the end of this function, after its last
    // use below.
    const std::unique_ptr<mmc_disk> disk(&disk_of(device));
    log_printf(LOG_DEBUG, "MMC_DISK: _mmc_disk_remove %s\n", disk->name.c_str());
    // The statistics are a part of the disk, so they have to be off the list before its memory
    // goes.
    disk_qos_unregister(&disk->transfers);
    mmc_devbus_forget_card(disk->card);
}

constexpr blkdev_ops operations{
    .open = open,
    .read = mmc_disk_read,
    .write = mmc_disk_write,
    .ioctl = ioctl,
    .remove = remove,
};

} // namespace

// The disk belongs to this function until the device is installed, so every early return frees it.
int mmc_disk_install(const mmc_card &card) {
    auto disk = std::make_unique<mmc_disk>();
    disk->card = card;
    if (mmc_devbus_get_info(card, &disk->info) != 0) {
        log_printf(LOG_DEBUG,
                   "MMC_DISK: mmc_disk_install, lun %d - unable to get disk drive info\r\n",
                   card.slot);
        return -OS_EINVAL;
    }
    if (disk->info.host_word != mmc_board_controller) return -OS_ENODEV;
    disk->unit = unit_of(disk->info.bus_number, card.slot);
    disk->name = name_of(disk->unit);
    {
        // Held for the check alone, and let go before the device is installed.
        const mmc_bus_guard hold(card.bus);
        // Without a medium that it can use, the disk is there and can't be opened.
        const int status = check_media_loaded(*disk);
        // A card with no capacity or with wrong block lengths gets its device all the same.
        // is_loaded stays false, so each open tries again.
        if (status == DSTAT_DEAD || status == DSTAT_FAULT) return -OS_EIO;
    }
    log_printf(LOG_DEBUG,
               "MMC_DISK: mmc_disk_install, make <%s> model <%s> revision <%s> serial<%s>\n",
               disk->info.vendor.c_str(), disk->info.product.c_str(), disk->info.revision.c_str(),
               disk->info.serial.c_str());
    const device_model model{type_of(disk->info), disk->info.vendor, disk->info.product};
    // An entry that is there already for this model is kept.
    if (!device_quirks_lookup(model)) device_quirks_set(model, 0);
    disk_qos_register(&disk->transfers);
    const int status = fs_device_install(
        disk->name.c_str(), {.type = model.type, .unit = disk->unit, .state = disk.get()},
        operations);
    // The disk is about to be freed here, and its statistics were registered before the install
    // was tried.
    if (status != 0)
        disk_qos_unregister(&disk->transfers);
    else
        static_cast<void>(disk.release()); // the device's until it is removed
    return status;
}

// Builds the name from bus and slot as the install did; the disk is freed by remove, not here.
void mmc_disk_remove_device(int bus, int slot) {
    const std::string name = name_of(unit_of(bus, slot));
    log_printf(LOG_DEBUG, "MMC_DISK: removing disk drive %s\n", name.c_str());
    fs_device_uninstall(name.c_str());
}
