// "display_text.cgi": captured lines around a time, with the pictures that belong to them.
#include "alarms/text/internal.h"
#include "alarms/text/listing.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "store/search/search.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <memory>

namespace {

constexpr cgi_argument arguments[] = {
    {"time", "0"},      {"range", "2147483647"},  {"listlength", ""},  {"cammask", "0"},
    {"text", ""},       {"textmask", "ffffffff"}, {"textmode", ""},    {"excepop1", "0"},
    {"excepval1", "0"}, {"excepstr1", ""},        {"excepjoin1", "0"}, {"excepop2", "0"},
    {"excepval2", "0"}, {"excepstr2", ""},        {"excepjoin2", "0"}, {"excepop3", "0"},
    {"excepval3", "0"}, {"excepstr3", ""},
};

// ---------------------------------------------------------------- what is asked for

// Seconds, or "31/12/2026|23:59:00" on the clocks on the wall.
std::uint32_t asked_time(const std::string &text) {
    std::tm local{};
    if (std::sscanf(text.c_str(), "%2d/%2d/%4d|%2d:%2d:%2d", &local.tm_mday, &local.tm_mon,
                    &local.tm_year, &local.tm_hour, &local.tm_min, &local.tm_sec) < 3)
        return static_cast<std::uint32_t>(std::strtoul(text.c_str(), nullptr, 10));
    local.tm_mon -= 1;
    local.tm_year += local.tm_year < 100 ? 100 : -1900;
    const std::int64_t seconds = timegm(&local);
    return static_cast<std::uint32_t>(std::max<std::int64_t>(
        seconds - fs_get_utc_offset(static_cast<std::uint32_t>(seconds)), 0));
}

// ---------------------------------------------------------------- lines of the answer

enum class text_mode { plain, timestamp, event };

std::string without(std::string text, std::string_view characters) {
    std::ranges::replace_if(
        text, [&](char each) { return characters.find(each) != characters.npos; }, ' ');
    return text;
}

class lister final : public text_listing {
  public:
    lister(const http_request &request, int most)
        : text_listing(request, most), socket_(request.socket) {
        const std::string mode = str_lower_copy(request.value("textmode"));
        mode_ = mode == "event"       ? text_mode::event
                : mode == "timestamp" ? text_mode::timestamp
                                      : text_mode::plain;
    }

  private:
    bool show(const captured_line &line) override {
        return http_put_line(socket_, format(line)) >= 0;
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
            return str_printf("%d, %d, %s, %u, %d, %d, %d, %d\n", count(), line.channel,
                              text.c_str(), line.time, offset, line.channel, 0, 0);
        return str_printf(
            "%d, %d,%s, %u, %d, %.24s,%s, %d, %u, %u, %u\n", count(), line.channel, text.c_str(),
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

    int socket_;
    text_mode mode_ = text_mode::plain;
    std::unique_ptr<fs_read_control, reader_end> reader_;
};

// Of a time that was asked for each line counts. All that there is would be the whole store.
int most_lines(const http_request &request, bool has_range) {
    constexpr int usual = 100;
    if (!request.value("listlength").empty()) return request.number("listlength");
    return has_range ? std::numeric_limits<int>::max() : usual;
}

void display_text(const http_request &request) {
    const std::uint32_t time = asked_time(request.value("time"));
    constexpr std::int64_t no_limit = 0x7fffffff; // what pages send for all that there is
    constexpr std::int64_t last = ~std::uint32_t{0};
    std::int64_t range = std::abs(std::clamp<std::int64_t>(
        std::strtoll(request.value("range").c_str(), nullptr, 10), -no_limit, no_limit));
    const bool has_range = range != no_limit;
    if (!has_range) range = last;
    if (http_send_header(request.socket, {.content_type = http_text_type("text/plain")}) < 0)
        return;
    lister lines(request, most_lines(request, has_range));
    lines.list(static_cast<std::uint32_t>(std::max<std::int64_t>(time - range, 0)),
               static_cast<std::uint32_t>(std::min(last, time + range)));
    if (lines.count() == 0) http_put_line(request.socket, "No text found\n");
}

} // namespace

void text_capture::add_page() {
    cgi_add("display_text.cgi", camera_kind::neither, display_text, arguments);
}
