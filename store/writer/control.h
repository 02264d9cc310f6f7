// Inside store/writer: a write control and the threads that work for it.
#pragma once

#include "store/records/records.h"
#include "store/writer/taken.h"
#include "store/writer/writer.h"

#include <array>
#include <atomic>
#include <deque>
#include <memory>
#include <span>
#include <vector>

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

    // Partitions between the writer and the thread that opens and closes them.
    struct queue_pair {
        std::deque<taken> ahead;
        std::deque<taken> closing;
    };
    os_guarded<queue_pair> partitions{"par_queues"};
    os_sem ready;                 // a partition was opened
    os_sem open_close;            // there is something to open or to close
    os_mutex closer{"par_close"}; // held while partitions are closed
    os_sem hand_over;             // much waits to be written
    std::atomic<bool> is_ending{false};
    os_sem ended;

    void start_threads();
    void end_threads();
    void close_waiting();
    bool open_one();
};

// With the control's lock. Leaves the current partition, with the domain's text when there is some,
// for the next one; false without one. When it `is_full`, that may be the same one again.
bool next_write_partition(fs_write_control &wc, bool is_full = false);

// Moves a control without `open_ahead` to a partition that is kept for archiving.
bool fs_write_into_reserved(fs_write_control *wc, fs_partition_id partition);
