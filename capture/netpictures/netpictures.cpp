/*
 * Finds the decoding object of a camera by its number and passes wishes and pictures through it. A
 * callback once a second creates these objects for network cameras, starts their tasks and reports
 * watched cameras that have gone silent. Objects are never deleted, so a pointer that was once
 * read stays valid. netpictures_init() has to come first, as nothing is created without its
 * callback.
 */
#include "capture/netpictures/netpictures.h"

#include "cameras/camfail/camfail.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/netpictures/camera_pictures.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>

using netpictures::camera_pictures;

namespace {

constexpr int cameras = 32;

// They stay as long as the unit runs.
std::array<std::atomic<camera_pictures *>, cameras> all;
std::atomic<mask64> recoded{~mask64{0}};
// Does nothing until netpictures_init() sets it, so it can be called at any time.
void (*tell_news)() = [] {};

// Null for a number out of range, and for a camera that the callback hasn't met as a network
// camera.
camera_pictures *of(int camera) {
    return camera >= 1 && camera <= cameras ? all.at(static_cast<std::size_t>(camera - 1)).load()
                                            : nullptr;
}

// ---------------------------------------------------------------- once a second

// What comes of a camera that somebody watches. One that sends a picture now and then gets its
// time.
struct watched_camera {
    std::uint32_t count = 0; // of its pictures
    int silent = 0;          // seconds
    int patience = first_patience;

    static constexpr int first_patience = 10; // it has to be found and connected
    static constexpr int least_patience = 5;
};
std::array<watched_camera, cameras> watched;

void look_at(int camera, bool is_watched) {
    watched_camera &own = watched.at(static_cast<std::size_t>(camera - 1));
    const bool has_failed = mask64_test_bit(camfail_get_mask(), static_cast<unsigned>(camera - 1));
    const std::uint32_t count = imgrequest_network_pictures(camera);
    if (count != own.count) {
        // A camera that was silent for 4 seconds between pictures gets 5 + 2 * 4 = 13 from now on;
        // a steady one gets 5.
        own.patience = watched_camera::least_patience + 2 * own.silent;
        own.count = count;
        own.silent = 0;
        if (has_failed) camfail_set_state(camera - 1, false, "NETPICTURES");
    } else if (!is_watched) {
        own.silent = 0;
        own.patience = watched_camera::first_patience;
    } else if (++own.silent >= own.patience && !has_failed) {
        camfail_set_state(camera - 1, true, "NETPICTURES");
    }
}

void follow_cameras(std::uint32_t, void *) {
    bool is_any = false;
    mask64 wanted = 0;
    for (int camera = 1; camera <= cameras; ++camera) {
        if (!vidfncs_is_network_camera(camera)) continue;
        // Asked for once in a round, and only if there is a network camera at all.
        if (!is_any) wanted = imgrequest_watched_cameras();
        is_any = true;
        auto &own = all.at(static_cast<std::size_t>(camera - 1));
        if (own == nullptr) own = new camera_pictures(camera, tell_news);
        // Does nothing for a task that runs, and tries again for one that couldn't be had.
        own.load()->start();
        look_at(camera, mask64_test_bit(wanted, static_cast<unsigned>(camera - 1)));
    }
    if (is_any) tell_news(); // whoever waits for a camera that brings nothing asks again
}

} // namespace

int netpictures_init(void (*news)()) {
    // Set before the callback is added, because the objects take it over when they are created.
    tell_news = news;
    capability_calls.makes_jpeg = netpictures_is_recoded;
    return timer_add_second_callback(follow_cameras, nullptr, 0, "netpictures") == 0 ? 0 : -1;
}

bool netpictures_ask(int camera, int lines) {
    camera_pictures *const own = of(camera);
    return own != nullptr && own->ask(lines);
}

DISP_BUFF *netpictures_take(int camera) {
    camera_pictures *const own = of(camera);
    return own != nullptr ? own->take() : nullptr;
}

void netpictures_set_recoded(mask64 wanted) {
    recoded = wanted;
}

bool netpictures_is_recoded(int camera) {
    return mask64_test_bit(recoded, static_cast<unsigned>(camera - 1));
}
