// Pulses of the panel's virtual outputs. Each has its place, so that none stays on for want of one.
#include "telemetry/cbus/internal.h"

#include "alarms/panel/panel.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <atomic>
#include <optional>

namespace cbus {

namespace {

struct output {
    bool on = false; // as it was last asked for
    std::uint32_t orders = 0;
    std::optional<std::int64_t> end_ms{}; // of its pulse
};
os_guarded<std::array<output, 16>> outputs("CBUS_VA");

os_event_flags changed;
std::atomic<bool> running{false};

// Without the lock, since a zone may follow the output and drive others. What was ordered meanwhile
// is driven again, so that the last order holds.
void drive_as_ordered(std::size_t bit) {
    for (;;) {
        const output ordered = (*outputs.lock())[bit];
        comms_drive_output(PANEL_VIRTUAL, static_cast<int>(bit), ordered.on ? 1 : 0);
        if ((*outputs.lock())[bit].orders == ordered.orders) return;
    }
}

// Ends what is due. The ticks until the next end, or -1.
std::int64_t end_due_pulses() {
    std::int64_t next_ms = -1;
    for (std::size_t bit = 0; bit < 16; ++bit) {
        {
            const auto all = outputs.lock();
            output &each = (*all)[bit];
            if (!each.end_ms) continue;
            const std::int64_t left = *each.end_ms - kernel::now_ms();
            if (left > 0) {
                next_ms = next_ms < 0 ? left : std::min(next_ms, left);
                continue;
            }
            each.end_ms.reset();
            each.on = !each.on;
            ++each.orders;
        }
        drive_as_ordered(bit);
    }
    return next_ms < 0 ? -1 : (next_ms + kernel::ms_per_tick - 1) / kernel::ms_per_tick;
}

} // namespace

void start_pulses() {
    OS_EVENT_FLAG_CREATE(&changed, "cbus_ext_evt");
    constexpr std::size_t stack_size = 8192;
    constexpr int priority = 10;
    const auto run = [](std::intptr_t, void *) {
        for (;;) {
            std::uint32_t ignored = 0;
            OS_EVENT_FLAG_TIMEDWAIT(&changed, 1, OS_EVENT_ANY | OS_EVENT_CONSUME, &ignored,
                                    end_due_pulses());
        }
    };
    running = create_task("CBUS_PULSE", run, 0, nullptr, stack_size, priority) != nullptr;
}

} // namespace cbus

using namespace cbus;

int cbus_drive_pulse(int device, int bit, int state, int ms) {
    if (device != PANEL_VIRTUAL || !is_bit(bit) || ms < 0 || (ms > 0 && !running)) return -1;
    const auto place = static_cast<std::size_t>(bit);
    {
        const auto all = outputs.lock();
        output &one = (*all)[place];
        one.on = state != 0;
        ++one.orders;
        one.end_ms.reset();
        if (ms > 0) one.end_ms = kernel::now_ms() + ms;
    }
    drive_as_ordered(place);
    if (ms == 0) return 0;
    log_printf(LOG_DEBUG, "CBUS_LIB: pulse extend to %d mS\n", ms);
    os_event_flag_set(&changed, 1, OS_EVENT_OR);
    return 1;
}
