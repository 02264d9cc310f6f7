// The named devices, and the drives that are still to come.
#include "alarms/relays/relays.h"

#include "alarms/relays/internal.h"
#include "alarms/reporting/reporting.h"
#include "alarms/services/services.h"
#include "cmd/services/services.h"
#include "runtime/assertions/assertions.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <limits>

namespace relays {

namespace {

constexpr int virtual_outputs = 16;
constexpr std::size_t most_pending = 128;
constexpr std::uint32_t first_retry_ms = 1000;

std::atomic<bool> has_started{false};

os_guarded<std::vector<relay_device>> &list() {
    static os_guarded<std::vector<relay_device>> all("relay_sem");
    return all;
}

// What shall happen to an output, and when.
struct drive {
    std::string device;
    int output = 0;
    bool on = false;
    std::uint32_t pulse_ms = 0;
    std::uint64_t due = 0; // milliseconds since the start
    bool ends_pulse = false;
    bool is_elsewhere = false;               // its device has an address, and may be away
    bool is_work = false;                    // `on` says so, and its device how the output rests
    std::uint32_t retry_ms = first_retry_ms; // when it fails
    std::uint64_t number = 0;                // in the order in which outputs were driven

    bool is_for(const drive &other) const {
        return output == other.output && stricmp(device, other.device) == 0;
    }
};

struct drive_lists {
    std::vector<drive> pending;
    std::vector<drive> latest; // of each output
    std::uint64_t numbers = 0;

    drive &latest_of(const drive &wanted) {
        const auto found =
            std::ranges::find_if(latest, [&](const drive &each) { return each.is_for(wanted); });
        return found != latest.end() ? *found : latest.emplace_back(wanted);
    }
    // Whatever an output was told before doesn't count any more.
    void note(drive &now) {
        now.number = ++numbers;
        latest_of(now) = now;
    }
};
os_guarded<drive_lists> &drives() {
    static os_guarded<drive_lists> all("relay_todo");
    return all;
}
os_sem work, work_elsewhere;
std::array<std::atomic<bool (*)(int relay)>, 5> keepers{};
std::atomic<bool (*)(const std::string &device, int output)> keeper_elsewhere{nullptr};

bool is_virtual(const std::string &device) {
    return stricmp(device, "virtual") == 0;
}

// Leaves out pulses.
bool is_kept(const drive &output) {
    if (const int relay = number_of(output.device, output.output); relay != 0)
        return grelay_needs(relay) || is_needed_by_keepers(relay);
    const auto is_needed = keeper_elsewhere.load();
    return is_needed != nullptr && is_needed(output.device, output.output);
}

// The end of a pulse that runs, or is still to come; null without one. What failed and is tried
// again is overdue.
drive *end_of_pulse(drive_lists &all, const drive &output) {
    const auto found = std::ranges::find_if(all.pending, [&](const drive &each) {
        return each.ends_pulse && each.retry_ms == first_retry_ms && each.is_for(output);
    });
    return found == all.pending.end() ? nullptr : &*found;
}

// Until its relay rests again.
bool has_pulse(const std::string &device, int output) {
    const auto all = drives().lock();
    const drive *const end = end_of_pulse(*all, {device, output});
    return end != nullptr && end->on == zone_relay_rests_closed(number_of(device, output));
}

// The end of a pulse has its place before the pulse begins. What needs no place is never refused:
// somebody may want to switch a siren off.
bool schedule(drive &wanted, std::uint32_t delay_ms) {
    const std::uint64_t now = timer_get_ticks64();
    const bool has_end = wanted.pulse_ms != 0 && !is_virtual(wanted.device);
    const std::size_t places = (delay_ms != 0 ? 1 : 0) + (has_end ? 1 : 0);
    const auto all = drives().lock();
    // Somebody may need the relay for less time than a pulse that runs.
    const drive *const running = end_of_pulse(*all, wanted);
    const bool goes_on =
        running != nullptr && running->on != wanted.on && (has_end || is_kept(wanted));
    const std::uint64_t earliest_end = goes_on ? running->due : 0;
    const auto is_replaced = [&](const drive &each) {
        return each.is_for(wanted) &&
               (!goes_on || (each.ends_pulse ? has_end : each.on != wanted.on));
    };
    const auto replaced =
        static_cast<std::size_t>(std::ranges::count_if(all->pending, is_replaced));
    if (places != 0 && all->pending.size() - replaced + places > most_pending) {
        log_printf(LOG_ERROR, "RELAYS: too many pulses, output %d of %s isn't driven\n",
                   wanted.output, wanted.device.c_str());
        return false;
    }
    std::erase_if(all->pending, is_replaced);
    wanted.due = now + delay_ms;
    if (delay_ms != 0)
        all->pending.push_back(wanted);
    else
        all->note(wanted);
    if (has_end) {
        drive end = wanted;
        end.on = !wanted.on;
        end.pulse_ms = 0;
        end.due = std::max(end.due + wanted.pulse_ms, earliest_end);
        end.ends_pulse = true;
        end.number = 0;
        all->pending.push_back(end);
    }
    if (wanted.is_elsewhere && wanted.on)
        note_kept(wanted.device, wanted.output, has_end || is_kept(wanted));
    return true;
}

int perform_once(const drive &wanted) {
    if (is_virtual(wanted.device))
        return std::min(alarm_calls.bus_pulse(wanted.output, wanted.on, wanted.pulse_ms), 0);
    const auto device = find_device(wanted.device);
    if (!device || device->drive == nullptr) return -1;
    const auto drive = wanted.is_work && device->work != nullptr ? device->work : device->drive;
    return drive(device->device, wanted.output, wanted.on) < 0 ? -1 : 0;
}

// A slow device may be told two things at once. Whoever is done last sees to it that the later one
// holds.
int perform(drive now) {
    for (;;) {
        const int result = perform_once(now);
        const auto all = drives().lock();
        const drive &latest = all->latest_of(now);
        if (latest.number == now.number || is_virtual(now.device)) {
            if (result == 0 && !now.on && now.is_elsewhere)
                note_kept(now.device, now.output, false);
            return result;
        }
        now = latest;
    }
}

// The next one that is due; without a number when its relay is needed for longer.
std::optional<drive> take_due(bool elsewhere) {
    const auto all = drives().lock();
    const auto next = std::ranges::min_element(all->pending, {}, [elsewhere](const drive &each) {
        return each.is_elsewhere == elsewhere ? each.due : std::uint64_t(-1);
    });
    if (next == all->pending.end() || next->is_elsewhere != elsewhere ||
        next->due > timer_get_ticks64())
        return {};
    drive due = *next;
    due.number = 0;
    all->pending.erase(next);
    if (!due.ends_pulse || !is_kept(due)) all->note(due);
    return due;
}

// A door is locked again, even if its device can't be reached for a while.
void try_again(drive failed) {
    constexpr std::uint32_t longest_ms = 60'000;
    const auto all = drives().lock();
    const auto is_later = [&](const drive &each) { return each.is_for(failed); };
    if (all->latest_of(failed).number != failed.number ||
        std::ranges::any_of(all->pending, is_later))
        return;
    failed.due = timer_get_ticks64() + failed.retry_ms;
    failed.retry_ms = std::min(failed.retry_ms * 2, longest_ms);
    all->pending.push_back(failed);
}

std::int64_t ms_until_next(bool elsewhere) {
    constexpr std::uint64_t look_after_boards = 10'000;
    const std::uint64_t now = timer_get_ticks64();
    std::uint64_t next = now + look_after_boards;
    for (const auto all = drives().lock(); const drive &each : all->pending)
        if (each.is_elsewhere == elsewhere) next = std::min(next, each.due);
    return static_cast<std::int64_t>(next - std::min(next, now));
}

void perform_all_due(bool elsewhere) {
    while (const auto due = take_due(elsewhere))
        if (due->number != 0 && perform(*due) != 0) try_again(*due);
}

void wait_for_next(os_sem &news, bool elsewhere) {
    os_sem_timedwait(&news, ms_until_next(elsewhere) / kernel::ms_per_tick + 1);
    while (os_sem_trywait(&news) == 0) {
    }
}

// Boards on the bus take seconds to answer at first, for which neither the start nor recording
// waits, nor the end of a pulse.
std::atomic<bool> has_looked_for_boards{false};

void look_for_boards_once(std::intptr_t, void *) {
    look_for_boards();
    has_looked_for_boards = true;
    wake();
}

void run(std::intptr_t, void *) {
    for (;; wait_for_next(work, false)) {
        perform_all_due(false);
        if (!has_looked_for_boards) continue;
        look_for_boards();
        serve_relay_settings();
        follow_cameras();
        follow_globals();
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
    const std::uint64_t now = timer_get_ticks64();
    const auto all = drives().lock();
    for (drive &each : all->pending)
        if (each.retry_ms > first_retry_ms && stricmp(each.device, device.name) == 0)
            each.due = std::min(each.due, now);
    for (int output = 0; output < device.outputs; ++output) {
        drive wanted{device.name, output, true};
        wanted.is_elsewhere = true;
        const auto is_same = [&](const drive &each) { return each.is_for(wanted); };
        const auto latest = std::ranges::find_if(all->latest, is_same);
        const bool has_pulse =
            latest != all->latest.end() && latest->on && end_of_pulse(*all, wanted) != nullptr;
        const bool comes_on = std::ranges::any_of(
            all->pending, [&](const drive &each) { return each.on && is_same(each); });
        wanted.due = now;
        const bool is_needed = is_kept(wanted);
        wanted.is_work = is_needed || (has_pulse && latest->is_work);
        if (!comes_on && (has_pulse || is_needed)) all->pending.push_back(wanted);
    }
}

int drive_output(drive wanted, std::uint32_t delay_ms) {
    const std::string &name = wanted.device;
    if (!has_started) {
        log_printf(LOG_DEBUG, "RELAYS: driven before the start\n");
        return -1;
    }
    const auto device = await_device(name);
    if (!device) {
        log_printf(LOG_DEBUG, "RELAYS: failed to find device %s\n", name.c_str());
        return -1;
    }
    if (device->drive == nullptr && !is_virtual(name)) {
        log_printf(LOG_DEBUG, "RELAYS: no drive function for device %s\n", name.c_str());
        return -1;
    }
    if (wanted.output < 0 || wanted.output >= device->outputs) {
        log_printf(LOG_DEBUG, "RELAYS: illegal index (%d) on device %s\n", wanted.output,
                   name.c_str());
        return -1;
    }
    wanted.is_elsewhere = !device->host.empty();
    if (!schedule(wanted, delay_ms)) return -1;
    const int result = delay_ms != 0 ? 0 : perform(wanted);
    wake();
    return result;
}

} // namespace

void release_after_start(const std::string &device, int output) {
    drive end{device, output, false};
    end.ends_pulse = true;
    end.is_elsewhere = true;
    end.is_work = true; // it rests from now on
    end.due = timer_get_ticks64();
    end.retry_ms = 2 * first_retry_ms; // it's no pulse that runs
    const auto is_same = [&](const drive &each) { return each.is_for(end); };
    {
        const auto all = drives().lock();
        if (std::ranges::any_of(all->latest, is_same) || std::ranges::any_of(all->pending, is_same))
            return; // somebody has driven it since
        all->pending.push_back(end);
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

bool await_boards() {
    if (!has_started || has_looked_for_boards) return false;
    while (!has_looked_for_boards) OS_SLEEP(1);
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

bool is_needed_elsewhere(int relay) {
    if (is_needed_by_keepers(relay)) return true;
    const auto place = place_of(relay);
    return place && has_pulse(place->device, place->output);
}

bool is_needed_by_keepers(int relay) {
    return std::ranges::any_of(keepers, [relay](const auto &each) {
        const auto needs = each.load();
        return needs != nullptr && needs(relay);
    });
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
    const auto drive = [](void *, int output, bool on) { return drive_own(output, on); };
    *list().lock() = {
        {"virtual", "Outputs that trigger zones and scripts", "", virtual_outputs, nullptr,
         nullptr},
        {"wdog", "IP Watchdog device", "", 2, nullptr, nullptr},
        {"local", "On-board relays", "", own_relays(), drive, nullptr},
    };
    has_started = true;
    for (int output = 0; output < own_relays(); ++output) drive_own(output, false);
    add_commands();
    watch_faults();
    if (create_task("NR_BOARDS", look_for_boards_once, 0, nullptr, 0x4000, 10) == nullptr)
        has_looked_for_boards = true; // "NR_PULSE" does it alone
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
            if (found->drive == nullptr && !is_virtual(found->name)) {
                found->drive = device.drive;
                found->device = device.device;
            }
        }
    }
    if (!device.host.empty()) follow_device(device);
    if (result == -1) log_printf(LOG_DEBUG, "RELAYS: device already exists\n");
    if (result == -2) log_printf(LOG_DEBUG, "RELAYS: device name exists, replacing entry\n");
    wake(); // the variables list it
    return result;
}

int drive_named_relay(const std::string &device, int output, bool on, std::uint32_t pulse_ms,
                      std::uint32_t delay_ms) {
    return drive_output({device, output, on, pulse_ms}, delay_ms);
}

int work_named_relay(const std::string &device, int output, bool works, std::uint32_t pulse_ms,
                     std::uint32_t delay_ms) {
    const bool rests_closed = zone_relay_rests_closed(number_of(device, output));
    drive wanted{device, output, works != rests_closed, pulse_ms};
    wanted.is_work = true;
    return drive_output(wanted, delay_ms);
}

void relays_ask_before_release(bool (*is_needed)(int relay)) {
    for (auto &each : keepers) {
        bool (*none)(int) = nullptr;
        if (each.compare_exchange_strong(none, is_needed)) return;
    }
    OS_ASSERT(false, 0);
}

void relays_ask_before_release_elsewhere(bool (*is_needed)(const std::string &, int)) {
    keeper_elsewhere = is_needed;
}

bool named_relay_is_needed(const std::string &device, int output) {
    return is_kept({device, output}) || has_pulse(device, output);
}

bool relay_is_needed(int relay) {
    return grelay_needs(relay) || is_needed_elsewhere(relay);
}
