// The frames behind the monitor. What was drawn is copied into the shown frame by DMA, between the
// last field of one frame and the first of the next, so that the monitor gets whole frames only.
#include "vout/display/internal.h"

#include "board/dma/dma.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "vout/config/config.h"
#include "vout/osd/osd.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace displaying {

namespace {

constexpr int device = 0;

struct frames {
    owned_image hidden; // is drawn into
    owned_image alone;  // what the monitor gets in its place
    owned_image mixed;  // the same with text, where the port can't lay it over the picture itself
    owned_image shown;
};
os_guarded<frames> all_frames("display frames"); // changed by the task alone

// Of the hidden frame: belongs to the task, waits for the end of the frame on the monitor, is
// being copied.
enum class turn { drawing, whole, copying };
std::atomic<turn> whose{turn::drawing};
bool was_missed = false; // the last whole frame; the task's

os_event_flags events;
enum event : std::uint32_t { frame_over = 1 };
std::atomic<bool> is_interlaced{false};

struct lone_picture {
    DISP_BUFF *buffer = nullptr;
    bool is_new = false;
};
os_guarded<lone_picture> lone("lone picture");

dma_request copy;

void tell_task() {
    os_event_flag_set(&events, frame_over, OS_EVENT_OR);
}

void copied(dma_request *, dma_status) {
    whose = turn::drawing;
    tell_task();
}

// In interrupt context, before the port begins the next field.
void field_over(int, int field) {
    if (is_interlaced && field == 0) return;
    turn expected = turn::whole;
    if (whose.compare_exchange_strong(expected, turn::copying)) {
        if (dma_exec_request(&copy) == 0) return;
        whose = turn::drawing;
    }
    tell_task();
}

// False when none came for a while.
bool wait_for_event() {
    constexpr int ticks = 20;
    std::uint32_t seen = 0;
    return OS_EVENT_FLAG_TIMEDWAIT(&events, frame_over, OS_EVENT_ANY | OS_EVENT_CONSUME, &seen,
                                   ticks) == 0;
}

int line_bytes(const image_descriptor &image) {
    return image.stride * (image.format == image_format::rgba32i ? 4 : 2);
}

dma_run run_of(const image_descriptor &image) {
    return {static_cast<std::byte *>(image.planes[0]),
            static_cast<std::uint32_t>(line_bytes(image)), static_cast<std::uint32_t>(image.height),
            0};
}

const vo_ops *driver_for(vo_kind kind) {
    return kind == vo_kind::vga ? &vga_vo_ops : &enc422_vo_ops;
}

// The chip lays the text over the picture itself, except where that takes more than it can read.
bool port_shows_text(int standard) {
    return standard != VOUT_1080P && standard != VOUT_VGA_1024 && standard != VOUT_VGA_1280;
}

owned_image make_frame(const vo_device &port, int lines) {
    const image_format format =
        port.colour_space == VO_RGB ? image_format::rgba32i : image_format::ycc422i;
    owned_image made(image_create(port.activePixelsPerLine, lines, 0, format));
    if (made == nullptr)
        log_printf(LOG_DEBUG, "DISPLAY_DRV_5631: Error allocating buffer (size %d)\r\n",
                   port.activePixelsPerLine * port.bytes_per_pixel * lines);
    else
        paint_black(*made, {0, 0, made->width, made->height});
    return made;
}

// What is on the monitor stays there when only its connector changes.
void keep_picture(const frames &before, const frames &now) {
    const bool fits = before.hidden != nullptr && before.hidden->width == now.hidden->width &&
                      before.hidden->height == now.hidden->height &&
                      before.hidden->format == now.hidden->format;
    if (!fits) return;
    for (const owned_image *each : {&now.hidden, &now.shown})
        static_cast<void>(image_scale(context(), *before.hidden, **each));
}

int start_port(const frames &now) {
    const int line = line_bytes(*now.shown);
    auto *const first = static_cast<std::byte *>(now.shown->planes[0]);
    std::byte *const second = is_interlaced ? first + line : nullptr;
    const int step = is_interlaced ? 2 * line : line;
    vo_set_frame_hook(device, field_over);
    // The plane gets the raster's size while the port stands still.
    std::byte *const text = osd_soft_buffer(device);
    if (now.mixed != nullptr) return vo_start_output(device, first, second, step);
    return vo_start_output_osd(device, first, second, step, text, line);
}

} // namespace

bool open_screen(int standard) {
    const vo_raster *const raster = vo_raster_of(standard);
    if (raster == nullptr) {
        log_printf(LOG_DEBUG, "DISPLAY_DRV_5631: Unsupported video standard %d\n", standard);
        return false;
    }
    if (events.name[0] == 0) OS_EVENT_FLAG_CREATE(&events, "ENC Flags");
    vo_register_ops(device, driver_for(raster->kind));
    if (vo_initialise(device, standard) != 0) return false;
    const vo_device &port = *vo_get_device(device);
    const int lines = port.activeLinesPerField * (port.interlaced ? 2 : 1);

    frames fresh;
    fresh.hidden = make_frame(port, lines);
    fresh.shown = make_frame(port, lines);
    if (!port_shows_text(standard)) fresh.mixed = make_frame(port, lines);
    if (fresh.hidden == nullptr || fresh.shown == nullptr ||
        (!port_shows_text(standard) && fresh.mixed == nullptr))
        return false;
    lone.lock()->is_new = true; // it gets another frame, too
    const auto now = all_frames.lock();
    keep_picture(*now, fresh);
    *now = std::move(fresh);
    is_interlaced = port.interlaced;
    copy = {.channel = dma_copy_channel,
            .runs = {run_of(*now->hidden), run_of(*now->shown)},
            .copies = true,
            .done = copied};
    return start_port(*now) == 0;
}

void close_screen() {
    vo_stop_output(device);
    while (whose == turn::copying) wait_for_event();
    whose = turn::drawing;
}

const image_descriptor &wait_for_frame() {
    // Without a running port nobody takes what was drawn.
    do {
        turn untaken = turn::whole;
        if (!wait_for_event() && whose.compare_exchange_strong(untaken, turn::drawing))
            was_missed = true;
    } while (whose != turn::drawing);
    return *all_frames.lock()->hidden;
}

bool frame_was_missed() {
    return std::exchange(was_missed, false);
}

bool screen_mixes_text() {
    return all_frames.lock()->mixed != nullptr;
}

bool follow_lone_picture() {
    const auto wanted = lone.lock();
    const auto now = all_frames.lock();
    if (!std::exchange(wanted->is_new, false)) return false;
    const bool was_there = now->alone != nullptr;
    now->alone = nullptr;
    const DISP_BUFF *const buffer = wanted->buffer;
    if (buffer == nullptr) return was_there;
    now->alone = make_frame(*vo_get_device(device), now->hidden->height);
    if (now->alone == nullptr) return was_there;
    // The raster may have become smaller since.
    image_descriptor place = *now->alone;
    place.x = std::min(buffer->shown.x, place.width - 2);
    place.y = std::min(buffer->shown.y, place.height - 2);
    place.width = std::min(buffer->shown.width, place.width - place.x);
    place.height = std::min(buffer->shown.lines, place.height - place.y);
    static_cast<void>(image_scale(
        context(), image_over(buffer->img_buff, buffer->width, buffer->lines, buffer->stride),
        place));
    return true;
}

void publish_frame() {
    const auto now = all_frames.lock();
    const image_descriptor *source = now->alone != nullptr ? now->alone.get() : now->hidden.get();
    if (now->mixed != nullptr && now->alone == nullptr) {
        source = now->mixed.get();
        image_descriptor text = *now->mixed;
        text.planes[0] = osd_soft_buffer(device);
        const int status = text.planes[0] != nullptr
                               ? image_overlay(context(), *now->hidden, text, *now->mixed)
                               : image_scale(context(), *now->hidden, *now->mixed);
        if (status != 0)
            log_printf(LOG_DEBUG, "DISPLAY_DRV_5631: overlayImage returns %d\n", status);
    }
    copy.runs[0] = run_of(*source);
    whose = turn::whole;
}

// ---------------------------------------------------------------- copies

image_descriptor *copy_screen() {
    const auto now = all_frames.lock();
    if (now->shown == nullptr) return nullptr;
    owned_image taken(image_create(now->shown->width, now->shown->height, 0, now->shown->format));
    if (taken == nullptr) return nullptr;
    if (dma_exec_copy(run_of(*now->shown), run_of(*taken)) != 0) return nullptr;
    return taken.release();
}

} // namespace displaying

void display_show_alone(DISP_BUFF *buffer) {
    DISP_BUFF *before = nullptr;
    {
        const auto wanted = displaying::lone.lock();
        before = std::exchange(wanted->buffer, buffer);
        wanted->is_new = true;
    }
    if (before != nullptr) dispbuff_free(before, false);
}
