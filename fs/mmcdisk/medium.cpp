// Is the card there, and can it be used?
#include "fs/mmcdisk/internal.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

namespace {

// Leaves is_loaded as it is, so the disk can come back with a check_disk_alive that succeeds,
// without being loaded anew.
void switch_offline(mmc_disk &disk, const char *reason) {
    disk.is_offline = true;
    log_printf(LOG_DEBUG, "MMC_DISK: %s - disk %s switched offline\n", reason, disk.name.c_str());
}

// Tells the commands of read_last_block apart by index. The address in the default case is the
// argument as sent: blocks on large cards, bytes on small ones.
void log_failure(const mmc_disk &disk, const mmc_command &command) {
    const auto status = static_cast<unsigned>(command.status);
    switch (command.index) {
    case sdcard::select_card:
        log_printf(
            LOG_DEBUG,
            "MMC_DISK: check_media_loaded, lun %d - SELECT_CARD command failed, status 0x%X\n",
            disk.unit, status);
        break;
    case sdcard::set_block_length:
        log_printf(
            LOG_DEBUG,
            "MMC_DISK: check_media_loaded, lun %d - SET_BLOCKLEN command failed, status 0x%X\n",
            disk.unit, status);
        break;
    default:
        log_printf(
            LOG_DEBUG,
            "MMC_DISK: check_media_loaded, lun %d - READ_SINGLE command failed, address = %u, "
            "status 0x%X\n",
            disk.unit, command.argument, status);
    }
}

// A card that is smaller than it says fails here, and not in a recording.
bool read_last_block(mmc_disk &disk) {
    // Not cleared, since the contents don't matter; what counts is whether the read succeeds.
    std::array<std::byte, sdcard::block_size> block;
    std::array<mmc_command, 3> chain{mmc_select};
    std::size_t used = 1;
    // Block-addressed cards have fixed blocks of 512 bytes. The others have to be told the length
    // before the read, which makes their chain three commands long instead of two.
    if (!disk.is_block_addressed())
        chain[used++] = {.index = sdcard::set_block_length, .argument = sdcard::block_size};
    // The last block of a 64 MiB card is byte 67108352, that of a 4 GiB card is block 8388607. A
    // capacity of 0 would wrap round here; check_media_loaded turns it away before.
    chain[used++] = {.index = sdcard::read_single,
                     .argument = disk.address_of(disk.info.capacity - block.size()),
                     .in = block.data(),
                     .length = block.size()};
    const mmc_chain all = mmc_chain(chain).first(used);
    // A refused chain has no command to blame, so it fails without a line from log_failure.
    if (mmc_devbus_command(disk.card, all) != 0) return false;
    const auto failed =
        std::ranges::find_if(all, [](const mmc_command &each) { return each.status != MMC_DONE; });
    if (failed != all.end()) log_failure(disk, *failed);
    return failed == all.end();
}

} // namespace

// Judges by the registers first and talks to the card last, so a card that is ruled out by its own
// data gets no commands. Only a failed read switches the disk offline.
int check_media_loaded(mmc_disk &disk) {
    // Bits 0, 2 and 4, all of them needed: a mask of 0x5 lacks the writes and is refused.
    constexpr unsigned needed_classes = 0x15; // basic, block reads and block writes
    const mmc_card_info &card = disk.info;
    if (card.capacity == 0) {
        log_printf(LOG_DEBUG, "MMC_DISK: check_media_loaded, lun %d - zero capacity\r\n",
                   disk.unit);
        return DSTAT_NO_MEDIUM;
    }
    if (card.read_block_length < sdcard::block_size ||
        card.write_block_length < sdcard::block_size) {
        log_printf(
            LOG_DEBUG,
            "MMC_DISK: check_media_loaded, lun %d - block lengths incompatible (read = %d/write = "
            "%d)\r\n",
            disk.unit, static_cast<int>(card.read_block_length),
            static_cast<int>(card.write_block_length));
        return DSTAT_BAD_FORMAT;
    }
    if ((card.command_classes & needed_classes) != needed_classes) {
        log_printf(LOG_DEBUG,
                   "MMC_DISK: check_media_loaded, lun %d - required command set not supported\r\n",
                   disk.unit);
        log_printf(LOG_DEBUG, "MMC_DISK: ccc mask = 0x%4.4X, requires 0x%4.4X\r\n",
                   card.command_classes, needed_classes);
        return DSTAT_FAULT;
    }
    if (!read_last_block(disk)) {
        switch_offline(disk, "check_media_loaded, drive fail");
        return DSTAT_DEAD;
    }
    // Counts the change from not loaded to loaded. Further calls on a loaded disk leave the number
    // alone, so it doesn't suggest a new medium.
    if (!disk.is_loaded) ++disk.changes;
    disk.is_loaded = true;
    return DSTAT_OK;
}

// Selects the card and has it answer one more command: MMC cards send their extended CSD, the
// others their status. A failure sets is_offline, and success clears it.
bool check_disk_alive(mmc_disk &disk) {
    const bool is_mmc = disk.info.type == mmc_card_type::mmc;
    // Just a place for the answer to go; nothing here looks at it.
    std::array<std::byte, 512> extended;
    std::array chain{mmc_select, mmc_command{.index = sdcard::send_status, .has_address = true}};
    if (is_mmc)
        chain[1] = {
            .index = sdcard::mmc_send_ext_csd, .in = extended.data(), .length = extended.size()};
    if (const int status = mmc_devbus_command(disk.card, chain); status != 0) {
        log_printf(LOG_DEBUG,
                   "MMC_DISK: check_disk_alive, disk %s command submit failed, status %d\n",
                   disk.name.c_str(), -status);
        switch_offline(disk, "check_disk_alive, command submit failed");
        return false;
    }
    // The select went through, so the card was reached and the register is what failed. This comes
    // before the general case to get its own message.
    if (is_mmc && chain[0].status == MMC_DONE && chain[1].status != MMC_DONE) {
        log_printf(LOG_DEBUG,
                   "MMC_DISK: check_disk_alive, disk %s send ext CSD failed, status %d\n",
                   disk.name.c_str(), chain[1].status);
        switch_offline(disk, "check_disk_alive, send ext CSD failed");
        return false;
    }
    // The select's failure goes before the second command's. For cards that aren't MMC, a failed
    // status command ends up here too.
    if (const int status = chain[0].status != MMC_DONE ? chain[0].status : chain[1].status;
        status != MMC_DONE) {
        log_printf(LOG_DEBUG,
                   "MMC_DISK: check_disk_alive, disk %s device select failed, status %d\n",
                   disk.name.c_str(), status);
        switch_offline(disk, "check_disk_alive, device select failed");
        return false;
    }
    // Logged on the way back from offline, not at every check that succeeds.
    if (disk.is_offline)
        log_printf(LOG_DEBUG, "MMC_DISK: disk %s - %s\n", disk.name.c_str(), "drive back on-line");
    disk.is_offline = false;
    return true;
}
