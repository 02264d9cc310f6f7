/*
 * Finds, chains and frees clusters and keeps the number of free ones, all through the cached
 * table, so changes reach the medium when the table's pages are written. Three marks steer the
 * search: nothing is free below full_below_, directories look below boundary_ first, and new files
 * look from next_ on. take and take_for_directory try ranges in order of preference and leave the
 * chaining to take_run. Taking and giving back both go through account, which adjusts the known
 * count or the correction of one still being made.
 */
#include "fs/fat/space.h"

#include "fs/fat/errors.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>

namespace fat {

namespace {

// The last offset tried leaves room for both hints behind the signature: 496 + 8 + 4 is 508.
constexpr unsigned last_signature_offset = 496;
constexpr std::uint32_t unknown_count = 0xFFFFFFFF;
// Behind the signature.
constexpr unsigned free_count_offset = 4;
constexpr unsigned next_free_offset = 8;

// 0 when the signature isn't there, since something else always comes first.
unsigned find_signature(const sector_buffer &sector) {
    for (unsigned offset = 0; offset <= last_signature_offset; ++offset)
        if (bytes::load_le32(sector.data() + offset) == info_signature) return offset;
    return 0;
}

} // namespace

void free_space::open(const layout &volume, const boot_record &boot) {
    volume_ = volume;
    known_.reset();
    position_ = 0;
    info_sector_ = info_position_ = 0;
    full_below_ = first_cluster;
    // Without stored hints the lowest 1/32 is preferred for directories: with 6400 as the highest
    // cluster, files begin at 200.
    boundary_ = next_ = std::max(first_cluster, volume.highest / 32);
    if (volume.type != kind::fat32) return;

    boundary_ = next_ = first_cluster;
    if (boot.info_sector == 0 || boot.info_sector >= boot.reserved) return;
    if (disk_.read(boot.info_sector, 1, info_.data()) < 0) return;
    info_position_ = find_signature(info_);
    if (info_position_ == 0) return;
    // Set only once the signature is found, so a value other than 0 means that info_ holds hints
    // that can be rewritten.
    info_sector_ = boot.info_sector;
    const std::uint8_t *const hints = info_.data() + info_position_;
    const std::uint32_t count = bytes::load_le32(hints + free_count_offset);
    // A stored 0 isn't believed, and unknown_count fails too because it lies above the highest
    // cluster. known_ then stays empty until a count ends.
    if (count != 0 && count <= volume.highest) known_ = count;
    const cluster next = bytes::load_le32(hints + next_free_offset);
    if (volume.holds(next)) boundary_ = next_ = next;
}

int free_space::write_info(std::uint32_t count) {
    std::uint8_t *const hints = info_.data() + info_position_;
    bytes::store_le32(hints + free_count_offset, count);
    bytes::store_le32(hints + next_free_offset, next_);
    const int status = disk_.write(info_sector_, 1, info_.data());
    if (status < 0) miniexec(minor_error::table_write);
    return status;
}

// The buffer remembers that the count is gone, so further calls write nothing until store_count
// puts a number back. It settles because the changes that follow must not reach the medium first.
int free_space::drop_stored_count() {
    const bool is_there = info_sector_ != 0 && bytes::load_le32(info_.data() + info_position_ +
                                                                free_count_offset) != unknown_count;
    if (!is_there) return 0;
    const int status = write_info(unknown_count);
    return status < 0 ? status : disk_.settle();
}

int free_space::store_count() {
    return info_sector_ != 0 && known_ ? write_info(*known_) : 0;
}

// ---------------------------------------------------------------- searching

// The first free cluster of the range, which doesn't hold its end.
int free_space::find(const range &where, cluster &found) {
    found = 0;
    cluster number = std::max(where.begin, full_below_);
    for (; number < where.end; ++number) {
        const std::int64_t entry = table_.get(number);
        if (entry < 0) return static_cast<int>(entry);
        if (entry != free_cluster) continue;
        found = number;
        break;
    }
    // Only a search that began at or below the mark proves that nothing in front of `number` is
    // free; one that began higher may have skipped some.
    if (where.begin <= full_below_) full_below_ = number;
    return 0;
}

template <std::size_t count>
int free_space::find_in(const std::array<range, count> &ranges, cluster &found) {
    found = 0;
    for (const range &each : ranges) {
        const int status = find(each, found);
        if (status < 0 || found != 0) return status;
    }
    return 0;
}

int free_space::take(cluster last, std::uint32_t wanted, run &taken) {
    taken = {};
    const cluster highest = volume_.highest;
    const cluster start = last == 0 ? next_ : last;
    const cluster files = std::min(next_, start);
    // With `last` 900, next_ 800 and boundary_ 200 the search goes from 900 up, then 800 to 899,
    // then 200 to 799, and only then among the directories. A range whose begin isn't below its
    // end is simply empty.
    const std::array<range, 5> ranges{{{start, highest},
                                       {files, start},
                                       {boundary_, files},
                                       {first_cluster, boundary_},
                                       {first_cluster, highest}}};
    cluster found = 0;
    if (const int status = find_in(ranges, found); status < 0 || found == 0) return status;

    run grown{found, 1};
    while (grown.count < wanted && grown.end() <= highest) {
        const std::int64_t entry = table_.get(grown.end());
        if (entry < 0) return static_cast<int>(entry);
        if (entry != free_cluster) break;
        ++grown.count;
    }
    if (const int status = take_run(grown); status < 0) return status;
    taken = grown;
    // next_ only moves forward here, so a file that fills a gap lower down doesn't pull new files
    // back to it.
    if (grown.end() > next_ && grown.end() <= highest) next_ = grown.end();
    return 0;
}

int free_space::take_for_directory(cluster near, cluster &taken) {
    // A `near` outside the directories' part would make the first range useless, so the search
    // then starts at the bottom.
    const cluster hint = near >= first_cluster && near < boundary_ ? near : first_cluster;
    const std::array<range, 3> ranges{
        {{hint, boundary_}, {first_cluster, hint}, {boundary_, volume_.highest}}};
    if (const int status = find_in(ranges, taken); status < 0 || taken == 0) return status;
    return take_run({taken, 1});
}

int free_space::take_run(const run &wanted) {
    for (cluster number = wanted.first; number < wanted.end(); ++number) {
        // A run of 3 from 10 becomes 10 to 11, 11 to 12, and 12 the end of the chain. Linking it
        // to the file's former last cluster is left to the caller.
        const bool last = number + 1 == wanted.end();
        if (const int status = table_.put(number, last ? end_of_chain : number + 1); status < 0)
            return status;
        account(number, -1);
    }
    return 0;
}

int free_space::find_run(cluster start, std::uint32_t count, run &found) {
    found = {std::max(start, full_below_), 0};
    for (cluster number = found.first; number <= volume_.highest; ++number) {
        const std::int64_t entry = table_.get(number);
        if (entry < 0) return static_cast<int>(entry);
        if (entry != free_cluster) {
            // A used cluster breaks the run, so counting starts again right behind it.
            found = {number + 1, 0};
        } else if (++found.count == count) {
            return 0;
        }
    }
    return -OS_ENOSPC;
}

int free_space::give_back(cluster number) {
    if (const int status = table_.put(number, free_cluster); status < 0) return status;
    // The search for files steps back to the gap, but not for clusters in the directories' part.
    if (number >= boundary_ && number <= next_) next_ = number;
    full_below_ = std::min(full_below_, number);
    account(number, +1);
    return 0;
}

int free_space::give_back_chain(cluster first) {
    // Every step frees one, so even a chain that bites its own tail ends.
    for (cluster number = first; volume_.holds(number);) {
        // Has to be read before give_back overwrites the entry with free_cluster.
        const std::int64_t next = table_.get(number);
        if (next < 0) return static_cast<int>(next);
        if (next == free_cluster) return 0;
        if (const int status = give_back(number); status < 0) return status;
        number = static_cast<cluster>(next);
    }
    return 0;
}

// ---------------------------------------------------------------- counting

void free_space::account(cluster number, int change) {
    if (known_) {
        *known_ =
            static_cast<std::uint32_t>(std::max<std::int64_t>(0, std::int64_t{*known_} + change));
    } else if (number < position_) {
        // With a count at 500, taking 120 gives -1, since it was already counted as free. Taking
        // 900 needs nothing, as the count will still come across it.
        correction_ += change;
    }
}

std::optional<std::uint32_t> free_space::known() const {
    // Numbering starts at 2, so a volume whose highest cluster is 100 has 99 of them, and 100 free
    // ones can't be true.
    return known_ && *known_ < volume_.highest ? known_ : std::nullopt;
}

void free_space::count_ended(std::optional<std::uint32_t> found) {
    // A count that ended without a result leaves known_ as it was.
    if (found) known_ = static_cast<std::uint32_t>(std::max<std::int64_t>(0, *found + correction_));
    position_ = 0;
    correction_ = 0;
}

} // namespace fat
