// Reports: those of this unit, and those of others as lines for scripts.
#include "vehicle/sms/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "vehicle/gps/gps.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cmath>
#include <cstdlib>

namespace sms {

std::string position_text(bool in_words) {
    gps_position now;
    if (!gps_present_position(now)) return in_words ? "" : "&&&&&";
    const std::string rest = str_printf("%.1f&%.1f&%s", now.speed, now.course, now.zone.c_str());
    return in_words ? now.latitude_text + ", " + now.longitude_text + ", " + rest
                    : str_printf("&%f&%f&", now.latitude, now.longitude) + rest;
}

std::string report(const char *name, bool in_words) {
    const std::string site = [] {
        const sv_guard held;
        return std::string(sys_unit_name());
    }();
    if (!in_words)
        return str_printf("%s?%s&%u", name, site.c_str(), timer_wall_seconds()) +
               position_text(false);
    const std::int32_t offset = sys_utc_offset();
    const std::string place = position_text(true);
    return str_printf("%s, %s, %s %+05d", name, site.c_str(),
                      time_text(local_time_now(offset), "%H:%M:%S %d-%m-%Y").c_str(), offset / 36) +
           (place.empty() ? "" : ", " + place);
}

// ---------------------------------------------------------------- regular ones

namespace {

std::uint32_t setting(const char *name) {
    std::array<char, 16> text{};
    return sv_sysvar_value(name, text.data(), text.size()) == 0
               ? static_cast<std::uint32_t>(std::strtoul(text.data(), nullptr, 0))
               : 0;
}

} // namespace

void report_timer::look(const settings &now) {
    constexpr std::uint64_t minute_ms = 60'000;
    const std::uint32_t minutes = (setting("gps_enable") & 1) != 0 ? setting("gps_period") : 0;
    const std::uint64_t moment = timer_get_ticks64();
    if (minutes != minutes_ || now.enabled != enabled_) {
        minutes_ = minutes;
        enabled_ = now.enabled;
        due_ms_ = moment + minutes * minute_ms;
    }
    if (minutes == 0 || moment < due_ms_) return;
    due_ms_ = moment + minutes * minute_ms;
    const std::string &to = now.destination.empty() ? now.server : now.destination;
    if (!to.empty()) send_line(to, report("TIMED", (now.enabled & IN_WORDS) != 0));
}

// ---------------------------------------------------------------- those of others

namespace {

// What a script reads, where a quote would begin another field.
std::string quoted(std::string text) {
    std::ranges::replace(text, '"', ' ');
    return "\"" + one_line(text) + "\"";
}

// A number as it's written here, or nothing: 0 would be a place, too.
std::string number(const std::string &text) {
    char *end = nullptr;
    const double value = std::strtod(text.c_str(), &end);
    const bool is_number = !text.empty() && *end == '\0' && std::abs(value) < 1e9;
    return is_number ? str_printf("%f", value) : "";
}

std::string whole_number(const std::string &text) {
    constexpr std::size_t longest = 10;
    return text.size() <= longest && str_is_digits(text) ? text : "";
}

constexpr std::array places = {"STARTUP",  "SHUTDOWN", "DISTANCE", "TIMED", "REPORT",
                               "OFFTRACK", "ONTRACK",  "ZONECHG",  "VMD",   "CAMFAIL"};

constexpr char script_pipe_name[] = "/tool/pipe/csv_sms";

void write_for_scripts(const std::string &line) {
    const posix::descriptor pipe(script_pipe_name, posix::WRONLY);
    if (!pipe)
        log_printf(LOG_DEBUG, "SMS: failed to open SMS pipe for database report\n");
    else if (posix::write(pipe.fd(), line.data(), line.size()) <= 0)
        log_printf(LOG_ERROR, "SMS: no script reads %s, which is full: a report is lost\n",
                   script_pipe_name);
}

} // namespace

void script_pipe::look(const settings &now) {
    const bool is_wanted = (now.enabled & TAKES_REPORTS) != 0;
    if (is_wanted == static_cast<bool>(pipe_)) return;
    pipe_ = is_wanted ? posix::descriptor(script_pipe_name, posix::RDONLY) : posix::descriptor();
}

bool sms_csv_report(const std::string &text, const std::string &sender) {
    constexpr std::size_t most_fields = 7;
    const std::size_t mark = text.find('?');
    if (mark == text.npos) return false;
    const std::string name = str_upper_copy(text.substr(0, mark));
    std::vector<std::string> fields = str_split(std::string_view(text).substr(mark + 1), '&');
    fields.resize(std::max(fields.size(), most_fields));
    if (name == "ALARM") {
        write_for_scripts(quoted(name) + "," + quoted(fields[0]) + "," + whole_number(fields[1]) +
                          "," + quoted(sender) + "\n");
        return true;
    }
    if (std::ranges::find(places, name) == places.end()) return false;
    std::string line = quoted(name) + "," + quoted(fields[0]) + "," + whole_number(fields[1]);
    for (std::size_t n = 2; n < 6; ++n) line += "," + number(fields[n]);
    write_for_scripts(line + "," + quoted(fields[6]) + ",\"\"\n");
    return true;
}

} // namespace sms
