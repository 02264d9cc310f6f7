// "logs/udp_status.log" on the log drive: the latest packets, in records of one size.
#include "alarms/status/internal.h"

#include "board/eeprom/eeprom.h"
#include "fs/posix/posix.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

namespace status {

namespace {

// The longest text that compile makes has 587 characters, so a packet fits into one record.
constexpr std::size_t record_size = 640;
constexpr std::uint32_t most_entries = 100'000;
// Where the two little-endian numbers lie in record 0, the header. Entries start at record 1.
enum header : std::size_t { at_entries = 0, at_next = 4 };

using record = std::array<std::uint8_t, record_size>;

// A short count is a failure too, so an empty file counts as one without a header.
bool transfer(int file, std::uint32_t place, record *bytes, bool writes) {
    const std::int64_t start = std::int64_t{place} * record_size;
    if (posix::lseek(file, start, 0) != start) return false;
    const int count = writes ? posix::write(file, bytes->data(), bytes->size())
                             : posix::read(file, bytes->data(), bytes->size());
    return count == static_cast<int>(record_size);
}

} // namespace

// The file is a ring. With 3 entries, packets go to records 1, 2, 3 and then 1 again, while the
// header's next goes 1, 2, 0, 1. Zero entries turn the log off.
void log_packet(const std::string &text, std::uint32_t entries) {
    entries = std::min(entries, most_entries);
    if (entries == 0) return;
    const std::string path = "/" + std::string(eeprom_boot.logdrive) + "/logs/udp_status.log";
    const int file = posix::open(path.c_str(), posix::RDWR | posix::CREAT);
    if (file < 0) return;
    record header{};
    const bool has_header = transfer(file, 0, &header, false);
    const std::uint32_t stored = bytes::load_le32(&header[at_entries]);
    std::uint32_t next = bytes::load_le32(&header[at_next]);
    if (has_header && stored != entries)
        log_printf(LOG_DEBUG, "UDP_STATUS: udp status log entries changed, resetting log!\n");
    else if (has_header && next >= entries)
        log_printf(LOG_DEBUG, "UDP_STATUS: udp status log header count invalid, resetting log!\n");
    const bool is_new = !has_header || stored != entries || next >= entries;
    if (is_new) {
        // Old entries are dropped, since their places made sense only with the old number of
        // entries.
        posix::ftruncate(file, 0);
        next = 0;
    }
    record entry{};
    std::copy_n(text.begin(), std::min(text.size(), entry.size()), entry.begin());
    header = {};
    bytes::store_le32(&header[at_entries], entries);
    bytes::store_le32(&header[at_next], (next + 1) % entries);
    // The first entry of a new file needs its header in front.
    if (is_new) transfer(file, 0, &header, true);
    // The header follows the entry: if the entry can't be written, the header of an existing log
    // still points at its place.
    if (transfer(file, next + 1, &entry, true)) transfer(file, 0, &header, true);
    posix::close(file);
}

} // namespace status
