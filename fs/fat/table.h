// The file allocation table, through a cache of its pages.
//
// Entries read the same on every type: 0 for a free cluster, the next cluster, `bad_cluster`, or
// something above it at the end of a chain. Changes stay in the cache until `write_back`; a page
// may be written earlier when the cache is full, so nothing that the medium leads to may be changed
// here before its turn has come (see order.h).
#pragma once

#include "fs/fat/medium.h"

#include <array>
#include <cstdint>
#include <vector>

namespace fat {

inline constexpr cluster free_cluster = 0;
inline constexpr cluster bad_cluster = 0x0FFFFFF7;
inline constexpr cluster end_of_chain = 0x0FFFFFFF;
constexpr bool is_end(cluster entry) {
    return entry > bad_cluster;
}

// The entry with this number in a piece of the table. FAT32's highest four bits come with it.
std::uint32_t raw_entry(kind type, const std::uint8_t *table, std::uint32_t number);
cluster common_form(kind type, std::uint32_t raw);

class fat_table {
  public:
    // Forgets whatever it held.
    void open(medium &disk, const layout &volume);

    bool holds(cluster number) const { return volume_.holds(number); }

    // The entry, or minus an error number. Only 0 and 1 are no clusters and yet have entries.
    std::int64_t get(cluster number);
    int put(cluster number, cluster value);

    // Writes every changed page to each copy of the table. What couldn't be written stays changed.
    int write_back();
    bool changed() const;
    // Says which pages are given up with what they hold.
    void close() const;
    // Everything that is on the medium as well; it may be read again differently.
    void drop_unchanged();

    // FAT12 only: this entry's bits lie in two sectors, of which a power cut may leave one written.
    bool lies_in_two_sectors(cluster number) const;
    // One half of such a change.
    int put_half(cluster number, cluster value, bool second);

  private:
    static constexpr std::uint32_t page_sectors = 8;
    static constexpr std::uint32_t page_size = page_sectors * sector_size;

    struct page {
        std::uint32_t number = 0;
        bool changed = false;
        std::uint64_t used = 0;
        std::array<std::uint8_t, page_size> bytes{};
    };

    page *find(std::uint32_t number);
    page *take(std::uint32_t number);
    int load(page &into);
    int store(page &from);
    std::uint32_t sectors_of(const page &each) const;
    // Null when the page can't be had.
    std::uint8_t *at(std::uint32_t offset, bool to_change);
    std::uint32_t offset_of(cluster number) const;
    std::uint32_t page_count() const;

    medium *disk_ = nullptr;
    layout volume_;
    std::vector<page> pages_;
    std::size_t most_pages_ = 0;
    std::size_t latest_ = 0;
    std::uint64_t uses_ = 0;
};

} // namespace fat
