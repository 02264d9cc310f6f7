/*
 * Offers ATA disks as block devices by turning reads, writes and control codes into commands for
 * the drive's host. The commands built here go through execute, which also notes whether the disk
 * answered; is_alive uses that to spare a question, and media_of reports how often the disk came
 * back. Control codes that concern neither the disk nor its window are passed on to the bus.
 * ata_disk_install creates the state and hands it to the device, whose `remove` frees it.
 */
#include "drives/ata/ata.h"

#include "fs/devices/devices.h"
#include "fs/qos/qos.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"

#include <algorithm>

namespace {

constexpr std::uint32_t sector = 512;

// The state behind one device. window_lock covers looking at the device's window and not the
// commands, so what transfers and commands note along the way is atomic.
struct ata_disk {
    ide_handle drive;
    os_mutex window_lock{"ATA_DSK"};
    disk_qos_stats transfers;
    std::atomic<bool> was_used{false};
    std::atomic<bool> is_away{false};
    std::atomic<std::uint16_t> changes{0}; // how often it came back
    std::atomic<std::int64_t> heard_at{0};

    const ide_identity &identity() const { return ide_identity_of(*drive); }
    std::uint64_t capacity() const { return identity().sectors * sector; }
};

ata_disk &disk_of(const dte &device) {
    return *static_cast<ata_disk *>(device.info.state);
}

// While the disk was away others may have written to it.
void note_presence(ata_disk &disk, bool is_there) {
    // exchange gives the earlier state, so only the step from away to there counts: away, there,
    // there adds 1.
    if (disk.is_away.exchange(!is_there) && is_there) ++disk.changes;
    if (is_there) disk.heard_at = kernel::now_ms();
}

int execute(ata_disk &disk, icb &command) {
    const int status = ide_host_execute(*disk.drive, command);
    // A command that the disk rejects is still an answer. A failure of the host or a timeout is
    // what marks the disk as away.
    note_presence(disk, status == 0 && command.status != ICB_TIMEOUT);
    if (status != 0) return status;
    // Callers that must tell a rejected command from other failures look at command.status
    // themselves, since ICB_DEVICE_ERROR is just -OS_EIO here.
    switch (command.status) {
    case ICB_GOOD: return 0;
    case ICB_ABORTED: return -OS_ENXIO;
    default: return -OS_EIO;
    }
}

// ---------------------------------------------------------------- transfers

// One command's part of a transfer. `length` is as a command has it.
int move_sectors(ata_disk &disk, std::uint64_t address, void *data, std::int64_t length) {
    const bool is_long = disk.identity().has_48_bit;
    icb command;
    command.flags = is_long ? ICB_48_BIT : 0U;
    command.request.command =
        length < 0 ? (is_long ? ATA_WRITE_48 : ATA_WRITE) : (is_long ? ATA_READ_48 : ATA_READ);
    // 65536 sectors become 0 in 16 bits, which is how the 48-bit commands of ATA say 65536. The
    // shorter commands have 8 bits for the count, where 0 means 256 in the same way.
    command.request.count = static_cast<std::uint16_t>(std::abs(length) / sector);
    command.request.address = address;
    command.request.device = 0x40; // addresses, not cylinders
    command.data = data;
    command.length = length;
    command.timeout_ms = 30'000;
    return execute(disk, command);
}

std::int64_t transfer(dte &device, std::int64_t offset, std::size_t count, void *data,
                      bool is_write) {
    ata_disk &disk = disk_of(device);
    fs_span span;
    {
        // Held just while the span is worked out from the window. Commands may take up to their 30
        // seconds, and others needn't wait for them here.
        const os_mutex_guard hold(disk.window_lock);
        span = fs_find_span(device, disk.capacity(), sector, offset, count);
    }
    if (span.start < 0) return span.start;
    const std::uint32_t begin = disk_qos_timestamp();
    // The most that one command can move. Without 48-bit commands it is 256 sectors or 131072
    // bytes, so 327680 bytes go as 131072, 131072 and 65536.
    const std::size_t most = (disk.identity().has_48_bit ? 65536U : 256U) * std::size_t{sector};
    for (std::size_t moved = 0; moved < span.count;) {
        const std::size_t part = std::min(most, span.count - moved);
        const auto length = static_cast<std::int64_t>(part);
        // A null buffer is passed on as null for each part, and not as an offset from null. The
        // negated length makes the command a write.
        const int status =
            move_sectors(disk, (static_cast<std::uint64_t>(span.start) + moved) / sector,
                         data != nullptr ? static_cast<char *>(data) + moved : nullptr,
                         is_write ? -length : length);
        // An error in a later part is returned as it is, so the caller doesn't learn how much was
        // moved before it.
        if (status != 0) return status;
        moved += part;
    }
    // Reached only when the whole span was moved; failed transfers count neither as use nor in the
    // statistics.
    disk.was_used = true;
    disk_qos_update(&disk.transfers, begin, disk_qos_timestamp(),
                    static_cast<std::uint32_t>(span.count), is_write);
    return static_cast<std::int64_t>(span.count);
}

std::int64_t read(dte &device, std::int64_t offset, std::size_t count, void *buffer, int) {
    return transfer(device, offset, count, buffer, false);
}

// The const is dropped because both directions share one pointer type; for a write the data is
// only the source.
std::int64_t write(dte &device, std::int64_t offset, std::size_t count, const void *buffer, int) {
    return transfer(device, offset, count, const_cast<void *>(buffer), true);
}

// ---------------------------------------------------------------- questions

// File systems ask before everything that they do, which mostly needs no question of its own.
bool is_alive(ata_disk &disk) {
    constexpr std::int64_t a_moment = 1000;
    // Heard at 5000, the disk counts as alive until 5999 without a command, and at 6000 it is
    // asked. One that was marked away is asked each time, which is how its return is noticed.
    if (!disk.is_away && kernel::now_ms() - disk.heard_at < a_moment) return true;
    icb command;
    command.request.command = ATA_CHECK_POWER;
    return execute(disk, command) == 0 || command.status == ICB_DEVICE_ERROR; // it answers
}

int flush(ata_disk &disk) {
    icb command;
    command.request.command = ATA_FLUSH;
    command.timeout_ms = 30'000;
    return execute(disk, command);
}

// What the SMART commands have in common. read_smart adds a buffer for the data, while
// check_health needs none, as its result comes back in the address.
icb smart_command(std::uint8_t function) {
    icb command;
    command.request.command = ATA_SMART;
    command.request.features = function;
    command.request.count = 1;
    command.request.address = 0xC24F00;
    return command;
}

int read_smart(ata_disk &disk, fs_smart_data &data) {
    if (!disk.identity().has_smart) return -OS_EACCES;
    icb command = smart_command(0xD0);
    command.data = data.data();
    command.length = static_cast<std::int64_t>(data.size());
    const int status = execute(disk, command);
    // A disk that rejects the command gets the same answer as one without SMART. Other failures
    // keep their own error.
    return command.status == ICB_DEVICE_ERROR ? -OS_EACCES : status;
}

// A disk that expects to fail answers with another address.
int check_health(ata_disk &disk) {
    // Without SMART there is nothing to hold against the disk, so it passes.
    if (!disk.identity().has_smart) return 0;
    constexpr std::uint64_t failing = 0x2CF4;
    icb command = smart_command(0xDA);
    const int status = execute(disk, command);
    if (command.status == ICB_DEVICE_ERROR) return 0; // it doesn't watch itself
    if (status != 0) return status;
    // Compares bits 8 to 23 of the address that came back. 0x2CF400 gives 0x2CF4, a failing disk;
    // 0xC24F00, as it was sent, gives 0xC24F and passes.
    return (command.answer.address >> 8 & 0xffff) == failing ? -OS_EINVAL : 0;
}

// The capacity is that of the device's window, but whether a medium is present goes by the whole
// disk. ioctl calls this with window_lock held, as the window is read here.
fs_media_info media_of(const dte &device, const ata_disk &disk) {
    return {
        .capacity = fs_window_length(device, disk.capacity()),
        .block_size = sector,
        .alignment = 32768,
        .flags = (disk.capacity() != 0 ? std::uint32_t{FS_MEDIA_PRESENT} : 0) | FS_MEDIA_READABLE |
                 FS_MEDIA_WRITABLE |
                 (disk.identity().is_removable ? std::uint32_t{FS_MEDIA_REMOVABLE} : 0),
        .changes = disk.changes,
    };
}

int ioctl(dte &device, std::uint32_t code, void *argument) {
    ata_disk &disk = disk_of(device);
    switch (code) {
    case FS_DEV_READY: return is_alive(disk) ? 0 : -OS_ENXIO;
    case FS_DEV_FLUSH:
    case FS_DEV_SYNC: return flush(disk);
    // Asking also clears the mark, so each answer covers the time since the question before.
    case FS_DEV_ACTIVITY: return disk.was_used.exchange(false) ? 1 : 0;
    case FS_DEV_CHECK: return check_health(disk);
    case FS_DEV_SMART: return read_smart(disk, *static_cast<fs_smart_data *>(argument));
    case FS_DEV_QOS:
        return disk_qos_get_stats(&disk.transfers, static_cast<disk_qos_report *>(argument));
    default: break;
    }
    const ide_identity &identity = disk.identity();
    int status;
    {
        const os_mutex_guard hold(disk.window_lock);
        status = fs_disk_ioctl(
            device, code, argument,
            {disk.capacity(), media_of(device, disk),
             fs_identify(device, "", identity.model, identity.revision, identity.serial)});
    }
    // The bus is asked after window_lock has been let go, and only about codes that the common
    // disk code doesn't support.
    return status == -OS_ENOTSUP ? ide_bus_of(*disk.drive).control(code, argument) : status;
}

void remove(dte &device) {
    // Such a device doesn't free the state, which would otherwise be deleted twice.
    if (device.on_other) return;
    const std::unique_ptr<ata_disk> disk(&disk_of(device));
    // Must come before the state is freed at the end of the function, because the statistics are a
    // part of it.
    disk_qos_unregister(&disk->transfers);
}

constexpr blkdev_ops operations{.read = read, .write = write, .ioctl = ioctl, .remove = remove};

} // namespace

int ata_disk_install(const ide_handle &drive) {
    auto disk = std::make_unique<ata_disk>();
    disk->drive = drive;
    const ide_bus_record &bus = ide_bus_of(*drive);
    const std::uint32_t type = FS_TYPE_DISK | bus.attachment |
                               (disk->identity().is_removable ? FS_TYPE_REMOVABLE : FS_TYPE_FIXED);
    if (disk->identity().has_smart) {
        // The result is ignored: a disk that won't switch SMART on is installed all the same.
        icb enable = smart_command(0xD8);
        execute(*disk, enable);
    }
    // Registered before the device exists, since transfers may start as soon as it does. A failed
    // installation undoes this, and the unique_ptr then frees the state.
    disk_qos_register(&disk->transfers);
    const int status =
        fs_device_install(bus.device_name.c_str(), {.type = type, .state = disk.get()}, operations);
    if (status != 0)
        disk_qos_unregister(&disk->transfers);
    else
        static_cast<void>(disk.release()); // the device's until it is removed
    return status;
}

void ata_disk_remove(const ide_handle &drive) {
    fs_device_uninstall(ide_bus_of(*drive).device_name.c_str());
}
