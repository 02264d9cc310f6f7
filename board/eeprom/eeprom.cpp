#include "board/eeprom/eeprom.h"

#include "board/eeprom/internal.h"
#include "board/hwconfig/hwconfig.h"
#include "platform/machine/machine.h"
#include "runtime/bytes/bytes.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <optional>

eeprom_boot_data eeprom_boot;
eeprom_cal_data eeprom_cal;
eeprom_boot_data eeprom_boot_pending;
eeprom_cal_data eeprom_cal_pending;

namespace {

// The stored image: both records, two tables of decoder calibrations, and a checksum over it all.
constexpr std::size_t version_at = 0;
constexpr std::size_t unsaved_at = 4;
constexpr std::size_t cal_at = 8;
constexpr std::size_t boot_at = 2056;
constexpr std::size_t tables_at[] = {4156, 6204};
constexpr std::size_t row_size = 84;
constexpr std::size_t checksum_at = 8200;
constexpr std::size_t image_size = 8204;

static_assert(tables_at[0] + eeprom_cal_rows * row_size <= tables_at[1]);
static_assert(tables_at[1] + (eeprom_cal_rows - 1) * row_size + sizeof(eeprom_cal_entry) <=
              checksum_at);

using image = std::array<std::uint8_t, image_size>;

constexpr const char *partitions[] = {"calibration", "calibration2"};

struct {
    os_mutex lock;
    // Under the lock. The image's version is 0 until something was read or stored.
    image memory{};
    int current = 0;
    std::uint32_t last_version = 0;
} store;

class store_guard {
  public:
    store_guard() {
        eeprom_init();
        os_mutex_lock(&store.lock);
    }
    ~store_guard() { os_mutex_unlock(&store.lock); }
    store_guard(const store_guard &) = delete;
    store_guard &operator=(const store_guard &) = delete;
};

std::uint32_t version(const image &each) {
    return bytes::load_le32(&each[version_at]);
}
bool unsaved() {
    return bytes::load_le32(&store.memory[unsaved_at]) != 0;
}
void set_unsaved(bool changed) {
    bytes::store_le32(&store.memory[unsaved_at], changed ? 1 : 0);
}

boot_record_bytes stored_boot() {
    return boot_record_bytes(&store.memory[boot_at], boot_record_size);
}
cal_record_bytes stored_cal() {
    return cal_record_bytes(&store.memory[cal_at], cal_record_size);
}

std::uint32_t checksum(const image &each) {
    std::uint32_t sum = 0;
    for (std::size_t at = 0; at < checksum_at; ++at) sum += each[at];
    return sum;
}

// ---------------------------------------------------------------- flash

// A copy that was written and can't be used is named in the report and replaced by the next store.
std::optional<image> read_copy(int copy, bool &damaged) {
    image found;
    if (machine::flash_read(partitions[copy], 0, found.data(), found.size()) == image_size) {
        if (version(found) != 0 && checksum(found) == bytes::load_le32(&found[checksum_at]))
            return found;
        if (std::ranges::all_of(found, [](std::uint8_t byte) { return byte == 0xff; })) return {};
    }
    eeprom_report("EEPROM: %s is damaged\r\n", partitions[copy]);
    damaged = true;
    return {};
}

int load() {
    bool damaged = false;
    const auto first = read_copy(0, damaged);
    const auto second = read_copy(1, damaged);
    if (!first && !second) {
        eeprom_report("EEPROM: no valid calibration data read\n");
        return -1;
    }
    store.current = second && (!first || version(*second) >= version(*first)) ? 1 : 0;
    store.memory = store.current == 1 ? *second : *first;
    store.last_version = version(store.memory);
    set_unsaved(damaged);
    eeprom_report("EEPROM: current cal copy %d, version %d\r\n", store.current,
                  static_cast<int>(store.last_version));
    return store.current;
}

int flush() {
    const int target = 1 - store.current;
    const char *const partition = partitions[target];
    image next = store.memory;
    bytes::store_le32(&next[version_at], store.last_version + 1);
    bytes::store_le32(&next[unsaved_at], 0);
    bytes::store_le32(&next[checksum_at], checksum(next));
    if (machine::flash_size(partition) < static_cast<std::int64_t>(image_size)) {
        log_printf(LOG_DEBUG, "EEPROM: failed to unlock %s\n", partition);
        return -1;
    }
    if (machine::flash_write(partition, 0, next.data(), next.size()) != image_size) {
        log_printf(LOG_DEBUG, "EEPROM: failed to update %s\n", partition);
        return -1;
    }
    store.memory = next;
    store.last_version = version(next);
    store.current = target;
    return 0;
}

// ---------------------------------------------------------------- the records

// What differs between the two records when they are read and stored.
template <typename Record, std::size_t Size> struct record_kind {
    const char *name;
    const char *tag; // of a record that was filled in
    std::span<std::uint8_t, Size> (*stored)();
    void (*decode)(std::span<std::uint8_t, Size> bytes, Record &record);
    void (*encode)(const Record &record, std::span<std::uint8_t, Size> bytes);
    void (*set_defaults)(Record *record);
    const char *(*tag_of)(const Record &record);
};

constexpr record_kind<eeprom_boot_data, boot_record_size> boot_kind{
    "Boot",
    "OK",
    stored_boot,
    decode_boot,
    encode_boot,
    eeprom_default_boot,
    [](const eeprom_boot_data &record) { return record.marker; }};

constexpr record_kind<eeprom_cal_data, cal_record_size> cal_kind{
    "Calibration",
    "ZRK",
    stored_cal,
    decode_cal,
    encode_cal,
    eeprom_default_cal,
    [](const eeprom_cal_data &record) { return record.tag; }};

template <typename Record, std::size_t Size>
int read_record(const record_kind<Record, Size> &kind, Record *record) {
    const store_guard guard;
    if (version(store.memory) == 0 && load() < 0) {
        eeprom_report("EEPROM: Setting default %s data\r\n", kind.name);
        kind.set_defaults(record);
        return -1;
    }
    kind.decode(kind.stored(), *record);
    if (std::strcmp(kind.tag_of(*record), kind.tag) == 0) return 0;
    eeprom_report("EEPROM: Building default %s data\r\n", kind.name);
    kind.set_defaults(record);
    std::ranges::fill(kind.stored(), std::uint8_t{0});
    kind.encode(*record, kind.stored());
    set_unsaved(true);
    return -1;
}

template <typename Record, std::size_t Size>
int write_record(const record_kind<Record, Size> &kind, const Record &record) {
    const store_guard guard;
    std::array<std::uint8_t, Size> before;
    std::ranges::copy(kind.stored(), before.begin());
    kind.encode(record, kind.stored());
    if (!std::ranges::equal(before, kind.stored())) set_unsaved(true);
    return unsaved() ? flush() : 1;
}

// Null for a row or table that isn't there.
std::uint8_t *find_row(unsigned row, unsigned table) {
    if (row >= eeprom_cal_rows || table >= std::size(tables_at)) return nullptr;
    return &store.memory[tables_at[table] + row * row_size];
}

bool take_request(eeprom_cal_entry &entry) {
    const bool asked = (entry[0] & 0xff) == 1;
    if (asked) entry[0] &= ~0xffU;
    return asked;
}

int show_report(tn_session *) {
    std::fprintf(OS_THREAD_STDOUT_GET(), "\r\n%s", eeprom_report_text().c_str());
    return 0;
}

} // namespace

void eeprom_init() {
    static std::once_flag once;
    std::call_once(once, [] {
        os_mutex_create(&store.lock, "eeprom");
        eeprom_report("EEPROM: Initialisation report\r\n");
        eeprom_report("EEPROM: EEPROM not supported\r\n");
        eeprom_report("EEPROM: FLASH device used, 2 blocks\r\n");
        tn_cmd_add("EEREPORT", show_report, "shows EEPROM read information\r\n");
    });
}

int eeprom_read_boot(eeprom_boot_data *record) {
    return read_record(boot_kind, record);
}
int eeprom_read_cal(eeprom_cal_data *record) {
    return read_record(cal_kind, record);
}
bool eeprom_has_port(const eeprom_boot_data &boot, int port) {
    if (port >= hw_config.ethernet_ports) return false;
    const bool can_choose =
        hw_config.ethernet_ports > 1 && (boot.ethernet_ports & eeprom_ports_chosen) != 0;
    return !can_choose || (boot.ethernet_ports >> port & 1) != 0;
}

int eeprom_write_boot(const eeprom_boot_data &record) {
    eeprom_boot_data stored = record;
    // What the unit works with isn't always what its next start is to have.
    if (&record == &eeprom_boot) std::ranges::copy(eeprom_boot_pending.appdrive, stored.appdrive);
    return write_record(boot_kind, stored);
}
int eeprom_write_cal(const eeprom_cal_data &record) {
    return write_record(cal_kind, record);
}

int eeprom_load() {
    const store_guard guard;
    return load();
}

int eeprom_flush() {
    const store_guard guard;
    return flush();
}

void eeprom_forget() {
    const store_guard guard;
    store.memory = {};
    store.current = 0;
    store.last_version = 0;
}

int eeprom_flush_changes() {
    const store_guard guard;
    return version(store.memory) != 0 && unsaved() ? flush() : 1;
}

std::vector<std::uint8_t> eeprom_contents() {
    const store_guard guard;
    if (version(store.memory) == 0 && load() < 0) return {};
    image shown = store.memory;
    const boot_record_bytes boot(&shown[boot_at], boot_record_size);
    eeprom_boot_data record;
    decode_boot(boot, record);
    std::ranges::fill(record.password, '\0');
    encode_boot(record, boot);
    return {shown.begin(), shown.end()};
}

int eeprom_set_cal_entry(unsigned row, unsigned table, eeprom_cal_entry *entry) {
    const store_guard guard;
    std::uint8_t *const place = find_row(row, table);
    if (place == nullptr) return -1;
    for (std::size_t word = 0; word < entry->size(); ++word)
        bytes::store_le32(place + 4 * word, (*entry)[word]);
    set_unsaved(true);
    return take_request(*entry) ? flush() : -1;
}

int eeprom_get_cal_entry(unsigned row, unsigned table, eeprom_cal_entry *entry) {
    const store_guard guard;
    const std::uint8_t *const place = find_row(row, table);
    if (place == nullptr) return -1;
    int result = 0;
    if (take_request(*entry) && load() < 0) {
        eeprom_report("EEPROM: Setting default Calibration data\r\n");
        result = -1;
    }
    for (std::size_t word = 0; word < entry->size(); ++word)
        (*entry)[word] = bytes::load_le32(place + 4 * word);
    return result;
}
