#include "sysvars/errlog/errlog.h"

#include "runtime/format/format.h"
#include "runtime/logger/logger.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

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
