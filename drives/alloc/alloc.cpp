/*
 * Gives USB drives their mount names as they arrive, and keeps the list of drives that hold video
 * or own a name. Both work on one locked table, which is filled when the application drive
 * arrives; until then changes to the list fail with -OS_EIO, and a stick without a usable name may
 * have to wait. A change copies the entries, alters them and stores the list; if storing fails,
 * the copy and the former name on the stick are put back. At the start the application drive is
 * dealt with first and the USB monitor is started last, since it asks for names from then on.
 */
#include "drives/alloc/alloc.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "drives/alloc/internal.h"
#include "drives/services/services.h"
#include "drives/setup/setup.h"
#include "drives/usbmon/usbmon.h"
#include "fs/api/api.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "sysvars/forms/forms.h"
#include "sysvars/pending/pending.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>

namespace {

constexpr int usb_names = 16;
constexpr std::uint32_t usb_disk = 0x00040100;
// Written under sv_guard in drv_alloc_refresh, because the registry has its address and others
// read it there.
std::uint32_t mounted_usb_drives = 0; // the setting

// Mount points have a slash, drv_is_mounted takes the name without it: "/udd3" asks for "udd3".
// The test for the slash also keeps substr(1) from throwing on an empty name.
bool is_mounted(const std::string &mount) {
    return mount.starts_with('/') && drv_is_mounted(mount.substr(1));
}

// Tries "/udd0" to "/udd15" and returns "" when none is left. A name counts as used when the list
// has it, even if its stick is away: with "/udd0" mounted and "/udd1b" in the list, the result is
// "/udd2". The caller can rule out one more name with `taken`.
std::string first_free_name(allocation_table &table, const std::string &taken) {
    for (int number = 0; number < usb_names; ++number) {
        const std::string name = "/udd" + std::to_string(number);
        if (name != taken && !table.names(name) && !is_mounted(name)) return name;
    }
    return {};
}

// The setting has no slash, mount points have one. It is copied under the guard, so that the
// caller can go on without it.
std::string application_drive() {
    const sv_guard others_set_it;
    return "/" + std::string(eeprom_boot.appdrive);
}

// In ticks, like the waiting time of an arrival that it is compared with.
constexpr std::int64_t patience = 5 * os_ticks_per_second();

// The allocations say which names are taken, and by whom. They are about to be there. Where a stick
// holds them they may be on this one, unless it is known by another name.
bool may_still_be_read(const allocation_table &table, const stick_name &written,
                       const usb_arrival &arrival) {
    // True means that the stick gets no name yet. With the application drive on a disk, this holds
    // until the list is read or the arrival is the last one. With the application drive on a
    // stick, waiting for the list could mean waiting for this very stick, so that only one with
    // another name written on it waits, and for less than five seconds.
    if (table.is_read || arrival.is_last) return false;
    const std::string application = whole_drive(application_drive());
    return !is_usb_name(application) ||
           (!written.mount.empty() && written.mount != application && arrival.waited < patience);
}

// Sticks stay with their site when its unit is exchanged: the list came along.
bool belongs_here(const allocation_table &table, const stick_name &written) {
    // The second way needs the list: with "/udd0" noted for K1 there, a unit K2 accepts a stick
    // that bears K1 and "/udd0", but not one that bears K3.
    return written.number == serial_number() ||
           (written.number != no_number && written.number == table.number_of(written.mount));
}

// For the unit that may get the list one day: one of ours is there. Another unit's number stays.
bool note_number(allocation_table &table, const std::string &name) {
    // True only when something was changed, which tells the callers that the list has to be
    // stored.
    if (!table.names(name) || !table.number_of(name).empty()) return false;
    table.set_number(name, serial_number());
    return true;
}

// Goes by the names written on the disks and not by what is mounted, so it also finds a stick that
// still waits for its mount.
bool carries_another(const std::string &name, const std::string &device) {
    const auto disks = fs_get_device_list(usb_disk, true);
    return std::ranges::any_of(disks, [&](const fs_device_record &each) {
        return each.name != device && read_drive_name(each.name) == name;
    });
}

// For one that has no name of its own.
std::string find_name(allocation_table &table, const usb_arrival &arrival,
                      const std::string &taken) {
    // The default name comes first, then the lowest free number. `taken` is ruled out for both,
    // and the result is "" when all names are used.
    const std::string &usual = arrival.default_name;
    if (!usual.empty() && usual != taken && !table.names(usual) && !is_mounted(usual)) return usual;
    return first_free_name(table, taken);
}

// An empty result means no name for now, or that none is free. Decisions that depend on waiting
// look at arrival.waited and arrival.is_last, so a later call for the same stick can end
// differently.
std::string name_usb_drive(const usb_arrival &arrival) {
    const std::string &device = arrival.device;
    const stick_name written = read_stick_name(device);
    const auto table = allocations().lock();
    // Empty for a visitor's stick, whose written name counts for nothing here.
    const std::string own = belongs_here(*table, written) ? written.mount : "";
    if (!own.empty() && !is_mounted(own)) {
        log_printf(LOG_DEBUG, "DRV_ALLOC: re-assign mount name to %s\n", own.c_str());
        // The stick gets its own name even before the list is read, but the table is left alone
        // until then. note_numbers catches up on the number later, if the list names the stick.
        if (table->is_read) {
            if (!table->names(own)) table->all.push_back({own, ALLOC_NAME});
            // note_number has to come first: the number is then in the table even if the list
            // isn't stored because the drive is unknown.
            if (note_number(*table, own) && !sv_drive_is_unknown()) store_allocations(*table);
        }
        return own;
    }
    if (!own.empty())
        log_printf(
            LOG_DEBUG,
            "DRV_ALLOC: Cannot assign configured mount name %s to device %s, already used by "
            "another one\n",
            own.c_str(), device.c_str());
    if (may_still_be_read(*table, written, arrival)) return {};
    std::string name = find_name(*table, arrival, "");
    // A visitor's stick isn't taken for the application drive, which may be in a higher socket.
    if (const std::string application = whole_drive(application_drive()); name == application) {
        // The stick would get the application drive's name. If another disk bears that name, this
        // one takes a different one at once. Otherwise it waits up to five seconds for the owner
        // to appear, and then gets the name after all: so a new stick can replace a broken one.
        if (carries_another(application, device))
            name = find_name(*table, arrival, application);
        else if (arrival.waited < patience && !arrival.is_last)
            return {};
    }
    // The name is neither written onto the stick nor entered in the list here. It becomes
    // permanent with drv_allocate_video or drv_reserve_usb.
    log_printf(LOG_DEBUG, "DRV_ALLOC: Mount name of %s is %s\n", device.c_str(), name.c_str());
    return name;
}

// Stores the list, or takes back what was changed in it.
int store_or_undo(allocation_table &table, std::vector<allocation> before) {
    // `before` has to be copied ahead of the first change and under the same lock, or the changes
    // of other threads would be lost with it.
    const int status = store_allocations(table);
    if (status != 0) table.all = std::move(before);
    return status;
}

// Undoes what was written onto a USB drive when the list can't be stored.
class drive_name_change {
  public:
    // An empty name clears the number as well. If the stick already bears both, nothing is written
    // and undo has nothing to do.
    int write(const std::string &disk, const std::string &name) {
        const stick_name before = read_stick_name(disk);
        const stick_name next{name.empty() ? "" : serial_number(), name};
        if (before == next) return 0;
        const int status = write_stick_name(disk, next);
        // Noted only after a successful write, so undo never touches a stick that wasn't changed.
        if (status == 0) disk_ = disk, before_ = before;
        return status;
    }
    // Puts back the former number together with the name. A failure here isn't reported.
    void undo() const {
        if (!disk_.empty()) write_stick_name(disk_, before_);
    }

  private:
    // Empty as long as there is nothing to undo.
    std::string disk_;
    stick_name before_;
};

// Of sticks that came before the list did.
bool note_numbers(allocation_table &table) {
    // Only a stick that is mounted by the name written on it counts; a visitor's with the same
    // name may be mounted by another one. note_number stands before has_news in the condition, so
    // that it runs for the remaining sticks after the first success.
    bool has_news = false;
    for (const fs_device_record &each : fs_get_device_list(usb_disk, true))
        if (const std::string name = read_drive_name(each.name);
            table.is_read && !name.empty() && usb_disk_at(name) == each.name)
            has_news = note_number(table, name) || has_news;
    return has_news;
}

void application_drive_arrived() {
    if (!sv_owns_drive()) return;
    {
        const auto table = allocations().lock();
        // The table is known, but this drive has no list: the table is kept and written onto it,
        // instead of being replaced by reading.
        const bool lacks_ours = table->is_read && lacks_allocations();
        // The list of a card that wasn't in since the start waits for the next one: read now, it
        // would get onto the next card, too.
        const bool has_another = table->is_read && !lacks_ours && sv_drive_is_unknown();
        // Reads at the first arrival, and again when a known drive with a list comes back.
        if (!lacks_ours && !has_another) read_allocations(&*table);
        // note_numbers goes first, since with lacks_ours in front its numbers wouldn't get into
        // the list that is stored. After a failed first read both are false, so a list that can't
        // be read isn't written over.
        if (!has_another && (note_numbers(*table) || lacks_ours)) store_allocations(*table);
    }
    // Older firmware wrote no name onto the stick that was chosen. It has the unit's settings, and
    // one that stands in for it has none.
    const std::string mount = application_drive();
    posix::unlink((mount + unfinished_move).c_str());
    const std::string disk = usb_disk_at(mount);
    if (!disk.empty() && read_drive_name(disk).empty() &&
        fs_read_text((mount + "/frm_data/safevars.sfm").c_str()))
        name_application_drive(mount);
}

} // namespace

// Nothing is undone or returned: a stick that can't take the name still serves as application
// drive, and the log tells of the risk.
void name_application_drive(const std::string &mount) {
    const int status = drive_name_change().write(usb_disk_at(mount), whole_drive(mount));
    if (status != 0)
        log_printf(LOG_ERROR,
                   "DRV_ALLOC: %s can't keep its name (%s): at a start another stick may be taken "
                   "for it\n",
                   mount.c_str(), status == -OS_EBADFORMAT ? "no room" : os_error_text(-status));
}

// Made at the first call, so it doesn't depend on the order in which other files set up their
// globals. Keep the lock for as long as a pointer or reference into the table is in use.
os_guarded<allocation_table> &allocations() {
    static os_guarded<allocation_table> table("DRV_ALLOC");
    return table;
}

// Compares the full mount point and ignores case: "/udd1" doesn't find "/udd1b", unlike names().
// The pointer is valid until entries are added or erased.
allocation *allocation_table::find(const std::string &mount) {
    const auto found = std::ranges::find_if(
        all, [&](const allocation &each) { return stricmp(each.mount, mount) == 0; });
    return found != all.end() ? &*found : nullptr;
}

bool allocation_table::has(const std::string &mount, unsigned types) {
    const allocation *const found = find(mount);
    return found != nullptr && (found->types & types) != 0;
}

// Compares whole drives, so "/udd1b" counts for "/udd1". Case matters here: pass the name in lower
// case and without a partition.
bool allocation_table::names(const std::string &drive, unsigned types) {
    return std::ranges::any_of(all, [&](const allocation &each) {
        return (each.types & types) != 0 && whole_drive(each.mount) == drive;
    });
}

// Partitions of a stick have entries of their own; the first one with a number speaks for the
// drive.
std::string allocation_table::number_of(const std::string &drive) const {
    const auto found = std::ranges::find_if(all, [&](const allocation &each) {
        return !each.number.empty() && whole_drive(each.mount) == drive;
    });
    return found != all.end() ? found->number : "";
}

// Changes existing entries only. A new drive has to be entered before its number is set.
void allocation_table::set_number(const std::string &drive, const std::string &number) {
    for (allocation &each : all)
        if (whole_drive(each.mount) == drive) each.number = number;
}

// ---------------------------------------------------------------- questions

std::vector<drive_allocation> drv_allocations() {
    constexpr std::string_view kinds[] = {"/mdd", "/hdd", "/edd", "/udd", "/idd"};
    std::vector<drive_allocation> drives;
    for (const fs_mount_record &each : fs_get_mount_list())
        if (std::ranges::any_of(kinds, [&](std::string_view kind) {
                return strnicmp(each.mount_point, kind, kind.size()) == 0;
            }))
            drives.push_back({str_lower_copy(each.mount_point), false, 1, true});
    // The list is laid over what is mounted. A drive that is only in the list is away and is added
    // with is_there false.
    const auto table = allocations().lock();
    for (const allocation &each : table->all) {
        auto found = std::ranges::find(drives, each.mount, &drive_allocation::mount);
        // insert returns the place of the new element, which is needed because the vector may have
        // moved.
        if (found == drives.end()) found = drives.insert(found, {each.mount, false, 1, false});
        found->keeps_video = (each.types & ALLOC_VIDEO) != 0;
        found->domain = each.domain;
        found->keeps_name = (each.types & ALLOC_NAME) != 0;
    }
    std::ranges::sort(drives, {}, &drive_allocation::mount);
    return drives;
}

bool drv_is_allocated_as_video(const std::string &mount) {
    return allocations().lock()->has(mount, ALLOC_VIDEO);
}

std::string drv_first_free_usb() {
    auto drives = drv_allocations();
    // Disks that the video configuration names aren't allocated. They serve where there is nothing
    // else, since settings may lie there.
    std::ranges::stable_sort(drives, {}, [](const drive_allocation &each) {
        // False sorts before true, so drives without recordings come first, and the stable sort
        // keeps them in the order of their names. With recordings on "/udd0" and none on "/udd2",
        // "/udd2" is found first.
        return drive_calls.has_recordings.load()(each.mount.c_str());
    });
    const std::string application = whole_drive(application_drive());
    // Locked only now, because drv_allocations above takes the same lock itself.
    const auto table = allocations().lock();
    const auto found = std::ranges::find_if(drives, [&](const drive_allocation &each) {
        return each.is_there && is_usb_name(each.mount) && whole_drive(each.mount) != application &&
               !table->has(each.mount, ALLOC_VIDEO | ALLOC_APPLICATION);
    });
    return found != drives.end() ? found->mount : "";
}

// ---------------------------------------------------------------- changes

int drv_allocate_video(const std::string &mount, int domain) {
    // The list is compared by case in several places, so entries are made in lower case.
    const std::string name = str_lower_copy(mount);
    if (!is_drive_name(name) || !is_mounted(name)) return -OS_ENODEV; // a RAM disk forgets
    unsigned types = ALLOC_VIDEO;
    drive_name_change naming;
    // Its recordings are looked for under the same name, whatever socket it is in.
    if (is_usb_name(name)) {
        if (const int status = naming.write(usb_disk_at(name), whole_drive(name)); status != 0)
            return status;
        types |= ALLOC_NAME;
    }
    const auto table = allocations().lock();
    if (!table->is_read) return -OS_EIO;
    log_printf(LOG_DEBUG, "DRV_ALLOC: Allocating drive %s as video\n", name.c_str());
    std::vector<allocation> before = table->all;
    allocation *entry = table->find(name);
    if (entry == nullptr) entry = &table->all.emplace_back(allocation{name});
    // Adds to the types, so that a name reserved earlier stays. A domain other than 2 becomes 1.
    entry->types |= types;
    entry->domain = domain == 2 ? 2 : 1;
    // Comes after the entry was made, since set_number skips drives that the list doesn't have.
    if (is_usb_name(name)) table->set_number(whole_drive(name), serial_number());
    const int status = store_or_undo(*table, std::move(before));
    if (status != 0) naming.undo();
    return status;
}

int drv_free_video(const std::string &mount) {
    const auto table = allocations().lock();
    if (!table->is_read) return -OS_EIO;
    allocation *const entry = table->find(mount);
    // The list that waits for the next start may name it.
    if (entry == nullptr) return sv_drive_is_unknown() ? store_allocations(*table) : 0;
    std::vector<allocation> before = table->all;
    // A stick with a name of its own keeps its entry for that; an entry without any type left is
    // dropped. `entry` may not be used after the erase.
    entry->types &= ~static_cast<unsigned>(ALLOC_VIDEO);
    std::erase_if(table->all, [](const allocation &each) { return each.types == 0; });
    log_printf(LOG_DEBUG, "DRV_ALLOC: alloc type video deallocated for %s\n", mount.c_str());
    return store_or_undo(*table, std::move(before));
}

int drv_reserve_usb(const std::string &mount, const std::string &name) {
    const std::string old_name = whole_drive(mount);
    const std::string new_name = str_lower_copy(name);
    const std::string disk = usb_disk_at(old_name);
    const bool is_removed = name.empty();
    // A stick that is away can only be made to lose its name, which is then done in the list
    // alone.
    if (disk.empty() && !(is_removed && is_usb_name(old_name))) return -OS_ENODEV;
    // The name has to be that of a whole USB drive: "/hdd1" and "/udd1b" are both refused.
    if (!is_removed && (!is_usb_name(new_name) || whole_drive(new_name) != new_name))
        return -OS_EINVAL;
    {
        // All refusals come before the stick is written. The lock is given up in between, so the
        // copy for undoing is taken anew below.
        const auto table = allocations().lock();
        if (!table->is_read) return -OS_EIO;
        if (is_removed && table->names(old_name, ALLOC_VIDEO)) return -OS_EBUSY;
        const bool is_taken = table->names(new_name) || is_mounted(new_name);
        // Its present name is mounted and perhaps listed, which is no conflict when it is to keep
        // it.
        if (!is_removed && new_name != old_name && is_taken) return -OS_EEXIST;
    }
    // One that never comes back gives its name to others, too.
    drive_name_change naming;
    if (!disk.empty())
        if (const int status = naming.write(disk, new_name); status != 0) return status;
    {
        const auto table = allocations().lock();
        std::vector<allocation> before = table->all;
        // Goes through all partitions of the drive and replaces just the front of the mount point:
        // "/udd0b" becomes "/udd5b" and keeps its video.
        for (allocation &each : table->all) {
            if (whole_drive(each.mount) != old_name) continue;
            if (is_removed)
                each.types &= ~static_cast<unsigned>(ALLOC_NAME);
            else
                each.mount.replace(0, old_name.size(), new_name);
        }
        // The name needs an entry with ALLOC_NAME, or it would look free to others while the stick
        // is away and keeps no video.
        if (!is_removed && !table->names(new_name, ALLOC_NAME))
            table->all.push_back({new_name, ALLOC_NAME});
        table->set_number(is_removed ? old_name : new_name, is_removed ? "" : serial_number());
        std::erase_if(table->all, [](const allocation &each) { return each.types == 0; });
        if (const int status = store_or_undo(*table, std::move(before)); status != 0) {
            naming.undo();
            return status;
        }
    }
    if (is_removed || new_name == old_name) return 0;
    // The lock is free again by now, as name_usb_drive takes it too. If the remount fails, stick
    // and list already have the new name.
    if (const int status = usb_mon_remount(disk); status != 0) return status;
    return is_mounted(new_name) ? 0 : -OS_EIO;
}

bool drv_choose_application(const std::string &drive) {
    // Shelves are asked late, and a RAM disk is empty then.
    const std::string name = str_lower_copy(drive);
    const bool comes_late = name.starts_with("edd");
    const bool is_empty = name.starts_with("rdd") && !hw_config.network_boot;
    if (comes_late || is_empty || !drv_is_mounted(name)) return false;
    const std::string mount = "/" + name;
    // When move_application takes the drive on, the boot setting isn't touched here. Otherwise the
    // choice is left pending and holds from the next start.
    if (!hw_config.network_boot && move_application(mount)) return true;
    if (is_usb_name(mount)) name_application_drive(mount);
    pending_change_boot([&](eeprom_boot_data &next) {
        pending_set_text(next.appdrive, name);
        eeprom_write_boot(eeprom_boot); // at once
    });
    return true;
}

// ---------------------------------------------------------------- start

void drv_alloc_refresh() {
    // Counts file systems, not sticks: one with two partitions counts twice.
    std::uint32_t count = 0;
    for (const fs_mount_record &each : fs_get_mount_list())
        if (is_usb_name(each.mount_point)) ++count;
    {
        const sv_guard others_read_it;
        if (count == mounted_usb_drives) return;
        mounted_usb_drives = count;
    }
    // Told after the guard is released, and only when the number has changed.
    sv_mark_changed("drv_usb_mounted");
}

void drv_alloc_init() {
    static const sv_definition settings[] = {
        {"drv_usb_mounted", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &mounted_usb_drives, 4, 1,
         nullptr, "File systems of USB drives that are mounted"},
    };
    sv_register(SV_DISK, settings);
    drv_on_application_drive(application_drive_arrived);
    // The application drive may be there already, so the hook's work is done by hand once. This
    // comes before the USB monitor starts, so that the first sticks can find the list read.
    if (drv_root_ioctl(eeprom_boot.appdrive) == 0) application_drive_arrived();
    // Who chose another drive mostly restarts the unit next.
    shutdown_hook_add([](std::intptr_t value) {
        // The value is passed on unchanged.
        drv_finish_choice();
        return value;
    });
    usb_mon_init(name_usb_drive, drv_alloc_refresh);
}
