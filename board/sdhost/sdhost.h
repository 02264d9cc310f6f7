// The board's SD host controller: one bus with all card slots.
#pragma once

#include "fs/mmcbus/mmcbus.h"

// Gives the bus to the card manager and follows what is put in and pulled out. The number of slots.
// Once, in a thread.
int sd_host_init();

// How the manager works with the controller. Tests put themselves in between.
mmc_host sd_host_operations(int slots);
