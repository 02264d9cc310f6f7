// Inside the store: mending a realm from its partition files.
#pragma once

#include "store/realms/state.h"

// A partition as its own file tells it.
vid_index_entry entry_of_file(const fs_realm &realm, int file);

// Makes the partition files that are missing, and the control file anew from what all of them hold.
// Protection stays. Nobody records there meanwhile. False when the drive doesn't take it.
bool fs_rebuild_realm(int realm);
