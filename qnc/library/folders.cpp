// Drives, searches through folders, and whole files.
#include "qnc/library/families.h"

#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "qnc/loader/loader.h"
#include "sysvars/forms/forms.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <string>

namespace qnc {

namespace {

// Only a copy that ended with 0 is announced through qnc_file_arrived; any other result goes back
// to the script as it is.
int copy(const std::string &from, const std::string &to) {
    const int result = fs_copy_file(from, to);
    if (result == 0) qnc_file_arrived("", to.c_str());
    return result;
}

int load_form(const std::string &path) {
    return dfile(path.c_str());
}

// Bytes, as two doubles: drives have more than a script's integers can tell.
qnc_result drive_info(const qnc_call &call) {
    const std::string path(call.text(0));
    fs_volume_info info;
    std::uint64_t free = 0;
    // Both questions are answered before the script's memory is touched, so a -1 leaves its record
    // as it was.
    if (posix::fsctl(path.c_str(), FS_VOL_INFO, &info) != 0 ||
        posix::fsctl(path.c_str(), FS_VOL_FREE_BYTES, &free) != 0)
        return -1;
    const double sizes[] = {static_cast<double>(info.capacity), static_cast<double>(free)};
    std::memcpy(call.memory.write(call.address(1), sizeof sizes).data(), sizes, sizeof sizes);
    return 0;
}

// ---------------------------------------------------------------- searches

// "struct ffblk" in "unit.h".
enum search_record : qnc_address {
    // The offsets follow the script's struct: 64 characters, then four integers of 4 bytes, which
    // makes 80. A change here needs the same change in the header text, or scripts read the wrong
    // fields.
    NAME = 0, // 64 characters
    ATTRIBUTES = 64,
    SIZE = 68,
    TIME = 72,
    SEARCH = 76,
    RECORD_SIZE = 80,
};

// Counts the `search` objects of all runs together. Constructor and destructor keep it, so erasing
// one from a run's map also gives its place back.
std::atomic<int> of_all_runs{0};

struct search {
    fs_find_record record;
    int attributes = 0;

    search() { ++of_all_runs; }
    ~search() {
        if (record.directory != nullptr) fs_findclose(&record);
        --of_all_runs;
    }
    // A copy would close the same directory a second time and lower the count once too often.
    search(const search &) = delete;
    search &operator=(const search &) = delete;

    // Folders are only for those who ask for them.
    bool is_wanted() const {
        return (record.mode & posix::MODE_DIR) == 0 || (attributes & folder) != 0;
    }

    static constexpr int folder = 0x10;
};

// Those that a run hasn't finished, which end with it.
struct searches {
    // Ordered by number, and numbers count up, so the first entry is the oldest search.
    std::map<std::uint32_t, search> open;
    std::uint32_t last = 0;
};

// With what stands in the search's record now, or the next file that is wanted.
qnc_result give(const qnc_call &call, std::uint32_t number, qnc_address target, bool is_found) {
    searches &all = call.belongings.get<searches>();
    // `at` needs an entry under this number: find_first has just made it, and find_next has looked
    // it up.
    search &own = all.open.at(number);
    while (is_found && !own.is_wanted()) is_found = fs_findnext(&own.record) == 0;
    // At the end, or when the first look found nothing, the entry goes and its destructor closes
    // the directory. A later "findnext" with that number gets -1.
    if (!is_found) {
        all.open.erase(number);
        return -1;
    }
    const auto room = call.memory.write(target, RECORD_SIZE);
    std::memcpy(room.data(), own.record.name, sizeof own.record.name);
    // A file of 3,000,000,000 bytes is told as 2,147,483,647; cast as it is, the script would see
    // a negative size.
    const std::uint64_t size = std::min<std::uint64_t>(own.record.size, INT32_MAX);
    call.memory.set_word(target + ATTRIBUTES, fs_mode_to_attrib(own.record.mode));
    call.memory.set_word(target + SIZE, static_cast<std::uint32_t>(size));
    call.memory.set_word(target + TIME, own.record.modify_time);
    call.memory.set_word(target + SEARCH, number);
    return 0;
}

qnc_result find_first(const qnc_call &call) {
    constexpr std::size_t most_searches = 15;
    constexpr int most_of_all_runs = 128; // drives have 256, which others need, too
    const std::string pattern(call.text(0));
    searches &all = call.belongings.get<searches>();
    // This comes before the check for all runs, so a script with 15 searches makes its own room
    // even when 128 are open.
    if (all.open.size() >= most_searches) all.open.erase(all.open.begin()); // forgotten long ago
    if (of_all_runs >= most_of_all_runs) return -1;
    search &own = all.open[++all.last];
    own.attributes = call.integer(2);
    return give(call, all.last, call.address(1), fs_findfirst(&own.record, pattern.c_str()) == 0);
}

qnc_result find_next(const qnc_call &call) {
    // The number comes from memory that the script can change, so it's looked up among this run's
    // searches only.
    const std::uint32_t number = call.memory.word(call.address(0) + SEARCH);
    searches &all = call.belongings.get<searches>();
    const auto own = all.open.find(number);
    if (own == all.open.end()) return -1;
    return give(call, number, call.address(0), fs_findnext(&own->second.record) == 0);
}

constexpr qnc_builtin rows[] = {
    {"findfirst", 12, "ppi", find_first, true},  {"findnext", 13, "p", find_next, true},
    {"file_copy", 146, "ppi", pass<copy>, true}, {"drive_info", 32, "pp", drive_info, true},
    {"dfile", 258, "p", pass<load_form>, true},
};

} // namespace

constinit const functions file_functions = rows;

} // namespace qnc
