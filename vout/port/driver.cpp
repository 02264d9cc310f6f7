// The drivers of the port: at the beginning of each field they queue the transfers that bring it
// its text and its picture.
#include "board/dma/dma.h"
#include "board/hwconfig/hwconfig.h"
#include "platform/chip/chip.h"
#include "platform/videoout/videoout.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "vout/config/config.h"
#include "vout/port/internal.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

namespace {

constexpr std::size_t most_switches = 6;

// What replaces a field's picture, and who wants to know when it is replaced in turn.
struct picture_switch {
    int field = 0;
    std::byte *buffer = nullptr;
    int bytes_per_line = 0;
    vo_field_done done = nullptr;
    void *user = nullptr;
};

struct text_window {
    std::array<std::byte *, 2> fields{}; // null: no text
    int row_bytes = 0;
    int rows = 0;
    int step = 0; // from one line of a field to its next
};

struct transfer {
    dma_request request;
    bool queued = false;
};

// Changed with interrupts masked.
struct {
    transfer picture;
    transfer text;
    text_window window;
    std::array<picture_switch, 2> shown; // of each field, where somebody wants to know its end
    std::vector<picture_switch> waiting;
} output;
os_interrupt field_interrupt;

void queue(transfer &next, unsigned channel, const dma_run &run, vo_device &device,
           void (*done)(dma_request *, dma_status)) {
    // Left over from a field that the port began without us.
    if (next.queued) dma_exec_abort(channel);
    next.request = {.channel = channel, .runs = {run}, .done = done, .context = &device};
    next.queued = true;
    const int status = dma_exec_request(&next.request);
    if (status == 0) return;
    next.queued = false;
    log_printf(LOG_DEBUG, "VO_DRV_422_ENCODER: Dma queue fail (%d)\n", status);
}

void picture_sent(dma_request *request, dma_status status) {
    output.picture.queued = false;
    const vo_device &device = *static_cast<vo_device *>(request->context);
    if (status == DMA_DONE && device.running && device.frame_hook != nullptr)
        device.frame_hook(0, device.field);
}

void text_sent(dma_request *, dma_status) {
    output.text.queued = false;
}

void tell_done(const picture_switch &over) {
    if (over.done != nullptr) over.done(over.user, over.field, over.buffer);
}

picture_switch &shown_in(int field) {
    return output.shown[static_cast<std::size_t>(field)];
}

void take_switch(vo_device &device, int field) {
    const auto next = std::ranges::find(output.waiting, field, &picture_switch::field);
    if (next == output.waiting.end()) return;
    const picture_switch taken = *next;
    output.waiting.erase(next);
    (field == 1 ? device.buff1_ptr : device.buff0_ptr) = taken.buffer;
    device.bytes_per_line = taken.bytes_per_line;
    tell_done(std::exchange(shown_in(field), taken));
}

void begin_field(os_interrupt *interrupt) {
    auto &device = *static_cast<vo_device *>(interrupt->data);
    chip::write32(videoout::interrupt_register, videoout::enable | videoout::acknowledge);
    if (!device.running) return;
    if (chip::read32(videoout::underflow_register) != 0) {
        log_printf(LOG_DEBUG, "VO underflow\n");
        chip::write32(videoout::underflow_register, 1);
    }
    device.field =
        device.buff1_ptr != nullptr ? static_cast<int>(chip::read32(videoout::field_register)) : 0;
    take_switch(device, device.field);

    const auto run = [](std::byte *memory, int row_bytes, int rows, int step) {
        return dma_run{memory, static_cast<std::uint32_t>(row_bytes),
                       static_cast<std::uint32_t>(rows),
                       static_cast<std::uint32_t>(step - row_bytes)};
    };
    const text_window &text = output.window;
    if (std::byte *const first = text.fields[chip::read32(videoout::field_register)])
        queue(output.text, chip::text_plane_dma_channel,
              run(first, text.row_bytes, text.rows, text.step), device, text_sent);
    queue(output.picture, chip::video_out_dma_channel,
          run(device.field == 1 ? device.buff1_ptr : device.buff0_ptr,
              device.activePixelsPerLine * device.bytes_per_pixel, device.activeLinesPerField,
              device.bytes_per_line),
          device, picture_sent);
}

// ---------------------------------------------------------------- operations

bool is_sixty_hertz(int standard) {
    switch (standard) {
    case VOUT_PAL:
    case VOUT_576P: return false;
    case VOUT_720P:
    case VOUT_1080I:
    case VOUT_1080P: return hw_config.ntsc; // as the cameras
    default: return true;
    }
}

int initialise(vo_device &device, int standard, vo_colour_space colours) {
    if (!device.initialised) {
        if (dma_exec_init() != 0) return -1;
        output.waiting.reserve(most_switches);
        if (OS_INTERRUPT_CREATE(&field_interrupt, "VO_INT", chip::video_out_vector, 10, begin_field,
                                nullptr, &device) != 0)
            log_printf(LOG_ERROR, "VO_DRV_422_ENCODER: Error creating VO_INT interrupt\n");
        if (os_interrupt_attach(&field_interrupt) != 0)
            log_printf(LOG_ERROR, "VO_DRV_422_ENCODER: Error attaching VO_INT interrupt\n");
        vo_add_commands();
        device.initialised = true;
    }
    const vo_raster &raster = *vo_raster_of(standard);
    kernel::interrupt_mask masked;
    device.standard = standard;
    device.activePixelsPerLine = raster.pixels;
    device.activeLinesPerField = raster.lines;
    device.interlaced = raster.interlaced;
    device.colour_space = colours;
    device.bytes_per_pixel = colours == VO_RGB ? 4 : 2;
    chip::write32(videoout::size_register,
                  static_cast<std::uint32_t>((raster.pixels - 1) | (raster.lines - 1) << 16));
    chip::write32(videoout::format_register,
                  (raster.interlaced ? videoout::interlaced : 0U) |
                      (colours == VO_RGB ? videoout::wide_pixels : 0U) |
                      (is_sixty_hertz(standard) ? videoout::sixty_hertz : 0U));
    return 0;
}

void show_text(const text_window &window, int x, int y) {
    kernel::interrupt_mask masked;
    output.window = window;
    const bool there = window.fields[0] != nullptr;
    if (!there && output.text.queued) dma_exec_abort(chip::text_plane_dma_channel);
    chip::write32(videoout::plane_origin_register, static_cast<std::uint32_t>(x | y << 16));
    chip::write32(videoout::plane_register, there ? videoout::shown : 0U);
}

int run_output(vo_device &device, std::byte *buff0, std::byte *buff1, int bytes_per_line) {
    if (buff0 == nullptr || bytes_per_line < device.activePixelsPerLine * device.bytes_per_pixel)
        return -1;
    kernel::interrupt_mask masked;
    device.buff0_ptr = buff0;
    device.buff1_ptr = buff1;
    device.bytes_per_line = bytes_per_line;
    if (device.running) return 0;
    device.running = true;
    os_interrupt_unmask(chip::video_out_vector);
    chip::write32(videoout::interrupt_register, videoout::enable);
    chip::write32(videoout::control_register, videoout::run);
    return 0;
}

int enc422_vo_start_output(vo_device &device, std::byte *buff0, std::byte *buff1,
                           int bytes_per_line) {
    show_text({}, 0, 0);
    return run_output(device, buff0, buff1, bytes_per_line);
}

int enc422_vo_start_output_osd(vo_device &device, std::byte *buff0, std::byte *buff1,
                               int bytes_per_line, std::byte *osd, int osd_line_bytes) {
    if (osd == nullptr) {
        log_printf(LOG_DEBUG, "VO_DRV_422_ENCODER: NULL OSD buffer\n");
        return enc422_vo_start_output(device, buff0, buff1, bytes_per_line);
    }
    const int fields = device.interlaced ? 2 : 1;
    show_text({{osd, osd + (fields - 1) * osd_line_bytes},
               device.activePixelsPerLine * device.bytes_per_pixel,
               device.activeLinesPerField,
               fields * osd_line_bytes},
              0, 0);
    return run_output(device, buff0, buff1, bytes_per_line);
}

// In the middle of the picture.
int enc422_vo_start_osd(vo_device &device, std::byte *osd0, std::byte *osd1, int width_bytes,
                        int lines, int osd_line_bytes) {
    if (osd0 == nullptr) {
        log_printf(LOG_DEBUG, "VO_DRV_422_ENCODER: NULL OSD buffer\n");
        return 0;
    }
    const int x = (device.activePixelsPerLine - width_bytes / device.bytes_per_pixel) / 2 & ~1;
    const int y = (device.activeLinesPerField - lines) / 2;
    if (x < 0 || y < 0 || width_bytes <= 0 || lines <= 0 || osd_line_bytes < width_bytes) return -1;
    show_text({{osd0, osd1 != nullptr ? osd1 : osd0}, width_bytes, lines, osd_line_bytes}, x, y);
    return 0;
}

int enc422_vo_switch(vo_device &device, int field, std::byte *buffer, int bytes_per_line,
                     vo_field_done done, void *user) {
    if (field < 0 || field > 1 || buffer == nullptr) return -1;
    const picture_switch wanted = {field, buffer, bytes_per_line, done, user};
    for (int attempt = 0;; ++attempt) {
        {
            kernel::interrupt_mask masked;
            if (!device.running) {
                shown_in(field) = wanted;
                return run_output(device, buffer, device.interlaced ? buffer : nullptr,
                                  bytes_per_line);
            }
            if (output.waiting.size() < most_switches) {
                output.waiting.push_back(wanted);
                return 0;
            }
        }
        if (attempt == 2 || OS_CURRENT_CONTEXT() != OS_CONTEXT_THREAD) return -6;
        OS_SLEEP(1);
    }
}

} // namespace

void vo_port_stop(vo_device &device) {
    kernel::interrupt_mask masked;
    device.running = false;
    os_interrupt_mask(chip::video_out_vector);
    chip::write32(videoout::interrupt_register, 0);
    chip::write32(videoout::control_register, 0);
    // The port lets go of the memory here.
    dma_exec_abort(chip::video_out_dma_channel);
    dma_exec_abort(chip::text_plane_dma_channel);
    device.buff0_ptr = device.buff1_ptr = nullptr;
    output.window = {};
    for (picture_switch &each : output.shown) tell_done(std::exchange(each, {}));
    for (const picture_switch &each : std::exchange(output.waiting, {})) tell_done(each);
    output.waiting.reserve(most_switches);
}

const vo_ops enc422_vo_ops = {
    .initialise = [](vo_device &device,
                     int standard) { return initialise(device, standard, VO_YCBCR); },
    .start_output = enc422_vo_start_output,
    .start_output_osd = enc422_vo_start_output_osd,
    .switch_buffer = enc422_vo_switch,
    .start_osd = enc422_vo_start_osd,
};
const vo_ops vga_vo_ops = {
    .initialise = [](vo_device &device,
                     int standard) { return initialise(device, standard, VO_RGB); },
    .start_output = enc422_vo_start_output,
    .start_output_osd = enc422_vo_start_output_osd,
};
