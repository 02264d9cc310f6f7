// What the coprocessor does with raw pictures beside scaling: joining fields, laying text over
// them, bending them.
//
// False when the pictures don't fit together.
#pragma once

#include "platform/dsp/codecs/picture.h"

#include <cstdint>
#include <span>

namespace dsp {

struct deinterlacer {
    deinterlace_method method = deinterlace_method::filter;
    int weave_threshold = 8;
    int bob_threshold = 24;
    int byte_offset = 1;
};
bool deinterlace(const picture &from, const picture &to, int field, const deinterlacer &how);

bool overlay(const picture &below, const picture &text, const picture &to);

bool mirror(const picture &image);

// ---------------------------------------------------------------- maps

struct lens {
    lens_angles angles;
    lens_projection projection;
    double radius; // in lines
    double centre_x;
    double centre_y;
    double pixel_aspect;
    double pitch; // where the lens looks, upwards; radians, as all angles
    double pan;
    double tilt;
    double zoom_x;
    double zoom_y;
};
// Keeps the direction within what the lens shows.
void limit_direction(lens &view);
// `width` points a line.
void map_lens(const lens &view, int width, std::span<std::uint32_t> points);

// `points` has one for each of the output's pixels.
bool warp(const picture &from, const std::uint32_t *points, const picture &to);

} // namespace dsp
