// What the files of this module share.
#pragma once

#include "fs/devices/devices.h"
#include "fs/devices/status.h"
#include "fs/mmcbus/mmcbus.h"
#include "fs/qos/qos.h"

#include <cstdint>
#include <string>

struct mmc_disk {
    mmc_card card;
    mmc_card_info info;
    std::string name;
    std::uint16_t unit = 0;
    disk_qos_stats transfers;

    // Guarded by the card's bus, as the windows of the disk's devices are.
    bool is_loaded = false;
    bool is_offline = false;
    std::uint16_t changes = 0;

    // Large cards count blocks where small ones count bytes.
    bool is_block_addressed() const { return info.capacity > std::uint64_t{2} << 30; }
    std::uint32_t address_of(std::uint64_t position) const {
        return static_cast<std::uint32_t>(is_block_addressed() ? position / sdcard::block_size
                                                               : position);
    }
};

// Called with the bus locked.

// Whether the card still answers; a disk that was offline comes back.
bool check_disk_alive(mmc_disk &disk);
// Finds out whether the card can be used, with a look at its last block. DSTAT_OK, or why not.
int check_media_loaded(mmc_disk &disk);

// The first thing that went wrong in a chain that was carried out.
int mmc_chain_status(mmc_chain chain);

// Counts, or minus an error number. Without a buffer zeros are written, and what is read is
// dropped.
std::int64_t mmc_disk_read(dte &device, std::int64_t offset, std::size_t count, void *buffer, int);
std::int64_t mmc_disk_write(dte &device, std::int64_t offset, std::size_t count, const void *buffer,
                            int);
