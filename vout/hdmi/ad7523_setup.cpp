/*
 * Turns what a monitor's EDID says into the transmitter's registers for colours, picture format
 * and sound. The parsed capabilities come in through set_up_audio_video, which first has the
 * timings compared with the formats the unit wants, for the log alone, and then lets them decide
 * the colours sent and the HDMI flag. Input format, aspect and sound layout are the same for every
 * monitor. No state is kept between calls. The caller has loaded the presets before and switches
 * signal and sound on afterwards, so the registers change while the output is off.
 */
#include "vout/hdmi/ad7523.h"

#include "board/eeprom/eeprom.h"
#include "runtime/logger/logger.h"

namespace hdmi::ad7523 {

namespace {

constexpr const char *name = "HDMI_DRV_AD7523";

// ---------------------------------------------------------------- picture formats

enum format : unsigned {
    // The bits match the last column of known_timings; those that have only a number there show up
    // in the log but are never wanted.
    format_480p = 0x4,
    format_576p = 0x8,
    format_720p60 = 0x10,
    format_720p50 = 0x20,
    format_vga = 0x100,
};

struct known_timing {
    // The clock is in units of 10 kHz, as in an EDID: 7425 is 74.25 MHz. For interlaced formats
    // v_active is the lines of one field, so 1080 lines appear as 540.
    int clock, h_active, v_active;
    int h_blank; // 0: any
    unsigned bit;
};
// The blanking tells apart formats that share clock and size: 1280 + 370 pixels by 750 lines make
// 60 pictures a second at 74.25 MHz, 1280 + 700 make 50. VGA is there twice because its 25.175 MHz
// lies between two units and may be rounded either way.
constexpr known_timing known_timings[] = {
    {2700, 1440, 240, 280, 0x1},           {2700, 1440, 288, 0, 0x2},
    {2700, 720, 480, 0, format_480p},      {2700, 720, 576, 0, format_576p},
    {7425, 1280, 720, 370, format_720p60}, {7425, 1280, 720, 700, format_720p50},
    {7425, 1920, 540, 280, 0x40},          {7425, 1920, 540, 720, 0x80},
    {2517, 640, 480, 0, format_vga},       {2518, 640, 480, 0, format_vga},
};

unsigned formats_of(const edid_timing &timing) {
    // Stays 0 for a timing that isn't in the table, which adds nothing to the caller's sum.
    unsigned found = 0;
    for (const known_timing &each : known_timings)
        if (each.clock == timing.pixel_clock && each.h_active == timing.h_active &&
            each.v_active == timing.v_active &&
            (each.h_blank == 0 || each.h_blank == timing.h_blank))
            found |= each.bit;
    return found;
}

void log_timing(const edid_timing &each) {
    log_printf(LOG_DEBUG,
               "HTX_SETUP: dtb : preferred_timing %d, pix_clk %d, h_active %d, h_blank "
               "%d,v_active %d, v_blank %d, hsync_offset %d, hsync_pw %d, vsync_offset %d, "
               "vsync_pw %d\n",
               each.preferred ? 1 : 0, each.pixel_clock, each.h_active, each.h_blank, each.v_active,
               each.v_blank, each.hsync_offset, each.hsync_width, each.vsync_offset,
               each.vsync_width);
    log_printf(LOG_DEBUG,
               "HTX_SETUP: h_image_size %d, v_image_size %d, h_border %d, v_border %d, ilace %d, "
               "stereo %d, comp_sep %d, serr_v_pol %d, sync_comp_h_pol %d\n",
               each.h_image_size, each.v_image_size, each.h_border, each.v_border,
               each.interlaced ? 1 : 0, each.stereo, each.sync_kind, each.v_polarity,
               each.h_polarity);
}

// The chip takes its timing from the video port, so a format that the monitor lacks only leaves a
// line in the log.
void check_formats(const hdmi_sink_caps &caps) {
    unsigned supported = 0;
    if (caps.vga) supported |= format_vga;
    for (const edid_timing &each : caps.timings) {
        log_timing(each);
        supported |= formats_of(each);
    }
    log_printf(LOG_DEBUG, "%s: set_video_mode, supported formats 0x%08X\n", name, supported);
    const bool ntsc = eeprom_cal.video_standard == 1;
    const unsigned wanted = ntsc ? format_720p60 | format_480p : format_720p50 | format_576p;
    // One of the two formats is enough. An NTSC unit wants 0x14; a monitor with nothing but 720p50
    // gives 0x20, they share no bit, and the line is logged.
    if ((supported & wanted) != 0) return;
    log_printf(LOG_DEBUG, "%s: %s not in edid data,defaulting to 720p_60\n", name,
               ntsc ? "NTSC modes 720p_60 and 480p" : "Pal modes 720p_50 and 720_576p");
}

// ---------------------------------------------------------------- colours

// From YCbCr, as the video port sends it, to what the monitor understands.
constexpr std::array<std::uint8_t, 24> unchanged = {
    0xa8, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x08, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x08, 0x00, 0x00, 0x00,
};
constexpr std::array<std::uint8_t, 24> to_rgb = {
    0xaa, 0xe6, 0x07, 0xf3, 0x00, 0x00, 0x1a, 0x98, 0x1a, 0x73, 0x07, 0xf3,
    0x1d, 0x54, 0x04, 0x28, 0x00, 0x00, 0x07, 0xf3, 0x0d, 0xc5, 0x19, 0x28,
};

void set_colours(const hdmi_sink_caps &caps) {
    constexpr int ycc = 5;
    constexpr int rgb = 1;
    // A monitor that isn't HDMI gets RGB, whatever else its EDID claims.
    const bool takes_ycc = caps.is_hdmi && (caps.ycc444 || caps.ycc422);
    log_printf(LOG_DEBUG, "%s:SPACE IN  = %d\n", name, ycc);
    log_printf(LOG_DEBUG, "%s:SPACE OUT = %d\n", name, takes_ycc ? ycc : rgb);
    if (!takes_ycc) {
        write_field(0x16, 0xc0, 0);
        write_field(0x55, 0x60, 0);
        write_registers(0x18, to_rgb);
    } else if (caps.ycc444) {
        // Registers 16 and 55 have to name the same format but number it differently: 4:4:4 is 1
        // and 2, 4:2:2 is 2 and 1, RGB is 0 in both. A monitor that takes both YCbCr formats gets
        // 4:4:4.
        write_field(0x16, 0xc0, 1);
        write_field(0x55, 0x60, 2);
        write_registers(0x18, unchanged);
    } else {
        write_field(0x16, 0xc0, 2);
        write_field(0x55, 0x60, 1);
        // Just the top bit of register 18 changes; the rest of a table written for an earlier
        // monitor stays behind it.
        write_field(0x18, 0x80, 0);
    }
}

} // namespace

void set_up_audio_video(const hdmi_sink_caps &caps) {
    static constexpr field_value widescreen[] = {{0x17, 0x02, 1}, {0x56, 0x30, 2}};
    static constexpr field_value input_format[] = {
        {0x15, 0x0e, 1}, {0x16, 0x30, 3}, {0x16, 0x0c, 3},
        {0x16, 0x02, 0}, {0xd0, 0x0c, 0}, {0xd6, 0x80, 1},
    };
    log_printf(LOG_DEBUG,
               "HTX_SETUP: cea : rev %d, underscan %d, audio %d, YCC444 %d, YCC422 %d, "
               "native_formats %d\n",
               caps.cea_revision, caps.underscan ? 1 : 0, caps.audio ? 1 : 0, caps.ycc444 ? 1 : 0,
               caps.ycc422 ? 1 : 0, caps.native_formats);
    log_printf(LOG_DEBUG, "HTX_SETUP: vcdb : qy %d, qs %d, s_pt %d, s_it %d, s_ce %d\n", caps.qy,
               caps.qs, caps.s_pt, caps.s_it, caps.s_ce);
    check_formats(caps);
    set_colours(caps);
    write_fields(widescreen);
    write_field(0xaf, 0x02, caps.is_hdmi ? 1 : 0);
    log_printf(LOG_DEBUG, "%s: set_input_format\n", name);
    // Shares register 16 with set_colours, but under other masks (0x30, 0x0c and 0x02 against
    // 0xc0), so the colour choice survives.
    write_fields(input_format);
    log_printf(LOG_DEBUG, "%s: set_audio_format\n", name);
    // Done even if the EDID names no audio, with the rate that was chosen last.
    write_audio_format();
}

} // namespace hdmi::ad7523
