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

// Whoever finds a damaged database later may still save some of it.
std::string free_old_name(const std::string &path) {
    std::string name = path + "_OLD";
    posix::stat_record record;
    for (int number = 2; number < 10 && posix::stat(name.c_str(), &record) == 0; ++number)
        name = path + "_OLD" + std::to_string(number);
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
    event_ring::opened result = ring_.open(path_, fewest_slots);
    for (int tried = 1; tried < read_tries && result == event_ring::opened::damaged; ++tried) {
        OS_SLEEP(ticks_between_reads); // a drive may fail for a moment
        result = ring_.open(path_, fewest_slots);
    }
    if (result == event_ring::opened::damaged) return replace_file(false);
    if (result == event_ring::opened::older_style) return replace_file(true);
    if (result != event_ring::opened::yes) ring_.close();
    return ring_.is_open();
}

bool event_database::replace_file(bool converts) {
    ring_.close();
    const std::string old = free_old_name(path_);
    if (converts)
        log_printf(LOG_DEBUG,
                   "DATABASE2: Detected old-style database file. Making backup copy of %s into "
                   "%s\n",
                   path_.c_str(), old.c_str());
    else
        log_printf(LOG_ERROR, "DATABASE2: Re-initialising database, the damaged one is %s\n",
                   old.c_str());
    if (posix::rename(path_.c_str(), old.c_str()) < 0 ||
        ring_.open(path_, fewest_slots) != event_ring::opened::yes)
        return false;
    if (converts && !convert_older(old, ring_))
        log_printf(LOG_ERROR, "DATABASE2: convert_v1_dbase, database conversion failed\n");
    return ring_.is_open();
}
