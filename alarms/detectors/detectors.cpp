// "ALARM": the one thread that decides over detectors and zones. Settings and other threads only
// note what they want, so that a contact waits for nobody.
#include "alarms/detectors/detectors.h"

#include "alarms/detectors/internal.h"
#include "alarms/panel/panel.h"
#include "alarms/reporting/reporting.h"
#include "alarms/services/services.h"
#include "alarms/setstate/setstate.h"
#include "alarms/zones/zones.h"
#include "board/contacts/contacts.h"
#include "pictures/picture/picture.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/errlog/errlog.h"
#include "sysvars/serialset/serialset.h"

#include <algorithm>
#include <atomic>
#include <deque>

namespace detectors {

// Masks that other threads fill and "ALARM" empties with exchange(0), so that a bit set meanwhile
// is kept for the next time. The first two are looked at with REQUEST_OMIT, the last one by
// tick().
std::atomic<std::uint32_t> omit_request{0}, restore_request{0}, read_again{0};

namespace {

constexpr std::uint64_t second = 1000;
constexpr std::uint64_t hour = 3600 * second;

// Alarm counters of the network's management.
enum counter : int { COUNT_STUCK = 16, COUNT_REPETITIVE = 17, COUNT_TAMPER = 18 };

// Indexed by omit_state, so the order must follow that enum: STUCK is 2 and gives "stuck".
constexpr const char *omit_names[] = {"", "programmed omit", "stuck", "repetitive",
                                      "manual omitted"};

// One bit for each kind of request. The same request made twice before the thread wakes is served
// once.
os_event_flags alarm_events;
std::atomic<bool> is_running{false};
std::atomic<std::uint32_t> shorts{0};           // that were active, perhaps only for a moment
// 0 means that nothing is simulated, 1 stands for a reading of 0 and 2 for a reading of 1.
std::array<std::atomic<int>, most> simulated{}; // value + 1

// Milliseconds in 64 bits: moments are compared by size, and 32 bits would wrap after some 49
// days.
std::uint64_t now() {
    return timer_get_ticks64();
}

// What is remembered of one detector beside its bits in the watcher's masks. A moment of 0 means
// that none is set.
struct detector {
    input where;
    std::uint64_t extended_until = 0; // 0: no pulse is extended
    // The stuck time counts from here. Opening leaves it until the pulse ends, so closing again
    // within the pulse doesn't start it anew.
    std::uint64_t active_since = 0;
    // Only for a repetitive detector: when tick() decides whether it counts again.
    std::uint64_t review_at = 0;
    std::deque<std::uint64_t> activations; // of the last hour

    // The oldest is in front, so the first one younger than an hour ends the search.
    void forget_old() {
        while (!activations.empty() && activations.front() + hour <= now()) activations.pop_front();
    }
};

// Everything below belongs to "ALARM".
class watcher {
  public:
    [[noreturn]] void run();

  private:
    void configure();
    void poll();
    void tick();
    void serve(std::uint32_t requests);
    std::uint32_t unread() const;

    void process(int index);
    void contact_opened(int index);
    void contact_closed(int index);
    bool calls_too_often(int index);
    void omit(int index, omit_state why);
    void restore(int index);
    void omit_or_restore();
    void check_tamper(int index);
    void publish();

    void set_active(int index, bool on) {
        const std::uint32_t bit = 1U << index;
        active_ = on ? active_ | bit : active_ & ~bit;
    }
    bool is(std::uint32_t mask, int index) const { return (mask >> index & 1) != 0; }
    static int omitted(int index) {
        return static_cast<int>(settings.omitted.at(static_cast<std::size_t>(index)));
    }
    static void set_omitted(int index, omit_state state) {
        settings.omitted.at(static_cast<std::size_t>(index)) = static_cast<std::uint32_t>(state);
    }
    detector &at(int index) { return detectors_.at(static_cast<std::size_t>(index)); }

    std::array<detector, most> detectors_;
    std::uint32_t changed_ = 0; // to be read
    std::uint32_t active_ = 0;
    // Contacts in the alarm condition, whichever way they rest; kept for omitted and disabled
    // detectors, too.
    std::uint32_t closed_ = 0;
    std::uint32_t told_active_ = 0;
    std::uint32_t told_closed_ = 0;
    // Makes publish() evaluate the zones even if active_ is the same as before.
    bool must_look_at_zones_ = false;
};

bool is_raw() {
    return settings.mode == detector_mode::raw;
}

// ---------------------------------------------------------------- contacts

void watcher::configure() {
    const int source = static_cast<int>(settings.address[0]);
    const auto inputs = configured_inputs(source);
    std::uint32_t supervised = 0;
    for (int index = 0; index < most; ++index) {
        at(index).where = inputs.at(static_cast<std::size_t>(index));
        if (at(index).where.is_on_panel() && !is_raw()) supervised |= 1U << index;
        // Each detector that has an input is read anew, as it may be another contact now.
        if (at(index).where.device != 0) changed_ |= 1U << index;
        settings.places.at(static_cast<std::size_t>(index)) =
            place_of(at(index).where.device, at(index).where.contact);
    }
    settings.can_be_supervised = supervised;
    for (int index = 0; index < most; ++index)
        if (is(supervised, index)) check_tamper(index);
    // A detector that is gone, or isn't enabled any more, alarms nobody.
    for (int index = 0; index < most; ++index) {
        // An enabled detector that still has an input keeps its activity and its pulse until it is
        // read.
        if (is(settings.enabled, index) && at(index).where.device != 0) continue;
        set_active(index, false);
        at(index).extended_until = 0;
        at(index).active_since = 0;
        // One that is only disabled keeps its closed bit, since its contact still exists.
        if (at(index).where.device == 0) closed_ &= ~(1U << index);
    }
    must_look_at_zones_ = true;
}

void watcher::poll() {
    contacts_poll();
    // Changes of the unit's own contacts are taken once, as one mask, before the loop; other
    // inputs are asked one by one.
    const auto own = contacts_take_changes();
    for (int index = 0; index < most; ++index) {
        const input &where = at(index).where;
        const bool is_own = where.device == PANEL_OWN_INPUTS &&
                            mask64_test_bit(own, static_cast<unsigned>(where.contact));
        if (is_own || take_change(where)) changed_ |= 1U << index;
        // The tamper contact may be a detector, too, whose change is to be taken once.
        if (where.is_on_panel() && !is_raw()) check_tamper(index);
    }
    keyswitch_changed();
}

void watcher::process(int index) {
    const input &where = at(index).where;
    // The exchange uses up the simulation, so it serves for a single reading. The value then goes
    // through the same inversion and sense as a real one.
    int reading = simulated.at(static_cast<std::size_t>(index)).exchange(0) - 1;
    if (reading >= 0)
        log_printf(LOG_DEBUG, "ALARMS: simulated alarm\n");
    else
        reading = read(where);
    // Must come before the inversion: 0xFFFF isn't 0 and would pass for a contact's state.
    if (reading == no_reading) return; // and stays marked
    changed_ &= ~(1U << index);
    // Boards on the bus tell 0 for a closed contact, the other inputs 1.
    if (where.is_on_bus()) reading = reading == 0 ? 1 : 0;
    const std::uint32_t supervised = settings.supervised & settings.can_be_supervised;
    const std::uint32_t sense = settings.address[0] == SOURCE_GENERIC
                                    ? static_cast<std::uint32_t>(settings.generic_sense.load())
                                    : settings.sense.words[0].load();
    // A supervised contact alarms when closed, whatever its sense bit. Otherwise a sense bit of 1
    // means that it rests closed: a reading of 0 then equals alarms_when_closed, and
    // contact_closed() is called for the open contact.
    const bool alarms_when_closed = is(supervised, index) || !is(sense, index);
    if ((reading != 0) == alarms_when_closed)
        contact_closed(index);
    else
        contact_opened(index);
}

// "Closed" means in the alarm condition here. May be called again for a contact that was closed
// already, as after a rescan, so what counts calls looks for a change first.
void watcher::contact_closed(int index) {
    const bool was_closed = is(closed_, index);
    closed_ |= 1U << index;
    detector &own = at(index);
    // A repetitive detector is still counted while omitted, because the review in tick() needs to
    // know whether it has calmed down.
    if (omitted(index) == REPETITIVE && !was_closed) {
        own.forget_old();
        own.activations.push_back(now());
    }
    if (omitted(index) != NOT_OMITTED) return;
    if (!is(settings.enabled, index)) {
        set_active(index, false);
        return;
    }
    const bool is_new = !is(active_, index);
    // Closing again ends the extension but not the activity: the detector stays active until it
    // opens and a new pulse has run out.
    own.extended_until = 0;
    if (own.active_since == 0) own.active_since = now();
    // Only a detector that wasn't active makes a new call; closing within its own pulse isn't
    // counted. When this one is a call too many, omit() has already cleared the activity.
    if (is_new && calls_too_often(index)) return;
    set_active(index, true);
}

void watcher::contact_opened(int index) {
    const bool was_closed = is(closed_, index);
    closed_ &= ~(1U << index);
    detector &own = at(index);
    // Opening proves nothing for a repetitive detector; it waits for its review.
    if (omitted(index) == REPETITIVE) return;
    if (omitted(index) == STUCK) {
        errlog_printf("Omit-detector: Restoring stuck detector %d", index + 1);
        restore(index);
    }
    // Reading an open contact once more must not lengthen the pulse, and an inactive detector has
    // none.
    if (!was_closed || !is(active_, index)) return;
    const std::uint32_t seconds = settings.duration.at(static_cast<std::size_t>(index));
    // Only sets the end; tick() clears the activity. So even with a duration of 0 the detector
    // stays active until the next tick().
    own.extended_until = now() + seconds * second;
    log_printf(LOG_DEBUG, "ALARMS: contact clear on %d, pulse extend by %u seconds\n", index + 1,
               seconds);
}

// ---------------------------------------------------------------- detectors that can't be trusted

bool watcher::calls_too_often(int index) {
    const std::uint32_t limit = settings.repeat_limit.at(static_cast<std::size_t>(index));
    if (is_raw() || limit == 0) return false;
    detector &own = at(index);
    // The present call is counted, too: with a limit of 5, the fifth within an hour omits the
    // detector and never makes it active.
    own.activations.push_back(now());
    own.forget_old();
    if (own.activations.size() < limit) return false;
    omit(index, REPETITIVE);
    // After omit(), which sets review_at to 0. The activations are kept for the review.
    own.review_at = now() + hour;
    report_detector_repetitive(index + 1);
    alarm_calls.count(COUNT_REPETITIVE);
    return true;
}

// Ends activity and pulse at once but leaves closed_ alone, as the contact itself hasn't changed.
void watcher::omit(int index, omit_state why) {
    detector &own = at(index);
    set_omitted(index, why);
    set_active(index, false);
    own.extended_until = 0;
    own.active_since = 0;
    own.review_at = 0;
    errlog_printf("Omit-detector: Omitting detector %d, %s", index + 1, omit_names[why]);
    sv_post_change("alm_omit_string");
}

void watcher::restore(int index) {
    set_omitted(index, NOT_OMITTED);
    detector &own = at(index);
    own.activations.clear();
    own.active_since = 0;
    own.review_at = 0;
    // Read anew, so that a contact which is still closed alarms again without having to open
    // first.
    changed_ |= 1U << index;
    sv_post_change("alm_omit_string");
}

void watcher::omit_or_restore() {
    const std::uint32_t to_omit = omit_request.exchange(0);
    const std::uint32_t to_restore = restore_request.exchange(0);
    for (int index = 0; index < most; ++index) {
        // An omission by hand replaces another cause. The detector then no longer comes back by
        // opening or by a review.
        if (is(to_omit, index) && omitted(index) != BY_HAND) omit(index, BY_HAND);
        // After omitting, so a detector named in both masks ends up restored. Those that aren't
        // omitted are passed over, which lets a caller ask for all 32.
        if (!is(to_restore, index) || omitted(index) == NOT_OMITTED) continue;
        errlog_printf("Omit-detector: Restoring %s detector %d", omit_names[omitted(index)],
                      index + 1);
        restore(index);
    }
}

// Acts only when the state changes, so a lasting tamper is logged, reported and counted once. A
// disabled detector counts as not tampered.
void watcher::check_tamper(int index) {
    const input &where = at(index).where;
    const bool is_tampered =
        comms_report_tamper(where.device, where.contact) > 0 && is(settings.enabled, index);
    const std::uint32_t bit = 1U << index;
    const bool was_tampered = (settings.tampered & bit) != 0;
    if (is_tampered == was_tampered) return;
    // The two states differ here, so flipping the bit sets or clears it as needed.
    settings.tampered ^= bit;
    sv_post_change("alm_tamper");
    if (!is_tampered) return;
    const bool is_open = read(where) == 1;
    errlog_printf("System-Status : %s circuit tamper on alarm %d (device %d, contact %d)",
                  is_open ? "open" : "short", index + 1, where.device, where.contact);
    if ((reporting_mode() & REPORT_TAMPER) != 0) report_detector_tamper(index + 1, is_open);
    alarm_calls.count(COUNT_TAMPER);
}

// ---------------------------------------------------------------- time

void watcher::tick() {
    // First of all, so that the loop below works with the inputs of the board that has come.
    if (bus_board_has_come()) {
        configure();
        zones_start_anew();
    }
    int last = 0;
    changed_ |= read_again.exchange(0);
    for (int index = 0; index < most; ++index) {
        detector &own = at(index);
        // Keeps the highest detector with a reading, not how many there are: if only 1 to 16 and
        // 25 answer, this gives 25.
        if (read(own.where) != no_reading) last = index + 1;
        if (own.extended_until != 0 && own.extended_until <= now()) {
            own.extended_until = 0;
            own.active_since = 0;
            set_active(index, false);
            log_printf(LOG_DEBUG, "ALARMS: contact cleared on %d (pulse extension expired)\n",
                       index + 1);
        }
        if (is_raw()) continue;
        const std::uint64_t stuck = settings.stuck_time.at(static_cast<std::size_t>(index));
        // Both bits are needed: a detector whose contact has opened is active during its pulse,
        // yet not stuck.
        if (stuck != 0 && own.active_since != 0 && own.active_since + stuck * second < now() &&
            is(active_ & closed_, index)) {
            omit(index, STUCK);
            report_detector_stuck(index + 1);
            alarm_calls.count(COUNT_STUCK);
        }
        if (own.review_at == 0 || own.review_at > now()) continue;
        own.forget_old();
        const std::uint32_t limit = settings.repeat_limit.at(static_cast<std::size_t>(index));
        // A limit of 0 means that nobody counts calls any more, so the detector comes back at its
        // review.
        if (limit == 0 || own.activations.size() < limit) {
            errlog_printf("Omit-detector: Restoring repetitive detector %d", index + 1);
            restore(index);
        } else {
            log_printf(LOG_DEBUG,
                       "ALARMS: Detector %d is repetitive and activated %zu times in 1 hour "
                       "period\n",
                       index + 1, own.activations.size());
            // The count can't fall before the oldest call is an hour old. With a limit of 5 and
            // six calls left, the next review comes when the first of them expires.
            own.review_at = own.activations.empty() ? now() + hour : own.activations.front() + hour;
        }
    }
    settings.contacts = static_cast<std::uint32_t>(last);
    must_look_at_zones_ = true; // some end by themselves
}

// ---------------------------------------------------------------- the thread

void watcher::serve(std::uint32_t requests) {
    // Several bits may come with one wake-up. New inputs are set up first, so that the other
    // requests work on them.
    if ((requests & REQUEST_CONFIGURE) != 0) configure();
    if ((requests & REQUEST_OMIT) != 0) omit_or_restore();
    // Only pulses end here; a detector whose contact is still closed stays active.
    if ((requests & REQUEST_CLEAR_PULSES) != 0)
        for (int index = 0; index < most; ++index)
            if (at(index).extended_until != 0) {
                log_printf(LOG_DEBUG, "ALARMS: cleared pulse extension on %d\n", index + 1);
                at(index).extended_until = 0;
                at(index).active_since = 0;
                set_active(index, false);
            }
    // Also for detectors that aren't omitted yet, which REQUEST_TRUST_AGAIN leaves alone.
    if ((requests & REQUEST_FORGET_CALLS) != 0)
        for (detector &each : detectors_) each.activations.clear();
    if ((requests & REQUEST_TRUST_AGAIN) != 0)
        for (int index = 0; index < most; ++index)
            if (omitted(index) == REPETITIVE) {
                errlog_printf("Omit-detector: Restoring repetitive detector %d", index + 1);
                restore(index);
            }
    if ((requests & REQUEST_RESCAN) != 0)
        for (int index = 0; index < most; ++index)
            if (at(index).where.device != 0) changed_ |= 1U << index;
    if ((requests & REQUEST_SIMULATE) != 0)
        for (int index = 0; index < most; ++index)
            if (simulated.at(static_cast<std::size_t>(index)) != 0) changed_ |= 1U << index;
    if ((requests & REQUEST_ROUTES) != 0) zones_end_routes();
    if ((requests & (REQUEST_ZONES | REQUEST_ROUTES)) != 0) must_look_at_zones_ = true;
}

// Contacts of a panel are awaited only where a port is for one: it may answer long after the start.
std::uint32_t watcher::unread() const {
    // After the round of process(), what is still marked had no reading or was just restored.
    std::uint32_t awaited = changed_ & settings.enabled;
    if (awaited == 0 || ser_port_of_usage("EnhCom") != 0) return awaited;
    for (std::size_t index = 0; index < detectors_.size(); ++index)
        if (detectors_[index].where.is_on_panel()) awaited &= ~(1U << index);
    return awaited;
}

// Zones first: from here on a camera records its event.
void watcher::publish() {
    // The shared masks are set before anybody is told, so that those who look there find the new
    // state.
    settings.active.words[0] = active_;
    settings.closed = closed_;
    settings.unread = unread();
    if (active_ != told_active_ || must_look_at_zones_) {
        must_look_at_zones_ = false;
        // The exchange hands each short activity to one evaluation, even if the detector is
        // inactive again by now.
        zones_evaluate(shorts.exchange(0));
    }
    if (active_ != told_active_) {
        pic_set_active_alarms(active_);
        sv_post_change("alm_active");
        alarm_calls.tell_streams(active_);
    }
    if (closed_ != told_closed_) {
        pic_set_active_detectors(closed_);
        sv_post_change("detector_state");
    }
    // Last, as both comparisons above need what was told before.
    told_active_ = active_;
    told_closed_ = closed_;
}

void watcher::run() {
    configure();
    contacts_poll();
    tick();
    bool has_state = false;
    const std::uint32_t begin = timer_get_ticks();
    std::uint32_t last_poll = begin;
    std::uint32_t last_tick = begin;
    for (;;) {
        for (int index = 0; index < most; ++index)
            if (is(changed_, index)) process(index);
        publish();
        // Boards on lines need a moment before they tell what their contacts say.
        constexpr std::uint32_t patience = 5000;
        // The first state is chosen once, after publish(): when all enabled detectors have been
        // read, or else when patience has run out.
        if (!has_state &&
            ((changed_ & settings.enabled) == 0 || timer_ticks_since(begin) > patience)) {
            evaluate_startup_state();
            has_state = true;
        }

        const std::uint32_t interval = is_raw() ? 25 : 100;
        // Limited to the interval, since the unsigned subtraction below would wrap if the poll is
        // overdue.
        const std::uint32_t passed = std::min(timer_ticks_since(last_poll), interval);
        std::uint32_t requests = 0;
        // Waits for a request or until the next poll. The time is rounded up, so that a rest
        // shorter than a tick doesn't become a wait of 0 and a busy loop. If a tick were 10 ms, 25
        // ms would give 34 / 10 = 3 ticks.
        OS_EVENT_FLAG_TIMEDWAIT(&alarm_events, ~0U, OS_EVENT_ANY | OS_EVENT_CONSUME, &requests,
                                (interval - passed + kernel::ms_per_tick - 1) /
                                    kernel::ms_per_tick);
        serve(requests);
        // Requests wake the thread early, so the time passed decides about polling, not the number
        // of rounds.
        if (timer_ticks_since(last_poll) >= interval) {
            last_poll = timer_get_ticks();
            poll();
        }
        if (timer_ticks_since(last_tick) >= second) {
            last_tick = timer_get_ticks();
            tick();
        }
    }
}

} // namespace

// Never waits for "ALARM". Before the start a request is dropped; run() begins with configure() in
// any case.
void ask(std::uint32_t requests) {
    if (is_running) os_event_flag_set(&alarm_events, requests, OS_EVENT_OR);
}

} // namespace detectors

using namespace detectors;

void detectors_start() {
    if (is_running) return;
    OS_EVENT_FLAG_CREATE(&alarm_events, "alarm");
    // After the event flags exist, because from here on ask() uses them.
    is_running = true;
    // Static, as the thread goes on using it after this function has returned.
    static watcher the_watcher;
    const auto run = [](std::intptr_t, void *) { the_watcher.run(); };
    create_task("ALARM", run, 0, nullptr, 0x4000, 10);
    add_commands();
}

std::uint32_t detectors_active() {
    return static_cast<std::uint32_t>(settings.active.get());
}

std::uint32_t detectors_closed() {
    return settings.closed;
}

std::uint32_t detectors_unread() {
    return settings.unread;
}

std::uint32_t detectors_in_tamper() {
    return settings.tampered;
}

// Made from the settings, as the watcher's own fields belong to "ALARM". If only detector 2 is in
// that state, the mask is 2.
static std::uint32_t omitted_as(omit_state state) {
    std::uint32_t mask = 0;
    for (std::size_t i = 0; i < most; ++i)
        if (settings.omitted[i] == static_cast<std::uint32_t>(state)) mask |= 1U << i;
    return mask;
}

std::uint32_t detectors_repetitive() {
    return omitted_as(REPETITIVE);
}

std::uint32_t detectors_stuck() {
    return omitted_as(STUCK);
}

void detectors_simulate(int detector, int value) {
    if (detector < 1 || detector > most) return;
    // Stored before asking, since serve() marks only detectors whose entry isn't 0.
    simulated.at(static_cast<std::size_t>(detector - 1)) = (value != 0 ? 1 : 0) + 1;
    ask(REQUEST_SIMULATE);
}

void detectors_virtual_input(int number, bool on) {
    const std::uint32_t place = place_of(PANEL_VIRTUAL, number);
    // No end at the first match: generic detectors may share one place.
    for (std::size_t i = 0; i < most; ++i)
        if (settings.places[i] == place) {
            // Noted here, so that an input which is off again before "ALARM" reads it still
            // reaches the zones.
            if (on && settings.omitted[i] == NOT_OMITTED) shorts |= settings.enabled & 1U << i;
            ask(REQUEST_RESCAN | REQUEST_ZONES);
        }
}

void detectors_restore_by_cause(std::string_view cause_code) {
    errlog_printf("Omit-detector: Restoring all detectors due to cause code %.*s",
                  static_cast<int>(cause_code.size()), cause_code.data());
    // Names all 32; omit_or_restore() picks those that are omitted.
    restore_request = ~0U;
    ask(REQUEST_OMIT);
}

int detectors_test() {
    for (std::size_t i = 0; i < most; ++i) {
        const std::uint32_t place = settings.places[i];
        // Takes a place apart again: 0x0102 is device 1, contact 2. An enabled detector without a
        // device has no reading and is found, too.
        if ((settings.enabled >> i & 1) != 0 &&
            detectors_read_input(static_cast<int>(place >> 8), static_cast<int>(place & 0xff)) ==
                no_reading)
            return static_cast<int>(i) + 1;
    }
    return 0;
}

void detectors_clear_pulses() {
    ask(REQUEST_CLEAR_PULSES);
}

void detectors_rescan(bool people_were_in) {
    // Restoring a repetitive detector clears its calls anyway. So people_were_in matters for the
    // others, whose calls are kept when it is false.
    ask(REQUEST_RESCAN | REQUEST_TRUST_AGAIN | (people_were_in ? REQUEST_FORGET_CALLS : 0U));
}

void detectors_look_at_routes() {
    ask(REQUEST_ROUTES);
}

void detectors_look_at_zones(std::uint32_t changed) {
    // Before asking, so that the evaluation this request causes finds them.
    shorts |= changed & settings.enabled;
    ask(REQUEST_ZONES);
}
