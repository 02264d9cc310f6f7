// Days that have a schedule of their own.
#include "alarms/setstate/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "web/http/http.h"

#include <algorithm>
#include <cstdio>
#include <vector>

namespace set_state {

namespace {

constexpr std::uint32_t day = 86400;
constexpr std::size_t most_dates = 30;
constexpr int profiles = 10;

std::array<sv_word, most_dates> dates{}; // ascending; 0: free
std::array<sv_word, most_dates> profile_of{};
std::array<sv_word, profiles> on{}, off{};
sv_word normalise{0};
char addition[80] = "";

// Guards the changes of the lists, whose numbers anybody may read.
os_mutex hols{"hols"};

struct holiday {
    std::uint32_t date;
    int profile;
};

std::vector<holiday> read_list() {
    std::vector<holiday> list;
    for (std::size_t i = 0; i < most_dates; ++i)
        if (dates[i] != 0)
            list.push_back(
                {dates[i], static_cast<int>(std::min<std::uint32_t>(profile_of[i], profiles - 1))});
    return list;
}

void write_list(std::vector<holiday> list) {
    std::ranges::stable_sort(list, {}, &holiday::date);
    list.resize(most_dates, {0, 0});
    for (std::size_t i = 0; i < most_dates; ++i) {
        dates[i] = list[i].date;
        profile_of[i] = static_cast<std::uint32_t>(list[i].profile);
    }
    do_later([] {
        sv_mark_changed("holiday_date");
        sv_mark_changed("holiday_profile");
    });
}

std::uint32_t today() {
    return static_cast<std::uint32_t>(local_time_now(sys_utc_offset()) / day * day);
}

// A clock that jumps ahead isn't believed before a day has passed: it may be set right until then.
void forget_past(std::uint32_t today_now) {
    static std::uint64_t since = 0;
    std::vector<holiday> list = read_list();
    const auto is_past = [&](const holiday &each) { return each.date < today_now; };
    if (std::ranges::none_of(list, is_past)) {
        since = 0;
        return;
    }
    const std::uint64_t now = timer_get_ticks64();
    if (since == 0) since = now;
    if (now - since < std::uint64_t{day} * 1000) return;
    std::erase_if(list, is_past);
    write_list(list);
}

void add_from_text(const char *text) {
    std::uint32_t date = 0;
    int profile = 0;
    if (std::sscanf(text, "%u,%d", &date, &profile) < 2 || profile < 0 || profile > profiles) {
        log_printf(LOG_DEBUG, "TIMER: invalid parameter format\n");
        return;
    }
    holiday_list_update(date / day * day, profile - 1);
}

void show_holidays(const http_request &request) {
    std::vector<holiday> list;
    {
        const os_mutex_guard held(hols);
        list = read_list();
    }
    if (request.value("format") == "csv") {
        std::string text;
        for (const holiday &each : list)
            text += str_printf("%u, %d\n", each.date, each.profile + 1);
        http_respond(request.socket, "text/plain", text);
        return;
    }
    std::string text = "holidays = new holiday_array()\n"
                       "function holiday(date, profile)\n{\n this.date = date;\n this.profile = "
                       "profile;\n return this;\n}\n"
                       "function holiday_array()\n{\n\tthis.length = 0;\n";
    for (std::size_t i = 0; i < list.size(); ++i)
        text += str_printf("\tthis[%zu] = new holiday(%u, %d);\n", i + 1, list[i].date,
                           list[i].profile + 1);
    text += str_printf("\tthis.length = %zu\n\treturn this\n}\n", most_dates);
    http_respond(request.socket, "application/x-javascript", text);
}

std::atomic<bool> must_normalise{false};

} // namespace

std::optional<int> todays_holiday(std::int64_t local) {
    const os_mutex_guard held(hols);
    const auto now = static_cast<std::uint32_t>(local / day * day);
    forget_past(now);
    for (const holiday &each : read_list())
        if (each.date == now) return each.profile;
    return {};
}

bool holiday_has_override(int profile) {
    const auto index = static_cast<std::size_t>(profile);
    return on.at(index) != 0 || off.at(index) != 0;
}

int holiday_list_update(std::uint32_t date, int profile) {
    const os_mutex_guard held(hols);
    if (date < today()) {
        log_printf(LOG_DEBUG, "TIMER: holiday already expired, do not add to list\n");
        return 0;
    }
    std::vector<holiday> list = read_list();
    const std::size_t deleted =
        std::erase_if(list, [&](const holiday &each) { return each.date == date; });
    if (profile < 0) {
        log_printf(LOG_DEBUG,
                   deleted != 0 ? "TIMER: Holiday %u deleted from list\n"
                                : "TIMER: Holiday %u not in the list - no action taken\n",
                   date);
        if (deleted != 0) write_list(list);
        return 0;
    }
    // What is over makes room.
    if (list.size() >= most_dates)
        std::erase_if(list, [](const holiday &each) { return each.date < today(); });
    if (list.size() >= most_dates) {
        log_printf(LOG_DEBUG, "TIMER: No space to add holiday in list\n");
        return 0;
    }
    list.push_back({date, profile});
    write_list(list);
    return 1;
}

void serve_holiday_settings() {
    std::string text;
    {
        const sv_guard held;
        text = addition;
        addition[0] = '\0';
    }
    if (!text.empty()) add_from_text(text.c_str());
    if (!must_normalise.exchange(false)) return;
    const os_mutex_guard held(hols);
    std::vector<holiday> list;
    for (const holiday &each : read_list()) {
        const std::uint32_t date = each.date / day * day;
        std::erase_if(list, [&](const holiday &other) { return other.date == date; });
        if (date >= today()) list.push_back({date, each.profile});
    }
    write_list(list);
}

void create_holiday_settings() {
    for (sv_word &each : on) each = day;
    for (sv_word &each : off) each = day;
    const auto check = [](const sv_change &) { ask(REQUEST_CHECK); };
    const sv_definition table[] = {
        {"holiday_add", SV_STRING | SV_NO_STORE, addition, sizeof addition, 1,
         [](const sv_change &) { ask(REQUEST_HOLIDAYS | REQUEST_CHECK); },
         "\"DATE,PROFILE\" makes a day, as holiday_date has it, a holiday with a profile from 1 to "
         "10; 0: an ordinary day"},
        {"parse_holiday_dates", SV_UNSIGNED | SV_NO_STORE, &normalise, 4, 1,
         [](const sv_change &) {
             must_normalise = true;
             ask(REQUEST_HOLIDAYS | REQUEST_CHECK);
         },
         "Puts holiday_date into order"},
        {"holiday_date", SV_UNSIGNED | SV_INDEXED, dates.data(), 4, most_dates, check,
         "Holidays, each as its midnight in seconds since 1970, in UTC whatever the unit's zone "
         "is; "
         "0: free"},
        {"holiday_on", SV_UNSIGNED | SV_INDEXED, on.data(), 4, profiles, check,
         "0 here and in holiday_off: the system is unset on holidays with this profile, else it is "
         "in override"},
        {"holiday_off", SV_UNSIGNED | SV_INDEXED, off.data(), 4, profiles, check, "See holiday_on"},
        {"holiday_profile", SV_UNSIGNED | SV_INDEXED, profile_of.data(), 4, most_dates, check,
         "Profile of each holiday, 0 to 9"},
    };
    sv_register(SV_ALARMS, table);
    static const cgi_argument arguments[] = {{"format"}};
    cgi_add("holiday.cgi", camera_kind::neither, show_holidays, arguments);
}

} // namespace set_state
