// The named devices, and who drives their outputs.
#include "alarms/relays/relays.h"

#include "alarms/relays/internal.h"
#include "alarms/relays/outputs.h"
#include "alarms/reporting/reporting.h"
#include "alarms/services/services.h"
#include "board/contacts/contacts.h"
#include "cmd/services/services.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <utility>

namespace relays {

namespace {

constexpr int virtual_outputs = 16;

std::atomic<bool> has_started{false};

os_guarded<std::vector<relay_device>> &list() {
    static os_guarded<std::vector<relay_device>> all("relay_sem");
    return all;
}

// Every output that somebody has wanted something of. Free while one is driven.
using output_map = std::map<place, output>;
os_guarded<output_map> &outputs() {
    static os_guarded<output_map> all("relay_todo");
    return all;
}
output &at(output_map &all, const place &where) {
    return all.try_emplace(where, where).first->second;
}

os_sem work, work_elsewhere;

bool is_virtual(const std::string &device) {
    return stricmp(device, "virtual") == 0;
}

// ---------------------------------------------------------------- driving

int drive_once(const relay_device &device, const place &where, relay_order order) {
    if (device.drive == nullptr || where.output >= device.outputs) return -1;
    return device.drive(device.device, where.output, order) < 0 ? -1 : 0;
}

// As the output was told last. A slow device may be told two things at once: whoever is done last
// sees to it that the later one holds.
int perform(const place &where) {
    for (;;) {
        const auto device = find_device(where.device);
        if (!device) return -1;
        relay_order order;
        std::uint64_t number = 0;
        {
            const auto all = outputs().lock();
            const output &own = at(*all, where);
            order = own.told();
            number = own.number();
            if (!device->host.empty() && order.on)
                note_kept(where.device, where.output, own.is_kept());
        }
        const int result = drive_once(*device, where, order);
        const auto all = outputs().lock();
        output &own = at(*all, where);
        if (own.number() != number) continue;
        if (result == 0) own.was_driven();
        if (result == 0 && !device->host.empty() && !order.on)
            note_kept(where.device, where.output, false);
        return result;
    }
}

bool is_there(const place &where) {
    const std::string &name = where.device;
    const auto device = await_device(name);
    if (!device)
        log_printf(LOG_DEBUG, "RELAYS: failed to find device %s\n", name.c_str());
    else if (device->drive == nullptr)
        log_printf(LOG_DEBUG, "RELAYS: no drive function for device %s\n", name.c_str());
    else if (where.output < 0 || where.output >= device->outputs)
        log_printf(LOG_DEBUG, "RELAYS: illegal index (%d) on device %s\n", where.output,
                   name.c_str());
    else
        return true;
    return false;
}

int give_order(const place &where, relay_order order, std::uint32_t pulse_ms,
               std::uint32_t delay_ms) {
    if (!has_started) {
        log_printf(LOG_DEBUG, "RELAYS: driven before the start\n");
        return -1;
    }
    if (!is_there(where)) return -1;
    if (is_virtual(where.device) && delay_ms == 0 && pulse_ms != 0) // the bus ends those
        return std::min(alarm_calls.bus_pulse(where.output, order.on, pulse_ms), 0);
    const moment now = timer_get_ticks64();
    bool is_taken = true;
    {
        const auto all = outputs().lock();
        output &own = at(*all, where);
        if (delay_ms == 0)
            own.order(order, pulse_ms, now);
        else
            is_taken = own.order_later(order, pulse_ms, now + delay_ms);
    }
    if (!is_taken)
        log_printf(LOG_ERROR, "RELAYS: too many pulses, output %d of %s isn't driven\n",
                   where.output, where.device.c_str());
    const int result = !is_taken ? -1 : delay_ms != 0 ? 0 : perform(where);
    wake();
    return result;
}

// ---------------------------------------------------------------- holders

relay_order order_of(relay_use use) {
    return {.on = use != relay_use::is_off, .is_work = use == relay_use::works};
}

// The one that he has, whatever number it has by now.
std::optional<place> find_place(const output_map &all, const relay_id &relay, const void *who) {
    for (const auto &[where, each] : all)
        if (each.is_held_as(relay, who)) return where;
    if (relay.is_by_number()) return place_of(relay.number);
    return relay.number < 1 ? std::nullopt : std::optional(place{relay.device, relay.number - 1});
}

std::optional<place> note_hold(const relay_id &relay, const void *who, relay_use use,
                               std::uint32_t delay_ms, bool is_driven_here) {
    const moment now = timer_get_ticks64();
    const auto all = outputs().lock();
    auto where = find_place(*all, relay, who);
    if (!where) return {};
    output &own = at(*all, *where);
    own.hold(relay, who, order_of(use),
             delay_ms != 0 ? std::optional(now + delay_ms) : std::nullopt);
    if (!is_driven_here) own.drive_at(now);
    return where;
}

// ---------------------------------------------------------------- what happens by itself

// Devices that were away keep nobody waiting: what has failed comes last.
std::optional<place> take_due(bool elsewhere) {
    const moment now = timer_get_ticks64();
    const auto rank = [](const output &own) { return std::pair(own.has_failed(), own.next()); };
    const auto all = outputs().lock();
    for (;;) {
        output_map::value_type *first = nullptr;
        for (auto &each : *all)
            if (each.second.is_elsewhere() == elsewhere && each.second.next() <= now &&
                (first == nullptr || rank(each.second) < rank(first->second)))
                first = &each;
        if (first == nullptr) return {};
        if (first->second.go_on(now)) return first->first;
    }
}

void perform_all_due(bool elsewhere) {
    while (const auto where = take_due(elsewhere)) {
        if (perform(*where) == 0) continue;
        const auto all = outputs().lock();
        at(*all, *where).try_again(timer_get_ticks64());
    }
}

void wait_for_next(os_sem &news, bool elsewhere) {
    constexpr moment look_after_boards = 10'000;
    const moment now = timer_get_ticks64();
    moment next = now + look_after_boards;
    for (const auto all = outputs().lock(); const auto &[where, each] : *all)
        if (each.is_elsewhere() == elsewhere) next = std::min(next, each.next());
    os_sem_timedwait(
        &news, static_cast<std::int64_t>(next - std::min(next, now)) / kernel::ms_per_tick + 1);
    while (os_sem_trywait(&news) == 0) {
    }
}

// Boards on the bus take seconds to answer at first, for which neither the start nor recording
// waits, nor the end of a pulse.
std::atomic<bool> boards_are_known{false};

void look_for_boards_once(std::intptr_t, void *) {
    look_for_boards();
    boards_are_known = true;
    wake();
}

void run(std::intptr_t, void *) {
    for (;; wait_for_next(work, false)) {
        perform_all_due(false);
        if (!boards_are_known) continue;
        look_for_boards();
        serve_relay_settings();
        follow_cameras();
        follow_globals();
        tell_panel();
    }
}

// A device that doesn't answer keeps this unit's own doors open no longer.
void run_elsewhere(std::intptr_t, void *) {
    for (;;) {
        perform_all_due(true);
        wait_for_next(work_elsewhere, true);
    }
}

// What its outputs were told while it was away, it never heard.
void follow_device(const relay_device &device) {
    const moment now = timer_get_ticks64();
    const auto all = outputs().lock();
    for (auto &[where, each] : *all)
        if (stricmp(where.device, device.name) == 0) each.follow_device(now);
}

} // namespace

bool place::operator<(const place &other) const {
    const int order = stricmp(device, other.device);
    return order != 0 ? order < 0 : output < other.output;
}

bool is_built_in(const std::string &device) {
    return is_virtual(device) || stricmp(device, "wdog") == 0;
}

void move_to_panel() {
    const moment now = timer_get_ticks64();
    const auto all = outputs().lock();
    std::vector<output::holder> moved;
    for (auto &[where, each] : *all)
        for (const output::holder &own : std::vector(each.holders())) {
            const int number = number_of(where.device, where.output);
            if (!own.asked.is_by_number() || own.asked.number == number) continue;
            moved.push_back(own);
            each.release(own.who, {.is_work = true}, now);
        }
    for (const output::holder &each : moved)
        if (const auto where = place_of(each.asked.number))
            at(*all, *where).hold(each.asked, each.who, each.what, each.due);
    for (int relay = 1; const auto where = place_of(relay); ++relay) {
        // Those of boards have other numbers now, by which they rest closed or open.
        if (!all->contains(*where) && !zone_relay_rests_closed(relay)) continue;
        output &each = at(*all, *where);
        if (stricmp(where->device, "local") == 0) board_relay_set(where->output, each.rests_on());
        each.drive_at(now);
    }
}

void hold_soon(const relay_id &relay, const void *who, relay_use use) {
    note_hold(relay, who, use, 0, false);
    wake();
}

void release_after_start(const std::string &device, int output) {
    {
        const auto all = outputs().lock();
        relays::output &own = at(*all, {device, output});
        if (own.number() != 0) return; // somebody has driven it since
        own.release(nullptr, {.is_work = true}, timer_get_ticks64());
    }
    wake();
}

std::vector<relay_device> devices() {
    const auto all = list().lock();
    for (relay_device &each : *all)
        if (each.name == "local") each.outputs = own_relays(); // the panel may have come
    return *all;
}

std::optional<relay_device> find_device(const std::string &name) {
    const std::vector<relay_device> all = devices();
    const auto found = std::ranges::find_if(
        all, [&](const relay_device &each) { return stricmp(each.name, name) == 0; });
    return found == all.end() ? std::nullopt : std::optional(*found);
}

bool has_looked_for_boards() {
    return boards_are_known;
}

bool await_boards() {
    if (!has_started || boards_are_known) return false;
    while (!boards_are_known) OS_SLEEP(1);
    return true;
}

std::optional<relay_device> await_device(const std::string &name) {
    auto device = find_device(name);
    if (!device && await_boards()) device = find_device(name);
    return device;
}

void wake() {
    if (!has_started) return;
    os_sem_post(&work);
    os_sem_post(&work_elsewhere);
}

} // namespace relays

using namespace relays;

void relays_settings_init() {
    cmd_calls.switch_relay = [](int relay, bool on) { return relay_set(relay, on); };
    create_relay_settings();
    create_global_settings();
    create_fault_settings();
}

void relays_start() {
    if (has_started) return;
    log_printf(LOG_DEBUG, "RELAYS: add relays\n");
    OS_SEM_CREATE(&work, "nr_ext_evt", 0);
    OS_SEM_CREATE(&work_elsewhere, "nr_ext_evt2", 0);
    const auto drive_virtual = [](void *, int output, relay_order order) {
        return alarm_calls.bus_pulse(output, order.on, 0);
    };
    const auto drive = [](void *, int output, relay_order order) {
        return drive_own(output, order.on);
    };
    *list().lock() = {
        {"virtual", "Outputs that trigger zones and scripts", "", virtual_outputs, drive_virtual,
         nullptr},
        {"wdog", "IP Watchdog device", "", 2, nullptr, nullptr},
        {"local", "On-board relays", "", own_relays(), drive, nullptr},
    };
    has_started = true;
    for (int output = 0; output < own_relays(); ++output) drive_own(output, false);
    for (const relay_device &each : devices()) follow_device(each); // alarms may have been first
    add_commands();
    watch_faults();
    if (create_task("NR_BOARDS", look_for_boards_once, 0, nullptr, 0x4000, 10) == nullptr)
        boards_are_known = true; // "NR_PULSE" does it alone
    create_task("NR_PULSE", run, 0, nullptr, 0x4000, 10);
    create_task("NR_PULSE_EXT", run_elsewhere, 0, nullptr, 0x4000, 10);
    start_keeping();
}

int relay_add_device(const relay_device &device) {
    if (!has_started) {
        log_printf(LOG_DEBUG, "RELAYS: not initialised\n");
        return 0;
    }
    log_printf(LOG_DEBUG, "RELAYS: add relay device %s\n", device.name.c_str());
    int result = device.outputs;
    {
        const auto all = list().lock();
        const auto found = std::ranges::find_if(
            *all, [&](const relay_device &each) { return stricmp(each.name, device.name) == 0; });
        if (found == all->end()) {
            all->push_back(device);
        } else {
            result = found->host == device.host ? -1 : -2;
            found->host = device.host;
            if (found->drive == nullptr) {
                found->drive = device.drive;
                found->device = device.device;
            }
        }
    }
    follow_device(device);
    if (result == -1) log_printf(LOG_DEBUG, "RELAYS: device already exists\n");
    if (result == -2) log_printf(LOG_DEBUG, "RELAYS: device name exists, replacing entry\n");
    wake(); // the variables list it
    return result;
}

bool relay_id::is_by_number() const {
    return device.empty() || stricmp(device, "local") == 0;
}

int relay_hold(const relay_id &relay, const void *who, relay_use use, std::uint32_t delay_ms) {
    const auto where = note_hold(relay, who, use, delay_ms, true);
    const int result = !where || !is_there(*where) ? -1 : delay_ms != 0 ? 0 : perform(*where);
    wake();
    return result;
}

void relay_release(const relay_id &relay, const void *who, relay_use use) {
    {
        const auto all = outputs().lock();
        relay_order back = order_of(use);
        back.on = !back.on;
        if (const auto where = find_place(*all, relay, who))
            at(*all, *where).release(who, back, timer_get_ticks64());
    }
    wake();
}

void relay_forget(const void *who) {
    for (const auto all = outputs().lock(); auto &[where, each] : *all) each.forget(who);
}

bool relay_is_held(const relay_id &relay, const void *who) {
    const auto all = outputs().lock();
    const auto where = find_place(*all, relay, who);
    if (!where) return false;
    const output &own = at(*all, *where);
    return who == nullptr ? !own.holders().empty() : own.is_held(who);
}

bool relay_is_on(const relay_id &relay) {
    const auto all = outputs().lock();
    const auto where = find_place(*all, relay, nullptr);
    return where && at(*all, *where).told().on;
}

int relay_work_for(const relay_id &relay, std::uint32_t pulse_ms, std::uint32_t delay_ms) {
    if (relay.is_by_number() && relay.number > own_relays()) (void)await_boards();
    const auto where = find_place({}, relay, nullptr);
    constexpr relay_order works{.on = true, .is_work = true};
    return where ? give_order(*where, works, pulse_ms, delay_ms) : -1;
}

int drive_named_relay(const std::string &device, int output, bool on, std::uint32_t pulse_ms,
                      std::uint32_t delay_ms) {
    return give_order({device, output}, {.on = on}, pulse_ms, delay_ms);
}

void relay_turn_round(int relay) {
    {
        const auto all = outputs().lock();
        if (const auto where = place_of(relay)) at(*all, *where).turn_round(timer_get_ticks64());
    }
    follow_globals(relay);
    wake();
}
