/*
 * Serves RAM disks as block devices and has their changes stored on the NAND device in the
 * background. A transfer finds its disk through the device, cuts the request to the disk's range
 * and copies from or to memory. A single task, started by the first installation, walks a shared
 * list once a second and flushes the disks whose countdown has run out. Installing loads the
 * contents, lists the disk and then hands it to the device; removal takes it off the list before
 * the last flush. Locks are taken in the order list, writing, reading.
 */
#include "fs/nandram/nandram.h"

#include "fs/nandram/disk.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <algorithm>
#include <cstring>
#include <memory>

using namespace nandram;

namespace {

// Taken before the locks of a disk.
struct disk_list {
    // Borrowed pointers: a disk has to leave the list before it is freed, or the flush task would
    // follow a dangling one.
    std::vector<ram_disk *> disks;
    bool has_task = false;
};
os_guarded<disk_list> &installed() {
    static os_guarded<disk_list> the_list("NRD_LIST");
    return the_list;
}

void flush_task(std::intptr_t, void *) {
    for (;;) {
        // Sleeps before taking the list, so that disks can be installed and removed between two
        // rounds.
        OS_SLEEP(1000 / kernel::ms_per_tick);
        const auto list = installed().lock();
        for (ram_disk *disk : list->disks) {
            const os_mutex_guard writing(disk->writing);
            if (--disk->seconds_left > 0) continue;
            // The result isn't looked at: what couldn't be stored stays marked as changed, and a
            // later round tries again.
            disk->flush();
            disk->seconds_left = flush_seconds;
        }
    }
}

// ---------------------------------------------------------------- transfers

std::int64_t read(dte &device, std::int64_t offset, std::size_t count, void *buffer, int) {
    ram_disk &disk = disk_of(device);
    const os_mutex_guard hold(disk.reading);
    // Looked at under the lock, since an unloaded disk is still installed but has no memory.
    if (disk.memory == nullptr) return -OS_ENOMEDIUM;
    const fs_span span = fs_find_span(device, disk.memory->size(), sector, offset, count);
    if (span.start < 0) return span.start;
    const std::uint32_t begin = disk_qos_timestamp();
    std::memcpy(buffer, disk.memory->bytes() + span.start, span.count);
    disk.memory->count_read();
    disk_qos_update(&disk.stats, begin, disk_qos_timestamp(),
                    static_cast<std::uint32_t>(span.count), false);
    // May be less than was asked for, where the request runs over the end of the disk.
    return static_cast<std::int64_t>(span.count);
}

std::int64_t write(dte &device, std::int64_t offset, std::size_t count, const void *buffer, int) {
    ram_disk &disk = disk_of(device);
    const os_mutex_guard hold(disk.writing);
    if (disk.memory == nullptr) return -OS_ENOMEDIUM;
    const fs_span span = fs_find_span(device, disk.memory->size(), sector, offset, count);
    if (span.start < 0) return span.start;
    const std::uint32_t begin = disk_qos_timestamp();
    // Holding only `writing` until here lets readers go on; the memory takes `reading` itself for
    // the bytes that differ.
    disk.memory->write(static_cast<std::size_t>(span.start), buffer, span.count, disk.reading);
    disk_qos_update(&disk.stats, begin, disk_qos_timestamp(),
                    static_cast<std::uint32_t>(span.count), true);
    return static_cast<std::int64_t>(span.count);
}

// ---------------------------------------------------------------- coming and going

// No flush comes any more once the disk is off the list.
void forget(ram_disk &disk) {
    std::erase(installed().lock()->disks, &disk);
    disk_qos_unregister(&disk.stats);
}

void remove(dte &device) {
    if (device.on_other) return;
    log_printf(LOG_DEBUG, "NAND_RAMDISK: _nramdisk_remove %s\n", device.name);
    // Takes back the ownership that `install` gave up, so the disk is freed on return, after its
    // last flush.
    const std::unique_ptr<ram_disk> disk(&disk_of(device));
    forget(*disk);
    disk->flush();
}

constexpr blkdev_ops operations{.read = read, .write = write, .ioctl = control, .remove = remove};

bool enlist(ram_disk &disk) {
    const auto list = installed().lock();
    if (!list->has_task)
        list->has_task = create_task("NRD_FLUSH", flush_task, 0, nullptr, 8 * 1024, 10) != nullptr;
    // Without the task nothing would be stored by time, so the disk isn't listed and the
    // installation fails. The next one tries to create the task again.
    if (list->has_task) list->disks.push_back(&disk);
    return list->has_task;
}

int install(const std::string &nand, int number, const nand_ramdisk_extent &extent) {
    if (nand.empty() || extent.start < 0 || extent.length < 0) return -OS_EINVAL;
    auto disk = std::make_unique<ram_disk>();
    disk->nand = nand;
    int status = 0;
    disk->memory = find_memory(nand, extent, &status);
    // A null memory has to come with a negative status, because everything below uses the memory.
    if (disk->memory != nullptr) status = disk->memory->load();
    if (status < 0) return status;
    if (!enlist(*disk)) return -OS_ENOMEM;
    disk_qos_register(&disk->stats);
    // Where and how the NAND device is attached goes for the disk as well.
    const std::uint32_t attached = disk->memory->nand().device()->info.type & 0x0FFF0000;
    status = fs_device_install(nand_ramdisk_name(nand, number).c_str(),
                               {.type = FS_TYPE_NAND_RAM_DISK | attached,
                                .unit = static_cast<std::uint16_t>(number),
                                .state = disk.get()},
                               operations);
    if (status < 0) {
        // Has to come before the return, which frees the disk while the flush task could still
        // find it.
        forget(*disk);
        return status;
    }
    static_cast<void>(disk.release()); // the device's until it is removed
    return 0;
}

} // namespace

std::string nand_ramdisk_name(const std::string &nand, int number) {
    // "nand0" is split at 4 into "nand" and "0", which gives "nandRAM0", and number 1 adds 'B'. A
    // name without digits is split at its end.
    const std::size_t digits = std::min(nand.find_first_of("0123456789"), nand.size());
    std::string name = nand.substr(0, digits) + "RAM" + nand.substr(digits);
    if (number > 0) name += static_cast<char>('A' + number);
    return name;
}

int nand_ramdisk_install(const std::string &nand, int number, const nand_ramdisk_extent &extent) {
    log_printf(
        LOG_DEBUG,
        "NAND_RAMDISK: nand_ramdisk_install, nand_lba_name %s, disk_num %d, start_addr %lld, "
        "length %lld\n",
        nand.c_str(), number, static_cast<long long>(extent.start),
        static_cast<long long>(extent.length));
    const int status = install(nand, number, extent);
    log_printf(LOG_DEBUG, "NAND_RAMDISK: nand_ramdisk_install, status %d\n", -status);
    return status;
}

std::vector<std::string> nand_ramdisk_list(const std::string &nand) {
    std::vector<std::string> names;
    // Building the name again from the unit number leaves out the RAM disks of other NAND devices.
    for (const fs_device_record &each : fs_get_device_list(FS_TYPE_NAND_RAM_DISK, true))
        if (each.name == nand_ramdisk_name(nand, each.unit)) names.push_back(each.name);
    return names;
}
