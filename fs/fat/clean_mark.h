// The mark of a proper shutdown: bit 27 of FAT32's table entry 1, as PCs know it, and a bit of the
// boot sector on FAT12 and FAT16. Whoever mounts a volume without it runs the checker.
#pragma once

#include "fs/fat/table.h"

namespace fat {

int read_clean_mark(fat_table &table, const boot_record &boot, bool &clean);
// Nothing waits until it is safe; that is the caller's business.
int write_clean_mark(medium &disk, fat_table &table, boot_record &boot, bool clean);

} // namespace fat
