// Inside the store: the realms with their partitions, and the lists in which each domain's
// partitions stand by time. Everything here is reached through `store_state`, which holds the list
// lock: look, change, and let go; the drive is used before or after.
#pragma once

#include "store/control/control.h"
#include "store/partition/partition.h"
#include "store/realms/locks.h"
#include "store/realms/realms.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

enum class partition_use : std::uint8_t {
    idle,
    taken,  // opened, being written or being closed
    failed, // its file couldn't be opened
};

struct fs_partition {
    vid_index_entry entry;
    // Another number means that the video that was there is gone.
    std::uint32_t generation = 0;
    partition_use use = partition_use::idle;
    bool is_of_run = false; // begun by the write-once run, since the unit started
    // The end of its protection as it was when the drive was read; 0: it was protected since.
    std::uint32_t found_expiry = 0;
    // That end before the clock moved it last, which its line may still tell.
    std::uint32_t moved_from = 0;
    // While it is written, and until what closes it is safe on the drive.
    shared_index growing;
};

// A control file that is written now and then. Under the realm's control lock.
struct realm_control {
    control_file file;
    store_drive drive;
    realm_control(control_file &&is, store_drive &&lies_on)
        : file(std::move(is)), drive(std::move(lies_on)) {}
};

struct fs_realm {
    // As configured.
    std::string path;              // "/mdd0/video"; empty: the slot is free
    int max_blocks = 0;            // above 0: at most so many partitions
    std::uint32_t filesize = 0;    // of a partition
    std::uint32_t disk_offset = 0; // in 64 KiB: where on the drive partitions may begin
    int cluster_offset = 0;
    int day_mask = 0;
    int month_mask = 0;
    bool is_buffered = false;
    bool read_only = false;
    rec_domain domain = REC_DOMAIN_PRIMARY;
    bool is_removed = false; // by hand; its drive may still be there

    // As found.
    std::string device;        // the physical one: "DM0"
    bool is_protected = false; // the drive doesn't take anything
    bool enabled = false;
    std::string reason = "Initialise"; // why it is as it is
    unsigned times_left = 0;           // by unmounts and by hand
    int errors = 0;                    // partitions in a row that couldn't be written
    int failures = 0;                  // in a row to read the realm
    control_header header;
    std::vector<fs_partition> partitions;
    std::shared_ptr<realm_control> control;

    std::string mount() const { return path.substr(0, path.find('/', 1)); } // "/mdd0"
    std::string file_path(int file) const;
    bool takes_writes() const { return !read_only && !is_protected; }
    bool can_be_written() const { return enabled && takes_writes(); }
};

struct tlist_entry {
    std::uint32_t start_time = 0;
    fs_partition_id id;

    // Never written ones first.
    auto operator<=>(const tlist_entry &other) const {
        return std::pair(start_time, std::pair(id.realm, id.file)) <=>
               std::pair(other.start_time, std::pair(other.id.realm, other.id.file));
    }
    bool operator==(const tlist_entry &) const = default;
};

// What is overwritten first. Recordings from before the clock was set back are older than what was
// recorded since, whatever times they bear.
struct overwrite_order {
    int era = 0;
    std::uint32_t start = 0;
    auto operator<=>(const overwrite_order &) const = default;
};

struct store_data {
    std::array<fs_realm, fs_most_realms> realms;
    std::array<std::vector<tlist_entry>, rec_domains> lists;
    // Partitions that end long after the next one in the list begins; nothing until somebody asks.
    std::array<std::optional<std::vector<tlist_entry>>, rec_domains> far_reaching;
    // The clock was set back since some partition of the domain began; their lines have to tell it.
    std::array<bool, rec_domains> was_set_back{};
    std::array<bool, rec_domains> tells_set_back{};
    std::array<std::uint32_t, rec_domains> last_start{}; // of the partition written last
    std::array<fs_partition_id, rec_domains> writing{};
    // What is recorded up to a time is protected until another one.
    struct protection {
        std::uint32_t owner; // the number of an event that may change it; 0: of nobody
        std::uint32_t end;
        std::uint32_t expiry;
        std::uint64_t lapse; // milliseconds since the start, since the clock may be set back
    };
    std::vector<protection> protections;
    std::uint32_t last_owner = 0;
    // What the primary domain has recorded since a time isn't overwritten (store/protect).
    struct {
        std::uint32_t since = 0;
        int begun = -1; // partitions; -1: there is no such time
        bool is_kept = true;
    } run;
    std::uint32_t generations = 0;
    // The clock as store/protect saw it last, and the unit's uptime then. 0: not yet.
    struct {
        std::uint32_t time = 0;
        std::uint32_t uptime = 0;
    } clock;
    // When the unit was last on before it started, as far as known, and when that start was: as the
    // clock told it then, and as it's known best.
    struct {
        std::uint32_t last_on = 0;
        std::int64_t time = 0;
        std::int64_t believed = 0;
        std::uint32_t uptime = 0;
    } start;
    // It has leapt ahead, maybe while the unit was off, and isn't believed yet. `to` 0: it hasn't.
    struct clock_leap {
        std::uint32_t from = 0;
        std::uint32_t to = 0;
        std::uint32_t uptime = 0;
    } leap;
    bool keeps_doubtful = true;           // there is room for what only the leap has ended
    std::vector<fs_partition_id> redated; // whose protection has moved; their lines have to tell it
    // That of drives that are away, by start time and file: the clock moves it, too.
    struct away_protection {
        std::uint32_t expiry;
        std::array<std::uint32_t, 2> told; // by the line: one of them
        std::uint32_t found_expiry;
    };
    std::map<std::pair<std::uint32_t, int>, away_protection> away;
    int configured = 0;
    bool is_initialised = false;
    bool knows_configuration = false;

    // Null when it isn't there or its realm isn't enabled.
    fs_partition *find(fs_partition_id id);
    fs_realm *realm_of(fs_partition_id id);
    const std::vector<tlist_entry> &list(rec_domain domain) const {
        return lists[static_cast<std::size_t>(domain)];
    }

    overwrite_order order_of(const tlist_entry &each);
    // Recording goes on at an earlier time than before, in this partition.
    void note_set_back(fs_partition_id id, std::uint32_t time);

    // After realms came or went.
    void rebuild_lists();
    // After a partition's start time changed.
    void move_in_list(fs_partition_id id, std::uint32_t old_start);
    // The place of a partition in its domain's list; -1 without it.
    int list_position(fs_partition_id id);
    // Those in front of a place in the list that end at the time or later, perhaps one twice, and
    // the one that is being written. After the clock was set back they may stand anywhere; the list
    // has hundreds of thousands, so it isn't gone through for each question.
    std::vector<tlist_entry> lasting_until(rec_domain domain,
                                           std::vector<tlist_entry>::const_iterator behind,
                                           std::uint32_t time);
    // The partition holds nothing any more.
    void forget(fs_partition &partition);
};

class store_state {
  public:
    explicit store_state(int line = __builtin_LINE()) : hold_(lock_tslist(), line) {}
    store_data *operator->() const { return &data(); }
    store_data &operator*() const { return data(); }

  private:
    static store_data &data();
    store_guard hold_;
};

// ---------------------------------------------------------------- what the modules share

enum store_error : int {
    STORE_OK = 0,
    STORE_OPEN_ERROR = 1,
    STORE_NO_MEMORY = 2,
    STORE_READ_ERROR = 3,
    STORE_WRITE_ERROR = 4,
    STORE_INVALID_DATA = 5,
    STORE_NO_PARTITIONS = 6,
    STORE_INVALID_PARAMETER = 7,
};
void fs_set_error(store_error code);

// Writes the present state of partitions' lines. {realm, -1} is a realm's first line. 0 or minus an
// error number; the drive may still keep them to itself.
int control_write(const std::vector<fs_partition_id> &lines);
// The same, safe on the drive when it returns.
int control_store(const std::vector<fs_partition_id> &lines);

// What an index tells of its partition, as far as that is on the drive.
vid_index_entry entry_of_index(const partition_index &index, std::uint32_t start_time);

void fs_tell_erased(const fs_erased &erased);
void fs_tell_change(const fs_partition_change &change);

// Called before a realm's drive is unmounted: whoever writes there closes its files.
extern std::atomic<void (*)(int realm)> store_leave_realm;
