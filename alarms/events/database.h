// Inside alarms/events: the one open database, and who keeps it in order.
#pragma once

#include "alarms/events/ring.h"
#include "runtime/sync/guarded.h"
#include "sysvars/registry/sysvars.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>

// Must not be held while the image store is asked, which resets the database while it works.
class event_database {
  public:
    void use(const std::string &path) { path_ = path; }
    // Null while the drive is away. Every call may find it back.
    event_ring *open();
    // For a change that failed: null when the drive is still away.
    event_ring *open_again();
    void close() { ring_.close(); }

  private:
    bool try_to_open();
    bool replace_file();
    bool convert_file();
    void finish_conversion();

    std::string path_;
    event_ring ring_;
    std::optional<std::uint64_t> next_try_; // milliseconds
};
os_guarded<event_database> &the_database();

// Reads the events of a file of the older style into a new database.
bool convert_older(const std::string &path, event_ring &ring);

// Before the ring is searched by time; the database must not be held.
void dbase_learn_times();

// What operators set, and see.
struct dbase_settings {
    sv_word max{0}, next{0}, reset{0}, total{0};
    sv_word cleans_now{0}, never_expires{0}, days_kept{31};
};
extern dbase_settings dbase_set;
void dbase_show(const event_ring &ring);

// Fields that are 0 or empty stay as they are.
void dbase_merge(db_event &into, const db_event &event, bool full);

// Stores several at once. False when the drive didn't take all: those were added whose id has
// changed.
struct event_to_store {
    std::uint64_t id = 0; // 0: it's a new one
    db_event event;       // with all that is known of it
    db_event change;      // else
    record_place tried;   // where it was put last: a card pulled meanwhile may have it or not
};
bool dbase_store_together(std::span<event_to_store> all);

inline constexpr const char *start_event = "System Startup";
void dbase_note_start(); // before this run stores its first event
void kept_events_start();
void pipe_start();
void pages_start();
void commands_start();
