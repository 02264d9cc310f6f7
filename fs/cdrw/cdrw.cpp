/*
 * Turns calls on an optical writer into device controls and mounts, and their negative error
 * numbers into cd_status codes, or -1 for the mounts. A drive's name is first cut down to the bare
 * device name, which also gives the mount point. The pointer from cdrw_open goes into the calls
 * that take a writer and is given back with cdrw_close. cdrw_check_media and the iso calls take
 * the name instead and need no opened writer. Nothing is remembered between calls.
 */
#include "fs/cdrw/cdrw.h"

#include "fs/api/api.h"
#include "runtime/logger/logger.h"

#include <array>

namespace {

// Takes "CD0:", "/CD0:" and "CD0" alike and gives "CD0". Without a colon find returns npos, and
// substr then keeps the whole rest.
std::string device_of(const std::string &drive) {
    const std::string name = drive.substr(drive.starts_with('/') ? 1 : 0);
    return name.substr(0, name.find(':'));
}

int control(dte *writer, std::uint32_t code, void *argument = nullptr) {
    if (writer == nullptr) return CD_BAD_PARAMETER;
    // The result is negated to compare it with positive error numbers. Whatever isn't listed, a
    // result above zero included, counts as CD_HARDWARE.
    switch (-fs_device_ioctl(writer, code, argument)) {
    case 0: return CD_OK;
    case OS_EINVAL: return CD_BAD_COMMAND;
    case OS_ENXIO: return CD_FAULT;
    default: return CD_HARDWARE;
    }
}

} // namespace

// The texts stand at minus their status: -10 picks texts[10], the spin-up message. A new text
// therefore has to go in at its number, not just anywhere.
const char *cdrw_strerror(int status) {
    constexpr std::array texts{
        "no error",
        "drive busy",
        "hardware or parity error",
        "attention required",
        "drive fault",
        "invalid parameter",
        "non-specific error",
        "invalid command sent to drive",
        "disk write protected",
        "invalid command code",
        "disk spin up (drive becoming ready)",
        "disk unloading",
        "disk now loaded",
        "no disk loaded",
        "medium fault",
        "bad or incompatible disk format",
        "disk read error",
        "disk write error",
        "media change request",
        "end-of-medium encountered",
        "error deferred from previous command",
    };
    // Widened before the minus, since the smallest int has no positive counterpart. A positive
    // status becomes a huge index and so ends up as "unknown error", like -25.
    const auto number = static_cast<std::size_t>(-std::int64_t{status});
    return number < texts.size() ? texts[number] : "unknown error";
}

dte *cdrw_open(const std::string &drive) {
    dte *const writer = fs_device_open(device_of(drive).c_str());
    // A null from the open goes straight back to the caller. A device of another type was opened
    // already, so it has to be closed before null is returned.
    if (writer == nullptr || fs_type_matches(FS_TYPE_OPTICAL, writer->info.type)) return writer;
    fs_device_close(writer);
    return nullptr;
}

int cdrw_close(dte *writer) {
    return writer != nullptr && fs_device_close(writer) == 0 ? CD_OK : CD_HARDWARE;
}

int cdrw_lock(dte *writer, bool locked) {
    return control(writer, locked ? FS_CD_LOCK : FS_CD_UNLOCK);
}

int cdrw_eject(dte *writer) {
    return control(writer, FS_CD_EJECT);
}

int cdrw_erase(dte *writer) {
    std::uint32_t whole_disc = 0;
    return control(writer, FS_CD_ERASE, &whole_disc);
}

int cdrw_get_media_info(dte *writer, cd_media_info *media) {
    constexpr std::uint16_t dvd = 17;
    if (writer == nullptr || media == nullptr) return CD_BAD_PARAMETER;
    *media = {};
    // The result is cleared before the device is asked, so a caller finds the defaults in it after
    // a failure, not an earlier disc.
    fs_media_info found;
    switch (-fs_device_ioctl(writer, FS_DEV_MEDIA, &found)) {
    case 0: break;
    case OS_EAGAIN:
    case OS_ENOTREADY: return CD_GETTING_READY;
    case OS_EMEDIACHANGED: return CD_NOW_LOADED;
    default: return CD_ERROR;
    }
    *media = {.loaded = (found.flags & FS_MEDIA_PRESENT) != 0,
              .writable = (found.flags & FS_MEDIA_WRITE_PROTECTED) == 0,
              .blank = (found.flags & FS_MEDIA_BLANK) != 0,
              .erasable = (found.flags & FS_MEDIA_ERASABLE) != 0,
              .is_dvd = found.disc_class == dvd,
              .block_size = found.block_size};
    // A block size of zero leaves the count at 0 instead of dividing by it. 700 MiB in blocks of
    // 2048 bytes make 358400.
    if (found.block_size != 0)
        media->blocks = static_cast<std::uint32_t>(found.capacity / found.block_size);
    return CD_OK;
}

bool cdrw_check_media(const std::string &drive) {
    const fs_open_device writer(cdrw_open(drive));
    if (writer == nullptr) return false;
    cd_media_info media;
    if (const int status = cdrw_get_media_info(writer.get(), &media); status != CD_OK) {
        log_printf(LOG_DEBUG, "CDRW: cdrw_check_media error (%d, %s)\n", status,
                   cdrw_strerror(status));
        return false;
    }
    // A blank disc is loaded but holds nothing to read, so it gives false just as an empty drive
    // does.
    if (media.loaded && media.blank)
        log_printf(LOG_DEBUG, "CDRW: CD in drive is blank (%d)\n", media.blank);
    return media.loaded && !media.blank;
}

int iso_mount(const std::string &drive) {
    log_printf(LOG_DEBUG, "ISO_COMPAT: iso_mount %s\n", drive.c_str());
    const std::string device = device_of(drive);
    const int status = fs_mount(device.c_str(), ("/" + device).c_str(), "ISO9660");
    // An existing mount is no failure, but callers can tell it from a new one by the 1.
    if (status == -OS_EEXIST) return 1;
    return status < 0 ? -1 : 0;
}

int iso_umount(const std::string &drive) {
    log_printf(LOG_DEBUG, "ISO_COMPAT: iso_umount %s\n", drive.c_str());
    return fs_umount(("/" + device_of(drive)).c_str()) < 0 ? -1 : 0;
}

std::vector<std::string> cdrw_drives() {
    std::vector<std::string> drives;
    // The colon makes each name one that the calls above accept; device_of takes it off again.
    for (const fs_device_record &each : fs_get_device_list(FS_TYPE_OPTICAL, true))
        drives.push_back(each.name + ":");
    return drives;
}
