// Inside store/record: the unit's way out when it can't record.
#pragma once

// Restarts the unit after a quarter of an hour, unless it isn't meant to record or is being
// stopped. Returns when it needn't.
void wait_for_restart();
