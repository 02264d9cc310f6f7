/*
 * Turns the settings of a region into a form that is quick to test, and then sorts objects by how
 * they lie to areas or wires. make_region() gives a kind only to what can be used, and the tests
 * rely on that: they divide by the area or the length without looking. screen_objects() takes the
 * regions of one kind and writes a status into each object's slot for that region. An area looks
 * at size, middle and shape; a wire at shape, size and the distance of the middle. Size bounds
 * follow the perspective when a valid scaling is given.
 */
#include "analytics/regions/regions.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

constexpr std::int64_t smallest_area = 9;
constexpr std::int64_t smallest_per_cent = 3;
// The distance of an object that isn't accepted at a wire.
constexpr int nowhere_near = 100000;

bool has_place(const region_settings &set, int width, int height) {
    // Coordinates count from 0, so in a picture 704 wide 703 is the last that passes. What passes
    // also fits the int that make_region() casts it to.
    const auto w = static_cast<std::uint32_t>(width), h = static_cast<std::uint32_t>(height);
    return set.tl_x < w && set.br_x < w && set.tl_y < h && set.br_y < h;
}

float shape(std::uint32_t width, std::uint32_t height) {
    return static_cast<float>(width) / static_cast<float>(height);
}

bool has_shape(const region &own, const object_rect &object) {
    const float ratio = shape(static_cast<std::uint32_t>(object.width()),
                              static_cast<std::uint32_t>(object.height()));
    return own.least_ratio <= 0 || (ratio >= own.least_ratio && ratio <= own.most_ratio);
}

// Bounds that were drawn at one row of the picture, at another one.
std::int64_t scaled(std::uint32_t size, std::uint32_t drawn_row, const object_rect &object,
                    const view_scaling *scaling) {
    if (scaling == nullptr || !scaling->is_valid()) return size;
    // Beyond the last row area() would answer 1 and blow up the bound, so the row is held inside
    // the picture. A bound of 400 drawn where the known thing has an area of 200 becomes 400 * 50
    // / 200 = 100 where it has 50.
    const int row = static_cast<int>(std::min(drawn_row, scaling->last_row()));
    return std::int64_t{size} * scaling->area(object.y1) / scaling->area(row);
}

bool has_size(const region &own, const object_rect &object, std::int64_t size, std::int64_t least,
              const view_scaling *scaling) {
    // The floor applies after scaling, so that a lower bound that shrinks to nothing far away
    // still keeps specks out. A max_size of 0 lets nothing through.
    return size >= std::max(scaled(own.set.min_size, own.set.min_row, object, scaling), least) &&
           size <= scaled(own.set.max_size, own.set.max_row, object, scaling);
}

int centre_x(const object_rect &object) {
    return object.x1 + (object.width() >> 1);
}
int centre_y(const object_rect &object) {
    return object.y1 + object.height() / 2;
}

int judge_in_area(const region &own, const object_rect &object, const view_scaling *scaling) {
    // Both corners belong to the area: 10 to 19 by 20 to 29 is 100 pixels, of which an object of
    // 25 is 25 per cent.
    const std::int64_t whole = std::int64_t{own.bx - own.ax + 1} * (own.by - own.ay + 1);
    const std::int64_t size =
        own.set.scale == 2 ? std::int64_t{object.area()} * 100 / whole : object.area();
    if (!has_size(own, object, size, smallest_area, scaling)) return REGION_OUTSIDE;
    const int x = centre_x(object), y = centre_y(object);
    if (x < own.ax || x > own.bx || y < own.ay || y > own.by) return REGION_OUTSIDE;
    // An object of the right size and place but the wrong shape counts as touching.
    return has_shape(own, object) ? REGION_ACCEPTED : REGION_TOUCHED;
}

bool may_cross(const region &own, const object_rect &object, const view_scaling *scaling) {
    if (!has_shape(own, object)) return false;
    // Unlike areas, which take any scale but 2 as pixels, a wire with a scale other than 1 or 2 is
    // crossed by nothing.
    if (own.set.scale == 1) return has_size(own, object, object.area(), smallest_area, scaling);
    return own.set.scale == 2 &&
           has_size(own, object, wire_projection(own, object), smallest_per_cent, scaling);
}

// How far the middle is from the wire, and on which side; false beyond its ends.
bool find_distance(const region &own, const object_rect &object, int *side, int *distance) {
    const std::int64_t wx = own.bx - own.ax, wy = own.by - own.ay;
    const std::int64_t from_a_x = centre_x(object) - own.ax, from_a_y = centre_y(object) - own.ay;
    const std::int64_t from_b_x = centre_x(object) - own.bx, from_b_y = centre_y(object) - own.by;
    const std::int64_t along_a = from_a_x * wx + from_a_y * wy;
    const std::int64_t along_b = from_b_x * wx + from_b_y * wy;
    // The middle lies between the ends when its projections from them have opposite signs. On a
    // wire from (0,0) to (10,0) the middle (4,3) gives 40 and -60. Level with an end is already
    // beyond it.
    if ((along_a < 0) == (along_b < 0) || along_a == 0 || along_b == 0) return false;
    // For that middle 3 * 10 - 0 * 4 = 30, which with a length of 11 makes a distance of 2 on side
    // 1. Swapping the ends of the wire swaps the sides; a middle right on it is on side 1.
    const std::int64_t away = from_a_y * wx - wy * from_a_x; // times the length
    *side = away >= 0 ? 1 : 0;
    *distance = static_cast<int>(std::abs(away) / own.length);
    return true;
}

void judge_at_wire(const region &own, std::size_t index, object_rect &object,
                   const view_scaling *scaling) {
    // The slots are reset first, as each return below leaves them as they are. Side and distance
    // mean something only with REGION_ACCEPTED; an object that could cross but is too far off
    // stays at REGION_TOUCHED.
    object.status[index] = REGION_OUTSIDE;
    object.side[index] = 0;
    object.distance[index] = nowhere_near;
    if (!may_cross(own, object, scaling)) return;
    object.status[index] = REGION_TOUCHED;
    int side = 0, distance = 0;
    if (!find_distance(own, object, &side, &distance) ||
        static_cast<std::uint32_t>(distance) > own.set.proximity)
        return;
    object.status[index] = REGION_ACCEPTED;
    object.side[index] = side;
    object.distance[index] = distance;
}

} // namespace

region make_region(const region_settings &set, int width, int height) {
    region made;
    made.set = set;
    if (set.capability == 0 || !has_place(set, width, height)) return made;
    made.ax = static_cast<int>(set.tl_x);
    made.ay = static_cast<int>(set.tl_y);
    made.bx = static_cast<int>(set.br_x);
    made.by = static_cast<int>(set.br_y);
    if (set.mode == REGION_WIRE && set.capability == 3) {
        made.length = static_cast<int>(std::hypot(made.bx - made.ax + 1, made.by - made.ay + 1));
        // Both tests are needed. A single point has a length of 1, and ends at (5,5) and (4,4)
        // give 0, by which the distance would be divided. A wire may run in any direction, while
        // an area with swapped corners is left out.
        if (made.length > 0 && (made.ax != made.bx || made.ay != made.by)) made.kind = REGION_WIRE;
    } else if (set.mode == REGION_AREA && made.ax < made.bx && made.ay < made.by) {
        made.kind = REGION_AREA;
    }
    // Shapes count only when all four sizes are set. 20 by 40 and 60 by 30 allow ratios from 0.5
    // to 2, whichever of them is the smaller one.
    if (set.min_w != 0 && set.min_h != 0 && set.max_w != 0 && set.max_h != 0) {
        const float one = shape(set.min_w, set.min_h), other = shape(set.max_w, set.max_h);
        made.least_ratio = std::min(one, other);
        made.most_ratio = std::max(one, other);
    }
    return made;
}

int screen_objects(const region_table &regions, region_kind kind, std::span<object_rect> objects,
                   const view_scaling *scaling, std::uint32_t *hit) {
    int accepted = 0;
    *hit = 0;
    // This clears the slots of both kinds, so screening for wires wipes what screening the same
    // objects for areas has found.
    for (object_rect &object : objects) object.status.fill(REGION_OUTSIDE);
    for (std::size_t k = 0; k < regions.size(); ++k) {
        if (regions[k].kind != kind) continue;
        for (object_rect &object : objects) {
            if (kind == REGION_AREA)
                object.status[k] = judge_in_area(regions[k], object, scaling);
            else
                judge_at_wire(regions[k], k, object, scaling);
            if (object.status[k] != REGION_ACCEPTED) continue;
            // Counts pairs: one object accepted in two regions adds two.
            ++accepted;
            *hit |= 1U << k;
        }
    }
    return accepted;
}

int wire_projection(const region &wire, const object_rect &object) {
    // The object's sides are projected onto the wire. For a wire from (0,0) to (99,0), of length
    // 100, an object 20 wide gives 99 * 20 / 100 = 19, thus 19 per cent. A large object can exceed
    // 100.
    const std::int64_t along = std::int64_t{std::abs(wire.bx - wire.ax)} * object.width() +
                               std::int64_t{std::abs(wire.by - wire.ay)} * object.height();
    return static_cast<int>(along / wire.length * 100 / wire.length);
}
