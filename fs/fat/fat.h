// The FAT engine: one volume on one device, without names of drives, open handles or threads.
//
//   boot.h       the first sector, and where everything lies
//   medium.h     the device in sectors, and when they are safe
//   table.h      which cluster follows which
//   space.h      free clusters
//   chain.h      the clusters of one file
//   slot.h       a directory entry's bytes
//   names.h      which names there are
//   directory.h  one directory
//   volume.h     all of it together, with the entries in use
//   order.h      every change, in the order that survives a power cut
//   transfer.h   the data of files
//
// fs/fatdrive makes the file-system type "FAT" of it, fs/fatformat lays new volumes out and
// fs/chkdsk checks and mends them. Whoever calls anything holds the volume for himself.
#pragma once

#include "fs/fat/order.h"
#include "fs/fat/transfer.h"
