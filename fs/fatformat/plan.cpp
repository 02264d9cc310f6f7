/*
 * Chooses cluster size, table size, reserved sectors and type for a volume of a given size. The
 * planner's constructor settles what doesn't depend on the type: the trimmed size, the cluster and
 * the root directory. best() then tries the types from the smallest on, with lay() computing a
 * whole record for each, and takes the first whose cluster count suits its type. Until plan_volume
 * finishes, the table size stands in large_fat_sectors for every type, and the helpers count on
 * that.
 */
#include "fs/fatformat/fatformat.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

namespace fat {

namespace {

// A directory entry takes 32 bytes, so 512 / 32.
constexpr unsigned entries_per_sector = 16;

// The first row whose limit is not below the size applies, so rows must stay in rising order. The
// last limit is the largest number there is; the search therefore always finds a row. Root entries
// are multiples of 16 to fill whole sectors.
struct size_class {
    std::uint64_t up_to; // sectors
    unsigned sectors_per_cluster;
    unsigned root_entries;
};
constexpr std::array<size_class, 8> size_classes{{
    {1024, 1, 32},
    {2048, 1, 112},
    {4096, 1, 224},
    {532480, 1, 512},
    {16777216, 8, 512},
    {33554432, 16, 512},
    {67108864, 32, 512},
    {~0ULL, 64, 512},
}};

// The end of the tables falls on a multiple of `full`; clusters, each table and the root directory
// are multiples of `smallest`.
struct alignment {
    std::uint64_t full = 1; // sectors
    std::uint64_t smallest = 1;
};

alignment alignment_for(std::uint32_t preferred) {
    if (preferred <= sector_size) return {};
    // The reserved sectors, which take up the slack, are counted in 16 bits.
    constexpr std::uint32_t most = 32768;
    constexpr std::uint32_t largest_cluster = 64;
    // `smallest` also becomes a cluster size, so it has to be a power of two and at most 64. A
    // preference of 24576 bytes is 48 sectors and gives 48 and 64; one of 4 MiB gives 8192 and 64.
    const std::uint32_t sectors = preferred / sector_size;
    return {std::min(sectors, most), std::min(std::bit_ceil(sectors), largest_cluster)};
}

// Works for any multiple but 0, not just powers of two, since `full` may be 48.
constexpr std::uint64_t round_up(std::uint64_t value, std::uint64_t multiple) {
    return (value + multiple - 1) / multiple * multiple;
}

// The number of clusters alone tells readers the type: 4084 is still FAT12, 4085 is FAT16.
constexpr std::uint64_t most_clusters(kind type) {
    return type == kind::fat12 ? 4084 : type == kind::fat16 ? 65524 : 0x0FFFFFF4;
}

class planner {
  public:
    // align_ must stay declared before sectors_, whose initial value uses it. Sectors behind the
    // last full multiple are given up: with 8 to a multiple, 1003 become 1000.
    explicit planner(const format_wish &wish)
        : align_(alignment_for(wish.alignment)), sectors_(wish.sectors / align_.full * align_.full),
          fats_(wish.fats) {
        const size_class &row = *std::ranges::find_if(
            size_classes, [&](const size_class &each) { return sectors_ <= each.up_to; });
        cluster_ = round_up(row.sectors_per_cluster, align_.smallest);
        root_ = round_up(row.root_entries / entries_per_sector, align_.smallest);
        log(wish, row);
    }

    // The type and the number of clusters depend on each other, since the table takes room too.
    std::optional<boot_record> best() const {
        std::optional<boot_record> smaller;
        kind type = kind::fat12;
        // 5000 sectors without alignment: FAT12 would have 4937 clusters, too many, and FAT16 has
        // 4927, which suits it. With 4150 sectors FAT12 gets 4091 and FAT16, whose tables are
        // larger, only 4083, so neither fits.
        for (const kind next : {kind::fat12, kind::fat16, kind::fat32}) {
            const auto tried = lay(next);
            if (!tried) break;
            const std::uint64_t clusters = clusters_of(*tried);
            const bool enough = next == kind::fat12 || clusters > most_clusters(type);
            if (!enough) break;
            smaller = tried;
            type = next;
            if (clusters <= most_clusters(next)) return tried;
        }
        // Too many clusters for one type and, with its larger table, too few for the next: the last
        // few sectors stay unused.
        if (smaller) set_total(*smaller, data_start(*smaller) + most_clusters(type) * cluster_);
        return smaller;
    }

  private:
    void log(const format_wish &wish, const size_class &row) const {
        // The formats say %d, so the 64-bit values have to be narrowed before they are passed.
        const auto shown = [](std::uint64_t value) { return static_cast<int>(value); };
        log_printf(LOG_DEBUG,
                   "FORMAT: _rtfs_format, drive %s, pref_align = %d, full_align_sectors %d, "
                   "full_align %d, min_align_sectors %d, min_align %d\n",
                   wish.drive, shown(wish.alignment), shown(align_.full),
                   shown(align_.full * sector_size), shown(align_.smallest),
                   shown(align_.smallest * sector_size));
        log_printf(LOG_DEBUG, "FORMAT: _rtfs_format, root_entries %d, secpalloc %d\n",
                   shown(row.root_entries), shown(row.sectors_per_cluster));
        log_printf(LOG_DEBUG,
                   "FORMAT: _rtfs_format, root_entries (aligned) %d, secpalloc (aligned) %d\n",
                   shown(root_ * entries_per_sector), shown(cluster_));
        log_printf(LOG_DEBUG,
                   "FORMAT: volume_size = %llu, cluster_size = %d, nfats = %d, root_sectors = %d\n",
                   0ULL + sectors_, shown(cluster_), shown(fats_), shown(root_));
    }

    std::optional<boot_record> lay(kind type) const {
        const std::uint64_t root = type == kind::fat32 ? 0 : root_;
        // Keeps the subtraction below from wrapping round on a tiny device.
        if (sectors_ <= root + cluster_) return {};
        constexpr std::uint64_t first_entries = 2;
        // Counts too many on purpose: only the root directory and one reserved sector are taken
        // off, not the tables. The table can thus come out a little too large but never too small.
        const std::uint64_t entries = (sectors_ - root - 1) / cluster_ + first_entries;
        // Entries are counted in half bytes, as FAT12 has three: 4119 entries need 6179 bytes, or
        // 13 sectors.
        const std::uint64_t table_bytes = (entries * nibbles_per_entry(type) + 1) / 2;
        const std::uint64_t table =
            round_up(round_up(table_bytes, sector_size) / sector_size, align_.smallest);
        const std::uint64_t least =
            std::max<std::uint64_t>(type == kind::fat32 ? 32 : 1, align_.smallest);
        // The slack goes in front of the tables so that they end on a border. With full 128,
        // smallest 64 and two tables of 64, 128 + 64 rounds up to 256 and leaves 128 reserved.
        const std::uint64_t reserved = round_up(fats_ * table + least, align_.full) - fats_ * table;

        boot_record boot;
        boot.bytes_per_sector = sector_size;
        boot.sectors_per_cluster = static_cast<std::uint8_t>(cluster_);
        boot.reserved = static_cast<std::uint16_t>(reserved);
        boot.fats = static_cast<std::uint8_t>(fats_);
        boot.root_entries = static_cast<std::uint16_t>(root * entries_per_sector);
        boot.large_fat_sectors = static_cast<std::uint32_t>(table);
        if (type == kind::fat32) {
            boot.root_cluster = first_cluster;
            boot.info_sector = 1;
            boot.backup_boot = 6;
        }
        set_total(boot, sectors_);
        // The first test didn't know the tables yet; at least one whole cluster must remain behind
        // them.
        if (data_start(boot) + cluster_ > sectors_) return {};
        return boot;
    }

    static void set_total(boot_record &boot, std::uint64_t sectors) {
        // Exactly one of the two fields holds the total and the other is 0: 65535 goes into the
        // small one, 65536 into the large one.
        const bool small = sectors <= 0xFFFF;
        boot.small_total = small ? static_cast<std::uint16_t>(sectors) : std::uint16_t{0};
        boot.large_total = small ? 0 : static_cast<std::uint32_t>(sectors);
    }
    static std::uint64_t data_start(const boot_record &boot) {
        return boot.reserved + std::uint64_t{boot.fats} * boot.fat_sectors() +
               boot.root_entries / entries_per_sector;
    }
    std::uint64_t clusters_of(const boot_record &boot) const {
        return (boot.total() - data_start(boot)) / cluster_;
    }

    alignment align_;
    std::uint64_t sectors_;
    std::uint64_t fats_;
    std::uint64_t cluster_ = 1;
    std::uint64_t root_ = 0;
};

} // namespace

std::optional<boot_record> plan_volume(const format_wish &wish) {
    auto boot = planner(wish).best();
    if (boot && !boot->is_fat32())
        boot->small_fat_sectors =
            static_cast<std::uint16_t>(std::exchange(boot->large_fat_sectors, 0));
    return boot;
}

} // namespace fat
