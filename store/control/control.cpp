/*
 * Reads and writes a realm's control file, a header line followed by one line for each partition.
 * Reading takes the bytes, sector by sector if need be, tells the two styles apart by their commas
 * and turns each line into an entry. Damage is marked and not refused, so the caller gets whatever
 * is left and learns from is_doubtful that the files must be counted. Writing makes padded lines,
 * either all of them in control_build or one in place through control_file.
 */
#include "store/control/control.h"

#include "runtime/text/text.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <string_view>
#include <utility>

namespace {

constexpr std::size_t line_size = 64;
constexpr std::string_view version = "210";

std::string path_in(const std::string &folder, const char *name = "vidctrl.dat") {
    return folder + "/" + name;
}

// Fills up to 63 characters and adds the newline, which makes 64. Longer text is cut, so that a
// line never reaches into the next one.
std::string padded(std::string text) {
    text.resize(line_size - 1, ' ');
    return text + "\n";
}

std::string line_of(const control_header &header) {
    return padded(str_printf("%u, %u, %u, %u, %u, %s", header.nfiles, header.file_size,
                             header.file_no, header.last_write, header.index_size, version.data()));
}

// Older units don't look behind the cameras.
std::string line_of(const vid_index_entry &entry) {
    std::string text =
        str_printf("%u, %u, %u, %u, %016llX", entry.start_time, entry.end_time, entry.expiry_time,
                   entry.entries, static_cast<unsigned long long>(entry.cam_mask));
    // Left out when 0. A blank and no comma stands before it, which the reading format skips.
    if (entry.set_backs != 0) text += " " + std::to_string(entry.set_backs);
    return padded(std::move(text));
}

// ---------------------------------------------------------------- reading

// Five numbers, the last one perhaps in hexadecimal digits, and in newer lines a sixth. Older units
// wrote times beyond 2038 as negative numbers.
bool read_numbers(std::string_view line, const char *format, std::array<long long, 6> &numbers) {
    const std::string text(line.substr(0, line.find('\n')));
    // Five are enough. The formats for headers and for the old style have only five fields, so the
    // sixth number keeps the 0 it was given.
    return std::sscanf(text.c_str(), format, &numbers[0], &numbers[1], &numbers[2], &numbers[3],
                       &numbers[4], &numbers[5]) >= 5;
}

bool read_entry(std::string_view line, const char *format, vid_index_entry &entry) {
    std::array<long long, 6> numbers{};
    if (!read_numbers(line, format, numbers)) return false;
    // The cast brings back times that were written as negative numbers: -2147483648 becomes
    // 2147483648, the first second that a signed number can't hold.
    const auto word = [&](std::size_t i) { return static_cast<std::uint32_t>(numbers[i]); };
    // The set-backs are limited before they are narrowed to a byte: 300 becomes 9, where the cast
    // alone would make it 44.
    entry = {word(0),
             word(1),
             word(2),
             word(3),
             static_cast<mask64>(numbers[4]),
             static_cast<std::uint8_t>(std::clamp<long long>(numbers[5], 0, most_set_backs))};
    // An entry that ends before it begins is none.
    return entry.entries == 0 || entry.end_time >= entry.start_time;
}

// One sector after the other. What can't be read stays empty, unless that is most of it: then the
// drive has failed, and not a sector.
int read_around_damage(const posix::descriptor &file, std::string &bytes) {
    // Eight lines lie in a sector, so one that can't be read costs no more than eight. A file of
    // 41 lines has 2624 bytes: with one sector lost, 512 is below half of that and the rest is
    // used, while three lost ones make 1536 and an error.
    constexpr std::size_t sector = 512;
    std::size_t lost = 0;
    for (std::size_t at = 0; at < bytes.size(); at += sector) {
        const std::size_t count = std::min(sector, bytes.size() - at);
        const bool is_read = posix::lseek(file.fd(), static_cast<std::int64_t>(at), 0) >= 0 &&
                             posix::read(file.fd(), &bytes[at], count) == static_cast<int>(count);
        if (is_read) continue;
        // Zeros also wipe what a failed read may have left there; such lines fail to parse and are
        // marked as damaged.
        bytes.replace(at, count, count, '\0');
        lost += count;
    }
    return lost > bytes.size() / 2 ? -OS_EIO : 0;
}

// The whole file, whatever is in it.
int read_bytes(const std::string &path, std::string &bytes) {
    const posix::descriptor file(path, posix::RDONLY);
    if (!file) return file.error();
    posix::stat_record record;
    if (posix::fstat(file.fd(), &record) != 0) return -os_error();
    // However large the file claims to be, no more is read than the header and the most partitions
    // need. That is 1073741888 bytes, which still fits the int that read returns.
    bytes.resize(std::min<std::uint64_t>(record.size, (most_control_partitions + 1) * line_size));
    const int count = posix::read(file.fd(), bytes.data(), bytes.size());
    return count == static_cast<int>(bytes.size()) ? 0 : read_around_damage(file, bytes);
}

bool read_header(std::string_view line, const char *format, control_header &header) {
    std::array<long long, 6> numbers{};
    // A count of 0 files is allowed, because it marks a realm whose files are still being made. A
    // file size of 0 isn't.
    if (!read_numbers(line, format, numbers) || numbers[0] < 0 || numbers[1] <= 0) return false;
    const auto word = [&](std::size_t i) { return static_cast<std::uint32_t>(numbers[i]); };
    header = {word(0), word(1), word(2), word(3), word(4)};
    return true;
}

void add_line(std::string_view line, const char *format, control_contents &contents) {
    vid_index_entry entry;
    const bool is_read = read_entry(line, format, entry);
    // A bad line still gets an empty entry: an entry's place is its partition's number, and
    // dropping one would shift all those after it.
    contents.entries.push_back(is_read ? entry : vid_index_entry());
    contents.is_damaged.push_back(!is_read);
}

// Lines of any length, with blanks between their fields.
void read_old_style(std::string_view text, control_contents &contents) {
    contents.is_doubtful = true;
    bool is_first = true;
    for (const std::string &line : str_split(text, '\n')) {
        // If the first line can't be read, nfiles stays 0 and no further line is taken.
        if (std::exchange(is_first, false))
            read_header(line, "%lld%lld%lld%lld%lld", contents.header);
        else if (contents.entries.size() < contents.header.nfiles)
            add_line(line, "%lld%lld%lld%lld%llx", contents);
    }
}

} // namespace

int control_read(const std::string &folder, control_contents *contents, bool may_write) {
    *contents = {};
    std::string bytes;
    int status = read_bytes(path_in(folder), bytes);
    // control_build removes the old file just before it renames the new one, so a stop between the
    // two leaves only "vidctrl.new". If that is missing too, the status stays -OS_ENOENT.
    if (status == -OS_ENOENT) {
        // The unit stopped while it put the new style in place of the old one.
        const std::string made = path_in(folder, "vidctrl.new");
        status = read_bytes(made, bytes);
        if (may_write) posix::rename(made.c_str(), path_in(folder).c_str());
    }
    if (status < 0) return status;
    const std::string_view text = bytes;
    // An empty file has no comma either, so it ends up here and is doubtful.
    if (text.find(',') == text.npos) // the present style has them in every line
        return read_old_style(text, *contents), 0;
    // A bad header doesn't end the reading, as the entries behind it may be whole.
    const bool has_header =
        read_header(text.substr(0, line_size), "%lld,%lld,%lld,%lld,%lld", contents->header);
    // A last piece shorter than a line is left out: of 200 bytes, the lines at 64 and 128 are read
    // and the last 8 bytes are not.
    for (std::size_t at = line_size; at + line_size <= text.size(); at += line_size)
        add_line(text.substr(at, line_size), "%lld,%lld,%lld,%lld,%llx%lld", *contents);
    contents->is_doubtful = !has_header || contents->header.nfiles != contents->entries.size();
    return 0;
}

// ---------------------------------------------------------------- writing

// A file of the older style is replaced as a whole, any other written over, so that its lines stay
// whole and it may be open meanwhile.
int control_build(const std::string &folder, const control_header &header,
                  const std::vector<vid_index_entry> &entries) {
    std::string text = line_of(header);
    for (const vid_index_entry &each : entries) text += line_of(each);
    std::string before;
    // Only a file that could be read and has no comma is of the older style.
    const bool replaces =
        read_bytes(path_in(folder), before) == 0 && before.find(',') == before.npos;
    const std::string made = path_in(folder, replaces ? "vidctrl.new" : "vidctrl.dat");
    posix::descriptor file(made, posix::RDWR | posix::CREAT | (replaces ? int{posix::TRUNC} : 0));
    if (!file) return file.error();
    if (posix::write(file.fd(), text.data(), text.size()) != static_cast<int>(text.size()))
        return -os_error();
    if (const int status = file.close(); status < 0 || !replaces) return status;
    // The new file is written and closed by now. From here until the rename it is the only one,
    // under the name that control_read tries second.
    posix::unlink(path_in(folder).c_str());
    return posix::rename(made.c_str(), path_in(folder).c_str()) == 0 ? 0 : -os_error();
}

control_file::control_file(const std::string &folder) : file_(path_in(folder), posix::RDWR) {
    // Opened for reading only, the descriptor still lets is_alive answer.
    if (!file_) file_ = posix::descriptor(path_in(folder), posix::RDONLY);
}

static int write_line(const posix::descriptor &file, std::size_t number, const std::string &line) {
    if (!file) return file.error();
    const auto at = static_cast<std::int64_t>(number * line_size);
    if (posix::lseek(file.fd(), at, 0) != at) return -OS_EIO;
    return posix::write(file.fd(), line.data(), line.size()) == static_cast<int>(line.size())
               ? 0
               : -os_error();
}

int control_file::write(const control_header &header) {
    return write_line(file_, 0, line_of(header));
}

int control_file::write(std::size_t partition, const vid_index_entry &entry) {
    return write_line(file_, partition + 1, line_of(entry));
}
