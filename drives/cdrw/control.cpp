// The control codes of disc writers.
#include "drives/cdrw/writer.h"

#include "fs/guid/guid.h"
#include "platform/scsi/protocol.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <ctime>

namespace cdrw {

namespace {

// Commands carry numbers with the high byte first, so callers go down in shifts: 0x12345 with 16,
// 8 and 0 gives 0x01, 0x23 and 0x45.
template <typename number> constexpr std::uint8_t byte_of(number value, int shift) {
    return static_cast<std::uint8_t>(value >> shift);
}

// ---------------------------------------------------------------- the door and the disc

int lock_door(writer &drive, bool is_locked) {
    return drive.run(
        {scsi::prevent_removal, 0, 0, 0, is_locked ? std::uint8_t{1} : std::uint8_t{0}, 0}, 20);
}

int eject(writer &drive) {
    constexpr std::uint8_t open = 2;
    // A drive whose door is locked refuses to open it, so the lock goes first; if that fails, the
    // disc stays in.
    if (const int status = lock_door(drive, false); status != DSTAT_OK) return status;
    const int status = drive.run({scsi::start_stop_unit, 0, 0, 0, open, 0}, 240);
    // Brings what is known about the disc up to date. Its status is dropped, since the caller
    // wants to know how the eject went.
    drive.check_disc();
    return status;
}

// What the drive was given is on the disc, which others can read from now on.
int store(writer &drive) {
    constexpr std::uint8_t answer_at_once = 2;
    // Nothing was written since, so a sync costs no command.
    if (!drive.has_unstored) return DSTAT_OK;
    int status =
        drive.run({scsi::synchronize_cache_10, answer_at_once, 0, 0, 0, 0, 0, 0, 0, 0}, 240);
    // The flush answers before it is done, so its status says little about the data. This second
    // command, with the same long limit, tells whether the drive has become ready again.
    if (status == DSTAT_OK) status = drive.run({scsi::test_unit_ready, 0, 0, 0, 0, 0}, 240);
    if (status == DSTAT_OK) drive.read_disc();
    return status;
}

int erase(writer &drive, bool whole_disc) {
    const std::uint8_t extent = whole_disc ? 0 : 1;
    const int status =
        drive.run({scsi::blank, extent, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, whole_disc ? 3600 : 120);
    // Also after a failure, as the disc may have been erased in part and the old description can't
    // be relied on.
    drive.read_disc();
    return status;
}

// ---------------------------------------------------------------- before a burn

constexpr std::size_t header_size = 8; // of mode pages
// `changeable` is added to the number of a page to ask for a mask of the bits that can be set, in
// place of their values.
constexpr std::uint8_t write_page = 0x05, capability_page = 0x2a, changeable = 0x40;

// The size has to fit into one byte of the command; the answers here have 72 and 40. The 8 asks
// the drive to leave out block descriptors.
int read_page(writer &drive, std::uint8_t page, std::span<std::uint8_t> answer) {
    return drive.run({scsi::mode_sense_10, 8, page, 0, 0, 0, 0, 0, byte_of(answer.size(), 0), 0},
                     20, answer.data(), static_cast<std::int32_t>(answer.size()));
}

// Of the caller's page the drive gets what it lets others decide.
int set_write_parameters(writer &drive, const std::array<std::uint8_t, 56> &wanted) {
    constexpr std::uint8_t survives_empty_buffer = 0x40;
    std::array<std::uint8_t, 72> page{};
    if (const int status = read_page(drive, write_page | changeable, page); status != DSTAT_OK)
        return status;
    // Descriptors are skipped by their length even though read_page asks for none, since a drive
    // may send them anyway.
    const std::size_t start = header_size + bytes::load_be16(&page[6]); // behind descriptors
    // The page's second byte counts what follows it: with no descriptors and a 50 there, the page
    // starts at 8, is 52 long and ends at 60 of 72. If that byte would lie outside the answer, the
    // length becomes 0 and is refused below.
    const std::size_t length = start < page.size() - 1 ? 2U + page[start + 1] : 0;
    // As `start` is at least 8, a page that passes also fits into `sent` behind its header.
    if (length < 5 || start + length > page.size()) {
        log_printf(LOG_DEBUG,
                   "SCSI_CDRW: drive %s set_write_parameters, invalid write parameters page data\n",
                   drive.name().c_str());
        return DSTAT_ERROR;
    }
    std::array<std::uint8_t, 72> sent{};
    std::uint8_t *const at = &sent[header_size];
    // Bits that the drive won't let others change are sent as 0: a wanted 0xC5 with the mask 0x3F
    // becomes 0x05. The first two bytes are the page's number and length, which are filled in
    // afterwards.
    for (std::size_t i = 2; i < std::min(length, wanted.size()); ++i)
        at[i] = wanted[i] & page[start + i];
    at[0] = write_page;
    at[1] = static_cast<std::uint8_t>(length - 2);
    // Added after the masking, so it is sent whatever the caller asked for.
    at[2] |= survives_empty_buffer;
    const std::size_t size = header_size + length;
    return drive.run({scsi::mode_select_10, 0x10, 0, 0, 0, 0, 0, 0, byte_of(size, 0), 0}, 240,
                     sent.data(), -static_cast<std::int32_t>(size));
}

// Drives count in kB/s, everybody else in multiples of what a CD for music needs.
int set_speed(writer &drive, fs_disc_speed &speed) {
    constexpr double single = 176.4;
    constexpr std::size_t read_now = header_size + 14, write_now = header_size + 20;
    std::array<std::uint8_t, 40> page{};
    // Looks into `page` at the time of the call, so after the second read_page it gives the new
    // speeds.
    const auto now = [&](std::size_t place) { return bytes::load_be16(&page[place]); };
    if (const int status = read_page(drive, capability_page, page); status != DSTAT_OK)
        return status;
    // 0 keeps the present speed. 16 gives 2822 kB/s, and on the way back 2822 / 176.4 is 15.998,
    // which has to be rounded to be 16 again.
    const auto wanted = [&](unsigned multiple, std::size_t place) {
        return multiple == 0 ? now(place) : static_cast<std::uint16_t>(multiple * single);
    };
    const std::uint16_t read = wanted(speed.read, read_now);
    const std::uint16_t write = wanted(speed.write, write_now);
    int status = drive.run({scsi::set_cd_speed, 0, byte_of(read, 8), byte_of(read, 0),
                            byte_of(write, 8), byte_of(write, 0), 0, 0, 0, 0, 0, 0},
                           240);
    if (status == DSTAT_OK) status = read_page(drive, capability_page, page);
    // The caller gets the speeds that the drive reports, which may differ from those he asked for.
    // If setting them failed, `page` still has the earlier ones.
    speed = {static_cast<std::uint16_t>(std::lround(now(read_now) / single)),
             static_cast<std::uint16_t>(std::lround(now(write_now) / single))};
    return status;
}

int send_cue_sheet(writer &drive, std::vector<std::uint8_t> &sheet) {
    const std::size_t size = sheet.size();
    return drive.run({scsi::send_cue_sheet, 0, 0, 0, 0, 0, byte_of(size, 16), byte_of(size, 8),
                      byte_of(size, 0), 0},
                     240, sheet.data(), -static_cast<std::int32_t>(size));
}

int reserve(writer &drive, std::uint32_t sectors) {
    return drive.run({scsi::reserve_track, 0, 0, 0, 0, byte_of(sectors, 24), byte_of(sectors, 16),
                      byte_of(sectors, 8), byte_of(sectors, 0), 0},
                     20);
}

int close(writer &drive, const fs_disc_track &what) {
    // The track number is sent in both cases. The 1 before the function makes the drive answer at
    // once, so the test_unit_ready that follows, with its longer limit, shows when closing is
    // over.
    const std::uint8_t function = what.whole_session ? 2 : 1;
    const int status = drive.run({scsi::close_track_or_session, 1, function, 0,
                                  byte_of(what.track, 8), byte_of(what.track, 0), 0, 0, 0, 0},
                                 20);
    return status == DSTAT_OK ? drive.run({scsi::test_unit_ready, 0, 0, 0, 0, 0}, 240) : status;
}

int send_time_stamp(writer &drive, const std::tm &when) {
    constexpr std::uint8_t time_stamp = 0x0f;
    // 8 bytes of header, 14 digits and the final zero make 23. The zero isn't sent, so 22 bytes go
    // out, and the 20 in front counts those after the first two.
    std::array<std::uint8_t, 23> data{0, 20}; // strftime ends it with a zero
    std::strftime(reinterpret_cast<char *>(&data[8]), data.size() - 8, "%Y%m%d%H%M%S", &when);
    constexpr std::uint8_t size = data.size() - 1;
    return drive.run({scsi::send_disc_structure, 0, 0, 0, 0, 0, 0, time_stamp, 0, size, 0, 0}, 20,
                     data.data(), -std::int32_t{size});
}

int read_buffer(writer &drive, fs_disc_buffer &buffer) {
    std::array<std::uint8_t, 12> answer{};
    const int status =
        drive.run({scsi::read_buffer_capacity, 0, 0, 0, 0, 0, 0, 0, answer.size(), 0}, 20,
                  answer.data(), answer.size());
    // Filled in after a failure too, with zeros if the drive sent nothing, so callers must look at
    // the status.
    buffer = {bytes::load_be32(&answer[4]), bytes::load_be32(&answer[8])};
    return status;
}

// ---------------------------------------------------------------- what others ask

int describe(writer &drive, fs_media_info &media) {
    // Each early return leaves `media` as it was, and the caller has only the status to go by.
    if (drive.is_offline() && !drive.check_alive()) return DSTAT_DEAD;
    if (const int status = drive.check_disc(); status != DSTAT_OK) return status;
    media = {.capacity = drive.capacity,
             .block_size = sector_size,
             .alignment = sector_size,
             .flags = (drive.identity().removable ? FS_MEDIA_REMOVABLE : 0U) |
                      (drive.is_loaded ? FS_MEDIA_PRESENT : 0U) |
                      (drive.is_writable ? 0U : FS_MEDIA_WRITE_PROTECTED) |
                      (drive.is_blank ? FS_MEDIA_BLANK : 0U) |
                      (drive.is_erasable ? FS_MEDIA_ERASABLE : 0U),
             .changes = drive.changes,
             .disc_class = drive.kind};
    return DSTAT_OK;
}

// Nothing but the control code tells the type of the argument, so the caller must pass a pointer
// to just what run_code names for that code.
template <typename record> record &as(void *argument) {
    return *static_cast<record *>(argument);
}

// Gives the drive's statuses, not error numbers; `control` translates them. A new code needs an
// entry here, and one in `refusal` if it depends on the disc.
int run_code(writer &drive, std::uint32_t code, void *argument) {
    switch (code) {
    case FS_DEV_FLUSH:
    case FS_DEV_SYNC: return store(drive);
    case FS_DEV_MEDIA: return describe(drive, as<fs_media_info>(argument));
    case FS_CD_LOCK:
    case FS_CD_UNLOCK: return lock_door(drive, code == FS_CD_LOCK);
    case FS_CD_EJECT: return eject(drive);
    case FS_CD_CALIBRATE:
        return drive.run({scsi::send_opc_information, 1, 0, 0, 0, 0, 0, 0, 0, 0}, 240);
    case FS_CD_ERASE: return erase(drive, as<std::uint32_t>(argument) != 0);
    case FS_CD_SET_SPEED: return set_speed(drive, as<fs_disc_speed>(argument));
    case FS_CD_WRITE_PARAMETERS:
        return set_write_parameters(drive, as<std::array<std::uint8_t, 56>>(argument));
    case FS_CD_CUE_SHEET: return send_cue_sheet(drive, as<std::vector<std::uint8_t>>(argument));
    case FS_CD_BUFFER: return read_buffer(drive, as<fs_disc_buffer>(argument));
    case FS_CD_RESERVE: return reserve(drive, as<std::uint32_t>(argument));
    case FS_CD_CLOSE: return close(drive, as<fs_disc_track>(argument));
    case FS_CD_TIME_STAMP: return send_time_stamp(drive, as<std::tm>(argument));
    default: return DSTAT_BAD_COMMAND;
    }
}

// What can't be done with the disc, or the drive, is refused before it is tried.
int refusal(const writer &drive, std::uint32_t code) {
    // Goes by what is already known about the drive and its disc and sends no command. Codes that
    // aren't listed are left for the drive to judge.
    switch (code) {
    case FS_CD_LOCK:
    case FS_CD_UNLOCK:
    case FS_CD_EJECT: return drive.identity().removable ? 0 : -OS_EINVAL;
    case FS_CD_ERASE:
        if (!drive.is_loaded) return -OS_ENOMEDIUM;
        return drive.is_erasable ? 0 : -OS_EACCES;
    case FS_CD_CALIBRATE:
        if (!drive.is_loaded) return -OS_ENOMEDIUM;
        return drive.is_writable ? 0 : -OS_EACCES;
    default: return 0;
    }
}

} // namespace

// The drive stays locked for the whole code, so the steps of a flush or an eject aren't mixed with
// a transfer. Readiness and identity are answered first, because they give error numbers and need
// no disc.
int control(dte &device, std::uint32_t code, void *argument) {
    writer &drive = writer_of(device);
    const scsi_lock hold(drive.device());
    if (!hold) return -OS_EIO;
    if (code == FS_DEV_READY) return drive.check_alive() ? 0 : -OS_ENXIO;
    if (code == FS_DEV_IDENTITY) {
        const scsi_inquiry &its = drive.identity();
        as<fs_device_identity>(argument) =
            fs_identify(device, its.vendor, its.product, its.revision, "");
        return 0;
    }
    if (const int status = refusal(drive, code); status != 0) return status;
    const int status = run_code(drive, code, argument);
    // DSTAT_BAD_COMMAND stands for a code that run_code doesn't know, and equally for a command
    // that the drive doesn't know; both become "not supported".
    return status == DSTAT_BAD_COMMAND ? -OS_ENOTSUP : disk_status_to_errno(status);
}

} // namespace cdrw
