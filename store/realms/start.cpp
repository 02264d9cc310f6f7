// The store's start, and the realms that come and go with their drives.
#include "store/realms/config.h"
#include "store/realms/figures.h"
#include "store/realms/load.h"
#include "store/realms/settings.h"

#include "board/hwconfig/hwconfig.h"
#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/check/check.h"
#include "store/protect/internal.h"
#include "store/services/services.h"
#include "sysvars/clock/clock.h"

#include <algorithm>

// The default does nothing, so leave_realm can call it without a check before a writer has put its
// own function here.
std::atomic<void (*)(int realm)> store_leave_realm{[](int) {}};

namespace {

// The reference holds good while the caller keeps its store_state. The number isn't checked; it
// has to be from 0 to fs_most_realms - 1.
fs_realm &slot(store_data &store, int number) {
    return store.realms[static_cast<std::size_t>(number)];
}

// The path must match exactly. Free slots have an empty path, so take_slot passes "" to find the
// first of them.
int find_path(const store_data &store, std::string_view path) {
    for (int number = 0; number < fs_most_realms; ++number)
        if (store.realms[static_cast<std::size_t>(number)].path == path) return number;
    return -1;
}

// ---------------------------------------------------------------- reading a realm

// Held by who reads, builds or resets realms. An unmount doesn't wait for it: what was read of a
// drive that has gone meanwhile isn't used.
os_mutex &realm_work() {
    static os_mutex lock("fs_realms");
    return lock;
}

void reserve_for_archives(bool may_erase) {
    if (hw_config.reserves_for_archives) fs_reserve_for_archives(may_erase);
}

// Works on a copy, so that the list lock isn't held while the drive is read, and puts the copy
// back at the end. The caller holds realm_work. True means that the realm can be used now.
bool read_realm(int number, when_new what_then = when_new::build) {
    fs_realm realm;
    {
        const store_state store;
        realm = slot(*store, number);
    }
    // Zeroed, so the device name is empty when the drive doesn't answer.
    char physical[os_name_size] = {};
    fs_volume_info volume;
    if (fs_control(realm.mount().c_str(), FS_VOL_INFO, &volume) == 0)
        fs_get_phys_devname(volume.device, physical);
    realm.device = physical;
    log_printf(LOG_DEBUG, "FSIMAGEP: check configuration of realm: %s\n", realm.path.c_str());
    const int status = realm_load(realm, what_then);
    if (status < 0)
        log_printf(LOG_DEBUG, "FSIMAGEP: realm %s can't be used, %s: %s\n", realm.path.c_str(),
                   realm.reason.c_str(), os_error_text(-status));
    realm.enabled = status == 0;
    realm.errors = 0;
    // OS_EAGAIN doesn't count as a failure and even ends a row of them: after two other errors and
    // then OS_EAGAIN the count goes 1, 2, 0.
    realm.failures = status == 0 || status == -OS_EAGAIN ? 0 : realm.failures + 1;
    // Whatever a failed load has already filled in is dropped before the copy reaches the slot.
    if (!realm.enabled) {
        realm.partitions.clear();
        realm.control = nullptr;
    }

    {
        const store_state store;
        // leave_realm ran while the drive was read. If the copy was made at times_left 3 and the
        // slot now has 4, the copy tells of a drive that has gone, and the slot stays as
        // leave_realm left it.
        if (slot(*store, number).times_left != realm.times_left) return false;
        for (fs_partition &each : realm.partitions) {
            // The counter belongs to the whole store, so partitions read again get new numbers,
            // and whoever remembers an old one can tell that it no longer holds.
            each.generation = ++store->generations;
            each.found_expiry = each.entry.expiry_time;
        }
        slot(*store, number) = std::move(realm);
        // After the move, since the protection and the lists have to be worked out from the
        // partitions now in the slot.
        fs_protection_returns(*store, number);
        store->rebuild_lists();
    }
    // Another card has others, or none. What somebody recorded on it is no price for them.
    if (number == 0 && fs_is_initialised()) reserve_for_archives(false);
    return status == 0;
}

// Takes a realm out of use: writers close first, then the slot and the lists change under the
// lock. It doesn't need realm_work, so an unmount can call it while another realm is being read.
void leave_realm(int number, const char *reason) {
    // Before the lock is taken, as the writers use the drive to close their files.
    store_leave_realm.load()(number);
    std::shared_ptr<realm_control> closed_last; // the drive may be slow, and others need the state
    const store_state store;
    fs_realm &realm = slot(*store, number);
    // While the partitions are still there; they are cleared a few lines below.
    fs_protection_leaves(*store, realm);
    // Makes a read_realm that copied the slot earlier throw its result away.
    ++realm.times_left;
    realm.enabled = false;
    realm.reason = reason;
    realm.partitions.clear();
    // Locals are destroyed in reverse order: the lock goes first, then closed_last. If this was
    // the last reference, the control file is closed without the lock.
    closed_last = std::exchange(realm.control, nullptr);
    store->rebuild_lists();
}

// ---------------------------------------------------------------- mounts and unmounts
//
// What is mounted is read by a thread of the store, since that may take long. An unmount waits
// until the store's files are closed.

os_sem mounted;

// The realms on a drive. A predicate may choose among them.
template <typename predicate>
std::vector<int> realms_on(std::string_view drive, predicate is_wanted) {
    // Numbers are returned instead of references, so callers can go on without the lock. The
    // predicate runs with the lock held and has to be short.
    std::vector<int> found;
    const store_state store;
    for (int number = 0; number < fs_most_realms; ++number) {
        const fs_realm &realm = slot(*store, number);
        if (!realm.path.empty() && stricmp(realm.mount(), drive) == 0 && is_wanted(realm))
            found.push_back(number);
    }
    return found;
}

// Files of a drive that was unmounted since say so.
bool has_to_be_read(const fs_realm &realm) {
    // A realm removed by hand stays out when its drive is mounted again, until fs_add_realm or
    // fs_update_realm clears the mark.
    return !realm.is_removed &&
           (!realm.enabled || realm.control == nullptr || !realm.control->file.is_alive());
}

os_guarded<std::vector<std::string>> &mounted_drives() {
    static os_guarded<std::vector<std::string>> drives("fs_mounts");
    return drives;
}

// Drives with realms that couldn't be read the last time.
std::vector<std::string> unreadable_drives() {
    std::vector<std::string> drives;
    const store_state store;
    for (const fs_realm &realm : store->realms)
        if (!realm.path.empty() && realm.reason == unreadable_realm)
            drives.push_back(realm.mount());
    return drives;
}

// The store's own thread; it doesn't return. It wakes for a mount, or after retry_ticks without
// one to try unreadable realms again.
void read_mounted_realms(std::intptr_t, void *) {
    constexpr std::int64_t retry_ticks = 6000;
    for (;;) {
        const bool is_told = os_sem_timedwait(&mounted, retry_ticks) == 0;
        const os_mutex_guard hold(realm_work());
        // Takes the whole list in one step. If two drives were mounted before the thread woke,
        // this pass reads both, and the second post finds an empty list and is passed over.
        const auto drives =
            is_told ? std::exchange(*mounted_drives().lock(), {}) : unreadable_drives();
        if (drives.empty()) continue;
        for (const std::string &drive : drives) {
            // The drive may have gone again since it was put on the list.
            if (!fs_is_mount_point(drive.c_str())) continue;
            for (const int number : realms_on(drive, has_to_be_read)) {
                log_printf(LOG_DEBUG, "FSIMAGEP: mount_callback, %s %d on %s enabled\n",
                           read_realm(number) ? "realm" : "failed to enable realm", number,
                           drive.c_str());
            }
        }
        store_publish_figures();
    }
}

// Mounts are just noted for the thread. Unmounts are done right here, because the drive may go
// once this returns. realm_work isn't taken, since its holder may be busy with a slow drive.
void mount_callback(const fs_mount_record &mount, bool is_mounted) {
    if (is_mounted) {
        // The name goes in before the post; the other way round the thread could wake, find
        // nothing and wait again.
        mounted_drives().lock()->push_back(mount.mount_point);
        os_sem_post(&mounted);
        return;
    }
    const auto is_enabled = [](const fs_realm &realm) { return realm.enabled; };
    for (const int number : realms_on(mount.mount_point, is_enabled)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: mount_callback, disabling realm %d %s\n", number,
                   mount.mount_point.c_str());
        leave_realm(number, "Generic disable");
        log_printf(LOG_DEBUG,
                   "FSIMAGEP: increment drive failure count, realm %s has been disabled.\n",
                   mount.mount_point.c_str());
        store_calls.drive_failed(mount.mount_point.c_str());
    }
    store_publish_figures();
}

// Moves the clock forward but not back. With a last recorded end of 1000, a clock at 900 is set to
// 1000, while one at 1000 or later is left alone.
void set_clock_forward() {
    std::uint32_t last = 0;
    {
        // Others may have been recorded while the clock was ahead.
        const store_state store;
        // The check also passes over realms that aren't enabled: they have no partitions, so no
        // file number is below the size.
        for (const fs_realm &realm : store->realms)
            if (realm.header.file_no < realm.partitions.size())
                last = std::max(last, realm.partitions[realm.header.file_no].entry.end_time);
    }
    if (last <= timer_wall_seconds()) return;
    log_printf(LOG_DEBUG, "FSIMAGEP: *********Set RTC to last recorded image time************\n");
    clock_guess(last);
}

// Whether it's new and its domain has nothing else to record into.
bool is_needed_at_once(int number) {
    // Asked anew before each build: once one new realm has given its domain partitions, the next
    // new one there is left for later.
    const store_state store;
    const fs_realm &realm = slot(*store, number);
    return realm.reason == uncreated_realm && realm.takes_writes() &&
           fs_domain_partitions(realm.domain) == 0;
}

int usable_realms() {
    const store_state store;
    return static_cast<int>(
        std::ranges::count_if(store->realms, [](const fs_realm &each) { return each.enabled; }));
}

} // namespace

// Runs under realm_work from start to end. A second call changes nothing and just counts the
// usable realms.
int fs_init_realms(const char *config_path, bool set_clock) {
    const os_mutex_guard hold(realm_work());
    if (fs_is_initialised()) return usable_realms();
    parse_domain_file();
    const std::string path = config_path != nullptr ? config_path : drv_vidcfg_path();
    bool is_known = false;
    std::vector<fs_realm> configured = parse_vidcfg(path, &is_known);
    const int count = static_cast<int>(configured.size());
    std::vector<int> domains;
    {
        const store_state store;
        store->configured = count;
        store->knows_configuration = is_known;
        // The array has fs_most_realms places, and the configuration may not bring more. The count
        // was taken before, and the loops below rely on realms filling the slots from 0.
        std::ranges::move(configured, store->realms.begin());
        for (const fs_realm &each : store->realms)
            if (!each.path.empty()) domains.push_back(rec_domain_number(each.domain));
    }
    check_required_record_domains(domains);
    // Nobody waits for more new realms than recording needs to begin; those that are mounted are
    // built later. What is there is read first: the oldest video is overwritten, wherever it is.
    for (int number = 0; number < count; ++number) read_realm(number, when_new::leave);
    for (int number = 0; number < count; ++number)
        if (is_needed_at_once(number)) read_realm(number);
    // The store isn't marked as initialised yet, so read_realm hasn't done this for realm 0. Here
    // erasing is allowed, unlike after a later change of card.
    reserve_for_archives(true);
    if (set_clock) set_clock_forward();
    store_publish_figures();

    // Has to exist before the thread waits on it and before mount_callback can post to it.
    OS_SEM_CREATE(&mounted, "fs_mounts", 0);
    fs_protect_start();
    store_check_init();
    // The thread takes realm_work before it reads anything, so it can't touch a realm until this
    // function has returned.
    create_task("FS_REALMS", read_mounted_realms, 0, nullptr, 0x4000, 10);
    {
        const store_state store;
        store->is_initialised = true;
    }
    // Comes last, when the semaphore, the thread and the initialised mark that the callback's work
    // depends on are there.
    fs_mount_monitor(mount_callback, nullptr, nullptr, nullptr, true);
    keep_config_on_new_drives();
    const int usable = usable_realms();
    log_printf(LOG_DEBUG, "FSIMAGEP: %d total realms, %d usable video realms\n", count, usable);
    return usable;
}

bool fs_is_initialised() {
    const store_state store;
    return store->is_initialised;
}

// ---------------------------------------------------------------- by hand

namespace {

// Sizes that suit the drive: about 1 % of it is left to others.
void size_for_drive(fs_realm &realm) {
    // When the drive doesn't answer, both sizes stay as they were.
    fs_volume_info volume;
    if (fs_control(realm.mount().c_str(), FS_VOL_INFO, &volume) != 0) return;
    constexpr std::uint32_t mb = 1024 * 1024;
    const auto size = static_cast<std::uint32_t>(volume.capacity / mb);
    const std::uint32_t gb = size / 1024;
    // A drive of 50 GB gets partitions of 10 MB, one of 500 GB gets 200 MB.
    realm.filesize = (gb <= 60 ? 10 : gb <= 120 ? 50 : gb <= 250 ? 100 : 200) * mb;
    // One MB is 16 units of 64 KiB, so this is a hundredth of the drive, kept between 64 MiB and 1
    // GiB. 50 GB are 51200 MB: 512 * 16 = 8192 units, or 512 MiB. 500 GB would give 81920 and are
    // held at 16384.
    realm.disk_offset = std::clamp(size / 100 * 16, 1024U, 16384U);
}

// The realm's slot, or a free one that gets the path; -1 when there is none.
int take_slot(const char *path, bool &is_new) {
    // Search and claim happen under one lock, so two callers can't get the same free slot.
    const store_state store;
    const int number = find_path(*store, path);
    is_new = number < 0;
    if (!is_new) return number;
    const int free = find_path(*store, "");
    if (free < 0) {
        log_printf(LOG_DEBUG, "FSIMAGEP: cannot add %s, no realm available\n", path);
        return -1;
    }
    fs_realm &realm = slot(*store, free);
    realm = {};
    realm.path = std::string(path).substr(0, 63);
    ++store->configured;
    return free;
}

} // namespace

// A known realm is taken out of use, set up anew and read again. True means that it has a slot,
// not that it can be used; read_realm's result isn't passed on.
bool fs_add_realm(const char *path, rec_domain domain) {
    const os_mutex_guard hold(realm_work());
    bool is_new = false;
    const int number = take_slot(path, is_new);
    if (number < 0) return false;
    if (!is_new) leave_realm(number, "Reconfigure");
    fs_realm sized;
    {
        const store_state store;
        // Sizing asks the drive, so it's done on a copy without the lock. Just the two sizes are
        // taken back from it.
        sized = slot(*store, number);
    }
    // A known realm that is present keeps its sizes, since its files were made with them.
    if (is_new || !fs_realm_present(number)) size_for_drive(sized);
    {
        const store_state store;
        fs_realm &realm = slot(*store, number);
        realm.filesize = sized.filesize;
        realm.disk_offset = sized.disk_offset;
        realm.is_buffered = true;
        realm.is_removed = false;
        realm.domain = domain;
    }
    read_realm(number);
    store_publish_figures();
    return true;
}

bool fs_update_realm(const char *path, bool removed) {
    log_printf(LOG_DEBUG, "FSIMAGEP: fs_update_realm, locate realm: %s, removed=%d\n", path,
               removed);
    // True even when no realm has this path: it's then as gone as was asked.
    if (removed) return fs_blank_realm(path), true;
    const os_mutex_guard hold(realm_work());
    bool is_new = false;
    const int number = take_slot(path, is_new);
    if (number < 0) return false;
    if (is_new) return fs_add_realm(path, REC_DOMAIN_PRIMARY);
    bool enabled = false;
    {
        const store_state store;
        slot(*store, number).is_removed = false;
        enabled = slot(*store, number).enabled;
    }
    // One in use isn't read again, so its writers aren't disturbed.
    if (!enabled) read_realm(number);
    store_publish_figures();
    return true;
}

bool fs_blank_realm(const char *path) {
    const int number = fs_find_realm(path);
    if (number < 0) return false;
    log_printf(LOG_DEBUG, "FSIMAGEP: blanking video realm for: %s\n", path);
    {
        const store_state store;
        // Marked before it's left. Otherwise the mount thread could find it disabled in between
        // and read it in again.
        slot(*store, number).is_removed = true;
    }
    leave_realm(number, "Blank realm");
    store_publish_figures();
    return true;
}

// Survey and build work on a copy, while the slot is out of use. A realm that is missing or
// doesn't take writes is refused before anything is closed.
bool fs_rebuild_realm(int number) {
    const os_mutex_guard hold(realm_work());
    fs_realm realm;
    {
        const store_state store;
        realm = slot(*store, number);
    }
    if (realm.path.empty() || realm.read_only || realm.is_protected) return false;
    leave_realm(number, "Reconfigure");
    // Stops at the first failure, so the control file isn't written from an incomplete survey or
    // build.
    const bool is_built = realm_survey(realm) == 0 && realm_build(realm, false) == 0 &&
                          realm_write_control(realm) == 0;
    // Read whatever the outcome, so a failed rebuild doesn't by itself keep the realm out of use.
    const bool is_read = read_realm(number);
    store_publish_figures();
    return is_built && is_read;
}

bool fs_reinitialise_realms() {
    const os_mutex_guard hold(realm_work());
    bool is_done = true;
    for (int number = 0; number < fs_most_realms; ++number) {
        fs_realm realm;
        {
            const store_state store;
            // Copied before leave_realm, which clears the slot's partitions; their number is
            // needed for the new control file.
            realm = slot(*store, number);
        }
        if (!realm.can_be_written()) continue;
        log_printf(LOG_DEBUG, "FSIMAGEP: reinitialise %s\n", realm.path.c_str());
        leave_realm(number, "Initialise");
        // Headers first: whatever stops this, no line leads to video that shall be gone.
        const bool is_cleared =
            realm_build(realm, true) == 0 &&
            control_build(realm.path,
                          {static_cast<std::uint32_t>(realm.partitions.size()), realm.filesize},
                          std::vector<vid_index_entry>(realm.partitions.size())) == 0;
        // read_realm stands first so that it runs even after a failure. One realm that fails makes
        // the result false, but the others are still done.
        is_done = read_realm(number) && is_cleared && is_done;
    }
    store_calls.events_forget_video();
    store_publish_figures();
    return is_done;
}
