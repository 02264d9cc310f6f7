// Who wants the pictures of which camera, and whether they come.
#include "streams/ipcams/internal.h"

#include "cameras/camfail/camfail.h"
#include "capture/requests/imgrequest.h"
#include "delivery/live/live.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "store/profiles/profiles.h"
#include "store/record/record.h"
#include "sysvars/core/core.h"

#include <algorithm>

namespace ipcams {

std::array<sv_word, most_ip_cameras> received_kib, received_pictures;

namespace {

constexpr std::uint32_t keep_ms = 25'000; // whoever changes pages comes back soon
constexpr std::uint32_t fail_ms = 16'000; // without a picture
constexpr std::uint32_t check_ms =
    12'000; // from one check of a camera that nobody wants to the next

// What live viewers asked for: the first of them decides.
struct live_wish {
    int viewers = 0;
    picture_choice choice;
};
os_guarded<std::array<live_wish, most_ip_cameras>> &live_wishes() {
    static os_guarded<std::array<live_wish, most_ip_cameras>> all("IPLIVE");
    return all;
}
kernel::semaphore somebody_came;

// Belongs to "ipcam_handler".
struct watched {
    std::uint32_t last_wanted = 0, last_check = 0;
    std::uint32_t last_bandwidth = 0; // when it was last changed
    bool is_known = false;            // that somebody wanted it, ever
};
std::array<watched, most_ip_cameras> cameras;
std::array<sv_word, most_ip_cameras> bandwidths; // 0: as the network port has it

std::size_t index_of(int camera) {
    return static_cast<std::size_t>(camera - 1);
}

void viewers_changed(mask64 which, bool begins, std::string_view level, bool is_video) {
    {
        const auto all = live_wishes().lock();
        for (std::size_t n = 0; n < all->size(); ++n) {
            if (!mask64_test_bit(which, static_cast<unsigned>(n))) continue;
            live_wish &own = (*all)[n];
            if (begins && own.viewers++ == 0)
                own.choice = {.resolution = stricmp(level, "med") == 0  ? 1
                                            : stricmp(level, "lo") == 0 ? 2
                                                                        : 0,
                              .is_video = is_video};
            else if (!begins && own.viewers > 0)
                --own.viewers;
        }
    }
    if (begins) somebody_came.post();
}

picture_choice choice_for(int camera) {
    if (mask64_test_bit(profile_recorded_cameras(), static_cast<unsigned>(camera - 1)))
        return recorded_choice(camera, profile_present_schedule());
    const live_wish live = live_wishes().lock()->at(index_of(camera));
    return live.viewers > 0 ? live.choice : picture_choice{};
}

wish wish_for(int camera) {
    wish made{.host = ipcam_host(camera),
              .type = "",
              .number = ipcam_number_get(camera),
              .fps = fps_of(camera),
              .pictures = choice_for(camera)};
    const ipcam_type *const type = ipcam_type_of(camera);
    if (type == nullptr) return made;
    made.type = type->name;
    // A new connection takes some cameras seconds, which an alarm would lack. None is made for what
    // the camera isn't told.
    if (type->mpeg_url == type->jpeg_url) made.pictures.is_video = false;
    const std::string &url = made.pictures.is_video ? type->mpeg_url : type->jpeg_url;
    if ((type->init_url + url).find("<res>") == url.npos) made.pictures.resolution = 0;
    if (url.find("<bw>") != url.npos) made.bandwidth = bandwidth_of(camera);
    return made;
}

// ---------------------------------------------------------------- whether they come

// A camera that sends too many or too few pictures gets what they need at the rate that is wanted.
// Each change costs a new connection.
void follow_bandwidth(int camera, const input_state &now) {
    constexpr std::uint32_t pause_ms = 10'000;
    std::uint32_t &last = cameras.at(index_of(camera)).last_bandwidth;
    const int difference = static_cast<int>(now.counts.pictures) - now.wanted.fps;
    if (now.wanted.bandwidth == 0 || now.counts.pictures == 0 ||
        (difference <= 2 && difference >= -3) || timer_ticks_since(last) < pause_ms)
        return;
    last = timer_get_ticks();
    const std::uint32_t kib = now.counts.bytes / now.counts.pictures / 4096 * 4;
    bandwidths.at(index_of(camera)) =
        static_cast<std::uint32_t>(now.wanted.fps) * std::max(kib, 4U);
}

void tell_state(int camera, bool failed) {
    if (ip_debug_has(IP_DEBUG_FAILURES))
        log_printf(LOG_DEBUG, "IPCAM: Camera %d detect %s\n", camera,
                   failed ? "failed due to timeout" : "present");
    camfail_set_state(camera - 1, failed, "IPCAM");
}

// True while it still may bring one.
bool look_for_pictures(int camera) {
    const input_state now = input_look(camera, true);
    received_kib.at(index_of(camera)) = now.counts.bytes / 1024;
    received_pictures.at(index_of(camera)) = now.counts.pictures;
    follow_bandwidth(camera, now);
    const bool has_failed = now.is_running && timer_ticks_since(now.last_sign) > fail_ms;
    if (now.counts.pictures > 0)
        tell_state(camera, false);
    else if (has_failed)
        tell_state(camera, true);
    return now.is_running && !has_failed;
}

// ---------------------------------------------------------------- who wants them

bool is_wanted(int camera, mask64 wanted) {
    watched &own = cameras.at(index_of(camera));
    if (mask64_test_bit(wanted, static_cast<unsigned>(camera - 1))) {
        own.last_wanted = timer_get_ticks();
        own.is_known = true;
    } else if (own.is_known && timer_ticks_since(own.last_wanted) > keep_ms) {
        own.is_known = false;
        own.last_check = timer_get_ticks();
    }
    return own.is_known;
}

// Also cameras that nobody wants are told as failed: one after the other is asked for a picture.
void check_one(mask64 unwanted) {
    static int checked = 0; // the camera that is asked now
    if (checked != 0 && mask64_test_bit(unwanted, static_cast<unsigned>(checked - 1)) &&
        input_look(checked, false).is_running)
        return;
    checked = 0;
    std::uint32_t longest = check_ms;
    for (int camera = 1; camera <= most_ip_cameras; ++camera) {
        const std::uint32_t age = timer_ticks_since(cameras.at(index_of(camera)).last_check);
        if (!mask64_test_bit(unwanted, static_cast<unsigned>(camera - 1)) || age < longest)
            continue;
        longest = age;
        checked = camera;
    }
    if (checked == 0) return;
    cameras.at(index_of(checked)).last_check = timer_get_ticks();
    input_set(checked, wish_for(checked), true);
}

mask64 watched_live() {
    const auto all = live_wishes().lock();
    mask64 found = 0;
    for (std::size_t n = 0; n < all->size(); ++n)
        if ((*all)[n].viewers > 0) mask64_set_bit(found, static_cast<unsigned>(n));
    return found;
}

// The settings of this service have a say in what is recorded.
void tell_recording(mask64 present) {
    static std::array<mask64, 3> left_out{};
    for (const int schedule : {PROFILE_UNSET, PROFILE_SET, PROFILE_OVERRIDE}) {
        const mask64 now = present & ~recorded_cameras(schedule);
        if (std::exchange(left_out.at(static_cast<std::size_t>(schedule)), now) == now) continue;
        profile_leave_out(schedule, now);
        record_set_event_flag(3, RECORD_CHANGED);
    }
}

void look_after_all(bool is_next_second) {
    static mask64 before = 0;
    const mask64 live = safe_config.live_cameras.get(), present = http_cameras() & live;
    tell_recording(ip_cameras() & live);
    const mask64 wanted = present != 0 ? imgrequest_watched_cameras() | watched_live() : 0;
    mask64 unwanted = 0;
    for (int camera = 1; camera <= most_ip_cameras; ++camera) {
        const auto bit = static_cast<unsigned>(camera - 1);
        if (!mask64_test_bit(present | before, bit)) continue;
        const bool may_come = !is_next_second || look_for_pictures(camera);
        if (!mask64_test_bit(present, bit)) {
            input_set(camera, std::nullopt);
        } else if (is_wanted(camera, wanted)) {
            input_set(camera, wish_for(camera));
        } else {
            mask64_set_bit(unwanted, bit);
            if (!may_come || !input_look(camera, false).is_check) input_set(camera, std::nullopt);
        }
    }
    before = present;
    check_one(unwanted);
}

// At once when somebody came.
void handle_cameras(std::intptr_t, void *) {
    constexpr std::uint32_t second = 1000;
    for (std::uint32_t last = timer_get_ticks();;) {
        const bool is_next = timer_ticks_since(last) >= second;
        if (is_next) last = timer_get_ticks();
        look_after_all(is_next);
        somebody_came.wait(second - std::min(timer_ticks_since(last), second - 1));
    }
}

} // namespace

std::uint32_t bandwidth_of(int camera) {
    constexpr std::uint32_t bits = 8;
    const std::uint32_t own = bandwidths.at(index_of(camera));
    return own != 0 ? own : bits * sys_tx_rate(1);
}

void watch_start() {
    live_calls.watched = viewers_changed;
    create_task("ipcam_handler", handle_cameras, 0, nullptr, 16384, 10);
}

void list_connections() {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    std::fprintf(out, "IP Connection Table\r\n");
    for (int camera = 1; camera <= most_ip_cameras; ++camera) {
        const input_state now = input_look(camera, false);
        if (!now.is_running) continue;
        std::fprintf(out,
                     "%d\t%s\tMy camera number %d, his camera number %d\tResolution %d\t"
                     "Current image number %u\tLast image used %u seconds ago\r\n",
                     camera, now.wanted.host.c_str(), camera, now.wanted.number,
                     now.wanted.pictures.resolution, now.image_number,
                     timer_ticks_since(now.last_sign) / 1000);
    }
}

} // namespace ipcams

void ipcam_start() {
    ipcams::datagrams_start();
    ipcams::watch_start();
}
