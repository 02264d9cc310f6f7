/*
 * Runs archives one at a time on a single task and decides when the next one starts. Each pass of
 * the task's loop asks next_run, which prefers a page's request, then a run that somebody asked
 * for, then what the clock says; perform carries it out, and note_result feeds the outcome back
 * into the timing. Other threads only leave word, in the locked shared_state, in atomics and in
 * the wake flags. What the timing remembers between runs is partly plain data without a lock,
 * because only the task touches it.
 */
#include "transfer/archive/manager.h"

#include "alarms/events/events.h"
#include "alarms/services/services.h"
#include "alarms/setstate/setstate.h"
#include "board/bootwords/bootwords.h"
#include "board/systemstate/systemstate.h"
#include "fs/tree/tree.h"
#include "net/interfaces/interfaces.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/realms/realms.h"
#include "sysvars/core/core.h"
#include "transfer/archive/archive.h"
#include "transfer/archive/copy.h"
#include "transfer/archive/estimate.h"
#include "transfer/archive/extras.h"
#include "transfer/archive/logs.h"
#include "transfer/archive/page.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <deque>

archive_services archive_calls;

namespace archives {

namespace {

// ---------------------------------------------------------------- what is to be done

struct run {
    run_request request{}; // its list is empty when everything that waits is archived
    bool moves_on = true;  // recording, so that the latest events can go, too

    bool is_requested() const { return !request.list.empty(); }
};

struct finished_run {
    int id;
    std::uint32_t events;
    result how;
};

struct shared_state {
    // Stays set until its run has ended, so another request is refused for all that time.
    std::optional<run_request> request; // waits, or runs
    bool is_running = false;
    place_kind running_to = place_kind::ftp;
    int running_id = 0;
    std::deque<finished_run> finished; // the newest first
};
os_guarded<shared_state> shared("reqarch");

enum wake : std::uint32_t { WAKE_RUN = 1, WAKE_PARTITION = 2 };
os_event_flags wakes;
// One flag for each place: asking twice before the task looks gives a single run.
std::array<std::atomic<bool>, place_kinds> asked{};
std::atomic<bool> cancelled{false};
std::atomic<bool> paused{false};

// "ftp_sem_status" tells where the task is around the lock.
template <typename Work> void locked(std::uint32_t first_step, Work work) {
    // The four steps are: about to lock, locked, work done, let go. perform uses 1 to 4 and 5 to 8
    // and then sets 0, so a value that stands still shows where the task hangs.
    settings.lock_step = first_step;
    {
        const auto state = shared.lock();
        settings.lock_step = first_step + 1;
        work(*state);
        settings.lock_step = first_step + 2;
    }
    settings.lock_step = first_step + 3;
}

// ---------------------------------------------------------------- when

// Seconds of the unit's run: clocks are set.
std::int64_t seconds_now() {
    return static_cast<std::int64_t>(timer_get_ticks64() / 1000);
}

std::int64_t last_run = 0;     // that was tried by time
std::uint32_t failed_runs = 0; // since one that succeeded
bool has_run = false;          // since the start
std::int64_t last_day = 0;     // on which the daily one was done
// Recording moves on for the daily one, so that an event of a quiet place doesn't wait for weeks.
// Where the unit was off then, or the archive failed, a later one makes up for it.
bool owes_move = true;
std::atomic<bool> schedule_is_new{true};
std::atomic<bool> is_network_back{false}; // since the last look

// After a failure the next one comes sooner, but not all the time.
bool poll_expired() {
    constexpr std::int64_t first_retry = 60;
    std::int64_t interval = std::max<std::int64_t>(settings.poll, first_retry);
    // With a poll of 3600 the gaps after failures are 120, 240, 480, 960 and 1920 seconds, and
    // from then on 3600. The limit of 10 keeps the shift in range however often it fails.
    if (failed_runs > 0) interval = std::min(interval, first_retry << std::min(failed_runs, 10U));
    const std::int64_t left = last_run + interval - seconds_now();
    settings.poll_countdown = static_cast<std::uint32_t>(std::max<std::int64_t>(left, 0));
    return left <= 0;
}

bool is_daily_time() {
    constexpr std::int64_t day = 86400;
    const std::int64_t now = local_time_now(sys_utc_offset());
    // Both sides are seconds of the local day, so a schedule of 7200 is over from 02:00 on. If the
    // first look is at 03:00, today counts as done; if it is at 01:00, yesterday does, and the run
    // comes at 02:00.
    const bool is_over = now % day >= settings.schedule;
    // Not again after a restart, but once more when it was set to later today.
    if (schedule_is_new.exchange(false)) last_day = is_over ? now / day : now / day - 1;
    if (!is_over || now / day == last_day) return false;
    last_day = now / day;
    return true;
}

bool is_set_up(place_kind where) {
    return where != place_kind::ftp || !chosen_ftp_server().empty();
}

std::optional<run> next_run() {
    // The request is copied and stays in shared_state until perform drops it at the end. The lock
    // is let go with this statement, before the run begins.
    if (const auto state = shared.lock(); state->request) return run{*state->request};
    // Takes one place for each look; the other flags stay set for later passes. These runs heed
    // neither the pause nor is_set_up.
    for (int i = 0; i < place_kinds; ++i)
        if (asked.at(static_cast<std::size_t>(i)).exchange(false))
            return run{{.where = static_cast<place_kind>(i)}};
    const place_kind where = settings.destination == 0   ? place_kind::ftp
                             : settings.destination == 1 ? place_kind::disc
                                                         : place_kind::drive;
    const bool has_daily = (settings.timed & RUNS_DAILY) != 0;
    // is_daily_time has to be asked first, because it also notes the day. Otherwise last_day would
    // go stale while the daily run is off, and switching it on could start one for an hour long
    // past.
    const bool is_daily = is_daily_time() && has_daily;
    owes_move |= is_daily;
    // Each run needs a new disc: the daily one takes all events of its day.
    const bool saves_discs = where == place_kind::disc && has_daily && failed_runs == 0;
    // Vehicles may be near their server for minutes only.
    const bool may_reach_server = is_network_back.exchange(false) &&
                                  (!has_run || failed_runs > 0) && where == place_kind::ftp;
    const bool is_due = poll_expired() || may_reach_server;
    if (may_reach_server) failed_runs = 0; // soon again where it's late or busy
    const bool is_polled = is_due && (settings.timed & RUNS_POLL) != 0 && !saves_discs;
    if (paused || !is_set_up(where) || !(is_daily || is_polled)) return std::nullopt;
    if (is_daily) log_printf(LOG_DEBUG, "DOWNLOAD: scheduled download\n");
    // On a disc only the daily run itself moves recording on; elsewhere a polled one also makes up
    // for a move that is still owed.
    return run{{.where = where}, is_daily || (owes_move && has_daily && where != place_kind::disc)};
}

// ---------------------------------------------------------------- a run

void tell_ftp_state(std::uint32_t state, const char *name) {
    settings.state = state;
    sv_post_change("ftp_download_status");
    log_printf(LOG_DEBUG, "DOWNLOAD: ftp_download_state now %s\n", name);
}

std::unique_ptr<archive_target> open_target(const run &wanted, result *why) {
    switch (wanted.request.where) {
    case place_kind::ftp: return open_ftp_server(why);
    case place_kind::disc: return open_disc(wanted.request.options, why);
    case place_kind::drive: return open_drive(why);
    }
    return nullptr;
}

// The centre's override may have begun before, and then it ends as it was going to.
class recording_override {
  public:
    explicit recording_override(bool is_wanted) {
        // "0" means that nothing is forced. A value that can't be read comes as "", which also
        // leaves everything as it is.
        if (!is_wanted || forced() != "0") return;
        log_printf(LOG_DEBUG, "DOWNLOAD: Switching to override profile.\n");
        const std::uint32_t until = timer_wall_seconds() + settings.override_time;
        download_override_timer_set(until);
        own_ = std::to_string(until);
    }
    ~recording_override() {
        // Another value means that the override was changed in the meantime, and then it isn't
        // this object's to clear.
        if (own_.empty() || forced() != own_) return;
        log_printf(LOG_DEBUG, "DOWNLOAD: Clearing override profile\n");
        download_override_timer_set(0);
    }
    recording_override(const recording_override &) = delete;
    recording_override &operator=(const recording_override &) = delete;

  private:
    static std::string forced() {
        std::array<char, 16> text{};
        return sv_sysvar_value("forced_override", text.data(), text.size()) == 0 ? text.data() : "";
    }

    std::string own_;
};

result archive_to(archive_target &target, const run &wanted, std::uint32_t *count) {
    // What an inspector takes along doesn't keep the events from the server.
    const bool is_copy = wanted.request.where != place_kind::ftp && settings.destination == 0 &&
                         is_set_up(place_kind::ftp);
    std::uint32_t options = wanted.request.options;
    if (is_copy) options |= OPTION_KEEPS_WAITING;
    const server_lists lists = wanted.is_requested() ? server_lists{} : fetch_lists(target);
    if (!lists.is_at_home) return RUN_NOTHING;
    bool is_all_there = true;
    bool is_up_to_now = false;
    const auto events = wanted.is_requested() ? requested_events(wanted.request.list, &is_all_there)
                                              : waiting_events(wanted.moves_on, &is_up_to_now);
    // Whatever comes of them: a line that breaks each time mustn't cost a partition each time.
    // The first one since the start doesn't count: vehicles leave, and come back with new events.
    if (is_up_to_now) owes_move = !has_run;
    *count = static_cast<std::uint32_t>(events.size());
    settings.status[0] = *count;
    log_printf(LOG_DEBUG, "DOWNLOAD: %u total events for download\n", *count);
    // Goes out even when nothing waits, so it has to stay before the return for an empty list.
    report_status(target, lists, *count);
    if (events.empty()) return is_all_there ? RUN_NOTHING : RUN_INCOMPLETE;
    if ((options & OPTION_VIEWER) != 0 && wanted.request.where != place_kind::ftp)
        add_viewer(target);
    if (const std::string list = store_request_list(events); !list.empty())
        target.put(list, request_list_place());
    // Lives to the end of the function, so the override lasts while the files are copied and ends
    // on each way out.
    const recording_override higher_rates(wanted.request.where == place_kind::ftp &&
                                          settings.overrides != 0);
    const result how = download_files(target, events, options);
    // Only a run that went well is marked down for events that weren't found; a failure keeps its
    // own result.
    return how == RUN_DONE && !is_all_there ? RUN_INCOMPLETE : how;
}

result do_run(const run &wanted, std::uint32_t *count) {
    constexpr int least_minutes = 6;
    result how = RUN_DONE;
    // A negative number means that the time is unknown or doesn't matter, and lets the run go on.
    // 5 minutes postpone it, 6 don't.
    if (const int left = minutes_left(); left >= 0 && left < least_minutes) {
        log_printf(LOG_ERROR, "DOWNLOAD: power down in %d minutes, download postponed\n", left);
        return RUN_POSTPONED;
    }
    const std::unique_ptr<archive_target> target = open_target(wanted, &how);
    if (target == nullptr) return how;
    return archive_to(*target, wanted, count);
}

void note_result(const run &wanted, result how) {
    // Relies on the order of the results: up to RUN_NOTHING they are successes, so a run that
    // found no events isn't a failure. perform makes the same comparison.
    const bool succeeded = how <= RUN_NOTHING;
    if (wanted.request.where == place_kind::ftp) {
        settings.last_action = succeeded ? 2 : 1;
        boot_word_write(BOOT_WORD_ARCHIVE_RESULT, settings.last_action);
        log_printf(LOG_DEBUG, "DOWNLOAD: update sticky state to: %u\n",
                   settings.last_action.load());
        if (!succeeded) tell_ftp_state(~0U, "FAIL");
    }
    // A page's request says nothing about the runs by time, so it neither puts off the next poll
    // nor changes the count of failures.
    if (wanted.is_requested()) return;
    last_run = seconds_now();
    has_run = true;
    failed_runs = succeeded ? 0 : failed_runs + 1;
    if (how != RUN_CANCELLED) end_estimate(succeeded);
}

void perform(run wanted) {
    static constexpr const char *names[] = {"ftp", "cd", "drive"};
    const bool is_ftp = wanted.request.where == place_kind::ftp;
    locked(1, [&](shared_state &state) {
        state.is_running = true;
        state.running_to = wanted.request.where;
        state.running_id = wanted.request.id;
        // Cleared under the same lock that sets is_running. cancel_run sets it only while a run is
        // on, so a late cancel of the run before can't hit this one, and one for this run isn't
        // wiped out.
        cancelled = false;
    });
    if (!wanted.is_requested()) wanted.request.options = settings.options;
    settings.status[0] = 0;
    tell_phase(0x10000);
    if (is_ftp) tell_ftp_state(1, "BUSY");
    std::uint32_t count = 0;
    result how = do_run(wanted, &count);
    // Whatever error the abort led to is told as a cancel; a run that came to its end all the same
    // stays a success.
    if (cancelled && how > RUN_NOTHING) how = RUN_CANCELLED;
    log_printf(LOG_DEBUG, "DOWNLOAD: %s FINISHED!!! Success = %d (%d)\n",
               names[static_cast<int>(wanted.request.where)], how <= RUN_NOTHING ? 1 : 0, how);
    note_result(wanted, how);
    // Has to come before the request is dropped below: from then on another one may write its list
    // to the same path, and this would delete it. As long as the list exists, resume_request asks
    // for the run again after a restart.
    if (wanted.is_requested()) posix::unlink(wanted.request.list.c_str());
    locked(5, [&](shared_state &state) {
        constexpr std::size_t remembered = 5;
        state.finished.push_front({wanted.request.id, count, how});
        if (state.finished.size() > remembered) state.finished.pop_back();
        state.is_running = false;
        // Drops only its own request. Another may have been accepted between next_run and the
        // setting of is_running, and that one still waits for its turn.
        if (wanted.is_requested()) state.request.reset();
    });
    if (is_ftp) tell_ftp_state(0, "IDLE");
    tell_phase(0x200000 | how);
    settings.lock_step = 0;
}

// ---------------------------------------------------------------- the task

void await_start() {
    while (system_up_state() != SYSTEM_UP || !fs_is_initialised()) OS_SLEEP(os_ticks_per_second());
}

void wait_for(std::uint32_t bits, int seconds) {
    std::uint32_t value = 0;
    OS_EVENT_FLAG_TIMEDWAIT(&wakes, bits, OS_EVENT_ANY | OS_EVENT_CONSUME, &value,
                            std::int64_t{seconds} * os_ticks_per_second());
}

void archive_task(std::intptr_t, void *) {
    await_start();
    last_run = seconds_now();
    // Goes before is_ready, without which the page turns everybody away, so a request from before
    // the restart gets in ahead of new ones.
    resume_request();
    settings.is_ready = 1;
    for (;;) {
        dbase_end_interrupted();
        // The clock is looked at once in each pass, so without a wake a run by time may start up
        // to a minute late.
        constexpr int look_again = 60;
        constexpr int result_shown = 10;
        if (settings.status[1] != 0) {
            // This may use up WAKE_RUN, which loses nothing: next_run looks at the requests
            // themselves right afterwards.
            wait_for(WAKE_RUN, result_shown);
            tell_phase(0);
        }
        estimate_refresh();
        if (const auto wanted = next_run())
            perform(*wanted);
        else
            wait_for(WAKE_RUN | WAKE_PARTITION, look_again);
    }
}

struct command {
    const char *name;
    const char *help;
    const char *text;
    std::optional<place_kind> where; // none: it only says so
};
constexpr command commands[] = {
    {"ARCHFTP", "Start FTP Archive\r\n", "Starting FTP archive", place_kind::ftp},
    {"AMANFTP", "Start Manual FTP Archive\r\n", "Starting Manual FTP archive", std::nullopt},
    {"ARCHCD", "Start CD Archive\r\n", "Starting CD archive", place_kind::disc},
    {"AMANCD", "Start Manual CD Archive\r\n", "Starting Manual CD archive", std::nullopt},
    {"ARCHDRV", "Start drive Archive\r\n", "Starting drv archive", place_kind::drive},
    {"AMANDRV", "Start Manual Drive Archive\r\n", "Starting Manual drv archive", std::nullopt},
};

// A handler gets only the session, so the index is a template argument and each entry of the table
// has a function of its own.
template <std::size_t index> int run_command(tn_session *) {
    const command &own = commands[index];
    std::fprintf(OS_THREAD_STDOUT_GET(), "%s\r\n", own.text);
    if (own.where) ask_for_run(*own.where);
    return 0;
}

template <std::size_t... index> void add_commands(std::index_sequence<index...>) {
    (tn_cmd_add(commands[index].name, run_command<index>, commands[index].help), ...);
    tn_cmd_add(
        "XXX",
        [](tn_session *) {
            // Holds back only the runs by time; a page's request or a run that was asked for still
            // goes.
            paused = !paused;
            std::fprintf(OS_THREAD_STDOUT_GET(), "Setting pause ca to %d\r\n", paused ? 1 : 0);
            return 0;
        },
        "Set arch dest to drive\r\n");
}

} // namespace

void schedule_again() {
    schedule_is_new = true;
}

void ask_for_run(place_kind where) {
    // Set before the wake, so that the woken task finds it.
    asked.at(static_cast<std::size_t>(where)) = true;
    os_event_flag_set(&wakes, WAKE_RUN, OS_EVENT_OR);
}

answer request_run(const run_request &request, const std::string &text, place_kind *busy_with) {
    {
        const auto state = shared.lock();
        // The lock is held from this check until the request is stored, so of two askers at the
        // same moment only one writes a list. Where a run is on and another request waits, the run
        // is the one that is named.
        if (state->request || state->is_running) {
            *busy_with = state->is_running ? state->running_to : state->request->where;
            return answer::busy;
        }
        fs_mkdir_parents(request.list.c_str());
        // The list is written before the request is set, so a failed write leaves nothing waiting.
        if (fs_store_text("/SAFE_UPD" + request.list, text) != 0) return answer::no_file;
        state->request = request;
    }
    os_event_flag_set(&wakes, WAKE_RUN, OS_EVENT_OR);
    return answer::accepted;
}

bool cancel_run(place_kind *where) {
    const auto state = shared.lock();
    if (!state->is_running) return false;
    *where = state->running_to;
    // A disc or a drive is not interrupted. The result is true all the same, and the caller tells
    // the cases apart by the place.
    if (*where == place_kind::ftp) cancelled = true;
    return true;
}

bool is_wanted(place_kind where) {
    const auto state = shared.lock();
    return (state->is_running && state->running_to == where) ||
           (state->request && state->request->where == where);
}

bool is_cancelled() {
    return cancelled;
}

run_state state_of_run(std::optional<int> id) {
    // Looks at the present run first, where a request that waits for its turn counts as running,
    // and then at the last five that ended. An id that is in neither comes back with phase 0,
    // which the page shows as 0 percent.
    const auto state = shared.lock();
    const bool waits = state->request && !state->is_running;
    const int present = waits ? state->request->id : state->running_id;
    if ((waits || state->is_running) && (!id || *id == present))
        return {true, present, settings.status[1], 0, settings.status[0]};
    for (const finished_run &each : state->finished)
        if (!id || *id == each.id) return {false, each.id, 0x200000, each.how, each.events};
    return {.id = id.value_or(0)};
}

void tell_phase(std::uint32_t phase) {
    settings.status[1] = phase;
    sv_post_change("arch_status");
    sv_commit();
}

int minutes_left() {
    if ((settings.options & OPTION_IGNORES_POWER_DOWN) != 0) return -1;
    return archive_calls.minutes_to_power_down();
}

} // namespace archives

using namespace archives;

std::uint32_t download_status_get(std::uint32_t *events) {
    if (events != nullptr) *events = settings.status[0];
    return settings.status[1];
}

namespace {

bool network_is_there() {
    const std::string port = net_primary_if_get();
    ip_address address{};
    return net_link_status_get(port.c_str()) == 1 && net_if_addr_get(port.c_str(), &address) == 0 &&
           address != ip_address{};
}

// An installer who names a server wants his alarms there. Those of a time without automatic
// archives wait for its end.
bool archives_alarms() {
    return settings.destination != 0 || !text_of(settings.server).empty();
}

} // namespace

void download_init() {
    constexpr int priority = 10;
    constexpr std::size_t stack_size = 16 * 1024;
    log_printf(LOG_DEBUG, "DOWNLOAD: last state: %u\n", settings.last_action.load());
    // Comes before the page, the listeners and the task, since all of them lead to code that uses
    // these flags.
    OS_EVENT_FLAG_CREATE(&wakes, "archive");
    alarm_calls.archives_events = archives_alarms;
    page_start();
    add_commands(std::make_index_sequence<std::size(commands)>());
    for (const rec_domain domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY})
        fs_domain_listener_add(
            [](const fs_partition_change &) {
                os_event_flag_set(&wakes, WAKE_PARTITION, OS_EVENT_OR);
            },
            domain);
    // Added before the look at the network below, so that a return in between isn't missed.
    // Noticing it twice only sets the same flag twice.
    net_on_return_add([](const char *) {
        is_network_back = true;
        os_event_flag_set(&wakes, WAKE_RUN, OS_EVENT_OR);
    });
    if (network_is_there()) is_network_back = true; // it was quicker
    if (create_task("FTP_DL", archive_task, 0, nullptr, stack_size, priority) == nullptr)
        log_printf(LOG_ERROR, "DOWNLOAD: Error creating dload_task\n");
}
