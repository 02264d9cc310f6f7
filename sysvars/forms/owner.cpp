// Whose settings lie on the application drive. Another unit's card may be put in while this one
// runs, if only to see whether the slot or the card is broken.
#include "board/eeprom/eeprom.h"
#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "runtime/text/text.h"
#include "sysvars/forms/files.h"
#include "sysvars/forms/forms.h"

#include <atomic>
#include <mutex>

namespace {

constexpr char owner_file[] = "/SAFE_UPD/appdrive/frm_data/owner.txt"; // this unit's number

std::atomic<bool> has_settings{false};
// The drive that is there now was claimed, though it may have been too full for the file.
std::atomic<bool> is_claimed{false};
// Another drive was taken over since the start.
std::atomic<bool> has_moved{false};

bool is_there() {
    posix::stat_record drive;
    return posix::stat("/appdrive", &drive) == 0;
}

bool names_this_unit() {
    const auto owner = fs_read_text(owner_file);
    return owner && str_trim(*owner) == str_trim(eeprom_cal.machine_serial);
}

void on_mount(const fs_mount_record &mount, bool) {
    if (stricmp(mount.mount_point, fs_real_path("/appdrive")) == 0) is_claimed = false;
}

} // namespace

bool sv_owns_drive() {
    if (!has_settings) return true;
    if (!is_there()) return false;
    if (is_claimed || names_this_unit()) return true;
    return fs_is_missing(forms::safe_form) && fs_is_missing(forms::master_form);
}

bool sv_drive_may_be_older() {
    return has_moved && sv_owns_drive();
}

void sv_claim_drive() {
    static std::once_flag once;
    std::call_once(once, [] { fs_mount_monitor(on_mount, nullptr, nullptr, nullptr, true); });
    is_claimed = true;
    const bool had_settings = has_settings.exchange(true);
    if (names_this_unit()) return;
    if (had_settings) has_moved = true;
    forms::write_file(owner_file, std::string(str_trim(eeprom_cal.machine_serial)) + "\r\n");
}
