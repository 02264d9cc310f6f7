// Inside the store: mending a realm from its partition files.
#pragma once

#include "store/realms/state.h"

// A partition as its own file tells it, empty without one. 0, or minus an error number when the
// drive can't tell.
int entry_of_file(const fs_realm &realm, int file, vid_index_entry &entry);

// Makes the partition files that are missing, and the control file anew from what all of them hold.
// Protection stays. Nobody records there meanwhile. False when the drive doesn't take it.
bool fs_rebuild_realm(int realm);
