// One directory, whole in memory with an index of its names. Changes are made in memory and go to
// the medium a sector at a time, which a power cut leaves old or new; that is why the slots of one
// file are kept in one sector wherever the unit places them.
#pragma once

#include "fs/fat/names.h"
#include "fs/fat/table.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace fat {

struct entry {
    std::uint32_t first = 0; // the slots: the long name's pieces, then the file's own
    std::uint32_t last = 0;
    std::string name;
};

class directory {
  public:
    // `start` 0 is the fixed root of FAT12 and FAT16. Null with the reason in `status`.
    static std::unique_ptr<directory> load(medium &disk, fat_table &table, const layout &volume,
                                           cluster start, int &status);

    cluster start() const { return start_; }
    // The directory above, 0 for the root.
    cluster parent() { return start_ != 0 && at(1).is_dots() ? at(1).start() : 0; }
    // Its last cluster, 0 for the fixed root.
    cluster last_cluster() const { return clusters_.empty() ? 0 : clusters_.back(); }
    std::size_t memory() const {
        constexpr std::size_t of_a_name = 40; // in the index
        return bytes_.size() + index_.size() * of_a_name;
    }

    slot at(std::uint32_t number) { return slot(bytes_.data() + std::size_t{number} * slot_size); }
    std::uint32_t slots() const { return static_cast<std::uint32_t>(bytes_.size() / slot_size); }

    // By its name or its short name. The volume's label is found when no file has that name.
    std::optional<entry> find(std::string_view name);
    // The first entry whose own slot is `from` or lies behind it.
    std::optional<entry> next(std::uint32_t from);
    // What stands in this slot, with the name in front of it.
    entry describe(std::uint32_t own_slot);
    // Nothing but "." and "..".
    bool is_empty();

    // Room for so many slots in one sector; `leaving` counts as free already. Nothing when the
    // directory has to grow.
    std::optional<std::uint32_t> find_room(unsigned count);
    std::optional<std::uint32_t> find_room_beside(const entry &leaving, unsigned count);
    bool can_grow() const;
    // An empty cluster at the end, chained and zeroed already.
    void grow(cluster added);

    // Fills the slots from `first` on for a file with this name; its own slot is `own` with a short
    // name that nobody has.
    int place(std::uint32_t first, std::string_view name, const slot_bytes &own, entry &placed);
    void remove(const entry &gone);

    // Writes the sector that holds the slot.
    int store(std::uint32_t number);

  private:
    directory(medium &disk, const layout &volume, cluster start)
        : disk_(disk), volume_(volume), start_(start) {}

    int read_all(fat_table &table);
    int read_clusters(fat_table &table);
    void build_index();
    void enter(std::uint32_t own_slot);
    void leave(std::uint32_t own_slot);
    bool has_short_name(const short_name &name);
    short_name choose_short_name(std::string_view name);
    std::uint64_t sector_of(std::uint32_t number) const;
    bool is_free(std::uint32_t number) { return number >= end_ || at(number).is_deleted(); }
    std::optional<std::uint32_t> search_room(std::uint32_t from, std::uint32_t to, unsigned count);
    int close_gap(std::uint32_t first);
    int end_after(std::uint32_t last);

    medium &disk_;
    layout volume_;
    cluster start_;
    std::vector<cluster> clusters_;
    std::vector<std::uint8_t> bytes_;
    std::unordered_multimap<std::size_t, std::uint32_t> index_; // by the names' hashes
    // Where many names begin alike: up to which number all short names are taken.
    std::map<short_name, unsigned> crowded_;
    std::uint32_t end_ = 0;  // the first slot that was never used
    std::uint32_t room_ = 0; // where the search for room begins
};

} // namespace fat
