// SD and MMC cards as disks: the card in slot 0 of the first bus is the device "DM0", the one in
// slot 2 of the second bus "DM12".
//
// The card manager (fs/mmcbus) installs and removes them; everybody else uses the device table.
#pragma once

struct mmc_card;

// 0 or minus an error number.
int mmc_disk_install(const mmc_card &card);
// The card was pulled out. Who still has its disk open gets errors from it, never the next card.
void mmc_disk_remove_device(int bus, int slot);
