// The layouts that every mode has unless its author wrote others.
#include "vout/config/internal.h"

#include "board/hwconfig/hwconfig.h"

namespace voutconfig {

namespace {

// The same numbers as the places in the word lists of ini_file.cpp, so built-in and installed
// layouts mean the same by them.
enum : int { odd_field = 1, any_field = 2 };
enum : int { full = 0, two_thirds = 1, half = 2, third = 3, quarter = 4 };

struct place {
    int x;
    int y;
};

// Cells of one size, row by row.
struct grid {
    // Top left cell, counted from the builder's origin.
    place first;
    int columns;
    int rows;
    int width;
    int height;
    // Only noted in the segments. The size of the cells comes from `width` and `height`, and the
    // caller has to make them agree.
    int scale;
};

// Gathers segments grid by grid. A segment's number is its place in the order of the `add` calls,
// so changing that order moves cameras to other places. `take` moves the result out and comes
// last.
class layout_builder {
  public:
    // What is left over of the area is spread around the segments.
    layout_builder(const char *name, place origin) : origin_(origin) { made_.name = name; }

    layout_builder &add(const grid &cells) {
        // The remainder gives the column and the quotient the row: with four columns, cell 6 is in
        // column 2 of row 1. Titles start 120 pixels before the right edge of their cell. Cells at
        // full scale take any field, smaller ones the odd one.
        for (int i = 0; i < cells.rows * cells.columns; ++i)
            made_.segments.push_back({
                .x = origin_.x + cells.first.x + i % cells.columns * cells.width,
                .y = origin_.y + cells.first.y + i / cells.columns * cells.height,
                .width = cells.width,
                .height = cells.height,
                .title_x = cells.width - 120,
                .field = cells.scale == full ? any_field : odd_field,
                .scale = cells.scale,
                .plane = hw_config.overlay_plane,
            });
        return *this;
    }
    layout take() { return std::move(made_); }

  private:
    place origin_;
    layout made_;
};

layout full_screen(int width, int height) {
    return layout_builder("FULL", {0, 0}).add({{0, 0}, 1, 1, width, height, full}).take();
}

// Halves are rounded down to multiples of 8 columns and 4 lines. An area 712 wide gives two cells
// of 352, and of the 8 columns left over 4 go to the left.
layout quad(int width, int height) {
    return layout_builder("QUAD", {width % 16 / 2, height % 8 / 2})
        .add({{0, 0}, 2, 2, width / 16 * 8, height / 8 * 4, half})
        .take();
}

// A small picture over a large one: the only segments that lie in different planes.
layout picture_in_picture(int w, int h, int rows) {
    layout made = layout_builder("PinP", {0, h % rows / 2})
                      .add({{0, 0}, 1, 1, w, h / rows * rows, full})
                      .add({{0, 0}, 1, 1, w / 2, h / rows * (rows / 2), half})
                      .take();
    // `add` gave the large picture any field and both the same plane. Here both work from the odd
    // field, and the planes are set apart by hand, whatever the board's overlay plane is.
    made.segments[0].field = odd_field;
    made.segments[0].plane = 1;
    made.segments[1].plane = 0;
    return made;
}

void add_up_to_nine(std::vector<layout> &layouts, int w, int h) {
    // 48 is three columns of 16 and 12 is three rows of 4, so the thirds come out in whole steps.
    // 640 columns give three of 208, with 8 left free on each side.
    const place thirds{w % 48 / 2, h % 12 / 2};
    const int tw = w / 48 * 16;
    const int th = h / 12 * 4;
    // Multiples of 16 and 4, so that 7WAY can halve them again without a remainder.
    const int hw = w / 32 * 16;
    const int hh = h / 8 * 4;
    // The large cell covers two thirds each way; two small ones stand to its right and three in
    // the row below.
    layouts.push_back(layout_builder("6WAY", thirds)
                          .add({{0, 0}, 1, 1, 2 * tw, 2 * th, two_thirds})
                          .add({{2 * tw, 0}, 1, 2, tw, th, third})
                          .add({{0, 2 * th}, 3, 1, tw, th, third})
                          .take());
    // Three halves, and four quarters in the place of the fourth: together exactly the area of
    // QUAD's four cells.
    layouts.push_back(layout_builder("7WAY", {w % 32 / 2, h % 8 / 2})
                          .add({{0, 0}, 2, 1, hw, hh, half})
                          .add({{0, hh}, 1, 1, hw, hh, half})
                          .add({{hw, hh}, 2, 2, hw / 2, hh / 2, quarter})
                          .take());
    layouts.push_back(layout_builder("9WAY", thirds).add({{0, 0}, 3, 3, tw, th, third}).take());
}

void add_up_to_sixteen(std::vector<layout> &layouts, int w, int h) {
    const place origin{w % 32 / 2, h % 8 / 2};
    const int hw = w / 32 * 16;
    const int hh = h / 8 * 4;
    // Taken from the halves and not from the area, so that two quarters always line up with one
    // half.
    const int qw = hw / 2;
    const int qh = hh / 2;
    // Eight quarters fill the upper half and two halves the lower one.
    layouts.push_back(layout_builder("10WAY", origin)
                          .add({{0, 0}, 4, 2, qw, qh, quarter})
                          .add({{0, hh}, 2, 1, hw, hh, half})
                          .take());
    // One half with four quarters beside it, then eight quarters below: 1 + 4 + 8 = 13.
    layouts.push_back(layout_builder("13WAY", origin)
                          .add({{0, 0}, 1, 1, hw, hh, half})
                          .add({{hw, 0}, 2, 2, qw, qh, quarter})
                          .add({{0, hh}, 4, 2, qw, qh, quarter})
                          .take());
    layouts.push_back(layout_builder("16WAY", origin).add({{0, 0}, 4, 4, qw, qh, quarter}).take());
}

} // namespace

// Expects an area as wide as the whole mode. For 1280 x 720 a column is 320 and a row 240.
std::vector<layout> wide_layouts(int w, int h) {
    const int column = w / 16 * 4;
    const int row = h / 12 * 4;
    // The large cell takes three of four columns over the full height, 960 x 720. The other three
    // cells stand below each other in the last column.
    layout four = layout_builder("4WAY", {w % 16 / 2, h % 12 / 2})
                      .add({{0, 0}, 1, 1, 3 * column, 3 * row, half})
                      .add({{3 * column, 0}, 1, 3, column, row, half})
                      .take();
    // The place in this list is the number by which a layout is asked for, so a new one belongs at
    // the end. 16WAY has four rows and can't use `row`: its cells are 720 / 16 x 4 = 180 high.
    return {
        full_screen(w, h),
        quad(w, h),
        layout_builder("12WAY", {w % 16 / 2, h % 12 / 2})
            .add({{0, 0}, 4, 3, column, row, quarter})
            .take(),
        layout_builder("16WAY", {w % 16 / 2, h % 16 / 2})
            .add({{0, 0}, 4, 4, column, h / 16 * 4, quarter})
            .take(),
        layout_builder("6WAY", {w % 24 / 2, h % 8 / 2})
            .add({{0, 0}, 3, 2, w / 24 * 8, h / 8 * 4, half})
            .take(),
        std::move(four),
        layout_builder("9WAY", {w % 48 / 2, h % 12 / 2})
            .add({{0, 0}, 3, 3, w / 48 * 16, row, third})
            .take(),
    };
}

// Some boards have only the layouts that their cameras can fill.
std::vector<layout> standard_layouts(int w, int h) {
    // 16 stands for a board without that limit and passes each test below, which gives all nine.
    const int cameras = hw_config.few_layouts ? hw_config.camera_inputs : 16;
    std::vector<layout> layouts = {full_screen(w, h)};
    if (cameras < 2) return layouts;
    layouts.push_back(quad(w, h));
    if (cameras > 4) add_up_to_nine(layouts, w, h);
    if (cameras > 9) add_up_to_sixteen(layouts, w, h);
    // PinP comes last, so its number depends on the cameras: 2, 5 or 8. Five to nine cameras use
    // steps of 12 lines, as the layouts of thirds do.
    layouts.push_back(picture_in_picture(w, h, cameras > 4 && cameras <= 9 ? 12 : 8));
    return layouts;
}

} // namespace voutconfig
