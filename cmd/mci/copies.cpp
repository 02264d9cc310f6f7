// Settings and logs on a USB drive or a disc, and back from there.
#include "cmd/mci/commands.h"

#include "board/eeprom/eeprom.h"
#include "drives/alloc/alloc.h"
#include "fs/cdrw/cdrw.h"
#include "fs/isoimage/isoimage.h"
#include "fs/tree/tree.h"
#include "runtime/text/text.h"
#include "sysvars/forms/forms.h"

#include <algorithm>
#include <functional>

namespace mci {

namespace {

enum class medium { usb, disc };
struct copy_order {
    medium where;
    bool is_save;
};

// 0, or what the command returns.
int read_order(const std::string &message, copy_order *order) {
    std::string where, what;
    if (!mci_get_field(message, 2, &where)) return mci_missing(1);
    if (!mci_get_field(message, 3, &what)) return mci_missing(2);
    const bool is_disc = stricmp(where, "CD") == 0;
    const bool is_save = stricmp(what, "SAVE") == 0;
    if (!is_disc && stricmp(where, "USB") != 0) return mci_invalid(1);
    if (!is_save && stricmp(what, "RESTORE") != 0) return mci_invalid(2);
    *order = {is_disc ? medium::disc : medium::usb, is_save};
    return 0;
}

// An empty file would leave nothing of what is there.
bool copy(const std::string &from, const std::string &to) {
    posix::stat_record found;
    if (posix::stat(from.c_str(), &found) != 0 || found.size == 0) return false;
    fs_mkdir_parents(to.c_str());
    return fs_copy_file(from, to) == 0;
}

// Takes over a file from a medium; false when that fails.
using restorer = std::function<bool(const std::string &from)>;

bool restore_from_disc(const std::string &name, const restorer &restore) {
    constexpr const char *drive = "CD0:";
    const int mounted = iso_mount(drive);
    if (mounted < 0) return false;
    const bool is_restored = restore("/CD0/" + name);
    if (mounted == 0) iso_umount(drive);
    return is_restored;
}

// Null, or why it failed.
const char *carry_out(const copy_order &order, const std::string &file, const std::string &name,
                      const restorer &restore) {
    bool is_copied = false;
    if (order.where == medium::disc) {
        is_copied =
            order.is_save ? burn_file(file, name) == ISO_OK : restore_from_disc(name, restore);
    } else {
        const std::string usb = drv_first_free_usb();
        if (usb.empty()) {
            const auto drives = drv_allocations();
            const bool has_any = std::ranges::any_of(drives, [](const drive_allocation &each) {
                return each.is_there && each.mount.starts_with("/udd");
            });
            return has_any ? "ERROR ALL USB ARE ALLOCATED" : "ERROR NO USB";
        }
        const std::string other = usb + "/" + name;
        is_copied = order.is_save ? copy(file, other) : restore(other);
    }
    return is_copied ? nullptr : "ERROR COPYING";
}

} // namespace

int copy_settings(const std::string &message) {
    copy_order order{};
    if (const int status = read_order(message, &order); status != 0) return status;
    std::string then;
    const bool restarts = mci_get_field(message, 4, &then) && !then.empty();
    if (restarts && stricmp(then, "SHUTDOWN") != 0) return mci_invalid(3);
    // Without it the medium would get older settings.
    if (order.is_save && sv_save_now() != 0) return mci_refuse(0, "ERROR COPYING");
    const sv_restored when = restarts ? sv_restored::from_next_start : sv_restored::at_once;
    const char *const failure = carry_out(
        order, "/SAFE_UPD/appdrive/frm_data/safevars.sfm", "master.sfm",
        [&](const std::string &from) { return sv_restore_form(from.c_str(), when) == 0; });
    if (failure != nullptr) return mci_refuse(0, failure);
    return restarts ? shut_down("M\\SHUTDOWN\\RESET") : mci_ok();
}

int copy_logs(const std::string &message) {
    copy_order order{};
    if (const int status = read_order(message, &order); status != 0) return status;
    std::string what, name;
    if (!mci_get_field(message, 4, &what)) return mci_missing(3);
    if (stricmp(what, "LOG") != 0) return mci_invalid(3);
    if (!mci_get_field(message, 5, &name, 63) || name.empty()) name = "archive.txt";
    const bool is_path = name.find_first_of("/\\:") != name.npos || name.starts_with('.');
    if (is_path) return mci_invalid(4);
    const std::string logs = "/" + std::string(eeprom_boot.logdrive) + "/logs/";
    const char *const failure = carry_out(
        order, logs + name, name, [&](const std::string &from) { return copy(from, logs + name); });
    return failure != nullptr ? mci_refuse(0, failure) : mci_ok();
}

} // namespace mci
