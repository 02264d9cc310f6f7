// Inside drives/aoemon: the drives of this unit, which of them are there, and where that is stored.
//
// "AOE_MON" alone changes them; anybody may look. The order of locks is the settings', then the
// table's.
#pragma once

#include "drives/aoemon/ownership.h"

#include <array>

enum aoe_drive_status : std::uint16_t {
    AOE_DEFINED = 0x0001,
    AOE_PRESENT = 0x0002, // its disk is there, and says that this unit owns it
    AOE_LOADED = 0x0004,  // the device "DE3" exists
    AOE_MOUNTED = 0x0008,
    AOE_NO_PARTITION = 0x0100,
    AOE_STOLEN = 0x0200, // by another unit
};

struct aoe_logical_drive {
    aoe_address where;
    int partition = 0; // from 0
    std::uint16_t status = 0;
    bool is_forced = false;     // taken, and taken back, from whoever has it
    std::int64_t load_from = 0; // the kernel's clock: its former owner has let go by then

    bool is(aoe_drive_status wanted) const { return (status & wanted) != 0; }
    void set(int bits) { status = static_cast<std::uint16_t>(status | bits); }
    void clear(int bits) { status = static_cast<std::uint16_t>(status & ~bits); }
    bool operator==(const aoe_logical_drive &) const = default;
};

aoe_logical_drive aoe_drive_at(int number);
void aoe_keep_drive(int number, const aoe_logical_drive &drive);
// The drives on a disk, by number.
std::vector<int> aoe_drives_on(const aoe_address &disk);
// -1 when the partition is no drive of this unit.
int aoe_find_drive(const aoe_address &disk, int partition);
int aoe_first_free_drive(); // -1: none

// Reads which drives there are, as soon as the application drive can be read: true from then on.
bool aoe_load_table();
// Another application drive may have come: one without any drives gets this unit's.
void aoe_look_at_new_drive();
// Stores what has changed and tells it by the settings.
void aoe_save_table();

void aoe_create_settings();
// Releases go on without the disk.
bool aoe_releases_absent_drives();
