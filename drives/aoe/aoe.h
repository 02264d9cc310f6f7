// Disks in the network: shelves that speak ATA over Ethernet. Each of their disks that answers on
// one of the unit's own ports becomes a device, "AOE" with the shelf's hardware address, its number
// and the slot: "AOE0010A4C3B2E1000A003". Its type has the attachment `aoe_attachment`.
//
// It is read and written as any disk is. FS_DEV_READ_CONFIG and FS_DEV_WRITE_CONFIG reach the
// string that the shelf keeps for it, which every unit sees and may change.
//
// For threads. A disk that doesn't answer for a few seconds gives -OS_ENXIO at once until it
// answers again; after five minutes its device goes.
#pragma once

#include <cstdint>
#include <string>

inline constexpr std::uint32_t aoe_attachment = 0x00060000;

// Looks for disks on the port from now on, also when its cable comes later. -OS_ENODEV for a port
// that isn't the unit's own.
int aoe_initialise(const char *port);

// Called when a disk's string is no longer what this unit found or wrote: another unit changed it,
// or the shelf forgot it. It may use the disk, and should soon return. One watcher.
using aoe_string_watcher = void (*)(const std::string &device);
void aoe_watch_strings(aoe_string_watcher watcher);
