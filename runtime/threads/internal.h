// What the files of this module share.
#pragma once

#include "runtime/threads/threads.h"

void os_give_default_streams(os_thread_record &record);

// Somebody will delete the calling thread: from now on it doesn't reclaim itself when it ends.
void os_offer_for_deletion();
