// "vparts.cgi": lists the partitions of a time with what they hold, protects them, or resets the
// store.
#include "web/storeinfo/partitions.h"

#include "pictures/watermark/watermark.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/protect/protect.h"
#include "store/realms/realms.h"
#include "web/http/http.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <limits>

namespace {

// Numbers may have blanks in front; what is too large is the largest.
std::int64_t number_of(const http_request &request, const char *name) {
    // Text without digits gives 0 and "12x" gives 12. Callers get no sign of an error, so they
    // clamp what they take.
    const std::string &text = request.value(name);
    return std::strtoll(text.c_str(), nullptr, 10);
}

struct time_window {
    std::uint32_t start = 0;
    std::uint32_t end = 0;
};
// "time" is the start and "range" a length in seconds: 100 and 50 give 100 to 150. Both are
// limited to 32 bits before they are added in 64, so the sum can't overflow, and the end is cut to
// the last second that 32 bits can hold. A negative range counts as 0, which makes start and end
// the same.
time_window window_of(const http_request &request) {
    constexpr std::int64_t last = std::numeric_limits<std::uint32_t>::max();
    const std::int64_t start = std::clamp<std::int64_t>(number_of(request, "time"), 0, last);
    constexpr std::int64_t no_limit = 0x7fffffff; // what pages send for all that there is
    const std::int64_t wanted = number_of(request, "range");
    const std::int64_t range = wanted < no_limit ? std::max<std::int64_t>(wanted, 0) : last;
    return {static_cast<std::uint32_t>(start),
            static_cast<std::uint32_t>(std::min(start + range, last))};
}

// ---------------------------------------------------------------- which partitions

enum class wanted { all, with_protection, without_protection };
// `protection` is applied first; `only_earliest` then cuts down what is left. `both` has an effect
// only together with `only_earliest`.
struct partition_filter {
    std::string_view name;
    wanted protection;
    bool only_earliest;
    bool both; // the earliest of each
};
// The first entry must remain the one that changes nothing: choose() falls back on it for names
// that aren't here.
constexpr partition_filter filters[] = {
    {"none", wanted::all, false, false},
    {"earliest_ever", wanted::all, true, false},
    {"earliest_prot", wanted::with_protection, true, false},
    {"earliest_non_prot", wanted::without_protection, true, false},
    {"earliest_both", wanted::all, true, true},
    {"protected", wanted::with_protection, false, false},
    {"non_protected", wanted::without_protection, false, false},
};

// Takes the front of the list for the earliest, so the list has to come in order of time. With two
// protected partitions followed by an unprotected one, "earliest_both" returns the first and the
// third.
std::vector<fs_partition_record> apply(std::vector<fs_partition_record> list,
                                       const partition_filter &filter) {
    // Read once, so that no partition changes sides while the list is being sorted out.
    const std::uint32_t now = timer_wall_seconds();
    const auto is_protected = [&](const fs_partition_record &each) {
        return each.entry.is_protected(now);
    };
    if (filter.protection != wanted::all)
        std::erase_if(list, [&](const fs_partition_record &each) {
            // For "non_protected" the right side is false, so the protected ones differ from it
            // and are erased.
            return is_protected(each) != (filter.protection == wanted::with_protection);
        });
    // The check for an empty list also guards the front() below.
    if (!filter.only_earliest || list.empty()) return list;
    std::vector<fs_partition_record> earliest{list.front()};
    if (filter.both) {
        // The first one whose protection differs from that of the front. If all are alike, the
        // result has one entry.
        const auto other = std::ranges::find_if(list, [&](const fs_partition_record &each) {
            return is_protected(each) != is_protected(list.front());
        });
        if (other != list.end()) earliest.push_back(*other);
    }
    return earliest;
}

// `is_shown` asks for a further column with the number of the domain.
struct domain_choice {
    rec_domain domain = REC_DOMAIN_ALL;
    bool is_shown = false;
};
// Unknown text, such as the default "any", means all domains without the column; "show_domain" and
// "0" mean all domains with it.
domain_choice domain_of(const std::string &text) {
    if (text == "primary" || text == "1") return {REC_DOMAIN_PRIMARY, false};
    if (text == "secondary" || text == "2") return {REC_DOMAIN_SECONDARY, false};
    return {REC_DOMAIN_ALL, text == "show_domain" || text == "0"};
}

// Filters first and shortens afterwards, so "listlength" counts partitions that passed the filter.
// 0 or less means no limit.
std::vector<fs_partition_record> choose(const http_request &request, rec_domain domain) {
    const time_window window = window_of(request);
    const std::string &name = request.value("filter");
    const auto filter = std::ranges::find(filters, name, &partition_filter::name);
    auto list = apply(fs_find_partitions(domain, window.start, window.end),
                      filter != std::end(filters) ? *filter : filters[0]);
    const auto most =
        static_cast<std::size_t>(std::max<std::int64_t>(number_of(request, "listlength"), 0));
    // Keeps those at the front of the list.
    if (most != 0 && list.size() > most) list.resize(most);
    return list;
}

// ---------------------------------------------------------------- how they are shown

// "\mdd0\video" and "DIR00000\VID00003.PAR".
struct shown_path {
    std::string realm;
    std::string file;
};
// Splits before the last "\DIR". The backslash there belongs to neither part, since the file's
// text starts one character later. Both parts are empty when the path has no such folder.
shown_path path_of(fs_partition_id id) {
    std::string path = fs_partition_path(id);
    std::ranges::replace(path, '/', '\\');
    const std::size_t folder = path.rfind("\\DIR");
    if (folder == path.npos) return {};
    return {path.substr(0, folder), path.substr(folder + 1)};
}

// The file's mark over every `step`th byte, in hexadecimal digits.
std::string watermark_of(fs_partition_id id, int step) {
    watermark digest{};
    if (watermark_hash_file(fs_partition_path(id).c_str(), step, &digest) != 0) return {};
    std::string text;
    for (const std::uint8_t byte : digest) text += uint_to_hex_str(byte, 2);
    return text;
}

// Made once for a request and used for the head and the lines alike, so that the constructor's
// parameters match the arguments of each entry.
struct list_style {
    bool is_script;
    bool has_long_paths;
    bool shows_domain;
    bool has_watermark;
};

// A backslash begins an escape in a script's text.
std::string quoted(const std::string &text) {
    std::string result = "\"";
    for (const char c : text) result += c == '\\' ? std::string(2, c) : std::string(1, c);
    return result + "\"";
}

// `number` is the place in the list, from 0, and in a script the index in the array. `step`
// matters only when marks are wanted.
std::string line_of(const fs_partition_record &each, int number, int step,
                    const list_style &style) {
    const shown_path path = path_of(each.id);
    const vid_index_entry &entry = each.entry;
    // Values up to VID_RESERVED are states rather than times, and are shown as 0.
    const std::uint32_t expiry = entry.expiry_time > VID_RESERVED ? entry.expiry_time : 0;
    std::array<char, 160> figures{};
    // Four numbers of at most ten digits, their separators and the mask of 18 characters come to
    // 66, well within the array. New figures have to be counted in.
    std::snprintf(figures.data(), figures.size(), "%u, %u, %u, %u, 0x%016llX", entry.start_time,
                  entry.end_time, expiry, entry.entries,
                  static_cast<unsigned long long>(entry.cam_mask));
    const std::string domain = std::to_string(rec_domain_number(fs_partition_domain(each.id)));
    const std::string mark = style.has_watermark ? watermark_of(each.id, step) : "";
    // A script's entry has the mark even when it isn't wanted, as "", because the constructor has
    // that parameter in every style. The plain line leaves the column out instead.
    if (style.is_script) {
        const std::string realm = style.has_long_paths ? quoted(path.realm) + ", " : "";
        return "\tthis[" + std::to_string(number) + "] = new partition_data_entry(" + realm +
               quoted(path.file) + ", " + figures.data() + ", \"" + mark + "\"" +
               (style.shows_domain ? ", " + domain : "") + " );\r\n";
    }
    // The long style puts the numbers of realm and file first and joins the path into one column;
    // the short one gives realm and file name a column each.
    const std::string place = style.has_long_paths ? std::to_string(each.id.realm) + ", " +
                                                         std::to_string(each.id.file) + ", " +
                                                         path.realm + "\\" + path.file
                                                   : path.realm + ", " + path.file;
    return std::to_string(number) + ", " + place + ", " + figures.data() +
           (style.has_watermark ? ", " + mark : "") + (style.shows_domain ? ", " + domain : "") +
           "\r\n";
}

// One list of names makes both the parameters and the assignments, so these can't drift apart. Its
// order has to be that in which line_of writes the values: the realm's path in front, the domain
// at the end.
std::string script_head(const list_style &style) {
    std::string fields = "filename, start_time, end_time, expiry_time, n_entries, cam_mask, "
                         "watermark";
    if (style.has_long_paths) fields = "realm_path, " + fields;
    if (style.shows_domain) fields += ", domain";
    std::string text = "function partition_data_entry(" + fields + ")\r\n{\r\n";
    for (std::size_t at = 0; at < fields.size();) {
        // Without a further ", " find returns npos, which std::min turns into the end of the text;
        // `at` then lands beyond it and the loop stops. For "filename, start_time" the first end
        // is 8 and the next field begins at 10.
        const std::size_t end = std::min(fields.find(", ", at), fields.size());
        const std::string field = fields.substr(at, end - at);
        text += "\tthis." + field + " = " + field + ";\r\n";
        at = end + 2;
    }
    // Leaves the body of partition_data_array open: the entries go into it, and list_partitions
    // closes it.
    return text + "}\r\npartition_data = new partition_data_array();\r\n"
                  "function partition_data_array()\r\n{\r\n";
}

// ---------------------------------------------------------------- modes

void list_partitions(const http_request &request) {
    const domain_choice domain = domain_of(request.value("domain"));
    const list_style style{request.value("format") == "js", request.value("pathstyle") == "long",
                           domain.is_shown, request.value("watermark") == "true"};
    // 0 and negative steps become 1, every byte.
    const int step = std::max(request.number("wmarkstep"), 1);
    http_send_header(request.socket, {.content_type = "text/plain"});
    if (style.is_script) http_put_line(request.socket, script_head(style));
    int number = 0;
    // A failed write ends the page at once, without the closing lines. Otherwise `number` has
    // counted the entries and becomes the script's length.
    for (const fs_partition_record &each : choose(request, domain.domain))
        if (http_put_line(request.socket, line_of(each, number++, step, style)) < 0) return;
    if (style.is_script)
        http_printf(request.socket, "\tthis.length = %d;\r\n\treturn this;\r\n}\r\n", number);
}

std::string date_of(std::uint32_t seconds) {
    return time_text(seconds, "%a %b %e %H:%M:%S %Y");
}

constexpr const char *page_head = "<html>\n<head>\n</head>\n<body><center>\n";
constexpr const char *page_end = "</center></body>\n</html>";

// What holds now: some partitions may have been protected for longer, others not at all.
std::string protection_of(const time_window &window, std::uint32_t of_new) {
    const std::uint32_t now = timer_wall_seconds();
    const auto all = fs_find_partitions(REC_DOMAIN_PRIMARY, window.start, window.end);
    std::size_t unprotected = 0;
    // A window that reaches beyond now starts with the expiry just asked for. One that lies in the
    // past starts with none, and what its partitions have decides.
    std::uint32_t until = window.end > now ? of_new : VID_UNPROTECTED;
    for (const fs_partition_record &each : all) {
        const std::uint32_t expiry = each.entry.expiry_time;
        if (!each.entry.is_protected(now))
            ++unprotected;
        else if (until == VID_UNPROTECTED || vid_last_protected(expiry) < vid_last_protected(until))
            until = expiry;
    }
    // Nothing in the window is protected, so there is no date to show and no exception to count.
    if (until <= VID_RESERVED) return "aren't write protected<br>";
    std::string text = "will be write protected until " + date_of(until) + " (UTC)<br>";
    if (unprotected != 0)
        text += "except for " + std::to_string(unprotected) + " of " + std::to_string(all.size()) +
                " partitions, since no more may be<br>";
    return text;
}

// An "expiry" of 0 removes protection. A negative one, or one beyond 32 bits such as 4294967296,
// is described as protection for ever.
void protect(const http_request &request) {
    const time_window window = window_of(request);
    const std::int64_t expiry = number_of(request, "expiry");
    // Comes first, so that a failure can still be answered with an error and the text below
    // describes the result.
    if (fs_protect(window.start, window.end, expiry) == FS_PROTECT_FAILED)
        return void(http_send_response_code(request.socket, HTTP_UNAVAILABLE));
    std::string text = "Removing all image protection<br>";
    if (expiry != 0) {
        const bool has_end = expiry > 0 && expiry <= std::numeric_limits<std::uint32_t>::max();
        text = "Image protection in progress<br><br>Images in the period " + date_of(window.start) +
               "<br>until " + date_of(window.end) + " (UTC)<br>" +
               protection_of(window,
                             has_end ? static_cast<std::uint32_t>(expiry) : VID_PROTECTED_FOR_EVER);
    }
    http_respond(request.socket, "text/html", page_head + text + page_end);
}

void reinitialise(const http_request &request) {
    // The log line and the page below are reached only when the store reports success.
    if (!fs_reinitialise_realms())
        return void(http_send_response_code(request.socket, HTTP_UNAVAILABLE));
    log_printf(LOG_DEBUG, "FSIMAGEP: re-initialised all video\n");
    http_respond(request.socket, "text/html",
                 std::string(page_head) + "Re-initialising video data" + page_end);
}

// The mode has to match exactly, case included; another one is a bad request and changes nothing.
void vparts(const http_request &request) {
    const std::string &mode = request.value("mode");
    log_printf(LOG_DEBUG, "FSIMAGEP: mode = %s, filter=%s\n", mode.c_str(),
               request.value("filter").c_str());
    if (mode == "read") return list_partitions(request);
    if (mode == "protect") return protect(request);
    if (mode == "reinitialise") return reinitialise(request);
    http_send_response_code(request.socket, HTTP_BAD_REQUEST);
}

// number_of skips the blank in front of the default range, which is the value that window_of takes
// for no limit. Without a "listlength" the list stops at 100 partitions.
constexpr cgi_argument arguments[] = {
    {"mode", "read"},       {"time", "0"},      {"range", " 2147483647"}, {"expiry", "0"},
    {"watermark", "false"}, {"wmarkstep", "1"}, {"format", "js"},         {"listlength", "100"},
    {"pathstyle", "short"}, {"filter", "none"}, {"domain", "any"},
};

} // namespace

void vparts_init() {
    cgi_add("vparts.cgi", camera_kind::neither, vparts, arguments);
}
