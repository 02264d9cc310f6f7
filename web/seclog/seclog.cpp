#include "web/seclog/seclog.h"

#include "board/eeprom/eeprom.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"
#include "web/seclog/pages.h"
#include "web/seclog/ring.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <deque>
#include <string>

namespace {

constexpr std::uint32_t file_size = 2 * 1024 * 1024;
constexpr std::uint32_t seconds_between_tries = 30;
constexpr int zone_event_seconds = 5;

// Whoever tries the same again and again fills one record an hour, which counts, and not the log.
struct counted_attempt {
    std::string text;
    std::uint32_t since = 0;
    int place = 0; // of the record
    int times = 1;
};
constexpr std::uint32_t counted_seconds = 3600;
constexpr std::size_t most_counted = 64;

struct log_state {
    seclog_ring ring;
    std::uint32_t last_try = 0;
    std::deque<counted_attempt> attempts; // the oldest first
};
std::atomic<bool> has_news{false}; // that isn't on the medium yet

os_guarded<log_state> &state() {
    static os_guarded<log_state> the_log("SECLOG");
    return the_log;
}

const sec_log_calls no_calls;
std::atomic<const sec_log_calls *> calls{&no_calls};

std::atomic<int> database_entries{0};
std::atomic<int> zone_seconds_left{0};
sv_int zone_extension_ms{0};
char last_database_entry[64];

// The drive may come after the unit has started, or come back.
bool make_sure_it_is_open(log_state &log) {
    if (log.ring.is_open()) return true;
    const std::uint32_t now = timer_wall_seconds();
    if (log.last_try != 0 && now - log.last_try < seconds_between_tries) return false;
    log.last_try = now;
    const std::string folder = "/" + std::string(eeprom_boot.datadrive) + "/logs";
    posix::mkdir(folder.c_str());
    log.attempts.clear();
    return log.ring.open(folder + "/seclog.log", file_size);
}

void echo(std::string_view text) {
    log_printf(LOG_DEBUG, "SECLOG: %.*s\r\n", static_cast<int>(text.size()), text.data());
}

bool append(log_state &log, std::string_view text) {
    has_news = true;
    if (make_sure_it_is_open(log) && log.ring.append(timer_wall_seconds(), text)) {
        std::erase_if(log.attempts, [place = log.ring.newest()](const counted_attempt &each) {
            return each.place == place;
        });
        return true;
    }
    log_printf(LOG_DEBUG, "SECLOG: sec_log message received - seclog file not open\n");
    return false;
}

void append(std::string_view text) {
    echo(text);
    const auto log = state().lock();
    append(*log, text);
}

void append_formatted(const char *format, std::va_list arguments) {
    std::array<char, 128> text{};
    std::vsnprintf(text.data(), text.size(), format, arguments);
    append(text.data());
}

// False for an attempt that needs a record of its own.
bool count_again(log_state &log, std::string_view text) {
    const std::uint32_t now = timer_wall_seconds();
    std::erase_if(log.attempts, [now](const counted_attempt &each) {
        return now - each.since >= counted_seconds;
    });
    const auto found = std::ranges::find(log.attempts, text, &counted_attempt::text);
    if (found == log.attempts.end() || !log.ring.is_open()) return false;
    has_news = true;
    const std::string times = " (" + std::to_string(++found->times) + " times)";
    return log.ring.replace(found->place, found->since, found->text + times);
}

// A flood of events costs the medium one write a second.
void flush() {
    const auto log = state().lock();
    if (!log->ring.flush()) log_printf(LOG_DEBUG, "SECLOG: the security log can't be written\n");
}

void tick_zone_event() {
    if (zone_seconds_left > 0 && --zone_seconds_left == 0) calls.load()->zone_event(false);
}

void each_second(std::uint32_t, void *) {
    tick_zone_event();
    if (has_news.exchange(false))
        servant_request({.kind = servant_kind::call, .function = flush}, false);
}

void add_database_entry(int camera, const char *entry) {
    const int number = ++database_entries;
    calls.load()->add_database_entry(camera, entry);
    {
        const sv_guard texts;
        if (camera != 0)
            std::snprintf(last_database_entry, sizeof last_database_entry, "%d: %s (Cam %d)",
                          number, entry, camera);
        else
            std::snprintf(last_database_entry, sizeof last_database_entry, "%d: %s", number, entry);
    }
    sv_mark_changed("sec_last_db_entry");
}

void begin_zone_event() {
    const int seconds = zone_event_seconds + std::max(zone_extension_ms.load(), 0) / 1000;
    if (zone_seconds_left.exchange(seconds) == 0) calls.load()->zone_event(true);
}

} // namespace

void sec_log_set_calls(const sec_log_calls *chosen) {
    calls = chosen != nullptr ? chosen : &no_calls;
}

void sec_log_init() {
    const sv_definition table[] = {
        {"sec_last_db_entry", SV_STRING | SV_NO_STORE | SV_READ_ONLY, last_database_entry,
         sizeof last_database_entry, 1, nullptr, "Last security event of the database"},
        {"security_warn_extension_ms", SV_SIGNED, &zone_extension_ms, 4, 1, nullptr,
         "Milliseconds by which zones see a security event longer than 5 seconds"},
    };
    sv_register(SV_ALARMS, table);
    timer_add_second_callback(each_second, nullptr, 0, "seclog");
    seclog_add_pages();
    const auto log = state().lock();
    make_sure_it_is_open(*log);
}

void sec_log_let_go() {
    const auto log = state().lock();
    log->ring.close();
    log->last_try = timer_wall_seconds();
}

void sec_log_printf(const char *format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    append_formatted(format, arguments);
    va_end(arguments);
}

void sec_log_access(const std::array<std::uint8_t, 4> &peer, const char *attempt) {
    std::array<char, 100> text{}; // leaves room for the count
    std::snprintf(text.data(), text.size(), "%s, Foreign IP %d.%d.%d.%d", attempt, peer[0], peer[1],
                  peer[2], peer[3]);
    echo(text.data());
    const auto log = state().lock();
    if (count_again(*log, text.data()) || !append(*log, text.data())) return;
    if (log->attempts.size() == most_counted) log->attempts.pop_front();
    log->attempts.push_back({text.data(), timer_wall_seconds(), log->ring.newest()});
}

void eh_sec_log_event(int flags, int camera, const char *entry, const char *format, ...) {
    const bool may_wait = OS_CURRENT_CONTEXT() == OS_CONTEXT_THREAD;
    if ((flags & SEC_EVENT_DATABASE) != 0 && entry != nullptr && *entry != '\0') {
        if (may_wait)
            add_database_entry(camera, entry);
        else
            log_printf(LOG_DEBUG, "SECLOG: Not creating requested dbase entry (%s)\n", entry);
    }
    if ((flags & SEC_EVENT_ZONE) != 0) {
        if (may_wait)
            begin_zone_event();
        else
            log_printf(LOG_DEBUG, "SECLOG: Not creating zone event due to context\n");
    }
    if ((flags & SEC_EVENT_LOG) == 0 || format == nullptr) return;
    std::va_list arguments;
    va_start(arguments, format);
    append_formatted(format, arguments);
    va_end(arguments);
}

std::vector<sec_log_record> sec_log_read(std::uint32_t start, std::uint32_t end, int most) {
    std::uint32_t from = std::min(start, end);
    std::uint32_t to = std::max(start, end);
    if (from == to || from == 0) {
        from = to;
        to = timer_wall_seconds();
    }
    std::vector<sec_log_record> found;
    const auto log = state().lock();
    if (!make_sure_it_is_open(*log)) return found;
    for (int back = 1; back < log->ring.records() && static_cast<int>(found.size()) < most;
         ++back) {
        auto record = log->ring.read(back);
        if (!record) break;
        if (record->time >= from && record->time <= to) found.push_back(*std::move(record));
    }
    return found;
}

int sec_log_size() {
    return static_cast<int>(file_size / seclog_ring::record_length);
}
