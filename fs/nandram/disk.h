// A RAM disk as its driver sees it.
#pragma once

#include "fs/nandram/memory.h"
#include "fs/nandram/nandram.h"
#include "fs/qos/qos.h"
#include "runtime/sync/sync.h"

#include <memory>
#include <string>

namespace nandram {

inline constexpr std::uint32_t sector = 512;
inline constexpr int flush_seconds = 60;

struct ram_disk {
    std::string nand;
    // Changes and flushes hold the first one. What readers may not see half done is changed with
    // the second one held as well, which is taken last.
    os_mutex writing{"nrd_write"};
    os_mutex reading{"nrd_read"};
    std::unique_ptr<backed_memory> memory; // none while unloaded
    int seconds_left = flush_seconds;
    disk_qos_stats stats;

    int flush() { return memory != nullptr ? memory->flush() : 0; }
};

inline ram_disk &disk_of(const dte &device) {
    return *static_cast<ram_disk *>(device.info.state);
}

// A disk's contents, yet to be loaded; null with the reason in `status`.
std::unique_ptr<backed_memory> find_memory(const std::string &nand,
                                           const nand_ramdisk_extent &extent, int *status);

// The driver's operation.
int control(dte &device, std::uint32_t code, void *argument);

} // namespace nandram
