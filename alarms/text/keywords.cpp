// Lines that raise an alarm: what they contain, and what follows.
#include "alarms/text/internal.h"

#include "alarms/events/events.h"
#include "alarms/setstate/setstate.h"
#include "alarms/zones/zones.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

namespace text_capture {

namespace {

constexpr int first_zone_input = 32; // of 32, one for each channel
constexpr std::uint32_t any_line = 2;
constexpr std::uint32_t record_event = 1;

// ---------------------------------------------------------------- zone inputs

struct pulse {
    bool is_on = false;
    std::uint64_t end = 0; // by the kernel's clock: setting the date neither ends nor extends it
};
os_guarded<std::array<pulse, text_channels>> &pulses() {
    static os_guarded<std::array<pulse, text_channels>> all("text pulses");
    return all;
}

void raise_zone_input(int number, const char *what) {
    if (number < 1 || number > text_channels) return;
    const auto at = static_cast<std::size_t>(number - 1);
    const std::uint64_t length = std::max<std::uint64_t>(settings.pulses[at], 1) * 1000;
    const auto all = pulses().lock();
    pulse &own = (*all)[at];
    own.end = timer_get_ticks64() + length;
    if (std::exchange(own.is_on, true)) return;
    log_printf(LOG_DEBUG, "ADDTEXT: Setting text zone input for %s %d.\n", what, number);
    zone_set_system_input(first_zone_input + number - 1, true);
}

void end_pulses(std::uint32_t, void *) {
    constexpr std::uint64_t second = 1000;
    // Zones look a few seconds after the start, when tills have delivered what they kept meanwhile.
    const bool is_starting = system_state() == STARTUP_STATE;
    const auto all = pulses().lock();
    for (std::size_t i = 0; i < all->size(); ++i) {
        pulse &each = (*all)[i];
        if (is_starting) each.end = std::max(each.end, timer_get_ticks64() + second);
        if (!each.is_on || timer_get_ticks64() < each.end) continue;
        each.is_on = false;
        log_printf(LOG_DEBUG, "ADDTEXT: Clearing text zone input.\n");
        zone_set_system_input(first_zone_input + static_cast<int>(i), false);
    }
}

// ---------------------------------------------------------------- matching

struct match {
    bool found = false;
    int alarm = 0; // that the keyword is linked to
};

match find_keyword(const std::string &line) {
    const sv_guard hold;
    for (std::size_t i = 0; i < keywords && settings.keywords != nullptr; ++i) {
        const std::string_view value = settings.values[i];
        const std::uint32_t comparison = value.empty() ? TEXT_ANY : settings.comparisons[i].load();
        if (!text_matches(line, settings.keywords[i], comparison, std::atof(settings.values[i])))
            continue;
        log_printf(LOG_DEBUG, "ADDTEXT: Alarm keyword match on keyword %s.\n",
                   settings.keywords[i]);
        return {true, static_cast<int>(settings.links[i])};
    }
    return {};
}

void add_event(const captured_line &line) {
    constexpr std::size_t longest = 31;
    db_event event;
    event.time = line.time;
    event.utc_offset = sys_utc_offset();
    event.camera = static_cast<std::uint32_t>(line.channel);
    const auto text =
        std::ranges::find_if(line.text, [](unsigned char each) { return each > ' '; });
    event.name = utf8_cut({text, line.text.end()}, longest);
    event.type = EVENT_KEYWORD;
    event.status = EVENT_CLOSED;
    dbase_keep_event(event);
}

} // namespace

void act_on_keywords(const captured_line &line) {
    const auto at = static_cast<std::size_t>(line.channel - 1);
    const std::uint32_t trigger = settings.triggers[at];
    if (trigger == 0) return;
    match found{.found = trigger == any_line};
    if (!found.found) found = find_keyword(line.text);
    if (!found.found) return;
    if (found.alarm != 0)
        raise_zone_input(found.alarm, "alarm");
    else
        raise_zone_input(line.channel, "channel");
    if ((settings.actions[at] & record_event) != 0) add_event(line);
}

void begin_ending_pulses() {
    timer_add_second_callback(end_pulses, nullptr, 0, "text");
}

} // namespace text_capture

// ---------------------------------------------------------------- numbers in lines

// Where the thousands end in a text that begins with "1'234.50", or has unbreakable blanks there.
// Usual blanks part columns, as in "1 330ML COLA" and "2 125,00".
static std::size_t length_of_thousands(std::string_view text) {
    constexpr std::string_view marks[] = {"'", "\u00A0", "\u202F", "\u2019"};
    const auto digits_at = [text](std::size_t at) {
        return std::min(text.find_first_not_of("0123456789", at), text.size()) - at;
    };
    std::size_t end = digits_at(0);
    if (end > 3) return end;
    const auto joins = [&](std::string_view mark) {
        return text.substr(end).starts_with(mark) && digits_at(end + mark.size()) == 3;
    };
    const std::string_view *mark = nullptr;
    while ((mark = std::ranges::find_if(marks, joins)) != std::end(marks)) end += mark->size() + 3;
    return end;
}

// "TOTAL: GBP 1,234.50" has 1234.5 behind "TOTAL", and "SUMME 1,50" has 1.5.
static std::optional<double> number_in(std::string_view text) {
    const std::size_t digit = text.find_first_of("0123456789");
    if (digit == text.npos) return std::nullopt;
    const std::size_t least = digit + length_of_thousands(text.substr(digit));
    const std::string_view whole =
        text.substr(digit, text.find_first_not_of("0123456789.,", least) - digit);
    const std::size_t point = whole.find_last_of(".,");
    const bool has_decimals = point != whole.npos && whole.size() - point != 4;
    std::string number;
    for (std::size_t i = 0; i < whole.size(); ++i) {
        if (whole[i] >= '0' && whole[i] <= '9')
            number += whole[i];
        else if (i == point && has_decimals)
            number += '.';
    }
    double value = 0;
    std::from_chars(number.data(), number.data() + number.size(), value);
    return digit > 0 && text[digit - 1] == '-' ? -value : value;
}

bool text_matches(std::string_view line, std::string_view word, std::uint32_t comparison,
                  double value) {
    const auto rest = word.empty() ? std::nullopt : text_capture::text_behind(line, word);
    if (!rest) return false;
    if (comparison == TEXT_ANY) return true;
    const auto number = number_in(*rest);
    if (!number) return false;
    constexpr double less_than_a_penny = 0.0001;
    const bool is_equal = std::abs(*number - value) < less_than_a_penny;
    switch (comparison) {
    case TEXT_EQUAL: return is_equal;
    case TEXT_NOT_EQUAL: return !is_equal;
    case TEXT_LESS: return !is_equal && *number < value;
    case TEXT_GREATER: return !is_equal && *number > value;
    case TEXT_AT_MOST: return is_equal || *number < value;
    case TEXT_AT_LEAST: return is_equal || *number > value;
    default: return false;
    }
}
