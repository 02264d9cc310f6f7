// Inside transfer/archive: the events of a run, with the partition files that hold their pictures.
#pragma once

#include "runtime/numbers/numbers.h"
#include "store/realms/realms.h"

#include <cstdint>
#include <string>
#include <vector>

namespace archives {

struct partition_file {
    fs_partition_id id;
    std::uint32_t start_time = 0; // tells whether it still holds the same pictures
    std::uint32_t end_time = 0;
    std::uint32_t records = 0;
    std::string path = {}; // "/mdd0/video/DIR00001/VID00064.PAR"
    rec_domain domain = REC_DOMAIN_PRIMARY;
    bool is_made_up = false; // of selected pictures, for this archive only
};

enum class event_source { database, user_list, request };

struct archive_event {
    event_source source = event_source::database;
    std::uint64_t id = 0; // in the event database, or the record's number in the user events
    std::string name = {};
    std::string folder = {}; // its name at the destination: "31Dec2026"
    std::int32_t camera = 0;
    mask64 cameras = 0; // nothing but their pictures; 0: whole partitions
    std::uint32_t start = 0;
    std::uint32_t duration = 0;
    std::int32_t utc_offset = 0;
    rec_domain domain = REC_DOMAIN_PRIMARY;
    std::vector<partition_file> files = {};
    bool may_lack_files = false; // they would lie on a drive that is away

    std::uint32_t end() const { return start + duration; }
    std::string title() const; // for logs
};

bool is_still_there(const partition_file &file);

// What waits for its archive and has its pictures in closed partitions. With `up_to_now` recording
// moves on to the next partition first, where an event needs that; `is_done` says whether it could.
std::vector<archive_event> waiting_events(bool up_to_now, bool *is_done = nullptr);
// What a request's list names. `is_whole`: there are pictures of each of its events.
std::vector<archive_event> requested_events(const std::string &list, bool *is_whole);

} // namespace archives
