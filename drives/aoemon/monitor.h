// Inside drives/aoemon: the thread "AOE_MON" and what it does.
#pragma once

#include "drives/aoemon/table.h"

#include <functional>

// Other units notice by then that a partition isn't theirs any more. Whoever takes it from them
// leaves it alone until then.
inline constexpr int aoe_ms_until_others_know = 20'000;

// Has the thread do something, now or later. Any thread; returns at once.
void aoe_post(std::function<void()> work, int after_ms = 0);
// The same, and waits for what it answers.
int aoe_ask(std::function<int()> work);

// ---------------------------------------------------------------- on the thread

// Makes a partition the drive "DE3" and mounts it.
void aoe_load(int number);
// A partition that another unit has taken isn't written any more.
void aoe_unload(int number, bool is_taken = false);
// A device of this name shows the partition, until it is uninstalled.
int aoe_show_partition(const std::string &name, const std::string &device, std::int64_t start,
                       std::int64_t size);
bool aoe_is_usable(std::int64_t size, int type);

// Disks that don't answer are away, until they do.
void aoe_watch_disks();
// Compares what a disk says with this unit's drives on it.
void aoe_check_disk(const std::string &device, bool is_new);
void aoe_disk_went(const std::string &device);

// The drive's number.
int aoe_do_claim(const std::string &device, int partition, int drive, bool force);
int aoe_do_release(int drive, bool force);
int aoe_do_init_config(const std::string &device, bool keeps_claims);
int aoe_do_clear_partition(const std::string &device, int partition);
int aoe_begin_format(int drive);
int aoe_end_format(int drive);
int aoe_begin_fdisk(const std::string &device);
int aoe_end_fdisk(const std::string &device, int partitions, bool has_copy);

// ---------------------------------------------------------------- elsewhere

// Takes minutes, in which the thread has to hear what other units do. The number of partitions.
int aoe_divide(const std::string &device, int partitions);

// ---------------------------------------------------------------- what they share

// No drive of this unit any more.
void aoe_forget(int drive);
// Whether any partition belongs to another unit.
bool aoe_has_other_owners(const aoe_ownership &ownership);
