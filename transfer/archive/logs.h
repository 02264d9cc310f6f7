// Inside transfer/archive: what is written down about archives, in "logs" on the drive of the logs.
// "archive.txt" and "download.txt" list everything that was archived, with an older part of each in
// "_bak.txt"; "session.txt" is the present event's, which goes where its pictures go, also when
// that drive takes nothing.
//
// For the archives' task.
#pragma once

#include "transfer/archive/entries.h"
#include "transfer/archive/target.h"

#include <string>
#include <vector>

namespace archives {

class event_log {
  public:
    explicit event_log(const archive_target &target) : target_(target) {}

    void begin(const archive_event &event);
    void add_file(const partition_file &file, const std::string &place, const std::string &digest);
    void add_error(const partition_file &file);
    void add_text(const std::string &text) { session_ += text; }
    // Stores it and gives its path; "" when that failed.
    std::string end();
    // Where it goes: "31Dec2026/AUTO/235959_1.txt".
    std::string place(const archive_event &event) const;
    void forget() const;

  private:
    const archive_target &target_;
    std::string session_;
    std::string archive_;
    std::string file_name_;
};

// The list of what a run is about; its path, or "".
std::string store_request_list(const std::vector<archive_event> &events);

} // namespace archives
