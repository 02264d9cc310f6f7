/*
 * Turns the bytes of a directory record into a `record` and compares names on a disc with names as
 * people write them. Reading checks the lengths alone; whether the extent lies on the disc is for
 * the caller to check. The resulting name points into the bytes given and lives no longer than
 * they do.
 */
#include "fs/iso9660/records.h"

#include "fs/iso9660/iso9660.h"
#include "runtime/bytes/bytes.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <ctime>

namespace iso {

namespace {

// Their places in a record.
enum : std::size_t {
    at_extent = 2,
    at_size = 10,
    at_date = 18,
    at_flags = 25,
    at_unit_size = 26,
    at_gap = 27,
    at_name_length = 32,
    at_name = 33,
};

// Years count from 1900 and months from 1. `timegm` takes the figures without a time zone, and
// times before 1970 become 0.
std::uint32_t read_date(const std::uint8_t *at) {
    std::tm fields{};
    fields.tm_year = at[0];
    fields.tm_mon = at[1] - 1;
    fields.tm_mday = at[2];
    fields.tm_hour = at[3];
    fields.tm_min = at[4];
    fields.tm_sec = at[5];
    return static_cast<std::uint32_t>(std::max<std::time_t>(0, timegm(&fields)));
}

} // namespace

std::optional<record> read_record(std::span<const std::uint8_t> bytes) {
    if (bytes.size() <= at_name || bytes[0] <= at_name || bytes[0] > bytes.size()) return {};
    const std::size_t name_length = bytes[at_name_length];
    if (name_length == 0 || at_name + name_length > bytes[0]) return {};
    return record{
        .length = bytes[0],
        .data = {bytes::load_le32(&bytes[at_extent]), bytes::load_le32(&bytes[at_size])},
        .flags = bytes[at_flags],
        .is_interleaved = bytes[at_unit_size] != 0 || bytes[at_gap] != 0,
        .time = read_date(&bytes[at_date]),
        .name = bytes::as_text(bytes.subspan(at_name, name_length)),
    };
}

} // namespace iso

bool iso_name_matches(std::string_view on_disc, std::string_view wanted) {
    const auto bare = [](std::string_view name) { return name.substr(0, name.find(';')); };
    // "readme.txt" matches any version, but "readme.txt;2" doesn't match "README.TXT;1".
    const bool both_have_versions = bare(on_disc) != on_disc && bare(wanted) != wanted;
    return both_have_versions ? stricmp(on_disc, wanted) == 0
                              : stricmp(bare(on_disc), bare(wanted)) == 0;
}
