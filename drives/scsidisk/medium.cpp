// Is there a medium, how large is it, and what does the disk complain about?
#include "drives/scsidisk/disk.h"

#include "platform/scsi/protocol.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <array>
#include <bit>
#include <limits>

namespace {

constexpr std::uint32_t attachment = 0x000F0000;
constexpr std::uint32_t usb = 0x00040000;

bool is_dead(int status) {
    return status == DSTAT_BUSY || status == DSTAT_DEAD || status == DSTAT_FAULT;
}

} // namespace

int scsi_disk::simple(std::uint8_t code, std::uint8_t fourth) {
    scb wanted{.command = {code, 0, 0, 0, fourth},
               .command_length = code == scsi::synchronize_cache_10 ? 10 : 6,
               .timeout_ms = code == scsi::test_unit_ready ? 10'000U : 30'000U};
    return command(wanted);
}

int scsi_disk::wake() {
    if (!is_stopped_) return DSTAT_OK;
    const int status =
        (quirks_ & QUIRK_NO_START_STOP) != 0 ? int{DSTAT_OK} : simple(scsi::start_stop_unit, 1);
    if (status == DSTAT_OK) is_stopped_ = false;
    return status;
}

int scsi_disk::stop() {
    const int status =
        (quirks_ & QUIRK_NO_START_STOP) != 0 ? int{DSTAT_OK} : simple(scsi::start_stop_unit, 0);
    if (status == DSTAT_OK) is_stopped_ = true;
    return status;
}

int scsi_disk::synchronize() {
    if ((quirks_ & QUIRK_NO_SYNCHRONIZE) != 0) return DSTAT_OK;
    return simple(scsi::synchronize_cache_10);
}

bool scsi_disk::check_alive() {
    std::array<std::uint8_t, 36> answer{};
    scb inquiry{.command = {scsi::inquiry, 0, 0, 0, answer.size()},
                .command_length = 6,
                .data = answer.data(),
                .length = answer.size()};
    const int status = command(inquiry);
    if (status == DSTAT_INVALID || is_dead(status)) {
        go_offline("check_disk_alive, inquiry fail");
        return false;
    }
    if (is_offline_)
        log_printf(LOG_DEBUG, "SCSI_DISK: disk %s - %s\n", name_.c_str(), "drive back on-line");
    is_offline_ = false;
    return true;
}

// ---------------------------------------------------------------- size and protection

// Sizes come from the device, and may be anything.
bool scsi_disk::read_capacity() {
    std::array<std::uint8_t, 8> answer{};
    scb wanted{.command = {scsi::read_capacity_10},
               .command_length = 10,
               .data = answer.data(),
               .length = answer.size(),
               .timeout_ms = 30'000};
    const int status = command(wanted);
    if (status != DSTAT_OK || wanted.moved != wanted.length) {
        log_printf(LOG_DEBUG,
                   "SCSI_DISK: drive %s check_media_format, read capacity fail dstat = %d "
                   "act_bytes = %d\n",
                   name_.c_str(), status, wanted.moved);
        return false;
    }
    const std::uint32_t last = bytes::load_be32(&answer[0]);
    blocks_ = std::uint64_t{last} + 1;
    block_size_ = bytes::load_be32(&answer[4]);
    constexpr std::uint32_t can_carry_long_commands = 0x10000;
    needs_long_commands_ = last == std::numeric_limits<std::uint32_t>::max() &&
                           (scsi_bus_of(*device()).protocol & can_carry_long_commands) != 0 &&
                           read_long_capacity();
    return true;
}

bool scsi_disk::read_long_capacity() {
    std::array<std::uint8_t, 32> answer{};
    scb wanted{.command = {scsi::service_action_in_16, scsi::read_capacity_16},
               .command_length = 16,
               .data = answer.data(),
               .length = answer.size()};
    wanted.command[13] = answer.size();
    if (command(wanted) != DSTAT_OK || wanted.moved < 12) return false;
    blocks_ = bytes::load<std::uint64_t>(&answer[0], std::endian::big) + 1;
    block_size_ = bytes::load_be32(&answer[8]);
    return true;
}

int scsi_disk::read_format() {
    bool tells_protection = true;
    if ((quirks_ & QUIRK_NO_MODE_SENSE) == 0) {
        std::array<std::uint8_t, 12> answer{};
        scb wanted{.command = {scsi::mode_sense_6, 0, 0x3f, 0, answer.size()},
                   .command_length = 6,
                   .data = answer.data(),
                   .length = answer.size()};
        tells_protection = command(wanted) == DSTAT_OK && wanted.moved > 3;
        if (tells_protection) is_write_protected_ = (answer[2] & 0x80) != 0;
    }
    constexpr std::uint32_t smallest_block = 512, largest_block = 32 * 1024;
    constexpr std::uint64_t largest_medium = std::numeric_limits<std::int64_t>::max();
    const bool is_sound = read_capacity() && std::has_single_bit(block_size_) &&
                          block_size_ >= smallest_block && block_size_ <= largest_block &&
                          blocks_ != 0 && blocks_ <= largest_medium / block_size_;
    if (!is_sound) {
        blocks_ = 0;
        block_size_ = smallest_block;
        return DSTAT_NO_MEDIUM;
    }
    // An empty reader, or a disk that is being pulled out, refuses everything.
    if (!tells_protection) add_quirk(QUIRK_NO_MODE_SENSE);
    log_printf(LOG_DEBUG,
               "SCSI_DISK: drive %s media capacity = %llu, blocksize = %u, block_count = %llu\n",
               name_.c_str(), static_cast<unsigned long long>(capacity()), block_size_,
               static_cast<unsigned long long>(blocks_));
    return DSTAT_OK;
}

void scsi_disk::load() {
    if (read_format() != DSTAT_OK) return unload();
    if (!is_loaded_) ++changes_;
    is_loaded_ = true;
    log_printf(LOG_DEBUG, "SCSI_DISK: drive %s media detected, load count %u\n", name_.c_str(),
               changes_);
}

void scsi_disk::unload() {
    is_loaded_ = false;
    blocks_ = 0;
}

int scsi_disk::check_medium() {
    constexpr int most_tries = 5;
    constexpr int most_probes = 3;
    int status = wake();
    for (int i = 0; i < most_tries; ++i) {
        status = simple(scsi::test_unit_ready);
        log_printf(LOG_DEBUG, "SCSI_DISK: check_media_loaded, drive %s, DCMD_UNITRDY dstat = %d\n",
                   name_.c_str(), status);
        if (status != DSTAT_NO_MEDIUM) break;
        OS_SLEEP(os_ticks_per_second() / 2);
    }
    const bool ready_lies = (quirks_ & QUIRK_READY_LIES) != 0;
    if (status == DSTAT_OK) {
        if (!is_loaded_) load();
    } else if (status != DSTAT_MEDIUM_CHANGED && !is_dead(status) &&
               (ready_lies || capacity_probes_ < most_probes)) {
        ++capacity_probes_;
        load();
        if (is_loaded_ && !ready_lies) add_quirk(QUIRK_READY_LIES);
        if (is_loaded_) status = DSTAT_OK;
    }
    if (!is_loaded_) log_printf(LOG_DEBUG, "SCSI_DISK: %s, assuming no media\n", name_.c_str());
    if (is_dead(status))
        go_offline("check_media_loaded, drive fail");
    else
        is_set_up_ = true;
    return status;
}

// ---------------------------------------------------------------- complaints

int scsi_disk::note_no_medium() {
    if (!is_loaded_) return DSTAT_NO_MEDIUM;
    log_printf(LOG_DEBUG, "SCSI_DISK: Drive %s, disk removed from drive\n", name_.c_str());
    unload();
    return DSTAT_MEDIUM_REMOVED;
}

int scsi_disk::evaluate(const scb &command, const scsi_sense &sense) {
    switch (sense.key) {
    case 0: return DSTAT_OK;
    case 3:
    case 8: return DSTAT_MEDIUM_ERROR;
    case 5: return explain_refusal(command, sense);
    case 7: is_write_protected_ = true; return DSTAT_WRITE_PROTECT;
    case 1:
    case 2:
    case 4:
    case 6:
    case 11: return evaluate_code(sense);
    default:
        log_printf(LOG_DEBUG, "SCSI_DISK: Device %s, sense 0x%X 0x%X 0x%X\n", name_.c_str(),
                   sense.key, sense.code, sense.qualifier);
        return DSTAT_FAULT;
    }
}

int scsi_disk::evaluate_code(const scsi_sense &sense) {
    const bool is_usb = (scsi_bus_of(*device()).interface & attachment) == usb;
    switch (sense.code) {
    case 0x02: return DSTAT_FAULT;
    case 0x04: // not ready: why?
        switch (sense.qualifier) {
        case 0:
        case 2: simple(scsi::start_stop_unit, 1); return DSTAT_BUSY;
        case 1: // a disk that spins up
        case 4:
        case 7: return DSTAT_BUSY;
        default: return (quirks_ & QUIRK_READY_LIES) != 0 ? int{DSTAT_OK} : note_no_medium();
        }
    case 0x17:
    case 0x18: return DSTAT_OK; // it read the data in the end
    case 0x20:
    case 0x22: return DSTAT_BAD_COMMAND;
    case 0x21:
    case 0x24:
    case 0x26: return DSTAT_BAD_PARAM;
    case 0x25: log_printf(LOG_DEBUG, "SCSI_DISK: logical unit not supported\n"); return DSTAT_DEAD;
    case 0x27: is_write_protected_ = true; return DSTAT_WRITE_PROTECT;
    case 0x28:
        unload();
        load();
        log_printf(LOG_DEBUG, "SCSI_DISK: Drive %s, disk now ready\n", name_.c_str());
        return is_usb ? DSTAT_MEDIUM_CHANGED : DSTAT_ATTENTION;
    case 0x29:
        log_printf(LOG_DEBUG, "SCSI_DISK: Drive %s, power on or device reset\n", name_.c_str());
        if (is_loaded_) load();
        return DSTAT_ATTENTION;
    case 0x30: return sense.qualifier == 0 ? DSTAT_MEDIUM_ERROR : DSTAT_BAD_FORMAT;
    case 0x31: return DSTAT_BAD_FORMAT;
    case 0x3a:
        if ((quirks_ & QUIRK_READY_LIES) != 0 && read_format() == DSTAT_OK) return DSTAT_OK;
        return note_no_medium();
    case 0x5a:
        if (sense.qualifier != 2 && sense.qualifier != 3) break;
        is_write_protected_ = sense.qualifier == 2;
        log_printf(LOG_DEBUG, "SCSI_DISK: Drive %s, operator selected write %s\n", name_.c_str(),
                   is_write_protected_ ? "protect" : "permit");
        return DSTAT_ATTENTION;
    default: break;
    }
    log_printf(LOG_DEBUG, "SCSI_DISK: Device %s, sense 0x%X 0x%X 0x%X\n", name_.c_str(), sense.key,
               sense.code, sense.qualifier);
    return DSTAT_ERROR;
}
