// "upgrade.cgi": installs what discs and sticks bring, while somebody waits for the page.
#include "cmd/upgrade/internal.h"

#include "board/eeprom/eeprom.h"
#include "board/startup/startup.h"
#include "board/systemstate/systemstate.h"
#include "cmd/filecmd/drives.h"
#include "cmd/filecmd/filecmd.h"
#include "drives/services/services.h"
#include "drives/setup/setup.h"
#include "fs/cdrw/cdrw.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/new_file.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "sysvars/forms/forms.h"
#include "web/http/http.h"

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

namespace upgrades {

namespace {

constexpr int usb_drives = 16;
constexpr int copy_buffer = 61440;

os_mutex running("UPGRADE"); // one at a time

// In one piece or not at all, since the next start installs what it finds there.
bool copy(const std::string &from, const std::string &to) {
    const posix::descriptor source(from, posix::RDONLY);
    const std::string arriving = fs_arriving_path(to);
    posix::descriptor target(arriving, posix::WRONLY | posix::CREAT | posix::TRUNC);
    const auto piece = std::make_unique<std::array<char, copy_buffer>>();
    int count = source && target ? 1 : -1;
    while (count > 0) {
        count = posix::read(source.fd(), piece->data(), piece->size());
        if (count > 0 &&
            posix::write(target.fd(), piece->data(), static_cast<std::size_t>(count)) != count)
            count = -1;
    }
    if (count == 0 && posix::fsync(target.fd()) == 0 && target.close() == 0) {
        posix::unlink(to.c_str());
        if (posix::rename(arriving.c_str(), to.c_str()) == 0) return true;
    }
    target.close();
    posix::unlink(arriving.c_str());
    return false;
}

class page {
  public:
    explicit page(const http_request &request)
        : socket_(request.socket), only_asks_(request.number("query_only") != 0),
          stays_up_(request.number("noreboot") != 0), formats_(request.number("production") != 0) {}

    void run() {
        http_send_header(socket_, {.content_type = http_text_type("text/html")});
        const os_mutex_guard hold(running);
        if (system_up_state() == SYSTEM_STOPPING) return say("The unit restarts: ask again\n");
        if (formats_) return format_drives();
        mount_discs();
        const bool has_changed = run_script() || install_archives();
        unmount_discs();
        if (only_asks_) return answer();
        if (!has_changed) return;
        if (stays_up_) return say(is_complete_ ? "Upgrade Complete\n" : "Restart the unit\n");
        say("Completed Upgrade.zip rebooting\n");
        unit_go_down(unit_end::restart, "Upgrading system files", 1);
    }

  private:
    void say(const std::string &line) {
        log_printf(LOG_DEBUG, "UPGRADE: %s", line.c_str());
        http_put_line(socket_, line);
    }

    // ------------------------------------------------------------ where things come from

    static constexpr const char *usb = "USB";
    struct place {
        std::string folder; // "/cd0"
        const char *kind;   // "CD"
    };

    void mount_discs() {
        for (const std::string &drive : cdrw_drives()) {
            const int status = cdrw_check_media(drive) ? iso_mount(drive) : -1;
            if (status == 0) own_discs_.push_back(drive);
            if (status < 0) continue;
            places_.push_back({"/" + drive.substr(0, drive.find(':')), "CD"});
            if (!only_asks_) say("Upgrade: Mounted CD " + drive + "\n");
        }
        for (int i = 0; i < usb_drives; ++i)
            if (const std::string part = first_part(str_printf("/udd%d", i)); !part.empty())
                places_.push_back({part, usb});
    }
    // Some computers put a partition of their own in front, which isn't mounted: "/udd0b".
    static std::string first_part(const std::string &drive) {
        if (fs_is_mount_point(drive.c_str())) return drive;
        for (char letter = 'b'; letter <= 'z'; ++letter)
            if (const std::string part = drive + letter; fs_is_mount_point(part.c_str()))
                return part;
        return {};
    }
    void unmount_discs() {
        for (const std::string &each : own_discs_) iso_umount(each);
    }

    void note(const place &from, const std::string &file) {
        found_.push_back(str_printf("upgrade.cgi?success=OK&source=%s&filename=%s\n", from.kind,
                                    path_get_filename(file).c_str()));
    }
    void answer() {
        for (const std::string &each : found_) http_put_line(socket_, each);
        if (std::ranges::any_of(places_, [](const place &each) {
                posix::stat_record found;
                return posix::stat((each.folder + "/PRODUCTION").c_str(), &found) == 0;
            }))
            http_put_line(socket_, "Found PRODUCTION Flag\n");
        if (found_.empty()) http_put_line(socket_, "upgrade.cgi?success=FAIL\n");
    }

    // ------------------------------------------------------------ what they bring

    // The first disc's, or the last stick's.
    const place *find_script() const {
        const place *found = nullptr;
        for (const place &each : places_) {
            posix::stat_record file;
            if (posix::stat((each.folder + "/upgrade.c").c_str(), &file) == 0 &&
                (found == nullptr || found->kind == usb))
                found = &each;
        }
        return found;
    }
    // True when one ran.
    bool run_script() {
        const place *const from = find_script();
        if (from == nullptr) return false;
        const std::string script = from->folder + "/upgrade.c";
        note(*from, script);
        has_script_ = true; // which ends the search
        if (only_asks_) return false;
        say(str_printf("Found upgrade script on %s\n", from->kind));
        const std::string own = "/" + std::string(eeprom_boot.appdrive) + "/qnc/upgrade.c";
        build_tree_for_file(own.c_str());
        if (!copy(script, own)) {
            say("Error copying power script\n");
            return false;
        }
        const bool has_run = drive_calls.run_script(own) == 0;
        say(has_run ? "Running power script\n" : "Error running power script\n");
        return has_run;
    }

    // True when anything was installed.
    bool install_archives() {
        if (has_script_) return false;
        const std::string proxy = "/" + std::string(eeprom_boot.appdrive) + "/proxy_upgrade";
        if (!only_asks_) fs_deltree(proxy.c_str()); // files of an upgrade by way of another unit
        // Settings that come with an archive aren't overwritten on the way down.
        if (!only_asks_) sv_save_now();
        const bool may_write = only_asks_ || enable_disable_master_formfile_writing(false);
        bool any = false;
        bool has_changed = false;
        for (const place &from : places_) {
            std::vector<std::string> archives = find_in(from.folder);
            std::ranges::move(find_in(from.folder + "/upgrade"), std::back_inserter(archives));
            for (const std::string &each : archives) {
                any = true;
                note(from, each);
                if (!only_asks_) has_changed = install_from(from, each) || has_changed;
            }
        }
        if (!any && !only_asks_) say("Error no upgrade script or zip found\n");
        if (!only_asks_ && (!has_changed || stays_up_))
            enable_disable_master_formfile_writing(may_write);
        return has_changed;
    }

    static std::vector<std::string> find_in(const std::string &folder) {
        std::vector<std::string> found;
        fs_find_record each;
        const std::string pattern = folder + "/" + archive_pattern;
        if (fs_findfirst(&each, pattern.c_str()) != 0) return found;
        do {
            if ((each.mode & posix::MODE_DIR) == 0) found.push_back(folder + "/" + each.name);
        } while (fs_findnext(&each) == 0);
        fs_findclose(&each);
        return found;
    }

    // By way of the folder from which the next start would go on with it.
    bool install_from(const place &from, const std::string &archive) {
        std::string name = archive.substr(archive.rfind('/') + 1);
        name.resize(std::min(name.size(), name.find(';'))); // discs add ";1"
        say(str_printf("Found upgrade zip %s on %s\n", name.c_str(), from.kind));
        const std::string own = "/" + std::string(eeprom_boot.appdrive) + "/upgrade/" + name;
        build_tree_for_file(own.c_str());
        if (!copy(archive, own)) {
            say("Error copying zip\n");
            return false;
        }
        say("Unzipping upgrade zip\n");
        const result status = install(own, [this](const char *line) { say(line); });
        if (status == result::damaged) say("Error checking zip\n");
        // Programs have some of its files open. At the start none does.
        if (status == result::incomplete) {
            say("Files are in use: the next start installs them\n");
            is_complete_ = false;
            return true;
        }
        if (status != result::installed) posix::unlink(own.c_str());
        return status == result::installed;
    }

    // ------------------------------------------------------------ a unit that leaves the factory

    void format_drives() {
        const std::string application = "/" + std::string(eeprom_boot.appdrive);
        int count = 0;
        int failures = 0;
        for (const fs_device_record &each : fs_get_device_list(FS_TYPE_DISK, true)) {
            const auto mounts = mounts_on(each.name);
            const auto is_kept = [&](const fs_mount_record &one) {
                return stricmp(one.mount_point, application) == 0 ||
                       stricmp(one.mount_point, "/hdd0") == 0;
            };
            if (mounts.empty() || std::ranges::any_of(mounts, is_kept) ||
                fs_type_matches(FS_TYPE_RAM_DISK, each.type))
                continue;
            say("Formatting " + each.name + "\n");
            const bool is_done = drive_format_by_name(each.name.c_str()) > 0;
            say("Formatting " + each.name + (is_done ? " succeeded\n" : " failed\n"));
            ++count;
            failures += is_done ? 0 : 1;
        }
        say(count > failures ? "Formatting Complete\n" : "Formatting failed\n");
    }

    int socket_;
    bool only_asks_;
    bool stays_up_;
    bool formats_;
    bool has_script_ = false;
    bool is_complete_ = true;
    std::vector<place> places_;
    std::vector<std::string> own_discs_; // mounted here
    std::vector<std::string> found_;
};

constexpr cgi_argument arguments[] = {
    {"query_only", "0"}, {"eject", "1"}, {"noreboot", "0"}, {"production", "0"}};

} // namespace

void add_page() {
    cgi_add(
        "upgrade.cgi", camera_kind::neither,
        [](const http_request &request) { page(request).run(); }, arguments);
}

} // namespace upgrades
