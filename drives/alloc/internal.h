// Inside drives/alloc.
#pragma once

#include "runtime/sync/guarded.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum allocation_types : unsigned {
    ALLOC_APPLICATION = 1,
    ALLOC_VIDEO = 2,
    ALLOC_NAME = 4, // the name of a USB drive that may be away
};

struct allocation {
    std::string mount; // "/hdd0"
    unsigned types = 0;
    int domain = 1;
    std::string number = {}; // that its stick bears, which another unit may have written; or ""
};

// What the application drive says. A drive that is away keeps its line. Until it was read nothing
// may be stored over it.
struct allocation_table {
    std::vector<allocation> all;
    bool is_read = false;

    allocation *find(const std::string &mount);
    bool has(const std::string &mount, unsigned types);
    // Of a whole drive ("/udd3"): whether anything is laid down for any of its partitions.
    bool names(const std::string &drive, unsigned types = ~0U);
    std::string number_of(const std::string &drive) const;
    void set_number(const std::string &drive, const std::string &number);
};
os_guarded<allocation_table> &allocations();

// files.cpp. 0 or minus an error number; -OS_ENOSPC whenever the application drive doesn't take the
// list, the log says why.
int read_allocations(allocation_table *table);
int store_allocations(const allocation_table &table);
bool lacks_allocations(); // the application drive: it is blank, or has an older list of this unit's

// names.cpp
bool is_drive_name(const std::string &mount); // "/hdd0", "/hdd10b"
bool is_usb_name(const std::string &mount);   // "/udd0" to "/udd15", and their other partitions
std::string whole_drive(std::string mount);   // "/udd3" for "/udd3b"
std::string
usb_disk_at(const std::string &mount); // "DU0"; empty when no USB drive is mounted there

// What is written onto a stick: its name, and the serial number of the unit that wrote it.
struct stick_name {
    std::string number;
    std::string mount; // "/udd3"; empty when it has none
    bool operator==(const stick_name &) const = default;
};
std::string serial_number();                                 // of this unit
inline constexpr std::string_view no_number = "NOPCBSERIAL"; // any unit's that has none
stick_name read_stick_name(const std::string &disk);
// -OS_EBADFORMAT when there is no room for it before the partitions.
int write_stick_name(const std::string &disk, const stick_name &name);
// Only what this unit has written.
std::string read_drive_name(const std::string &disk);

// So that no other stick is taken for it.
void name_application_drive(const std::string &mount);

// moving.cpp: has a drive without settings get those of the unit, which works with it once it has
// them. False for one that needs none: it is chosen for the next start.
bool move_application(const std::string &mount);
// The settings on such a drive are no other unit's: its move was given up, or the power was cut.
inline constexpr char unfinished_move[] = "/frm_data/unfinished";
