// Where calibrations are kept.
#include "usb/pointers/internal.h"

#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <cctype>
#include <cstdio>

namespace {

// A power cut leaves the old file or the new one.
const std::string folder = "/SAFE_UPD/APPDRIVE/SYS_DATA/DEV_CAL/";

// Whatever isn't a letter, digit, '-' or '_' becomes '_', so names that differ only in such
// characters share a file.
std::string path_of(const std::string &device) {
    std::string name = device;
    const auto is_unsafe = [](unsigned char letter) {
        return std::isalnum(letter) == 0 && letter != '-' && letter != '_';
    };
    std::ranges::replace_if(name, is_unsafe, '_');
    return folder + name + ".CAL";
}

// The padding before each number is harmless, as %e skips white space when reading. Four decimals
// are kept: after a reload the factors are rounded, while calibrate() goes on with the exact ones.
std::string line_of(const std::string &display, const pointer_calibration &calibration) {
    const auto &k = calibration.k;
    return str_printf(">%s/%+12.4e,%+12.4e,%+12.4e,%+12.4e,%+12.4e,%+12.4e\n", display.c_str(),
                      k[0], k[1], k[2], k[3], k[4], k[5]);
}

// "NAME/1,0,0,1,0,0", without the mark before it.
std::optional<pointer_calibration> read_line(std::string_view line, const std::string *display) {
    // The first slash ends the name, which is why calibration_name() lets none through.
    const std::size_t slash = line.find('/');
    if (slash == line.npos || (display != nullptr && line.substr(0, slash) != *display)) return {};
    pointer_calibration found;
    auto &k = found.k;
    // sscanf needs a final zero, which a string_view doesn't promise, hence the copy. Fewer than
    // six numbers, as in "left/1", make the line count as absent.
    const std::string numbers(line.substr(slash + 1));
    if (std::sscanf(numbers.c_str(), "%e,%e,%e,%e,%e,%e", &k[0], &k[1], &k[2], &k[3], &k[4],
                    &k[5]) != 6 ||
        !found.is_valid())
        return {};
    return found;
}

// Without a display any will do.
std::optional<pointer_calibration> find_in(const std::string &text, const std::string &device,
                                           const std::string *display) {
    // Each '$' line switches the section on or off. A line that can't be used doesn't end the
    // search; the next one is tried.
    bool is_ours = false;
    for (const std::string &whole : str_split(text, '\n')) {
        // Trimming also takes off the '\r' of files with Windows line ends, which would otherwise
        // spoil the comparison with the device.
        const std::string_view line = str_trim_right(whole);
        if (line.starts_with('$')) is_ours = line.substr(1) == device;
        if (!is_ours || !line.starts_with('>')) continue;
        if (const auto found = read_line(line.substr(1), display)) return found;
    }
    return {};
}

std::optional<pointer_calibration> find_in_all(const std::string &device,
                                               const std::string *display) {
    fs_find_record file;
    std::optional<pointer_calibration> found;
    if (fs_findfirst(&file, (folder + "*.CAL").c_str()) != 0) return {};
    do {
        // In a do loop `continue` goes on to the condition, so this still steps to the next file.
        if ((file.mode & posix::MODE_DIR) != 0) continue;
        if (const auto text = fs_read_text((folder + file.name).c_str()))
            found = find_in(*text, device, display);
    } while (!found && fs_findnext(&file) == 0);
    fs_findclose(&file);
    return found;
}

// The old text with the new line in its place.
std::string put_line(const std::string &old, const calibration_key &key, const std::string &line) {
    std::string text;
    bool is_ours = false, is_written = false;
    // Writes once only, so further lines of the same display in the section are dropped.
    const auto write_it = [&] {
        if (!is_written) text += line;
        is_written = true;
    };
    for (const std::string &whole : str_split(old, '\n')) {
        const std::string each(str_trim_right(whole));
        if (each.empty()) continue;
        if (each.starts_with('$')) {
            // The section ends without a line for this display, so the new one goes in before the
            // next header: "$ours, >right, $b" becomes "$ours, >right, >left, $b".
            if (is_ours) write_it();
            is_ours = each.substr(1) == key.device;
        }
        // The slash belongs to the comparison, or "left" would also replace "leftmost".
        if (is_ours && each.starts_with(">" + key.display + "/"))
            write_it();
        else
            text += each + "\n";
    }
    // A header is added only if the device has no section yet. If its section is the last one, the
    // line simply follows at the end.
    if (!is_ours && !is_written) text += "$" + key.device + "\n";
    write_it();
    return text;
}

} // namespace

// Blanks, control characters, slashes and bytes beyond ASCII become '_': "left one" is kept as
// "left_one". Loading and storing must both use the cleaned name.
std::string calibration_name(std::string_view text) {
    constexpr std::size_t longest = 63;
    std::string name(text.substr(0, longest));
    const auto is_unsafe = [](unsigned char letter) {
        return letter <= ' ' || letter > '~' || letter == '/';
    };
    std::ranges::replace_if(name, is_unsafe, '_');
    return name;
}

int store_calibration(const calibration_key &key, const pointer_calibration &calibration) {
    const std::string path = path_of(key.file);
    const auto old = fs_read_text(path.c_str());
    // The file exists but can't be read; going on with an empty text would wipe out the lines of
    // other devices and displays.
    if (!old && !fs_is_missing(path.c_str())) return -OS_EIO; // and not to be replaced
    const std::string text = put_line(old.value_or(""), key, line_of(key.display, calibration));
    return fs_store_text(path, text) == 0 ? 0 : -os_error();
}

// Searches from the closest match to the loosest: own file and display, any file with this
// display, any file with any display. The device must match each time. A borrowed calibration also
// gives status 0.
std::optional<pointer_calibration> load_calibration(const calibration_key &key, int *status) {
    constexpr int no_file = 2, none_suits = 200;
    *status = 0;
    const std::string path = path_of(key.file);
    const auto own = fs_read_text(path.c_str());
    if (own)
        if (const auto found = find_in(*own, key.device, &key.display)) return found;
    if (const auto found = find_in_all(key.device, &key.display)) return found;
    if (const auto found = find_in_all(key.device, nullptr)) return found;
    if (!own)
        log_printf(LOG_DEBUG, "USB_MOUSE: load_calibration, cal file %s not found\n", path.c_str());
    *status = own ? none_suits : no_file;
    return {};
}
