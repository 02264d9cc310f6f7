/*
 * Loads a directory's slots into memory, finds files by long or short name and makes room for new
 * ones. load reads the bytes first and then builds the index, which enter and leave keep in step
 * with the slots. end_ parts the slots that are used or deleted from those never used. place and
 * remove change the slots in memory, and their sector has to be stored afterwards; place itself
 * writes only other sectors that its change touches.
 */
#include "fs/fat/directory.h"

#include "runtime/logger/logger.h"

#include <algorithm>

namespace fat {

namespace {

// read_clusters and can_grow share this limit, so a directory doesn't grow beyond what can be
// loaded again.
constexpr std::size_t largest = 65536 * slot_size;

} // namespace

// ---------------------------------------------------------------- reading

std::unique_ptr<directory> directory::load(medium &disk, fat_table &table, const layout &volume,
                                           cluster start, int &status) {
    std::unique_ptr<directory> loaded(new directory(disk, volume, start));
    status = loaded->read_all(table);
    if (status == -OS_EBADFORMAT)
        log_printf(LOG_DEBUG, "RTFS_FS: Directory at cluster %u of %s is damaged\n", start,
                   disk.device()->name);
    if (status < 0) return nullptr;
    loaded->build_index();
    return loaded;
}

int directory::read_all(fat_table &table) {
    if (start_ != 0) return read_clusters(table);
    bytes_.resize(std::size_t{volume_.root_sectors} * sector_size);
    return disk_.read(volume_.root_start, volume_.root_sectors, bytes_.data());
}

int directory::read_clusters(fat_table &table) {
    const std::size_t size = volume_.cluster_bytes();
    // A number that no cluster has ends the chain too; FAT12 may have one after a power cut.
    for (std::int64_t next = start_; volume_.holds(static_cast<cluster>(next));) {
        // A chain that bites its own tail gets this long as well.
        if (bytes_.size() + size > largest) return -OS_EBADFORMAT;
        clusters_.push_back(static_cast<cluster>(next));
        bytes_.resize(bytes_.size() + size);
        // The address is taken after the resize, which may move the bytes.
        const int status = disk_.read(volume_.sector_of(clusters_.back()),
                                      volume_.sectors_per_cluster, &bytes_[bytes_.size() - size]);
        if (status < 0) return status;
        next = table.get(clusters_.back());
        if (next < 0) return static_cast<int>(next);
    }
    return clusters_.empty() ? -OS_EBADFORMAT : 0;
}

void directory::build_index() {
    // end_ stays on the first slot that marks the end, or behind the last one when the directory
    // is full. Pieces of long names are skipped, since describe collects them from the file's own
    // slot.
    for (end_ = 0; end_ < slots() && !at(end_).is_end(); ++end_)
        if (!at(end_).is_deleted() && !at(end_).is_long_name()) enter(end_);
}

// ---------------------------------------------------------------- looking up

entry directory::describe(std::uint32_t own_slot) {
    // Walks backwards. With own slot 7 and three pieces, slot 6 has ordinal 1, slot 5 has 2 and
    // slot 4 has 3 with the last_piece flag, so `first` becomes 4. The checksum ties the pieces to
    // this short name.
    entry found{own_slot, own_slot, {}};
    const std::uint8_t sum = checksum(at(own_slot).name());
    bool spelled = true;
    for (std::uint8_t piece = 1; found.first > 0; ++piece) {
        const slot before = at(found.first - 1);
        const bool belongs = !before.is_deleted() && before.is_long_name() &&
                             (before.ordinal() & ~last_piece) == piece && before.checksum() == sum;
        if (!belongs) break;
        // An unreadable piece doesn't stop the walk, so `first` still comes to cover the whole
        // long name.
        spelled = spelled && read_piece(before, found.name);
        --found.first;
        if ((before.ordinal() & last_piece) != 0) {
            if (spelled && !found.name.empty() && found.name.size() <= longest_name) return found;
            break;
        }
    }
    // No long name, half of one, or one that the unit's paths can't hold.
    const bool whole = found.first < own_slot && (at(found.first).ordinal() & last_piece) != 0;
    // Pieces without their last one are left out. A complete long name that can't be shown keeps
    // its slots, so remove deletes them with the file.
    if (!whole) found.first = own_slot;
    found.name = shown(at(own_slot).name());
    return found;
}

std::optional<entry> directory::find(std::string_view name) {
    name = significant(name);
    std::optional<entry> label;
    const auto [begin, end] = index_.equal_range(hash_of(name));
    for (auto each = begin; each != end; ++each) {
        const entry candidate = describe(each->second);
        const slot own = at(candidate.last);
        // Different names may share a hash, so both names are compared in full.
        if (!same_name(candidate.name, name) && !same_name(shown(own.name()), name)) continue;
        if (!own.is_label()) return candidate;
        label = candidate;
    }
    return label;
}

std::optional<entry> directory::next(std::uint32_t from) {
    for (; from < end_; ++from)
        if (!at(from).is_deleted() && !at(from).is_long_name()) return describe(from);
    return {};
}

bool directory::is_empty() {
    for (auto each = next(0); each; each = next(each->last + 1))
        if (!at(each->last).is_dots()) return false;
    return true;
}

void directory::enter(std::uint32_t own_slot) {
    if (at(own_slot).is_dots()) return;
    const std::string alias = shown(at(own_slot).name());
    const entry named = describe(own_slot);
    index_.emplace(hash_of(named.name), own_slot);
    if (!same_name(alias, named.name)) index_.emplace(hash_of(alias), own_slot);
}

// Has to run while the slots still hold the names, because the hashes are made from them again.
void directory::leave(std::uint32_t own_slot) {
    for (const std::string &name : {describe(own_slot).name, shown(at(own_slot).name())}) {
        const auto [begin, end] = index_.equal_range(hash_of(name));
        const auto found =
            std::find_if(begin, end, [&](const auto &each) { return each.second == own_slot; });
        if (found != end) index_.erase(found);
    }
}

// ---------------------------------------------------------------- room

std::optional<std::uint32_t> directory::search_room(std::uint32_t from, std::uint32_t to,
                                                    unsigned count) {
    unsigned in_a_row = 0;
    for (std::uint32_t number = from; number < to; ++number) {
        // A run doesn't cross a sector border. With 16 slots in a sector, 14 to 18 free and 3
        // wanted, counting starts over at 16 and the result is 16.
        if (number % slots_per_sector == 0) in_a_row = 0;
        in_a_row = is_free(number) ? in_a_row + 1 : 0;
        if (in_a_row == count) return number + 1 - count;
    }
    return {};
}

std::optional<std::uint32_t> directory::find_room(unsigned count) {
    auto found = search_room(room_, slots(), count);
    // room_ is only a hint; free slots before it are found by this second search.
    if (!found) found = search_room(0, slots(), count);
    if (found) room_ = *found + count;
    return found;
}

std::optional<std::uint32_t> directory::find_room_beside(const entry &leaving, unsigned count) {
    const std::uint32_t sector = leaving.last / slots_per_sector;
    // Old and new slots must share a sector, so that one write swaps them. The result may overlap
    // `leaving`, which has to be removed before place fills the room.
    if (leaving.first / slots_per_sector != sector) return {};
    unsigned in_a_row = 0;
    for (std::uint32_t number = sector * slots_per_sector; number / slots_per_sector == sector;
         ++number) {
        const bool own = number >= leaving.first && number <= leaving.last;
        in_a_row = own || is_free(number) ? in_a_row + 1 : 0;
        if (in_a_row == count) return number + 1 - count;
    }
    return {};
}

bool directory::can_grow() const {
    return start_ != 0 && bytes_.size() + volume_.cluster_bytes() <= largest;
}

void directory::grow(cluster added) {
    clusters_.push_back(added);
    // The new bytes are zero, like the cluster on the medium. The resize may move the others, so a
    // slot got from `at` earlier is no longer valid.
    bytes_.resize(bytes_.size() + volume_.cluster_bytes());
}

// ---------------------------------------------------------------- changing

bool directory::has_short_name(const short_name &name) {
    const auto [begin, end] = index_.equal_range(hash_of(shown(name)));
    return std::any_of(begin, end,
                       [&](const auto &each) { return at(each.second).name() == name; });
}

short_name directory::choose_short_name(std::string_view name) {
    if (is_valid_short_name(name)) return plain_short_name(name);
    constexpr unsigned many = 16;
    const short_name first = numbered_short_name(name, 1);
    const auto known = crowded_.find(first);
    // The numbers up to the remembered one count as taken. If 1 to 20 are in use, 21 is chosen and
    // remembered, and the next search begins at 22.
    unsigned number = known != crowded_.end() ? known->second + 1 : 1;
    while (has_short_name(numbered_short_name(name, number))) ++number;
    if (number > many) crowded_[first] = number;
    return numbered_short_name(name, number);
}

// Slots that were never used and are passed over must not look like the directory's end.
int directory::close_gap(std::uint32_t first) {
    if (end_ >= first) return 0;
    const std::uint32_t gap = end_;
    for (; end_ < first; ++end_) at(end_).mark_deleted();
    // With 16 slots in a sector, a gap from 14 up to 16 begins in the sector before the new slots,
    // which storing those wouldn't write.
    return gap / slots_per_sector == first / slots_per_sector ? 0 : store(gap);
}

// Behind the last slot stands the end, whatever was left there before.
int directory::end_after(std::uint32_t last) {
    if (last < end_) return 0;
    end_ = last + 1;
    if (end_ == slots() || at(end_).is_end()) return 0;
    *at(end_).bytes() = 0;
    // An end in the next sector isn't covered by storing the new slots either. Without it, reading
    // would run on into leftovers.
    return end_ % slots_per_sector == 0 ? store(end_) : 0;
}

int directory::place(std::uint32_t first, std::string_view name, const slot_bytes &own,
                     entry &placed) {
    const short_name alias = choose_short_name(name);
    const unsigned pieces = is_valid_short_name(name) ? 0 : pieces_of(name);
    placed = {first, first + pieces, std::string(name)};
    // Comes before end_after, which moves end_ past the gap.
    if (const int status = close_gap(first); status < 0) return status;
    if (const int status = end_after(placed.last); status < 0) return status;
    // Piece 1 goes right before the own slot and the highest to `first`, as describe expects them.
    for (unsigned piece = pieces; piece > 0; --piece)
        store_piece(at(placed.last - piece), name, piece, checksum(alias));
    std::ranges::copy(own, at(placed.last).bytes());
    at(placed.last).set_name(alias);
    // Needs the finished slots, since describe reads the names from them.
    enter(placed.last);
    return 0;
}

void directory::remove(const entry &gone) {
    leave(gone.last);
    // The freed number isn't matched to a name, so each remembered number drops below it: with 21
    // remembered, freeing 5 leaves 4, and the next search starts at 5. Too low a number only makes
    // the search longer.
    if (const unsigned number = number_in(at(gone.last).name()); number > 0)
        for (auto &[first, taken] : crowded_) taken = std::min(taken, number - 1);
    for (std::uint32_t number = gone.first; number <= gone.last; ++number)
        at(number).mark_deleted();
    room_ = std::min(room_, gone.first);
}

std::uint64_t directory::sector_of(std::uint32_t number) const {
    const std::uint32_t sector = number / slots_per_sector;
    if (start_ == 0) return volume_.root_start + sector;
    // With 4 sectors in a cluster, sector 9 of the directory is the second one of clusters_[2].
    return volume_.sector_of(clusters_[sector / volume_.sectors_per_cluster]) +
           sector % volume_.sectors_per_cluster;
}

int directory::store(std::uint32_t number) {
    const std::uint32_t first = number / slots_per_sector * slots_per_sector;
    return disk_.write(sector_of(number), 1, at(first).bytes());
}

} // namespace fat
