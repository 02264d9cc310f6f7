/*
 * Reads and writes bitmaps of the binary PBM kind, "P4", whose rows may be run-length coded.
 * pbm_write() marks coded rows with a header comment that begins with "RLE ", and pbm_read()
 * notices the mark while it passes comments on its way to the numbers; so both numbers have to be
 * read before is_coded() and rows() mean anything. A read ends with exactly the bytes the size
 * calls for, or with no bitmap.
 */
#include "analytics/privmask/pbm.h"

#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <charconv>

namespace {

constexpr std::string_view magic = "P4";
constexpr std::string_view coded_mark = "RLE ";
constexpr std::string_view blanks = " \t\r\n";

// A count byte of the code: 0 ends the rows, up to 128 the next byte is repeated, above that as
// many bytes follow as it has more than 128.
constexpr std::size_t longest_run = 128;
constexpr std::size_t longest_copy = 127;

// 03 41 gives "AAA", 82 78 79 gives "xy", as 0x82 is 128 + 2. Code that breaks off gives fewer
// bytes than `size`, a last run may give more; the caller handles both.
std::string expanded(std::string_view code, std::size_t size) {
    std::string rows;
    while (rows.size() < size && code.size() >= 2 && code[0] != '\0') {
        const std::size_t count = static_cast<unsigned char>(code[0]);
        if (count <= longest_run) {
            rows.append(count, code[1]);
            code.remove_prefix(2);
        } else {
            rows += code.substr(1, count - longest_run);
            // substr() stops at the end by itself, but remove_prefix() must not be given more than
            // there is.
            code.remove_prefix(std::min(code.size(), count - longest_run + 1));
        }
    }
    return rows;
}

// `rows` must not be empty. If all bytes are equal, find_first_not_of() gives npos and the minimum
// falls back to the size.
std::size_t run_length(std::string_view rows) {
    const std::size_t end = rows.find_first_not_of(rows[0]);
    return std::min({end, rows.size(), longest_run});
}

std::string run_length_coded(std::string_view rows) {
    std::string code;
    while (!rows.empty()) {
        std::size_t count = run_length(rows);
        // Two equal bytes gain nothing as a run. Others are copied up to the next run of three or
        // more: "abccc" becomes 82 "ab" 03 "c" and the closing 0.
        if (count > 2) {
            code += static_cast<char>(count);
            code += rows[0];
        } else {
            while (count < rows.size() && count < longest_copy &&
                   run_length(rows.substr(count)) <= 2)
                ++count;
            count = std::min(count, longest_copy);
            code += static_cast<char>(longest_run + count);
            code += rows.substr(0, count);
        }
        rows.remove_prefix(count);
    }
    return code + '\0';
}

// What stands in front of the rows, read piece by piece.
class header {
  public:
    explicit header(std::string_view text) : rest_(text) {}

    // A number too big for an int gives none, like missing digits. A minus sign is accepted, so
    // the range is for the caller to check. After a failure only blanks and comments have been
    // passed, which lets is_at_end() tell a short file from a wrong one.
    std::optional<int> number() {
        pass_blanks();
        int value = 0;
        const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value);
        if (error != std::errc{}) return std::nullopt;
        rest_.remove_prefix(static_cast<std::size_t>(end - rest_.data()));
        return value;
    }
    bool is_at_end() const { return rest_.empty(); }
    bool is_coded() const { return is_coded_; }
    // Drops the single character after the height and no more, since the first row may itself
    // begin with a byte that looks like a blank.
    std::string_view rows() const { return rest_.substr(std::min<std::size_t>(rest_.size(), 1)); }

  private:
    void pass_blanks() {
        rest_ = str_trim_left_set(rest_, blanks);
        while (rest_.starts_with('#')) {
            // The mark counts in whichever comment it stands, and a later comment without it
            // doesn't undo it.
            is_coded_ = is_coded_ || rest_.substr(1).starts_with(coded_mark);
            // A comment without a line end runs to the end of the file.
            rest_.remove_prefix(std::min(rest_.find('\n'), rest_.size()));
            rest_ = str_trim_left_set(rest_, blanks);
        }
    }

    std::string_view rest_;
    bool is_coded_ = false;
};

} // namespace

std::optional<pbm_bitmap> pbm_read(const std::string &path) {
    const std::optional<std::string> file = fs_read_file(path.c_str());
    if (!file) return std::nullopt;
    if (!file->starts_with(magic)) {
        log_printf(LOG_DEBUG, "PBM: no magic number\n");
        return std::nullopt;
    }
    // `head` only looks into *file, which has to outlive it.
    header head(std::string_view(*file).substr(magic.size()));
    const std::optional<int> width = head.number();
    const std::optional<int> height = head.number();
    if (!width || !height) {
        log_printf(LOG_DEBUG, head.is_at_end()
                                  ? "PBM: Reached end of file before finding width & height\n"
                                  : "PBM: Failed to read pixel_width & height\n");
        return std::nullopt;
    }
    if (!pbm_is_size(*width, *height)) {
        log_printf(LOG_DEBUG, "PBM: Bad pixel_width & height (%d %d)\n", *width, *height);
        return std::nullopt;
    }
    pbm_bitmap bitmap{*width, *height, {}};
    bitmap.rows = head.is_coded() ? expanded(head.rows(), bitmap.size()) : std::string(head.rows());
    if (bitmap.rows.size() < bitmap.size()) {
        log_printf(LOG_DEBUG, "PBM: Failed to read whole %d x %d image, read %d lines\n", *width,
                   *height, static_cast<int>(bitmap.rows.size() / bitmap.stride()));
        return std::nullopt;
    }
    // Cuts what follows the last row, or what a final run gave too much.
    bitmap.rows.resize(bitmap.size());
    return bitmap;
}

int pbm_write(const std::string &path, const pbm_bitmap &bitmap, std::string_view comment,
              bool coded) {
    // The comment needs its length, as a view needn't end in a zero; coded_mark points to a
    // literal, which does. The comment must not contain a line end, and with plain rows must not
    // begin with "RLE ", or pbm_read() would misread the file.
    const std::string head =
        str_printf("P4\n#%s%.*s\n%d %d\n", coded ? coded_mark.data() : "",
                   static_cast<int>(comment.size()), comment.data(), bitmap.width, bitmap.height);
    return fs_store_text(path, head + (coded ? run_length_coded(bitmap.rows) : bitmap.rows));
}
