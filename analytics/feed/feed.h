// Raw pictures of cameras for a detector, a few a second. They ride on what is collected anyway,
// and are held instead of copied: of those that come too fast the newest one stays.
//
// One thread owns a feed.
#pragma once

#include "analytics/feed/grey_picture.h"
#include "cameras/resolution/resolution.h"
#include "capture/collection/img_collection.h"
#include "capture/sequence/seqcam.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/sync/sync.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>

inline constexpr int most_fed_cameras = 32;

struct feed_parameters {
    int stream = 0; // tells this feed's pictures from others
    int interval_ms = 200;
    int resolution = RES_CIF;
    std::size_t most_waiting = 4; // of a camera
    bool tells_lost = false;      // a camera that gave nothing gives a picture without pixels
};

class picture_feed {
  public:
    // Feeds stay as long as the program runs.
    explicit picture_feed(const feed_parameters &parameters);
    picture_feed(const picture_feed &) = delete;
    picture_feed &operator=(const picture_feed &) = delete;

    enum priority { none = 0, before_viewers = 1, with_viewers = 2 };
    void collect(int camera, priority wanted);
    priority collected(int camera) const { return of(camera).wanted; }

    // For a picture or wake(), up to so many ticks; below 0: however long it takes.
    void wait(std::int64_t ticks = os_ticks_per_second());
    void wake(); // any thread

    // Hands the camera's longest waiting picture to the function; false when there is none.
    template <typename Function> bool take(int camera, const Function &look) {
        PICREQ picture;
        if (!next(camera, &picture)) return false;
        const grey_picture grey = grey_of(picture);
        if (collected(camera) != none && (grey.pixels != nullptr || parameters_.tells_lost))
            look(grey);
        if (picture.image != nullptr) img_collection_free_image(picture);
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
    static void look_for_lost(seqcam_context *collector);
    static grey_picture grey_of(const PICREQ &picture);
    void add(int camera, const PICREQ &picture);
    bool next(int camera, PICREQ *picture);
    state &of(int camera) { return states_.at(static_cast<std::size_t>(camera - 1)); }
    const state &of(int camera) const { return states_.at(static_cast<std::size_t>(camera - 1)); }

    const feed_parameters parameters_;
    std::array<state, most_fed_cameras> states_;
    os_sem work_;
};
