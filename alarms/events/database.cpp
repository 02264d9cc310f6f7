#include "alarms/events/database.h"

#include "alarms/events/upkeep.h"
#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

namespace {

constexpr std::uint32_t fewest_slots = 1024;
constexpr std::uint64_t ms_between_tries = 1000;
constexpr int read_tries = 10; // before a file counts as damaged
constexpr int ticks_between_reads = 30;
constexpr const char *new_ending = "_NEW"; // of a database that is being converted

// Whoever finds a damaged database later may still save some of it.
std::string free_old_name(const std::string &path) {
    std::string name = path + "_OLD";
    posix::stat_record record;
    for (int number = 2; number < 10 && posix::stat(name.c_str(), &record) == 0; ++number)
        name = path + "_OLD" + std::to_string(number);
    posix::unlink(name.c_str()); // the tenth takes the place of the ninth
    return name;
}

} // namespace

os_guarded<event_database> &the_database() {
    static os_guarded<event_database> the_one("DATABASE");
    return the_one;
}

event_ring *event_database::open() {
    if (ring_.is_open()) return &ring_;
    if (path_.empty()) return nullptr;
    const std::uint64_t now = timer_get_ticks64();
    if (next_try_ && now < *next_try_) return nullptr;
    next_try_ = now + ms_between_tries;
    if (!try_to_open()) return nullptr;
    next_try_.reset();
    dbase_show(ring_);
    if (ring_.headers().is_extending) upkeep_wake(UPKEEP_GROW);
    if (ring_.headers().is_cleaning) upkeep_wake(UPKEEP_CLEAN);
    return &ring_;
}

event_ring *event_database::open_again() {
    ring_.close();
    next_try_.reset();
    return open();
}

bool event_database::try_to_open() {
    finish_conversion();
    event_ring::opened result = ring_.open(path_, fewest_slots);
    for (int tried = 1; tried < read_tries && result == event_ring::opened::damaged; ++tried) {
        OS_SLEEP(ticks_between_reads); // a drive may fail for a moment
        result = ring_.open(path_, fewest_slots);
    }
    if (result == event_ring::opened::damaged) return replace_file();
    if (result == event_ring::opened::older_style) return convert_file();
    if (result != event_ring::opened::yes) ring_.close();
    return ring_.is_open();
}

bool event_database::replace_file() {
    ring_.close();
    const std::string old = free_old_name(path_);
    log_printf(LOG_ERROR, "DATABASE2: Re-initialising database, the damaged one is %s\n",
               old.c_str());
    return posix::rename(path_.c_str(), old.c_str()) == 0 &&
           ring_.open(path_, fewest_slots) == event_ring::opened::yes;
}

// The older file keeps its name until the new one is whole: a power cut begins the conversion anew.
bool event_database::convert_file() {
    ring_.close();
    const std::string made = path_ + new_ending;
    posix::unlink(made.c_str());
    if (ring_.open(made, fewest_slots) != event_ring::opened::yes) return false;
    if (!convert_older(path_, ring_))
        log_printf(LOG_ERROR, "DATABASE2: convert_v1_dbase, database conversion failed\n");
    const bool is_stored = ring_.is_open();
    ring_.close();
    if (!is_stored) return false;
    const std::string old = free_old_name(path_);
    if (posix::rename(path_.c_str(), old.c_str()) < 0) return false;
    log_printf(LOG_DEBUG, "DATABASE2: The old-style database file %s is %s now\n", path_.c_str(),
               old.c_str());
    finish_conversion();
    return ring_.open(path_, fewest_slots) == event_ring::opened::yes;
}

// Once the older file has gone from its place.
void event_database::finish_conversion() {
    const std::string made = path_ + new_ending;
    posix::stat_record record;
    if (posix::stat(made.c_str(), &record) < 0 || posix::stat(path_.c_str(), &record) == 0) return;
    posix::rename(made.c_str(), path_.c_str());
    posix::unlink((made + "_JNL").c_str());
}
