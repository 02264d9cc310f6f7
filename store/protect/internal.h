// Inside the store: protection as the writer and the variables need it.
#pragma once

#include "store/realms/state.h"

#include <optional>

// Has the protected partitions counted again, and what is too old erased. Any thread, also in a
// variable's callback.
void fs_protection_changed();

// With the list locked: until when a partition is protected that begins at `time`.
std::uint32_t fs_expiry_of_new(const store_data &store, rec_domain domain, std::uint32_t time);

// After such a pause, or step of the clock, recording goes on in another partition.
inline constexpr std::uint32_t fs_long_gap = 7 * 86400;
// By as much a clock may be corrected as if nothing had happened; seconds.
inline constexpr std::uint32_t fs_clock_correction = 4;
// For who is called each second: whether it was set since. `begin` is his, at first 0.
bool fs_clock_was_set(std::uint32_t seconds, std::int64_t &begin);
// So many seconds may lie in one partition: what is fresh shall not be erased with what is old.
std::uint32_t fs_longest_partition();

// With the list locked: the time by which video gets too old. A clock that leaps ahead is believed
// after a day, so that it can be set right before all video is gone. Protection lasts its time
// whatever is done to the clock: its ends move with it.
std::uint32_t fs_judging_time(store_data &store);

// What protection keeps from being overwritten now. With the list locked.
class present_protection {
  public:
    explicit present_protection(store_data &store);
    bool keeps(const vid_index_entry &entry) const {
        return entry.is_protected(now_) || is_doubtful(entry);
    }
    // By the clock it's over, and was not when that leapt ahead.
    bool is_doubtful(const vid_index_entry &entry) const {
        return entry.expiry_time > judged_ && entry.expiry_time <= leapt_to_;
    }

  private:
    std::uint32_t judged_;
    std::uint32_t now_;
    std::uint32_t leapt_to_;
};

// The partitions that a write-once run has begun: those that are known, and from before the unit's
// start the last ones in the order of overwriting. With the list locked.
class write_once_run {
  public:
    write_once_run(store_data &store, rec_domain domain);
    bool holds(const tlist_entry &each) const;
    // Recording mustn't go over it.
    bool keeps(const tlist_entry &each) const { return store_.run.is_kept && holds(each); }

  private:
    store_data &store_;
    std::uint32_t since_ = 0;
    std::optional<overwrite_order> first_;
};
// With the list locked: a domain's writer has begun another partition.
void fs_note_begun(store_data &store, rec_domain domain, fs_partition &partition);

// With the list locked: a realm goes with its drive, or was read again. Its lines don't know how
// the clock was set meanwhile.
void fs_protection_leaves(store_data &store, const fs_realm &realm);
void fs_protection_returns(store_data &store, int number);

// With the list locked: the clock is as the unit found it when it started.
void fs_take_clock(store_data &store);

// Starts the task that erases by age. Once, after the realms were read.
void fs_protect_start();

// Keeps partitions of the first realm for archiving, on boards that want it. `may_erase`: also
// those that hold the oldest recordings.
void fs_reserve_for_archives(bool may_erase);
