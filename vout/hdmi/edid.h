// What a monitor says of itself: EDID 1.3 and 1.4 with the extensions of CEA-861.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace hdmi {

// A timing in full, in pixels and lines of a field.
struct edid_timing {
    bool preferred = false;
    int pixel_clock = 0; // 10 kHz
    int h_active = 0, h_blank = 0;
    int v_active = 0, v_blank = 0;
    int hsync_offset = 0, hsync_width = 0;
    int vsync_offset = 0, vsync_width = 0;
    int h_image_size = 0, v_image_size = 0; // millimetres
    int h_border = 0, v_border = 0;
    bool interlaced = false;
    int stereo = 0;
    int sync_kind = 0;
    int v_polarity = 0, h_polarity = 0;
};

struct hdmi_sink_caps {
    int extensions = 0; // blocks behind the first one
    bool vga = false;   // 640x480 at 60 Hz
    std::vector<edid_timing> timings;

    int cea_revision = 0;
    bool underscan = false;
    bool audio = false;
    bool ycc444 = false;
    bool ycc422 = false;
    int native_formats = 0;
    int qy = 0, qs = 0, s_pt = 0, s_it = 0, s_ce = 0; // of the video capability block

    bool is_hdmi = false; // else DVI

    bool has_map = false;
    std::vector<int> mapped_segments; // still to be read
};

// How a driver's log names itself, and what it makes of damaged blocks.
struct edid_rules {
    const char *name;
    const char *line_end;
    bool damage_ends_reading;
    std::size_t most_timings;
};

enum edid_result : int {
    EDID_DONE = 0,
    EDID_BAD = -1,
    // above 0: the segment to read next
};

// Adds what a segment of 256 bytes tells. Begin with the first one and empty capabilities.
int parse_edid_segment(const edid_rules &rules, std::span<const std::uint8_t, 256> bytes, int index,
                       hdmi_sink_caps &caps);

} // namespace hdmi
