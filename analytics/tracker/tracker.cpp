/*
 * Links the objects of each picture to tracks and counts the tracks that get over a wire. update()
 * matches every object with a track by expected place and step, or begins a new track, moves the
 * track's state at each region on, and then ends tracks that were missed or rested too long.
 * count() has to follow once after each update(): it reads the steps that update() has left and
 * adds to the totals, so a second call would count the same crossings again.
 */
#include "analytics/tracker/tracker.h"

#include <algorithm>
#include <cstdint>

namespace {

// A step of 2 by 2 pixels makes 8 and still counts as rest; 3 by 0 makes 9 and is a movement.
constexpr std::int64_t resting_step = 8; // squared

// Widened before multiplying, so that large distances don't overflow. Distances are compared
// squared, which saves the root.
std::int64_t squared(int x, int y) {
    return std::int64_t{x} * x + std::int64_t{y} * y;
}

// How far from the wire somebody has to be before and afterwards.
int arming_distance(std::uint32_t proximity) {
    // Always 3 to 5 pixels: 16 gives 4, and the 60 that suits most gives 5.
    return proximity < 12 ? 3 : proximity > 23 ? 5 : static_cast<int>(proximity / 4);
}

void take_step(track::at_wire &own, int step, int side, int distance) {
    own.step = step;
    own.side = side;
    own.distance = distance;
}

// Moves one track on by one step at one wire. With an arming distance of 5, somebody at 20 is
// armed, at 12 on the same side approaching, at 4 on the other side crossed, and at 9 there
// departed, which is what count() looks for. An object that isn't accepted in the region starts
// from idle again.
void approach(track::at_wire &own, bool is_accepted, int side, int distance, int arming) {
    const bool same_side = side == own.side;
    if (!is_accepted) {
        own.step = track::idle;
        return;
    }
    switch (own.step) {
    case track::idle:
        if (distance >= arming) take_step(own, track::armed, side, distance);
        break;
    case track::armed:
        // Keeping the same distance counts as coming nearer. Whoever changes sides straight from
        // here hasn't approached, so he is armed anew or dropped, but not counted.
        if (same_side && distance <= own.distance)
            take_step(own, track::approaching, side, distance);
        else if (same_side || distance >= arming)
            take_step(own, track::armed, side, distance);
        else
            own.step = track::idle;
        break;
    case track::approaching:
        take_step(own, same_side ? track::approaching : track::crossed, side, distance);
        break;
    case track::crossed:
        // Turning back over the wire is a new approach from this side, so hesitating on the wire
        // counts nothing until somebody gets away from it.
        if (!same_side)
            take_step(own, track::approaching, side, distance);
        else
            take_step(own, distance >= arming ? track::departed : track::crossed, side, distance);
        break;
    default:
        if (!same_side)
            own.step = track::idle;
        else
            take_step(own, distance >= own.distance ? track::armed : track::approaching, side,
                      distance);
    }
}

// Where two lines between points cut each other.
bool cut(const track::point &a, const track::point &b, const region &wire, track::point *where) {
    const std::int64_t x1 = a.x, y1 = a.y, x2 = b.x, y2 = b.y;
    const std::int64_t x3 = wire.ax, y3 = wire.ay, x4 = wire.bx, y4 = wire.by;
    const std::int64_t l = (y1 - y2) * (x3 - x4), m = (x1 - x2) * (y3 - y4);
    // Parallel lines, and also points that coincide, would make the divisor below 0.
    if (l == m) return false;
    const std::int64_t o = x1 * y2 - y1 * x2, r = x3 * y4 - y3 * x4;
    // From 0,0 to 10,10 against a wire from 0,10 to 10,0 this gives -1000 / -200 = 5, and the same
    // for y. The result is cut to whole pixels.
    const std::int64_t x = ((x3 - x4) * o - r * (x1 - x2)) / (m - l);
    const std::int64_t y = (o * (y3 - y4) - r * (y1 - y2)) / (m - l);
    const auto between = [](std::int64_t value, std::int64_t one, std::int64_t other) {
        return value >= std::min(one, other) && value <= std::max(one, other);
    };
    *where = {static_cast<int>(x), static_cast<int>(y)};
    return between(x, x1, x2) && between(x, x3, x4) && between(y, y1, y2) && between(y, y3, y4);
}

} // namespace

// Among those whose expected place is near enough, the one whose step is most like its last one.
// What the next ones are compared with is the step itself: people who walk side by side are told
// apart better by that.
track *blob_tracker::choose(const track::point &place, int reach, bool *has_moved) {
    track *chosen = nullptr;
    std::int64_t best = std::int64_t{1} << 30;
    for (track &each : tracks_) {
        // A track takes one object in each picture, so earlier objects of the list choose first.
        if (each.id == 0 || each.is_seen) continue;
        if (squared(place.x - each.predicted.x, place.y - each.predicted.y) >=
            std::int64_t{reach} * reach)
            continue;
        const int x = place.x - each.place.x, y = place.y - each.place.y;
        if (squared(x - each.velocity.x, y - each.velocity.y) >= best) continue;
        best = squared(x, y);
        chosen = &each;
    }
    *has_moved = chosen != nullptr && best > resting_step;
    return chosen;
}

void blob_tracker::follow(track &own, const object_rect &object, const track::point &place,
                          bool has_moved) {
    own.is_seen = true;
    own.missed = 0;
    // A first place gives no step yet, so the next one is expected at the same spot. Later the
    // last step is repeated: from 10 to 14 means 18 next.
    if (own.has_place) {
        own.velocity = {place.x - own.place.x, place.y - own.place.y};
        own.predicted = {place.x + own.velocity.x, place.y + own.velocity.y};
        own.resting = has_moved ? 0 : own.resting + 1;
        own.now = track::state::followed;
    } else {
        own.predicted = place;
        own.has_place = true;
    }
    own.place = place;
    own.object = object;
}

void blob_tracker::end_picture() {
    constexpr int longest_gap = 3;
    constexpr int longest_rest = 9;
    for (track &each : tracks_) {
        if (each.id == 0) continue;
        // A track seen in this picture enters with 0 and leaves with 1, so the first picture
        // without it finds 1 here, and the third in a row finds 3 and ends it.
        const int missed = each.missed++;
        // Unseen tracks don't pass through approach(), and a departed step left standing would be
        // counted again in each picture.
        if (missed >= 1)
            for (track::at_wire &wire : each.wires)
                if (wire.step == track::departed) wire.step = track::idle;
        if (missed < longest_gap && each.resting <= longest_rest) continue;
        each.has_ended = true;
        each.now = track::state::lost;
    }
}

// A free track for somebody new, or null. Whoever is slow becomes somebody new again and again, and
// has to get over the wire nevertheless.
track *blob_tracker::begin(const track::point &place, int reach, std::vector<track> &rested) {
    // Numbers are slots counted from 1, so they are used again once a track has gone.
    const auto own = std::ranges::find(tracks_, 0, &track::id);
    if (own == tracks_.end()) return nullptr;
    own->id = static_cast<int>(own - tracks_.begin()) + 1;
    const auto distance = [&place](const track &each) {
        return squared(place.x - each.place.x, place.y - each.place.y);
    };
    const auto before = std::ranges::min_element(rested, {}, distance);
    if (before != rested.end() && distance(*before) < std::int64_t{reach} * reach) {
        own->wires = before->wires;
        // Taken out, so that only one newcomer inherits the progress at the wires.
        rested.erase(before);
    }
    return &*own;
}

int blob_tracker::update(const region_table &regions, std::span<const object_rect> objects,
                         int reach, bool by_foot) {
    std::vector<track> rested; // ended in the last picture, though they were there
    // Tracks that have ended stay for one picture, so that count() and tracks() still show them.
    // is_seen still speaks of the last picture here, so it must be read before it is cleared.
    for (track &each : tracks_) {
        if (each.has_ended) {
            if (each.is_seen) rested.push_back(each);
            each = {};
        }
        each.is_seen = false;
    }
    for (const object_rect &object : objects) {
        const track::point place{object.x1 + (object.width() >> 1),
                                 by_foot ? object.y2 : object.y1 + object.height() / 2};
        bool has_moved = false;
        track *own = choose(place, reach, &has_moved);
        if (own == nullptr) own = begin(place, reach, rested);
        if (own == nullptr) continue; // too many at once
        follow(*own, object, place, has_moved);
        for (std::size_t k = 0; k < regions.size(); ++k) {
            track::at_wire &wire = own->wires[k];
            approach(wire, object.status[k] == REGION_ACCEPTED, object.side[k], object.distance[k],
                     arming_distance(regions[k].set.proximity));
            // Overwritten as long as the approach lasts, so it ends up as the last place before
            // the wire, where count() begins its line.
            if (wire.step == track::approaching) wire.entry = place;
        }
    }
    end_picture();
    return static_cast<int>(
        std::ranges::count_if(tracks_, [](const track &each) { return each.id != 0; }));
}

std::vector<crossing> blob_tracker::count(const region_table &regions) {
    std::vector<crossing> found;
    for (std::size_t k = 0; k < regions.size(); ++k)
        for (track &each : tracks_) {
            track::at_wire &own = each.wires[k];
            // The region may have been turned into an area meanwhile; old progress must not count
            // if it becomes a wire again.
            if (regions[k].kind != REGION_WIRE) own.step = track::idle;
            track::point where;
            if (each.id == 0 || own.step != track::departed ||
                !cut(own.entry, each.place, regions[k], &where))
                continue;
            // The side is the one reached after crossing, not the one where the track came from.
            const bool goes_out = own.side == 1;
            ++(goes_out ? totals_[k].out : totals_[k].in);
            found.push_back({static_cast<int>(k), each.id, goes_out, where});
        }
    return found;
}
