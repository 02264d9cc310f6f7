#include "streams/localstreams/localstreams.h"

#include "analytics/vmdserv/vmdserv.h"
#include "pictures/buffqueue/buffqueue.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/profiles/profiles.h"
#include "streams/packets/packets.h"
#include "streams/packets/signature.h"
#include "streams/streamfs/streamfs.h"
#include "sysvars/core/core.h"
#include "web/hmac/hmac.h"

#include <algorithm>
#include <array>
#include <list>
#include <optional>
#include <utility>
#include <vector>

namespace {

constexpr int most_streams_out = 64;
constexpr int queued_pictures = 20;
// A unit that watches reads all the time.
constexpr std::uint32_t patience_ms = 60'000;
constexpr std::uint32_t second = 1000;

os_event_flags news;

// ---------------------------------------------------------------- where packets go

// False when nobody reads there, or there is no room. Whoever reads opens the stream, and what he
// leaves unread goes with him.
bool post(stream_kind way, std::vector<std::uint8_t> packet) {
    const stream_ref to = stream_find(way, -1, "image");
    if (to == nullptr) return false;
    stream_attach(to, STREAM_HAS_WRITER);
    return stream_give(to, packet, 0) > 0;
}

// The same, unless the reader is so late that his line must be too narrow: of live pictures he gets
// fewer then, not older ones.
bool post_picture(stream_kind way, std::vector<std::uint8_t> packet) {
    constexpr std::int64_t latest_ms = 2000;
    const stream_ref to = stream_find(way, -1, "image");
    return to != nullptr && stream_lag(*to) < latest_ms && post(way, std::move(packet));
}

const char *name_of(stream_kind way) {
    return way == STREAM_LOCAL ? "this unit" : way == STREAM_UDP ? "UDP" : "TCP";
}
stream_kind way_to_unit(const stream_request &request) {
    return (request.flags & STREAM_REQ_UDP) != 0 ? STREAM_UDP : STREAM_TCP;
}

// ---------------------------------------------------------------- streams that run

int level_of(const stream_request &request) {
    constexpr int remote_class = 10, recorded = 6, live = 29;
    const int level =
        request.stream >= remote_class ? request.stream - remote_class : request.stream;
    if (level == recorded || request.stream == live) return PROFILE_MPEG_HI;
    return level >= 0 && level < profile_levels ? level : -1;
}

// Several streams may stand for the same pictures, which then come once: twice they spoil a video.
class running {
  public:
    running(stream_kind way, const stream_request &request)
        : way_(way), request_(request), streams_(bit_of(request)) {
        queue_ = buffqueue_create(imgrequest_queue_size(queued_pictures));
        if (is_good()) attach();
    }
    ~running() {
        detach();
        if (is_good()) buffqueue_delete(queue_);
    }
    running(const running &) = delete;
    running &operator=(const running &) = delete;

    bool is_good() const { return queue_ >= 0; }
    const stream_request &request() const { return request_; }
    stream_kind way() const { return way_; }
    bool serves(stream_kind way, const stream_request &other) const {
        return way_ == way && (streams_ & bit_of(other)) != 0 &&
               request_.source_camera == other.source_camera;
    }
    bool brings(stream_kind way, const stream_request &other) const {
        return way_ == way && level_of(request_) == level_of(other) &&
               request_.source_camera == other.source_camera && request_.camera == other.camera;
    }
    // Whoever asked knows another camera by that number now.
    bool gives_way_to(stream_kind way, const stream_request &other) const {
        return way_ == way && level_of(request_) == level_of(other) &&
               request_.camera == other.camera && request_.source_camera != other.source_camera;
    }
    // False when no other stream needs it.
    bool leave(const stream_request &request) {
        streams_ &= ~bit_of(request);
        return streams_ != 0;
    }
    // Whoever asks again has to begin anew.
    void update(const stream_request &request) {
        request_ = request;
        streams_ |= bit_of(request);
        waits_for_key_ = true;
        if (session_ != nullptr) profile_restart_live(session_, request_.source_camera);
    }

    // Nobody sees a camera that is switched off. Once it is on again it goes on.
    void send_all() {
        const unsigned bit = static_cast<unsigned>(request_.source_camera - 1);
        const bool is_on = mask64_test_bit(sys_nonlive_cam_mask(), bit);
        if (!is_on) detach();
        for (img_ref img; buffqueue_read(queue_, &img, nullptr) > 0;)
            if (is_on) send(*img);
        if (timer_ticks_since(last_look_) < second) return;
        last_look_ = timer_get_ticks();
        if (session_ == nullptr) return attach();
        profile_restart_live(session_, 0);
        if (waits_for_key_) profile_restart_live(session_, request_.source_camera);
    }
    bool is_forgotten() const {
        return unread_since_ && timer_ticks_since(*unread_since_) > patience_ms;
    }
    std::uint32_t sent() const { return sent_; }

  private:
    static std::uint32_t bit_of(const stream_request &request) { return 1U << request.stream; }
    static void arrived(const collection_request *, void *, void *, int) {
        os_event_flag_set(&news, 1, OS_EVENT_OR);
    }

    void attach() {
        waits_for_key_ = true;
        session_ = profile_attach_live({.cameras = mask64{1} << (request_.source_camera - 1),
                                        .level = level_of(request_),
                                        .queue = queue_,
                                        .complete = arrived});
    }
    void detach() {
        if (session_ != nullptr) profile_detach_live(std::exchange(session_, nullptr));
    }

    // JPEG pictures may come less often than the unit's own viewers get them.
    bool is_due(const img_struct &img) {
        if (!pic_is_jpeg(*img.picture) || request_.interval <= 0) return true;
        const std::uint32_t now = timer_get_ticks();
        if (now - last_taken_ + 20 < static_cast<std::uint32_t>(request_.interval)) return false;
        last_taken_ = now;
        return true;
    }

    void send(const img_struct &img) {
        if (img.data.empty() || !is_due(img)) return;
        const bool is_key = !pic_is_video(*img.picture) || (img.picture->vid_format & 1) != 0;
        if (waits_for_key_ && !is_key) return;
        waits_for_key_ = !post_picture(way_, packet_of(img));
        if (waits_for_key_) {
            if (!unread_since_) unread_since_ = timer_get_ticks();
            return;
        }
        unread_since_.reset();
        ++sent_;
    }

    // Whoever asked knows the camera by another number.
    std::vector<std::uint8_t> packet_of(const img_struct &img) const {
        pic_struct header = *img.picture;
        header.camera = request_.camera;
        std::string comment(reinterpret_cast<const char *>(img.comment.data()), img.comment.size());
        if (const hmac_key key = hkm_get_sender_key(); !key.empty()) {
            while (!comment.empty() && comment.back() == '\0') comment.pop_back();
            comment += stream_signature(key, header, comment, img.data);
            comment.resize(comment.size() / 4 * 4 + 4);
            header.comment_length = static_cast<std::int32_t>(comment.size());
        }
        return stream_picture_packet(STREAM_FOR_US | STREAM_FOR_OTHERS, header, comment, img.data,
                                     img.masks);
    }

    const stream_kind way_;
    stream_request request_; // the latest
    std::uint32_t streams_;
    int queue_ = -1;
    profile_session *session_ = nullptr;
    bool waits_for_key_ = true;
    std::uint32_t last_look_ = timer_get_ticks();
    std::optional<std::uint32_t> unread_since_;
    std::uint32_t last_taken_ = 0;
    std::uint32_t sent_ = 0; // pictures
};

os_guarded<std::list<running>> &streams() {
    static os_guarded<std::list<running>> all("S_SEM");
    return all;
}

void send_pictures(std::intptr_t, void *) {
    for (;;) {
        bool is_idle = true;
        {
            const auto all = streams().lock();
            for (running &each : *all) each.send_all();
            std::erase_if(*all, [](const running &each) {
                if (!each.is_forgotten()) return false;
                log_printf(LOG_DEBUG,
                           "LOCAL_STREAMS: cancelling stream (%d) for camera %d, nobody reads it\n",
                           each.request().stream, each.request().source_camera);
                return true;
            });
            is_idle = all->empty();
        }
        if (is_idle)
            OS_EVENT_FLAG_WAIT(&news, 1, OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr);
        else
            OS_EVENT_FLAG_TIMEDWAIT(&news, 1, OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr,
                                    os_ticks_per_second());
    }
}

// ---------------------------------------------------------------- what was found in the pictures

// To every unit that watches the camera, by the number by which it knows it.
void tell(stream_packet_type type, int camera, std::span<const std::uint8_t> payload) {
    struct listener {
        stream_kind way;
        int camera;
        bool operator==(const listener &) const = default;
    };
    std::vector<listener> listeners;
    {
        const auto all = streams().lock();
        for (const running &each : *all) {
            const listener found{each.way(), each.request().camera};
            if (each.request().source_camera == camera &&
                std::ranges::find(listeners, found) == listeners.end())
                listeners.push_back(found);
        }
    }
    for (const listener &each : listeners)
        post(each.way, stream_packet_make({.type = type,
                                           .flags = STREAM_FOR_US | STREAM_FOR_OTHERS,
                                           .camera = each.camera,
                                           .payload = payload}));
}

void tell_results(stream_packet_type type, int camera, std::span<const std::uint32_t> words) {
    std::vector<std::uint8_t> payload(words.size() * 4);
    for (std::size_t n = 0; n < words.size(); ++n) bytes::store_le32(&payload[4 * n], words[n]);
    tell(type, camera, payload);
}

// Each is told when it differs from the one before; handlers run one after the other.
template <typename Results> bool is_new(int camera, const Results &results) {
    static std::array<std::array<std::uint32_t, 10>, vmd_most_cameras> last;
    const auto words = std::bit_cast<std::array<std::uint32_t, 10>>(results);
    return std::exchange(last.at(static_cast<std::size_t>(camera - 1)), words) != words;
}

template <stream_packet_type Type, typename Results>
void results_came(int camera, const Results &results) {
    if (camera < 1 || camera > vmd_most_cameras || !is_new(camera, results)) return;
    tell_results(Type, camera, std::bit_cast<std::array<std::uint32_t, 10>>(results));
}

// ---------------------------------------------------------------- requests

int take_request(stream_kind way, const stream_request &request) {
    if (request.source_camera < 1 || request.source_camera > sys_camera_count() ||
        request.source_camera > profile_cameras) {
        log_printf(LOG_DEBUG, "LOCAL_STREAMS: stream_request() Requested camera %d invalid\n",
                   request.source_camera);
        return -1;
    }
    if (level_of(request) < 0) {
        log_printf(LOG_DEBUG, "LOCAL_STREAMS: stream_request() Requested stream %d invalid\n",
                   request.stream);
        return -1;
    }
    const auto all = streams().lock();
    const bool ends = request.state == STREAM_CANCEL;
    const auto before =
        std::ranges::find_if(*all, [&](const running &each) { return each.serves(way, request); });
    if (before != all->end() && (ends || !before->brings(way, request))) {
        log_printf(LOG_DEBUG, "LOCAL_STREAMS: cancelling stream (%d) for camera %d \n",
                   request.stream, request.source_camera);
        if (!before->leave(request)) all->erase(before);
    }
    if (ends) return 0;
    const auto found =
        std::ranges::find_if(*all, [&](const running &each) { return each.brings(way, request); });
    if (request.state == STREAM_DETECTION)
        log_printf(LOG_DEBUG, "LOCAL_STREAMS: Starting VMD on camera %d\n", request.source_camera);
    if (found != all->end()) {
        found->update(request);
    } else {
        std::erase_if(*all, [&](const running &each) { return each.gives_way_to(way, request); });
        if (all->size() == most_streams_out) return -1;
        log_printf(LOG_DEBUG,
                   "LOCAL_STREAMS: requesting stream (%d) for camera %d (comp_type %d, res %d, mS "
                   "%d, Q %d, target %d), state = %d\n",
                   request.stream, request.source_camera, request.compression, request.resolution,
                   request.interval, request.quality, request.target, request.state);
        if (!all->emplace_back(way, request).is_good()) {
            all->pop_back();
            return -1;
        }
    }
    os_event_flag_set(&news, 1, OS_EVENT_OR);
    return 0;
}

} // namespace

void local_streams_init() {
    OS_EVENT_FLAG_CREATE(&news, "local streams");
    stream_set_source(STREAM_LOCAL, {.request = [](const stream_ref &, void *record) {
                          return take_request(STREAM_LOCAL, *static_cast<stream_request *>(record));
                      }});
    if (vmd_serv_register_zone_handler(results_came<STREAM_MOTION, vmd_zone_results>) < 0)
        log_printf(LOG_ERROR, "LOCAL_STREAMS: failed to attach host VMD callback to server\n");
    if (vmd_serv_register_activity_handler(results_came<STREAM_ACTIVITY, vmd_activity_results>) < 0)
        log_printf(LOG_ERROR, "LOCAL_STREAMS: failed to attach host activity callback to server\n");
    vmd_stream_calls.post_picture = [](int camera, const char *name, int width, int height,
                                       std::span<const std::uint8_t> jpeg) {
        local_streams_post_picture({camera, name, width, height, jpeg});
    };
    create_task("local streams", send_pictures, 0, nullptr, 0x8000, 9);
}

int local_streams_request(const stream_request &request) {
    return take_request(way_to_unit(request), request);
}

mask64 local_streams_cameras() {
    mask64 cameras = 0;
    const auto all = streams().lock();
    for (const running &each : *all)
        mask64_set_bit(cameras, static_cast<unsigned>(each.request().source_camera - 1));
    return cameras;
}

void local_streams_post_sound(int camera, const aud_header &sound,
                              std::span<const std::uint8_t> samples) {
    std::vector<std::uint8_t> payload(aud_header_size);
    aud_header header = sound;
    header.first_length = 0;
    header.length = static_cast<std::uint32_t>(samples.size());
    aud_header_store(header, payload.data());
    payload.insert(payload.end(), samples.begin(), samples.end());
    tell(STREAM_SOUND, camera, payload);
}

void local_streams_post_picture(const posted_picture &picture) {
    // Camera, name, time and size, then the file.
    std::array<std::uint8_t, 52> head{};
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;
    time_ms(&seconds, &milliseconds);
    bytes::store_le32(&head[0], static_cast<std::uint32_t>(picture.camera));
    std::ranges::copy(picture.name.substr(0, 31), &head[4]);
    bytes::store_le32(&head[36], seconds);
    bytes::store_le32(&head[40], milliseconds);
    bytes::store_le16(&head[44], static_cast<std::uint16_t>(picture.width));
    bytes::store_le16(&head[46], static_cast<std::uint16_t>(picture.height));
    bytes::store_le32(&head[48], static_cast<std::uint32_t>(picture.jpeg.size()));
    std::vector<std::uint8_t> payload(head.begin(), head.end());
    payload.insert(payload.end(), picture.jpeg.begin(), picture.jpeg.end());
    post(STREAM_LOCAL, stream_packet_make({.type = STREAM_POSTED_PICTURE,
                                           .flags = STREAM_FOR_US,
                                           .camera = picture.camera,
                                           .payload = payload}));
}

void local_streams_list(std::FILE *output) {
    const auto all = streams().lock();
    for (const running &each : *all)
        std::fprintf(output, "Camera %d, stream %d, by %s, their camera %d, %u pictures\r\n",
                     each.request().source_camera, each.request().stream, name_of(each.way()),
                     each.request().camera, each.sent());
}
