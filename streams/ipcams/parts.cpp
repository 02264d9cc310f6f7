/*
 * Takes the answer apart on demand: next() reads a header, picks the way to find the end of what
 * follows, and leaves the bytes in content_. The end is told by a length, by the boundary, or by
 * the structure of the JPEG file itself. What was read too far goes back to the input, so that the
 * next step begins exactly where the last one ended. The boundary and two flags carry over from
 * one part to the next, and they decide how read_header() treats empty lines.
 */
#include "streams/ipcams/parts.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <charconv>

namespace ipcams {

namespace {

constexpr std::size_t longest_line = 1023;

// Blanks, quotes and dashes go from both ends, and what follows a ";" is dropped: "\"--next\";
// x=1" gives "next". The dashes are taken off the data again in read_up_to_boundary().
std::string boundary_of(const std::string &type) {
    constexpr std::string_view key = "boundary=";
    const char *const found = stristr(type, key);
    if (found == nullptr) return {};
    const std::string_view rest = std::string_view(found).substr(key.size());
    // Some cameras count the dashes in front of it, some don't.
    return std::string(str_strip_chars(rest.substr(0, rest.find(';')), " \t\"-"));
}

// Nothing also for text without digits, a negative number and one that overflows. The part is then
// read as one that tells no length.
std::optional<std::size_t> number_of(std::string_view text) {
    text = str_trim(text);
    std::size_t value = 0;
    const auto found = std::from_chars(text.data(), text.data() + text.size(), value);
    if (found.ec != std::errc() || value == 0) return std::nullopt; // some say 0 for "unknown"
    return value;
}

} // namespace

void part_reader::take_field(header &found, const std::string &line) {
    const std::size_t colon = line.find(':');
    if (colon == line.npos) return;
    const std::string_view name = str_trim(std::string_view(line).substr(0, colon));
    const std::string value = line.substr(colon + 1);
    // The last of several wins, and one that can't be used takes the earlier one away.
    if (stricmp(name, "Content-length") == 0 || stricmp(name, "DataLen") == 0)
        found.length = number_of(value);
    // A part's own type, such as "image/jpeg", must leave the boundary of the whole answer alone.
    if (stricmp(name, "Content-type") != 0 || stristr(value, "multipart/") == nullptr) return;
    found.is_multipart = true;
    boundary_ = boundary_of(value);
}

// Of the answer, or of a part: there it begins with the first line that isn't empty.
std::optional<part_reader::header> part_reader::read_header() {
    // Empty lines that are skipped count too, so an endless header ends the answer.
    constexpr int most_lines = 100;
    header found;
    // In the first header, and where the boundary's line has already been read, an empty line ends
    // the header at once. Elsewhere it is what the part before left behind, and is skipped.
    bool is_inside = !has_begun_ || is_behind_boundary_;
    has_begun_ = true;
    is_behind_boundary_ = false;
    for (int n = 0; n < most_lines && input_.has_more(); ++n) {
        const auto line = input_.line(longest_line);
        if (!line) return std::nullopt;
        if (line->empty() && is_inside) return found;
        is_inside = is_inside || !line->empty();
        // Learns the boundary from the parts themselves where no field told it: "--next" gives
        // "next".
        if (boundary_.empty() && line->starts_with("--")) boundary_ = str_strip_chars(*line, "-");
        take_field(found, *line);
    }
    return std::nullopt;
}

bool part_reader::next() {
    for (;;) {
        content_.clear();
        // The first header is still read in this case; from then on file follows file.
        if (is_raw_ && has_begun_) return read_jpeg();
        const auto part = read_header();
        if (!part) return false;
        // None of these has a body of its own: what comes next is a part's header, or a raw file.
        if (part->is_multipart || is_raw_ || begins_with_part()) continue;
        if (!read_body(*part)) return false;
        // Parts that are empty or were passed over leave nothing, and the search goes on.
        if (!content_.empty()) return true;
    }
}

// Some answers have parts without saying so.
bool part_reader::begins_with_part() {
    if (!boundary_.empty() || !input_.append_some(content_)) return false;
    const bool found = content_.size() > 2 && content_[0] == '-' && content_[1] == '-';
    // The bytes go back in both cases: they are either the boundary's line or the picture that
    // read_body() is about to read.
    input_.give_back(content_, content_.size());
    return found;
}

bool part_reader::read_body(const header &part) {
    // With neither length nor boundary there is just one way left, a JPEG file that tells its own
    // end.
    if (!part.length) return boundary_.empty() ? read_jpeg() : read_up_to_boundary();
    if (*part.length <= largest_) return input_.append(content_, *part.length);
    log_printf(LOG_DEBUG, "IPCAM: Image too big, %zu bytes\n", *part.length);
    return pass_over(*part.length);
}

bool part_reader::pass_over(std::size_t length) {
    // Reads in steps and throws each away, so memory doesn't follow the length the camera claims:
    // 70000 bytes go as 65536 and 4464. Ends with content_ empty, which makes next() go on.
    constexpr std::size_t step = 65536;
    for (; length > 0; length -= std::min(length, step)) {
        if (!input_.append(content_, std::min(length, step))) return false;
        content_.clear();
    }
    return true;
}

bool part_reader::read_up_to_boundary() {
    if (!input_.append_until(content_, boundary_, largest_)) return false;
    // The boundary itself stands at the end of what was read.
    content_.resize(content_.size() - boundary_.size());
    // The order matters: "data\r\n--next" has lost "next" by now, then loses "--", and only then
    // does the line end stand last.
    for (const std::string_view each : {"--", "\r\n"}) // they belong to the boundary
        if (content_.size() >= each.size() &&
            std::equal(each.begin(), each.end(), content_.end() - std::ptrdiff_t(each.size())))
            content_.resize(content_.size() - each.size());
    // Takes the rest of the boundary's line, so the next header starts right away. The part counts
    // even if no such line comes.
    is_behind_boundary_ = input_.line(longest_line).has_value();
    return true;
}

bool part_reader::read_jpeg() {
    // Lives as long as the loop, so that each round goes on where the last one stopped.
    jpeg_end end;
    while (content_.size() <= largest_ && input_.append_some(content_)) {
        const auto found = end.find(content_);
        if (!found) return false;
        if (*found == 0) continue;
        // What lies behind the end belongs to the next file or header.
        input_.give_back(content_, content_.size() - *found);
        return true;
    }
    return false;
}

// ---------------------------------------------------------------- JPEG files

std::optional<std::size_t> jpeg_end::find(std::span<const std::uint8_t> data) {
    constexpr std::uint8_t start = 0xD8, end = 0xD9, scan = 0xDA, first_restart = 0xD0;
    // Marks that no length follows.
    const auto stands_alone = [](std::uint8_t mark) {
        return mark == 0x01 || (mark >= first_restart && mark <= start);
    };
    // Fewer than two bytes decide nothing yet, and the result is 0.
    if (data.size() >= 2 && (data[0] != 0xFF || data[1] != start)) return std::nullopt;
    while (at_ + 2 <= data.size()) {
        const std::uint8_t mark = data[at_ + 1];
        // Within the picture's data a 0xFF counts as a mark unless 0 or a restart follows it.
        // Other bytes are passed one by one.
        if (is_in_scan_ && (data[at_] != 0xFF || mark == 0 || stands_alone(mark))) {
            ++at_;
            continue;
        }
        if (data[at_] != 0xFF) return std::nullopt;
        if (mark == end) return at_ + 2;
        if (mark == 0xFF) // fills up
            ++at_;
        else if (stands_alone(mark))
            at_ += 2;
        else if (at_ + 4 > data.size())
            break;
        else {
            // The length counts its own two bytes but not the mark: FF E1 00 10 moves on by 2 + 16
            // = 18. Segments are jumped as a whole, so the end of a preview inside one isn't
            // mistaken for the file's. The position may lie beyond the data until more has come.
            at_ += 2 + (std::size_t{data[at_ + 2]} << 8 | data[at_ + 3]);
            is_in_scan_ = mark == scan;
        }
    }
    return 0;
}

} // namespace ipcams
