#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/clock/clock.h"
#include "sysvars/core/core.h"

#include <cstdlib>
#include <ctime>
#include <string>

namespace {

constexpr std::int32_t largest_offset = 86'399;

// "time_zone": the offset and the name, "-18000 Lima". Empty: the host's.
char chosen[48];

struct zone {
    std::int32_t offset = 0;
    std::int32_t daylight_saving = 0; // part of the offset
    std::string name;
};

zone host_zone() {
    const std::time_t now = timer_wall_seconds();
    std::tm local{};
    localtime_r(&now, &local);
    const auto offset = static_cast<std::int32_t>(local.tm_gmtoff);
    // `timezone` counts westwards, without daylight saving.
    const auto saving = local.tm_isdst > 0 ? offset + static_cast<std::int32_t>(timezone) : 0;
    return {offset, saving, {}};
}

zone present_zone() {
    const sv_guard guard;
    char *name = nullptr;
    const long offset = std::strtol(chosen, &name, 10);
    if (name == chosen || offset < -largest_offset || offset > largest_offset) return host_zone();
    return {static_cast<std::int32_t>(offset), 0, std::string(str_trim(name))};
}

void on_choice(const sv_change &) {
    clock_update_zone();
}

} // namespace

void clock_zone_init() {
    const sv_definition table[] = {
        {"time_zone", SV_STRING, chosen, sizeof chosen, 1, on_choice,
         "The unit's zone: seconds ahead of UTC and a name, as \"-18000 Lima\"; empty: the host's"},
        {"utc_offset", SV_SIGNED | SV_NO_STORE | SV_READ_ONLY, &safe_config.utc_offset, 4, 1,
         nullptr, "Seconds that local time is ahead of UTC now"},
        {"locale", SV_STRING | SV_NO_STORE | SV_READ_ONLY, safe_config.locale,
         sizeof safe_config.locale, 1, nullptr, "The name of the unit's zone"},
    };
    sv_register(SV_SYSTEM, table);
    clock_update_zone();
}

void clock_update_zone() {
    const zone now = present_zone();
    const bool changed = safe_config.utc_offset != now.offset;
    safe_config.utc_offset = now.offset;
    safe_config.current_dst = now.daylight_saving;
    {
        const sv_guard guard;
        strncpy_term(safe_config.locale, now.name);
    }
    if (!changed) return;
    sv_post_change("utc_offset");
    sv_post_change("current_dst");
}

int sys_set_zone(std::int32_t offset, const char *locale) {
    if (offset < -largest_offset || offset > largest_offset) return -1;
    std::string name = locale != nullptr ? locale : "";
    for (char &c : name)
        if (c >= 0 && c < ' ') c = ' '; // it stands in a line of the stored settings
    const std::string text = std::to_string(offset) + " " + name.substr(0, 30);
    return set_sysvar_changed("time_zone", text.c_str());
}
