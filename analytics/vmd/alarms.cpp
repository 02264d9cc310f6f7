// "VMD_ALM": what an alarm by motion does, from the first movement until some seconds after the
// last one. What was begun is ended, whatever the settings say by then.
#include "alarms/events/events.h"
#include "alarms/relays/relays.h"
#include "alarms/reporting/reporting.h"
#include "alarms/services/services.h"
#include "alarms/setstate/setstate.h"
#include "alarms/telling/telling.h"
#include "alarms/zones/zones.h"
#include "analytics/vmd/internal.h"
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
#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>

namespace vmd {

namespace {

// ---------------------------------------------------------------- what was found

std::mutex found_lock; // guards the queue
// Filled by trigger on whatever thread finds something, emptied by "VMD_ALM".
std::deque<finding> all_found;
os_sem work;

// Takes the whole queue in one exchange, so that the lock isn't held while the findings are worked
// on.
std::deque<finding> take_found() {
    const std::lock_guard hold(found_lock);
    return std::exchange(all_found, {});
}

struct kind_of_alarm {
    vmd_trigger_kind kind;
    int counter; // of the network's management
    const char *title;
};
// trigger drops kinds that aren't listed here, so begin can look one up without checking the
// result. The counter of motion is that of activity; begin counts a zone under 1 instead.
constexpr kind_of_alarm kinds[] = {
    {VMD_MOTION, 2, "Activity"},       {VMD_PLATE, 9, "ANPR"},
    {VMD_ANALYTICS, 10, "Analytics"},  {VMD_SMOKE, 6, "VSD"},
    {VMD_OTHER_PLATE, 11, "ZRK_ANPR"},
};

// ---------------------------------------------------------------- alarms

struct alarm {
    int camera = 0;
    std::uint32_t mode = 0; // as it began
    int zone = 0;
    int relay = 0;
    std::string title;
    std::uint32_t time = 0;         // UTC seconds
    std::uint64_t begin = 0;        // milliseconds since the start
    bool is_left_out = false;       // "VMD_TELL" hears neither of its begin nor of its end
    kept_event_ptr event = nullptr; // of "VMD_TELL"

    bool does(std::uint32_t what) const { return (mode & what) != 0; }
};
struct camera_state {
    // Null while the camera has no alarm. Jobs of "VMD_TELL" share the alarm, so it may outlive
    // its place here.
    std::shared_ptr<alarm> active;
    std::uint64_t end = 0; // milliseconds since the start
};
// No lock guards these: whatever reads or writes them must run on that thread.
std::array<camera_state, vmd_most_cameras> cameras; // of "VMD_ALM"

// ---------------------------------------------------------------- "VMD_TELL"
//
// Events and mails may wait for a drive or a line. No relay waits with them.

telling_jobs jobs;

// Cameras that chatter while a drive hangs fill no memory.
bool has_room(int camera, const std::string &title) {
    constexpr std::size_t most_waiting = 2000;
    if (jobs.alarms() < most_waiting) return true;
    errlog_printf("Camera %d: \"%s\" is only recorded: too many wait", camera, title.c_str());
    return false;
}

// From some seconds before it to some after this moment, for a day; where the clock was set
// meanwhile, what is recorded since then.
void protect(const alarm &own) {
    constexpr std::uint32_t before = 2;
    constexpr std::uint32_t after = 10;
    constexpr std::uint32_t day = 86400;
    const std::uint32_t now = timer_wall_seconds();
    // This runs at the begin and again at the end. An alarm begun at 1000 and told at once
    // protects 998 to 1010; told again at 1030, it protects 998 to 1040. The minimum below keeps
    // the start from wrapping under 0.
    const std::uint32_t begun = alarm_begin(own.time, own.begin);
    if (fs_protect(begun - (begun == own.time ? std::min(before, begun) : 0), now + after,
                   std::int64_t{now} + day) == FS_PROTECT_FAILED)
        errlog_printf("Motion alarm: its pictures couldn't be protected");
}

std::string site_name() {
    // The name is copied into the returned string before the guard is given up.
    const sv_guard held;
    return sys_unit_name();
}

void send_sms(const alarm &own) {
    char enabled[12] = "";
    if (sv_sysvar_value("sms_enable", enabled, sizeof enabled) != 0) return;
    // Base 0 also takes hexadecimal. Text that isn't a number gives 0, which sends nothing, and
    // bit 0x100 chooses the wording instead of the compact form.
    const auto ways = static_cast<std::uint32_t>(std::strtoul(enabled, nullptr, 0));
    if (ways == 0) return;
    constexpr std::uint32_t in_plain_text = 0x100;
    const std::int32_t offset = sys_utc_offset();
    const bool in_words = (ways & in_plain_text) != 0;
    const std::string place = alarm_calls.position(in_words);
    const std::string text =
        in_words
            ? str_printf("VMD, %s, %s %+05d%s%s,%d,%d", site_name().c_str(),
                         time_text(std::int64_t{own.time} + offset, "%H:%M:%S %d-%m-%Y").c_str(),
                         offset / 36, place.empty() ? "" : ", ", place.c_str(), own.camera,
                         own.zone)
            : str_printf("VMD?%s&%u%s&%d&%d", site_name().c_str(), own.time, place.c_str(),
                         own.camera, own.zone);
    if (alarm_calls.send_sms(text.substr(0, 159)) < 0)
        errlog_printf("Motion alarm of camera %d: no text message could be sent", own.camera);
}

void send_mail(const alarm &own) {
    // Copied under the guard, so the setting can change while the picture is fetched without
    // disturbing this mail.
    const std::string size = [] {
        const sv_guard held;
        return std::string(settings.mail_size);
    }();
    alarm_mail mail;
    mail.subject = "VMD-Report";
    mail.body = str_printf("Site-Id: %s<br>\r\nActivating-Channel: %d<br>\r\nZone: %d<br>",
                           site_name().c_str(), own.camera, own.zone);
    mail.picture = zones_picture_for_mail(own.camera, size, own.title);
    mail.is_thumbnail = stricmp(size, "TN") == 0;
    if (alarm_calls.send_mail(mail) < 0)
        errlog_printf("Motion alarm of camera %d: no mail could be sent", own.camera);
}

// Leaves the kept event in the alarm, where close_event finds it.
void store_event(alarm &own) {
    db_event event;
    event.time = own.time;
    event.utc_offset = sys_utc_offset();
    event.camera = static_cast<std::uint32_t>(own.camera);
    event.name = utf8_cut(own.title, 32);
    event.sub_number = own.zone;
    event.type = EVENT_VMD;
    event.status = EVENT_INITIALISED;
    event.archive = own.does(DOES_ARCHIVE) ? EVENT_AWAITS_ARCHIVE : 0;
    own.event = dbase_keep_event(event);
}

// Needs the event that store_event kept, so both are added as telling::EVENTS.
void close_event(const alarm &own, std::uint32_t seconds) {
    db_event event;
    // An alarm of less than a second divides down to 0 and is stored as 1.
    event.post_seconds = std::max(seconds, 1U);
    event.status = EVENT_INITIALISED | EVENT_CLOSED;
    event.archive = own.does(DOES_ARCHIVE) ? EVENT_AWAITS_ARCHIVE : 0;
    dbase_end_event(own.event, alarm_begin(own.time, own.begin), event);
}

void tell_begin(const std::shared_ptr<alarm> &own) {
    // Each job holds its own share of the alarm, which therefore lives until the last of them is
    // gone, even after end has dropped it.
    const auto add = [&own](telling kind, auto what) {
        jobs.add(kind, own, [own, what] { what(*own); });
    };
    // No mode bit is asked for here: send_sms itself looks up whether messages are enabled, when
    // its turn comes.
    add(telling::AT_ONCE, send_sms);
    if (own->does(DOES_EVENT)) add(telling::EVENTS, store_event);
    if (own->does(DOES_PROTECT)) add(telling::PROTECTION, protect);
    if (own->does(DOES_MAIL)) add(telling::LAST, send_mail);
}

void tell_end(const std::shared_ptr<alarm> &own) {
    // Measured now and not when the job runs, as the job may wait behind others.
    const auto seconds = static_cast<std::uint32_t>((timer_get_ticks64() - own->begin) / 1000);
    if (own->does(DOES_EVENT))
        jobs.add(telling::EVENTS, own, [own, seconds] { close_event(*own, seconds); });
    // The first call reached only some seconds past the begin; this one covers the whole alarm.
    if (own->does(DOES_PROTECT)) jobs.add(telling::PROTECTION, own, [own] { protect(*own); });
}

void run_messages(std::intptr_t, void *) {
    for (;;) {
        // Everything that waits is worked off before the thread sleeps again. A slow mail holds up
        // the jobs behind it, but not "VMD_ALM".
        jobs.wait();
        while (jobs.do_next()) continue;
    }
}

// ---------------------------------------------------------------- "VMD_ALM"

mask64 cameras_with(std::uint32_t mode) {
    // An alarm must have all the bits of mode to be found, so 0 finds every active one. Camera 3
    // is bit 2, or 0x4.
    mask64 found = 0;
    for (const camera_state &each : cameras)
        if (each.active != nullptr && (each.active->mode & mode) == mode)
            found |= mask64{1} << (each.active->camera - 1);
    return found;
}

// All that follows the set of active alarms.
void follow_alarms() {
    // begin and end call this after each change to the cameras. Masks are compared with those told
    // last, so that others hear only of changes; the zones alone are given theirs each time.
    const mask64 active = cameras_with(0);
    if (active != settings.active.get()) {
        settings.active.set(active);
        sv_post_change("vmd_active");
        // Stays on from the first active alarm until the last one has ended, whichever cameras
        // they belong to.
        grelay_set(GRELAY_MOTION, active != 0);
    }
    zones_set_motion(static_cast<std::uint32_t>(cameras_with(DOES_ZONES)));
    static mask64 second = 0;
    if (const mask64 now = cameras_with(DOES_SECOND_RECORDING); now != second)
        sys_set_cam_mask(second = now, SYS_SECOND_RECORDING);
    static mask64 recorded = 0;
    if (const mask64 now = cameras_with(DOES_EVENT_RECORDING); now != recorded)
        as_alarm_mask_changed(recorded = now, ALARM_MASK_MOTION);
}

// Never less than there is between two pictures: movement that goes on is one alarm.
std::uint64_t extension_ms() {
    // A setting of 0 counts as one second, and one above a day as a day.
    return std::uint64_t{std::clamp(settings.extension.load(), 1U, 86400U)} * 1000;
}

// There is one for each of the first cameras.
void set_status_bit(int camera, bool on) {
    constexpr int bits = 16;
    // Cameras from 17 on have no bit and change nothing.
    if (camera <= bits) sys_state_bit_set(camera - 1, on);
}

// Copies the settings as they are now into the alarm and does what must not wait, then leaves
// messages, events and mails to "VMD_TELL". A step that fails is logged, and the others still
// follow.
void begin(const finding &found) {
    const auto index = static_cast<std::size_t>(found.camera - 1);
    const kind_of_alarm &kind = *std::ranges::find(kinds, found.kind, &kind_of_alarm::kind);
    // Zone 0 is activity, which keeps the title and counter of its kind.
    const bool is_zone = found.kind == VMD_MOTION && found.zone != 0;
    const auto own = std::make_shared<alarm>(
        alarm{.camera = found.camera,
              .mode = settings.modes.at(index),
              .zone = found.zone,
              .relay = settings.relays.at(index),
              .title = is_zone ? str_printf("VMD Zone %d", found.zone) : kind.title,
              .time = timer_wall_seconds(),
              .begin = timer_get_ticks64()});
    // The alarm must stand here before follow_alarms, which works out its masks from this array.
    cameras.at(index) = {own, own->begin + extension_ms()};
    log_printf(LOG_DEBUG, "VMD_ALM: VMD triggered on %d/%d\n", found.camera, found.zone);
    follow_alarms();
    // The alarm's address names the holder, and end passes the same one to let the relay go.
    if (own->does(DOES_RELAY) && relay_hold({"", own->relay}, own.get(), relay_use::is_on) != 0)
        errlog_printf("Motion alarm of camera %d: relay %d couldn't be driven", found.camera,
                      own->relay);
    // Activity has zone 0 and so moves no camera. Camera 3 with zone 2 sends "*203~*902~".
    if (own->does(DOES_PRESET) && found.zone > 0 &&
        alarm_calls.telemetry_keys(str_printf("*2%02d~*9%02d~", found.camera, found.zone)) < 0)
        errlog_printf("Motion alarm: camera %d can't be moved", found.camera);
    if (own->does(DOES_PICTURE)) async_record(found.camera, "REC", own->title);
    if (own->does(DOES_MONITOR)) zones_show_motion(found.camera, true);
    if (own->does(DOES_STATUS_BIT)) set_status_bit(found.camera, true);
    if (own->does(DOES_REPORT)) report_motion(found.camera);
    if (own->does(DOES_MESSAGE) && alarm_calls.play_message(settings.messages.at(index), 0, 0) < 0)
        log_printf(LOG_DEBUG, "VMD_ALM: message %d can't be played\n",
                   settings.messages.at(index).load());
    alarm_calls.count(is_zone ? 1 : kind.counter);
    // Decided once for both ends: an alarm left out here isn't told of at its end either, even if
    // there is room by then.
    own->is_left_out = !has_room(own->camera, own->title);
    if (!own->is_left_out) tell_begin(own);
}

// Finds the active alarm with DOES_MONITOR that began last; of two that began together, the higher
// camera wins. With none left, the camera stays 0.
void show_latest() {
    int camera = 0;
    std::uint64_t latest = 0;
    for (const camera_state &each : cameras) {
        if (each.active == nullptr || !each.active->does(DOES_MONITOR) ||
            each.active->begin < latest)
            continue;
        latest = each.active->begin;
        camera = each.active->camera;
    }
    zones_show_motion(camera, false);
}

void end(camera_state &camera) {
    // Taken out first, so that follow_alarms and show_latest no longer count it. This share keeps
    // it alive for the steps below.
    const std::shared_ptr<alarm> own = std::exchange(camera.active, nullptr);
    log_printf(LOG_DEBUG, "VMD_ALM: channel %d activity cleared\n", own->camera);
    follow_alarms();
    if (own->does(DOES_RELAY)) relay_release({"", own->relay}, own.get(), relay_use::is_on);
    if (own->does(DOES_MONITOR)) show_latest();
    if (own->does(DOES_STATUS_BIT)) set_status_bit(own->camera, false);
    if (!own->is_left_out) tell_end(own);
}

// ---------------------------------------------------------------- arming

bool is_armed(std::uint32_t mode) {
    // Indexed by the profile, which must be 0 to 2. A mode with only ARMED_SET is armed in profile
    // 1 and in no other, while ARMED_ALWAYS is enough in each.
    constexpr std::uint32_t by_profile[] = {ARMED_UNSET, ARMED_SET, ARMED_OVERRIDE};
    return (mode & (ARMED_ALWAYS | by_profile[system_state_profile()])) != 0;
}

// Zones are looked at while their camera is enabled and armed.
void follow_arming() {
    // What the zones were last told, so that they are switched only on a change. As run calls this
    // on every pass, new settings or a new profile take effect within about a second.
    static mask64 watched = 0;
    const mask64 enabled = settings.enabled.get();
    for (int camera = 1; camera <= vmd_most_cameras; ++camera) {
        const mask64 bit = mask64{1} << (camera - 1);
        const bool is_on = (enabled & bit) != 0 &&
                           is_armed(settings.modes.at(static_cast<std::size_t>(camera - 1)));
        if (is_on == ((watched & bit) != 0)) continue;
        watched ^= bit;
        is_on ? vmd_zone_enable(camera, 0) : vmd_zone_disable(camera, 0);
    }
}

// ---------------------------------------------------------------- the thread

void take(const finding &found) {
    const auto index = static_cast<std::size_t>(found.camera - 1);
    const bool is_enabled = (settings.enabled.get() >> index & 1) != 0;
    // Smoke and flames have one only where they raise no alarm.
    const bool has_event = found.kind == VMD_SMOKE ? !is_enabled : settings.without_events == 0;
    // A text is stored as an event of its own, closed from the start, whether or not the camera is
    // armed. Only the steps after it can raise an alarm.
    if (!found.text.empty() && has_event && has_room(found.camera, found.text)) {
        const auto event = std::make_shared<db_event>();
        event->time = timer_wall_seconds();
        event->utc_offset = sys_utc_offset();
        event->camera = static_cast<std::uint32_t>(found.camera);
        event->name = utf8_cut(found.text, 32);
        event->type = EVENT_VMD;
        event->status = EVENT_INITIALISED | EVENT_CLOSED;
        jobs.add(telling::EVENTS, event, [event] { dbase_keep_event(*event); });
    }
    // Smoke from a camera that isn't enabled ends here; for other kinds, only the arming is asked
    // about.
    if (found.kind == VMD_SMOKE && !is_enabled) return;
    if (!is_armed(settings.modes.at(index))) return;
    // Further movement only puts off the end: with 5 seconds, findings at 10 s and 13 s let the
    // alarm end at 18 s. The steps of begin aren't repeated, and the alarm keeps its first zone
    // and title.
    if (camera_state &own = cameras.at(index); own.active != nullptr)
        own.end = timer_get_ticks64() + extension_ms();
    else
        begin(found);
}

void run(std::intptr_t, void *) {
    for (;;) {
        // A finding wakes the thread at once. Otherwise it wakes about each second to follow the
        // arming and to end alarms, which may thus end up to a second late.
        os_sem_timedwait(&work, os_ticks_per_second());
        follow_arming();
        const bool is_scripts = settings.scripted != 0;
        // The queue is emptied even while scripts are in charge, so that no old finding raises an
        // alarm afterwards.
        for (const finding &each : take_found())
            if (!is_scripts) take(each);
        // Findings are taken first, so movement just before the end extends the alarm instead of
        // beginning another. Scripts end all active ones at once.
        for (camera_state &each : cameras)
            if (each.active != nullptr && (is_scripts || each.end <= timer_get_ticks64()))
                end(each);
    }
}

} // namespace

// Movement that goes on is one finding until it is looked at; each text counts.
void trigger(finding found) {
    constexpr std::size_t most_waiting = 1000;
    // Later steps index arrays and shift masks by the camera, so a number out of range must stop
    // here.
    if (found.camera < 1 || found.camera > vmd_most_cameras) return;
    if (std::ranges::find(kinds, found.kind, &kind_of_alarm::kind) == std::end(kinds)) return;
    {
        const std::lock_guard hold(found_lock);
        // The zone isn't compared: a second zone of the same camera adds nothing while the first
        // one's finding waits.
        const bool is_known =
            found.text.empty() && std::ranges::any_of(all_found, [&](const finding &each) {
                return each.camera == found.camera && each.kind == found.kind;
            });
        if (is_known || all_found.size() >= most_waiting) return;
        all_found.push_back(std::move(found));
    }
    // Posted once the lock is given up, so that the woken thread needn't wait for it.
    os_sem_post(&work);
}

void start_alarms() {
    // The semaphore and the jobs must exist before the threads that wait on them, and before the
    // first trigger, which posts the semaphore.
    OS_SEM_CREATE(&work, "vmd_act", 0);
    jobs.create("vmd_tell");
    create_task("VMD_ALM", run, 0, nullptr, 0x4000, 10);
    create_task("VMD_TELL", run_messages, 0, nullptr, 0x4000, 10);
}

} // namespace vmd

using namespace vmd;

void vmd_trigger(int camera, vmd_trigger_kind kind, const std::string &text) {
    // Only motion asks for a zone; the other kinds carry 0.
    trigger({camera, kind, kind == VMD_MOTION ? vmd_triggered_zone(camera) : 0, text});
}

mask64 vmd_active_get() {
    return settings.active.get();
}
