// The application moves to another drive while the unit runs, and takes its settings along.
#include "board/eeprom/eeprom.h"
#include "drives/alloc/internal.h"
#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "fs/paths/paths.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "sysvars/errlog/errlog.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

namespace {

// The settings come last: a drive that has them has all the others, too. Recordings, logs and
// databases stay where they are.
constexpr const char *folders_needed[] = {"/etc",  "/bin",   "/analytics", "/qnc", "/basic",
                                          "/mail", "/share", "/lib",       "/var", "/frm_data"};
constexpr const char *messages = "/messages"; // may be large

struct move {
    std::string from;
    std::string to;
    bool replaces; // also newer files, which somebody else has put there
};

std::optional<std::string> settings_on(const std::string &drive) {
    for (const char *form : {"/frm_data/safevars.sfm", "/frm_data/master.sfm"})
        if (auto text = fs_read_text(("/SAFE_UPD" + drive + form).c_str())) return text;
    return std::nullopt;
}

std::uint32_t time_of(const std::string &file) {
    posix::stat_record found;
    return posix::stat(file.c_str(), &found) == 0 ? found.modify_time : 0;
}

// False when the drive takes no more. What can't be read stays behind.
bool copy_folder(const move &moving, const std::string &folder) {
    std::vector<std::string> folders;
    std::vector<std::string> files;
    {
        // Without the companions of files that survive power cuts.
        posix::open_directory listing("/SAFE_UPD" + moving.from + folder);
        while (const posix::dir_entry *each = listing ? listing.next() : nullptr) {
            const std::string path = path_join(folder, each->name);
            posix::stat_record found;
            if (each->name[0] == '.' || posix::stat((moving.from + path).c_str(), &found) != 0)
                continue;
            ((found.mode & posix::MODE_DIR) != 0 ? folders : files).push_back(path);
        }
    }
    for (const std::string &file : files) {
        const std::string source = "/SAFE_UPD" + moving.from + file;
        const std::string target = moving.to + file;
        if (!moving.replaces && time_of(target) > time_of(moving.from + file)) continue;
        if (fs_mkdir_parents(target.c_str()) == 0 && fs_copy_file(source, target) == 0) continue;
        log_printf(LOG_ERROR, "DRV_ALLOC: failed to copy %s to %s (%s)\n", source.c_str(),
                   target.c_str(), os_error_text(os_error()));
        if (posix::descriptor(source, posix::RDONLY)) return false;
    }
    return std::ranges::all_of(folders,
                               [&](const std::string &each) { return copy_folder(moving, each); });
}

std::atomic<bool> is_moving = false;

void finish_move(std::intptr_t, void *argument) {
    const std::unique_ptr<move> moving(static_cast<move *>(argument));
    drv_application_drive_arrived();
    sv_defer_save(); // of what was set while the drive got its settings
    copy_folder(*moving, messages);
    log_printf(LOG_DEBUG, "DRV_ALLOC: the application has moved to %s\n", moving->to.c_str());
    is_moving = false;
}

} // namespace

bool move_application(const std::string &mount) {
    static std::string left_behind; // the settings on the former drive
    const sv_guard others_wait;
    const std::string former = str_lower_copy(fs_real_path("/appdrive"));
    if (former == mount) return true;
    const std::optional<std::string> brought = settings_on(mount);
    const bool was_here = brought && *brought == left_behind;
    if (brought && !was_here) {
        errlog_printf("Settings: from the next start on those hold that %s brings", mount.c_str());
        return true;
    }
    const move moving{former, mount, was_here};
    for (const char *folder : folders_needed)
        if (!copy_folder(moving, folder)) return false;
    left_behind = settings_on(former).value_or("");
    errlog_printf("Settings: they are on %s from now on, with the accounts", mount.c_str());
    strncpy_term(eeprom_boot.appdrive, mount.substr(1));
    fs_set_logname("/appdrive", mount.c_str());
    sv_mark_changed("app_drive");
    is_moving = true;
    if (create_task("APP_MOVE", finish_move, 0, new move(moving), 8192, 10) == nullptr)
        is_moving = false;
    return true;
}

std::intptr_t wait_for_application(std::intptr_t value) {
    while (is_moving) OS_SLEEP(1);
    return value;
}
