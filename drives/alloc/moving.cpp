// The application moves to another drive while the unit runs, and takes its settings along. It
// works on where it is until the other drive has everything.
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
#include <vector>

namespace {

constexpr const char *upgrades = "/upgrade"; // for the next start

// Recordings, logs and the event database stay where they are.
constexpr const char *folders_needed[] = {"/etc",      "/bin",      "/analytics", "/qnc",  "/basic",
                                          "/mail",     "/share",    "/lib",       "/var",  "/sql",
                                          "/messages", "/SYS_DATA", "/slave-bin", upgrades};
constexpr const char *forms = "/frm_data"; // after all others

struct move {
    std::string from;
    std::string to;
    bool replaces; // also newer files, which somebody else has put there
    // The former drive is gone, or another unit's is in its place: whoever keeps files there writes
    // them anew.
    bool from_memory;
};

// Under sv_guard.
struct {
    std::string wanted; // the drive that is to get the settings; empty: none
    bool is_running = false;
    std::string left_behind; // the settings on the former drive
} choice;

std::string drive_in_use() {
    return str_lower_copy(fs_real_path("/appdrive"));
}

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

bool copy_settings(const move &each) {
    const auto copy = [](const move &now) {
        return std::ranges::all_of(folders_needed,
                                   [&](const char *folder) { return copy_folder(now, folder); });
    };
    if (fs_mkdir_parents((each.to + unfinished_move).c_str()) != 0 ||
        fs_store_text(each.to + unfinished_move, "") != 0)
        return false;
    // Once more for what was stored meanwhile.
    return each.from_memory || (copy(each) && copy({each.from, each.to, false, false}) &&
                                copy_folder(each, forms) && drv_is_mounted(each.from.substr(1)));
}

void stay() {
    const std::string present = drive_in_use();
    errlog_printf("Settings: %s didn't get them, they stay on %s", choice.wanted.c_str(),
                  present.c_str());
    choice.wanted.clear();
    set_sysvar("app_drive", present.substr(1).c_str());
}

// False when somebody has chosen another one meanwhile.
bool work_with(const move &done) {
    const auto left_behind = done.from_memory ? std::nullopt : settings_on(done.from);
    const sv_guard others_choose;
    if (choice.wanted != done.to) return false;
    choice.wanted.clear();
    choice.left_behind = left_behind.value_or("");
    strncpy_term(eeprom_boot.appdrive, done.to.substr(1));
    fs_set_logname("/appdrive", done.to.c_str());
    set_sysvar("app_drive", eeprom_boot.appdrive);
    errlog_printf("Settings: they are on %s from now on, with the accounts", done.to.c_str());
    return true;
}

void finish_move(const move &done, bool has_all) {
    if (has_all && is_usb_name(done.to)) name_application_drive(done.to);
    if (has_all && work_with(done)) {
        // Or they would be installed when it is chosen again, after newer ones.
        if (!done.from_memory) fs_deltree((done.from + upgrades).c_str());
        sv_claim_drive();
        drv_application_drive_arrived();
        sv_defer_save(); // of what was set while the drive got its settings
        return;
    }
    const sv_guard others_choose;
    if (choice.wanted == done.to) stay();
}

std::optional<move> next_move() {
    const sv_guard others_choose;
    choice.is_running = !choice.wanted.empty();
    if (!choice.is_running) return std::nullopt;
    const std::string present = drive_in_use();
    return move{present, choice.wanted, settings_on(choice.wanted).has_value(),
                !drv_is_mounted(present.substr(1)) || !sv_owns_drive()};
}

void move_as_wanted(std::intptr_t, void *) {
    while (const auto each = next_move()) finish_move(*each, copy_settings(*each));
}

} // namespace

bool move_application(const std::string &mount) {
    const sv_guard others_choose;
    if (choice.wanted == mount) return true;
    choice.wanted.clear();
    if (drive_in_use() == mount) return false;
    const auto brought = settings_on(mount);
    if (brought && *brought != choice.left_behind &&
        fs_is_missing((mount + unfinished_move).c_str())) {
        errlog_printf("Settings: from the next start on those hold that %s brings", mount.c_str());
        return false;
    }
    choice.wanted = mount;
    if (!choice.is_running &&
        create_task("APP_MOVE", move_as_wanted, 0, nullptr, 8192, 10) == nullptr)
        move_as_wanted(0, nullptr);
    else
        choice.is_running = true;
    return true;
}

void drv_finish_choice() {
    constexpr int patience = 5 * os_ticks_per_second();
    const auto wanted = [] {
        const sv_guard others_choose;
        return choice.wanted;
    };
    for (int waited = 0; waited < patience && !wanted().empty(); ++waited) OS_SLEEP(1);
    const sv_guard others_choose;
    if (!choice.wanted.empty()) stay();
}
