// Inside store/writer: a write control and the threads that work for it.
#pragma once

#include "store/records/records.h"
#include "store/writer/taken.h"
#include "store/writer/writer.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

// One of the two threads behind a writer.
struct store_worker {
    enum role : std::size_t { STORES, OPENS };
    std::string disk;        // that keeps it just now; empty: none
    std::int64_t since = 0;  // in milliseconds
    std::int64_t looked = 0; // when another disk was last looked for
};
using shared_worker = std::shared_ptr<store_worker>;

struct fs_write_control {
    fs_write_control(rec_domain own_domain, bool changes_partitions);

    const rec_domain domain;
    const bool open_ahead;
    store_mutex own_lock{"fs_write", "archive"};
    store_mutex &lock; // the domain's, or its own without `open_ahead`

    // Under `lock`.
    taken current;
    bool is_entered = false;  // the current partition has begun with a record
    bool timed_out = false;   // there was no next partition the last time
    std::uint32_t clock = 0;  // when the last record was written
    bool is_set_back = false; // since then, and what comes now was recorded afterwards
    std::array<std::vector<std::uint8_t>, most_layout_monitors> layouts; // the last of each monitor

    // What the writer and its threads share.
    struct shared_work {
        std::deque<taken> ahead; // partitions that are open for the writer
        std::deque<taken> closing;
        std::array<shared_worker, 2> workers; // by their role
        // Others work in their place, since a disk kept them for too long. What has to be closed on
        // that disk is left to them.
        std::vector<shared_worker> relieved;
        struct trouble {
            std::uint32_t began = 0;      // the store's generation then
            std::int64_t awake_since = 0; // in milliseconds
        };
        std::map<std::string, trouble> troubles; // of disks
        int threads = 0;

        bool keeps_somebody(const std::string &disk) const;
        // Those that keep somebody, or have done so less than `time_awake` ago.
        slow_disks slow(std::int64_t time_awake) const;
        // The store's generation when the first of these disks got into trouble.
        std::uint32_t trouble_began(const slow_disks &disks) const;
    };
    os_guarded<shared_work> shared{"par_work"};
    os_sem ready;      // a partition was opened
    os_sem open_close; // there is something to open or to close
    os_sem hand_over;  // much waits to be written
    os_sem stored;     // for who waits for that
    std::atomic<bool> awaits_store{false};
    std::atomic<bool> is_ending{false};
    os_sem ended;

    void start_threads();
    void end_threads();
    void start_worker(store_worker::role role);
    // When a disk keeps one of the threads for too long and there is another disk: which one. It
    // isn't waited for any more. With `awaits_close` the writer waits until a partition is closed.
    std::string relieve_worker(bool awaits_close);
};

// The text that the domain has captured goes with it. False when it has to be tried again.
bool close_left(const taken &left, rec_domain domain, bool is_last_try = true);

// With the control's lock. Leaves the current partition, with the domain's text when there is some,
// for the next one; false without one. When it `is_full`, that may be the same one again.
bool next_write_partition(fs_write_control &wc, bool is_full = false);

// Moves a control without `open_ahead` to a partition that is kept for archiving.
bool fs_write_into_reserved(fs_write_control *wc, fs_partition_id partition);
