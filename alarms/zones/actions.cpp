// What an active zone does beside recording. "ZONE_ACT" drives relays, sounds and cameras, and
// hands over the report; "ZONE_TELL" does what may wait for a drive or a network.
#include "alarms/zones/internal.h"

#include "alarms/events/events.h"
#include "alarms/panel/panel.h"
#include "alarms/reporting/reporting.h"
#include "alarms/services/services.h"
#include "alarms/setstate/setstate.h"
#include "alarms/telling/telling.h"
#include "board/eeprom/eeprom.h"
#include "board/systemstate/systemstate.h"
#include "board/watchdog/watchdog.h"
#include "runtime/encodings/encodings.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/protect/protect.h"
#include "store/record/record.h"
#include "sysvars/errlog/errlog.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <optional>

namespace zones {

// These three do nothing until another part of the program sets them, so the actions can call them
// without a test. An empty picture means that there is none.
std::string (*take_picture)(const activation &) = [](const activation &) { return std::string(); };
void (*show_on_monitors)(activation &, bool) = [](activation &, bool) {};
void (*follow_motion)() = [] {};

namespace {

// Alarm counters of the network's management.
enum counter : int { COUNT_ZONE = 4, COUNT_HANDLER_ZONE = 19 };

// Timer ticks here are milliseconds, while durations and wall times are seconds.
constexpr std::uint32_t second = 1000;

// The time is taken when the job is queued, so the length of an event doesn't grow with the wait
// in the queue.
struct job {
    activation_ptr zone;
    bool begins = false;
    std::uint64_t time = 0; // milliseconds since the start
};

// Any thread may add, and "ZONE_ACT" takes. The semaphore has to be created by start_actions
// before the first job is added.
class job_queue {
  public:
    os_sem news;

    void add(const job &one) {
        {
            const std::lock_guard hold(lock_);
            jobs_.push_back(one);
        }
        // Posted after the lock is released, so that the woken thread doesn't run straight into
        // it.
        os_sem_post(&news);
    }
    std::optional<job> take() {
        const std::lock_guard hold(lock_);
        // Nothing to take is a normal answer: it ends the inner loop of run_actions.
        if (jobs_.empty()) return {};
        job next = jobs_.front();
        jobs_.pop_front();
        return next;
    }
    std::size_t size() {
        const std::lock_guard hold(lock_);
        return jobs_.size();
    }

  private:
    std::mutex lock_; // guards the queue
    std::deque<job> jobs_;
};
// A siren doesn't wait for the mail of another zone: "ZONE_ACT" leaves to "ZONE_TELL" what may
// wait.
job_queue urgent;
telling_jobs patient;

// Contacts that chatter while a drive hangs fill no memory.
void add_job(const activation_ptr &zone, bool begins) {
    constexpr std::size_t most_waiting = 2000;
    if (zone->is_left_out) return;
    // Only a beginning can be refused, at 2000 waiting jobs. The end of an accepted zone is queued
    // however many wait, or its relays would stay on. The end of a refused one is dropped above,
    // since nothing was begun for it.
    zone->is_left_out = begins && urgent.size() + patient.alarms() >= most_waiting;
    if (zone->is_left_out)
        errlog_printf("Zone %d (%s) is only recorded: too many wait", zone->zone,
                      zone->title.c_str());
    else
        urgent.add({zone, begins, timer_get_ticks64()});
}

// ---------------------------------------------------------------- pictures that wait for a camera

struct late_picture {
    // In timer milliseconds, which don't jump when the clock is set.
    std::uint64_t due;
    int camera;
    std::string title;
};
// Filled and emptied by jobs and loops of one thread, so it needs no lock.
std::deque<late_picture> late_pictures; // of "ZONE_TELL"

void take_pictures(const activation &zone) {
    for (int camera = 1; camera <= 64; ++camera) {
        // Camera 1 is bit 0.
        if ((zone.cameras >> (camera - 1) & 1) == 0) continue;
        // The first move of this camera to a real preset decides how long its picture waits. A
        // camera that isn't moved has no delay.
        const auto move = std::ranges::find_if(zone.presets, [&](const preset_move &each) {
            return each.camera == camera && each.preset > 0;
        });
        // Seconds, ten minutes at most. A negative delay becomes 0, which also keeps the unsigned
        // product below from wrapping.
        const int delay = move == zone.presets.end() ? 0 : std::clamp(move->delay, 0, 600);
        constexpr std::size_t most_late = 32;
        // When 32 pictures wait already, a further one is taken at once rather than left out, even
        // if the camera is still on its way.
        if (delay == 0 || late_pictures.size() >= most_late)
            async_record(camera, "REC", zone.title);
        else
            late_pictures.push_back(
                {timer_get_ticks64() + std::uint64_t{second} * delay, camera, zone.title});
    }
}

void take_late_pictures() {
    // The test also takes the picture, which works because it is called exactly once for each
    // entry. The whole queue is looked at, as delays differ and the entries aren't in the order of
    // their due times.
    std::erase_if(late_pictures, [](const late_picture &each) {
        if (each.due > timer_get_ticks64()) return false;
        async_record(each.camera, "REC", each.title);
        return true;
    });
}

// ---------------------------------------------------------------- protection

// Up to its end, however long it lasts: a minute more each time. Where the clock was set meanwhile,
// what is recorded since then.
void protect(activation &zone) {
    constexpr std::uint32_t ahead = 60;
    const std::uint32_t now = timer_wall_seconds();
    const std::uint32_t begun = alarm_begin(zone.time, zone.begin);
    // Time before the alarm counts only while its begin is still the one first noted. It is never
    // more than begun, so the subtraction below can't go under zero.
    const std::uint32_t before = begun == zone.time ? std::min(zone.before, begun) : 0;
    // While the zone is active, the end lies two minutes beyond now and its duration, though it is
    // renewed after one. That leaves a minute for a renewal that has to wait. With a duration of
    // 10 at second 1000 the end is 1130, and the renewal is due at 1060. After the end of the zone
    // it is the planned end or now, whichever is later.
    const std::uint32_t end =
        zone.has_ended ? std::max(begun + zone.duration, now) : now + zone.duration + 2 * ahead;
    // Set before the attempt, so a failed one is repeated for an active zone after a minute, not
    // in every round.
    zone.protected_until = timer_get_ticks64() + ahead * second;
    zone.protected_from = begun;
    log_printf(LOG_DEBUG,
               "ZONES: update_alarm_protection() for zone %d, alarm_time %u, duration %u (expiry "
               "time %u)\n",
               zone.zone, begun, zone.duration, now + zone.protection);
    if (fs_protect(begun - before, end, now + zone.protection, &zone.protection_number) ==
        FS_PROTECT_FAILED)
        errlog_printf("Zone %d: its pictures couldn't be protected", zone.zone);
}

void extend_protections() {
    for (const activation_ptr &each : active_ones()) {
        // Two things call for a renewal: the minute is over, or the clock was set and the begin
        // now works out differently from the one protected.
        const bool has_time =
            each->protected_until > timer_get_ticks64() &&
            alarm_begin(each->protected_from, each->begin) == each->protected_from;
        // Zero means that the first protection hasn't been made, or that a renewal is already
        // queued.
        if (each->protected_until == 0 || has_time) continue;
        // Without this the next round would queue the same work again. The job itself sets the new
        // time.
        each->protected_until = 0; // until it is done
        patient.add(telling::PROTECTION, each, [each] { protect(*each); });
    }
}

// ---------------------------------------------------------------- the event

db_event event_of(const activation &zone) {
    // Leaves the event open: its length is the planned one until close_event replaces it.
    db_event event;
    event.time = zone.time;
    event.utc_offset = zone.utc_offset;
    event.camera =
        static_cast<std::uint32_t>(zone.event_camera > 0 ? zone.event_camera : zone.camera);
    event.name = utf8_cut(zone.event_title.empty() ? zone.title : zone.event_title, 32);
    event.text = utf8_cut(zone.handler, 24);
    // Numbers above the highest zone are not passed on; the event then has 0.
    event.sub_number = zone.zone <= most ? zone.zone : 0;
    event.type = zone.handler == "AlmRecv" ? EVENT_EXTERNAL_ALARM : EVENT_ZONE_ALARM;
    event.pre_seconds = zone.before;
    event.post_seconds = zone.duration;
    event.status = EVENT_INITIALISED;
    event.archive = alarm_calls.archives_events() ? EVENT_AWAITS_ARCHIVE : 0;
    return event;
}

void store_event(activation &zone) {
    // What comes back is how close_event names this event later. tell queues the storing before
    // tell_end queues the closing, both under the same kind.
    zone.event = dbase_keep_event(event_of(zone));
}

// Once its end is known, its length is, too.
void close_event(const activation &zone, std::uint64_t end) {
    db_event event;
    // Milliseconds become whole seconds, rounded down, but never less than the planned duration.
    // With 10 planned, an end after 25,900 ms gives 25 and one after 4000 ms gives 10.
    event.post_seconds =
        std::max(zone.duration, static_cast<std::uint32_t>((end - zone.begin) / second));
    event.status = EVENT_INITIALISED | EVENT_CLOSED;
    dbase_end_event(zone.event, alarm_begin(zone.time, zone.begin), event);
}

// ---------------------------------------------------------------- messages

bool is_armed() {
    // Profile 0 is the unarmed state; any other number counts as armed.
    return system_state_profile() != 0;
}

void report(const activation &zone) {
    zone_report told;
    told.zone = zone.zone;
    told.title = zone.title;
    told.level = zone.level;
    told.camera = zone.camera;
    told.cameras = zone.cameras;
    told.detectors = zone.detectors;
    told.time = zone.time;
    told.is_entry_route = zone.is_entry_route;
    told.metadata = zone.text;
    // The report has room for one preset, so the first valid one is taken and later ones are
    // passed over.
    for (const preset_move &each : zone.presets)
        if (each.preset > 0 && told.preset.empty()) told.preset = std::to_string(each.preset);
    report_zone(told);
}

void send_mail(const activation &zone) {
    alarm_mail mail;
    mail.address = zone.mail_address;
    mail.subject = zone.mail_subject.empty() ? "Alarm-Report" : zone.mail_subject;
    std::string site;
    {
        // Held just for the copy of the name, not while a picture is taken or the mail is sent,
        // which can last.
        const sv_guard held;
        site = sys_unit_name();
    }
    // The body is HTML, so names are escaped, or a "<" in a title would be read as markup. A body
    // given with the zone goes out as it is.
    mail.body =
        zone.mail_body.empty()
            ? str_printf("Site-Id: %s<br>\r\nActivating-Channel: %d<br>\r\nResponse-Area: "
                         "%s<br>\r\n",
                         html_escape(site).c_str(), zone.camera, html_escape(zone.title).c_str())
            : zone.mail_body;
    mail.picture = zone.mail_picture;
    // A picture that came with the zone goes first. A new one is taken only if the mode asks for
    // it, and the mail is sent even if none results.
    if (mail.picture.empty() && (zone.mode & ZONE_PICTURE_REPORT) != 0) {
        mail.picture = take_picture(zone);
        mail.is_thumbnail = stricmp(mail_size(zone.zone), "TN") == 0;
    }
    if (alarm_calls.send_mail(mail) < 0) errlog_printf("Zone %d: no mail could be sent", zone.zone);
}

// Queued for every zone that begins, so whether messages are wanted at all is decided here. A
// variable that can't be read counts as off, like 0.
void send_sms(const activation &zone) {
    char enabled[12] = "";
    if (sv_sysvar_value("sms_enable", enabled, sizeof enabled) != 0) return;
    // Base 0 accepts decimal and, with 0x in front, hexadecimal.
    const auto ways = static_cast<std::uint32_t>(std::strtoul(enabled, nullptr, 0));
    if (ways == 0) return;
    // This bit selects the wording for people, with time and position. Without it the short form
    // with title and zone number is sent.
    constexpr std::uint32_t in_plain_text = 0x100;
    const std::string text =
        (ways & in_plain_text) != 0
            ? str_printf(
                  "ALARM, %s, %s %+05d, ", zone.title.c_str(),
                  time_text(std::int64_t{zone.time} + zone.utc_offset, "%H:%M:%S %d-%m-%Y").c_str(),
                  zone.utc_offset / 36) +
                  alarm_calls.position(true)
            : str_printf("ALARM?%s&%d", zone.title.c_str(), zone.zone);
    if (alarm_calls.send_sms(text) < 0)
        errlog_printf("Zone %d: no text message could be sent", zone.zone);
}

void upload(const activation &zone) {
    // The usual port of FTP.
    constexpr int port = 21;
    if (alarm_calls.upload({zone.upload_host, zone.upload_user, zone.upload_password,
                            zone.upload_folder, zone.upload_file, port}) < 0)
        errlog_printf("Zone %d: %s couldn't be sent", zone.zone, zone.upload_file.c_str());
}

void run_script(const activation &zone) {
    log_printf(LOG_DEBUG, "ZONES: active cscript %s. zone %d\n", zone.script.c_str(), zone.zone);
    const std::string path = "/" + std::string(eeprom_boot.appdrive) + "/qnc/zones/" + zone.script;
    // The name is checked before the path is used: one with a separator or a leading dot would
    // point outside the folder of zone scripts. The script gets the zone number as its argument.
    if (!is_file_name(zone.script) || alarm_calls.run_script(path, std::to_string(zone.zone)) < 0)
        log_printf(LOG_ERROR, "ZONES: Failed to run %s as a background task\n",
                   zone.script.c_str());
}

// ---------------------------------------------------------------- cameras, and the unit itself

void move_cameras(const activation &zone) {
    for (const preset_move &each : zone.presets) {
        // Beyond these ranges there is no such camera or preset, and the two digits of each field
        // would no longer be enough. Camera 5 and preset 12 give "*205~*912~".
        if (each.camera < 1 || each.camera > 64 || each.preset < 1 || each.preset > 99) continue;
        // Together, or another alarm's camera would go there.
        if (alarm_calls.telemetry_keys(str_printf("*2%02d~*9%02d~", each.camera, each.preset)) < 0)
            log_printf(LOG_ERROR, "ZONES: camera %d can't be moved to preset %d\n", each.camera,
                       each.preset);
    }
}

// There is one for each of the first cameras.
void set_status_flag(int camera, bool on) {
    constexpr int flags = 16;
    // Camera 1 has bit 0. Cameras above 16 have no flag, and for them nothing happens.
    if (camera >= 1 && camera <= flags) sys_state_bit_set(camera - 1, on);
}

// The next time it comes up again, and stays so however long the contact is closed.
void take_system_down(const activation &) {
    constexpr std::uint32_t shut_down = 100;
    // The first such alarm only marks the system as stopping. One that arrives when it is no
    // longer up restarts the unit.
    if (system_up_state() == SYSTEM_UP) {
        log_printf(LOG_DEBUG, "ZONES: zone_system_down, system_running, marking system down.\n");
        set_system_up_state(SYSTEM_STOPPING, "ZONE action marking system down");
    } else {
        log_printf(LOG_DEBUG, "ZONES: zone_system_down, system not running, restarting.\r\n");
        wdog_restart(shut_down);
    }
}

// ---------------------------------------------------------------- "ZONE_ACT"

void play_sound(const activation &zone) {
    // A file goes before a numbered message. With neither, or with number 0, nothing is played and
    // nothing logged.
    if (!zone.sound_file.empty()) {
        if (alarm_calls.play_file(zone.sound_file, zone.sound, zone.sound_channel,
                                  zone.sound_volume) < 0)
            log_printf(LOG_ERROR, "ZONES: %s can't be played\n", zone.sound_file.c_str());
    } else if (zone.sound > 0 &&
               alarm_calls.play_message(zone.sound, zone.sound_channel, zone.sound_volume) < 0) {
        log_printf(LOG_ERROR, "ZONES: message %d can't be played\n", zone.sound);
    }
}

void act(const activation_ptr &zone) {
    activation &own = *zone;
    const std::uint32_t mode = own.mode;
    log_printf(LOG_DEBUG, "ZONES: Process Zone %d/%s (%s) active, mode %08X\n", own.zone,
               own.handler.c_str(), own.title.c_str(), mode);
    // Settled first, because the report below reads it, and as the unit is armed now, not when the
    // contact closed.
    own.is_entry_route = (mode & ZONE_ENTRY_INITIATOR) != 0 && is_armed();
    if (own.is_entry_route) {
        log_printf(LOG_DEBUG, "ZONES: log entry initiator on zone %d\n", own.zone);
        system_entry_begins();
    }
    if ((mode & (ZONE_SETS_SYSTEM | ZONE_OVERRIDES_SYSTEM)) == 0)
        panel_alarm_begins(&own, own.begin, (mode & ZONE_ENTRY_INITIATOR) != 0);
    if ((mode & ZONE_RELAYS) != 0) switch_relays_on(zone);
    // An entry while armed is reported even if the zone isn't set to report.
    if ((mode & ZONE_REPORT) != 0 || own.is_entry_route) report(own);
    if ((mode & ZONE_SOUND) != 0) play_sound(own);
    move_cameras(own);
    // After the moves, since each of those names a camera as well. The other way round the last
    // camera moved would stay selected, not the zone's own.
    if ((mode & ZONE_SELECTS_CAMERA) != 0 && own.camera != 0)
        alarm_calls.telemetry_keys(str_printf("*2%02d~", own.camera));
    if ((mode & ZONE_STATUS_FLAG) != 0) set_status_flag(own.camera, true);
    show_on_monitors(own, true);
    // Zones that come from handlers have a counter of their own.
    alarm_calls.count(own.zone < handler_zones ? COUNT_ZONE : COUNT_HANDLER_ZONE);
}

void stop_acting(const activation_ptr &zone) {
    activation &own = *zone;
    log_printf(LOG_DEBUG, "ZONES: Process zone %d (%s) clear\n", own.zone, own.title.c_str());
    panel_alarm_ends(&own);
    if ((own.mode & ZONE_RELAYS) != 0) switch_relays_off(zone);
    // Zones can share a camera. The flag stays on while another active one still needs it.
    if ((own.mode & ZONE_STATUS_FLAG) != 0 && !is_camera_needed(own.camera, ZONE_STATUS_FLAG))
        set_status_flag(own.camera, false);
    show_on_monitors(own, false);
}

// What "ZONE_TELL" does for it.
void tell(const activation_ptr &zone) {
    const std::uint32_t mode = zone->mode;
    // Each job holds its own copy of the pointer, so the activation is still there when the work
    // is done, however late. The reference to zone lasts only for this call.
    const auto add = [&zone](telling kind, auto work) {
        patient.add(kind, zone, [zone, work] { work(*zone); });
    };
    if ((mode & ZONE_PICTURES) != 0) add(telling::AT_ONCE, take_pictures);
    add(telling::AT_ONCE, send_sms);
    if ((mode & ZONE_EVENT) != 0) add(telling::EVENTS, store_event);
    if (!zone->script.empty()) add(telling::EVENTS, run_script);
    if ((mode & ZONE_PROTECT) != 0) add(telling::PROTECTION, protect);
    if (!zone->upload_file.empty()) add(telling::LAST, upload); // before a mail takes the picture
    if ((mode & ZONE_MAIL) != 0) add(telling::LAST, send_mail);
    // A contact that is already closed at the start doesn't count here, or the unit would go down
    // again each time it comes up.
    if ((mode & ZONE_SYSTEM_DOWN) != 0 && !zone->is_from_start)
        add(telling::LAST, take_system_down);
}

void tell_end(const activation_ptr &zone, std::uint64_t time) {
    // Uses the time at which the end was queued, not the time at which this job gets its turn.
    if ((zone->mode & ZONE_EVENT) != 0)
        patient.add(telling::EVENTS, zone, [zone, time] { close_event(*zone, time); });
    // Once more at the end, so that the protection stops at the real end and not at the last one
    // set in advance.
    if ((zone->mode & ZONE_PROTECT) != 0)
        patient.add(telling::PROTECTION, zone, [zone] { protect(*zone); });
}

void run_actions(std::intptr_t, void *) {
    for (;;) {
        // Wakes after a second even without a job, because follow_motion has to be called
        // regularly.
        os_sem_timedwait(&urgent.news, os_ticks_per_second());
        follow_motion();
        // Takes all that waits, so the semaphore may have been counted up further than needed. The
        // next waits then return at once and find nothing, which does no harm.
        while (const auto next = urgent.take()) {
            if (next->begins) {
                // What is urgent is done before the rest is even queued, so the relays and sounds
                // of this zone don't depend on the state of the other thread.
                act(next->zone);
                tell(next->zone);
            } else {
                stop_acting(next->zone);
                tell_end(next->zone, next->time);
            }
        }
    }
}

// ---------------------------------------------------------------- "ZONE_TELL"

void run_messages(std::intptr_t, void *) {
    for (;;) {
        patient.wait();
        // Late pictures and protections are looked after before each job, not just after the last
        // one. Otherwise a long row of mails would hold them up until the cameras have moved on or
        // a protection has run out.
        do {
            take_late_pictures();
            extend_protections();
        } while (patient.do_next());
    }
}

} // namespace

// The queues come first, since both tasks wait for them as soon as they run. No zone may begin or
// end before this was called.
void start_actions() {
    OS_SEM_CREATE(&urgent.news, "zone_act", 0);
    patient.create("zone_tell");
    create_task("ZONE_ACT", run_actions, 0, nullptr, 0x4000, 10);
    create_task("ZONE_TELL", run_messages, 0, nullptr, 0x4000, 10);
}

// Returns without waiting for the actions, so a thread that watches contacts isn't held up by a
// camera or a network.
void begin_actions(const activation_ptr &zone) {
    add_job(zone, true);
}

// Belongs after begin_actions for the same activation. Where that one was left out, this does
// nothing.
void end_actions(const activation_ptr &zone) {
    add_job(zone, false);
}

// A plain name within one folder: "night.txt" passes, while "", "..", "../night.txt" and "a:night"
// don't. Dots further on are allowed.
bool is_file_name(std::string_view name) {
    return !name.empty() && name.front() != '.' &&
           name.find_first_of("/\\:") == std::string_view::npos;
}

} // namespace zones
