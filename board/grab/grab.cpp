#include "board/grab/grab.h"

#include "board/videoin/videoin.h"
#include "platform/chip/chip.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <utility>

namespace {

constexpr int request_ms = 5000;
constexpr int field_ms = 200;
constexpr int retry_ms = 40;
constexpr int restart_ms = 80;

constexpr int frame_line_bytes = 2880;
constexpr int field_line_bytes = 1472;
constexpr std::size_t buffer_size = std::size_t{frame_line_bytes} * 2 * 288;

struct request_list {
    grab_request *first = nullptr;

    void append(grab_request *request) {
        grab_request **place = &first;
        while (*place != nullptr) place = &(*place)->next;
        request->next = nullptr;
        *place = request;
    }

    // Takes out the first one that fits, or gives null.
    template <typename Test> grab_request *take(Test fits) {
        for (grab_request **place = &first; *place != nullptr; place = &(*place)->next)
            if (fits(**place)) return std::exchange(*place, (*place)->next);
        return nullptr;
    }
};

// A buffer that the port fills, and until when it must be full.
struct field_slot {
    grab_buffer *buffer = nullptr;
    std::uint32_t deadline = 0;
};

// Changed with interrupts masked.
struct {
    grab_settings settings;
    std::array<grab_buffer, 6> pool;
    std::array<grab_buffer *, 16> latest{}; // of each camera
    std::array<field_slot, 2> slots;
    request_list waiting;
    request_list finished;
    std::uint32_t pictures = 0;
    bool restarting = false;
} grab;
os_interrupt callbacks; // calls back the finished requests

std::atomic<bool> initialised{false};
std::atomic<bool> disabled{false};

bool takes_frames() {
    return grab.settings.mode == grab_mode_frames;
}

std::uint32_t channel_mask() {
    return grab.settings.channel_mask != nullptr ? grab.settings.channel_mask() : 0;
}

void restart();

// ---------------------------------------------------------------- buffers

bool is_free(const grab_buffer &buffer) {
    return buffer.magic == 0;
}

void give_back(grab_buffer *buffer) {
    std::ranges::replace(grab.latest, buffer, nullptr);
    buffer->users = 0;
    buffer->magic = 0;
}

// A free one, or the oldest picture that nobody uses.
grab_buffer *take_buffer() {
    auto found = std::ranges::find_if(grab.pool, is_free);
    if (found != grab.pool.end()) return &*found;
    grab_buffer *oldest = nullptr;
    for (grab_buffer *each : grab.latest)
        if (each != nullptr && each->users == 0 && (oldest == nullptr || each->age < oldest->age))
            oldest = each;
    if (oldest != nullptr) give_back(oldest);
    return oldest;
}

// ---------------------------------------------------------------- collecting

void field_timed_out(void *buffer) {
    kernel::interrupt_mask masked;
    const auto slot = std::ranges::find(grab.slots, buffer, &field_slot::buffer);
    // The buffer may have been filled meanwhile, and be on its way again.
    if (slot == grab.slots.end() || !timer_deadline_passed(slot->deadline)) return;
    log_printf(LOG_DEBUG, "CGRAB: DMA timed out, starting another\n");
    restart();
}

void expect_field(field_slot &slot) {
    slot.deadline = timer_deadline(field_ms);
    timer_call_after(field_ms, field_timed_out, slot.buffer);
}

// The port may not write to the buffer any more.
void empty_slot(field_slot &slot) {
    if (slot.buffer == nullptr) return;
    timer_cancel_callback(field_timed_out, slot.buffer);
    give_back(std::exchange(slot.buffer, nullptr));
}

int start_collection() {
    const auto slot = std::ranges::find(grab.slots, nullptr, &field_slot::buffer);
    if (slot == grab.slots.end()) {
        log_printf(LOG_DEBUG, "CGRAB: Two fields already enqueued\n");
        return 0;
    }
    grab_buffer *const buffer = take_buffer();
    if (buffer == nullptr) {
        log_printf(LOG_DEBUG, "CGRAB: No free buffs, try again later\n");
        return -1;
    }
    buffer->magic = grab_buffer_magic;
    buffer->mode = grab.settings.mode;
    buffer->line_bytes = takes_frames() ? frame_line_bytes : field_line_bytes;
    buffer->lines = grab.settings.lines;
    buffer->pixels = grab.settings.pixels;
    slot->buffer = buffer;
    expect_field(*slot);
    const int step = takes_frames() ? 2 * buffer->line_bytes : buffer->line_bytes;
    if (vi_start_collect(0, buffer->data, step, buffer->lines, buffer->pixels) == 0) return 0;
    empty_slot(*slot);
    log_printf(LOG_DEBUG, "CGRAB: DMA enqueue failed, try again later\n");
    return -1;
}

// The frame's odd lines.
void start_second_field() {
    field_slot &slot = grab.slots[0];
    const grab_buffer &buffer = *slot.buffer;
    if (timer_cancel_callback(field_timed_out, slot.buffer) != 0)
        log_printf(LOG_DEBUG, "CGRAB: No matching request found for %p\n",
                   static_cast<const void *>(slot.buffer));
    expect_field(slot);
    if (vi_start_collect(0, buffer.data + buffer.line_bytes, 2 * buffer.line_bytes, buffer.lines,
                         buffer.pixels) == 0)
        return;
    // The first field is still being written: the restart stops that and takes the buffer back.
    log_printf(LOG_DEBUG, "CGRAB: DMA enqueue on 2nd field failed, try again later\n");
    timer_call_after(
        retry_ms,
        [](void *) {
            log_printf(LOG_DEBUG, "CGRAB: Restarting VI\n");
            restart();
        },
        nullptr);
}

// Keeps the port busy: with both fields of a frame, or with a field in each slot.
void collect() {
    if (start_collection() != 0) return;
    if (takes_frames())
        start_second_field();
    else if (grab.slots[1].buffer == nullptr || grab.slots[0].buffer == nullptr)
        start_collection();
}

void stop_collecting() {
    if (vi_abort_collect(0) != 0) log_printf(LOG_DEBUG, "CGRAB: vi_abort_collect error\n");
    for (field_slot &slot : grab.slots) empty_slot(slot);
}

void start_again(void *) {
    log_printf(LOG_DEBUG, "CGRAB: Start collection\n");
    kernel::interrupt_mask masked;
    grab.restarting = false;
    if (!disabled) collect();
}

void restart() {
    kernel::interrupt_mask masked;
    if (disabled || std::exchange(grab.restarting, true)) return;
    log_printf(LOG_DEBUG, "CGRAB: Restart VI\n");
    stop_collecting();
    timer_call_after(restart_ms, start_again, nullptr);
}

// ---------------------------------------------------------------- requests

void finish(grab_request *request, int status, grab_buffer *buffer) {
    request->status = status;
    request->buffer = buffer;
    if (buffer != nullptr) ++buffer->users;
    grab.finished.append(request);
    OS_INTERRUPT_POST_HISR(&callbacks);
}

void call_back(os_interrupt *, std::uint32_t) {
    const auto next = [] {
        kernel::interrupt_mask masked;
        return grab.finished.take([](const grab_request &) { return true; });
    };
    while (grab_request *request = next()) request->done(request);
}

void request_timed_out(void *which) {
    kernel::interrupt_mask masked;
    grab_request *const request = grab.waiting.take([which](const grab_request &each) {
        return &each == which && timer_deadline_passed(each.deadline);
    });
    if (request == nullptr) return; // served meanwhile
    log_printf(LOG_DEBUG, "CGRAB: Request for cam %d timed out\n", request->camera);
    finish(request, GRAB_TIMED_OUT, nullptr);
}

int current_camera() {
    return grab.settings.current_camera != nullptr ? grab.settings.current_camera()
                                                   : std::countr_zero(channel_mask()) + 1;
}

void hand_out(grab_buffer *picture) {
    const int camera = current_camera();
    const auto wants_it = [camera](const grab_request &each) { return each.camera == camera; };
    while (grab_request *request = grab.waiting.take(wants_it)) {
        timer_cancel_callback(request_timed_out, request);
        finish(request, GRAB_DONE, picture);
    }
    if (camera < 1 || camera > static_cast<int>(grab.latest.size())) {
        if (picture->users == 0) give_back(picture);
        return;
    }
    grab_buffer *const before = std::exchange(grab.latest[camera - 1], picture);
    if (before != nullptr && before->users == 0) give_back(before);
}

void field_arrived(int, const vi_result &result) {
    const auto slot = std::ranges::find_if(grab.slots, [&](const field_slot &each) {
        return each.buffer != nullptr &&
               (result.buffer == each.buffer->data ||
                result.buffer == each.buffer->data + each.buffer->line_bytes);
    });
    if (slot == grab.slots.end()) return;
    if (result.status != 0) return restart();
    if (takes_frames() && result.buffer == slot->buffer->data) return; // half a frame
    timer_cancel_callback(field_timed_out, slot->buffer);
    grab_buffer *const picture = std::exchange(slot->buffer, nullptr);
    picture->age = ++grab.pictures;
    hand_out(picture);
    collect();
}

int refused(const char *why) {
    log_printf(LOG_DEBUG, "%s", why);
    return -1;
}

} // namespace

int cgrab_init(const grab_settings &settings) {
    if (!initialised) {
        for (grab_buffer &buffer : grab.pool) {
            buffer.data = static_cast<std::byte *>(chip::arena_allocate(buffer_size));
            if (buffer.data == nullptr) return -1;
        }
        if (vi_setup_port(0) != 0) return -1;
        vi_set_callback(0, field_arrived);
        OS_INTERRUPT_CREATE(&callbacks, "CGRAB", os_no_vector, 10, nullptr, call_back, nullptr);
    } else if (!disabled) {
        cgrab_disable();
    }
    kernel::interrupt_mask masked;
    grab.settings = settings;
    initialised = true;
    disabled = false;
    if (!grab.restarting) collect();
    return 0;
}

void cgrab_disable() {
    kernel::interrupt_mask masked;
    disabled = true;
    stop_collecting();
    for (grab_buffer *each : grab.latest)
        if (each != nullptr && each->users == 0) give_back(each);
    grab.latest.fill(nullptr);
}

int cgrab_request(grab_request *request) {
    if (!initialised) return refused("CGRAB: Request made while not initialised\n");
    for (; disabled; OS_SLEEP(1))
        if (OS_CURRENT_CONTEXT() != OS_CONTEXT_THREAD)
            return refused("CGRAB: Cancelling VMD grab during disable\n");
    kernel::interrupt_mask masked;
    const std::uint32_t mask = channel_mask();
    if (request->camera < 1 || request->camera > 32 || (mask >> (request->camera - 1) & 1) == 0) {
        log_printf(LOG_DEBUG,
                   "CGRAB: Bad camera number requested on this codec (%d, avail mask 0x%X)\n",
                   request->camera, mask);
        return -1;
    }
    if (request->kind == 1 && !takes_frames()) {
        log_printf(LOG_DEBUG, "CGRAB: Requesting 4CIF when not in 4CIF mode (%d)\n",
                   grab.settings.mode);
        return -1;
    }
    if (request->camera <= static_cast<int>(grab.latest.size())) {
        grab_buffer *const ready = std::exchange(grab.latest[request->camera - 1], nullptr);
        if (ready != nullptr) {
            finish(request, GRAB_DONE, ready);
            return 0;
        }
    }
    request->deadline = timer_deadline(request_ms);
    grab.waiting.append(request);
    timer_call_after(request_ms, request_timed_out, request);
    return 0;
}

void cgrab_release(grab_buffer *buffer) {
    kernel::interrupt_mask masked;
    if (buffer->users == 0) {
        log_printf(LOG_DEBUG, "CGRAB: Buffer user_count has gone negative\n");
        return; // it may be on its way to somebody else
    }
    if (--buffer->users > 0) return;
    give_back(buffer);
    // The port stands still when it found no buffer.
    const bool idle = std::ranges::all_of(
        grab.slots, [](const field_slot &slot) { return slot.buffer == nullptr; });
    if (idle && !disabled && !grab.restarting) collect();
}
