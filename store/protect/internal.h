// Inside the store: protection as the writer and the variables need it.
#pragma once

#include "store/realms/state.h"

// Has the protected partitions counted again, and what is too old erased. Any thread, also in a
// variable's callback.
void fs_protection_changed();

// With the list locked: until when a partition is protected that begins at `time`.
std::uint32_t fs_expiry_of_new(const store_data &store, rec_domain domain, std::uint32_t time);

// Starts the task that erases by age. Once, after the realms were read.
void fs_protect_start();

// Keeps partitions of the first realm for archiving, on boards that want it.
void fs_reserve_for_archives();
