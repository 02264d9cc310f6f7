// The image store: where recorded video lies. A realm is a folder on a drive ("/mdd0/video") with
// partition files of one size and a control file that tells what each holds; up to 32 realms belong
// to one of two record domains, which record different sets of cameras.
//
// fs_init_realms starts the store; the first record task calls it. For threads. Times are seconds
// since 1970, unsigned.
#pragma once

#include "runtime/numbers/numbers.h"
#include "store/control/control.h"

#include <cstdint>
#include <string>
#include <vector>

// ---------------------------------------------------------------- names of things

enum rec_domain : int { REC_DOMAIN_ALL = -1, REC_DOMAIN_PRIMARY = 0, REC_DOMAIN_SECONDARY = 1 };
inline constexpr int rec_domains = 2;

// Stored files, tasks and consoles number the domains 1 and 2. What is neither is the primary.
constexpr rec_domain rec_domain_from_number(int number) {
    return number == 2 ? REC_DOMAIN_SECONDARY : REC_DOMAIN_PRIMARY;
}
constexpr int rec_domain_number(rec_domain domain) {
    return domain == REC_DOMAIN_SECONDARY ? 2 : 1;
}
const char *rec_domain_name(int domain); // "All", "Primary", "Secondary"

inline constexpr int fs_most_realms = 32;

// A partition file. {-1, -1} is none.
struct fs_partition_id {
    int realm = -1;
    int file = -1;

    explicit operator bool() const { return realm >= 0 && file >= 0; }
    bool operator==(const fs_partition_id &) const = default;
};

// ---------------------------------------------------------------- start

// Creates the store's settings. Once, before the stored ones are loaded.
void store_vars_create();

// The drive that is recorded on without a video configuration, "mdd0" or "/mdd0:"; the unit's data
// drive unless it is set before the store starts.
void set_data_drive(const char *name);

// Reads which realms there are, and reads or builds each, which takes a while on a new drive. A
// null path is the configuration that was chosen for the unit; it may have no realms, which may
// still come. `set_clock` sets a clock that lost its time to the last recording's. The number of
// usable realms. Later calls only return it.
int fs_init_realms(const char *config_path, bool set_clock);
bool fs_is_initialised();

// The last failure of this module's and the writer's calls.
int fs_last_error();
const char *fs_error_text(int code);

// ---------------------------------------------------------------- realms that come and go

// False when there is no room for another one.
bool fs_add_realm(const char *path, rec_domain domain);
// With `removed` it leaves the store; else it is read, or built when the drive has none.
bool fs_update_realm(const char *path, bool removed);
bool fs_blank_realm(const char *path);
// Forgets everything that was recorded. False when a drive didn't take that: some of it is still
// there.
bool fs_reinitialise_realms();
// Whether the store has started and could read which realms there are. Until then it stores no
// configuration over the one that it doesn't know, and nobody should add or remove realms.
bool fs_knows_realm_config();
bool fs_save_realm_config();

// ---------------------------------------------------------------- questions

int fs_find_realm(const char *path); // -1: none
// Whether an enabled realm lies on the drive or device.
bool fs_path_is_realm(const char *drive);
bool fs_realm_present(int realm);
// Of the last realm on the drive; 0 when there is none.
enum fs_realm_figure : int {
    FS_REALM_PARTITIONS = 0,
    FS_REALM_PARTITION_SIZE = 1,
    FS_REALM_DOMAIN = 2, // 1 or 2
    FS_REALM_IS_WRITTEN = 3,
};
std::uint32_t fs_realm_query(const char *drive, int figure);

// Those that can be recorded into.
std::uint32_t fs_domain_partitions(rec_domain domain);
// "/mdd0/video/DIR00001/VID00064.PAR"; empty when there is no such partition.
std::string fs_partition_path(fs_partition_id partition);
rec_domain fs_partition_domain(fs_partition_id partition);
bool fs_get_partition(fs_partition_id partition, vid_index_entry *entry);

struct fs_partition_record {
    fs_partition_id id;
    vid_index_entry entry;
};
// The primary domain's partitions that begin within the range, oldest first.
std::vector<fs_partition_record> fs_list_partitions(std::uint32_t from, std::uint32_t to,
                                                    std::size_t most);

// A domain's, or all domains', that hold something between two times, oldest first.
std::vector<fs_partition_record> fs_find_partitions(rec_domain domain, std::uint32_t from,
                                                    std::uint32_t to);
// The same of one domain with its neighbours on both sides, since text is stored with the partition
// that is closed next.
std::vector<fs_partition_record> fs_find_partitions_around(rec_domain domain, std::uint32_t from,
                                                           std::uint32_t to);
// Those of which anything is recorded.
mask64 fs_recorded_cameras();
// Calls back for each of fs_find_partitions with its path, without the extension. A `domain` of -1
// is any.
using vparts_callback = void (*)(void *argument, const char *path, int realm, int file);
void vparts_idx(std::uint32_t from, std::uint32_t span, void *argument, int domain,
                vparts_callback callback);

struct fs_realm_record {
    std::string path;  // "/mdd0/video"; empty: the slot is free
    std::string drive; // "/mdd0"
    bool enabled = false;
    int files = 0;
    std::uint32_t filesize = 0;
    rec_domain domain = REC_DOMAIN_PRIMARY;
    std::uint32_t earliest = 0; // of its recordings; 0 without any
    std::uint32_t latest = 0;
    bool is_removed = false; // taken out of the configuration, until the next start
};
// Every slot, by its number.
std::vector<fs_realm_record> fs_list_realms();
// The drives with usable realms: "/hdd0,/mdd0".
std::string fsimage_drive_string();

struct fs_store_figures {
    std::uint32_t partitions = 0, reserved = 0;
    std::uint32_t protected_now = 0, most_protected = 0;
    std::uint32_t earliest_protected = 0; // 0: none
    std::uint32_t storage = 0;            // MB
    std::uint32_t domain_partitions[rec_domains] = {};
    std::uint32_t domain_storage[rec_domains] = {};
};
fs_store_figures fs_get_figures();

// What a domain records, as configured.
mask64 rec_domain_cameras(rec_domain domain);
mask64 rec_domain_audio(rec_domain domain);

// ---------------------------------------------------------------- being told

// Told when a partition's video is gone: it was overwritten, erased by age or is being reset. Runs
// on the store's threads and must not call the store. 0, or -1 when ten are there.
struct fs_erased {
    fs_partition_id partition;
    std::uint32_t start_time;
    std::uint32_t end_time; // where the next partition begins
};
using fs_erase_callback = void (*)(const fs_erased &erased);
int fs_erase_listener_add(fs_erase_callback callback);

// Told when a domain's writer has moved to another partition.
struct fs_partition_change {
    fs_partition_id previous;
    fs_partition_id next;
    std::uint32_t time;
    rec_domain domain;
};
using fs_domain_callback = void (*)(const fs_partition_change &change);
int fs_domain_listener_add(fs_domain_callback callback, rec_domain domain);

// Logs which of the domain's locks another thread holds, and since when; true when any is held.
bool fsimage_test_locks(rec_domain domain);
