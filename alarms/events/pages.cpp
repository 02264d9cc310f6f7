// "events.cgi" lists events for browsers and programs, "eventadd.cgi" and "eventmod.cgi" change
// them, "eventdebug.cgi" looks for those that can't be read.
#include "alarms/events/database.h"

#include "alarms/text/listing.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/record/record.h"
#include "store/search/search.h"
#include "sysvars/core/core.h"
#include "web/http/http.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr std::int64_t no_limit = 0x7fffffff; // what pages send for "until now"
constexpr std::uint32_t last_time = ~std::uint32_t{0};
constexpr std::size_t longest_name = 32;
constexpr std::size_t longest_text = 24;

std::int64_t number_of(const http_request &request, const char *name) {
    return std::strtoll(request.value(name).c_str(), nullptr, 10);
}
std::uint32_t word_of(const http_request &request, const char *name) {
    return static_cast<std::uint32_t>(number_of(request, name));
}
std::uint32_t hex_of(const http_request &request, const char *name) {
    return static_cast<std::uint32_t>(std::strtoul(request.value(name).c_str(), nullptr, 16));
}

// ---------------------------------------------------------------- which events

class event_filter {
  public:
    explicit event_filter(const http_request &request)
        : cameras_(mask64_from_hex(request.value("cammask"))),
          motion_(mask64_from_hex(request.value("vmdmask"))),
          keys_(mask64_from_hex(request.value("keymask"))), zones_(hex_of(request, "almmask")),
          gps_(hex_of(request, "gpsmask")), system_(hex_of(request, "sysmask")),
          user_(hex_of(request, "usermask")), security_(hex_of(request, "secmask")),
          own_(realm_visit(request.realm, request.user).cameras(camera_kind::replay)),
          with_no_camera_(number_of(request, "report_no_cam") != 0), id_(number_of(request, "id")) {
    }

    bool accepts(const stored_event &stored) const {
        const db_event &event = stored.event;
        const auto is_of = [&](std::uint32_t type, mask64 mask, std::int64_t number) {
            if (mask == 0 || (with_no_camera_ && event.camera == 0)) return true;
            return (type == 0 || (event.type & type) != 0) && number >= 1 && number <= 64 &&
                   mask64_test_bit(mask, static_cast<unsigned>(number - 1));
        };
        const auto has = [&](std::uint32_t mask, std::uint32_t types) {
            return mask == 0 || (event.type & types) != 0;
        };
        // What a till wrote belongs to the pictures of its camera; alarms are for every guard.
        const bool is_hidden = (event.type & EVENT_KEYWORD) != 0 && event.camera >= 1 &&
                               event.camera <= 64 && !mask64_test_bit(own_, event.camera - 1);
        return !stored.is_expired && !is_hidden && is_of(0, cameras_, event.camera) &&
               is_of(EVENT_ZONE_ALARM, zones_, event.sub_number) &&
               is_of(EVENT_VMD, motion_, event.camera) &&
               is_of(EVENT_KEYWORD, keys_, event.camera) && has(gps_, EVENT_GPS) &&
               has(system_, EVENT_SYSTEM) &&
               has(user_, EVENT_USER_ALARM | EVENT_VIDEO | EVENT_STILL) &&
               has(security_, EVENT_SECURITY) &&
               (id_ < 0 ||
                static_cast<std::uint32_t>(stored.id) == static_cast<std::uint32_t>(id_));
    }

  private:
    mask64 cameras_, motion_, keys_, zones_;
    std::uint32_t gps_, system_, user_, security_;
    mask64 own_; // that the user may replay
    bool with_no_camera_;
    std::int64_t id_;
};

event_query window_of(const http_request &request, bool newest_first) {
    const std::int64_t time = std::clamp<std::int64_t>(number_of(request, "time"), 0, last_time);
    const std::int64_t range = std::clamp<std::int64_t>(number_of(request, "range"), 0, last_time);
    const auto bounded = [](std::int64_t seconds) {
        return seconds >= no_limit ? last_time
                                   : static_cast<std::uint32_t>(std::max<std::int64_t>(seconds, 0));
    };
    if (!newest_first)
        return {.from = static_cast<std::uint32_t>(time), .to = bounded(time + range)};
    const std::int64_t end = time == 0 ? no_limit : time;
    return {.from = static_cast<std::uint32_t>(std::clamp<std::int64_t>(end - range, 0, last_time)),
            .to = bounded(end),
            .newest_first = true};
}

// ---------------------------------------------------------------- how they are shown

constexpr const char *script_begin =
    "events = new event_array()\n"
    "function event(cam, alm, julian, offset, file, ondisk, index, duration, pre_alarm, archive, "
    "entry_status, alm_type )\n{\n"
    "\tthis.cam = cam\n\tthis.alm = alm\n\tthis.julian = julian\n\tthis.offset = offset\n"
    "\tthis.file = file\n\tthis.ondisk = ondisk\n\tthis.index = index\n"
    "\tthis.duration = duration\n\tthis.pre_alarm = pre_alarm\n\tthis.archive = archive\n"
    "\tthis.entry_status = entry_status\n\tthis.alm_type = alm_type\n}\n"
    "function event_array()\n{\n\tthis.length = 0;\n";

// `recorded`: the cameras that the store has.
bool has_video(const db_event &event, mask64 recorded) {
    const unsigned index = event.camera - 1;
    if (event.camera != 0 && (index >= 64 || !mask64_test_bit(recorded, index))) return false;
    rec_domain domain = REC_DOMAIN_ALL;
    int realm = 0;
    int file = 0;
    const int found = fs_find_by_sorted_time_and_camera(
        static_cast<int>(event.camera), &domain, event.time, &realm, &file, nullptr, true, false);
    if (found > 0 || found == FS_READ_NOTHING) return found > 0; // the newest partition grows
    // Before the oldest partition, and between those that are protected, others were overwritten.
    constexpr std::uint32_t around = 10; // seconds by which pictures may begin late
    vid_index_entry entry;
    return fs_get_partition({realm, file}, &entry) &&
           entry.start_time <= std::uint64_t{event.time} + event.post_seconds + around &&
           (entry.is_open() ||
            std::uint64_t{entry.end_time} + event.pre_seconds + around >= event.time);
}

class event_page {
  public:
    explicit event_page(const http_request &request) : socket_(request.socket) {
        const std::string format = str_lower_copy(request.value("format"));
        is_csv_ = format == "csv";
        is_html_ = format == "html";
    }

    void begin() {
        http_send_header(socket_,
                         {.content_type = http_text_type(is_html_ ? "text/html" : "text/plain")});
        if (is_html_) text_ = "<html>\n<head>\n\t<script language=\"Javascript\">\n";
        if (!is_csv_) text_ += script_begin;
    }
    // False when nobody reads it any more.
    bool add(const stored_event &stored) {
        ++count_;
        add_line(count_, stored, has_video(stored.event, recorded_));
        return text_.size() < enough_ || send();
    }
    void end() {
        if (count_ == 0) add_line(0, nothing_found(), false);
        if (!is_csv_) text_ += str_printf("\tthis.length = %d\n\treturn this\n}\n", count_ + 1);
        if (is_html_)
            text_ += "\t</script>\n</head>\n<body onLoad=\"parent.control.ProcessEvents();\">\n"
                     "&nbsp;\n</body>\n</html>\n";
        send();
    }

  private:
    static constexpr std::size_t enough_ = 32768;
    const mask64 recorded_ = fs_recorded_cameras();

    static stored_event nothing_found() {
        stored_event none;
        none.id = 1;
        none.event.time = timer_wall_seconds();
        none.event.utc_offset = sys_utc_offset();
        none.event.name = "No matching records";
        none.event.text = std::string(24, ' ');
        none.event.type = EVENT_SYSTEM;
        none.event.status = EVENT_PENDING;
        return none;
    }
    // Neither a script's text nor a line's field can be left by what is in them.
    std::string shown(const std::string &text) const {
        std::string result(text == std::string(24, ' ') ? text : str_trim_right_set(text, " "));
        if (!is_csv_) return script_text(result);
        std::ranges::replace_if(
            result, [](char c) { return c == ',' || c == '\r' || c == '\n'; }, ' ');
        return result;
    }
    void add_line(int number, const stored_event &stored, bool is_there) {
        const db_event &event = stored.event;
        const char *const video =
            is_csv_ ? (is_there ? "exists" : "overwitten") : (is_there ? "true" : "false");
        const char *const format =
            is_csv_ ? "%d, %u, %s, %u, %d, %s,%s" : "\tthis[%d] = new event(%u, %s, %u, %d, %s, %s";
        text_ += str_printf(format, number, event.camera, shown(event.name).c_str(), event.time,
                            event.utc_offset, shown(event.text).c_str(), video);
        text_ += str_printf(", %u, %u, %u, %u, %u, %u", static_cast<std::uint32_t>(stored.id),
                            event.pre_seconds + event.post_seconds, event.pre_seconds,
                            event.archive, event.status, event.type);
        text_ += is_csv_ ? "\n" : ")\n";
    }
    bool send() {
        const bool is_read = http_put_line(socket_, text_) >= 0;
        text_.clear();
        return is_read;
    }

    int socket_;
    bool is_csv_ = false, is_html_ = false;
    int count_ = 0;
    std::string text_;
};

// ---------------------------------------------------------------- events.cgi

constexpr cgi_argument list_arguments[] = {
    {"time", "0"},          {"range", "2147483647"}, {"format", "js"},      {"listlength", "100"},
    {"cammask", "0"},       {"almmask", "0"},        {"vmdmask", "0"},      {"gpsmask", "0"},
    {"sysmask", "0"},       {"usermask", "0"},       {"secmask", "0"},      {"text", ""},
    {"report_no_cam", "0"}, {"textmask", "3ffff"},   {"textmode", "event"}, {"keymask", "0"},
    {"keepalive", "0"},     {"excepop1", "0"},       {"excepval1", "0"},    {"excepstr1", ""},
    {"excepjoin1", "0"},    {"excepop2", "0"},       {"excepval2", "0"},    {"excepstr2", ""},
    {"excepjoin2", "0"},    {"excepop3", "0"},       {"excepval3", "0"},    {"excepstr3", ""},
    {"id", "-1"},
};

// In the order of the query.
std::vector<stored_event> find_matches(const event_filter &filter, event_query query,
                                       std::size_t most) {
    std::vector<stored_event> found;
    while (found.size() < most) {
        auto events =
            dbase_read_events(query, std::max<std::size_t>(std::min<std::size_t>(most, 1024), 64));
        if (events.empty()) break;
        query.behind = events.back().id;
        for (stored_event &each : events)
            if (found.size() < most && filter.accepts(each)) found.push_back(std::move(each));
    }
    return found;
}

constexpr std::size_t part = 1024; // of a list, so that its length doesn't matter to the memory

void list_from_start(event_page &page, const event_filter &filter, event_query query,
                     std::size_t most) {
    for (std::size_t shown = 0; shown < most;) {
        const auto events = find_matches(filter, query, std::min(most - shown, part));
        for (const stored_event &each : events)
            if (!page.add(each)) return;
        if (events.empty()) return;
        shown += events.size();
        query.behind = events.back().id;
    }
}

// Goes back to the first of them, and lists them from there.
void list_newest(event_page &page, const event_filter &filter, event_query query,
                 std::size_t most) {
    std::size_t count = 0;
    while (count < most) {
        const auto events = find_matches(filter, query, std::min(most - count, part));
        if (events.empty()) break;
        count += events.size();
        query.behind = events.back().id;
    }
    if (count == 0) return;
    --query.behind;
    query.newest_first = false;
    list_from_start(page, filter, query, count);
}

// What tills and the like wrote, in the form of events.
class text_events final : public text_listing {
  public:
    text_events(const http_request &request, event_page &page)
        : text_listing(request, request.number("listlength")), page_(page) {}

  private:
    bool show(const captured_line &line) override {
        stored_event event;
        event.event.camera = static_cast<std::uint32_t>(line.channel);
        event.event.time = line.time;
        event.event.utc_offset = fs_get_utc_offset(line.time);
        const std::string_view text = line.text;
        event.event.name = utf8_cut(text, longest_name);
        event.event.text = utf8_cut(text.substr(event.event.name.size()), longest_text);
        event.event.status = EVENT_CLOSED;
        return page_.add(event);
    }
    event_page &page_;
};

void list_text(const http_request &request, const event_query &window) {
    event_page page(request);
    page.begin();
    text_events(request, page).list(window.from, window.to);
    page.end();
}

void list_events(const http_request &request) {
    if (!request.value("text").empty() || str_lower_copy(request.value("textmode")) != "event")
        return list_text(request, window_of(request, number_of(request, "listlength") < 0));
    const std::int64_t length = number_of(request, "listlength");
    const event_filter filter(request);
    const event_query query = window_of(request, length < 0);
    event_page page(request);
    page.begin();
    const auto most = static_cast<std::size_t>(std::abs(std::clamp(length, -no_limit, no_limit)));
    if (length < 0)
        list_newest(page, filter, query, most);
    else
        list_from_start(page, filter, query, most);
    page.end();
}

// ---------------------------------------------------------------- changes

constexpr cgi_argument add_arguments[] = {
    {"event_name", "CGI Event Add"},
    {"start_time", "2147483647"},
    {"duration", "1"},
    {"offset", "0"},
    {"camera", "0"},
    {"type", "128"},
    {"archive", "0"},
    {"skip", "0"},
};
constexpr cgi_argument change_arguments[] = {
    {"event_name", "CGI Event Rename"},
    {"event_id", "0"},
    {"event_type", "0"},
    {"offset", "-1"},
    {"skip", "0"},
};

constexpr const char *page_begin = "<html>\n<head>\n<body>\n";
constexpr const char *page_end = "</body>\n";

void skip_if_wanted(const http_request &request) {
    if (number_of(request, "skip") == 0) return;
    log_printf(LOG_DEBUG, "DBASE_CGI: skipping to next write file.\n");
    record_move_to_next_write_partition(1);
    log_printf(LOG_DEBUG, "DBASE_CGI: skipped to next write file OK.\n");
}

void add_event(const http_request &request) {
    db_event event;
    event.name = utf8_cut(request.value("event_name"), longest_name);
    event.time = word_of(request, "start_time");
    event.post_seconds = word_of(request, "duration");
    event.utc_offset = static_cast<std::int32_t>(number_of(request, "offset"));
    if (event.time == no_limit) { // of this moment
        event.time = timer_wall_seconds();
        event.utc_offset = sys_utc_offset();
    }
    event.camera = word_of(request, "camera");
    event.type = word_of(request, "type");
    event.archive = word_of(request, "archive");
    event.status = EVENT_CLOSED;
    if (dbase_add_event(event) == 0)
        return void(http_send_response_code(request.socket, HTTP_UNAVAILABLE));
    skip_if_wanted(request);
    std::string text = page_begin + str_printf("\t[%s]\n", html_escape(event.name).c_str());
    text += str_printf("\ttime = %u\n\tduration = %u\n\toffset = %d\n", event.time,
                       event.post_seconds, event.utc_offset);
    text += str_printf("\tcamera = %u\n\ttype = %u\n\tarchive = %u\n", event.camera, event.type,
                       event.archive);
    http_respond(request.socket, http_text_type("text/html"), text + page_end);
}

void change_event(const http_request &request) {
    const std::uint32_t id = word_of(request, "event_id");
    const std::int64_t offset = number_of(request, "offset");
    db_event event;
    event.name = utf8_cut(request.value("event_name"), longest_name);
    event.type = word_of(request, "event_type");
    event.utc_offset = static_cast<std::int32_t>(offset);
    log_printf(LOG_DEBUG, "DBASE_CGI: modify event_id %u, new name = [%s]\n", id,
               event.name.c_str());
    if (dbase_update_event(id, event, offset >= 0) < 0) {
        stored_event found;
        if (id == 0 || dbase_read_event(id, &found) == 0)
            return void(http_send_not_found(request.socket, "There is no such event."));
        return void(http_send_response_code(request.socket, HTTP_UNAVAILABLE));
    }
    skip_if_wanted(request);
    http_respond(request.socket, http_text_type("text/html"),
                 page_begin +
                     str_printf("\t[%s]\n\tevent id = %u\n", html_escape(event.name).c_str(), id) +
                     page_end);
}

// ---------------------------------------------------------------- eventdebug.cgi

constexpr cgi_argument debug_arguments[] = {{"record", "-1"}};

void check_events(const http_request &request) {
    log_printf(LOG_DEBUG, "DBASE_CGI: *** Debugging Database, this may take a while. ***\n");
    http_send_header(request.socket, {.content_type = http_text_type("text/html")});
    std::string text =
        page_begin + str_printf("dbase_total_events = %u<br>\n", dbase_set.total.load());
    std::uint32_t place = 0;
    int errors = 0;
    std::int64_t first = -1;
    for (bool is_done = false; !is_done;) {
        {
            const auto database = the_database().lock();
            event_ring *const ring = database->open();
            const std::uint32_t count = ring != nullptr ? ring->count() : 0;
            for (std::uint32_t end = std::min(count, place + 4096); place < end; ++place) {
                if (ring->at(place)) continue;
                text += str_printf("record %u handle BAD<br>\n", place);
                if (errors++ == 0) first = place;
            }
            is_done = place >= count;
        }
        if (http_put_line(request.socket, text) < 0) return;
        text.clear();
    }
    text = str_printf(
        "checked %u/%u entries, encountered %d errors, first error on record #%lld<br>\n", place,
        dbase_set.total.load(), errors, static_cast<long long>(first));
    http_put_line(request.socket, text + page_end);
    log_printf(LOG_DEBUG, "DBASE_CGI: *** Debugging Database, finished! ***\n");
}

} // namespace

void pages_start() {
    cgi_add("events.cgi", camera_kind::neither, list_events, list_arguments);
    cgi_add("eventadd.cgi", camera_kind::neither, add_event, add_arguments);
    cgi_add("eventmod.cgi", camera_kind::neither, change_event, change_arguments);
    cgi_add("eventdebug.cgi", camera_kind::neither, check_events, debug_arguments);
}
