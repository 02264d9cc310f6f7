#include "capture/recoding/recoding.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/frontend/frontend.h"
#include "cameras/resolution/resolution.h"
#include "capture/recoding/internal.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/sync/guarded.h"

#include <algorithm>
#include <array>

recoding_services recoding_calls;

namespace {

constexpr int most_recoded_cameras = 32; // with such a stream
constexpr int usual_rate = 5;

struct channel {
    int type = ANALYTICS_OFF;
    int camera = 0;
};
struct open_streams {
    std::array<channel, most_analytics_channels> channels;
    std::uint32_t for_channels = 0; // cameras, bit n for camera n + 1
    std::uint32_t generic = 0;
    std::uint32_t recoded = 0; // cameras that have a thread

    bool has(int camera) const {
        return mask32_test_bit(for_channels | generic, static_cast<unsigned>(camera - 1));
    }
};
os_guarded<open_streams> &streams() {
    static os_guarded<open_streams> the_streams("recoding");
    return the_streams;
}

// What suits the board's cameras.
int usual_resolution() {
    if (!hw_config.image_sensors) return RES_CIF;
    int width = 0;
    int lines = 0;
    dmsd_get_max_res(0, hw_config.ntsc ? 1 : 0, &width, &lines);
    return 3 * width > 4 * lines ? RES_WIDE_288 : RES_QVGA;
}

recoding::task task_for(const channel &wanted) {
    switch (wanted.type) {
    case ANALYTICS_SMOKE:
        return {wanted.camera, usual_resolution(), recoding_calls.smoke_rate(wanted.camera)};
    case ANALYTICS_PLATES:
    case ANALYTICS_OWN_PLATES: return {wanted.camera, RES_2CIF, hw_config.ntsc ? 30 : 25};
    default: return {wanted.camera, usual_resolution(), usual_rate};
    }
}

bool is_camera(int camera) {
    return camera >= 1 && camera <= std::min(hw_config.cameras, most_recoded_cameras);
}

void note(std::uint32_t open_streams::*which, int camera, bool is_open) {
    const auto all = streams().lock();
    std::uint32_t &cameras = (*all).*which;
    const auto bit = static_cast<unsigned>(camera - 1);
    is_open ? mask32_set_bit(cameras, bit) : mask32_clear_bit(cameras, bit);
}

void start_recoder(const recoding::task &what) {
    {
        const auto all = streams().lock();
        const auto bit = static_cast<unsigned>(what.camera - 1);
        if (mask32_test_bit(all->recoded, bit)) return;
        mask32_set_bit(all->recoded, bit);
    }
    if (!recoding::start(what)) recoding::ended(what);
}

// Notes a use of the camera's stream, which is opened for the first one. 0 or -1.
int use_stream(const recoding::task &what, std::uint32_t open_streams::*use) {
    const bool runs = streams().lock()->has(what.camera);
    if (!runs) {
        log_printf(LOG_DEBUG,
                   "FEATURE: set_analytics_streams - req analytics stream for cam %d with res(%d) "
                   "@ %dpps\n",
                   what.camera, what.resolution, what.rate);
        if (recoding_calls.request_stream(what.camera, what.rate, what.resolution) != 0) return -1;
    }
    note(use, what.camera, true);
    if (!runs && recoding_calls.has_source(what.camera)) start_recoder(what);
    return 0;
}

} // namespace

void set_analytics_channel(int number, int type, int camera) {
    if (number < 0 || number >= most_analytics_channels) return;
    streams().lock()->channels[static_cast<std::size_t>(number)] = {type, camera};
}

void set_analytics_streams() {
    const auto channels = streams().lock()->channels;
    for (const channel &each : channels) {
        if (!is_camera(each.camera)) continue;
        if (each.type >= 0)
            use_stream(task_for(each), &open_streams::for_channels);
        else
            note(&open_streams::for_channels, each.camera, false);
    }
}

void close_analytics_streams() {
    for (int camera = 1; is_camera(camera); ++camera)
        if (!streams().lock()->has(camera)) recoding_calls.request_stream(camera, 0, RES_CIF);
}

int gen_analytics_streams_req(int camera, bool wanted) {
    if (!is_camera(camera)) return -1;
    if (wanted) {
        if (use_stream({camera, RES_CIF, usual_rate}, &open_streams::generic) != 0) return -1;
    } else {
        note(&open_streams::generic, camera, false);
        close_analytics_streams();
    }
    log_printf(LOG_DEBUG,
               "FEATURE: gen_analytics_streams_req - %s generic analytics stream for cam %d\n",
               wanted ? "created" : "closed", camera);
    return 0;
}

namespace recoding {

bool is_needed(const task &what) {
    const bool has_source = recoding_calls.has_source(what.camera);
    const auto all = streams().lock();
    if (has_source && all->has(what.camera)) return true;
    // Whoever needs the stream from now on starts another thread.
    mask32_clear_bit(all->recoded, static_cast<unsigned>(what.camera - 1));
    return false;
}

void ended(const task &what) {
    note(&open_streams::recoded, what.camera, false);
}

} // namespace recoding
