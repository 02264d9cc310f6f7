// Events as text: the console's lists, and the lines of archives.
#include "alarms/events/database.h"
#include "fs/posix/posix.h"
#include "runtime/commands/commands.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"

#include <array>
#include <memory>
#include <string>

namespace {

struct bit_name {
    std::uint32_t bit;
    const char *name;
};
constexpr bit_name type_names[] = {
    {EVENT_ZONE_ALARM, "Zone Alarm"},
    {EVENT_VMD, "VMD"},
    {EVENT_GPS, "GPS"},
    {EVENT_SYSTEM, "System"},
    {EVENT_USER_ALARM, "User Alarm"},
    {EVENT_SECURITY, "Security"},
    {EVENT_VIDEO, "Video"},
    {EVENT_STILL, "Still"},
    {EVENT_EXTERNAL_ALARM, "External alarm"},
};
constexpr bit_name status_names[] = {
    {EVENT_PENDING, "Pending"}, {EVENT_INITIALISED, "Initialised"}, {EVENT_CLOSED, "Closed"}};

template <std::size_t count>
std::string names_of(std::uint32_t bits, const bit_name (&names)[count]) {
    std::string text;
    for (const bit_name &each : names)
        if ((bits & each.bit) != 0) text += ", " + std::string(each.name);
    return text;
}

// Texts come from outside: they must not move an operator's cursor.
std::string shown(const std::string &text) {
    std::string result(str_trim_right_set(text, " "));
    for (char &each : result)
        if (static_cast<unsigned char>(each) < ' ' || each == '\x7F') each = ' ';
    return result;
}

std::string date_of(std::int64_t seconds) {
    return time_text(seconds, "%a %b %e %H:%M:%S %Y");
}

std::string archive_text(const db_event &event) {
    if ((event.status & EVENT_ARCHIVED) != 0)
        return event.archive > EVENT_AWAITS_ARCHIVE ? ", Archived at " + date_of(event.archive)
                                                    : ", Incorrect archive data";
    return event.archive == EVENT_AWAITS_ARCHIVE ? ", Awaiting archive (1)" : "";
}

std::string text_of(const stored_event &stored) {
    const db_event &event = stored.event;
    std::string text = str_printf("Event %u: ", static_cast<std::uint32_t>(stored.id));
    if (event.camera != 0) {
        text += str_printf("Cam %u", event.camera);
        text += event.sub_number != 0 ? str_printf(":%d, ", event.sub_number) : ", ";
    }
    for (const std::string &each : {shown(event.name), shown(event.text)})
        if (!each.empty() && each[0] != ' ') text += each + ", ";
    text += date_of(std::int64_t{event.time} + event.utc_offset);
    text += str_printf(" %+05d (-%u/+%u Seconds)%s\r\n", event.utc_offset, event.pre_seconds,
                       event.post_seconds, stored.is_expired ? " EXPIRED" : "");
    text += str_printf("\tType:  (0x%X)", event.type) + names_of(event.type, type_names);
    text += str_printf("\r\n\tStatus: (0x%X)", event.status);
    return text + names_of(event.status, status_names) + archive_text(event) + "\r\n";
}

int print_database(tn_session *session, bool with_expired) {
    const std::string_view line = str_trim(session->line);
    const std::size_t name = line.find(' ');
    if (name == line.npos) {
        dbase_print_events(OS_THREAD_STDOUT_GET(), with_expired);
        return 0;
    }
    const std::string path(str_trim(line.substr(name)));
    const std::unique_ptr<std::FILE, int (*)(std::FILE *)> file(posix::fopen(path.c_str(), "w"),
                                                                std::fclose);
    if (file == nullptr) {
        tn_printf("Can't create %s\r\n", path.c_str());
        return 0;
    }
    dbase_print_events(file.get(), with_expired);
    const bool is_whole = std::fflush(file.get()) == 0 && std::ferror(file.get()) == 0;
    tn_printf(is_whole ? "Printed database file to %s\r\n" : "%s couldn't be written\r\n",
              path.c_str());
    return 0;
}

} // namespace

void dbase_print_events(std::FILE *stream, bool with_expired) {
    event_query query;
    for (;;) {
        const auto events = dbase_read_events(query);
        if (events.empty()) return;
        for (const stored_event &each : events)
            if (with_expired || !each.is_expired) std::fputs(text_of(each).c_str(), stream);
        query.behind = events.back().id;
        if (std::ferror(stream) != 0) return; // nobody reads it any more
    }
}

bool dbase_event_text(std::FILE *stream, std::uint64_t id, event_names *names) {
    stored_event found;
    if (dbase_read_event(id, &found) == 0 || found.is_expired) return false;
    const db_event &event = found.event;
    const std::int64_t local = std::int64_t{event.time} + event.utc_offset;
    std::string text = str_printf("Event %u, ", static_cast<std::uint32_t>(found.id));
    if (event.camera != 0) text += str_printf("Cam %u, ", event.camera);
    for (const std::string &each : {shown(event.name), shown(event.text)}) text += each + ", ";
    std::fprintf(stream, "%s%s, %+05d, -%u/+%u Seconds\r\n", text.c_str(),
                 time_text(local, "%d%b%Y %X").c_str(), event.utc_offset, event.pre_seconds,
                 event.post_seconds);
    names->time = time_text(local, "%H%M%S");
    names->file = names->time + "_" + std::to_string(event.camera) + ".txt";
    names->folder = time_text(local, "%d%b%Y");
    return true;
}

void commands_start() {
    tn_cmd_add(
        "database", [](tn_session *session) { return print_database(session, false); },
        "<file> Print the database file in a text format\r\n");
    tn_cmd_add(
        "database-full", [](tn_session *session) { return print_database(session, true); },
        "<file> Print the database file, including expired records, in a text format\r\n");
}
