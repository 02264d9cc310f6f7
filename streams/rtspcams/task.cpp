// The task of an open stream: it asks the camera for pictures, again and again.
#include "streams/rtspcams/internal.h"
#include "streams/rtspcams/rtspcams.h"

#include "board/systemstate/systemstate.h"
#include "cameras/camfail/camfail.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "streams/ipcams/ipcams.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <new>

#include <curl/curl.h>

namespace rtspcams {

namespace {

constexpr std::uint32_t between_attempts = 5000;
constexpr std::uint32_t second = 1000;
constexpr int stream_slot = -1; // of streams without one

class camera_task {
  public:
    camera_task(stream_ref stream, source from)
        : stream_(std::move(stream)), from_(std::move(from)), writer_(stream_, from_.camera) {}

    void run() {
        while (system_up_state() == SYSTEM_STARTING && stream_is_open(*stream_)) rest();
        while (is_needed()) {
            const std::uint32_t begin = timer_get_ticks();
            attempt();
            while (is_needed() && timer_ticks_since(begin) < between_attempts) rest();
        }
        log_printf(LOG_DEBUG, "IPCAM_STREAMS: thread closing down\n");
        take_back();
    }

  private:
    static void rest() { OS_SLEEP(os_ticks_per_second() / 10); }
    // One that has failed is asked on when nobody wants its pictures, or it would count as failed
    // for good.
    bool is_needed() const {
        if (system_up_state() == SYSTEM_STOPPING) return false;
        if (stream_is_open(*stream_)) return true;
        return has_failed_ && ipcam_by_rtsp(from_.camera) &&
               stream_find(STREAM_RTSP, stream_slot, stream_name_of(*stream_)) == nullptr;
    }
    // Of its main stream the camera's state is told.
    bool is_main() const { return from_.choice == stream_choice::main; }

    void attempt() {
        if (is_main() && !ipcam_by_rtsp(from_.camera)) return;
        settings_ = settings_of(from_);
        login_ = login_text(from_);
        const auto wish = wish_of(from_);
        if (!wish) {
            if (!std::exchange(has_complained_, true))
                log_printf(LOG_DEBUG, "IPCAM_STREAMS: no address is set for camera %d\n",
                           from_.camera);
            return tell(true);
        }
        has_complained_ = false;
        if (std::exchange(last_url_, wish->url) != wish->url) // not every five seconds
            log_printf(LOG_DEBUG, "IPCAM_STREAMS: requesting '%s'\n", wish->url.c_str());
        const rtsp_end end = rtsp_receive(
            *wish, {.picture =
                        [this](rtp_payload codec, const rtp_picture &picture) {
                            if (timer_ticks_since(last_success_) >= second) tell(false);
                            last_end_ = rtsp_end::stopped;
                            if (stream_is_open(*stream_)) writer_.write(codec, picture);
                        },
                    .goes_on = [this] { return is_needed() && !have_settings_changed(); },
                    .report = [this](const rtp_counts &counts) { log_counts(counts); }});
        if (std::exchange(last_end_, end) != end)
            log_printf(LOG_DEBUG, "IPCAM_STREAMS: camera %d: %s\n", from_.camera,
                       rtsp_end_text(end));
        if (end != rtsp_end::stopped) tell(true);
    }

    // Nothing of a camera that is switched off: one that is well again is switched on.
    void tell(bool has_failed) {
        last_success_ = timer_get_ticks();
        if (!is_main() || vidfncs_camera_mode(from_.camera) == CAMERA_OFF) return;
        const int index = from_.camera - 1;
        camfail_set_state(index, has_failed, "RTSP");
        has_failed_ = counts_as_failed(); // which isn't taken back at once
    }
    bool counts_as_failed() const {
        return is_main() &&
               mask64_test_bit(camfail_get_mask(), static_cast<unsigned>(from_.camera - 1));
    }
    // Whoever brings its pictures from now on may never have seen it fail.
    void take_back() {
        if (!is_main() || ipcam_by_rtsp(from_.camera)) return;
        OS_SLEEP(2 * os_ticks_per_second()); // no camera is well again sooner
        tell(false);
    }

    bool have_settings_changed() {
        if (timer_ticks_since(last_look_) < second) return false;
        last_look_ = timer_get_ticks();
        if (login_text(from_) != login_) return true;
        const setting_values now = settings_of(from_);
        const auto [before, changed] = std::ranges::mismatch(settings_, now);
        if (changed == now.end()) return false;
        log_printf(LOG_DEBUG, "IPCAM_STREAMS: %s changed '%s' != '%s'\n", changed->first.c_str(),
                   before->second.c_str(), changed->second.c_str());
        return true;
    }

    void log_counts(const rtp_counts &counts) {
        const std::uint32_t passed = std::max(timer_ticks_since(last_report_), second) / second;
        last_report_ = timer_get_ticks();
        log_printf(LOG_DEBUG,
                   "IPCAM_STREAMS: stats camera %d %dx%d %upps %.1fKib, packets rx %u, dropped %u, "
                   "out of order %u\n",
                   from_.camera, writer_.width(), writer_.height(), counts.pictures / passed,
                   static_cast<double>(counts.bytes) * 8 / 1024 / passed, counts.packets,
                   counts.lost, counts.out_of_order);
    }

    const stream_ref stream_;
    const source from_;
    stream_writer writer_;
    setting_values settings_;
    std::string login_; // never to be logged
    bool has_failed_ = counts_as_failed();
    bool has_complained_ = false;
    std::string last_url_;
    rtsp_end last_end_ = rtsp_end::stopped;
    std::uint32_t last_success_ = timer_get_ticks() - second, last_look_ = 0;
    std::uint32_t last_report_ = timer_get_ticks();
};

} // namespace

int start_source(const stream_ref &stream) {
    static std::atomic<unsigned> opened{0};
    const std::string &name = stream_name_of(*stream);
    const auto from = parse_name(name);
    if (!from) {
        log_printf(LOG_DEBUG, "IPCAM_STREAMS: invalid camera number\n");
        return OS_ENODEV;
    }
    log_printf(LOG_DEBUG, "IPCAM_STREAMS: rtsp_stream_open() camera %d\n", from->camera);
    std::unique_ptr<camera_task> own(new (std::nothrow) camera_task(stream, *from));
    if (own == nullptr) return OS_ENOMEM;
    const std::string task = str_printf("rtsp_%d_%02u", from->camera, opened++ % 100);
    stream_attach(stream, STREAM_HAS_WRITER);
    const auto run = [](std::intptr_t, void *argument) {
        const std::unique_ptr<camera_task> mine(static_cast<camera_task *>(argument));
        mine->run();
    };
    if (create_task(task.c_str(), run, 0, own.get(), 16384, 10) == nullptr) return OS_ENOMEM;
    own.release(); // it is the task's
    return 0;
}

} // namespace rtspcams

void rtsp_cameras_start() {
    if (const CURLcode result = curl_global_init(CURL_GLOBAL_ALL); result != CURLE_OK) {
        log_printf(LOG_ERROR, "IPCAM_STREAMS: curl_global_init() returned status %d/%s\n", result,
                   curl_easy_strerror(result));
        return;
    }
    // A camera sends what it sends: there is nothing to be asked of it.
    stream_set_source(STREAM_RTSP, {.start = rtspcams::start_source,
                                    .request = [](const stream_ref &, void *) { return 0; }});
    for (int camera = 1; camera <= rtspcams::most_cameras; ++camera)
        if (vidfncs_camera_mode(camera) == CAMERA_STREAM) capability_str_reset(camera);
}
