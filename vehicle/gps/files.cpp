// What is kept of the sentences: the latest fix, and the sentences that "gps_string_logging" names
// in a file of constant size. Drives may be slow, so a thread of its own writes them, once a
// second.
#include "vehicle/gps/internal.h"

#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <deque>
#include <mutex>
#include <string>
#include <utility>

namespace gps {

namespace {

constexpr const char *fix_path = "/datadrive/rmc.dat";
constexpr const char *log_path = "/logdrive/logs/gps.log";
constexpr std::size_t line_size = 256; // with its end
constexpr std::size_t most_waiting = 1000;

struct {
    std::mutex lock;
    std::optional<gps_rmc> fix;
    std::deque<std::string> lines;
} waiting;

std::string padded(std::string_view text) {
    return str_pad_right(text.substr(0, line_size - 1), ' ', line_size - 1) + "\n";
}

// The first line tells where the next sentence goes, and how many there is room for.
class cyclic_log {
  public:
    explicit cyclic_log(int count) : count_(count), file_(posix::open(log_path, posix::RDWR)) {
        if (file_ < 0 || !read_header()) create();
    }
    ~cyclic_log() {
        if (file_ >= 0) posix::close(file_);
    }
    cyclic_log(const cyclic_log &) = delete;
    cyclic_log &operator=(const cyclic_log &) = delete;

    bool add(const std::string &line) {
        if (file_ < 0 || !write(next_ + 1, padded(line))) return false;
        next_ = (next_ + 1) % count_;
        return true;
    }
    bool finish() { return file_ >= 0 && write(0, header()); }

  private:
    std::string header() const { return padded(str_printf("%d, %d", next_, count_)); }

    bool write(int place, const std::string &line) const {
        const std::int64_t offset = std::int64_t{place} * static_cast<std::int64_t>(line_size);
        return posix::lseek(file_, offset, SEEK_SET) == offset &&
               posix::write(file_, line.data(), line.size()) == static_cast<int>(line.size());
    }

    bool read_header() {
        std::array<char, line_size + 1> text{};
        int count = 0;
        if (posix::read(file_, text.data(), line_size) <= 0 ||
            std::sscanf(text.data(), "%d, %d", &next_, &count) != 2) {
            log_printf(LOG_DEBUG, "GPS_DRV: gps log header count invalid, resetting log!\n");
            return false;
        }
        if (count != count_) {
            log_printf(LOG_DEBUG,
                       "GPS_DRV: gps log entries has been changed, old=%d, new=%d, resetting "
                       "log!\n",
                       count, count_);
            return false;
        }
        if (next_ < 0 || next_ >= count_) next_ = 0;
        return true;
    }

    void create() {
        if (file_ >= 0) posix::close(file_);
        next_ = 0;
        file_ = posix::open(log_path, posix::RDWR | posix::CREAT | posix::TRUNC);
        bool is_whole = file_ >= 0 && write(0, header());
        for (int place = 1; place <= count_ && is_whole; ++place)
            is_whole = write(place, padded(""));
        if (is_whole) {
            log_printf(LOG_DEBUG, "GPS_DRV: log created: %s\n", log_path);
            return;
        }
        if (file_ >= 0) posix::close(file_);
        file_ = -1;
    }

    const int count_;
    int next_ = 0;
    int file_;
};

bool write_lines(const std::deque<std::string> &lines) {
    constexpr std::uint32_t most = 100'000;
    cyclic_log log(static_cast<int>(std::clamp<std::uint32_t>(settings.log_entries, 1, most)));
    return std::ranges::all_of(lines, [&](const std::string &each) { return log.add(each); }) &&
           log.finish();
}

// In place of the one before, so that there is always one.
void write_fix(const gps_rmc &fix) {
    const int file = posix::open(fix_path, posix::WRONLY | posix::CREAT);
    if (file < 0) return;
    const auto record = gps_rmc_store(fix);
    posix::write(file, record.data(), record.size());
    posix::close(file);
}

} // namespace

void gps_log_line(std::string_view line) {
    const std::lock_guard hold(waiting.lock);
    if (waiting.lines.size() == most_waiting) waiting.lines.pop_front();
    waiting.lines.emplace_back(line);
}

void store_fix(const gps_rmc &fix) {
    const std::lock_guard hold(waiting.lock);
    waiting.fix = fix;
}

void gps_logging_task(std::intptr_t, void *) {
    for (bool has_failed = false;; OS_SLEEP(os_ticks_per_second())) {
        std::optional<gps_rmc> fix;
        std::deque<std::string> lines;
        {
            const std::lock_guard hold(waiting.lock);
            fix = std::exchange(waiting.fix, std::nullopt);
            lines.swap(waiting.lines);
        }
        if (fix) write_fix(*fix);
        if (lines.empty()) continue;
        const bool fails = !write_lines(lines);
        if (fails && !has_failed)
            log_printf(LOG_ERROR, "GPS_DRV: failed to open log: %s\n", log_path);
        has_failed = fails;
    }
}

} // namespace gps
