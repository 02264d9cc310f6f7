// Which streams are open, and what is asked of their sources. All of this runs in "streamrx".
#include "streams/imgstreams/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "capture/requests/imgrequest.h"
#include "fs/api/api.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"
#include "store/profiles/profiles.h"
#include "streams/ipcams/ipcams.h"
#include "streams/streamfs/streamfs.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <list>
#include <optional>

namespace imgstreams {

namespace {

constexpr std::uint32_t room = 4 << 20;          // of a stream: several key pictures of 1080 lines
constexpr std::uint32_t close_after_ms = 10'000; // whoever changes pages comes back soon
constexpr std::uint32_t try_again_ms = 5000;
constexpr std::uint32_t ask_again_ms = 10'000; // of a unit that sends nothing
constexpr std::uint32_t second = 1000;

// A stream is open while cameras come with it: one, or several of another unit.
struct source {
    std::string name;
    int handle = -1;
    std::uint32_t tried = 0;
    mask64 cameras = 0;
    std::uint32_t last_left = 0; // when a camera did
    stream_counts counts;
};
struct wanted_camera {
    std::string name; // of its stream; empty while nobody wants it
    int number_there = 0;
    bool is_asked_for = false;      // of its unit
    bool has_to_begin_anew = false; // with a key picture, for somebody who came
    std::uint32_t asked = 0, last_picture = 0;
    std::optional<std::uint32_t> unwanted_since{};
};
struct state {
    std::list<source> sources;
    std::array<wanted_camera, most_cameras> cameras;
};
// Changed by "streamrx" alone; the console looks, too.
os_guarded<state> &shared() {
    static os_guarded<state> all("img_streams_lock_mutex");
    return all;
}

bool open_stream(source &one) {
    if (one.handle >= 0) return true;
    if (one.tried != 0 && timer_ticks_since(one.tried) < try_again_ms) return false;
    one.tried = timer_get_ticks() | 1;
    one.handle = posix::open(one.name.c_str(), posix::RDONLY);
    if (one.handle < 0) return false;
    stream_status size{.value = room};
    posix::ioctl(one.handle, STREAM_IOCTL_SET_SIZE, &size);
    return true;
}

// Another unit sends the cameras that it was asked for, each under the number that it has here.
void ask(const source &one, int camera, int number_there, stream_state what) {
    stream_request request{.stream = PROFILE_MPEG_HI,
                           .camera = camera,
                           .source_camera = std::max(number_there, 1),
                           .state = what,
                           .compression = COMPRESS_H264,
                           .flags = one.name.starts_with("/stream/udp/") ? STREAM_REQ_UDP : 0U};
    posix::ioctl(one.handle, STREAM_IOCTL_REQUEST, &request);
}

void leave(state &all, int camera) {
    wanted_camera &own = all.cameras.at(static_cast<std::size_t>(camera - 1));
    source &from = *std::ranges::find(all.sources, own.name, &source::name);
    mask64_clear_bit(from.cameras, static_cast<unsigned>(camera - 1));
    from.last_left = timer_get_ticks();
    if (own.is_asked_for) ask(from, camera, own.number_there, STREAM_CANCEL);
    own = {};
}

// Not at once: the other unit is still being told that the last camera has left.
void close_unused(state &all) {
    std::erase_if(all.sources, [](const source &each) {
        if (each.cameras != 0 || timer_ticks_since(each.last_left) < second) return false;
        log_printf(LOG_DEBUG, "IMG_STREAMS: closing '%s'\n", each.name.c_str());
        if (each.handle >= 0) posix::close(each.handle);
        return true;
    });
}

void join(state &all, int camera, const std::string &name) {
    wanted_camera &own = all.cameras.at(static_cast<std::size_t>(camera - 1));
    own = {.name = name, .number_there = ipcam_number_get(camera)};
    auto from = std::ranges::find(all.sources, name, &source::name);
    if (from == all.sources.end()) {
        from = all.sources.emplace(from);
        from->name = name;
    }
    mask64_set_bit(from->cameras, static_cast<unsigned>(camera - 1));
}

// Opens its stream, and asks its unit for it: at first, when somebody has to begin anew, and when
// nothing comes. Key pictures are big, and everybody gets them: one a second is enough.
void keep_running(state &all, int camera, bool begins) {
    wanted_camera &own = all.cameras.at(static_cast<std::size_t>(camera - 1));
    source &from = *std::ranges::find(all.sources, own.name, &source::name);
    own.has_to_begin_anew |= begins;
    if (!open_stream(from) || vidfncs_camera_mode(camera) != CAMERA_REMOTE) return;
    const bool is_silent = timer_ticks_since(own.asked) > ask_again_ms &&
                           timer_ticks_since(own.last_picture) > ask_again_ms;
    const bool begins_now = own.has_to_begin_anew && timer_ticks_since(own.asked) >= second;
    if (own.is_asked_for && !begins_now && !is_silent) return;
    // A unit that has restarted knows of no stream that runs.
    const bool runs = own.is_asked_for && timer_ticks_since(own.last_picture) < 2 * second;
    ask(from, camera, own.number_there, runs ? STREAM_UPDATE : STREAM_START);
    own.is_asked_for = true;
    own.has_to_begin_anew = false;
    own.asked = timer_get_ticks();
}

void follow(state &all, int camera, bool is_wanted, bool begins) {
    wanted_camera &own = all.cameras.at(static_cast<std::size_t>(camera - 1));
    const std::string name = is_wanted || !own.name.empty() ? stream_get_name(camera) : "";
    const bool is_other = own.name != name || own.number_there != ipcam_number_get(camera);
    // The next look asks for the other one, when this one's unit has heard that it may stop.
    if (!own.name.empty() && is_other) return leave(all, camera);
    if (is_wanted && !name.empty()) {
        own.unwanted_since.reset();
        if (own.name.empty()) join(all, camera, name);
        return keep_running(all, camera, begins);
    }
    if (own.name.empty()) return;
    if (!own.unwanted_since) {
        log_printf(LOG_DEBUG, "IMG_STREAMS: starting close timer for '%s'\n", own.name.c_str());
        own.unwanted_since = timer_get_ticks();
    } else if (timer_ticks_since(*own.unwanted_since) > close_after_ms) {
        leave(all, camera);
    }
}

} // namespace

void follow_wishes(mask64 begin) {
    const mask64 watched = imgrequest_watched_cameras() & safe_config.live_cameras.get();
    const auto all = shared().lock();
    for (int camera = 1; camera <= std::min(sys_camera_count(), most_cameras); ++camera) {
        const unsigned bit = static_cast<unsigned>(camera - 1);
        follow(*all, camera, mask64_test_bit(watched, bit), mask64_test_bit(begin, bit));
    }
    close_unused(*all);
}

bool read_packets() {
    constexpr int in_turn = 8; // packets of one stream, then the next one's
    struct reading {
        source *from;
        int handle;
        mask64 cameras;
    };
    std::vector<reading> open;
    {
        const auto all = shared().lock(); // only this thread adds and removes
        for (source &each : all->sources)
            if (each.handle >= 0) open.push_back({&each, each.handle, each.cameras});
    }
    static std::vector<std::uint8_t> packet;
    bool has_read = false;
    for (const reading &each : open) {
        for (int n = 0; n < in_turn; ++n) {
            stream_status level;
            if (posix::ioctl(each.handle, STREAM_IOCTL_GET_LEVEL, &level) != 0 || level.value == 0)
                break;
            packet.resize(level.value);
            const auto count = posix::read(each.handle, packet.data(), packet.size());
            if (count <= 0) break;
            has_read = true;
            stream_counts counts = each.from->counts;
            const int camera = take_packet(std::span(packet).first(static_cast<std::size_t>(count)),
                                           each.cameras, counts);
            const auto all = shared().lock();
            each.from->counts = counts;
            if (camera > 0)
                all->cameras.at(static_cast<std::size_t>(camera - 1)).last_picture =
                    timer_get_ticks();
        }
    }
    return has_read;
}

void list_streams(std::FILE *output) {
    const auto all = shared().lock();
    for (const source &each : all->sources) {
        const stream_counts &counts = each.counts;
        std::fprintf(output,
                     "Image stream %s, cameras %llX, error count %u, %u pictures, %llu KiB per "
                     "image, %u blocks of sound\r\n",
                     each.name.c_str(), static_cast<unsigned long long>(each.cameras),
                     counts.errors, counts.pictures,
                     static_cast<unsigned long long>(counts.picture_bytes / 1024 /
                                                     std::max(counts.pictures, 1U)),
                     counts.sounds);
    }
}

} // namespace imgstreams
