/*
 * Keeps the numbered table of AoE drives in memory and mirrors it in a text file and in two
 * indexed settings. aoe_load_table reads the file once and fills the table; aoe_save_table tells
 * the settings what changed and rewrites the file when its text would differ. `stored` holds the
 * text that the file is known to have, and while it is unset nothing is written. A request made
 * through aoe_parts_ctrl isn't carried out in on_wanted but posted with aoe_post. The table's lock
 * is held for one copy, read or write at a time, so reading a drive, changing it and keeping it is
 * not one atomic step.
 */
#include "drives/aoemon/table.h"

#include "drives/aoemon/monitor.h"
#include "fs/tree/tree.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <atomic>
#include <cstring>

namespace {

constexpr const char *path = "/SAFE_UPD/appdrive/etc/aoe_partitions.dat";

using drive_table = std::array<aoe_logical_drive, aoe_most_drives>;
os_guarded<drive_table> drives("AOE_MON");

// A snapshot that is used after the lock is let go. aoe_save_table updates settings from it; doing
// that with the table locked would take the two locks in the wrong order.
drive_table copy() {
    return *drives.lock();
}

// ---------------------------------------------------------------- the settings

// A drive as 16 bytes: the shelf's hardware address and number, the slot, the partition from 1 and
// a word.
using element = std::array<std::uint8_t, 16>;
// The memory that aoe_create_settings registers for the two lists, with one element for each drive
// number.
std::array<element, aoe_most_drives> told;
std::array<element, aoe_most_drives> wanted;
sv_word override_not_present;

// Partition 0 on shelf 1, slot 2, with the word 1 becomes the address followed by 00 01, 02, 01,
// 00 01 and four zero bytes. A number without a drive is all zeros, which is also how a release is
// asked for.
element encode(const aoe_logical_drive &drive, std::uint16_t word) {
    element bytes{};
    if (!drive.is(AOE_DEFINED)) return bytes;
    std::ranges::copy(drive.where.shelf_address, bytes.begin());
    bytes::store_be16(&bytes[6], drive.where.shelf);
    bytes[8] = drive.where.slot;
    bytes[9] = static_cast<std::uint8_t>(drive.partition + 1);
    bytes::store_be16(&bytes[10], word);
    return bytes;
}

// Somebody asks for another drive at this number, or for none.
void on_wanted(const sv_change &change) {
    const int number = change.index;
    const element &asked = wanted.at(static_cast<std::size_t>(number));
    const aoe_logical_drive now = aoe_drive_at(number);
    // A value that says what the table has already asks for nothing, which also covers one that
    // aoe_save_table has told. The same partition with another force bit does differ, and is
    // released and claimed again.
    if (asked == encode(now, now.is_forced ? 1 : 0)) return;
    const bool by_force = (bytes::load_be16(&asked[10]) & 1) != 0;
    aoe_address where{{}, bytes::load_be16(&asked[6]), asked[8]};
    std::copy_n(asked.begin(), where.shelf_address.size(), where.shelf_address.begin());
    // A number that is in use is released before it is claimed anew, hence the order of the two
    // posts. A zero address is a release and ends below, without a claim.
    if (now.is(AOE_DEFINED) || where.shelf_address == eeprom_mac{}) {
        log_printf(LOG_DEBUG, "AOE_MON: aoe_parts_ctrl_change, RELEASE log drive DE%d\n", number);
        aoe_post([=] { aoe_do_release(number, by_force); });
    }
    if (where.shelf_address == eeprom_mac{}) return;
    log_printf(LOG_DEBUG, "AOE_MON: aoe_parts_ctrl_change, CLAIM %s part %d as log drive DE%d\n",
               where.device().c_str(), asked[9], number);
    // The partition is taken out of the setting now, because `asked` refers to memory that may
    // hold another request by the time the job runs. It goes back to counting from 0.
    aoe_post([=, partition = asked[9] - 1] {
        aoe_do_claim(where.device(), partition, number, by_force);
    });
}

// `last` holds what was told before, so a setting is updated only when its bytes differ. It starts
// as zeros, so numbers that were never used are not told.
void tell(const char *name, int number, element &last, const element &now) {
    if (last != now) update_sysvar_binary(find_sysvar(name), number, 1, now.data());
    last = now;
}

// ---------------------------------------------------------------- the file

std::string line_of(int number, const aoe_logical_drive &drive) {
    // Shelf 1, slot 2, partition 0, not forced, as DE3 gives "DE3,001122334455,0001,02,00,0000".
    // The partition counts from 0 here, unlike in the settings.
    std::string mac;
    for (const std::uint8_t byte : drive.where.shelf_address) mac += uint_to_hex_str(byte, 2);
    return str_printf("DE%d,%s,%4.4X,%2.2X,%2.2X,%4.4X\n", number, mac.c_str(), drive.where.shelf,
                      drive.where.slot, static_cast<unsigned>(drive.partition),
                      drive.is_forced ? 1U : 0U);
}

// Goes by number, so equal tables give equal texts; aoe_save_table relies on this when it compares
// with `stored`.
std::string file_text(const drive_table &all) {
    std::string text;
    for (std::size_t i = 0; i < all.size(); ++i)
        if (all.at(i).is(AOE_DEFINED)) text += line_of(static_cast<int>(i), all.at(i));
    return text;
}

void take_line(const std::string &line) {
    unsigned number = 0, shelf = 0, slot = 0, partition = 0, control = 0;
    std::array<unsigned, 6> mac{};
    // The number, six bytes of address, shelf, slot and partition make 10 fields. The control word
    // is the eleventh and may be absent; it then stays 0, which means not forced.
    const int fields = std::sscanf(line.c_str(), "DE%2u,%2X%2X%2X%2X%2X%2X,%4X,%2X,%2X,%4X",
                                   &number, &mac[0], &mac[1], &mac[2], &mac[3], &mac[4], &mac[5],
                                   &shelf, &slot, &partition, &control);
    if (fields < 10 || number >= aoe_most_drives || partition >= aoe_most_partitions) {
        log_printf(LOG_DEBUG, "AOE_MON: Invalid AoE config line => %s\n", line.c_str());
        return;
    }
    aoe_logical_drive drive;
    std::ranges::transform(mac, drive.where.shelf_address.begin(),
                           [](unsigned byte) { return static_cast<std::uint8_t>(byte); });
    drive.where.shelf = static_cast<std::uint16_t>(shelf);
    drive.where.slot = static_cast<std::uint8_t>(slot);
    drive.partition = static_cast<int>(partition);
    drive.is_forced = (control & 1) != 0;
    // Just this bit is set; whether the disk is there or the drive is loaded isn't known from the
    // file.
    drive.status = AOE_DEFINED;
    aoe_keep_drive(static_cast<int>(number), drive);
    log_printf(LOG_DEBUG, "AOE_MON: DE%u assigned to AoE drive %s partition %u\n", number,
               drive.where.device().c_str(), partition);
}

// What the file holds; nothing before it was read, so that nothing is written over it either.
std::optional<std::string> stored;
// Null until aoe_keep_claims_with is called, and aoe_save_table then skips it. Atomic, so that it
// can be set while another thread saves.
std::atomic<void (*)(const char *file, const std::string &text)> keeper{nullptr};

} // namespace

void aoe_keep_claims_with(void (*keep)(const char *file, const std::string &text)) {
    keeper = keep;
}

// Gives a copy, which later changes don't reach. A number outside the table makes at() throw; a
// negative one turns into a huge index and does the same.
aoe_logical_drive aoe_drive_at(int number) {
    return drives.lock()->at(static_cast<std::size_t>(number));
}

// Replaces the whole record in memory. The settings and the file follow with the next
// aoe_save_table.
void aoe_keep_drive(int number, const aoe_logical_drive &drive) {
    drives.lock()->at(static_cast<std::size_t>(number)) = drive;
}

std::vector<int> aoe_drives_on(const aoe_address &disk) {
    const drive_table all = copy();
    std::vector<int> found;
    for (int i = 0; i < aoe_most_drives; ++i) {
        const aoe_logical_drive &each = all.at(static_cast<std::size_t>(i));
        if (each.is(AOE_DEFINED) && each.where == disk) found.push_back(i);
    }
    return found;
}

// Goes through defined drives only, so the partition 0 of an empty record can't match by accident.
int aoe_find_drive(const aoe_address &disk, int partition) {
    for (const int each : aoe_drives_on(disk))
        if (aoe_drive_at(each).partition == partition) return each;
    return -1;
}

// The lowest free number. It isn't reserved by this: it stays free until aoe_keep_drive puts a
// defined drive there.
int aoe_first_free_drive() {
    const drive_table all = copy();
    const auto found =
        std::ranges::find_if(all, [](const auto &each) { return !each.is(AOE_DEFINED); });
    return found != all.end() ? static_cast<int>(found - all.begin()) : -1;
}

bool aoe_load_table() {
    if (stored) return true;
    const auto text = fs_read_text(path);
    // A file that is there but can't be read leaves `stored` unset, so the caller can try again
    // and aoe_save_table doesn't overwrite it. A missing file counts as an empty one.
    if (!text && !fs_is_missing(path)) return false;
    stored = text.value_or("");
    sv_note_text(path, *stored);
    log_printf(LOG_DEBUG,
               text ? "AOE_MON: Reading AoE partitions data file %s\n"
                    : "AOE_MON: No AoE storage reserved for this server in %s\n",
               path);
    for (const std::string &line : str_split(*stored, '\n'))
        if (!line.empty()) take_line(line);
    // Tells the settings what was read. It also rewrites the file if the text isn't exactly what
    // file_text makes, for example when a line was invalid or lacked its last field.
    aoe_save_table();
    return true;
}

void aoe_look_at_new_drive() {
    if (!stored || !sv_owns_drive()) return;
    const auto brought = fs_read_text(path);
    // Changes `stored` and not the table. With a missing file it becomes empty, so the next
    // aoe_save_table finds a difference if this unit has drives and writes them there.
    if (fs_is_missing(path) || sv_is_older_text(path, brought)) stored = brought.value_or("");
}

void aoe_save_table() {
    static std::array<element, aoe_most_drives> last_told{}, last_wanted{};
    const drive_table all = copy();
    for (int i = 0; i < aoe_most_drives; ++i) {
        const auto at = static_cast<std::size_t>(i);
        const aoe_logical_drive &each = all.at(at);
        tell("aoe_parts_info", i, last_told.at(at), encode(each, each.status));
        tell("aoe_parts_ctrl", i, last_wanted.at(at), encode(each, each.is_forced ? 1 : 0));
    }
    const std::string text = file_text(all);
    // The settings have been told by now in any case; these conditions hold back the file alone.
    if (!stored || *stored == text || !sv_owns_drive()) return;
    // Gets the text before the file is written, whether or not that succeeds.
    if (const auto keep = keeper.load()) keep("etc/aoe_partitions.dat", text);
    sv_note_text(path, text);
    // After a failure `stored` keeps the old text, so the next call sees the difference again and
    // retries.
    if (fs_store_text(path, text) == 0)
        stored = text;
    else
        log_printf(LOG_ERROR, "AOE_MON: Unable to save AoE reservations for this server in %s\n",
                   path);
}

// The index of both lists is the number of the drive, which is what on_wanted takes from the
// change. aoe_parts_ctrl is the one with a handler; the others are just read where they are
// needed.
void aoe_create_settings() {
    constexpr int list = SV_HEX_STRING | SV_INDEXED | SV_NO_STORE;
    const sv_definition table[] = {
        {"aoe_parts_info", list | SV_READ_ONLY, told.data(), sizeof(element), aoe_most_drives,
         nullptr,
         "Each drive on a shelf: 6 bytes of its hardware address, 2 of its number, the slot, the "
         "partition from 1, and 2 for the sum of 1: defined, 2: present, 4: loaded, 8: mounted, "
         "256: without its partition, 512: taken by another unit"},
        {"aoe_parts_ctrl", list, wanted.data(), sizeof(element), aoe_most_drives, on_wanted,
         "The same with 1 in the last 2 for drives that are claimed by force; setting one claims "
         "its partition, and zeros release it"},
        {"aoe_override_not_present", SV_UNSIGNED, &override_not_present, 4, 1, nullptr,
         "1: drives can be released while their shelf is away"},
    };
    sv_register(SV_DISK, table);
}

bool aoe_releases_absent_drives() {
    return override_not_present != 0;
}
