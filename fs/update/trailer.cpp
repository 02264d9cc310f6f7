/*
 * Writes, finds and checks the 12 bytes that end a stored file, and does the summing, copying and
 * zeroing around them. Sealing puts the data on the medium first and the trailer second; reading
 * accepts a trailer only if its own sum and the sum of the data both agree. Summing and copying
 * share one chunked loop that starts at the beginning of the file. The functions move the
 * descriptor's position and don't put it back, so a caller has to seek before its own next
 * transfer.
 */
#include "fs/update/trailer.h"

#include "runtime/bytes/bytes.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <memory>
#include <span>

namespace {

// Has to be even: add_sum takes an odd last byte as a word of its own, so an odd chunk in the
// middle would change the sum.
constexpr std::size_t chunk_size = 0x20000;

// Offsets in the trailer.
enum { length_at = 0, data_sum_at = 4, own_sum_at = 6, state_at = 8 };

// Ones'-complement sum over 16-bit little-endian words, with the carry added in again.
std::uint16_t add_sum(std::uint16_t before, std::span<const std::uint8_t> data) {
    // Wide enough for the carries to pile up until they are folded in at the end. "abc" gives
    // 0x6261 + 0x0063 = 0x62C4.
    std::uint64_t sum = before;
    for (; data.size() >= 2; data = data.subspan(2)) sum += bytes::load_le16(data.data());
    if (!data.empty()) sum += data[0];
    while (sum > 0xFFFF) sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<std::uint16_t>(sum);
}

// -OS_EIO when less than all was moved.
int outcome(int moved, std::size_t wanted) {
    if (moved < 0) return -os_error();
    return static_cast<std::size_t>(moved) == wanted ? 0 : -OS_EIO;
}

int write_at(int fd, std::int64_t offset, std::span<const std::uint8_t> data) {
    if (posix::lseek(fd, offset, 0) < 0) return -os_error();
    return outcome(posix::write(fd, data.data(), data.size()), data.size());
}

int flush(int fd) {
    return posix::fsync(fd) < 0 ? -os_error() : 0;
}

// Reads the first `length` bytes from start to end.
template <typename consumer> int for_each_chunk(int fd, std::uint32_t length, consumer consume) {
    if (posix::lseek(fd, 0, 0) < 0) return -os_error();
    const auto buffer = std::make_unique<std::uint8_t[]>(std::min<std::size_t>(length, chunk_size));
    while (length > 0) {
        const std::span chunk(buffer.get(), std::min<std::size_t>(length, chunk_size));
        // A file that ends before `length` gives a short read and so -OS_EIO, not a shorter run.
        int status = outcome(posix::read(fd, chunk.data(), chunk.size()), chunk.size());
        if (status == 0) status = consume(chunk);
        if (status < 0) return status;
        length -= static_cast<std::uint32_t>(chunk.size());
    }
    return 0;
}

int size_of(int fd, std::int64_t &size) {
    size = posix::lseek(fd, 0, 2);
    return size < 0 ? -os_error() : 0;
}

} // namespace

std::array<std::uint8_t, update_trailer_size> update_trailer::encode(update_state state) const {
    std::array<std::uint8_t, update_trailer_size> stored{};
    bytes::store_le32(stored.data() + length_at, length);
    bytes::store_le16(stored.data() + data_sum_at, data_sum);
    // An applied trailer keeps the sum of the sealed one and so can't be taken for it.
    bytes::store_le32(stored.data() + state_at, static_cast<std::uint32_t>(update_state::sealed));
    // The field for this sum is still zero here. For "abc" the words 0x0003, 0x62C4, 0x4400 and
    // 0x5570 add up to 0xFC37, which is stored as 0x03C8.
    bytes::store_le16(stored.data() + own_sum_at, static_cast<std::uint16_t>(~add_sum(0, stored)));
    bytes::store_le32(stored.data() + state_at, static_cast<std::uint32_t>(state));
    return stored;
}

int update_read_trailer(int fd, std::optional<update_trailer> &trailer) {
    trailer.reset();
    std::int64_t size = 0;
    if (const int status = size_of(fd, size); status < 0) return status;
    if (size < update_trailer_size) return 0;
    std::array<std::uint8_t, update_trailer_size> stored{};
    if (posix::lseek(fd, size - update_trailer_size, 0) < 0) return -os_error();
    int status = outcome(posix::read(fd, stored.data(), stored.size()), stored.size());
    if (status < 0) return status;

    const update_trailer found{bytes::load_le32(stored.data() + length_at),
                               bytes::load_le16(stored.data() + data_sum_at)};
    // Encoding the found fields again checks the own sum and the state in one comparison; an
    // applied trailer fails it by its state. The length has to fit in front of the trailer before
    // anything is read by it.
    if (stored != found.encode(update_state::sealed) || found.length > size - update_trailer_size)
        return 0;
    std::uint16_t sum = 0;
    status = update_sum_data(fd, found.length, sum);
    // Data that doesn't match its sum is no error: the status is 0 and `trailer` stays empty.
    if (status == 0 && sum == found.data_sum) trailer = found;
    return status;
}

int update_sum_data(int fd, std::uint32_t length, std::uint16_t &sum) {
    sum = 0;
    return for_each_chunk(fd, length, [&sum](std::span<const std::uint8_t> chunk) {
        sum = add_sum(sum, chunk);
        return 0;
    });
}

// The two descriptors need positions of their own, since reads and writes alternate without
// another seek.
int update_copy(int from, int to, std::uint32_t length) {
    if (posix::lseek(to, 0, 0) < 0) return -os_error();
    return for_each_chunk(from, length, [to](std::span<const std::uint8_t> chunk) {
        return outcome(posix::write(to, chunk.data(), chunk.size()), chunk.size());
    });
}

int update_write_zeros(int fd, std::int64_t from, std::int64_t to) {
    const auto zeros = std::make_unique<std::uint8_t[]>(chunk_size);
    while (from < to) {
        const auto count = static_cast<std::size_t>(std::min<std::int64_t>(to - from, chunk_size));
        if (const int status = write_at(fd, from, {zeros.get(), count}); status < 0) return status;
        from += static_cast<std::int64_t>(count);
    }
    return 0;
}

int update_seal(int fd, const update_trailer &trailer) {
    std::int64_t size = 0;
    if (const int status = size_of(fd, size); status < 0) return status;
    const std::int64_t data_end = trailer.length;
    // Either way the trailer ends the file. With an old size of 15 and no data it goes to 3 and
    // the size stays 15; with 10 bytes of data it goes to 10 and the file grows to 22.
    const std::int64_t place = std::max(data_end, size - update_trailer_size);
    int status = update_write_zeros(fd, data_end, place);
    // The trailer vouches for the data, so the data has to be there first.
    if (status == 0) status = flush(fd);
    if (status == 0) status = write_at(fd, place, trailer.encode(update_state::sealed));
    return status < 0 ? status : flush(fd);
}

// Needs a trailer to be there already, because the last 12 bytes are overwritten whatever they
// are.
int update_mark_applied(int fd, const update_trailer &trailer) {
    std::int64_t size = 0;
    int status = size_of(fd, size);
    if (status == 0)
        status = write_at(fd, size - update_trailer_size, trailer.encode(update_state::applied));
    return status < 0 ? status : flush(fd);
}
