#include "sysvars/errlog/errlog.h"

#include "fs/tree/tree.h"
#include "runtime/format/format.h"
#include "runtime/logger/logger.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <array>
#include <string_view>

void errlog_printf(const char *format, ...) {
    char text[160]; // what a log line holds behind the date
    std::va_list arguments;
    va_start(arguments, format);
    const int size = xvsprintf(text, format, arguments, sizeof text);
    va_end(arguments);
    std::string_view line(text, static_cast<std::size_t>(size));
    while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);
    const std::string date = time_text(local_time_now(sys_utc_offset()), "%d/%m/%Y %H:%M:%S");
    log_printf(LOG_ERROR, "%s %.*s\n", date.c_str(), static_cast<int>(line.size()), line.data());
}

namespace {

// The recent lines, up to this call.
std::string recent_log() {
    log_reader *const reader = logger_attach(LOG_ERROR | LOG_DEBUG);
    if (reader == nullptr) return {};
    constexpr std::size_t longest = 4 << 20; // the log goes on meanwhile
    std::string text;
    std::array<char, 4096> part{};
    log_printf(LOG_DEBUG,
               "ERRLOG: the recent lines are stored as a file\n"); // so that something comes
    int count = logger_read(reader, part.data(), part.size());
    while (count > 0 && text.size() < longest) {
        text.append(part.data(), static_cast<std::size_t>(count));
        count = logger_try_read(reader, part.data(), part.size());
    }
    logger_detach(reader);
    return text;
}

} // namespace

int errlog_debug_to_file(const std::string &path) {
    return fs_store_text(path, recent_log());
}
