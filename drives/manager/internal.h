// Inside drives/manager: a drive as the manager knows it, and what can be done with it.
//
// Who works with drives, "drvmgr" or a command, holds drive_work; a drive may take seconds to
// answer. The list's lock is for a look or a change, and taken second.
#pragma once

#include "drives/manager/smart.h"
#include "fs/devices/devices.h"
#include "runtime/sync/guarded.h"
#include "sysvars/registry/sysvars.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What is wrong with a drive, as the settings name it.
enum drive_fault : std::uint32_t {
    FAULT_DYING = 0x08,  // it expects to fail
    FAULT_SILENT = 0x10, // it doesn't answer when its health is checked
    FAULT_HOT = 0x80,
};

struct watched_drive {
    std::string name;
    bool is_network = false; // standby isn't this unit's to decide
    bool is_enabled = true;  // by an operator
    bool is_stopped = false; // because of its faults
    bool is_awake = true;
    std::uint32_t faults = 0;
    std::uint32_t mailed = 0; // those that the maintainer knows of
    std::uint32_t idle = 0;   // minutes
    unsigned unchecked = 0;   // minutes since the last look at its health
    bool tells_smart = true;
    std::optional<fs_smart_data> smart;

    std::optional<smart_attribute> attribute(int id) const;
};

struct drive_limits {
    sv_word drive, enclosure; // degrees, 0 for none
};
extern drive_limits too_hot;

extern os_mutex drive_work;
std::optional<watched_drive> find_drive(const std::string &device);
void keep_drive(const watched_drive &drive);

void set_awake(watched_drive &drive, dte *device, bool awake);
void check_health(watched_drive &drive, dte *device);
// Puts it into standby, tells people and raises the alarm, as the settings say.
void react(watched_drive &drive, dte *device);

void add_drive_command();
