/*
 * Answers "activity.cgi" from the recordings. The stored pictures are walked from the asked time
 * on, forwards or backwards; the activity cells in each picture's text pass through the masks into
 * the periods, and the changes that come out become rows of JavaScript, HTML or CSV. The head of
 * the answer goes out before the store is opened, so a search that can't begin ends as an
 * "ACT_NONE" row and not as an HTTP error.
 */
#include "web/motion/motion.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/release/release.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/index/index.h"
#include "store/search/search.h"
#include "web/http/http.h"
#include "web/motion/periods.h"

#include <cstdlib>
#include <limits>
#include <memory>
#include <utility>
#include <vector>

namespace {

constexpr std::size_t enough_for_text = 16384; // of a record: the header and the comment

// Without a "state" only beginnings are listed, and the range given here is the one that
// list_activity takes for no limit.
constexpr cgi_argument arguments[] = {
    {"time", "0"},
    {"range", "2147483647"},
    {"format", "js"},
    {"listlength", "100"},
    {"cammask", "000000000000FFFF"},
    {"actmask", ""},
    {"dwell", "5"},
    {"state", "ON"},
    {"seq", ""}, // where a realm allows some
};

using read_handle = std::unique_ptr<fs_read_control, released_by<fs_close_read>>;

class answer {
  public:
    explicit answer(const http_request &request)
        : socket_(request.socket), most_(static_cast<std::size_t>(request.number("listlength"))) {
        const std::string format = str_lower_copy(request.value("format"));
        is_html_ = format.find("html") != format.npos;
        is_csv_ = format.find("csv") != format.npos;
        // "on" lists beginnings and "off" ends; another word, such as "both", lists the two.
        const std::string state = str_lower_copy(request.value("state"));
        shows_begins_ = state != "off";
        shows_ends_ = state != "on";
    }

    void begin() const {
        const char *const type = is_html_ ? "text/html" : "text/plain";
        http_send_header(socket_, {.content_type = http_text_type(type)});
        if (is_csv_) return;
        if (is_html_) http_put_line(socket_, "<html>\n<head>\n<script type=\"text/javascript\">\n");
        http_put_line(socket_, "var Act_ON = \"Act_ON\", Act_OFF = \"Act_OFF\", "
                               "ACT_NONE = \"ACT_NONE\";\n"
                               "function activity_event(camera, state, time, offset) {\n"
                               "\tthis.camera = camera\n\tthis.state = state\n"
                               "\tthis.time = time\n\tthis.offset = offset\n\treturn this\n}\n"
                               "function activity_list() {\n");
    }
    // Where little moves, much is read between two lines.
    bool is_awaited() const { return !sock_has_left(socket_, timer_ticks_since(sent_)); }
    // False when the list is full, or nobody reads it.
    bool add(const motion::change &event, int utc_offset) {
        // A change that nobody asked for takes no row number and doesn't stop the search.
        if (!(event.begins ? shows_begins_ : shows_ends_)) return true;
        const int camera = static_cast<int>(event.camera) + 1;
        // The row goes out before the count is compared: with a listlength of 1, row 0 is written,
        // count_ becomes 1, and 1 < 1 ends the search.
        return write(camera, event.begins ? "Act_ON" : "Act_OFF", event.time, utc_offset) &&
               count_ < most_;
    }
    void end() {
        // Has to come before the length is told, since write raises count_: a list without events
        // has a length of 1.
        if (count_ == 0) write(0, "ACT_NONE", 0, 0);
        if (is_csv_) return;
        http_printf(socket_, "\tthis.length = %d\n\treturn this\n}\n", static_cast<int>(count_));
        if (is_html_) http_put_line(socket_, "</script>\n</head>\n<body></body>\n</html>\n");
    }

  private:
    bool write(int camera, const char *state, std::uint32_t time, int offset) {
        // Starts the waiting time of is_awaited anew.
        sent_ = timer_get_ticks();
        const char *const format = is_csv_ ? "%d, %d, %.32s, %u, %d\n"
                                           : "\tthis[%d] = new activity_event(%d, %.32s, %u, %d)\n";
        return http_printf(socket_, format, static_cast<int>(count_++), camera, state, time,
                           offset) == 0;
    }

    int socket_;
    std::size_t most_;
    std::size_t count_ = 0;
    std::uint32_t sent_ = timer_get_ticks();
    bool is_html_;
    bool is_csv_;
    bool shows_begins_;
    bool shows_ends_;
};

// A picture's header and text; false at the end of the recordings, or when nobody waits for it.
bool read_next(fs_read_control *control, std::span<std::uint8_t> head, mask64 cameras,
               int direction, const answer &list) {
    while (list.is_awaited()) {
        std::size_t length = 0;
        switch (fs_find_read_seq(control, head, cameras, direction, {.beyond_present = true},
                                 &length)) {
        case FS_READ_OK:
        // A cut record will do, as only the header and the text are used.
        case FS_READ_TRUNCATED: return true;
        // Such a record doesn't end the list: the loop asks again while the client is there.
        case FS_READ_CORRUPT:
        case FS_READ_LIMIT: break;
        default: return false;
        }
    }
    return false;
}

mask64 wanted_cameras(const http_request &request) {
    // A "seq" replaces "cammask" altogether. "0" counts as given, too: it leaves no camera, and
    // list_activity returns at once.
    const std::string &allowed = request.value("seq");
    return mask64_from_hex(allowed.empty() ? request.value("cammask") : allowed);
}

void list_activity(const http_request &request, answer &list) {
    const read_handle control(fs_open_read());
    const mask64 cameras = wanted_cameras(request);
    if (control == nullptr || cameras == 0) return;
    // Times from 2147483648 on don't fit into an int, so this one isn't read with number().
    const auto start =
        static_cast<std::uint32_t>(std::strtoul(request.value("time").c_str(), nullptr, 10));
    const int range = request.number("range");
    const int direction = range < 0 ? -1 : 1;
    // What pages send for all that there is.
    const bool has_no_limit = range == std::numeric_limits<int>::max();
    rec_domain domain = fs_find_domain(cameras, start);
    if (fs_find_pic(control.get(), start, -1, 0, &domain) < 0) return;

    const motion::masks masks(request.value("actmask"));
    // Rows from here on aren't looked at by masks::moves.
    const std::size_t rows = hw_config.ntsc ? 14 : 16;
    motion::periods periods(request.number("dwell"));
    std::vector<motion::change> changes;
    std::vector<std::uint8_t> head(enough_for_text);
    int utc_offset = 0;
    bool goes_on = true;
    int step = 0; // the picture that was found, then those behind it
    // The first call passes 0, for the picture that fs_find_pic has found, and the later ones 1 or
    // -1.
    while (goes_on &&
           read_next(control.get(), head, cameras, std::exchange(step, direction), list)) {
        const pic_struct picture = pic_header_load(std::span(head).first<pic_header_size>());
        const auto time = picture.time;
        // Counted along the way that is walked: backwards from 1000, a picture of 990 has the
        // distance (990 - 1000) * -1 = 10. In 64 bits, as the difference of two unsigned times
        // would wrap.
        const std::int64_t distance = (std::int64_t{time} - start) * direction;
        // Without the second condition a search from 0 would end at 2147483647, before the latest
        // times that 32 bits hold.
        if (distance > std::abs(std::int64_t{range}) && !has_no_limit) break;
        // Pictures on the wrong side of the start are passed over and don't end the walk. The
        // camera's range is checked before 1 is taken off and it becomes an index.
        if (distance < 0 || picture.camera < 1 || picture.camera > most_cameras) continue;
        const auto camera = static_cast<unsigned>(picture.camera - 1);
        if (!mask64_test_bit(cameras, camera)) continue; // the first one may be of any
        // The length comes from the record: a negative one becomes 0, and a long one is cut to
        // what `head` holds behind the header.
        const auto text = std::min(static_cast<std::size_t>(std::max(picture.comment_length, 0)),
                                   head.size() - pic_header_size);
        const idx_entry entry =
            idx_make({.comment_length = static_cast<std::uint32_t>(text)}, head, 0);
        // Minutes in the picture, seconds in the answer: 60 becomes 3600.
        utc_offset = picture.utc_offset * 60;
        changes.clear();
        periods.take(camera, time, masks.moves(camera, entry.activity, rows), changes);
        // Once add has returned false, the rest is dropped and not written behind a full list.
        for (const motion::change &each : changes) goes_on = goes_on && list.add(each, utc_offset);
    }
    // Periods that are still open when the walk ends get their end here, with the offset of the
    // last picture that was evaluated.
    changes.clear();
    periods.end(changes);
    for (const motion::change &each : changes) goes_on = goes_on && list.add(each, utc_offset);
}

void activity_cgi(const http_request &request) {
    answer list(request);
    list.begin();
    list_activity(request, list);
    list.end();
}

} // namespace

void activity_cgi_add() {
    cgi_add("activity.cgi", camera_kind::replay, activity_cgi, arguments);
}
