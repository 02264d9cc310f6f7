// The tasks that bring cameras' pictures.
#include "streams/ipcams/internal.h"

#include "cameras/capabilities/capabilities.h"
#include "cameras/privacy/privacy.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/requests/imgrequest.h"
#include "net/url/url.h"
#include "pictures/jfif/jfif.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>

namespace ipcams {

namespace {

constexpr std::uint32_t silence_ms = 20'000;

struct input {
    std::optional<wish> wanted;
    input_state state;
    int url = -1; // of its connection, so that others can end its waits
};
os_guarded<std::array<input, most_ip_cameras>> &inputs() {
    static os_guarded<std::array<input, most_ip_cameras>> all("IPdata");
    return all;
}
std::array<kernel::semaphore, most_ip_cameras> news; // for a task that pauses

std::size_t index_of(int camera) {
    return static_cast<std::size_t>(camera - 1);
}

// What the task shall do next; without anything it has ended.
std::optional<wish> next_wish(int camera) {
    const auto all = inputs().lock();
    input &own = all->at(index_of(camera));
    own.state.is_running = own.wanted.has_value();
    if (own.wanted) own.state.wanted = *own.wanted;
    return own.wanted;
}

// Cameras that give one picture an answer are asked again as often as pictures are wanted.
void pause(const connection &ended, std::uint32_t began) {
    std::uint32_t wait = ended.retry_ms;
    if (ended.has_given()) {
        const auto interval =
            static_cast<std::uint32_t>(1000 / std::clamp(ended.wanted.fps, 1, 100));
        wait = interval - std::min(interval, timer_ticks_since(began));
    }
    kernel::semaphore &own = news.at(index_of(ended.camera));
    while (own.wait(0)) { // they ended the connection, and no pause
    }
    if (wait > 0 && ended.is_wanted()) own.wait(wait);
}

void bring_pictures(std::intptr_t number, void *) {
    const int camera = static_cast<int>(number);
    while (const auto wanted = next_wish(camera)) {
        const std::uint32_t began = timer_get_ticks();
        connection from(camera, *wanted);
        read_camera(from);
        from.close();
        pause(from, began);
    }
}

} // namespace

void input_set(int camera, const std::optional<wish> &wanted, bool is_check) {
    bool is_new = false;
    {
        const auto all = inputs().lock();
        input &own = all->at(index_of(camera));
        own.state.is_check = is_check;
        if (own.wanted == wanted) return;
        own.wanted = wanted;
        is_new = wanted && !own.state.is_running;
        if (is_new) {
            own.state = {};
            own.state.is_running = true;
            own.state.is_check = is_check;
            own.state.last_sign = timer_get_ticks();
        }
        if (own.url >= 0) url_ioctl(own.url, URL_ABORT);
    }
    if (!is_new) return news.at(index_of(camera)).post();
    const std::string name = str_printf("IPCAM%02d", camera);
    if (create_task(name.c_str(), bring_pictures, camera, nullptr, 16384, 12) != nullptr) return;
    log_printf(LOG_ERROR, "IPCAM: Couldn't create IP camera task\n");
    const auto all = inputs().lock();
    all->at(index_of(camera)) = {};
}

input_state input_look(int camera, bool clears_counts) {
    const auto all = inputs().lock();
    input_state &state = all->at(index_of(camera)).state;
    const input_state found = state;
    if (clears_counts) state.counts = {};
    return found;
}

// ---------------------------------------------------------------- connections

bool connection::is_wanted() const {
    const auto all = inputs().lock();
    return all->at(index_of(camera)).wanted == wanted;
}

bool connection::is_alive() const {
    return timer_ticks_since(last_sign_) < silence_ms && is_wanted();
}

bool connection::open(const std::string &url, const std::string &address, bool keep_alive) {
    close();
    const int made = url_new();
    if (made < 0) return false;
    int wait = static_cast<int>(silence_ms) / kernel::ms_per_tick;
    url_ioctl(made, URL_SET_TIMEOUT, &wait);
    if (const ipcam_type *const type = ipcam_type_of(camera))
        url_set_login(made, type->user, type->password);
    url_ = made;
    {
        const auto all = inputs().lock();
        all->at(index_of(camera)).url = made;
    }
    // Whoever changed the wish before couldn't abort it.
    if (!is_wanted()) return false;
    const page asked = page_of(url, address);
    const auto open_it = keep_alive ? open_url_keepalive : open_url_plain;
    return open_it(made, asked.host, asked.path) == 0;
}

void connection::close() {
    if (url_ < 0) return;
    {
        const auto all = inputs().lock();
        all->at(index_of(camera)).url = -1;
    }
    close_url(std::exchange(url_, -1));
}

std::size_t connection::read(std::span<std::uint8_t> room) {
    if (!is_alive()) return 0;
    const int count = url_read_raw(url_, room.data(), room.size());
    if (count <= 0) return 0;
    this->count(static_cast<std::size_t>(count));
    return static_cast<std::size_t>(count);
}

void connection::count(std::size_t bytes) const {
    const auto all = inputs().lock();
    all->at(index_of(camera)).state.counts.bytes += static_cast<std::uint32_t>(bytes);
}

// False when it was a check.
bool connection::note_picture() {
    has_given_ = true;
    last_sign_ = timer_get_ticks();
    const auto all = inputs().lock();
    input &own = all->at(index_of(camera));
    if (own.wanted != wanted) return false;
    ++own.state.counts.pictures;
    ++own.state.image_number;
    own.state.last_sign = last_sign_;
    if (own.state.is_check) own.wanted.reset();
    return !own.state.is_check;
}

// Others learn from it what the camera offers.
void connection::describe(int width, int height, int vid_format) {
    if (ip_debug_has(IP_DEBUG_CONTENT))
        log_printf(LOG_DEBUG, "IPCAM(%d): picture of format %d, %dx%d\n", camera, vid_format, width,
                   height);
    const int codec = vid_format_to_codec_class(vid_format);
    if (std::exchange(size_, {width, height, codec}) == std::array{width, height, codec}) return;
    const capability_stream stream{.width = width, .height = height, .vid_format = vid_format};
    capability_str_build(camera, &stream);
}

// Pictures of a video need each other. Of the others, only those that were asked for are passed on,
// whatever the camera sends.
bool connection::is_due(bool is_video) {
    if (is_video) return true;
    const std::uint32_t now = timer_get_ticks();
    const int interval = 1000 / std::clamp(wanted.fps, 1, 100);
    const int early = static_cast<int>(due_ - now);
    if (early > interval / 4) return false;
    due_ = (early > -interval ? due_ : now) + static_cast<std::uint32_t>(interval);
    return true;
}

// Where the other unit has a private area, nobody sees a picture before monitors cover it.
void connection::cover_private_area(const pic_struct &header,
                                    std::span<const std::uint8_t> behind) const {
    constexpr int monitors_follow_ms = 200;
    std::string text;
    if (const auto parts = pic_find_parts(header, behind)) {
        text = bytes::as_text(parts->comment);
        if (pic_is_jpeg(header))
            for (const std::string_view each : jfif_comments(parts->data))
                text.append("\n").append(each);
    }
    vidfncs_follow_source(camera, text);
    if (privacy_follow_source(camera, text)) timer_sleep_ticks(monitors_follow_ms);
}

bool connection::give(network_picture picture) {
    picture.camera = camera;
    privacy_follow_source(camera, ""); // it isn't a unit's any more
    vidfncs_follow_source(camera, "");
    const bool goes_on = note_picture();
    describe(picture.width, picture.height, picture.vid_format);
    if (is_due(vid_format_to_codec_class(picture.vid_format) > 0))
        hand_out_network_picture(picture);
    return goes_on;
}

bool connection::give(pic_struct header, std::span<const std::uint8_t> behind) {
    const bool goes_on = note_picture();
    describe(header.width, header.height, header.vid_format);
    cover_private_area(header, behind);
    if (!is_due(pic_is_video(header))) return goes_on;
    header.camera = camera;
    header.flags = 0; // they are about its own unit
    strncpy_term(header.title, vidfncs_get_camera_title(camera));
    pic_header_stamp(&header, header.size);
    ip_distribute_images(camera, &header, behind, 0);
    return goes_on;
}

} // namespace ipcams
