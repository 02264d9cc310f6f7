// "display_text.cgi": captured lines around a time, with the pictures that belong to them.
#include "alarms/text/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/search/search.h"
#include "web/http/http.h"
#include "web/realms/realms.h"
#include "web/server/target.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <deque>
#include <memory>

namespace {

constexpr cgi_argument arguments[] = {
    {"time", "0"},      {"range", "2147483647"},  {"listlength", "100"}, {"cammask", "0"},
    {"text", ""},       {"textmask", "ffffffff"}, {"textmode", ""},      {"excepop1", "0"},
    {"excepval1", "0"}, {"excepstr1", ""},        {"excepjoin1", "0"},   {"excepop2", "0"},
    {"excepval2", "0"}, {"excepstr2", ""},        {"excepjoin2", "0"},   {"excepop3", "0"},
    {"excepval3", "0"}, {"excepstr3", ""},
};

// ---------------------------------------------------------------- what is asked for

// Seconds, or "31/12/2026|23:59:00" on the clocks on the wall.
std::uint32_t asked_time(const std::string &text) {
    std::tm local{};
    if (std::sscanf(text.c_str(), "%d/%d/%d|%d:%d:%d", &local.tm_mday, &local.tm_mon,
                    &local.tm_year, &local.tm_hour, &local.tm_min, &local.tm_sec) < 3)
        return static_cast<std::uint32_t>(std::strtoul(text.c_str(), nullptr, 10));
    local.tm_mon -= 1;
    local.tm_year += local.tm_year < 100 ? 100 : -1900;
    const std::int64_t seconds = timegm(&local);
    return static_cast<std::uint32_t>(std::max<std::int64_t>(
        seconds - fs_get_utc_offset(static_cast<std::uint32_t>(seconds)), 0));
}

struct condition {
    std::string word;
    std::uint32_t comparison;
    double value;
    bool is_alternative; // to what stands before it
};

std::vector<condition> asked_conditions(const http_request &request) {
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

bool meets(const std::vector<condition> &conditions, const std::string &line) {
    bool result = true;
    for (const condition &each : conditions) {
        const bool own = text_matches(line, each.word, each.comparison, each.value);
        result = each.is_alternative ? result || own : result && own;
    }
    return result;
}

// ---------------------------------------------------------------- lines of the answer

enum class text_mode { plain, timestamp, event };

std::string without(std::string text, std::string_view characters) {
    std::ranges::replace_if(
        text, [&](char each) { return characters.find(each) != characters.npos; }, ' ');
    return text;
}

class lister final : public text_visitor {
  public:
    explicit lister(const http_request &request)
        : request_(request), visit_(request.realm, request.user),
          conditions_(asked_conditions(request)), most_(request.number("listlength")) {
        const std::string mode = str_lower_copy(request.value("textmode"));
        mode_ = mode == "event"       ? text_mode::event
                : mode == "timestamp" ? text_mode::timestamp
                                      : text_mode::plain;
    }

    // Those that the user may replay at this moment.
    mask64 channels() const {
        const mask64 cameras = mask64_from_hex(request_.value("cammask"));
        return visit_.cameras(camera_kind::replay) & mask64_from_hex(request_.value("textmask")) &
               (cameras != 0 ? cameras : ~mask64{0});
    }

    bool go_on() override {
        if (is_gone_ || sock_has_left(request_.socket, timer_ticks_since(sent_))) return false;
        if (timer_ticks_since(looked_) < 1000) return true;
        looked_ = timer_get_ticks();
        channels_ = channels();
        return channels_ != 0;
    }

    bool found(const captured_line &line) override {
        if (!mask64_test_bit(channels_, static_cast<unsigned>(line.channel - 1)) ||
            !meets(conditions_, line.text))
            return true;
        if (most_ < 0) { // the newest ones
            newest_.push_back(line);
            if (newest_.size() > static_cast<std::size_t>(-std::int64_t{most_}))
                newest_.pop_front();
            return true;
        }
        return count_ < most_ && send(line) && count_ < most_;
    }

    void finish() {
        for (const captured_line &each : newest_)
            if (!send(each)) return;
        if (count_ == 0) http_put_line(request_.socket, "No text found\n");
    }
    int count() const { return count_; }

  private:
    bool send(const captured_line &line) {
        ++count_;
        sent_ = timer_get_ticks();
        is_gone_ = http_put_line(request_.socket, format(line)) < 0;
        return !is_gone_;
    }

    std::string format(const captured_line &line) {
        if (mode_ == text_mode::plain) return line.text + "\n";
        const std::int32_t offset = fs_get_utc_offset(line.time);
        if (mode_ == text_mode::timestamp)
            return time_text(std::int64_t{line.time} + offset, "%d/%m/%y|%H:%M:%S") +
                   str_printf("|%02d|%s\n", line.channel, without(line.text, "|").c_str());
        const std::string text = without(line.text, ",\"");
        fs_record_info picture;
        if (!find_picture(line, &picture))
            return str_printf("%d, %d, %s, %u, %d, %d, %d, %d\n", count_, line.channel,
                              text.c_str(), line.time, offset, line.channel, 0, 0);
        return str_printf(
            "%d, %d,%s, %u, %d, %.24s,%s, %d, %u, %u, %u\n", count_, line.channel, text.c_str(),
            line.time, offset,
            time_text(std::int64_t{picture.seconds} + offset, "%a %b %e %H:%M:%S %Y").c_str(),
            "exists", picture.camera + 1, picture.seconds, picture.milliseconds, picture.length);
    }

    bool find_picture(const captured_line &line, fs_record_info *picture) {
        constexpr std::uint32_t nearby = 10;
        if (reader_ == nullptr) reader_.reset(fs_open_read());
        const bool is_found =
            reader_ != nullptr &&
            fs_find_pic(reader_.get(), line.time, -1, line.channel, nullptr) >= 0 &&
            fs_get_record_info(reader_.get(), picture) == 0 &&
            picture->camera + 1 == line.channel && picture->seconds + nearby >= line.time &&
            picture->seconds <= line.time + nearby;
        if (!is_found) log_printf(LOG_DEBUG, "ADDTEXT: failed to find picture at %u\n", line.time);
        return is_found;
    }

    struct reader_end {
        void operator()(fs_read_control *reader) const { fs_close_read(reader); }
    };

    const http_request &request_;
    const realm_visit visit_;
    const std::vector<condition> conditions_;
    const int most_;
    text_mode mode_ = text_mode::plain;
    int count_ = 0;
    bool is_gone_ = false;
    std::uint32_t looked_ = timer_get_ticks();
    std::uint32_t sent_ = timer_get_ticks();
    mask64 channels_ = channels(); // they may change during a long search
    std::deque<captured_line> newest_;
    std::unique_ptr<fs_read_control, reader_end> reader_;
};

void display_text(const http_request &request) {
    const std::uint32_t time = asked_time(request.value("time"));
    const std::int64_t range = std::abs(std::strtoll(request.value("range").c_str(), nullptr, 10));
    constexpr std::int64_t last = 0x7fffffff;
    lister list(request);
    text_query query;
    query.from =
        static_cast<std::uint32_t>(std::max<std::int64_t>(time - std::min(range, last), 0));
    query.to = static_cast<std::uint32_t>(
        std::min(std::max<std::int64_t>(last, time), time + std::min(range, last)));
    query.words = request.value("text");
    log_printf(LOG_DEBUG, "ADDTEXT: search string = %s\n", loggable(query.words).c_str());
    const std::uint32_t begin = timer_get_ticks();
    if (http_send_header(request.socket, {.content_type = http_text_type("text/plain")}) < 0)
        return;
    const int partitions = text_search(query, list);
    list.finish();
    log_printf(LOG_DEBUG, "ADDTEXT: %d partititions searched in %.3f secs, %d matches found\n",
               partitions, timer_ticks_since(begin) / 1000.0, list.count());
}

} // namespace

void text_capture::add_page() {
    cgi_add("display_text.cgi", camera_kind::neither, display_text, arguments);
}
