#include "web/seclog/ring.h"

#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <vector>

namespace {

constexpr std::size_t line_end = seclog_ring::record_length - 2;
constexpr std::size_t text_begin = 9; // behind "%08X:"

std::optional<sec_log_record> parse(std::string_view data) {
    std::uint32_t time = 0;
    const auto [end, error] = std::from_chars(data.data(), data.data() + text_begin - 1, time, 16);
    if (error != std::errc() || end != data.data() + text_begin - 1 || *end != ':') return {};
    const std::string_view text = data.substr(text_begin, line_end - text_begin);
    return sec_log_record{time, std::string(text.substr(0, text.find('\0')))};
}

} // namespace

bool seclog_ring::get(int place, record &data) {
    return posix::lseek(file_.fd(), std::int64_t{place} * record_length, 0) >= 0 &&
           posix::read(file_.fd(), data.data(), data.size()) == record_length;
}

bool seclog_ring::put(int place, std::uint32_t time, std::string_view text) {
    record data{};
    std::snprintf(data.data(), data.size(), "%08X:", time);
    text.copy(data.data() + text_begin, line_end - text_begin);
    std::replace_if(
        data.begin(), data.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
    data[line_end] = '\n';
    return posix::lseek(file_.fd(), std::int64_t{place} * record_length, 0) >= 0 &&
           posix::write(file_.fd(), data.data(), data.size()) == record_length;
}

bool seclog_ring::create(const std::string &path) {
    log_printf(LOG_DEBUG, "SECLOG: Creating %s, size %d\n", path.c_str(), records_ * record_length);
    file_ = posix::descriptor(path, posix::RDWR | posix::CREAT | posix::TRUNC);
    if (!file_) {
        log_printf(LOG_DEBUG, "SECLOG: Failed to create %s\n", path.c_str());
        return false;
    }
    const std::vector<char> zeros(64 * 1024);
    for (std::int64_t left = std::int64_t{records_} * record_length; left > 0;) {
        const auto piece = std::min(left, static_cast<std::int64_t>(zeros.size()));
        if (posix::write(file_.fd(), zeros.data(), static_cast<std::size_t>(piece)) != piece) break;
        left -= piece;
        // The drive counts as in use until the file's length is safe.
        if (left == 0) return close_unless(put_header() && posix::fsync(file_.fd()) == 0);
    }
    log_printf(LOG_DEBUG, "SECLOG: Failed to create %s\n", path.c_str());
    file_.close();
    posix::unlink(path.c_str());
    return false;
}

bool seclog_ring::put_header() {
    std::array<char, 40> text{};
    std::snprintf(text.data(), text.size(), "%d:%d:%d", next_, records_, record_length);
    return put(0, last_time_, text.data());
}

// Records are on the medium before the header that counts them: after a power cut some may lie
// behind it.
bool seclog_ring::take_up() {
    record data{};
    if (!get(0, data)) return false;
    const auto header = parse({data.data(), data.size()});
    int count = 0;
    int length = 0;
    if (!header || std::sscanf(header->text.c_str(), "%d:%d:%d", &next_, &count, &length) != 3 ||
        next_ < 1 || next_ >= records_) {
        next_ = behind_newest();
        return true;
    }
    log_printf(LOG_DEBUG, "SECLOG: last record written at %d, next record number %d\n",
               static_cast<int>(header->time), next_);
    if (count != records_ || length != record_length)
        log_printf(LOG_DEBUG,
                   "SECLOG: # records (%d<->%d) or record length (%d<->%d) discrepency\n", count,
                   records_, length, record_length);
    last_time_ = header->time;
    for (int n = 1; n < records_; ++n) {
        const auto following = read(0);
        if (!following || following->time < last_time_) break;
        last_time_ = following->time;
        next_ = behind(next_);
    }
    return true;
}

int seclog_ring::behind_newest() {
    int newest = 0;
    std::uint32_t latest = 0;
    for (int place = 1; place < records_; ++place) {
        record data{};
        if (!get(place, data)) break;
        const auto found = parse({data.data(), data.size()});
        if (!found || found->time < latest || found->time == 0) continue;
        latest = found->time;
        newest = place;
    }
    return behind(newest);
}

bool seclog_ring::open(const std::string &path, std::uint32_t bytes) {
    records_ = static_cast<int>(bytes / record_length);
    next_ = 1;
    last_time_ = 0;
    is_flushed_ = true;
    posix::stat_record status;
    if (posix::stat(path.c_str(), &status) != 0) {
        // A drive that can't tell for a moment may hold the log of years.
        return os_error() == OS_ENOENT && create(path);
    }
    if (status.size < bytes) return create(path);
    log_printf(LOG_DEBUG, "SECLOG: %s file exists, size %d, requested size %d\n", path.c_str(),
               static_cast<int>(status.size), static_cast<int>(bytes));
    file_ = posix::descriptor(path, posix::RDWR);
    if (file_ && take_up()) return true;
    log_printf(LOG_DEBUG, "SECLOG: failed to open seclog for reading <<<<<<<<<\n");
    file_.close();
    return false;
}

bool seclog_ring::close_unless(bool is_done) {
    if (!is_done) file_.close();
    return is_done;
}

bool seclog_ring::append(std::uint32_t time, std::string_view text) {
    last_time_ = time;
    next_ = behind(next_);
    return replace(newest(), time, text);
}

bool seclog_ring::replace(int place, std::uint32_t time, std::string_view text) {
    is_flushed_ = false;
    return close_unless(put(place, time, text));
}

bool seclog_ring::flush() {
    if (!is_open() || is_flushed_) return true;
    is_flushed_ = true;
    return close_unless(posix::fsync(file_.fd()) == 0 && put_header());
}

std::optional<sec_log_record> seclog_ring::read(int back) {
    const int ring = records_ - 1;
    record data{};
    if (back > ring || !get((next_ - 1 - back + ring) % ring + 1, data)) return {};
    const auto found = parse({data.data(), data.size()});
    return found && found->time != 0 ? found : std::nullopt;
}
