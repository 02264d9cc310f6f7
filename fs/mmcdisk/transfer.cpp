// Reading and writing: one chain of commands carries a whole request, to and from the caller's own
// memory.
#include "fs/mmcdisk/internal.h"

#include "fs/guid/guid.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

namespace {

struct status_meaning {
    std::uint32_t bits;
    disk_status status;
};
constexpr status_meaning card_errors[] = {
    {sdcard::out_of_range | sdcard::address_error, DSTAT_BAD_PARAM},
    {sdcard::crc_error | sdcard::illegal_command, DSTAT_BAD_COMMAND},
    {sdcard::erase_sequence_error | sdcard::erase_parameter_error | sdcard::write_protected |
         sdcard::lock_error,
     DSTAT_WRITE_PROTECT},
    {sdcard::block_length_error | sdcard::ecc_failed | sdcard::controller_error |
         sdcard::unknown_error,
     DSTAT_FAULT},
};

disk_status status_of(const mmc_command &command) {
    switch (command.status) {
    case MMC_DONE: return DSTAT_OK;
    case MMC_CARD_ERROR:
        for (const status_meaning &each : card_errors)
            if ((command.answer & each.bits) != 0) return each.status;
        return DSTAT_DEAD;
    case MMC_NOT_READY:
    case MMC_STILL_BUSY: return DSTAT_BUSY;
    case MMC_NO_ANSWER:
    case 512:
    case 2048: return DSTAT_INVALID;
    case 2816: return DSTAT_BAD_PARAM;
    default: return DSTAT_DEAD;
    }
}

struct request {
    const char *verb; // in the log
    bool is_write;
    std::byte *in;
    const std::byte *out;
};

// Moves up to the longest run of blocks that a command can name. 0 or minus an error number.
int move(mmc_disk &disk, std::uint64_t position, mmc_command data, const request &what) {
    const bool is_mmc = disk.info.type == mmc_card_type::mmc;
    const bool is_single = data.length == sdcard::block_size;
    if (what.is_write)
        data.index = is_single ? sdcard::write_single : sdcard::write_multiple;
    else
        data.index = is_single ? sdcard::read_single : sdcard::read_multiple;
    data.argument = disk.address_of(position);

    // An MMC card is told the count, an SD card when to stop.
    std::array<mmc_command, 3> chain{mmc_select};
    std::size_t used = 1;
    if (!is_single && is_mmc)
        chain[used++] = {.index = sdcard::mmc_set_block_count,
                         .argument = static_cast<std::uint32_t>(data.length / sdcard::block_size)};
    const mmc_command &moved = chain[used++] = data;
    if (!is_single && !is_mmc) chain[used++] = {.index = sdcard::stop_transmission};

    const mmc_chain all = mmc_chain(chain).first(used);
    const std::uint32_t start = disk_qos_timestamp();
    if (const int status = mmc_devbus_command(disk.card, all); status != 0) {
        log_printf(LOG_DEBUG, "MMC_DISK: Disk %s, %s - command not accepted\n", disk.name.c_str(),
                   what.verb);
        return status;
    }
    disk_qos_update(&disk.transfers, start, disk_qos_timestamp(),
                    static_cast<std::uint32_t>(moved.moved), what.is_write);
    const int status = mmc_chain_status(all);
    if (status == DSTAT_OK && moved.moved == data.length) return 0;
    log_printf(
        LOG_DEBUG, "MMC_DISK: Disk %s, %s - requested byte count %d not equal to actual %d\n",
        disk.name.c_str(), what.verb, static_cast<int>(data.length), static_cast<int>(moved.moved));
    return disk_status_to_errno(status != DSTAT_OK ? status : int{DSTAT_DEAD});
}

std::int64_t transfer(dte &device, std::int64_t offset, std::size_t count, const request &what) {
    constexpr std::size_t most = 65535 * sdcard::block_size;
    mmc_disk &disk = *static_cast<mmc_disk *>(device.info.state);
    const mmc_bus_guard hold(disk.card.bus);
    if (!disk.is_loaded) return -OS_ENXIO;
    const fs_span span =
        fs_find_span(device, disk.info.capacity, sdcard::block_size, offset, count);
    if (span.start < 0) return span.start;

    std::array<std::byte, 8192> nothing;
    const bool has_buffer = what.in != nullptr || what.out != nullptr;
    if (!has_buffer) nothing.fill(std::byte{0});
    for (std::size_t done = 0; done < span.count;) {
        mmc_command data{.length = std::min(span.count - done, has_buffer ? most : nothing.size())};
        if (what.is_write)
            data.out = has_buffer ? what.out + done : nothing.data();
        else
            data.in = has_buffer ? what.in + done : nothing.data();
        const auto position = static_cast<std::uint64_t>(span.start) + done;
        if (const int status = move(disk, position, data, what); status != 0) return status;
        done += data.length;
    }
    return static_cast<std::int64_t>(span.count);
}

} // namespace

int mmc_chain_status(mmc_chain chain) {
    for (const mmc_command &each : chain)
        if (const disk_status status = status_of(each); status != DSTAT_OK) return status;
    return DSTAT_OK;
}

std::int64_t mmc_disk_read(dte &device, std::int64_t offset, std::size_t count, void *buffer, int) {
    return transfer(device, offset, count,
                    {buffer != nullptr ? "read" : "read discard", false,
                     static_cast<std::byte *>(buffer), nullptr});
}

std::int64_t mmc_disk_write(dte &device, std::int64_t offset, std::size_t count, const void *buffer,
                            int) {
    return transfer(device, offset, count,
                    {buffer != nullptr ? "write" : "write all zeros", true, nullptr,
                     static_cast<const std::byte *>(buffer)});
}
