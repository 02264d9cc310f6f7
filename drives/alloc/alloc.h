// Which drives keep video, and which name a USB stick is mounted by, wherever it is plugged in.
//
// Drives go by their mount points: "/hdd0", "/udd3". The allocations are stored on the application
// drive (docs/formats). Any thread may call. Results: 0 or minus an error number.
#pragma once

#include <string>
#include <vector>

struct drive_allocation {
    std::string mount;
    bool keeps_video = false;
    int domain = 1; // of the recordings
    bool is_there = false;
    bool keeps_name = false; // a USB drive that has it in every socket
};
std::vector<drive_allocation> drv_allocations();
bool drv_is_allocated_as_video(const std::string &mount);

// Both leave everything as it was when they fail: -OS_ENOSPC when the application drive doesn't
// take the list. A USB drive has its name in every socket from then on. -OS_EBADFORMAT when it has
// no room for that: it isn't partitioned, or by somebody who left none.
int drv_allocate_video(const std::string &mount, int domain);
int drv_free_video(const std::string &mount);
// Forgets all of it, on the application drive. Sticks keep their names.
void drv_delete_alloc_files();

// The first USB drive that is there for whoever wants to store something, one without recordings if
// possible; "" when there is none.
std::string drv_first_free_usb();

// The name ("/udd3") stays the stick's, in every socket of this unit, and it is mounted by it at
// once; that it keeps video goes with it. -OS_EEXIST when the name is another one's. Without a name
// its own is forgotten, also when it is away; -OS_EBUSY while it keeps video.
int drv_reserve_usb(const std::string &mount, const std::string &name);

// For the owner of "app_drive", which others set. False unless a drive ("mdd0") is there, and will
// be there early at a start. One without settings gets those of the unit first, and the unit works
// with it from then on; another one holds from the next start on. A USB drive gets the name written
// onto it, so that no other stick is taken for it.
bool drv_choose_application(const std::string &drive);
// Waits some seconds for a drive that gets the settings. If that isn't enough, the former one
// stays.
void drv_finish_choice();

// A drive was mounted or unmounted.
void drv_alloc_refresh();

// ---------------------------------------------------------------- start

void drv_alloc_init(); // mounts USB drives from now on
