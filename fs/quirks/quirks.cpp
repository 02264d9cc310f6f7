/*
 * Keeps quirk values by device type, vendor and product in memory and exchanges them with a text
 * table on a drive. Names are cut and trimmed both when they enter the table and when they are
 * looked up, so the two sides compare alike. Loading lets the file's values replace those in
 * memory; saving prefers the ones in memory and takes over only the models they lack. The reader
 * gets its column widths from the header line and drops each line that doesn't fit them.
 */
#include "fs/quirks/quirks.h"

#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <charconv>
#include <string_view>
#include <vector>

namespace {

constexpr std::size_t vendor_width = 20;
constexpr std::size_t product_width = 40;
constexpr std::size_t most_models = 1000; // whatever a drive brings

struct known_model {
    device_model model;
    std::uint32_t quirks;
};

using quirk_table = std::vector<known_model>;

// Nobody waits for a drive while he has it.
os_guarded<quirk_table> &quirk_database() {
    static os_guarded<quirk_table> table("QUIRK_DB");
    return table;
}

// Cuts first and trims afterwards, so blanks that end up last through the cut go too. "MAKER   "
// and "MAKER" become the same key.
std::string field(std::string_view text, std::size_t width) {
    return std::string(str_trim_right_set(text.substr(0, width), " "));
}

// Only `wanted` needs trimming, since add() stores names already trimmed. The pointer leads into
// the vector: it holds while the table is locked and until the next add().
known_model *find(quirk_table &table, const device_model &wanted) {
    const std::string vendor = field(wanted.vendor, vendor_width);
    const std::string product = field(wanted.product, product_width);
    const auto found = std::ranges::find_if(table, [&](const known_model &each) {
        return each.model.type == wanted.type && each.model.vendor == vendor &&
               each.model.product == product;
    });
    return found != table.end() ? &*found : nullptr;
}

// Doesn't look for duplicates; that is left to the caller. When the table is full a new model is
// dropped silently, while set() can still change the known ones.
void add(quirk_table &table, const device_model &model, std::uint32_t quirks) {
    if (table.size() == most_models) return;
    table.push_back(
        {{model.type, field(model.vendor, vendor_width), field(model.product, product_width)},
         quirks});
}

void set(quirk_table &table, const device_model &model, std::uint32_t quirks) {
    if (known_model *const known = find(table, model))
        known->quirks = quirks;
    else
        add(table, model, quirks);
}

// ---------------------------------------------------------------- the file

std::string path_on(const std::string &drive) {
    return "/SAFE_UPD" + drive + "/SYS_DATA/DEVQUIRKS.DAT";
}

// The names fit their columns because add() has cut them to the same widths, so each line has its
// slashes where the header has them.
std::string write_table(const quirk_table &table) {
    std::string text = "DEVICETYPE/" + str_pad_right("VENDOR_ID", ' ', vendor_width) + "/" +
                       str_pad_right("PRODUCT_ID", ' ', product_width) + "/QUIRKVALUE\n";
    for (const known_model &each : table)
        text += str_printf("0x%8.8X/%-20s/%-40s/0x%8.8X\n", each.model.type,
                           each.model.vendor.c_str(), each.model.product.c_str(), each.quirks);
    return text;
}

struct columns {
    std::size_t vendor = 0; // widths
    std::size_t product = 0;
};

// Other units' files may have other widths.
std::optional<columns> read_header(std::string_view line) {
    const auto take = [&line](std::string_view word) {
        if (!line.starts_with(word)) return false;
        line.remove_prefix(word.size());
        return true;
    };
    const auto take_column = [&](std::string_view word) {
        // With nothing but blanks left the search gives npos, which min() turns into the rest of
        // the line.
        const std::size_t blanks = std::min(line.find_first_not_of(' '), line.size());
        line.remove_prefix(blanks);
        return word.size() + blanks;
    };
    columns found;
    if (!take("DEVICETYPE/") || !take("VENDOR_ID")) return std::nullopt;
    found.vendor = take_column("VENDOR_ID");
    if (!take("/PRODUCT_ID")) return std::nullopt;
    found.product = take_column("PRODUCT_ID");
    if (!take("/QUIRKVALUE")) return std::nullopt;
    return found;
}

// from_chars takes no "0x" in base 16, so the prefix is checked and removed here. Blanks at the
// end may stay, but any other leftover, an empty number or one beyond 32 bits gives nothing.
std::optional<std::uint32_t> read_number(std::string_view text) {
    if (!text.starts_with("0x") && !text.starts_with("0X")) return std::nullopt;
    text.remove_prefix(2);
    text = str_trim_right(text);
    std::uint32_t value = 0;
    const char *const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, value, 16);
    return error == std::errc() && rest == end ? std::optional(value) : std::nullopt;
}

std::optional<known_model> read_line(std::string_view line, const columns &widths) {
    constexpr std::size_t type_width = 10;
    // Offsets of the columns, each one behind a slash. Widths of 20 and 40 put the vendor at 11,
    // the product at 32 and the value at 73; widths of 9 and 10 put them at 11, 21 and 32.
    const std::size_t vendor = type_width + 1;
    const std::size_t product = vendor + widths.vendor + 1;
    const std::size_t value = product + widths.product + 1;
    // Must come before the slashes are looked at, since a line that was cut off may end before
    // them.
    if (line.size() <= value) return std::nullopt;
    for (const std::size_t start : {vendor, product, value})
        if (line[start - 1] != '/') return std::nullopt;
    const auto type = read_number(line.substr(0, type_width));
    const auto quirks = read_number(line.substr(value));
    if (!type || !quirks) return std::nullopt;
    return known_model{{*type, std::string(line.substr(vendor, widths.vendor)),
                        std::string(line.substr(product, widths.product))},
                       *quirks};
}

// Nothing when that isn't such a file.
std::optional<quirk_table> read_table(std::string_view text) {
    const std::vector<std::string> lines = str_split(text, '\n');
    const auto widths = lines.empty() ? std::nullopt : read_header(lines.front());
    if (!widths) return std::nullopt;
    quirk_table table;
    // The header goes through here as well and drops out, because "DEVICETYPE" is no number. A
    // damaged line costs only itself.
    for (const std::string &line : lines)
        if (const auto known = read_line(line, *widths)) add(table, known->model, known->quirks);
    return table;
}

} // namespace

// Nothing means that the model is unknown; a known model without quirks gives 0.
std::optional<std::uint32_t> device_quirks_lookup(const device_model &model) {
    const auto table = quirk_database().lock();
    const known_model *const known = find(*table, model);
    return known != nullptr ? std::optional(known->quirks) : std::nullopt;
}

// Changes only the table in memory; device_quirks_save takes it to a drive.
void device_quirks_set(const device_model &model, std::uint32_t quirks) {
    const auto table = quirk_database().lock();
    set(*table, model, quirks);
}

int device_quirks_load(const std::string &drive) {
    log_printf(LOG_DEBUG, "DEV_QUIRK: device_quirks_load %s\n", drive.c_str());
    const auto text = fs_read_text(path_on(drive).c_str());
    if (!text) {
        // Fetched before logging, so that nothing done there can replace the error.
        const int reason = os_error();
        log_printf(LOG_DEBUG, "DEV_QUIRK: device_quirks_load, no quirks file on %s\n",
                   drive.c_str());
        return -reason;
    }
    const auto stored = read_table(*text);
    if (!stored) {
        log_printf(LOG_DEBUG,
                   text->empty() ? "DEV_QUIRK: device_quirks_load, empty quirks file on %s\n"
                                 : "DEV_QUIRK: device_quirks_load, invalid format for quirks file "
                                   "on %s\n",
                   drive.c_str());
        return -OS_EBADFORMAT;
    }
    const auto table = quirk_database().lock();
    // Of two lines for the same model the later one wins.
    for (const known_model &each : *stored) set(*table, each.model, each.quirks);
    log_printf(LOG_DEBUG, "DEV_QUIRK: device_quirks_load, %s, quirks file loaded okay\n",
               drive.c_str());
    log_printf(LOG_DEBUG, "DEV_QUIRK: %zu entries in quirks database\n", table->size());
    return 0;
}

int device_quirks_save(const std::string &drive) {
    const std::string path = path_on(drive);
    const auto text = fs_read_text(path.c_str());
    // A file that is there but can't be read stops the save; going on would replace it without its
    // other models.
    if (!text && !fs_is_missing(path.c_str())) return -OS_EIO;
    std::string now;
    {
        const auto table = quirk_database().lock();
        // A missing or invalid file counts as an empty table. Models found only on the drive enter
        // the table in memory too, so lookups know them from now on.
        for (const known_model &each : read_table(text.value_or("")).value_or(quirk_table{}))
            if (find(*table, each.model) == nullptr) add(*table, each.model, each.quirks);
        now = write_table(*table);
    }
    // A missing file never equals the new text, so it is written even when the table holds no
    // models.
    if (text == now) return 0;
    fs_mkdir_parents(path.c_str());
    return fs_store_text(path, now) == 0 ? 0 : -os_error();
}
