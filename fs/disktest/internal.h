// Inside fs/disktest: the test of one disk.
#pragma once

#include <functional>
#include <string>

// Returns when it's halted, after a fault, or after 100,000 rounds.
void disk_test_run(const std::string &mount_point, const std::function<bool()> &is_halted);
