// Inside transfer/archive: what is at its destination already, "logs/partition.txt" on the drive of
// the logs (docs/formats/archives.md). A run that was interrupted goes on where it was, and the
// next one knows the files that its events share with the last ones.
//
// For the archives' task.
#pragma once

#include "transfer/archive/entries.h"

#include <cstdint>
#include <string>
#include <vector>

namespace archives {

struct copied_file {
    fs_partition_id id;
    std::uint32_t start_time = 0;
    std::uint32_t destination = 0;
    // That it had then: after a restart recording may go on in it. 0: an older unit copied it.
    std::uint32_t records = 0;
    std::string digest; // unfinished, none, or 32 digits
    std::string place;  // below the unit's folder: "31Dec2026/DIR00001/VID00064.PAR"
    bool is_of_this_run = false;

    bool is_whole() const { return digest != unfinished; }
    bool has_all_of(const partition_file &file) const {
        return is_whole() && (records == file.records || records == 0);
    }
    static constexpr const char *unfinished = "UNFINISHED";
    static constexpr const char *no_digest = "NO_DIGEST";
};

class copied_files {
  public:
    // `destination`: whatever tells it from others.
    explicit copied_files(const std::string &destination);

    // Null when nothing is known of the file.
    const copied_file *find(const partition_file &file) const;
    // It is about to be copied there, or it is whole there. Survives a power cut.
    void begin(const partition_file &file, const std::string &place);
    void done(const partition_file &file, const std::string &place, const std::string &digest);
    // What is known of it isn't true any more.
    void forget(const partition_file &file);
    // It is whole there, as this run has found.
    void use(const partition_file &file);
    // Everything of the run is there: older files aren't needed any more.
    void finish();
    // Halves of files that can't be completed any more.
    std::vector<copied_file> take_leftovers();

  private:
    copied_file &entry_of(const partition_file &file);
    void append(const copied_file &line) const;
    void store() const;

    std::uint32_t destination_;
    std::vector<copied_file> lines_;
};

} // namespace archives
