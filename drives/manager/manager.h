// The drive manager: once a minute "drvmgr" looks at every disk, puts idle ones into standby, and
// tells when one is too hot or about to die.
//
// A drive goes by its device's name ("DH0"). Any thread may ask.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

void drive_mgr_settings_init();
void drive_mgr_start();

// A drive ("/hdd0", "DH0") that is needed leaves standby, and stays awake until nobody needs it any
// more. Returns at once.
void drive_mgr_access(const char *drive, bool in_use);

// 0 to 100; -1 when the drive doesn't tell, -2 when it expects to fail.
int get_smart_health(const std::string &device);
// What an attribute said at the last look: its first raw byte, or with `wide` the first four.
std::optional<std::uint32_t> drive_mgr_attribute(const std::string &device, int attribute,
                                                 bool wide = false);
