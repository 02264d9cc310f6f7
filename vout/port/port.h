// The video output port: it shows a picture in memory, and a plane of text over it, on the monitor,
// field after field, for as long as the output runs.
//
// Threads start and stop it; the hook and the callbacks are called in interrupt context. Pictures
// and text planes come from the chip's arena and stay their owner's, who keeps them until the
// output has stopped.
#pragma once

#include <cstddef>
#include <cstdint>

// ---------------------------------------------------------------- standards

enum class vo_kind { composite = 0, vga = 1, digital = 2 };

struct vo_raster {
    int pixels = 0; // of a line
    int lines = 0;  // of a field; of the whole picture where it isn't interlaced
    bool interlaced = false;
    vo_kind kind = vo_kind::composite;
};
// Of a vout_standard (vout/config); null for those without a raster, such as VOUT_SAFE, for which
// the display driver chooses another one by the plugged monitor.
const vo_raster *vo_raster_of(int standard);

// ---------------------------------------------------------------- the output

// A picture's field was shown as a whole, and its memory isn't read any more.
using vo_field_done = void (*)(void *user, int field, std::byte *buffer);

// How pixels lie in memory.
enum vo_colour_space : int {
    VO_YCBCR = 1, // Cb Y Cr Y: two bytes a pixel
    VO_RGB = 3,   // R G B and a byte of 255
};

struct vo_device {
    int standard = -1;
    bool initialised = false;
    bool running = false;

    // The raster.
    int activePixelsPerLine = 0;
    int activeLinesPerField = 0; // of the whole picture where it isn't interlaced
    bool interlaced = false;
    int bytes_per_pixel = 2;
    vo_colour_space colour_space = VO_YCBCR;

    // What is shown. Without a second buffer every field shows the first.
    std::byte *buff0_ptr = nullptr;
    std::byte *buff1_ptr = nullptr;
    int bytes_per_line = 0; // from one line of a field to its next
    int field = 0;          // that comes next

    void (*frame_hook)(int device, int field) = nullptr;
};

// What a driver of the port provides. An empty slot isn't supported.
struct vo_ops {
    int (*initialise)(vo_device &device, int standard) = nullptr;
    int (*start_output)(vo_device &device, std::byte *buff0, std::byte *buff1,
                        int bytes_per_line) = nullptr;
    int (*start_output_osd)(vo_device &device, std::byte *buff0, std::byte *buff1,
                            int bytes_per_line, std::byte *osd, int osd_line_bytes) = nullptr;
    int (*switch_buffer)(vo_device &device, int field, std::byte *buffer, int bytes_per_line,
                         vo_field_done done, void *user) = nullptr;
    int (*start_osd)(vo_device &device, std::byte *osd0, std::byte *osd1, int width_bytes,
                     int lines, int osd_line_bytes) = nullptr;
};
extern const vo_ops enc422_vo_ops; // composite and digital outputs
extern const vo_ops vga_vo_ops;

// Devices count from 0; this port has one. The table that was installed before.
const vo_ops *vo_register_ops(int device, const vo_ops *ops);

// Sets the port to a standard's raster. 0; -1 for a bad device or standard, -5 without a driver.
int vo_initialise(int device, int standard);

// Shows the picture from the next field on. An interlaced one has a buffer for each field, usually
// the first two lines of a frame, and `bytes_per_line` leads over the other field's line; any other
// picture is `buff0` alone. 0; -1 for a bad device, when addresses or `bytes_per_line` are no
// multiples of 4, or when that is less than a line; -5 when the driver can't.
int vo_start_output(int device, std::byte *buff0, std::byte *buff1, int bytes_per_line);
// The same with a plane of the raster's full size over it, whole frames, in which pairs of pixels
// of zeros are transparent (osd_soft_buffer). Without a plane it shows the picture alone.
int vo_start_output_osd(int device, std::byte *buff0, std::byte *buff1, int bytes_per_line,
                        std::byte *osd, int osd_line_bytes);

// Whether somebody looks at the monitor: 1 or 0.
int vo_is_watched(int device);

// Called with interrupts masked after each field that was shown, with the field's number.
int vo_set_frame_hook(int device, void (*hook)(int device, int field));

// Null for a device that doesn't exist.
vo_device *vo_get_device(int device);

// Returns when the port reads no memory any more. 0; -1 for a bad device, -4 when nothing runs.
int vo_stop_output(int device);

// ---------------------------------------------------------------- texts

// Of the statuses 0 to -6 with which pictures for a monitor are refused; null for any other.
const char *vo_decode_status_text(int status);
