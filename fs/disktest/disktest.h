// A maintenance test, started from the console: a test file is written and read back on every
// mounted disk of one kind, over and over, until somebody halts it. Disks that are mounted later
// join in. Faults go to the log.
#pragma once

// 1 "/HDDx", 2 "/MDDx", 3 "/UDDx", 4 "/IDDx"; other numbers do nothing.
void disk_test_start(int disk_class);
// For all kinds.
void disk_test_stop();
