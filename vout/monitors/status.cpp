/*
 * Shows status pictures in segments after a delay and applies changed settings, both in one task,
 * so that callers don't wait for files or decoding. Callers leave their wish in `waiting` or
 * `update_due` and post `news`. The task sleeps until the earliest due time, applies an update
 * that is due and then shows the pictures that are. create_pic_buffer_queue starts it; what was
 * asked for earlier waits until then.
 */
#include "platform/chip/chip.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "vout/monitors/internal.h"
#include "vout/port/port.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <map>

namespace {

constexpr int update_delay_ms = 100; // several changes lead to one update
constexpr std::int64_t no_update = -1;

// ---------------------------------------------------------------- what waits

struct status_picture {
    int monitor = 0;
    int segment = 0;
    int camera = 0;
    std::string file;
    std::uint32_t turn = 0; // of the segment
};
// By the time at which they are due; those of the same time in their order.
os_guarded<std::multimap<std::int64_t, status_picture>> waiting("VOUT2TIMEOUT");

std::atomic<std::int64_t> update_due{no_update};
os_sem news;

// Each vout_forget_status begins a new turn of its segment, and with it ends what waits for it.
std::array<std::array<std::atomic<std::uint32_t>, most_vout_segments>, most_monitors> turns{};

// A negative number becomes a huge one in the cast, so at() catches it like one that is too large.
std::atomic<std::uint32_t> &turn_of(int monitor, int segment) {
    return turns.at(static_cast<std::size_t>(monitor)).at(static_cast<std::size_t>(segment));
}

// Does nothing at first, so that the task can call it without asking whether a hook was set.
void (*update_connections)() = [] {};

// ---------------------------------------------------------------- pictures

void free_memory(int, int, int, void *memory, int) {
    chip::arena_free(memory);
}

void show(const status_picture &wanted) {
    // Asked twice: first to save loading a picture nobody wants any more, then again under the
    // pause, because vout_forget_status may have come while the file was read.
    const auto is_true = [&] { return turn_of(wanted.monitor, wanted.segment) == wanted.turn; };
    if (!is_true()) return;
    log_printf(LOG_DEBUG, "VOUTPUT2: display_jfif (%d,%d), %s\n", wanted.monitor, wanted.segment,
               wanted.file.c_str());
    const std::vector<std::uint8_t> stored = vout_status_picture(wanted.file);
    const vout_pause changing(wanted.monitor);
    if (!is_true()) return;
    // An empty result, as for an unknown name without a file, also ends here and clears the
    // segment.
    if (stored.size() < pic_header_size) {
        decoder_clear_segment(wanted.monitor, wanted.segment, true);
        return;
    }
    // `stored` ends with this function, so the decoder gets a copy that free_memory can release
    // later. Camera and flag are set in the copy.
    auto *const memory = static_cast<std::byte *>(chip::arena_allocate(stored.size()));
    if (memory == nullptr) return;
    std::memcpy(memory, stored.data(), stored.size());
    auto *const header = reinterpret_cast<pic_struct *>(memory);
    header->camera = wanted.camera;
    header->flags |= PIC_FROM_FILE;
    // The header is followed by comment_length bytes of comment, and then by the image data.
    const std::byte *const comment = memory + pic_header_size;
    const int result = decode_image_fstore(wanted.monitor, wanted.segment,
                                           {.header = header,
                                            .comment = comment,
                                            .data = comment + header->comment_length,
                                            .source = segment_sources},
                                           free_memory, memory);
    if (result < 0) {
        const char *const why = vo_decode_status_text(result);
        log_printf(LOG_DEBUG, "VOUTPUT2: Error displaying JFIF %s - %s\n", wanted.file.c_str(),
                   why != nullptr ? why : "");
    }
}

// ---------------------------------------------------------------- the task

std::int64_t ticks_until_next() {
    const auto all = waiting.lock();
    std::int64_t due = update_due;
    if (!all->empty() && (due == no_update || all->begin()->first < due)) due = all->begin()->first;
    if (due == no_update) return -1;
    // Rounded up, since waking a tick early would find nothing due and make the task spin. With
    // ticks of 10 ms, 25 ms become 3 ticks; what is overdue gives 0.
    return std::max<std::int64_t>(due - kernel::now_ms() + kernel::ms_per_tick - 1, 0) /
           kernel::ms_per_tick;
}

std::vector<status_picture> take_due() {
    const auto all = waiting.lock();
    // The first entry later than now, so one that is due at this very millisecond is still taken.
    const auto end = all->upper_bound(kernel::now_ms());
    std::vector<status_picture> due;
    for (auto each = all->begin(); each != end; each = all->erase(each)) {
        // Only the latest news of a segment counts.
        std::erase_if(due, [&](const status_picture &older) {
            return older.monitor == each->second.monitor && older.segment == each->second.segment;
        });
        due.push_back(std::move(each->second));
    }
    return due;
}

void run(std::intptr_t, void *) {
    for (;;) {
        os_sem_timedwait(&news, ticks_until_next());
        std::int64_t due = update_due;
        // The exchange fails when vout_schedule_update has set another time since the read, and
        // that time then stays. Clearing it before the settings are applied lets a change made
        // meanwhile lead to another update.
        if (due != no_update && due <= kernel::now_ms() &&
            update_due.compare_exchange_strong(due, no_update)) {
            vout_apply_settings();
            update_connections();
        }
        // take_due has released the lock when it returns, so vout_show_status can queue more while
        // pictures are drawn.
        for (const status_picture &each : take_due()) show(each);
    }
}

} // namespace

void vout_show_status(const vout_status &status) {
    if (status.monitor < 0 || status.monitor >= vout_monitor_count() || status.segment < 0 ||
        status.segment >= most_vout_segments)
        return;
    // Sorted by due time and not by call: a picture asked for first with 500 ms of delay replaces
    // one asked for next with 0, unless vout_forget_status came between the two calls.
    waiting.lock()->emplace(kernel::now_ms() + status.delay_ms,
                            status_picture{.monitor = status.monitor,
                                           .segment = status.segment,
                                           .camera = status.camera,
                                           .file = std::string(status.file),
                                           .turn = turn_of(status.monitor, status.segment)});
    os_sem_post(&news);
}

void vout_forget_status(int monitor, int segment) {
    ++turn_of(monitor, segment);
}

void vout_schedule_update() {
    // Each call puts the update off again: calls at 0 and 60 ms lead to one at 160 ms.
    update_due = kernel::now_ms() + update_delay_ms;
    os_sem_post(&news);
}

void vout_set_update_hook(void (*update)()) {
    update_connections = update;
}

int create_pic_buffer_queue() {
    constexpr std::size_t stack_size = 0x4000;
    if (vout_monitor_count() == 0) return 0;
    // Comes before the task, which may want to decode as soon as it runs. A unit without monitors
    // needs neither, and that is no error.
    if (vout_start_decoding() != 0) return -1;
    if (create_task("ERR_DISPLAY", run, 0, nullptr, stack_size, 9) == nullptr) {
        log_printf(LOG_ERROR, "VOUTPUT2: Couldn't create error_display task \n");
        return -1;
    }
    return 0;
}
