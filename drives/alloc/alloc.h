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
};
std::vector<drive_allocation> drv_allocations();
bool drv_is_allocated_as_video(const std::string &mount);

int drv_allocate_video(const std::string &mount, int domain);
int drv_free_video(const std::string &mount);

// The first name of a USB drive that nothing was allocated to; "" when there is none.
std::string drv_first_free_usb();

// The name stays the stick's, in every socket of this unit. Without a name it is forgotten.
int drv_reserve_usb(const std::string &mount, const std::string &name);

// A drive was mounted, or is about to be unmounted.
void drv_alloc_refresh();

// ---------------------------------------------------------------- start

void drv_alloc_init(); // before USB drives are mounted
