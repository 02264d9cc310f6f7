// Inside transfer/archive: what is exchanged with a destination besides the events' files.
//
// For the archives' task.
#pragma once

#include "transfer/archive/target.h"

#include <cstdint>
#include <string>

namespace archives {

// The operator's lists at the destination: "download.ini" names events to archive, "cancel.ini"
// takes them back, "status.ini" names variables to report.
struct server_lists {
    std::string status;
    bool is_at_home = true; // else this unit leaves its events for another server
};
server_lists fetch_lists(archive_target &target);

// Sends the variables, when there are any and it is time.
void report_status(const archive_target &target, const server_lists &lists, std::uint32_t events);

void add_viewer(archive_target &target);
std::uint64_t viewer_size();
// "31Dec2026/req2359.txt"
std::string request_list_place();

} // namespace archives
