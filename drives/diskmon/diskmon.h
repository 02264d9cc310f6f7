// The disk mount monitor: mounts the file systems of disks and cards that appear in the device
// table, and unmounts those of devices that go. USB drives have a monitor of their own.
#pragma once

void disk_mon_init();
// Whether it has tried to mount each disk that came.
bool disk_mon_has_tried_all();
