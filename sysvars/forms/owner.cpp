// Whose settings lie on the application drive. Another unit's card may be put in while this one
// runs, if only to see whether the slot or the card is broken.
#include "board/eeprom/eeprom.h"
#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "runtime/text/text.h"
#include "sysvars/errlog/errlog.h"
#include "sysvars/forms/files.h"
#include "sysvars/forms/forms.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

namespace {

constexpr char owner_file[] = "/SAFE_UPD/appdrive/frm_data/owner.txt"; // this unit's number

std::atomic<bool> has_settings{false};
// The drive that is there now was claimed, though it may have been too full for the file.
std::atomic<bool> is_claimed{false};

// What this unit's own drive brings.
struct brought {
    std::string drive = {};
    bool is_unknown = false; // it wasn't in since the start
    bool is_older = false;   // its settings were replaced since, on another one
    bool is_unseen = false;  // nobody has its settings but this drive
};

// Whole forms, by their hashes.
struct known_forms {
    std::optional<std::size_t> current; // loaded or stored last
    std::optional<std::size_t> tried;   // a drive that was pulled out may have it all the same
    // On drives that were in since the start; true where they had come unknown, which they stay.
    std::map<std::size_t, bool> left;
    std::optional<brought> present; // once somebody has asked
};
os_guarded<known_forms> &known() {
    static os_guarded<known_forms> made("sfm_known");
    return made;
}

std::size_t hash_of(std::string_view form) {
    return std::hash<std::string_view>()(form.substr(0, form.find('\0')));
}

struct known_text {
    std::size_t hash;
    // Cards that came unknown may have got it here: it was in force while one was in. What they
    // have besides is their own, though the same was chosen here meanwhile.
    bool may_be_unknown_ones;
};
// Of each file, the present one last.
using known_texts = std::map<std::string, std::vector<known_text>>;
constexpr std::size_t most_texts = 10'000; // waiting reports change with every alarm
os_guarded<known_texts> &texts() {
    static os_guarded<known_texts> made("sfm_texts");
    return made;
}

bool is_there() {
    posix::stat_record drive;
    return posix::stat("/appdrive", &drive) == 0;
}

bool names_this_unit() {
    const auto owner = fs_read_text(owner_file);
    return owner && str_trim(*owner) == str_trim(eeprom_cal.machine_serial);
}

std::optional<std::string> stored_form() {
    auto text = fs_read_text(forms::safe_form);
    return text ? text : fs_read_text(forms::master_form);
}

bool has_no_form() {
    return fs_is_missing(forms::safe_form) && fs_is_missing(forms::master_form);
}

void forget_present(known_forms &forms) {
    const bool was_unknown = forms.present && forms.present->is_unknown;
    for (const auto &each : {forms.current, forms.tried})
        if (each) forms.left.emplace(*each, was_unknown);
    forms.present.reset();
}

void on_mount(const fs_mount_record &mount, bool) {
    if (stricmp(mount.mount_point, fs_real_path("/appdrive")) != 0) return;
    is_claimed = false;
    forget_present(*known().lock());
}

brought judge(const known_forms &forms, std::optional<std::size_t> form) {
    const auto found = form ? forms.left.find(*form) : forms.left.end();
    const bool was_in = found != forms.left.end();
    if (form && form == forms.current) return {.is_unknown = was_in && found->second};
    if (!form) return {}; // a blank one, which gets everything
    return {.is_unknown = !was_in || found->second, .is_older = was_in, .is_unseen = !was_in};
}

// Decided once for each drive that arrives, before anything is stored there.
brought present_drive() {
    if (!has_settings || !sv_owns_drive()) return {};
    const std::string drive = fs_real_path("/appdrive");
    if (const auto forms = known().lock(); forms->present && forms->present->drive == drive)
        return *forms->present;
    std::optional<std::size_t> form;
    if (!has_no_form()) form = hash_of(stored_form().value_or(""));
    const auto forms = known().lock();
    if (forms->present && forms->present->drive == drive) return *forms->present;
    if (forms->present) forget_present(*forms); // the application has moved
    forms->present = judge(*forms, form);
    forms->present->drive = drive;
    return *forms->present;
}

} // namespace

void forms::note_loaded(std::string_view text) {
    const std::string drive = fs_real_path("/appdrive");
    const auto forms = known().lock();
    forms->current = hash_of(text);
    forms->present = brought{.drive = drive};
}

void forms::note_written(std::string_view text, bool is_stored) {
    const auto forms = known().lock();
    (is_stored ? forms->current : forms->tried) = hash_of(text);
}

bool forms::brings_older_form() {
    return present_drive().is_older;
}

bool forms::keep_unseen_form() {
    if (!present_drive().is_unseen) return true;
    const std::string text = stored_form().value_or("");
    if (!write_file(old_form, text.substr(0, text.find('\0')))) {
        posix::unlink(old_form);
        // A full card has no room for a third one, but the copy of its form will do, unless that is
        // all it has.
        if (fs_is_missing(safe_form) || posix::rename(master_form, old_form) != 0) return false;
    }
    if (const auto forms = known().lock(); forms->present) forms->present->is_unseen = false;
    errlog_printf("Settings: the unit's replace those that this card brought. PARSEFORM "
                  "master.old brings them back");
    return true;
}

bool sv_owns_drive() {
    if (!has_settings) return true;
    if (!is_there()) return false;
    if (is_claimed || names_this_unit()) return true;
    return has_no_form();
}

void sv_note_text(const std::string &file, std::string_view text, bool is_unique) {
    known_text next{std::hash<std::string_view>()(text), is_unique || sv_drive_is_unknown()};
    const auto all = texts().lock();
    std::vector<known_text> &known = (*all)[file];
    if (const auto found = std::ranges::find(known, next.hash, &known_text::hash);
        found != known.end()) {
        next.may_be_unknown_ones |= found->may_be_unknown_ones;
        known.erase(found);
    }
    known.push_back(next);
    if (known.size() > most_texts) known.erase(known.begin());
}

bool sv_is_older_text(const std::string &file, const std::optional<std::string> &text) {
    if (!text) return false;
    const bool is_unknown = sv_drive_is_unknown();
    const auto all = texts().lock();
    std::vector<known_text> &known = (*all)[file];
    const auto found =
        std::ranges::find(known, std::hash<std::string_view>()(*text), &known_text::hash);
    if (found == known.end()) return false;
    if (found + 1 != known.end()) return !is_unknown || found->may_be_unknown_ones;
    found->may_be_unknown_ones |= is_unknown;
    return false;
}

bool sv_drive_is_unknown() {
    return present_drive().is_unknown;
}

void sv_claim_drive() {
    static std::once_flag once;
    std::call_once(once, [] { fs_mount_monitor(on_mount, nullptr, nullptr, nullptr, true); });
    is_claimed = true;
    has_settings = true;
    present_drive(); // its form is written next
    if (!names_this_unit())
        forms::write_file(owner_file, std::string(str_trim(eeprom_cal.machine_serial)) + "\r\n");
}
