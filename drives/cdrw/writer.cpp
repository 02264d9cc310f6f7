/*
 * Drives a CD or DVD writer with SCSI commands and keeps a record of the disc in it. Commands go
 * out through run, and evaluate with its helpers turns the drive's sense data into a disk_status.
 * They change the record on the way: a notice of a new disc makes evaluate_code call read_disc,
 * which runs more commands, and a missing disc clears the record. check_disc builds on that and
 * reads the disc itself when the drive is ready but nothing is recorded.
 */
#include "drives/cdrw/writer.h"

#include "platform/scsi/protocol.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <utility>

namespace cdrw {

writer::writer(const scsi_handle &device, int lun, int unit_number)
    : scsi_unit(device, lun, "SCSI_CDRW"), number(unit_number) {
    std::array<char, os_name_size> given{};
    fs_cd_device_name(given.data(), number);
    name_ = given.data();
}

int writer::run(std::initializer_list<std::uint8_t> bytes, unsigned seconds, void *data,
                std::int32_t length, std::int32_t *moved) {
    scb wanted{.command_length = static_cast<int>(bytes.size()),
               .data = data,
               .length = length,
               .timeout_ms = seconds * 1000};
    // The copy doesn't check for room, so the bytes must fit the command array.
    std::ranges::copy(bytes, wanted.command.begin());
    const int status = command(wanted);
    if (moved != nullptr) *moved = wanted.moved;
    return status;
}

// ---------------------------------------------------------------- what the drive complains about

int writer::disc_is_gone() {
    // A loss is told once: the first report clears the record and gives DSTAT_MEDIUM_REMOVED, the
    // next finds is_loaded false and gives DSTAT_NO_MEDIUM.
    if (!is_loaded) return DSTAT_NO_MEDIUM;
    forget_disc();
    log_printf(LOG_DEBUG, "SCSI_CDRW: Drive %s, disk removed from drive\n", name().c_str());
    return DSTAT_MEDIUM_REMOVED;
}

int writer::wait_or_lose(const scsi_sense &sense) {
    switch (sense.qualifier) {
    case 0x01: return DSTAT_BECOMING_READY;
    case 0x00:
    // The 3 asks the drive to start and load. The result is dropped: the command that led here has
    // failed either way, and its caller hears that the drive is busy.
    case 0x02: run({scsi::start_stop_unit, 0, 0, 0, 3, 0}, 240); return DSTAT_BUSY;
    case 0x04:
    case 0x07:
    case 0x08: return DSTAT_BUSY;
    default: return disc_is_gone();
    }
}

int writer::evaluate_code(const scsi_sense &sense) {
    switch (sense.code) {
    case 0x02: return DSTAT_FAULT;
    case 0x04: return wait_or_lose(sense);
    case 0x0c:
    case 0x11: return DSTAT_MEDIUM_ERROR; // it couldn't be written or read
    case 0x17:
    case 0x18: return DSTAT_OK; // read in the end
    case 0x1a:
    case 0x21:
    case 0x24:
    case 0x26: return DSTAT_BAD_PARAM;
    case 0x20:
    case 0x22: return DSTAT_BAD_COMMAND;
    case 0x25: return DSTAT_DEAD;
    case 0x27: return DSTAT_WRITE_PROTECT;
    case 0x28:
        // The commands this sends are evaluated here too, before the one that brought the notice
        // returns.
        read_disc();
        log_printf(LOG_DEBUG, "SCSI_CDRW: Drive %s, disk now ready\n", name().c_str());
        return DSTAT_MEDIUM_CHANGED;
    case 0x29:
        log_printf(LOG_DEBUG, "SCSI_CDRW: Drive %s, power on or device reset\n", name().c_str());
        return DSTAT_ATTENTION;
    case 0x30: return sense.qualifier == 0 ? DSTAT_MEDIUM_ERROR : DSTAT_BAD_FORMAT;
    case 0x31: return DSTAT_BAD_FORMAT;
    case 0x3a: return disc_is_gone();
    case 0x5a: return DSTAT_ATTENTION; // somebody pressed a button
    default:
        log_printf(LOG_DEBUG, "SCSI_CDRW: Drive %s, sense 0x%X 0x%X 0x%X\n", name().c_str(),
                   sense.key, sense.code, sense.qualifier);
        return DSTAT_ERROR;
    }
}

// The sense key decides first. Keys that leave the reason open, such as 2 (not ready) and 6 (unit
// attention), go on to evaluate_code: key 2 with code 0x3A ends in disc_is_gone.
int writer::evaluate(const scb &command, const scsi_sense &sense) {
    switch (sense.key) {
    case 0: return DSTAT_OK;
    case 3: return DSTAT_MEDIUM_ERROR;
    case 5: return explain_refusal(command, sense);
    case 7: is_writable = false; return DSTAT_WRITE_PROTECT;
    case 8:
    case 13: return DSTAT_WRITE_PROTECT; // no room where something shall be written
    case 9:
    case 10:
    case 12:
    case 14:
    case 15:
        log_printf(LOG_DEBUG, "SCSI_CDRW: Drive %s, sense 0x%X 0x%X 0x%X\n", name().c_str(),
                   sense.key, sense.code, sense.qualifier);
        return DSTAT_FAULT;
    default: return evaluate_code(sense);
    }
}

// ---------------------------------------------------------------- the disc

void writer::forget_disc() {
    is_loaded = is_blank = is_writable = is_erasable = has_unstored = false;
    capacity = 0;
    kind = unknown_disc;
    // Goes up for readings as well as losses, since read_disc comes through here too. After 65535
    // it wraps to 0, so compare it for equality, not for order.
    ++changes;
}

disc_class writer::find_class() {
    std::array<std::uint8_t, 8> answer{};
    if (run({scsi::get_configuration, 0, 0, 0, 0, 0, 0, 0, answer.size(), 0}, 20, answer.data(),
            answer.size()) != DSTAT_OK)
        return unknown_disc;
    // The current profile stands in the last two bytes of the answer's header. It is 0 when no
    // profile is current, which gives unknown_disc.
    const unsigned profile = bytes::load_be16(&answer[6]);
    log_printf(LOG_DEBUG, "SCSI_CDRW: check_media_format: current_profile_value = 0x%X\n", profile);
    // 0x08 to 0x0A are CD-ROM, CD-R and CD-RW. The DVD kinds below are in two groups because the
    // plus formats have numbers of their own.
    if (profile >= 0x08 && profile <= 0x0a) return is_cd;
    const bool is_plus = profile == 0x1a || profile == 0x1b || profile == 0x2b;
    return (profile >= 0x10 && profile <= 0x16) || is_plus ? is_dvd : unknown_disc;
}

std::optional<std::uint64_t> writer::find_capacity(std::span<const std::uint8_t> information) {
    if (!is_blank) {
        std::array<std::uint8_t, 8> answer{};
        if (run({scsi::read_capacity_10, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 240, answer.data(),
                answer.size()) != DSTAT_OK)
            return std::nullopt;
        // The drive tells the address of the last sector, so the count is one more. It is added in
        // 64 bits, where 0xFFFFFFFF doesn't wrap to 0.
        return (std::uint64_t{bytes::load_be32(answer.data())} + 1) * sector_size;
    }
    if (kind == is_cd) { // where its last track may end, without the gap before the first
        constexpr unsigned gap = 150;
        // Minutes, seconds and frames, 75 to a second: 79:59:74 gives 359,999, less 150 is 359,849
        // sectors or 736,970,752 bytes. An end below the gap gives 0, not a huge unsigned number.
        const unsigned end = (information[21] * 60U + information[22]) * 75U + information[23];
        return std::uint64_t{std::max(end, gap) - gap} * sector_size;
    }
    std::array<std::uint8_t, 36> track{};
    if (run({scsi::read_track_information, 1, 0, 0, 0, 1, 0, 0, track.size(), 0}, 240, track.data(),
            track.size()) != DSTAT_OK)
        return std::nullopt;
    return std::uint64_t{bytes::load_be32(&track[16])} * sector_size;
}

void writer::read_disc() {
    constexpr unsigned state_bits = 3, complete = 2, may_not_be_continued = 8, erasable = 0x10;
    forget_disc();
    is_loaded = true;
    // Has to come before the capacity, which find_capacity works out by kind for a blank disc.
    kind = find_class();
    std::array<std::uint8_t, 32> answer{};
    std::int32_t moved = 0;
    const int status = run({scsi::read_disc_information, 0, 0, 0, 0, 0, 0, 0, answer.size(), 0},
                           240, answer.data(), answer.size(), &moved);
    // The flags stand in byte 2, so a shorter answer tells nothing. The disc then counts as
    // loaded, but not as blank or writable, and its capacity stays 0.
    if (status != DSTAT_OK || moved <= 3) return;
    const unsigned state = answer[2];
    is_erasable = (state & erasable) != 0;
    is_blank = (state & state_bits) == 0;
    // 0x10 is an erasable disc that is blank and writable; 0x0E has state 2, complete, and is
    // neither.
    is_writable = (state & state_bits) != complete && (state & may_not_be_continued) == 0;
    capacity = find_capacity(answer).value_or(0);
    log_printf(LOG_DEBUG, "SCSI_CDRW: check_media_format - block count = %llu, block size = %u\n",
               static_cast<unsigned long long>(capacity / sector_size), sector_size);
}

int writer::check_disc() {
    const int status = run({scsi::test_unit_ready, 0, 0, 0, 0, 0}, 20);
    switch (status) {
    case DSTAT_OK:
        if (!is_loaded) read_disc();
        return DSTAT_OK;
    case DSTAT_MEDIUM_CHANGED: // and read
    case DSTAT_MEDIUM_REMOVED:
    case DSTAT_NO_MEDIUM: return DSTAT_OK;
    case DSTAT_BUSY:
    case DSTAT_DEAD:
    case DSTAT_FAULT: go_offline("check_media_loaded, drive fail"); return status;
    default:
        // Forgotten, so that the next DSTAT_OK reads the disc anew.
        if (is_loaded) forget_disc();
        return status;
    }
}

bool writer::check_alive() {
    constexpr int disc_writer = 5;
    std::array<std::uint8_t, 36> answer{};
    const int status =
        run({scsi::inquiry, 0, 0, 0, answer.size(), 0}, 20, answer.data(), answer.size());
    if (status != DSTAT_OK || (answer[0] & 0x1f) != disc_writer) {
        log_printf(LOG_DEBUG, "SCSI_CDRW: check_disk_alive, drive %s inquiry fail, dstat = %d\n",
                   name().c_str(), status);
        go_offline("check_disk_alive, inquiry fail");
        return false;
    }
    // The way back from being offline: one good inquiry clears the flag, and the log tells of it
    // if it was set.
    if (std::exchange(is_offline_, false))
        log_printf(LOG_DEBUG, "SCSI_CDRW: drive %s - %s\n", name().c_str(), "drive back on-line");
    return true;
}

} // namespace cdrw
