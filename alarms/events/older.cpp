// Databases of the older style: a ring of events without ids, whose first entry tells the numbers
// of the oldest and the newest one.
#include "alarms/events/database.h"

#include "fs/posix/descriptor.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <array>

namespace {

using entry = std::array<std::uint8_t, event_size>;
constexpr std::uint32_t most_entries = 100'000;
constexpr std::uint32_t added_at_once = 256;

bool read_entry(const posix::descriptor &file, std::uint32_t number, entry *bytes) {
    return posix::lseek(file.fd(), std::int64_t{number} * event_size, 0) >= 0 &&
           posix::read(file.fd(), bytes->data(), bytes->size()) == int{event_size};
}

dbase_time time_of(const db_event &event) {
    return {event.time, (static_cast<std::uint32_t>(event.utc_offset / 60) & 0x7FF) << 10};
}

} // namespace

bool convert_older(const std::string &path, event_ring &ring) {
    log_printf(LOG_DEBUG, "DATABASE2: Converting old database to new format\n");
    const posix::descriptor file(path, posix::RDONLY);
    entry bytes{};
    if (!file || !read_entry(file, 0, &bytes)) {
        log_printf(LOG_DEBUG, "DATABASE2: v1_open, unable to read old database file %s\n",
                   path.c_str());
        return false;
    }
    const std::uint32_t oldest = bytes::load_le32(bytes.data());
    const std::uint32_t newest = bytes::load_le32(&bytes[8]);
    const auto entries = static_cast<std::uint32_t>(posix::lseek(file.fd(), 0, 2) / event_size);
    if (oldest == 0 || oldest >= entries || newest == 0 || newest >= entries ||
        entries > most_entries) {
        log_printf(LOG_DEBUG, "DATABASE2: v1_open, invalid header info\n");
        return false;
    }
    for (std::uint32_t number = oldest, done = 1;; ++done) {
        const bool is_last = number == newest;
        if (read_entry(file, number, &bytes)) {
            const db_event event = load_event(bytes);
            if (!ring.add(event, time_of(event), is_last || done % added_at_once == 0))
                return false;
            while (ring.headers().is_extending)
                if (ring.grow() == event_ring::progress::failed) return false;
        }
        if (is_last) return true;
        number = number + 1 < entries ? number + 1 : 1;
    }
}
