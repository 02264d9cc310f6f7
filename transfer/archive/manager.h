// Inside transfer/archive: the task "FTP_DL", which does one archive after the other.
#pragma once

#include "transfer/archive/settings.h"
#include "transfer/archive/target.h"

#include <cstdint>
#include <optional>
#include <string>

namespace archives {

// From any thread, callbacks of settings too: everything that waits goes there as soon as possible.
void ask_for_run(place_kind where);
// The daily archive has another time.
void schedule_again();

// ---------------------------------------------------------------- requests of a page

struct run_request {
    place_kind where = place_kind::ftp;
    std::string list{}; // the file that names the events; it goes when the run has ended
    std::uint32_t options = 0;
    int id = 0; // the asker's own
};
// Writes the list and asks for the run. Nothing, or why not: the place that the present one goes
// to.
enum class answer { accepted, busy, no_file };
answer request_run(const run_request &request, const std::string &text, place_kind *busy_with);
// False when none runs.
bool cancel_run(place_kind *where);
// Whether the present run, or the request that waits for its turn, goes there.
bool is_wanted(place_kind where);

struct run_state {
    bool is_running = false;
    int id = 0;
    std::uint32_t phase = 0;  // the second word of "arch_status"
    std::uint32_t result = 0; // of one that has ended
    std::uint32_t events = 0;
};
// Of the request with that id, or without one the latest.
run_state state_of_run(std::optional<int> id);

// ---------------------------------------------------------------- during a run

inline constexpr std::uint32_t PHASE_BURN = 0x40000, PHASE_VERIFY = 0x80000;
void tell_phase(std::uint32_t phase);
// Until the power goes; -1: nobody knows, or it doesn't matter.
int minutes_left();

} // namespace archives
