// "RADAR": reads what the radar says, and stores who drove too fast.
#include "vehicle/radar/internal.h"

#include "alarms/events/events.h"
#include "alarms/telling/telling.h"
#include "board/hwconfig/hwconfig.h"
#include "fs/posix/descriptor.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "sysvars/serialset/serialset.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

namespace radar {

namespace {

constexpr std::uint64_t silence_ms = 2000;

// Shared by the task and whoever calls radar_command or radar_ready. is_heard is true from a
// message until silence or the end of listening; a command needs it.
struct connection {
    int line = -1;
    bool is_heard = false;
};
os_guarded<connection> &link() {
    static os_guarded<connection> the_link("radar");
    return the_link;
}

// debug_port counts from 1 and port from 0: with a debug_port of 1, port 0 is not for the radar.
// listen asks again in each round, so a changed usage ends the task.
bool is_for_radar(int port) {
    return ser_is_usable(port) && ser_usage(port) == SERIAL_RADAR &&
           port + 1 != hw_config.debug_port;
}

int find_port() {
    for (int port = 0; port < serial_port_count; ++port)
        if (is_for_radar(port)) return port;
    return -1;
}

// The event starts 5 s early, or at 0 if the clock stands below 5, and its length grows by the
// same 5 s. A begin of 1000 with 21 s gives 995 and 26 s, which ends at 1021.
db_event event_of(const overspeed &one, std::uint32_t status) {
    constexpr std::uint32_t before = 5;
    db_event event;
    event.time = one.begin - std::min(one.begin, before);
    event.utc_offset = sys_utc_offset();
    event.post_seconds = one.seconds + before;
    event.name = str_printf("Speed %d > %d", one.top, one.limit);
    event.type = EVENT_GPS;
    event.status = status;
    return event;
}

// Stored at once, with the highest speed so far: the next start ends what a power cut leaves.
struct stored_overspeed {
    // Null while no overspeed is stored.
    kept_event_ptr event;
    int top = 0;
};
os_guarded<stored_overspeed> &present() {
    static os_guarded<stored_overspeed> the_event("radar event");
    return the_event;
}

// Called with every message of an overspeed. The first call creates the event, and later ones
// change it only for a higher top, which spares the database a write per message.
void store_so_far(const overspeed &now) {
    const auto stored = present().lock();
    const db_event event = event_of(now, EVENT_INITIALISED);
    if (stored->event == nullptr)
        stored->event = dbase_keep_event(event);
    else if (now.top > stored->top)
        dbase_change_event(stored->event, event);
    stored->top = now.top;
}

void store(const overspeed &ended) {
    // Makes sure that there is an event to end, with the final top speed in it.
    store_so_far(ended);
    const db_event end = event_of(ended, EVENT_INITIALISED | EVENT_CLOSED);
    log_printf(LOG_DEBUG, "RADAR: log overspeed (%u - %u) duration = %u\n", end.time,
               end.time + end.post_seconds, end.post_seconds);
    // Satellites may have set the clock meanwhile: what was recorded since then has the new time.
    const std::uint32_t begun =
        alarm_begin(ended.begin, timer_get_ticks64() - std::uint64_t{ended.seconds} * 1000);
    // Taken out and cleared under one lock, so the next overspeed gets an event of its own.
    const kept_event_ptr event = std::exchange(*present().lock(), {}).event;
    // With the clock unchanged the event keeps its 5 s lead. Otherwise it starts at the corrected
    // begin itself.
    dbase_end_event(event, begun == ended.begin ? end.time : begun, end);
}

void log_status(const reading &now) {
    if (now.is_self_test()) log_printf(LOG_DEBUG, "RADAR: (Status)  Radar in self test\n");
    if (now.is_standby()) log_printf(LOG_DEBUG, "RADAR: (Status)  Radar in standby\n");
    if (now.has(LOW_VOLTAGE)) log_printf(LOG_DEBUG, "RADAR: (Error)  Radar low voltage\n");
    if (now.has(INTERFERENCE)) log_printf(LOG_DEBUG, "RADAR: (Error)  Radar Interference\n");
    if (now.has(SPEED_ALARM)) log_printf(LOG_DEBUG, "RADAR: (Alarm)  Speed alarm\n");
}

// Locked, since the shutdown hook ends an overspeed from outside the task.
os_guarded<speed_watch> &watch() {
    static os_guarded<speed_watch> the_watch("radar speeds");
    return the_watch;
}

std::atomic<bool> is_shutting_down{false};

// Whoever is still too fast is no second event.
std::intptr_t end_overspeed(std::intptr_t value) {
    // Set before the watch is ended: the other way round, a message in between could begin another
    // overspeed.
    is_shutting_down = true;
    const std::optional<overspeed> ended = watch().lock()->end(timer_get_ticks64());
    if (ended) store(*ended);
    return value;
}

// Takes each message through display, watch and storage. It belongs to the task alone, so
// heard_ms_ needs no lock.
class listener {
  public:
    void take(const reading &now) {
        heard_ms_ = timer_get_ticks64();
        link().lock()->is_heard = true;
        if (is_debugging()) log_status(now);
        show(now);
        // The variables and pictures still follow the radar during a shutdown; only the watch
        // stops.
        if (is_shutting_down) return;
        // The watch is locked for this statement only, as finish locks it again.
        const auto ended = watch().lock()->take(now.target, speed_limit(), heard_ms_);
        finish(ended);
    }
    void look_at_silence() {
        // 0 means nothing heard since the last forget, so one silence is reported once.
        if (heard_ms_ != 0 && timer_get_ticks64() - heard_ms_ > silence_ms) {
            log_printf(LOG_DEBUG, "RADAR: Radar message timeout.\n");
            forget();
        }
    }
    // The last speeds aren't those of the next pictures.
    void forget() {
        heard_ms_ = 0;
        link().lock()->is_heard = false;
        show_nothing();
        const auto ended = watch().lock()->end(timer_get_ticks64());
        finish(ended);
    }

  private:
    // Works on a copy of the watch, so its lock isn't held while the database is busy.
    static void finish(const std::optional<overspeed> &ended) {
        const speed_watch now = *watch().lock();
        show_alarm(now.is_active());
        if (ended) store(*ended);
        if (now.is_active()) store_so_far(now.present());
    }

    std::uint64_t heard_ms_ = 0;
};

void listen(int port, int line) {
    constexpr int nap_ticks = 5;
    message_reader messages;
    listener own;
    while (is_for_radar(port)) {
        std::array<std::uint8_t, 128> bytes;
        const int count = posix::read(line, bytes.data(), bytes.size());
        // A message may be spread over several reads; the reader keeps its beginning until the
        // rest comes.
        for (int n = 0; n < count; ++n)
            if (const auto found = messages.take(bytes[static_cast<std::size_t>(n)]))
                own.take(*found);
        if (count <= 0) OS_SLEEP(nap_ticks);
        // Asked in every round, not just when nothing was read: bytes that make no message count
        // as silence too.
        own.look_at_silence();
    }
    // The port is no longer the radar's: what is shown goes, and a running overspeed is stored.
    own.forget();
}

void run(std::intptr_t number, void *) {
    const int port = static_cast<int>(number);
    // Names count from 1: port 0 is /tool/COM1.
    const std::string path = str_printf("/tool/COM%d", port + 1);
    log_printf(LOG_DEBUG, "RADAR: Opening Radar Port : {%s}\n", path.c_str());
    const posix::descriptor line(path, posix::RDWR);
    if (!line) {
        log_printf(LOG_DEBUG, "RADAR: Unable to open radar input port {%s}\n", path.c_str());
        log_printf(LOG_DEBUG, "RADAR: Failed to open radar port.\n");
        return;
    }
    log_printf(LOG_DEBUG, "RADAR: Opened radar input port {%s}\n", path.c_str());
    ser_set_port(port);
    // Set before the first message can allow commands. After listening the link is cleared before
    // the descriptor closes on return, so a command finds no closed line.
    link().lock()->line = line.fd();
    listen(port, line.fd());
    *link().lock() = {};
}

// In the order of radar_key, without gaps: the place is the key less RADAR_LOCK, so 2 is "LOCK"
// and 15 is "2ND".
constexpr std::array key_names = {"LOCK",  "TEST",  "MODE",     "FASTEST", "FRONT",
                                  "PLUS",  "BLANK", "OPPOSITE", "STANDBY", "MENU",
                                  "MINUS", "REAR",  "SAME",     "2ND"};

} // namespace

} // namespace radar

using namespace radar;

int radar_ready() {
    return link().lock()->is_heard ? 1 : 0;
}

int radar_command(int key) {
    // Held until the byte is written, so the task can't clear the link and close the line
    // meanwhile.
    const auto own = link().lock();
    if (!own->is_heard) return -2;
    // A key below 2 wraps round to a huge number, so the one comparison below refuses it as well.
    const auto place = static_cast<std::size_t>(key - RADAR_LOCK);
    if (place >= key_names.size()) {
        log_printf(LOG_DEBUG, "RADAR: Unknown command\n");
        return 0;
    }
    log_printf(LOG_DEBUG, "RADAR: issue %s command\n", key_names[place]);
    log_printf(LOG_DEBUG, "RADAR: issue command {%x} to radar\n", static_cast<unsigned>(key));
    const auto byte = static_cast<std::uint8_t>(key);
    if (const int written = posix::write(own->line, &byte, 1); written != 1) {
        log_printf(LOG_DEBUG, "RADAR: Failed sending data write to radar (%d)\n", written);
        return 0;
    }
    return 1;
}

void radar_start() {
    const int port = find_port();
    if (port < 0) {
        log_printf(LOG_DEBUG, "RADAR: abort task, no port configured\n");
        return;
    }
    // Added before the task exists, so that a shutdown ends whatever overspeed the task begins.
    shutdown_hook_add(end_overspeed);
    if (create_task("RADAR", run, port, nullptr, 8 * 1024, 10) == nullptr)
        log_printf(LOG_ERROR, "RADAR: Error creating radar_task\n");
}
