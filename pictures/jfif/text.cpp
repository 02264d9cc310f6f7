// The text lines in a JPEG file's comment, which tell what the picture shows.
#include "pictures/jfif/text.h"

#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <iterator>

namespace {

// Turns the fields of a picture or a label into "Key: value" lines that end with CR LF, and reads
// such lines back into a pic_struct. Both describe() functions collect their lines in a `lines`
// object and hand the text out with take(); the parser looks up every key by itself, so the order
// of different keys doesn't matter to it. Shared state is this message, which jfif_init()
// registers as a system variable and which is read under sv_guard, and the alias function below.
char status_message[256]; // "img_status_msg"

// Stays until jfif_set_camera_alias() puts another in its place. Its 0 makes add_number() leave
// out the alias line.
int (*camera_alias)(int camera) = [](int) { return 0; };

// A field has an end mark only when there is room for one.
template <std::size_t size> std::string_view text_of(const char (&field)[size]) {
    return {field, strnlen(field, size)};
}

class lines {
  public:
    // A value stays one line, or a camera's title could tell another time than the clock.
    void add(std::string_view key, std::string_view value) {
        text_.append(key);
        // Control characters become blanks one for one: "A\r\nTime: 1" turns into "A  Time: 1",
        // where value_of() finds no key at a line's start. Bytes from 0x80 on are kept, also where
        // char is signed and they are negative.
        std::ranges::replace_copy_if(
            value, std::back_inserter(text_), [](char c) { return c >= 0 && c < ' '; }, ' ');
        text_.append("\r\n");
    }
    void add(std::string_view key, std::int64_t value) {
        // The longest value, -9223372036854775808, takes 20 characters, so to_chars has room for
        // every number.
        char digits[24];
        const auto end = std::to_chars(digits, digits + sizeof digits, value).ptr;
        add(key, std::string_view(digits, static_cast<std::size_t>(end - digits)));
    }
    void add_mask(std::string_view key, std::uint32_t mask) {
        // A mask of 0 gets no line, and read_number() then leaves the reader's field as it was.
        if (mask != 0) add(key, uint_to_hex_str(mask, 8));
    }
    void add_moment(std::int64_t seconds) {
        add("Date: ", time_text(seconds, "%d/%m/%Y"));
        add("Time: ", time_text(seconds, "%H:%M:%S"));
    }
    void add_number(int camera) {
        add("Number: ", camera);
        const int alias = camera_alias(camera);
        if (alias > 0) add("Alias: ", alias);
    }
    std::string take() { return std::move(text_); }

  private:
    std::string text_;
};

std::string present_status() {
    // The returned string is built before the guard ends, so callers work on a copy of their own.
    const sv_guard held;
    return status_message;
}

} // namespace

void jfif_init() {
    const sv_definition table[] = {
        {"img_status_msg", SV_STRING, status_message, sizeof status_message, 1, nullptr,
         "Text that every picture carries among its comments"},
    };
    sv_register(SV_IMAGE, table);
}

void jfif_set_camera_alias(int (*alias)(int camera)) {
    camera_alias = alias;
}

namespace jfif {

std::string describe(const pic_struct &picture) {
    lines text;
    text.add("Version: ", "00.02");
    text.add_number(picture.camera);
    text.add("Name: ", text_of(picture.title));
    if (picture.alarm_text[0] != 0) text.add("Alarm-text: ", text_of(picture.alarm_text));
    text.add_mask("Active-alarms: ", picture.active_alarms);
    text.add_mask("Active-detectors: ", picture.active_detectors);
    const std::string status = present_status();
    if (!status.empty()) text.add("Comments: ", status);
    text.add_moment(picture.time);
    text.add("MSec: ", picture.milliseconds % 1000);
    text.add("Locale: ", text_of(picture.locale));
    text.add("UTCoffset: ", picture.utc_offset);
    return text.take();
}

std::string describe(const jfif_label &label) {
    lines text;
    text.add("Site-Id: ", label.site_id);
    text.add_number(label.camera);
    text.add("Name: ", label.title);
    text.add_moment(label.time);
    const sv_guard held;
    text.add("Locale: ", sys_locale());
    // The line tells minutes: 3600 is written as 60.
    text.add("UTCoffset: ", sys_utc_offset() / 60);
    // Frame 0 gets a line, a negative number none.
    if (label.frame_number >= 0) text.add("FrameNum: ", label.frame_number);
    return text.take();
}

} // namespace jfif

// ---------------------------------------------------------------- reading

namespace {

constexpr std::size_t longest_value = 79;
constexpr int first_year = 1970;
constexpr int last_year = 2105;

// The value of a key that begins a line.
std::string value_of(std::string_view text, std::string_view key) {
    // A key inside a value is passed over: in "Alarm-text: Name: x" the hit at 12 follows a blank,
    // so the search goes on from 13. Of several lines with one key the first counts. A missing key
    // gives the same empty string as an empty value.
    for (std::size_t at = text.find(key); at != text.npos; at = text.find(key, at + 1)) {
        if (at > 0 && text[at - 1] != '\n' && text[at - 1] != '\r') continue;
        const std::string_view rest = text.substr(at + key.size());
        // Without a line end find_first_of gives npos, so the limit of 79 applies.
        return std::string(rest.substr(0, std::min(rest.find_first_of("\r\n"), longest_value)));
    }
    return {};
}

template <typename Number>
void read_number(std::string_view text, std::string_view key, int base, Number &number) {
    const std::string value = value_of(text, key);
    if (value.empty()) return;
    // strtoul covers masks with the top bit set, such as 80000000, even where long has 32 bits.
    // Text that is no number gives 0.
    number = static_cast<Number>(base == 16 ? std::strtoul(value.c_str(), nullptr, base)
                                            : std::strtol(value.c_str(), nullptr, base));
}

// Without a full date the caller's `otherwise` comes back, but a year out of range gives 0, the
// header's unknown time. A missing time line leaves midnight.
std::uint32_t read_moment(std::string_view text, std::uint32_t otherwise) {
    std::tm moment{};
    if (std::sscanf(value_of(text, "Date: ").c_str(), "%9d/%9d/%9d", &moment.tm_mday,
                    &moment.tm_mon, &moment.tm_year) != 3)
        return otherwise;
    std::sscanf(value_of(text, "Time: ").c_str(), "%9d:%9d:%9d", &moment.tm_hour, &moment.tm_min,
                &moment.tm_sec);
    // 2105 is the last year that fits whole into 32 bits of seconds.
    if (moment.tm_year < first_year || moment.tm_year > last_year) return 0;
    // tm counts years from 1900 and months from 0: 01/02/2024 becomes year 124, month 1. timegm
    // takes the fields as UTC.
    moment.tm_year -= 1900;
    --moment.tm_mon;
    return static_cast<std::uint32_t>(timegm(&moment));
}

} // namespace

// Alarm text and locale are emptied when their lines are missing, while numbers and time keep what
// the caller had put there. site_id may be null.
void parse_jfif_text_header(std::string_view text, pic_struct *picture, std::string *site_id) {
    strncpy_term(picture->title, value_of(text, "Name: "));
    const std::string alarm_text = value_of(text, "Alarm-text: ");
    // copy() writes no NUL, so clearing the field first is what ends a shorter text. One of 31
    // characters fills it entirely, which text_of() allows for.
    std::ranges::fill(picture->alarm_text, '\0');
    alarm_text.copy(picture->alarm_text, sizeof picture->alarm_text);
    const std::string locale = value_of(text, "Locale: ");
    std::ranges::fill(picture->locale, '\0');
    locale.copy(picture->locale, sizeof picture->locale);

    read_number(text, "Number: ", 10, picture->camera);
    read_number(text, "MSec: ", 10, picture->milliseconds);
    read_number(text, "Q-Factor: ", 10, picture->q_factor);
    read_number(text, "Active-alarms: ", 16, picture->active_alarms);
    read_number(text, "Active-detectors: ", 16, picture->active_detectors);
    read_number(text, "UTCoffset: ", 10, picture->utc_offset);
    picture->time = read_moment(text, picture->time);
    if (site_id != nullptr) *site_id = value_of(text, "Site-Id: ").substr(0, 32);
}
