// Another drive of the unit, a USB stick for example, as the place that archives go to.
#include "transfer/archive/archive.h"
#include "transfer/archive/settings.h"
#include "transfer/archive/target.h"

#include "board/eeprom/eeprom.h"
#include "drives/alloc/alloc.h"
#include "fs/api/api.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <vector>

namespace archives {

namespace {

os_guarded<std::string> &usb_root() {
    static os_guarded<std::string> root("archive_usb");
    return root;
}

// Goes piece by piece, so that a cancelled run stops within one piece of 1 MiB. On failure a part
// of the target may be left behind, which put() removes.
put_result copy(const std::string &from, const std::string &to) {
    constexpr std::size_t piece = 1 << 20;
    const posix::descriptor source(from, posix::RDONLY);
    posix::descriptor target(to, posix::WRONLY | posix::CREAT | posix::TRUNC);
    if (!source || !target) return put_result::failed;
    std::vector<char> buffer(piece);
    for (;;) {
        const int count = posix::read(source.fd(), buffer.data(), buffer.size());
        if (count == 0) break;
        // A write that takes less than it was given is a failure too, as on a stick that fills up.
        if (count < 0 || is_cancelled() ||
            posix::write(target.fd(), buffer.data(), static_cast<std::size_t>(count)) != count)
            return put_result::failed;
    }
    // Written data may still wait in memory when the stick is pulled out, so the copy is done when
    // both the flush and the close have succeeded.
    return posix::fsync(target.fd()) == 0 && target.close() == 0 ? put_result::done
                                                                 : put_result::failed;
}

class drive : public archive_target {
  public:
    // Each member is built from those before it, so their order in the class matters. With the
    // root /udd0/arch, the directory x and the folder unit, home_ is /udd0/arch/x/unit.
    explicit drive(std::string root)
        : root_(std::move(root)),
          directory_(path_append(root_, path_fix_slashes(text_of(settings.drive_directory)))),
          home_(directory_ + "/" + own_folder()), serial_(present_serial()) {}

    // Not another stick of its name.
    bool is_there() const {
        // The serial is compared with the one read at construction, so a stick swapped during the
        // run counts as gone although something is mounted there.
        return fs_is_mount_point(path_get_drive(root_).c_str()) && present_serial() == serial_;
    }

    std::string name() const override { return root_; }
    // Sticks take turns, and each may hold other files of the same names.
    std::string identity() const override {
        return "drive:" + directory_ + ":" + std::to_string(serial_);
    }
    std::string log_header() const override { return "Drive Archive, " + root_ + "\r\n"; }

    // Tells a stick that is gone (lost) from a file that didn't get through (failed). The check
    // comes before the folders are made, or they could end up on another stick put in since.
    put_result put(const std::string &local, const std::string &place) override {
        const std::string to = path_of(place);
        if (!is_there()) {
            log_printf(LOG_ERROR, "DOWNLOAD: Archive drive gone\n");
            return put_result::lost;
        }
        if (fs_mkdir_parents(to.c_str()) != 0) return put_result::failed;
        const put_result done = copy(local, to);
        if (done == put_result::done) return done;
        log_printf(LOG_ERROR, "DOWNLOAD: error downloading %s\n", local.c_str());
        posix::unlink(to.c_str()); // others need the room
        return done;
    }

    // 1,000,000 bytes need 1,065,536 free. Where the drive can't tell its free room the answer is
    // yes, and a lack of room shows when put() fails.
    bool can_hold(std::uint64_t bytes) const override {
        constexpr std::uint64_t for_logs = 64 << 10;
        std::uint64_t free = 0;
        return fs_control(path_get_drive(root_).c_str(), FS_VOL_FREE_BYTES, &free) != 0 ||
               bytes + for_logs <= free;
    }

    std::optional<std::string> end_of(const std::string &place, std::int64_t size) override {
        return end_of_file(path_of(place), size);
    }

    // -1 means surely missing. Another failure of stat gives unknown_size, so that a passing error
    // isn't taken for a file that was never copied.
    std::int64_t size_of(const std::string &place) override {
        posix::stat_record found;
        const std::string path = path_of(place);
        if (posix::stat(path.c_str(), &found) == 0) return static_cast<std::int64_t>(found.size);
        return fs_is_missing(path.c_str()) ? -1 : unknown_size;
    }

    void remove(const std::string &place) override { posix::unlink(path_of(place).c_str()); }

    // With above it reads from the directory that holds the units' folders, otherwise from this
    // unit's own. A missing or unreadable list comes back as an empty text.
    std::string read_list(const std::string &name, bool above) override {
        const std::string path = above ? directory_ + "/" + name : path_of(name);
        return fs_read_text(path.c_str()).value_or("");
    }

  private:
    std::uint32_t present_serial() const {
        fs_volume_parameter serial;
        fs_control(path_get_drive(root_).c_str(), FS_VOL_PARAMETER, &serial);
        return serial.value;
    }

    std::string path_of(const std::string &place) const { return home_ + "/" + place; }

    std::string root_;
    std::string directory_;
    std::string home_; // of the unit, also when it gets another name meanwhile
    std::uint32_t serial_;
};

} // namespace

// A root from the settings wins. Otherwise the search for a stick runs on each call, so one
// plugged in since the last run is found.
std::string drive_archive_root() {
    const std::string chosen = text_of(settings.drive_root);
    if (!chosen.empty()) return chosen;
    download_usb_drive_setup();
    return *usb_root().lock();
}

std::unique_ptr<archive_target> open_drive(result *why) {
    auto found = std::make_unique<drive>(drive_archive_root());
    if (found->is_there()) return found;
    log_printf(LOG_ERROR, "DOWNLOAD: Archive drive gone\n");
    *why = RUN_NO_DRIVE;
    return nullptr;
}

} // namespace archives

// Without a free stick it settles on a name anyway: an application on udd0 gives /udd1/arch, any
// other /udd0/arch. Whether a drive is mounted there is asked later, by open_drive().
void download_usb_drive_setup() {
    std::string found = drv_first_free_usb();
    if (found.empty()) {
        log_printf(LOG_DEBUG, "DOWNLOAD: no free usb devices, use defaults\n");
        // It may be the one that keeps recordings, but not the application's.
        found = std::string_view(eeprom_boot.appdrive).starts_with("udd0") ? "/udd1" : "/udd0";
    }
    *archives::usb_root().lock() = found + "/arch";
    log_printf(LOG_DEBUG, "DOWNLOAD: normal usb archive drive: %s/arch\n", found.c_str());
}
