// What is collected next: every camera has a requester for each level and one for recording, so
// that everybody who wants the same pictures shares them.
#include "store/profiles/internal.h"

#include "cameras/camfail/camfail.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/collection/img_collection.h"
#include "capture/netpictures/netpictures.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <tuple>
#include <utility>

namespace profiles {

namespace {

enum priority : int { first = 0, between = 1, last = 2 };

// Pictures that have to be changed are coded here.
bool passes_originals(int camera) {
    return vidfncs_is_network_camera(camera) && !img_collection_is_covered(camera);
}

// Asks for one picture after the other. Its calls run one at a time.
class collector {
  public:
    collector(int camera, int stream) : camera_(camera), stream_(stream) {
        handle_ = imgrequest_create_requester(control, this, timer_get_ticks(),
                                              mask64{1} << static_cast<unsigned>(camera));
    }
    int handle() const { return handle_; }
    void begin_anew() { begins_anew_ = true; }
    // A network camera's own video goes through here now.
    bool has_video() const { return has_originals_ && takes_video(); }
    bool takes_video() const { return !sends_single_pictures_ && takes_originals(); }

  private:
    bool is_recording() const { return stream_ == record_stream; }
    collection_profile profile() const {
        if (stream_ == pretrigger_stream) return pretrigger_profile(camera_);
        return is_recording() ? current_record_profile(camera_)
                              : transmission_profile(camera_, stream_);
    }

    static int control(collection_request *request, int command, void *user, int) {
        collector &me = *static_cast<collector *>(user);
        switch (command) {
        case IMGREQUEST_GET_NEXT_COLLECTION: return me.next(*request);
        case IMGREQUEST_COLLECTION_STARTED:
            me.is_waiting_ = false;
            return std::exchange(me.wants_more_, false) ? 1 : 0;
        case IMGREQUEST_PICTURE_OFFERED: return me.wants(*request) ? 1 : 0;
        case IMGREQUEST_REMOVE_REQUEST:
            me.is_waiting_ = false;
            me.wants_more_ = false;
            return -1;
        default:
            log_printf(LOG_DEBUG,
                       "REC_PROF: profile_collection_control unrecognised command %d, profile = "
                       "%d, camera %d\n",
                       command, me.stream_, me.camera_ + 1);
            return -1;
        }
    }

    // Recordings and videos of a network camera are what it made itself: never coded again.
    // Pictures from before an event are single ones of every camera.
    bool takes_originals() const {
        if (!passes_originals(camera_ + 1)) return false;
        if (is_video_level() && sends_single_pictures_) return false;
        return is_jpeg_level() ? !netpictures_is_recoded(camera_ + 1)
                               : stream_ != pretrigger_stream;
    }
    bool is_video_level() const { return stream_ >= PROFILE_MPEG_HI && stream_ <= PROFILE_MPEG_LO; }
    bool is_jpeg_level() const { return stream_ < PROFILE_MPEG_HI; }

    // Every picture of a video is needed by those behind it; single ones keep to the profile's
    // pace.
    bool comes_too_early(const collection_request &offered) {
        const int interval = profile().interval();
        if (interval <= 0) return true;
        if (offered.compression[0] != COMPRESS_JPEG) return false;
        constexpr std::uint32_t tolerance = 20;
        const bool is_early =
            timer_ticks_since(last_) + tolerance < static_cast<std::uint32_t>(interval);
        if (!is_early) last_ = offered.time;
        return is_early;
    }

    bool wants(collection_request &offered) {
        if (offered.camera != camera_ + 1) return false;
        if (offered.stream >= 0) return offered.stream == stream_;
        sends_single_pictures_ = offered.compression[0] == COMPRESS_JPEG;
        if (!takes_originals()) return false;
        if (is_jpeg_level() && offered.compression[0] != COMPRESS_JPEG) return false;
        if (comes_too_early(offered)) return false;
        // After pictures of the plug.
        if (!has_originals_ && !offered.new_stream) return false;
        has_originals_ = true;
        offered.marks = marks();
        return true;
    }

    std::uint32_t marks() const { return is_recording() && profile_is_event(camera_ + 1) ? 1 : 0; }

    int next(collection_request &request) {
        // They come by themselves. What was asked of the plug would stand between them.
        if (takes_originals()) return is_waiting_ ? IMGREQUEST_WITHDRAW : -1;
        if (is_waiting_) { // for a codec
            wants_more_ = true;
            return -1;
        }
        const collection_profile wanted = profile();
        const int interval = wanted.interval();
        if (wanted.resolution < 0 || interval <= 0) return -1;
        const bool begins = has_originals_.exchange(false) || request.restart;
        const std::uint32_t now = request.time;
        describe(request, wanted);
        if (timer_ticks_since(last_) < least_pause(interval, begins)) return -1;
        last_ = now;
        // An event begins with a key picture, since pictures from before it replace those of the
        // stream.
        const std::tuple shape(wanted.resolution, wanted.compression, request.marks);
        request.new_stream = begins_anew_.exchange(false) || begins || shape != shape_;
        shape_ = shape;
        // Codecs keep to groups of pictures by themselves, but not when they are asked for each
        // one.
        since_key_ = request.new_stream ? 0 : since_key_ + 1;
        if (wanted.compression == PROFILE_MPEG4 && since_key_ >= wanted.gov_length) {
            request.compression = {COMPRESS_MPEG4_I};
            since_key_ = 0;
        }
        is_waiting_ = true;
        return request.camera;
    }

    // Slow profiles are asked at least once a second, so that a change needn't wait for hours.
    static int asked_every(int interval) {
        constexpr int slowest = 1000;
        return interval > slowest ? interval / ((interval - 1) / slowest + 1) : interval;
    }

    // Since the last picture, in milliseconds; half a step early rather than one late.
    std::uint32_t least_pause(int interval, bool begins) const {
        constexpr std::uint32_t failed_pause = 1900; // a look at a missing camera takes long
        if (is_recording() && mask64_test_bit(camfail_get_mask(), static_cast<unsigned>(camera_)))
            return failed_pause;
        const int step = asked_every(interval);
        return step < interval && !begins ? static_cast<std::uint32_t>(interval - step / 2) : 0;
    }

    void describe(collection_request &request, const collection_profile &wanted) const {
        request.camera = camera_ + 1;
        request.priority = is_recording() ? first : stream_ == pretrigger_stream ? between : last;
        request.mode = stream_ == pretrigger_stream ? COLLECT_PRETRIGGER : COLLECT_NORMAL;
        request.stream = stream_;
        request.interval = asked_every(wanted.interval());
        request.resolution = wanted.resolution;
        request.compression = {compression_type_of(wanted.compression)};
        request.target = wanted.target();
        request.quality = wanted.quality;
        request.gov_length = wanted.gov_length;
        request.marks = marks();
    }

    int camera_; // from 0
    int stream_;
    int handle_ = -1;
    bool is_waiting_ = false;
    bool wants_more_ = false;
    std::atomic<bool> has_originals_ = false; // its last pictures came from the network
    // A network camera does: players of videos get one that is made of them here.
    std::atomic<bool> sends_single_pictures_ = false;
    std::atomic<bool> begins_anew_ = false;
    std::uint32_t last_ = 0;
    int since_key_ = 0; // pictures
    // Resolution, compression and marks of the last picture.
    std::tuple<int, int, std::uint32_t> shape_{-1, -1, 0};
};

struct camera_collectors {
    std::array<std::unique_ptr<collector>, profile_levels> live;
    std::unique_ptr<collector> record;
    std::unique_ptr<collector> pretrigger;
};
std::array<camera_collectors, profile_cameras> collectors;

int handle_of(const std::unique_ptr<collector> &one) {
    return one != nullptr ? one->handle() : -1;
}

} // namespace

int compression_type_of(int compression) {
    switch (compression) {
    case PROFILE_MPEG4: return COMPRESS_MPEG4_P;
    case PROFILE_MPEG4_GOV: return COMPRESS_MPEG4_GOV;
    case PROFILE_H264: return COMPRESS_H264;
    default: return COMPRESS_JPEG;
    }
}

void create_requesters() {
    const int cameras = std::clamp(hw_config.cameras, 0, profile_cameras);
    for (int camera = 0; camera < cameras; ++camera) {
        camera_collectors &own = collectors.at(static_cast<std::size_t>(camera));
        for (int level = 0; level < profile_levels; ++level)
            own.live.at(static_cast<std::size_t>(level)) =
                std::make_unique<collector>(camera, level);
        own.record = std::make_unique<collector>(camera, record_stream);
        own.pretrigger = std::make_unique<collector>(camera, pretrigger_stream);
    }
    log_printf(LOG_DEBUG, "REC_PROF: Finished creating image requesters..\n");
}

int live_requester(int camera, int level) {
    return handle_of(
        collectors.at(static_cast<std::size_t>(camera)).live.at(static_cast<std::size_t>(level)));
}

int record_requester(int camera) {
    return handle_of(collectors.at(static_cast<std::size_t>(camera)).record);
}

bool has_video(int camera) {
    const auto &own = collectors.at(static_cast<std::size_t>(camera)).record;
    return own != nullptr && own->has_video();
}

bool is_recorded_as_video(int camera) {
    return has_video(camera) && mask64_test_bit(profile_recorded_cameras(), camera) &&
           record_profile(camera, 0).interval() > 0;
}

bool waits_for_video(int camera) {
    const auto &own = collectors.at(static_cast<std::size_t>(camera)).record;
    return own != nullptr && own->takes_video() && imgrequest_waits_for_first(own->handle());
}

int pretrigger_requester(int camera) {
    return handle_of(collectors.at(static_cast<std::size_t>(camera)).pretrigger);
}

} // namespace profiles

void profile_record_key_pictures(mask64 cameras) {
    for (unsigned camera = 0; camera < profiles::collectors.size(); ++camera) {
        const auto &own = profiles::collectors.at(camera).record;
        if (own != nullptr && mask64_test_bit(cameras, camera)) own->begin_anew();
    }
}

std::optional<pic_struct> profile_original_video(int camera) {
    if (!profiles::passes_originals(camera)) return std::nullopt;
    auto last = imgrequest_last_network_key(camera);
    return last && pic_is_video(*last) ? last : std::nullopt;
}
