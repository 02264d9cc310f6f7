// Inside alarms/setstate: the state, with those who want one. One lock holds from the decision to
// the change.
#pragma once

#include "alarms/setstate/internal.h"
#include "runtime/sync/guarded.h"

#include <cstdint>
#include <optional>
#include <string>

namespace set_state {

enum class cause { none, zones, keyswitch, timer, forced, user };

struct decision {
    cause why = cause::none;
    system_set_state state = UNSET_STATE;
};

class machine {
  public:
    static system_set_state state() { return static_cast<system_set_state>(present.load()); }
    // While somebody has time to leave or to enter.
    static bool is_in_passage();
    static bool is_leaving();
    const std::string &text() const { return text_; }

    void change(system_set_state wanted);
    void check(bool immediate);
    void start_up();
    void follow_zones(const zone_wish &wish);
    void keyswitch_may_have_changed();
    void force(forced_timer which);
    void note_time();

  private:
    void enter(system_set_state next);
    void follow();
    std::string stamp(system_set_state state) const;

    decision evaluate(bool anew);
    int read_keyswitch();
    void remember(int schedule, int key);
    void store_results() const;
    void load_results();
    static std::int64_t clock_start();
    std::uint32_t forced_end(forced_timer which) const;
    std::uint32_t believed_time();
    std::optional<system_set_state> check_forced();
    void clear_forced(forced_timer which);
    void overrule_forced();
    void apply(const decision &decided, bool immediate);
    void report_start();

    zone_wish zones_;
    int schedule_ = -1; // the last results; -1 unknown
    int key_ = -1;
    int before_ = -1; // the profile before a forced state, or before the start
    bool must_decide_anew_ = false;
    std::optional<std::int64_t> clock_start_; // the time of day when the unit started
    std::uint64_t leapt_at_ = 0;
    std::int64_t forced_clock_start_ = 0;        // the same when a state was forced
    std::uint64_t deadline_ = 0;                 // of leaving or entering
    std::optional<system_set_state> afterwards_; // what was asked for in the meantime
    bool must_report_start_ = true;
    int exit_relay_ = 0; // that is on while people leave
    std::string text_;
};

os_guarded<machine> &the_machine();

std::string title_of(system_set_state state);
int profile_of(system_set_state state);
void status(const std::string &text); // of the system, into the error log

} // namespace set_state
