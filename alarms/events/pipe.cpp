// "/tool/spipe/dbase": events as lines of text, for whoever mustn't wait for the drive and for
// scripts. time,offset,camera,"name","text"[,type]
#include "alarms/events/database.h"
#include "alarms/events/upkeep.h"

#include "fs/posix/descriptor.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

namespace {

constexpr const char *pipe_name = "/tool/spipe/dbase";
constexpr std::size_t longest_name = 31;
constexpr std::size_t longest_text = 24;

// Takes the next field off the line, without its quotes.
std::string next_field(std::string_view &line) {
    const bool is_quoted = line.starts_with('"');
    if (is_quoted) line.remove_prefix(1);
    const std::size_t end = std::min(line.find(is_quoted ? '"' : ','), line.size());
    std::string field(line.substr(0, end));
    line.remove_prefix(std::min(line.find(',', end), line.size() - 1) + 1);
    return field;
}

db_event parse(std::string_view line) {
    const auto number = [&line] { return std::strtoll(next_field(line).c_str(), nullptr, 10); };
    db_event event;
    event.time = static_cast<std::uint32_t>(number());
    event.utc_offset = static_cast<std::int32_t>(number());
    event.camera = static_cast<std::uint32_t>(number());
    event.name = utf8_cut(next_field(line), longest_name);
    event.text = utf8_cut(next_field(line), longest_text);
    event.type = line.empty() ? std::uint32_t{EVENT_SYSTEM} : static_cast<std::uint32_t>(number());
    event.post_seconds = 8;
    event.pre_seconds = 2;
    event.status = EVENT_CLOSED;
    return event;
}

void pipe_task(std::intptr_t, void *stream) {
    std::FILE *const pipe = static_cast<std::FILE *>(stream);
    std::array<char, 1024> buffer{};
    for (;;) {
        if (std::fgets(buffer.data(), buffer.size(), pipe) == nullptr) {
            log_printf(LOG_DEBUG, "DATABASE2: failed to read parameters from pipe\n");
            std::clearerr(pipe);
            OS_SLEEP(os_ticks_per_second());
            continue;
        }
        std::string_view line(buffer.data());
        while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);
        if (line.empty()) continue;
        log_printf(LOG_DEBUG, "DATABASE2: %s\n", std::string(line).c_str());
        const db_event event = parse(line);
        while (dbase_add_event(event) == 0)
            OS_SLEEP(os_ticks_per_second()); // the drive will be back
    }
}

} // namespace

void pipe_start() {
    std::FILE *const pipe = posix::fopen(pipe_name, "r");
    if (pipe == nullptr) {
        log_printf(LOG_ERROR, "DATABASE2: failed to open database pipe for reading\n");
        return;
    }
    create_task("DBASE", pipe_task, 0, pipe, 0x4000, 10);
}

void database_write(std::string_view name, int camera, event_type type) {
    std::string clean(utf8_cut(name, longest_name));
    std::ranges::replace_if(
        clean, [](char c) { return c == '"' || c == ',' || c == '\r' || c == '\n'; }, ' ');
    // Somebody else's line may lack its end.
    const std::string line =
        str_printf("\r\n%u,%d,%d,\"%s\",\" \",%u\r\n", timer_wall_seconds(), sys_utc_offset(),
                   camera, clean.c_str(), static_cast<unsigned>(type));
    const posix::descriptor pipe(pipe_name, posix::WRONLY);
    if (!pipe || posix::write(pipe.fd(), line.data(), line.size()) <= 0)
        log_printf(LOG_ERROR, "DATABASE2: failed to write to database pipe: %s\n", line.c_str());
}
