#include "alarms/text/listing.h"

#include "runtime/logger/logger.h"
#include "web/server/target.h"

#include <cstdlib>

text_listing::text_listing(const http_request &request, int most)
    : request_(request), visit_(request.realm, request.user),
      conditions_(asked_conditions(request)), most_(most) {}

std::vector<text_listing::condition> text_listing::asked_conditions(const http_request &request) {
    std::vector<condition> all;
    for (const char *const number : {"1", "2", "3"}) {
        const auto value = [&](const char *name) -> const std::string & {
            return request.value(std::string(name) + number);
        };
        if (value("excepstr").empty()) continue;
        const bool is_alternative =
            !all.empty() && request.number(number[0] == '2' ? "excepjoin1" : "excepjoin2") == 1;
        all.push_back({value("excepstr"),
                       static_cast<std::uint32_t>(std::atoi(value("excepop").c_str())),
                       std::atof(value("excepval").c_str()), is_alternative});
    }
    return all;
}

bool text_listing::meets_conditions(const std::string &line) const {
    bool result = true;
    for (const condition &each : conditions_) {
        const bool own = text_matches(line, each.word, each.comparison, each.value);
        result = each.is_alternative ? result || own : result && own;
    }
    return result;
}

// Those that the user may replay at this moment.
mask64 text_listing::channels() const {
    const mask64 cameras = mask64_from_hex(request_.value("cammask"));
    return visit_.cameras(camera_kind::replay) & mask64_from_hex(request_.value("textmask")) &
           (cameras != 0 ? cameras : ~mask64{0});
}

bool text_listing::go_on() {
    if (is_gone_ || sock_has_left(request_.socket, timer_ticks_since(sent_))) return false;
    if (timer_ticks_since(looked_) < 1000) return true;
    looked_ = timer_get_ticks();
    channels_ = channels();
    return channels_ != 0;
}

bool text_listing::found(const captured_line &line) {
    if (!mask64_test_bit(channels_, static_cast<unsigned>(line.channel - 1)) ||
        !meets_conditions(line.text))
        return true;
    if (most_ < 0) { // the newest ones
        newest_.push_back(line);
        if (newest_.size() > static_cast<std::size_t>(-std::int64_t{most_})) newest_.pop_front();
        return true;
    }
    return count_ < most_ && take(line) && count_ < most_;
}

bool text_listing::take(const captured_line &line) {
    ++count_;
    sent_ = timer_get_ticks();
    is_gone_ = !show(line);
    return !is_gone_;
}

int text_listing::list(std::uint32_t from, std::uint32_t to) {
    text_query query;
    query.from = from;
    query.to = to;
    query.words = request_.value("text");
    log_printf(LOG_DEBUG, "ADDTEXT: search string = %s\n", loggable(query.words).c_str());
    const std::uint32_t begin = timer_get_ticks();
    const int partitions = text_search(query, *this);
    for (const captured_line &each : newest_)
        if (!take(each)) break;
    log_printf(LOG_DEBUG, "ADDTEXT: %d partititions searched in %.3f secs, %d matches found\n",
               partitions, timer_ticks_since(begin) / 1000.0, count_);
    return partitions;
}
