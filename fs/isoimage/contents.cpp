/*
 * Produces the ISO 9660 structures of a disc, the descriptors, path tables and folders, and puts
 * them into the stream. Sector numbers, sizes and folder numbers are taken from the nodes and the
 * layout, which must be complete before. make_record builds the directory records both for the
 * folders and for the root's copy in the primary descriptor. Each structure fills whole sectors,
 * so the next one starts at a border.
 */
#include "fs/isoimage/contents.h"

#include "runtime/bytes/bytes.h"
#include "runtime/times/times.h"

#include <algorithm>
#include <array>
#include <bit>
#include <ctime>

namespace {

using std::uint8_t;

// The length is given because a view made from the bare literal would end at the zero byte and be
// empty.
constexpr std::string_view itself("\0", 1);
constexpr std::string_view its_parent("\1", 1);

// Numbers stand there twice, for both kinds of machines.
void store_both16(uint8_t *at, std::uint16_t value) {
    // Little-endian first, then big-endian: 2048 becomes 00 08 08 00.
    bytes::store_le16(at, value);
    bytes::store_be16(at + 2, value);
}
void store_both32(uint8_t *at, std::uint32_t value) {
    bytes::store_le32(at, value);
    bytes::store_be32(at + 4, value);
}

uint8_t quarters(std::int32_t utc_offset) {
    // Steps of 15 minutes in a signed byte: 5400 seconds give 6, and -18000 give -20, stored as
    // 0xEC.
    return static_cast<uint8_t>(utc_offset / (15 * 60));
}

void store_date(uint8_t *at, std::uint32_t time, std::int32_t utc_offset) {
    const std::time_t seconds = time;
    std::tm fields{};
    // The time is split as it stands; the offset only goes into the seventh byte. tm_year already
    // counts from 1900 as the record does, so 2024 is stored as 124, while tm_mon starts at 0 and
    // needs the 1.
    gmtime_r(&seconds, &fields);
    for (const int figure : {fields.tm_year, fields.tm_mon + 1, fields.tm_mday, fields.tm_hour,
                             fields.tm_min, fields.tm_sec})
        *at++ = static_cast<uint8_t>(figure);
    *at = quarters(utc_offset);
}

using record_bytes = std::array<uint8_t, 256>;

std::span<const uint8_t> make_record(record_bytes &record, const iso_node &node,
                                     std::string_view name, std::int32_t utc_offset) {
    // Cleared because the buffer is reused and the padding must be zero. The returned span points
    // into it and holds until the next record is made.
    record = {};
    const std::uint32_t length = iso_record_length(name);
    record[0] = static_cast<uint8_t>(length);
    store_both32(&record[2], node.first_sector);
    store_both32(&record[10], node.size);
    store_date(&record[18], node.time, utc_offset);
    record[25] = node.is_folder ? 2 : 0;
    store_both16(&record[28], 1); // the disc's number in its set
    record[32] = static_cast<uint8_t>(name.size());
    std::ranges::copy(name, &record[33]);
    return std::span(record).first(length);
}

int write_path_table(disc_stream &disc, const iso_layout &layout, std::endian order) {
    for (const iso_node *folder : layout.folders) {
        record_bytes record{};
        record[0] = static_cast<uint8_t>(folder->name.size());
        bytes::store(&record[2], folder->first_sector, order);
        // Parents are given by number, so the list has to be in the order of folder_number. The
        // root is its own parent, which spares a null check.
        bytes::store(&record[6], folder->parent->folder_number, order);
        std::ranges::copy(folder->name, &record[8]);
        disc.put(std::span(record).first(iso_table_record_length(folder->name)));
    }
    return disc.fill_sector();
}

} // namespace

int iso_write_descriptors(disc_stream &disc, const iso_image &image, const iso_layout &layout,
                          const iso_date &now) {
    std::array<uint8_t, iso_sector> descriptor{};
    const auto put = [&](std::size_t at, std::string_view text) {
        std::ranges::copy(text, &descriptor[at]);
    };
    descriptor[0] = 1; // primary
    put(1, "CD001\1");
    put(40, image.volume);
    // The volume ends before the zeros at the tail, though these are burnt too.
    store_both32(&descriptor[80], layout.sectors - iso_tail_sectors);
    store_both16(&descriptor[120], 1);
    store_both16(&descriptor[124], 1);
    store_both16(&descriptor[128], iso_sector);
    store_both32(&descriptor[132], image.path_table_bytes);
    bytes::store_le32(&descriptor[140], iso_first_table);
    // The big-endian table follows the little-endian one directly, which is the order in which
    // iso_write_path_tables writes them.
    bytes::store_be32(&descriptor[148], iso_first_table + layout.table_sectors);
    record_bytes root;
    std::ranges::copy(make_record(root, image.root, itself, now.utc_offset), &descriptor[156]);
    // The root's record takes 34 bytes from 156, so the names start at 190; their 623 bytes reach
    // up to the date at 813.
    std::fill_n(&descriptor[190], 4 * 128 + 3 * 37, uint8_t{' '}); // names that nobody gave
    put(813, time_text(now.seconds, "%Y%m%d%H%M%S") + "00");
    descriptor[829] = quarters(now.utc_offset);
    // Sixteen digits of zero and a zero offset byte stand for a date that isn't given.
    for (const std::size_t other_date : {830, 847, 864}) put(other_date, "0000000000000000");
    descriptor[881] = 1;
    disc.put(descriptor);

    // Without this the fields of the primary descriptor would appear in the last one.
    descriptor = {};
    descriptor[0] = 255; // the last one
    put(1, "CD001\1");
    return disc.put(descriptor);
}

int iso_write_path_tables(disc_stream &disc, const iso_layout &layout) {
    write_path_table(disc, layout, std::endian::little);
    return write_path_table(disc, layout, std::endian::big);
}

int iso_write_folder(disc_stream &disc, const iso_node &folder, std::int32_t utc_offset) {
    record_bytes record;
    std::size_t used = 0; // of the sector
    const auto put = [&](const iso_node &node, std::string_view name) {
        const auto bytes = make_record(record, node, name, utc_offset);
        // A record must not cross a sector's border. With 2010 bytes used, one of 48 would end at
        // 2058, so the sector is filled and the record opens the next; one that ends at exactly
        // 2048 still fits.
        if (used + bytes.size() > iso_sector) {
            disc.fill_sector();
            used = 0;
        }
        disc.put(bytes);
        used += bytes.size();
    };
    put(folder, itself);
    put(*folder.parent, its_parent);
    for (const auto &[name, each] : folder.entries) put(*each, name);
    return disc.fill_sector();
}
