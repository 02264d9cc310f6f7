// Report descriptors, item by item.
#include "usb/hid/hid.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <utility>

namespace {

// Report size and count are 32-bit values, so without limits a few bytes could ask for billions of
// fields. 4096 * 8 is 32768 bits, the eight of a report id included.
constexpr std::uint32_t most_bits = 4096 * 8; // of a report
// Bounds two stacks separately, the open collections and the pushed globals: the 33rd level of
// either is refused.
constexpr std::size_t most_depth = 32;
constexpr std::size_t most_fields = 16'384; // of all reports

enum item_type { MAIN = 0, GLOBAL = 1, LOCAL = 2 };

// The values are prefix bytes with the two size bits cleared, so the prefixes 0x05 and 0x06 both
// mean USAGE_PAGE, 0x04. Bits 2 and 3 hold the item_type: 0x84 >> 2 & 3 is 1, GLOBAL.
enum item : std::uint8_t { // type and tag, without the size
    INPUT = 0x80,
    OUTPUT = 0x90,
    COLLECTION = 0xA0,
    FEATURE = 0xB0,
    END_COLLECTION = 0xC0,
    USAGE_PAGE = 0x04,
    LOGICAL_MIN = 0x14,
    LOGICAL_MAX = 0x24,
    PHYSICAL_MIN = 0x34,
    PHYSICAL_MAX = 0x44,
    UNIT_EXPONENT = 0x54,
    UNIT = 0x64,
    REPORT_SIZE = 0x74,
    REPORT_ID = 0x84,
    REPORT_COUNT = 0x94,
    PUSH = 0xA4,
    POP = 0xB4,
    USAGE = 0x08,
    USAGE_MIN = 0x18,
    USAGE_MAX = 0x28,
    DESIGNATOR = 0x38,
    DESIGNATOR_MIN = 0x48,
    DESIGNATOR_MAX = 0x58,
    STRING = 0x78,
    STRING_MIN = 0x88,
    STRING_MAX = 0x98,
    DELIMITER = 0xA8,
};

// Null marks a kind as unknown to take(), so a new item needs its name here too, or the log calls
// it unrecognised.
const char *item_name(std::uint8_t kind) {
    switch (kind) {
    case INPUT: return "INPUT";
    case OUTPUT: return "OUTPUT";
    case COLLECTION: return "COLLECTION";
    case FEATURE: return "FEATURE";
    case END_COLLECTION: return "END COLLECTION";
    case USAGE_PAGE: return "USAGE PAGE";
    case LOGICAL_MIN: return "LOGICAL MIN";
    case LOGICAL_MAX: return "LOGICAL MAX";
    case PHYSICAL_MIN: return "PHYSICAL MIN";
    case PHYSICAL_MAX: return "PHYSICAL MAX";
    case UNIT_EXPONENT: return "UNIT EXPONENT";
    case UNIT: return "UNIT";
    case REPORT_SIZE: return "REPORT SIZE";
    case REPORT_ID: return "REPORT ID";
    case REPORT_COUNT: return "REPORT COUNT";
    case PUSH: return "PUSH globals";
    case POP: return "POP globals";
    case USAGE: return "USAGE";
    case USAGE_MIN: return "USAGE MIN";
    case USAGE_MAX: return "USAGE MAX";
    case DESIGNATOR: return "DESIGNATOR";
    case DESIGNATOR_MIN: return "DESIGNATOR MIN";
    case DESIGNATOR_MAX: return "DESIGNATOR MAX";
    case STRING: return "STRING";
    case STRING_MIN: return "STRING MIN";
    case STRING_MAX: return "STRING MAX";
    case DELIMITER: return "DELIMITER";
    default: return nullptr;
    }
}

// Both readings of the same bytes are kept, because whether a maximum has a sign is decided later,
// in set_range(). The size matters as well: with_page() tells by it whether a usage brings its own
// page.
struct item_data {
    std::uint32_t value = 0;
    std::int32_t with_sign = 0;
    unsigned size = 0;
};

// These values last from one main item to the next, until another item replaces them or POP brings
// back an older set.
struct globals {
    std::uint32_t page = 0;
    item_data minimum, maximum;
    std::uint32_t report_size = 0;
    std::uint32_t report_count = 0;
    std::uint8_t report_id = 0;
};

// A single usage is a range whose ends are equal. The ends stay raw, so the page that counts is
// the one in force at the main item, not the one at the usage.
struct usage_range {
    item_data first, last;
};

// Serves one descriptor: run() is called once, and `result` is complete only if that gave true.
// The name is kept as a pointer and has to outlive the object.
class parser {
  public:
    parser(const char *name, bool debug) : name_(name), debug_(debug) {}
    bool run(std::span<const std::uint8_t> descriptor);
    hid_description result;

  private:
    // Gives false so that a caller can log and stop in one statement; the false then travels
    // through take() and ends run().
    bool refuse(const char *why) const {
        log_printf(LOG_ERROR, "HID_PARSE: device %s, the report descriptor is broken: %s\n", name_,
                   why);
        return false;
    }
    bool take(std::uint8_t kind, const item_data &data);
    bool take_main(std::uint8_t kind, const item_data &data);
    bool take_global(std::uint8_t kind, const item_data &data);
    void take_local(std::uint8_t kind, const item_data &data);
    bool open_collection(const item_data &data);
    bool add_fields(hid_report_type type, std::uint32_t flags);
    hid_report &report_for(hid_report_type type);
    std::uint32_t with_page(const item_data &usage) const;
    void set_range(hid_field &field) const;

    const char *const name_;
    const bool debug_;
    bool has_told_ = false; // of an item that nobody knows; there may be thousands
    globals now_;
    std::vector<globals> pushed_;
    // Indices into result.collections, the innermost last. Pointers would dangle when that vector
    // grows.
    std::vector<int> open_; // collections
    std::size_t fields_ = 0;

    std::vector<usage_range> usages_; // until the next main item
    // `open` means within a set of alternatives with none chosen yet, `taken` that the first is
    // complete and the others are skipped.
    enum { none, open, taken } delimiter_ = none;
};

// Cuts one item after another off the front. Each round removes at least the prefix, so the loop
// ends; the first refused item ends it early.
bool parser::run(std::span<const std::uint8_t> descriptor) {
    constexpr std::uint8_t long_item = 0xFE;
    while (!descriptor.empty()) {
        const std::uint8_t prefix = descriptor[0];
        const bool is_long = prefix == long_item;
        // The length of a long item is in its second byte, which is read in the next line.
        if (is_long && descriptor.size() < 3) return refuse("an item ends behind it");
        // Size counts what follows the prefix. Two bits code 0, 1, 2 or 4 bytes, so 3 stands for
        // 4. A long item has a length byte and a tag before its data: with 5 data bytes the size
        // is 7.
        const unsigned size = is_long ? 2U + descriptor[1] : (prefix & 3) == 3 ? 4 : prefix & 3;
        // The prefix isn't part of the size, so equality is already one byte short: 0x26 wants two
        // bytes, and with one behind it 2 >= 2 refuses.
        if (size >= descriptor.size()) return refuse("an item ends behind it");
        const auto bytes = descriptor.subspan(1, size);
        descriptor = descriptor.subspan(1 + size);
        if (is_long) continue;
        item_data data{.size = size};
        for (unsigned i = 0; i < size; ++i) data.value |= std::uint32_t{bytes[i]} << 8 * i;
        const unsigned unused = 32 - 8 * size;
        // Moves the top data bit to bit 31 and back down, which copies the sign: one byte 0xFF
        // becomes 0xFF000000, then -1, while the two bytes FF 00 stay 255. Without data the shift
        // would be by 32, which is undefined.
        if (size > 0) data.with_sign = static_cast<std::int32_t>(data.value << unused) >> unused;
        if (!take(prefix & 0xFC, data)) return false;
    }
    return true;
}

bool parser::take(std::uint8_t kind, const item_data &data) {
    const char *const item = item_name(kind);
    // With debug each unknown item is logged. Otherwise the exchange lets just the first one
    // through.
    if (item == nullptr && (debug_ || !std::exchange(has_told_, true)))
        log_printf(LOG_DEBUG, "HID_PARSE: device %s, unrecognised item, type = 0x%X, value = %u\n",
                   name_, kind, data.value);
    else if (item != nullptr && debug_)
        log_printf(LOG_DEBUG, "HID_PARSE: device %s, %s = 0x%X\n", name_, item, data.value);
    switch (kind >> 2 & 3) {
    case MAIN: {
        // Every main item ends the life of the usages, END COLLECTION and unknown ones included.
        // They are cleared after take_main(), which still reads them.
        const bool is_taken = take_main(kind, data);
        usages_.clear();
        delimiter_ = none;
        return is_taken;
    }
    case GLOBAL: return take_global(kind, data);
    case LOCAL: take_local(kind, data); return true;
    default: return true;
    }
}

bool parser::take_main(std::uint8_t kind, const item_data &data) {
    switch (kind) {
    case INPUT: return add_fields(hid_report_type::input, data.value);
    case OUTPUT: return add_fields(hid_report_type::output, data.value);
    case FEATURE: return add_fields(hid_report_type::feature, data.value);
    case COLLECTION: return open_collection(data);
    case END_COLLECTION:
        if (open_.empty()) return refuse("END COLLECTION without a collection");
        open_.pop_back();
        return true;
    default: return true;
    }
}

// Changes affect later fields only, since add_fields() copies the values into each field. Items
// without a case here, such as units, are accepted and dropped.
bool parser::take_global(std::uint8_t kind, const item_data &data) {
    switch (kind) {
    case USAGE_PAGE: now_.page = data.value; return true;
    case LOGICAL_MIN: now_.minimum = data; return true;
    case LOGICAL_MAX: now_.maximum = data; return true;
    case REPORT_SIZE: now_.report_size = data.value; return true;
    case REPORT_COUNT: now_.report_count = data.value; return true;
    case REPORT_ID: now_.report_id = static_cast<std::uint8_t>(data.value); return true;
    case PUSH:
        if (pushed_.size() == most_depth) return refuse("PUSH too often");
        // The current values stay in force after a PUSH; the copy is just for the POP.
        pushed_.push_back(now_);
        return true;
    case POP:
        if (pushed_.empty()) return refuse("POP without PUSH");
        now_ = pushed_.back();
        pushed_.pop_back();
        return true;
    default: return true;
    }
}

// Of a set of alternative usages the first one counts.
void parser::take_local(std::uint8_t kind, const item_data &data) {
    if (kind == DELIMITER) delimiter_ = data.value != 0 ? open : none;
    if (kind != USAGE && kind != USAGE_MIN && kind != USAGE_MAX) return;
    if (delimiter_ == taken) return;
    // USAGE and USAGE_MIN start a range, USAGE_MAX moves the end of the newest: MIN 1 and MAX 3
    // make one range from 1 to 3. A MAX with no range before it is ignored.
    if (kind != USAGE_MAX)
        usages_.push_back({data, data});
    else if (!usages_.empty())
        usages_.back().last = data;
    // A minimum doesn't complete the alternative yet, or its maximum would be skipped as the next
    // one.
    if (delimiter_ == open && kind != USAGE_MIN) delimiter_ = taken;
}

std::uint32_t parser::with_page(const item_data &usage) const {
    // Four bytes hold the page in their upper half. A shorter usage gets the current page: page 1
    // and usage 0x30 give 0x00010030.
    return usage.size == 4 ? usage.value : now_.page << 16 | (usage.value & 0xFFFF);
}

bool parser::open_collection(const item_data &data) {
    if (open_.size() == most_depth) return refuse("too many collections in each other");
    // The parent is the innermost collection open so far, so this comes before the new one is put
    // on the stack.
    result.collections.push_back({.type = static_cast<std::uint8_t>(data.value),
                                  .usage = usages_.empty() ? 0 : with_page(usages_[0].first),
                                  .parent = open_.empty() ? -1 : open_.back()});
    open_.push_back(static_cast<int>(result.collections.size()) - 1);
    return true;
}

// Finds the report by type and id or adds it. The reference points into a vector and lasts until
// the next report is added.
hid_report &parser::report_for(hid_report_type type) {
    const auto found = std::ranges::find_if(result.reports, [&](const hid_report &each) {
        return each.type == type && each.id == now_.report_id;
    });
    if (found != result.reports.end()) return *found;
    // A report takes the usage of the outermost open collection at the time it is first mentioned.
    const std::uint32_t usage =
        open_.empty() ? 0 : result.collections[static_cast<std::size_t>(open_.front())].usage;
    // A report with an id starts with that id as a byte, so its first field lies at bit 8.
    result.reports.push_back({.type = type,
                              .id = now_.report_id,
                              .usage = usage,
                              .size = now_.report_id != 0 ? 8U : 0U,
                              .fields = {}});
    return result.reports.back();
}

// Some devices write 65535 as if it had no sign.
void parser::set_range(hid_field &field) const {
    field.minimum = now_.minimum.with_sign;
    field.maximum = now_.maximum.with_sign;
    // A minimum of 0 and the two bytes FF FF read as 0 to -1, so the maximum is taken without its
    // sign, 65535. With a negative minimum the signed reading stands.
    if (field.maximum < field.minimum && field.minimum >= 0) field.maximum = now_.maximum.value;
}

bool parser::add_fields(hid_report_type type, std::uint32_t flags) {
    hid_report &report = report_for(type);
    // In 32 bits 0x10000 * 0x10000 would wrap to 0 and pass the length check.
    const std::uint64_t bits = std::uint64_t{now_.report_size} * now_.report_count;
    if (report.size + bits > most_bits) return refuse("a report is too long");
    // Fields of size 0 add no bits whatever their count, so the length check alone wouldn't stop
    // them.
    if (fields_ + now_.report_count > most_fields) return refuse("too many fields");
    fields_ += now_.report_count;

    // A template for the whole item: the loop changes its position and usages and stores a copy
    // for each count.
    hid_field field{.position = report.size,
                    .size = now_.report_size,
                    .flags = static_cast<std::uint16_t>(flags),
                    .collection = open_.empty() ? -1 : open_.back()};
    set_range(field);
    report.size += static_cast<std::uint32_t>(bits);
    const bool is_array = (flags & HID_VARIABLE) == 0;
    // For variables, `range` and `in_range` walk through the usages: a range from 1 to 3 and a
    // count of 5 give 1, 2, 3, 3, 3.
    auto range = usages_.begin();
    std::uint32_t in_range = 0;
    for (std::uint32_t i = 0; i < now_.report_count; ++i, field.position += field.size) {
        if (range != usages_.end()) {
            field.usage = with_page(range->first) + in_range;
            // Each element of an array may report any of the usages, so all get the same span,
            // from the start of the first range to the end of the last.
            field.last_usage = is_array ? with_page(usages_.back().last) : field.usage;
        }
        report.fields.push_back(field);
        // The last usage is that of all further fields.
        if (is_array || range == usages_.end()) continue;
        if (field.usage < with_page(range->last))
            ++in_range;
        else if (range + 1 != usages_.end())
            ++range, in_range = 0;
    }
    return true;
}

} // namespace

std::optional<hid_description> hid_parse_run(const char *name,
                                             std::span<const std::uint8_t> descriptor, bool debug) {
    // Too short a descriptor gives nothing without a log line, unlike a broken one.
    if (descriptor.size() < 2) return {};
    parser all(name, debug);
    if (!all.run(descriptor)) return {};
    // A member of a local object isn't moved by itself; without the move the whole description
    // would be copied.
    return std::move(all.result);
}

// Compares the first usage of a field, not last_usage, and skips constant fields, which are
// padding. The pointer is into the report's own fields and lasts no longer than they do.
const hid_field *hid_parse_find_usage(const hid_report &report, std::uint32_t usage) {
    const auto found = std::ranges::find_if(report.fields, [&](const hid_field &each) {
        return each.usage == usage && each.is_usable() && (each.flags & HID_CONSTANT) == 0;
    });
    return found != report.fields.end() ? &*found : nullptr;
}

// Finds a collection at any depth. The usage has its page in the upper half, as with_page() builds
// it.
bool hid_has_collection(const hid_description &description, std::uint32_t usage) {
    return std::ranges::count(description.collections, usage, &hid_collection::usage) > 0;
}
