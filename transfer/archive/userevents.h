// Inside transfer/archive: events that somebody asked for by a list, "dbase/user.dbf" on the drive
// of the event database (docs/formats/archives.md). A record stays where it is; its number, from 1,
// is the event's.
//
// For threads.
#pragma once

#include "runtime/numbers/numbers.h"
#include "store/realms/realms.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace archives {

struct user_event {
    std::uint32_t start = 0; // UTC, seconds; 0: it was cancelled
    std::int32_t camera = 0;
    mask64 cameras = 0; // 0: of all, in whole partitions
    std::string name;
    std::uint32_t duration = 0;
    std::uint32_t archived = 0; // when; of a cancelled one the time that it was about
    std::int32_t utc_offset = 0;
    std::string folder;
    std::string destination;
};

// What a list asks for: sections "[name]" with "start_time=", "duration=", "offset=",
// "cameras=0xHIGH,0xLOW", "event_title_directory=" and "domain=".
struct listed_event {
    user_event event;
    rec_domain domain = REC_DOMAIN_PRIMARY;
};
std::vector<listed_event> read_event_list(std::string_view text);

// All of them, in their order; none when the file can't be read.
std::vector<user_event> user_events();

// Adds what isn't there yet and has its pictures. How many were added.
int parse_user_list(std::string_view text);
// Each line "event=NAME" takes one back.
void parse_cancel_list(std::string_view text);
// The number is its record's. False when the drive didn't take it, or is another one by now.
bool user_event_archived(int number, const std::string &name, std::uint32_t start,
                         std::uint32_t when, const std::string &destination);

// A name that is to become one of a file or folder.
std::string as_file_name(std::string_view name);

} // namespace archives
