/*
 * Replays a text file of register writes into a sensor. sensor_load_config reads the file in one
 * go, cuts it at each CR or LF and hands the lines to run_line, which decodes them and offers them
 * to the format's special hook first, then to the waiting and version cases, and last to write.
 * Lines take effect one by one in file order, so what ran before loading stops stays in force.
 */
#include "cameras/frontend/sensor_config.h"

#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"

#include <charconv>
#include <optional>
#include <string_view>

sv_int sensor_config_version{0};

namespace {

constexpr std::string_view folder = "/mdd0/etc/cam";
constexpr std::size_t longest_line = 200; // a longer one is no text any more
constexpr std::size_t address_digits = 4;

// Wants exactly count hexadecimal digits at the front and ignores what follows: with count 4,
// "0048 gain" gives 0x48, while "48" and "0x48" give nothing.
std::optional<unsigned> parse_hex(std::string_view digits, std::size_t count) {
    if (digits.size() < count) return {};
    unsigned value = 0;
    const char *const end = digits.data() + count;
    const auto [rest, error] = std::from_chars(digits.data(), end, value, 16);
    if (error != std::errc() || rest != end) return {};
    return value;
}

void run_line(std::string_view line, const sensor_config_format &format) {
    enum special : unsigned { wait_ticks = 0xfff0, file_version = 0xfff1 };
    const auto address = parse_hex(line, address_digits);
    if (!address || line.size() <= address_digits) return;
    // The one character after the address is skipped unseen: in "3780 0048" the value begins at
    // index 5.
    const auto value = parse_hex(line.substr(address_digits + 1), format.value_digits);
    if (!value || format.special(*address, *value)) return;
    if (*address == wait_ticks && *value != 0)
        OS_SLEEP(*value);
    else if (*address == file_version && *value != 0)
        sensor_config_version = static_cast<int>(*value);
    else
        format.write(*address, *value);
}

} // namespace

void sensor_load_config(const std::string &name, const sensor_config_format &format) {
    const std::string path = path_join(folder, name);
    const std::optional<std::string> text = fs_read_text(path.c_str());
    if (!text) {
        log_printf(LOG_DEBUG, "File %s not found\r\n", path.c_str());
        return;
    }
    log_printf(LOG_DEBUG, "Loading config file (size %d)\r\n", static_cast<int>(text->size()));
    for (std::string_view left = *text; !left.empty();) {
        const std::size_t end = left.find_first_of("\r\n");
        const std::string_view line = left.substr(0, end);
        if (line.size() > longest_line) break;
        // The empty piece between CR and LF comes here too; run_line drops it for want of digits.
        if (!line.starts_with('#')) run_line(line, format);
        left.remove_prefix(end == left.npos ? left.size() : end + 1);
    }
}
