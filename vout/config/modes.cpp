// The modes that the unit has by itself.
#include "vout/config/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/frontend/frontend.h"

#include <algorithm>

namespace voutconfig {

namespace {

constexpr int line_width = 720; // in pixels, of PAL and NTSC

// A picture's place within a line of 720 pixels and the lines of the video standard.
struct area {
    int width;
    int height;
    int start_pixel;
    int start_line;
};

// Rounds down, for values that aren't negative: `multiple(4, 642)` is 640.
constexpr int multiple(int of, int value) {
    return value / of * of;
}

int most_lines() {
    return hw_config.ntsc ? 480 : 576;
}

// An image sensor has a shape of its own, which monitors keep.
struct sensor_shape {
    int width = 0; // 0: cameras come through a video decoder
    int height = 0;

    // Needs a sensor with a width, as it divides by it. Multiplying first keeps the precision: 704
    // columns of a 640 x 480 sensor need 480 x 704 / 640 = 528 lines, which PAL has and NTSC cuts
    // to 480.
    int lines_for(int columns) const {
        return std::min(multiple(2, height * columns / width), most_lines());
    }
    // 640 columns of a 640 x 480 sensor in PAL start at pixel (720 - 640) / 2 = 40 and line (576 -
    // 480) / 2 = 48.
    area centred(int columns) const {
        const int lines = lines_for(columns);
        return {columns, lines, multiple(4, (line_width - columns) / 2),
                multiple(2, (most_lines() - lines) / 2)};
    }
};

sensor_shape find_sensor() {
    // Has to come before the question to the driver below.
    board_get_hw_type(); // installs the driver, who knows
    sensor_shape found;
    // The driver is asked only on boards with sensors. A width under 4 would round down to no
    // columns at all, and a height of 0 would be divided by in `low_ntsc_area`. Whatever the
    // driver wrote before it failed is dropped, so a width of 0 reliably means "no sensor".
    const bool known =
        hw_config.image_sensors &&
        dmsd_get_max_res(0, hw_config.ntsc ? 1 : 0, &found.width, &found.height) == 0 &&
        found.width >= 4 && found.height > 0;
    return known ? found : sensor_shape{};
}

// Leaves a margin above and below, which many monitors hide.
area low_ntsc_area(const sensor_shape &sensor) {
    area found = sensor.centred(640);
    if (found.height <= 448) return found;
    found.width = std::min(multiple(8, sensor.width * 448 / sensor.height), line_width);
    found.height = sensor.lines_for(found.width);
    found.start_pixel = (line_width - found.width) / 2;
    found.start_line = multiple(2, (most_lines() - found.height) / 2);
    return found;
}

// The layouts are made for the active size, so both always match. The shape of the pixels goes by
// the board and not by `standard`, as the safe mode passes VOUT_SAFE for PAL and NTSC alike.
mode composite(const char *name, const area &active, int standard, bool interlaced) {
    mode made{name, {}, standard_layouts(active.width, active.height)};
    made.geometry = {
        .width = active.width,
        .height = active.height,
        .start_pixel = active.start_pixel,
        .start_line = active.start_line,
        .standard = standard,
        .interlaced = interlaced,
        .display_aspect_x = 4,
        .display_aspect_y = 3,
        .pixel_aspect_x = hw_config.ntsc ? 9 : 15,
        .pixel_aspect_y = hw_config.ntsc ? 8 : 16,
    };
    return made;
}

// The caller picks the layouts, which may be narrower than the 1280 columns of the picture.
mode high_definition(const char *name, std::vector<layout> layouts) {
    return {name,
            {.width = 1280,
             .height = 720,
             .standard = VOUT_720P,
             .display_aspect_x = 16,
             .display_aspect_y = 9,
             .pixel_aspect_x = 1,
             .pixel_aspect_y = 1},
            std::move(layouts)};
}

void add_ntsc(std::vector<mode> &modes, const sensor_shape &sensor) {
    // Without a sensor the areas are fixed and centred: 704 columns leave 8 on each side, 448 of
    // 480 lines leave 16 above and below. A sensor wider than 704 is held to 704, and its lines
    // follow from its shape.
    const bool fixed = sensor.width == 0;
    const area standard =
        fixed ? area{704, 480, 8, 0} : sensor.centred(std::min(multiple(4, sensor.width), 704));
    const area reduced = fixed ? area{640, 480, 40, 0} : sensor.centred(640);
    const area low = fixed ? area{640, 448, 40, 16} : low_ntsc_area(sensor);
    modes.push_back(composite("NTSC Standard1", standard, VOUT_NTSC, true));
    modes.push_back(composite("NTSC Reduced Width", reduced, VOUT_NTSC, true));
    modes.push_back(composite("NTSC Standard2", low, VOUT_NTSC, true));
}

void add_pal(std::vector<mode> &modes, const sensor_shape &sensor) {
    const bool fixed = sensor.width == 0;
    // 512 of 576 lines leave 32 above and below.
    const area standard =
        fixed ? area{704, 512, 8, 32} : sensor.centred(std::min(multiple(4, sensor.width), 704));
    const area reduced = fixed ? area{640, 512, 40, 32} : sensor.centred(640);
    modes.push_back(composite("PAL Default", standard, VOUT_PAL, true));
    modes.push_back(composite("PAL Reduced", reduced, VOUT_PAL, true));
}

} // namespace

// The order gives the modes their numbers, which `vo_conf.dat` stores; those from the ini file
// follow. Another mode in the middle would shift the stored choices.
std::vector<mode> built_in_modes() {
    std::vector<mode> modes;
    const sensor_shape sensor = find_sensor();
    const bool has_high_definition = hw_config.display_type != 0;
    const area safe = hw_config.ntsc ? area{640, 448, 40, 16} : area{640, 512, 40, 32};
    // Comes first so that it is mode 0. On a board with a sensor, mode 0 is an ordinary PAL or
    // NTSC mode.
    if (has_high_definition && sensor.width == 0)
        modes.push_back(composite("Safe mode", safe, VOUT_SAFE, false));
    hw_config.ntsc ? add_ntsc(modes, sensor) : add_pal(modes, sensor);
    if (has_high_definition) {
        modes.push_back(high_definition("HD Default", wide_layouts(1280, 720)));
        // 960 is 720 x 4 / 3: the segments keep to the left 960 columns of the same 1280 x 720
        // picture.
        modes.push_back(high_definition("HD 4x3", standard_layouts(960, 720)));
    }
    return modes;
}

} // namespace voutconfig
