// One check: what it knows, and its steps.
#pragma once

#include "fs/chkdsk/chkdsk.h"
#include "fs/fat/directory.h"
#include "fs/fat/table.h"

#include <cstdint>
#include <cstdio>
#include <vector>

namespace chkdsk {

using fat::boot_record;
using fat::cluster;

struct check {
    check(dte *device, std::FILE *stream) : disk(device), out(stream) {}

    fat::medium disk;
    std::FILE *out;
    std::uint64_t sectors = 0;      // the device's
    std::uint32_t start_sector = 0; // where the device lies on its disk

    boot_record boot;
    fat::layout where;
    fat::fat_table table;
    std::vector<bool> marks; // clusters that an entry leads to

    void say(const char *format, ...) __attribute__((format(printf, 2, 3)));
    std::uint32_t cluster_kbytes(std::uint32_t clusters) const {
        return clusters * where.sectors_per_cluster / 2;
    }
};

// "%02ld%%" whenever another ten percent are done.
class progress {
  public:
    progress(check &owner, std::uint64_t total) : owner_(owner), total_(total) {}
    void reached(std::uint64_t done) {
        const auto percent = static_cast<long>(done * 100 / total_);
        if (percent < shown_ + 10) return;
        shown_ = percent;
        owner_.say("%02ld%%\r\n", percent);
    }

  private:
    check &owner_;
    std::uint64_t total_;
    long shown_ = 0;
};

// ---------------------------------------------------------------- boot sectors

int read_boot_sector(check &run, std::uint32_t sector, boot_record &record,
                     fat::sector_buffer &buffer);
int write_boot_sector(check &run, std::uint32_t sector, const fat::sector_buffer &buffer);

enum boot_verdict : int { boot_invalid = 0, boot_valid = 1, boot_corrected = 2 };
// Corrects in the record what can be.
int check_boot_info(check &run, boot_record &record);
int boot_block_checks(check &run);

// ---------------------------------------------------------------- the table

int pre_process_FAT(check &run);
int mend_FAT_sectors(check &run, std::uint64_t primary, std::uint64_t backup, std::uint32_t count,
                     std::uint32_t &corrected);
bool read_FAT_entry(check &run, cluster number, cluster &value);
bool write_FAT_entry(check &run, cluster number, cluster value);

enum chain_status : int {
    chain_ended = 0,
    chain_fat_failed = -10,
    chain_collides = -11,
    chain_bad_cluster = -12,
    chain_free_cluster = -13,
    chain_out_of_range = -14,
    chain_too_long = -15,
};
// Follows a chain, marks its clusters and ends it where it goes wrong or gets longer than `limit`.
// Returns the number of good clusters. With chain_fat_failed the check has to end: what can't be
// read now may be whole.
std::uint32_t flag_FAT_entry(check &run, cluster first, std::uint32_t limit, int &status);

int lost_clusters_check(check &run);
int post_process_FAT(check &run);
int write_fsinfo_sector(check &run, std::uint32_t sector, std::uint32_t free_count,
                        cluster next_free);
// FAT12 and FAT16 have their flag elsewhere.
int write_FAT32_shutdown_flag(check &run, bool clean);

// ---------------------------------------------------------------- directories

int file_dir_checks(check &run);
int check_names(check &run, fat::directory &scanned, bool is_root);

} // namespace chkdsk
