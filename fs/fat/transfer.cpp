/*
 * Moves data between a caller's buffer and the clusters of an open file, and makes files longer.
 * Reading and writing share `move_data`, which asks `find_stretch` for one piece after another and
 * hands each to a function for whole sectors or for part of one. Growth goes through
 * `take_clusters`, except for the contiguous kind, which needs one unbroken run. In the `node` the
 * chain grows first and the size follows; `changed` marks that the entry on the medium is behind.
 */
#include "fs/fat/transfer.h"

#include "fs/api/api.h"
#include "fs/fat/order.h"

#include <algorithm>
#include <cstring>

namespace fat {

namespace {

// A stretch of the file that lies in one piece on the device.
struct stretch {
    std::uint64_t sector;
    std::uint32_t offset; // in its first sector
    std::size_t length;
};

// Turns a position in the file into a place on the device. With clusters of 4096 bytes, position
// 5000 and 10000 wanted bytes give index 1 and 904 bytes inside, so (904 + 10000 + 4095) / 4096 =
// 3 clusters are asked for. If only 2 of them lie in a row, `length` is 2 * 4096 - 904 = 7288, and
// `move_data` comes back for the rest.
int find_stretch(volume &drive, node &file, std::uint64_t position, std::size_t wanted,
                 stretch &found) {
    const std::uint32_t size = drive.where.cluster_bytes();
    const auto index = static_cast<std::uint32_t>(position / size);
    const auto inside = static_cast<std::uint32_t>(position % size);
    run clusters;
    const int status = file.clusters.find(
        drive.table, index, static_cast<std::uint32_t>((inside + wanted + size - 1) / size),
        clusters);
    if (status < 0) return status;
    found.sector = drive.where.sector_of(clusters.first) + inside / sector_size;
    found.offset = inside % sector_size;
    found.length = std::min<std::uint64_t>(wanted, std::uint64_t{clusters.count} * size - inside);
    return 0;
}

// Calls `whole` for whole sectors and `part` for pieces of one, until all is moved.
template <typename whole_sectors, typename part_of_sector>
std::int64_t move_data(volume &drive, node &file, std::uint64_t position, std::size_t length,
                       whole_sectors whole, part_of_sector part) {
    // With sectors of 512 bytes, 1500 bytes from position 100 in one run move as a part of 412,
    // two whole sectors and a part of 64. A `length` of 0 touches nothing. After an error the
    // pieces already moved stay moved.
    for (std::size_t done = 0; done < length;) {
        stretch here{};
        int status = find_stretch(drive, file, position + done, length - done, here);
        if (status < 0) return status;
        if (here.offset == 0 && here.length >= sector_size) {
            here.length -= here.length % sector_size;
            status = whole(here, done);
        } else {
            here.length = std::min<std::size_t>(here.length, sector_size - here.offset);
            status = part(here, done);
        }
        if (status < 0) return status;
        done += here.length;
    }
    return static_cast<std::int64_t>(length);
}

// Takes clusters until the file has `wanted`.
int take_clusters(volume &drive, node &file, std::uint32_t wanted) {
    if (const int status = before_growing(drive, file, wanted); status < 0) return status;
    // One call may bring fewer clusters than asked for, so the loop goes on from the new end. What
    // was appended before an error stays in the chain: `write_file` gives it back, `extend_file`
    // keeps it.
    while (file.clusters.length() < wanted) {
        const std::uint32_t length = file.clusters.length();
        run last;
        run taken;
        if (length > 0)
            if (const int status = file.clusters.find(drive.table, length - 1, 1, last); status < 0)
                return status;
        if (const int status = drive.space.take(last.first, wanted - length, taken); status < 0)
            return status;
        if (taken.count == 0) return -OS_ENOSPC;
        if (const int status = file.clusters.append(drive.table, taken); status < 0) return status;
        file.changed = true;
    }
    return 0;
}

// Gives back what was taken for nothing. No entry leads there yet.
void return_clusters(volume &drive, node &file, std::uint32_t kept) {
    run last;
    run returned;
    if (file.clusters.length() > kept && file.clusters.find(drive.table, kept, 1, returned) >= 0) {
        // Ends the chain at the last cluster kept. With `kept` 0 there is none, and this test
        // fails before `kept - 1` could wrap round.
        if (kept > file.clusters.stored() &&
            file.clusters.find(drive.table, kept - 1, 1, last) >= 0)
            drive.table.put(last.first, end_of_chain);
        drive.space.give_back_chain(returned.first);
        file.clusters.cut(kept);
    }
    static_cast<void>(after_growing(drive));
}

} // namespace

std::int64_t read_file(volume &drive, node &file, std::uint32_t position, void *buffer,
                       std::size_t length) {
    if (position >= file.size) return 0;
    auto *const into = static_cast<std::uint8_t *>(buffer);
    return move_data(
        drive, file, position, std::min<std::size_t>(length, file.size - position),
        [&](const stretch &here, std::size_t done) {
            return drive.disk.read(here.sector, here.length / sector_size, into + done);
        },
        [&](const stretch &here, std::size_t done) {
            sector_buffer sector;
            const int status = drive.disk.read(here.sector, 1, sector.data());
            std::memcpy(into + done, sector.data() + here.offset, here.length);
            return status;
        });
}

std::int64_t write_file(volume &drive, node &file, std::uint32_t position, const void *buffer,
                        std::size_t length) {
    // In 64 bits, because one byte at position 0xFFFFFFFF would end at 0 in 32.
    const std::uint64_t end = std::uint64_t{position} + length;
    if (end > largest_file) return -OS_ENOSPC;
    const std::uint32_t had = file.clusters.length();
    if (const int status = take_clusters(drive, file, drive.clusters_for(end)); status < 0) {
        return_clusters(drive, file, had);
        return status;
    }
    const auto *const from = static_cast<const std::uint8_t *>(buffer);
    const std::int64_t written = move_data(
        drive, file, position, length,
        [&](const stretch &here, std::size_t done) {
            return drive.disk.write(here.sector, here.length / sector_size, from + done);
        },
        [&](const stretch &here, std::size_t done) {
            sector_buffer sector{};
            // Behind the file's end lies what somebody deleted; zeros take its place.
            const bool holds_data = position + done - here.offset < file.size;
            if (holds_data)
                if (const int status = drive.disk.read(here.sector, 1, sector.data()); status < 0)
                    return status;
            std::memcpy(sector.data() + here.offset, from + done, here.length);
            return drive.disk.write(here.sector, 1, sector.data());
        });
    if (written < 0) {
        return_clusters(drive, file, had);
    } else if (end > file.size) {
        // The size moves only after all the data is written, so it never covers clusters that a
        // failed write gave back.
        file.size = static_cast<std::uint32_t>(end);
        file.changed = true;
    }
    return written;
}

int extend_file(volume &drive, node &file, std::uint64_t count) {
    const std::uint64_t end = file.size + count;
    if (end > largest_file) return -OS_ENOSPC;
    const int taken = take_clusters(drive, file, drive.clusters_for(end));
    const std::uint64_t room = std::uint64_t{file.clusters.length()} * drive.where.cluster_bytes();
    // After a shortage the size covers just the clusters there are. From 1000 bytes, 10000 more
    // need 3 clusters of 4096; with only 2 the size becomes 8192 and is stored, and the shortage
    // is still returned.
    file.size = static_cast<std::uint32_t>(std::min({end, room, largest_file}));
    file.changed = true;
    const int stored = store_file(drive, file);
    return taken < 0 ? taken : stored;
}

// ---------------------------------------------------------------- in one piece

int extend_contiguous(volume &drive, node &file, std::uint64_t size, std::uint64_t wanted_address,
                      std::uint64_t &address) {
    if (size == 0 || size > largest_file) return -OS_ENOSPC;
    const std::uint64_t wanted_sector = wanted_address / sector_size;
    // A place before the data area means the first cluster. Otherwise sectors count from
    // `data_start`: with 8 to a cluster and data from sector 600 on, sector 1000 leads to the
    // cluster 50 after the first.
    const std::uint64_t start =
        wanted_sector < drive.where.data_start
            ? first_cluster
            : (wanted_sector - drive.where.data_start) / drive.where.sectors_per_cluster +
                  first_cluster;
    const std::uint64_t end =
        file.size + std::uint64_t{drive.clusters_for(size)} * drive.where.cluster_bytes();
    if (start > drive.where.highest || end > largest_file) return -OS_ENOSPC;

    run taken;
    const std::uint32_t count = drive.clusters_for(size);
    // Each step runs only if those before it succeeded, and `status` keeps the first error. The
    // search comes before `before_growing`, so a failed one begins no growth.
    int status = drive.space.find_run(static_cast<cluster>(start), count, taken);
    if (status >= 0) status = before_growing(drive, file, file.clusters.length() + count);
    if (status >= 0) status = drive.space.take_run(taken);
    if (status >= 0) status = file.clusters.append(drive.table, taken);
    if (status < 0) return status;
    file.size = static_cast<std::uint32_t>(end);
    file.changed = true;
    address = address_of(drive, taken.first);
    return store_new_file(drive, file);
}

std::uint64_t address_of(const volume &drive, cluster first) {
    return drive.where.holds(first) ? drive.where.sector_of(first) * sector_size : 0;
}

std::int64_t list_extents(volume &drive, node &file, fs_region *regions, std::size_t capacity) {
    std::int64_t found = 0;
    // Counting goes on when `regions` is full, so a capacity of 0 just asks for the number.
    for (std::uint32_t index = 0; index < file.clusters.length(); ++found) {
        run piece;
        if (const int status =
                file.clusters.find(drive.table, index, file.clusters.length(), piece);
            status < 0)
            return status;
        if (static_cast<std::size_t>(found) < capacity)
            regions[found] = {address_of(drive, piece.first),
                              std::uint64_t{piece.count} * drive.where.cluster_bytes()};
        index += piece.count;
    }
    return found;
}

} // namespace fat
