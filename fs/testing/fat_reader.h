// For tests: a second, simple reader of FAT volumes, which shares nothing with the unit's. It
// follows every chain from every entry and tells the first thing that must never be.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace testing_fat {

// Reads the layout from the boot sector, then walks the tree from the root, turning each entry's
// chain into a list of sectors. Every cluster on a chain is marked in taken_, which is how a
// second use shows, and also what ends loops in chains and in directories. The first fault is kept
// in fault_ and stops the walk. Sectors are taken to be 512 bytes. The pointers that sector_
// returns must outlive later calls, as an entry is read again after its chain was followed.
class fat_reader {
  public:
    explicit fat_reader(std::function<const std::uint8_t *(std::uint64_t)> sector)
        : sector_(std::move(sector)) {}

    // Empty when no two entries share a cluster, no chain leads to a free one, and each is as long
    // as its file.
    std::string find_fault() {
        const std::uint8_t *boot = sector_(0);
        cluster_sectors_ = boot[13];
        fat_start_ = number(boot, 14, 2);
        const std::uint32_t small_fat = number(boot, 22, 2);
        const std::uint32_t fat_sectors = small_fat != 0 ? small_fat : number(boot, 36, 4);
        const std::uint32_t root_sectors = number(boot, 17, 2) / 16;
        const std::uint32_t small_total = number(boot, 19, 2);
        const std::uint32_t total = small_total != 0 ? small_total : number(boot, 32, 4);
        const std::uint32_t root = fat_start_ + boot[16] * fat_sectors;
        data_ = root + root_sectors;
        clusters_ = (total - data_) / cluster_sectors_;
        // A volume without a fixed root area is FAT32. Otherwise the cluster count alone decides:
        // 4084 clusters make FAT12, 4085 make FAT16.
        bits_ = root_sectors == 0 ? 32 : clusters_ < 4085 ? 12 : 16;
        // Clusters are numbered from 2, so the last one is clusters_ + 1 and the two extra places
        // let it be an index.
        taken_.assign(clusters_ + 2, false);

        // The FAT32 root is a chain like any other and claims its clusters; the older root is a
        // fixed run of sectors before the data.
        if (root_sectors == 0) return look_at_directory(follow(number(boot, 44, 4), "the root"));
        std::vector<std::uint32_t> sectors;
        for (std::uint32_t each = 0; each < root_sectors; ++each) sectors.push_back(root + each);
        return look_at_directory(sectors);
    }

    // After find_fault.
    std::uint64_t free_bytes() const {
        std::uint64_t free = 0;
        for (std::uint32_t cluster = 2; cluster < clusters_ + 2; ++cluster)
            free += entry(cluster) == 0 ? 1 : 0;
        return free * cluster_sectors_ * 512;
    }

  private:
    static std::uint32_t number(const std::uint8_t *at, unsigned offset, unsigned size) {
        // Little-endian, from the highest byte down: 0x34 0x12 gives 0x12, then 0x1234.
        std::uint32_t value = 0;
        while (size-- > 0) value = value << 8 | at[offset + size];
        return value;
    }

    std::uint32_t entry(std::uint32_t cluster) const {
        const std::uint32_t offset = cluster * bits_ / 8;
        const auto byte = [&](std::uint32_t at) {
            return std::uint32_t{sector_(fat_start_ + at / 512)[at % 512]};
        };
        if (bits_ == 12) {
            // Two entries share three bytes. Cluster 5 starts in byte 7 and has the upper 12 bits
            // of bytes 7 and 8. Cluster 341 has bytes 511 and 512, in two sectors, so each byte is
            // looked up by itself.
            const std::uint32_t pair = byte(offset) | byte(offset + 1) << 8;
            return cluster % 2 != 0 ? pair >> 4 : pair & 0xFFF;
        }
        // These entries never cross a sector. The mask drops the top four bits, which are reserved
        // in FAT32, and changes nothing in a 16-bit entry.
        return number(sector_(fat_start_ + offset / 512), offset % 512, bits_ / 8) & 0x0FFFFFFF;
    }

    // The sectors of a chain.
    std::vector<std::uint32_t> follow(std::uint32_t cluster, const std::string &owner) {
        std::vector<std::uint32_t> sectors;
        // A number that no cluster has ends a chain too.
        while (cluster >= 2 && cluster <= clusters_ + 1) {
            // A chain that runs back into itself meets its own mark here, so the loop always ends.
            const char *fault = taken_[cluster]       ? "shares a cluster"
                                : entry(cluster) == 0 ? "leads to a free cluster"
                                                      : nullptr;
            if (fault != nullptr) {
                if (fault_.empty()) fault_ = owner + " " + fault + " " + std::to_string(cluster);
                break;
            }
            taken_[cluster] = true;
            // With 4 sectors a cluster, cluster 5 is sectors 12 to 15 of the data.
            for (std::uint32_t each = 0; each < cluster_sectors_; ++each)
                sectors.push_back(data_ + (cluster - 2) * cluster_sectors_ + each);
            cluster = entry(cluster);
        }
        return sectors;
    }

    std::string look_at_directory(const std::vector<std::uint32_t> &sectors) {
        for (const std::uint32_t sector : sectors) {
            for (unsigned slot = 0; slot < 512; slot += 32) {
                const std::uint8_t *at = sector_(sector) + slot;
                if (at[0] == 0) return fault_;
                // Deleted entries are skipped, and so are "." and "..", whose clusters already
                // belong to a directory and would look shared. Bit 0x08 marks volume labels and
                // the parts of long names, which have no chain.
                if (at[0] == 0xE5 || at[0] == '.' || (at[11] & 0x08) != 0) continue;
                look_at_entry(at);
                if (!fault_.empty()) return fault_;
            }
        }
        return fault_;
    }

    void look_at_entry(const std::uint8_t *at) {
        const std::string name(reinterpret_cast<const char *>(at), 11);
        const std::uint32_t start = number(at, 20, 2) << 16 | number(at, 26, 2);
        const std::uint32_t size = number(at, 28, 4);
        // An empty file owns no cluster. With a size but no start it goes on, and its empty chain
        // is too short.
        if (start == 0 && size == 0) return;
        const std::vector<std::uint32_t> sectors = follow(start, name);
        if ((at[11] & 0x10) != 0) {
            look_at_directory(sectors);
        } else if (fault_.empty() && sectors.size() * 512 < size) {
            fault_ = name + " is longer than its chain";
        }
    }

    std::function<const std::uint8_t *(std::uint64_t)> sector_;
    std::uint32_t cluster_sectors_ = 1;
    std::uint32_t fat_start_ = 0;
    std::uint32_t data_ = 0;
    std::uint32_t clusters_ = 0;
    unsigned bits_ = 12;
    std::vector<bool> taken_;
    std::string fault_;
};

} // namespace testing_fat
