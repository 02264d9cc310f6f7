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
#include <functional>
#include <mutex>
#include <optional>
#include <set>

namespace {

constexpr char owner_file[] = "/SAFE_UPD/appdrive/frm_data/owner.txt"; // this unit's number

std::atomic<bool> has_settings{false};
// The drive that is there now was claimed, though it may have been too full for the file.
std::atomic<bool> is_claimed{false};

// Whole forms, by their hashes: the one that this unit loaded or stored last, and those that it
// left on drives since its start.
struct known_forms {
    std::size_t last = 0;
    std::set<std::size_t> left;
    std::optional<bool> is_older; // the one on the drive that is there now, once somebody has asked
};
os_guarded<known_forms> &known() {
    static os_guarded<known_forms> made("sfm_known");
    return made;
}

std::size_t hash_of(std::string_view form) {
    return std::hash<std::string_view>()(form.substr(0, form.find('\0')));
}

bool is_there() {
    posix::stat_record drive;
    return posix::stat("/appdrive", &drive) == 0;
}

bool names_this_unit() {
    const auto owner = fs_read_text(owner_file);
    return owner && str_trim(*owner) == str_trim(eeprom_cal.machine_serial);
}

void on_mount(const fs_mount_record &mount, bool) {
    if (stricmp(mount.mount_point, fs_real_path("/appdrive")) != 0) return;
    is_claimed = false;
    const auto forms = known().lock();
    forms->left.insert(forms->last);
    forms->is_older.reset();
}

} // namespace

void forms::note_form(std::string_view text) {
    known().lock()->last = hash_of(text);
}

bool sv_owns_drive() {
    if (!has_settings) return true;
    if (!is_there()) return false;
    if (is_claimed || names_this_unit()) return true;
    return fs_is_missing(forms::safe_form) && fs_is_missing(forms::master_form);
}

// A form that this unit never had may be its own, too, when it was started without its settings:
// they aren't overwritten with what it has instead.
bool sv_drive_may_be_older() {
    if (!sv_owns_drive()) return false;
    if (const auto forms = known().lock(); forms->is_older) return *forms->is_older;
    const auto text = fs_read_text(forms::safe_form);
    const std::size_t found = hash_of(text.value_or(""));
    const auto forms = known().lock();
    if (!forms->is_older)
        forms->is_older = text && found != forms->last && forms->left.contains(found);
    return *forms->is_older;
}

void sv_claim_drive() {
    static std::once_flag once;
    std::call_once(once, [] { fs_mount_monitor(on_mount, nullptr, nullptr, nullptr, true); });
    if (has_settings) sv_drive_may_be_older(); // its form is written next
    is_claimed = true;
    has_settings = true;
    if (!names_this_unit())
        forms::write_file(owner_file, std::string(str_trim(eeprom_cal.machine_serial)) + "\r\n");
}
