// Raw pictures of cameras for a detector, a few a second. They ride on what is collected anyway,
// and are held instead of copied: of those that come too fast the newest one stays.
//
// One thread owns a feed.
#pragma once

#include "capture/collection/img_collection.h"
#include "capture/sequence/seqcam.h"
#include "runtime/sync/sync.h"

#include <array>
#include <cstdint>
#include <deque>
#include <mutex>

inline constexpr int most_fed_cameras = 8;

class picture_feed {
  public:
    // Feeds stay as long as the program runs. `stream` tells this one's pictures from others.
    picture_feed(int stream, int interval_ms);
    picture_feed(const picture_feed &) = delete;
    picture_feed &operator=(const picture_feed &) = delete;

    enum priority { none = 0, before_viewers = 1, with_viewers = 2 };
    void collect(int camera, priority wanted);
    priority collected(int camera) const { return of(camera).wanted; }

    // Waits up to a second.
    void wait();

    struct luma {
        const std::uint8_t *pixels;
        int width, height, stride;
    };
    // Hands the camera's longest waiting picture to the function; false when there is none.
    template <typename Function> bool take(int camera, const Function &look) {
        PICREQ picture;
        if (!next(camera, &picture)) return false;
        luma plane{};
        if (collected(camera) != none && plane_of(picture, &plane)) look(plane);
        img_collection_free_image(picture);
        return true;
    }

  private:
    struct state {
        std::mutex lock; // guards the pictures
        std::deque<PICREQ> waiting;
        seqcam_context *collector = nullptr;
        priority wanted = none;
    };
    static void arrive(PICREQ &collected);
    static bool plane_of(const PICREQ &picture, luma *plane);
    bool next(int camera, PICREQ *picture);
    state &of(int camera) { return states_.at(static_cast<std::size_t>(camera - 1)); }
    const state &of(int camera) const { return states_.at(static_cast<std::size_t>(camera - 1)); }

    const int stream_, interval_ms_;
    std::array<state, most_fed_cameras> states_;
    os_sem work_;
};
