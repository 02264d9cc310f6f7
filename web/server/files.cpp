/*
 * Answers a GET with what lies on the drives: a file, a page with directives, or a folder's list.
 * execute_get_command first turns away second names, then has begin_file open the file and read
 * its first piece under one lock. Pages are read again as text and go through send_with_includes,
 * without a length or date; other files get a date check and then send_file. Login and protected
 * paths are not looked at here, so process_get_command must have passed the request first.
 */
#include "web/server/files.h"

#include "fs/api/api.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/partition/partition.h"
#include "web/seclog/seclog.h"

#include <algorithm>
#include <array>
#include <mutex>

namespace {

// What the first component of a path that names its drive begins with.
constexpr std::array drive_prefixes{"hdd", "nvd", "rdd", "mdd", "udd", "idd", "edd", "cdd"};

// Three letters decide, whatever follows them, so "hdd0/a" and "HDD1/a" both name a drive; "c/"
// needs its slash.
bool names_drive(std::string_view path) {
    return strnicmp(path, "c/", 2) == 0 ||
           std::ranges::any_of(drive_prefixes,
                               [&](const char *prefix) { return strnicmp(path, prefix, 3) == 0; });
}

bool not_found(const web_request &request, const std::string &path) {
    log_printf(LOG_DEBUG, "WEBPROC: execute_get_command - could not open file = %.100s\n",
               path.c_str());
    sec_log_access(request.peer, "GET file does not exist");
    static_cast<void>(http_send_response_code(request.socket, HTTP_NOT_FOUND));
    return false;
}

// A folder's place on its drive, which the path may name.
std::string_view behind_drive(std::string_view path) {
    // "hdd0/webpages" has its slash at 4 and gives "webpages". "hdd0" has none, so the minimum is
    // 3 and the result is empty: the drive's root. An empty path names no drive, so size() - 1
    // can't wrap.
    return names_drive(path) ? path.substr(std::min(path.find('/'), path.size() - 1) + 1) : path;
}

bool list_folder(const web_request &request) {
    if (may_list(behind_drive(request.target.path)))
        return http_list_dir(request.socket, request.target.path) == 0;
    log_printf(LOG_DEBUG, "WEBPROC: execute_get_command - forbidden access to directory = %.100s\n",
               request.target.path.c_str());
    forbid(request, "GET forbidden access");
    return false;
}

bool is_folder(const std::string &path) {
    posix::stat_record status;
    return posix::stat(path.c_str(), &status) == 0 && (status.mode & posix::MODE_DIR) != 0;
}

// What the unit writes in place keeps the date of its first day. Two contents of any other file may
// share one as long as it is new.
std::uint32_t telling_date(std::string_view extension, std::uint32_t modify_time) {
    // Returns 0 for "no date to rely on", which suppresses both Last-Modified and the answer "not
    // modified". A file changed at second 100 has no date at 102, as 103 > 102, and gets its date
    // from 103 on.
    constexpr std::array written_in_place{"par", "dat", "idx", "dbf", "log"};
    constexpr std::uint32_t new_for = 3;
    const bool keeps_date = std::ranges::any_of(
        written_in_place, [&](const char *each) { return stricmp(extension, each) == 0; });
    return keeps_date || modify_time + new_for > timer_wall_seconds() ? 0 : modify_time;
}

bool is_unchanged(const web_request &request, std::uint32_t modify_time) {
    // A missing or unreadable date never counts as known, so the file is sent in full.
    const auto known = parse_http_date(request.modified_since);
    return known && modify_time != 0 && modify_time <= *known;
}

struct begun_file {
    posix::descriptor file; // closed when the beginning is all
    posix::stat_record status;
    std::string beginning;
    std::uint32_t recorded_at = 0;
    bool is_there = false;
};

std::string read_piece(int file, std::uint64_t left) {
    constexpr std::uint64_t longest_piece = 64 * 1024;
    std::string piece(std::min(left, longest_piece), '\0');
    // A failed read returns a negative number, which becomes an empty piece. Callers can't tell it
    // from the file's end and must compare with the size they expect.
    piece.resize(
        static_cast<std::size_t>(std::max(posix::read(file, piece.data(), piece.size()), 0)));
    return piece;
}

// A drive serves one call at a time. Threads that took turns at each of these calls would spend
// their time waking each other.
begun_file begin_file(const std::string &path) {
    // Shared by all threads and held from opening to the first piece. It is released before
    // anything is sent, so a slow browser doesn't keep others from their files.
    static std::mutex one_at_a_time;
    const std::lock_guard hold(one_at_a_time);
    begun_file begun;
    begun.file = http_open_file(path);
    begun.is_there = begun.file && posix::fstat(begun.file.fd(), &begun.status) == 0 &&
                     (begun.status.mode & posix::MODE_DIR) == 0;
    if (!begun.is_there) return begun;
    // Noted before the first read, so that a recording that starts over during the download shows
    // up as a different time later.
    begun.recorded_at = partition_start_time(path, begun.file.fd());
    begun.beginning = read_piece(begun.file.fd(), begun.status.size);
    // A file of up to 64 KiB is now in memory as a whole, and its descriptor isn't kept while the
    // browser takes its time.
    if (begun.beginning.size() == begun.status.size) begun.file.close();
    return begun;
}

// The header goes out with the file's beginning. What was recorded over meanwhile lacks its end:
// the browser sees that the download failed.
bool send_file(const web_request &request, const http_header &header, begun_file begun) {
    constexpr int patience_ms = 20'000;
    const std::string head = http_format_header(header);
    const sock_block blocks[] = {head, begun.beginning};
    if (sock_write(request.socket, blocks, patience_ms) != 0) return false;
    // Counts up to the size found at the start, which is also the announced length: what a file
    // gains meanwhile isn't sent.
    for (std::uint64_t sent = begun.beginning.size(); sent < begun.status.size;) {
        const int file = begun.file.fd();
        const std::string piece = read_piece(file, begun.status.size - sent);
        sent += piece.size();
        // Asked only once the last piece has been read and before it is sent. A file of 150 KiB
        // goes out as 64, 64 and 22; if the start time has changed, the last 22 are held back and
        // the answer stays shorter than announced.
        const bool is_mixture =
            sent == begun.status.size &&
            partition_start_time(request.target.path, file) != begun.recorded_at;
        if (piece.empty() || is_mixture || http_put_line(request.socket, piece) != 0) return false;
    }
    return true;
}

} // namespace

std::string drive_path(std::string_view path) {
    return (names_drive(path) ? "/" : "/" + web_drive() + "/") + std::string(path);
}

bool uses_second_name(const std::string &path) {
    // Paths without "~" are settled here without asking the drive. A file may also really have one
    // in its name, so the rest compares the asked path with the real one.
    if (path.find('~') == path.npos) return false;
    std::array<char, fs_path_size> asked{};
    // A path that can't be normalised can't be compared, so it counts as a second name and is
    // refused.
    if (fs_normalise_path(asked.data(), path.c_str()) < 0) return true;
    const std::string real = fs_real_path(path.c_str());
    // The drive itself may be asked for by its role.
    const auto below_drive = [](std::string_view whole) {
        // The search starts behind the leading slash: "/hdd0/a.htm" gives "/a.htm", and "/hdd0"
        // alone gives an empty text.
        return whole.substr(std::min(whole.find('/', 1), whole.size()));
    };
    return stricmp(below_drive(real), below_drive(asked.data())) != 0;
}

posix::descriptor http_open_file(const std::string &path) {
    posix::descriptor file(drive_path(path), posix::RDONLY);
    return file ? std::move(file) : posix::descriptor("/tool/vfile/" + path, posix::RDONLY);
}

bool execute_get_command(const web_request &request) {
    const std::string &path = request.target.path;
    if (uses_second_name(drive_path(path))) return not_found(request, path);
    begun_file begun = begin_file(path);
    if (!begun.is_there)
        return is_folder(drive_path(path)) ? list_folder(request) : not_found(request, path);

    const char *type = content_type_of(request.target.extension());
    // Three letters cover "shtml" too. What the directives yield isn't known beforehand, so this
    // header goes out without a length.
    if (strnicmp(request.target.extension(), "sht", 3) == 0) {
        const auto text = fs_read_text(drive_path(path).c_str());
        if (!text) return not_found(request, path);
        return http_send_header(request.socket, {.content_type = http_text_type(type)}) == 0 &&
               send_with_includes(request, *text) == 0;
    }
    const std::uint32_t date = telling_date(request.target.extension(), begun.status.modify_time);
    if (is_unchanged(request, date))
        return http_send_header(request.socket, {.status = HTTP_NOT_MODIFIED}) == 0;
    http_header header{.content_type = type,
                       .content_length = static_cast<std::int64_t>(begun.status.size)};
    if (date != 0) header.last_modified = format_http_date(date);
    // Hands over the descriptor too, which closes when send_file returns. The size and date had to
    // be taken from `begun` before this.
    return send_file(request, header, std::move(begun));
}
