// What files are, and the dates of HTTP.
#include "web/server/files.h"

#include "runtime/text/text.h"
#include "runtime/times/times.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <ctime>

namespace {

struct file_type {
    std::string_view extension;
    const char *type;
};

constexpr file_type file_types[] = {
    {"asf", "video/x-ms-asf"},
    {"au", "audio/basic"},
    {"bas", "text/plain"},
    {"bin", "application/octet-stream"},
    {"bmp", "image/bmp"},
    {"doc", "application/msword"},
    {"exe", "application/x-msdownload"},
    {"frm", "text/plain"},
    {"gif", "image/gif"},
    {"htm", "text/html"},
    {"ico", "image/x-icon"},
    {"jar", "application/java-archive"},
    {"jpg", "image/jpeg"},
    {"js", "application/x-javascript"},
    {"mpg", "video/mpeg"},
    {"out", "application/octet-stream"},
    {"pdf", "application/pdf"},
    {"sht", "text/html"},
    {"txt", "text/plain"},
    {"wav", "audio/x-wav"},
    {"wma", "video/x-ms-asf"},
    {"wmv", "video/x-ms-asf"},
    {"zip", "application/zip"},
};

// The position is the month as std::tm counts it, from 0. Compared without regard to case.
constexpr std::array months{"JAN", "FEB", "MAR", "APR", "MAY", "JUN",
                            "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"};

// Cuts the next word off the front of `text`, so that repeated calls walk through the fields. At
// the end it returns an empty view: "Sun, 06 Nov" gives "Sun", "06", "Nov" and then "". The result
// points into the caller's text.
std::string_view next_token(std::string_view &text) {
    constexpr std::string_view separators = " ,-:";
    text = str_trim_left_set(text, separators);
    const std::string_view token = text.substr(0, text.find_first_of(separators));
    text.remove_prefix(token.size());
    return token;
}

// std::from_chars leaves the value alone when there are no digits or too many, so -1 stands for a
// missing field. A token from next_token has no "-", which keeps -1 from being read as a number.
int number(std::string_view token) {
    int value = -1;
    std::from_chars(token.data(), token.data() + token.size(), value);
    return value;
}

} // namespace

// Three letters count, so "html" is "htm"; shorter ones must be the same.
const char *content_type_of(std::string_view extension) {
    // A path without an extension counts as a page.
    if (extension.empty()) return "text/html";
    const auto *found = std::ranges::find_if(file_types, [&](const file_type &each) {
        return stricmp(each.extension.size() == 3 ? extension.substr(0, 3) : extension,
                       each.extension) == 0;
    });
    return found == std::end(file_types) ? "*/*" : found->type;
}

// The calls must stay in the order of the fields, as each one consumes its token. A date with the
// month before the day fails, since "Nov" as a day is -1.
std::optional<std::int64_t> parse_http_date(std::string_view text) {
    next_token(text); // the weekday
    std::tm time{};
    time.tm_mday = number(next_token(text));
    const std::string_view month = next_token(text).substr(0, 3);
    const auto *found =
        std::ranges::find_if(months, [&](const char *each) { return stricmp(each, month) == 0; });
    // An unknown month gives 12 here; the check below refuses it before timegm sees it.
    time.tm_mon = static_cast<int>(found - months.begin());
    int year = number(next_token(text));
    // 94 becomes 1994 and 71 becomes 1971, but 70 becomes 2070.
    if (year >= 0 && year < 100) year += year > 70 ? 1900 : 2000;
    time.tm_year = year - 1900;
    time.tm_hour = number(next_token(text));
    time.tm_min = number(next_token(text));
    time.tm_sec = number(next_token(text));
    // A second of 60 is let through for leap seconds; timegm carries it into the next minute.
    const bool is_date = time.tm_mday >= 1 && time.tm_mday <= 31 && found != months.end() &&
                         year >= 1970 && year < 10000 && time.tm_hour >= 0 && time.tm_hour < 24 &&
                         time.tm_min >= 0 && time.tm_min < 60 && time.tm_sec >= 0 &&
                         time.tm_sec <= 60;
    if (!is_date) return std::nullopt;
    // Reads the fields as UTC, whatever the local time zone is.
    return timegm(&time);
}

std::string format_http_date(std::int64_t seconds) {
    return time_text(seconds, "%a, %d %b %Y %H:%M:%S GMT");
}
