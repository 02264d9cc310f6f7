// Inside store/realms: a realm's files, without any lock of the store.
#pragma once

#include "store/realms/rebuild.h"

#include <cstdint>

// What becomes of a realm without partition files, or with only some of them. Building takes
// minutes on a large drive.
enum class when_new { build, leave };

// Reads what a realm's drive has. What a power cut left open is closed. 0 or minus an error number,
// with the reason in the realm; -OS_EAGAIN for a new one that is left.
int realm_load(fs_realm &realm, when_new what_then);

// Makes the partition files that are missing, up to as many as fit or the realm wants. What is
// there stays; in a realm that is `new_realm`, without what it holds. 0 or minus an error number.
int realm_build(fs_realm &realm, bool new_realm);

// The reason of a realm whose drive answers with errors, which may pass.
inline constexpr const char *unreadable_realm = "Read/create index";
inline constexpr const char *uncreated_realm = "Not created";

// Fills the realm from the partition files that are there. Protection that it knows of stays.
int realm_survey(fs_realm &realm);
// Writes the control file anew.
int realm_write_control(fs_realm &realm);
