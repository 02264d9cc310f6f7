// Regions of a camera's picture: areas in which things are left or taken away, and wires that
// people cross. What an installer has set is taken over once for each picture, so that nothing
// changes while it is looked at.
#pragma once

#include "analytics/blobs/blobs.h"

#include <array>
#include <cstdint>
#include <span>

// ---------------------------------------------------------------- perspective

// How large something of a known size is at a near and at a far row of the picture. All in pixels.
struct view_calibration {
    std::uint32_t near_row = 0, near_width = 0, near_height = 0;
    std::uint32_t far_row = 0, far_width = 0, far_height = 0;
};

class view_scaling {
  public:
    view_scaling() = default;
    view_scaling(const view_calibration &calibration, int width, int height);

    // False when the calibration can't be right.
    bool is_valid() const { return is_valid_; }
    std::uint32_t last_row() const { return static_cast<std::uint32_t>(height_ - 1); }
    // That thing's area at a row.
    int area(int row) const;

  private:
    bool is_valid_ = false;
    int width_ = 0, height_ = 0;
    float width_slope_ = 0, width_begin_ = 0, height_slope_ = 0, height_begin_ = 0;
};

// ---------------------------------------------------------------- regions

enum region_kind : int { REGION_NONE = 0, REGION_AREA = 1, REGION_WIRE = 2 };

// As it is set.
struct region_settings {
    std::uint32_t capability = 0; // 0 none, 3 may be a wire
    std::uint32_t mode = 0;       // a region_kind
    std::uint32_t tl_x = 0, tl_y = 0, br_x = 0, br_y = 0;
    std::uint32_t scale = 0; // sizes are 1 areas in pixels, 2 per cent of the region
    std::uint32_t min_size = 0, max_size = 0;
    std::uint32_t min_row = 0, max_row = 0;                   // where these were drawn
    std::uint32_t min_w = 0, min_h = 0, max_w = 0, max_h = 0; // two shapes
    std::uint32_t proximity = 0;
};

struct region {
    region_kind kind = REGION_NONE;
    int ax = 0, ay = 0, bx = 0, by = 0; // the corners, or the ends of the wire
    int length = 0;                     // of the wire
    region_settings set;
    float least_ratio = 0, most_ratio = 0; // width to height; 0: any
};
using region_table = std::array<region, analytics_regions>;

// One without length or area, or beyond the picture, takes no part.
region make_region(const region_settings &settings, int width, int height);

// Says in each object how it lies to the regions of this kind. The count of regions and objects
// that belong together; `hit` has the regions' bits.
int screen_objects(const region_table &regions, region_kind kind, std::span<object_rect> objects,
                   const view_scaling *scaling, std::uint32_t *hit);

// What part of the wire's length an object covers, in per cent.
int wire_projection(const region &wire, const object_rect &object);
