// Inside store/writer: one partition on its way from being opened to being closed, and what that
// means on the drive. docs/formats/partition.md tells the order of the writes.
#pragma once

#include "store/realms/state.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// A drive that is needed for a while stays out of standby.
class drive_claim {
  public:
    explicit drive_claim(std::string drive);
    ~drive_claim();
    drive_claim(const drive_claim &) = delete;
    drive_claim &operator=(const drive_claim &) = delete;

  private:
    const std::string drive_;
};
using claimed_drive = std::unique_ptr<drive_claim>;

struct taken_partition {
    taken_partition(fs_partition_id own, std::string lies_on, claimed_drive of,
                    std::unique_ptr<partition_writer> opened);

    const fs_partition_id id;
    const std::string disk; // "DH0"
    const claimed_drive drive;
    const std::unique_ptr<partition_writer> writer;
    std::uint32_t generation = 0; // of the partition when it was taken
    bool is_reserved = false;     // for archiving: the store keeps no record of what it holds
    bool is_resumed = false;      // recording goes on behind what it holds
    fs_partition before;          // what it held when it was entered, up to `before_end`
    std::uint32_t before_end = 0;
    std::atomic<int> faults{0}; // writes in a row that the drive refused

    // For who waits until it is closed.
    os_sem closed;
    std::atomic<int> close_status{-1};

    // Under `working`, which whoever uses the file holds.
    os_mutex working{"par_file"};
    bool is_begun = false;     // the drive knows that it is being written
    bool header_waits = false; // for a flush

    os_mutex closing{"par_close"}; // held while it is closed
    int tries = 0;                 // to close it
    bool is_left = false;          // nothing is left to do for it

    std::int64_t next_try = 0; // in milliseconds; 0: the first. Under the control's `shared`
};
using taken = std::shared_ptr<taken_partition>;

// Whether the domain may record over any partition, except one.
bool can_go_on(rec_domain domain, fs_partition_id except);

// The domain's next partition, taken but not opened yet.
struct chosen_partition {
    fs_partition_id id;
    std::string path;
    std::string disk;
    std::uint32_t generation = 0;
};
// Disks that are too slow for recording, as long as there are others.
using slow_disks = std::vector<std::string>;
// Whether there is one, and what it holds was recorded up to a generation of the store.
bool has_next_partition(rec_domain domain, const slow_disks &avoided,
                        std::uint32_t generation = ~std::uint32_t{0});
std::optional<chosen_partition> choose_next_partition(rec_domain domain, const slow_disks &avoided);
// Null when it can't be opened now.
taken open_partition(const chosen_partition &chosen);
// What couldn't be opened is tried again: most reasons pass.
void forgive_partitions(rec_domain domain);
// The partition that the domain wrote last, to go on in it; null when it should be left as it is.
taken take_last_partition(rec_domain domain);
// One that is kept for archiving; null when it can't be opened.
taken take_reserved_partition(fs_partition_id id);
// Not needed after all.
void give_back(const taken &partition);

// Its old video is gone, and it holds what is recorded from `time` on. False when it can't be had
// any more.
bool enter_partition(const taken &partition, std::uint32_t time, bool was_set_back);
// The figures of what it holds, after a record was added.
void note_records(const taken &partition);

// What was recorded so far goes to the drive and survives a power cut, with `at_once` when this
// returns, else after the next call. 0 or minus an error number.
int store_records(const taken &partition, bool at_once);
// Whether there is anything to close: one may have been opened to go on in it, and then left.
bool is_changed(taken_partition &partition);
// Such a one stays as it is, and takes no text. Where the drive refuses the end of what it has
// begun to take, something is left to do, but for the last try.
int close_partition(const taken &partition, std::span<const std::uint8_t> text,
                    bool is_last_try = true);
