// Follows objects from picture to picture, and counts those that cross a wire: one object for each
// camera, used by one thread.
#pragma once

#include "analytics/regions/regions.h"

#include <array>
#include <span>
#include <vector>

struct track {
    struct point {
        int x = 0, y = 0;
    };
    enum class state { fresh, lost, followed };

    // How it comes to a wire, over it and away. Where each step was taken is kept.
    enum step : int { idle, armed, approaching, crossed, departed };
    struct at_wire {
        int step = idle;
        int side = 0, distance = 0; // when that step was taken
        point entry;                // where it was on its way there
    };

    int id = 0; // 0: nobody
    bool is_seen = false;
    bool has_ended = false; // and goes with the next picture
    state now = state::fresh;
    point place, predicted, velocity;
    bool has_place = false;
    int missed = 0;  // pictures in a row
    int resting = 0; // the same
    std::array<at_wire, analytics_regions> wires{};
    object_rect object;
};

struct crossing {
    int region = 0; // from 0
    int track_id = 0;
    bool goes_out = false;
    track::point where;
};

struct wire_counts {
    std::uint32_t in = 0, out = 0;
};

class blob_tracker {
  public:
    static constexpr int most_tracks = 10;

    // Accepted objects of the picture. `reach` is how far one may move from where it is expected;
    // with `by_foot` it stands where its lowest edge is. The count of tracks.
    int update(const region_table &regions, std::span<const object_rect> objects, int reach,
               bool by_foot);

    // Who has crossed in this picture.
    std::vector<crossing> count(const region_table &regions);

    // The pictures begin anew; the totals go on.
    void forget_tracks() { tracks_ = {}; }

    std::span<const track> tracks() const { return tracks_; }
    const wire_counts &total(int region) const {
        return totals_.at(static_cast<std::size_t>(region));
    }

  private:
    track *begin(const track::point &place, int reach, std::vector<track> &rested);
    track *choose(const track::point &place, int reach, bool *has_moved);
    void follow(track &own, const object_rect &object, const track::point &place, bool has_moved);
    void end_picture();

    std::array<track, most_tracks> tracks_;
    std::array<wire_counts, analytics_regions> totals_{};
};
