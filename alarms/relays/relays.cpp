// The named devices, and the drives that are still to come.
#include "alarms/relays/relays.h"

#include "alarms/relays/internal.h"
#include "alarms/services/services.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <limits>

namespace relays {

namespace {

constexpr int virtual_outputs = 16;
constexpr std::size_t most_pending = 128;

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

    bool is_for(const drive &other) const {
        return output == other.output && stricmp(device, other.device) == 0;
    }
};
os_guarded<std::vector<drive>> &pending() {
    static os_guarded<std::vector<drive>> drives("relay_todo");
    return drives;
}
os_sem work;

bool is_virtual(const std::string &device) {
    return stricmp(device, "virtual") == 0;
}

// The end of a pulse has its place before the pulse begins.
bool schedule(const drive &wanted, std::uint32_t delay_ms) {
    const std::uint64_t now = timer_get_ticks64();
    const bool has_end = wanted.pulse_ms != 0 && !is_virtual(wanted.device);
    const auto all = pending().lock();
    std::erase_if(*all, [&](const drive &each) { return each.is_for(wanted); });
    if (all->size() + 2 > most_pending) {
        log_printf(LOG_ERROR, "RELAYS: too many pulses, output %d of %s isn't driven\n",
                   wanted.output, wanted.device.c_str());
        return false;
    }
    if (delay_ms != 0) {
        all->push_back(wanted);
        all->back().due = now + delay_ms;
    }
    if (has_end)
        all->push_back(
            {wanted.device, wanted.output, !wanted.on, 0, now + delay_ms + wanted.pulse_ms});
    return true;
}

int perform(const drive &wanted) {
    if (is_virtual(wanted.device))
        return std::min(alarm_calls.bus_pulse(wanted.output, wanted.on, wanted.pulse_ms), 0);
    const auto device = find_device(wanted.device);
    if (!device || device->drive == nullptr) return -1;
    return device->drive(device->device, wanted.output, wanted.on) < 0 ? -1 : 0;
}

// Those that are due, in their order; and the time until the next one.
std::vector<drive> take_due(std::int64_t *wait_ms) {
    constexpr std::int64_t look_after_boards = 10'000;
    const std::uint64_t now = timer_get_ticks64();
    std::vector<drive> due;
    const auto all = pending().lock();
    std::ranges::stable_sort(*all, {}, &drive::due);
    while (!all->empty() && all->front().due <= now) {
        due.push_back(all->front());
        all->erase(all->begin());
    }
    *wait_ms = look_after_boards;
    if (!all->empty())
        *wait_ms =
            std::min<std::int64_t>(*wait_ms, static_cast<std::int64_t>(all->front().due - now));
    return due;
}

void run(std::intptr_t, void *) {
    for (;;) {
        std::int64_t wait_ms = 0;
        for (const drive &each : take_due(&wait_ms)) perform(each);
        look_for_boards();
        serve_relay_settings();
        follow_health();
        follow_globals();
        os_sem_timedwait(&work, wait_ms / kernel::ms_per_tick + 1);
        while (os_sem_trywait(&work) == 0) {
        }
    }
}

} // namespace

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

void wake() {
    if (has_started) os_sem_post(&work);
}

} // namespace relays

using namespace relays;

void relays_settings_init() {
    create_relay_settings();
    create_global_settings();
    create_fault_settings();
}

void relays_start() {
    if (has_started) return;
    log_printf(LOG_DEBUG, "RELAYS: add relays\n");
    OS_SEM_CREATE(&work, "nr_ext_evt", 0);
    const auto drive = [](void *, int output, bool on) { return drive_own(output, on); };
    *list().lock() = {
        {"virtual", "Outputs that trigger zones and scripts", "", virtual_outputs, nullptr,
         nullptr},
        {"wdog", "IP Watchdog device", "", 2, nullptr, nullptr},
        {"local", "On-board relays", "", own_relays(), drive, nullptr},
    };
    has_started = true;
    for (int output = 0; output < own_relays(); ++output) drive_own(output, false);
    look_for_boards();
    add_commands();
    watch_faults();
    create_task("NR_PULSE", run, 0, nullptr, 0x4000, 10);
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
    if (result == -1) log_printf(LOG_DEBUG, "RELAYS: device already exists\n");
    if (result == -2) log_printf(LOG_DEBUG, "RELAYS: device name exists, replacing entry\n");
    wake(); // the variables list it
    return result;
}

int drive_named_relay(const std::string &name, int output, bool on, std::uint32_t pulse_ms,
                      std::uint32_t delay_ms) {
    if (!has_started) {
        log_printf(LOG_DEBUG, "RELAYS: driven before the start\n");
        return -1;
    }
    const auto device = find_device(name);
    if (!device) {
        log_printf(LOG_DEBUG, "RELAYS: failed to find device %s\n", name.c_str());
        return -1;
    }
    if (device->drive == nullptr && !is_virtual(name)) {
        log_printf(LOG_DEBUG, "RELAYS: no drive function for device %s\n", name.c_str());
        return -1;
    }
    if (output < 0 || output >= device->outputs) {
        log_printf(LOG_DEBUG, "RELAYS: illegal index (%d) on device %s\n", output, name.c_str());
        return -1;
    }
    const drive wanted{name, output, on, pulse_ms, 0};
    if (!schedule(wanted, delay_ms)) return -1;
    const int result = delay_ms != 0 ? 0 : perform(wanted);
    wake();
    return result;
}
