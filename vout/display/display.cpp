// The task "Display": draws what is due, frame after frame, in the raster that the monitor wants.
#include "vout/display/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"
#include "vout/config/config.h"
#include "vout/display/pacing.h"
#include "vout/hdmi/hdmi.h"
#include "vout/osd/osd.h"

#include <utility>

namespace {

using namespace displaying;

// Written by display_init() and by the fallback in open_output(); the task compares it before each
// frame and so notices a change.
std::atomic<int> requested{VOUT_SAFE};
std::atomic<bool> running{false};
std::atomic<bool> text_changed{false};
// May wrap around, so it is read through differences, as in display_wait_shown().
std::atomic<std::uint32_t> frames_begun{0};
os_guarded<display_size> current_size("display size");
os_sem started;

// What the requested standard stands for while this monitor is plugged in, or none.
int standard_now() {
    // The safe choice depends on the plug: with a monitor on HDMI it is 480P or 576P, without one
    // NTSC or PAL. Plugging thus changes the result, which ends show_frames().
    if (requested != VOUT_SAFE) return requested;
    if (hdmi_hotplug_state() > 0) return hw_config.ntsc ? VOUT_480P : VOUT_576P;
    return hw_config.ntsc ? VOUT_NTSC : VOUT_PAL;
}

// What the monitor can't be shown is replaced by what every one shows. The standard, or -1.
int open_output() {
    int standard = standard_now();
    if (!open_screen(standard)) {
        if (requested == VOUT_SAFE) return -1;
        // The request itself is replaced. Otherwise standard_now() would go on naming the standard
        // that failed, and show_frames() would return at once.
        requested = VOUT_SAFE;
        standard = standard_now();
        if (!open_screen(standard)) return -1;
    }
    const vo_device &port = *vo_get_device(0);
    // The port counts the lines of a field: 288 interlaced make 576, while 576 progressive stay
    // 576.
    const display_size size = {.width = port.activePixelsPerLine,
                               .lines = port.activeLinesPerField * (port.interlaced ? 2 : 1),
                               .standard = standard,
                               .interlaced = port.interlaced};
    *current_size.lock() = size;
    osd_general_cmd(0, OSD_NO_FLUSH, screen_mixes_text() ? 0 : 1);
    log_printf(LOG_DEBUG, "DISPLAY_DRV_5631: Output scan %d x %d interlaced = %d, std %d\n",
               size.width, size.lines, size.interlaced ? 1 : 0, standard);
    return standard;
}

void report(int updates) {
    const statistics counts = take_statistics();
    log_printf(LOG_DEBUG,
               "DISPLAY_DRV_5631: Display task, collected %d, skipped %d, display_updates %d\r\n",
               counts.collected, counts.skipped, updates);
}

// Until another raster is wanted.
void show_frames(int standard) {
    constexpr std::uint32_t report_every_ms = 60'000;
    // Once is enough, as the size changes in open_output() alone, which this task doesn't call
    // before it leaves the loop.
    const bool interlaced = current_size.lock()->interlaced;
    std::uint32_t reported = timer_get_ticks();
    int updates = 0;
    while (standard == standard_now()) {
        const image_descriptor &frame = wait_for_frame();
        ++frames_begun;
        // These three are asked before the condition, whose || would skip some of them. The text's
        // flag is cleared before the drawing, so that a change during it counts for the next
        // frame.
        const bool missed = frame_was_missed();
        const bool text = text_changed.exchange(false);
        const bool other = follow_lone_picture();
        // The drawing stands first in the condition, so it takes place for every frame, also when
        // another reason to publish exists.
        if (draw_due_pictures(frame, interlaced) || missed || other ||
            (text && screen_mixes_text())) {
            publish_frame();
            ++updates;
        }
        if (timer_ticks_since(reported) < report_every_ms) continue;
        report(std::exchange(updates, 0));
        reported = timer_get_ticks();
    }
    log_printf(LOG_DEBUG, "DISPLAY_DRV_5631: clear std_set - hdmi_state %d\n",
               hdmi_hotplug_state());
}

int open_output_again() {
    constexpr std::int64_t settle_ticks = 5;
    OS_SLEEP(settle_ticks);
    int standard = open_output();
    // The first attempt follows after 5 ticks, the others a second apart, for as long as it takes.
    for (; standard < 0; standard = open_output()) OS_SLEEP(os_ticks_per_second()); // no memory
    return standard;
}

void run(std::intptr_t, void *) {
    int standard = open_output();
    // Set before the semaphore is posted, because display_init() reads it as the result. After a
    // failed start the loop is skipped and the task ends.
    running = standard >= 0;
    os_sem_post(&started);
    while (running) {
        show_frames(standard);
        close_screen();
        standard = open_output_again();
    }
}

// The record belongs to the display even when it is refused, so it is freed here. The text must
// have one place for an integer.
int refuse(DISP_BUFF *buffer, const char *why, int value) {
    log_printf(LOG_DEBUG, why, value);
    dispbuff_free(buffer, false);
    return -1;
}

} // namespace

int display_init(int port, const vout_mode_geometry &geometry) {
    if (port != 0) {
        log_printf(LOG_DEBUG, "DISPLAY_DRV_5631: Invalid port number %d\n", port);
        return -1;
    }
    // Stored before the check: for a running task this is the whole change of standard, and the
    // call returns before the new raster is there.
    requested = geometry.standard;
    if (running) return 0; // the task follows
    add_commands();
    register_settings();
    osd_set_display({display_request_refresh, display_set_privacy_zone});
    hdmi_select_and_call();
    // Must exist before the task, which posts it as soon as its first attempt to open the output
    // is over.
    OS_SEM_CREATE(&started, "display", 0);
    if (create_task("Display", run, 0, nullptr, 16384, 3) == nullptr) {
        log_printf(LOG_DEBUG, "DISPLAY_DRV_5631: Error creating display task\r\n");
        return -1;
    }
    OS_SEM_WAIT(&started);
    return running ? 0 : -1;
}

int display_enqueue(int port, DISP_BUFF *buffer, int segment, int field) {
    if (port != 0)
        return refuse(buffer, "DISPLAY_DRV_5631: Bad port number for display_enqueue (%d)\r\n",
                      port);
    if (!running)
        return refuse(buffer,
                      "DISPLAY_DRV_5631: display_enqueue before display initialised (%d)\r\n",
                      segment);
    if (field < DISPLAY_FIELD_0 || field > DISPLAY_ANY_FIELD)
        return refuse(buffer, "DISPLAY_DRV_5631: Bad field num queued (%d)\r\n", field);
    if (segment < 0 || segment >= display_segments)
        return refuse(buffer, "DISPLAY_DRV_5631: no segment %d\r\n", segment);
    // Adds a mark to the caller's bits; DISPLAY_ANY_FIELD adds none.
    if (field == DISPLAY_FIELD_0) buffer->display_mode = buffer->display_mode | only_field_0;
    if (field == DISPLAY_FIELD_1) buffer->display_mode = buffer->display_mode | only_field_1;
    enqueue(*buffer, segment);
    return 0;
}

void display_wait_shown() {
    constexpr std::uint32_t frames = 2; // the next one has it, and is shown when another one begins
    constexpr int patience = 100;       // ticks
    const std::uint32_t now = frames_begun;
    // The unsigned difference is right across the wrap: from 4294967295 to 1 are 2 frames. The
    // count of ticks ends the wait when the task is stuck between rasters.
    for (int i = 0; running && frames_begun - now < frames && i < patience; ++i) OS_SLEEP(1);
}

void display_request_refresh() {
    // One atomic store without a lock or a wait, so that every context may call; the task picks it
    // up with its next frame.
    text_changed = true;
}

void display_set_audio_timestamp(std::uint32_t milliseconds) {
    pace_by_audio(milliseconds);
}

display_size display_current_size() {
    return *current_size.lock();
}
