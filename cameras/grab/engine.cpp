// The engine works in deferred routines only, which run one at a time: nothing here needs a lock,
// except what the port and the front end tell from their interrupts.
//
// The port takes two collections at a time, so that the next field has a place before the present
// one is complete. What arrives too early after a switch, or out of turn, is dropped, and its
// request is served anew.
#include "cameras/grab/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "board/videoin/videoin.h"
#include "cameras/frontend/frontend.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <optional>
#include <utility>

namespace grabbing {

namespace {

constexpr std::size_t port_places = 2;
// A request that asks for more lines than a field has would never get them.
constexpr int most_tries = 25;

constexpr std::uint32_t ticks_per_ms = 1000 * chip::ticks_per_us;

std::uint32_t ms_since(std::uint32_t ticks) {
    return (chip::hw_ticks() - ticks) / ticks_per_ms;
}

// A field that the port was asked for.
struct collection {
    img_grab *request = nullptr;
    bool second = false;  // of its frame
    bool last = false;    // of its request
    bool dropped = false; // only its memory is still in use
};

struct arrival {
    std::uint32_t field;
    std::uint32_t began;
    int status;
};

// What interrupt routines leave for the engine.
class event_box {
  public:
    void put(const arrival &field) {
        kernel::interrupt_mask masked;
        if (count_ < fields_.size()) fields_[count_++] = field;
    }
    std::optional<arrival> take() {
        kernel::interrupt_mask masked;
        if (count_ == 0) return {};
        const arrival first = fields_[0];
        std::move(fields_.begin() + 1, fields_.end(), fields_.begin());
        --count_;
        return first;
    }
    void clear() {
        kernel::interrupt_mask masked;
        count_ = 0;
    }

  private:
    std::array<arrival, port_places + 1> fields_{};
    std::size_t count_ = 0;
};

class engine {
  public:
    bool start(int standard);
    void take(img_grab *request);
    void withdraw(img_grab *request);
    void measured();

  private:
    enum class step { ready, selecting, formatting, measuring };

    void attend();
    void serve();
    bool serve_next();

    void prepare(const img_grab &request);
    void set_window(const img_grab &request);
    void prepared(int status);
    bool shows_camera_of(const img_grab &request) const { return camera_ == request.camera; }
    bool shows_window_of(const img_grab &request) const;

    bool collect(img_grab *request);
    void field_arrived(const arrival &field);
    bool has_settled(const arrival &field);
    void serve_again();
    void empty_port();
    bool give_up(img_grab *request, int result);
    void watch_signal();
    void signal_lost();

    void measure(const img_grab &request);
    void stop_measuring();

    void finish(img_grab *request, int result);
    template <typename Test> void finish_all(int result, Test which);
    void halt(img_grab *request);

    int standard_ = 0;
    dmsd_settling times_;

    std::deque<img_grab *> waiting_;
    std::deque<img_grab *> active_; // the port was asked for at least one of their fields
    std::deque<collection> port_;
    bool open_ = false;           // the last active request lacks its second field
    bool expects_second_ = false; // the field after those in the port

    step step_ = step::ready;
    int camera_ = 0;      // that the front end shows; 0 none
    int next_camera_ = 0; // that it switches to
    dmsd_format window_;
    bool settled_ = false;
    std::uint32_t settle_ms_ = 0;
    std::uint32_t switched_at_ = 0;
    std::uint32_t last_news_ = 0; // when the port was started or told something
    bool watched_ = false;
} the_engine;

std::atomic<void (*)(int, bool)> signal_watcher{nullptr};
event_box arrivals;
constexpr int no_answer = 1;
std::atomic<int> front_end_answer{no_answer};
std::atomic<int> fields_seen{0};
os_interrupt events;

void front_end_done(void *, int status) {
    front_end_answer = status != 0 ? -1 : 0;
    OS_INTERRUPT_POST_HISR(&events);
}

void port_done(int, const vi_result &result) {
    arrivals.put({result.field, result.began, result.status});
    OS_INTERRUPT_POST_HISR(&events);
}

// ---------------------------------------------------------------- requests

bool engine::start(int standard) {
    standard_ = standard;
    if (dmsd_probe(0, standard) != 0) {
        log_printf(LOG_DEBUG, "IMG_GRAB: dmsd_init failed\n");
        return false;
    }
    dmsd_decoder_output_enable(0, 1);
    dmsd_get_settling_details(&times_);
    if (vi_setup_port(0) != 0) return false;
    OS_INTERRUPT_CREATE(
        &events, "GRAB_CALLBACKS", os_no_vector, 10, nullptr,
        [](os_interrupt *, std::uint32_t) { the_engine.attend(); }, nullptr);
    vi_set_callback(0, port_done);
    dmsd_int_attach(0, DMSD_FIELD, [](int) { ++fields_seen; });
    log_printf(LOG_DEBUG, "IMG_GRAB: Initialised %d grab engines. Accounted for %d decoders\n", 1,
               hw_config.decoders);
    return true;
}

void engine::take(img_grab *request) {
    if (request->operation == IMG_GRAB_HALT) return halt(request);
    waiting_.push_back(request);
    serve();
}

void engine::withdraw(img_grab *request) {
    if (step_ == step::measuring && request == waiting_.front()) return;
    if (std::ranges::find(waiting_, request) == waiting_.end()) return;
    if (std::ranges::find(port_, request, &collection::request) != port_.end()) empty_port();
    finish_all(IMG_GRAB_ABANDONED, [request](const img_grab &each) { return &each == request; });
    serve();
}

void engine::finish(img_grab *request, int result) {
    request->result = result;
    request->tries = 0;
    time_ms(&request->seconds, &request->milliseconds);
    {
        kernel::interrupt_mask masked;
        request->in_use = false;
    }
    const bool tells_signal = request->operation != IMG_GRAB_HALT &&
                              (result == IMG_GRAB_DONE || result == IMG_GRAB_NO_SIGNAL);
    if (const auto watcher = signal_watcher.load(); tells_signal && watcher != nullptr)
        watcher(request->camera, result == IMG_GRAB_DONE);
    request->callback(request);
}

// Of those that wait.
template <typename Test> void engine::finish_all(int result, Test which) {
    std::deque<img_grab *> rest;
    std::deque<img_grab *> ended;
    for (img_grab *each : waiting_) (which(*each) ? ended : rest).push_back(each);
    waiting_ = std::move(rest);
    for (img_grab *each : ended) finish(each, result);
}

void engine::halt(img_grab *request) {
    empty_port();
    if (step_ == step::measuring) stop_measuring();
    finish_all(IMG_GRAB_ABANDONED, [](const img_grab &) { return true; });
    finish(request, IMG_GRAB_DONE);
}

// ---------------------------------------------------------------- what is done next

void engine::attend() {
    while (const auto field = arrivals.take()) field_arrived(*field);
    if (const int status = front_end_answer.exchange(no_answer); status != no_answer)
        prepared(status);
    serve();
}

void engine::serve() {
    while (serve_next()) {
    }
}

// False when it has to wait for something.
bool engine::serve_next() {
    if (step_ != step::ready) return false;
    if (open_) {
        if (port_.size() == port_places) return false;
        // Empty, the port begins with a first field.
        if (port_.empty())
            serve_again();
        else
            collect(active_.back());
        return true;
    }
    if (waiting_.empty()) return false;
    img_grab *const next = waiting_.front();
    const bool takes_picture =
        next->operation == IMG_GRAB_PICTURE || next->operation == IMG_GRAB_COMPRESSED;
    if (!shows_camera_of(*next) || (takes_picture && !shows_window_of(*next))) {
        if (port_.empty()) prepare(*next);
        return false;
    }
    if (!takes_picture) {
        if (port_.empty()) measure(*next);
        return false;
    }
    if (port_.size() == port_places || (!port_.empty() && expects_second_)) return false;
    waiting_.pop_front();
    active_.push_back(next);
    return collect(next);
}

// ---------------------------------------------------------------- switching

dmsd_format window_of(const img_grab &request) {
    constexpr int unscaled = 0x100;
    return {request.start_line, request.lines, request.start_pixel,
            request.pixels,     unscaled,      unscaled};
}

bool engine::shows_window_of(const img_grab &request) const {
    return window_of(request) == window_;
}

void engine::prepare(const img_grab &request) {
    next_camera_ = request.camera;
    settle_ms_ = 0;
    if (shows_camera_of(request)) return set_window(request);
    step_ = step::selecting;
    dmsd_select_input_cb(0, request.camera - 1, front_end_done, nullptr);
}

// With it the decoder gets the levels of its input.
void engine::set_window(const img_grab &request) {
    step_ = step::formatting;
    window_ = window_of(request);
    dmsd_set_image_format_cb(0, standard_, request.camera - 1, &window_, front_end_done, nullptr);
}

void engine::prepared(int status) {
    const step done = std::exchange(step_, step::ready);
    camera_ = 0;
    if (status != 0)
        return finish_all(IMG_GRAB_NO_SIGNAL,
                          [this](const img_grab &each) { return each.camera == next_camera_; });
    // Whoever wanted it may be gone.
    if (waiting_.empty() || waiting_.front()->camera != next_camera_) return;
    if (done == step::selecting) {
        settle_ms_ = static_cast<std::uint32_t>(times_.settle_ms);
        return set_window(*waiting_.front());
    }
    camera_ = next_camera_;
    settled_ = false;
    switched_at_ = chip::hw_ticks();
}

// The field must have begun after that, however late we hear of it.
bool engine::has_settled(const arrival &field) {
    constexpr std::uint32_t latest = 200 * ticks_per_ms; // of one that began before the switch
    if (!settled_)
        settled_ = field.began - switched_at_ + latest >= latest + settle_ms_ * ticks_per_ms;
    return settled_;
}

// ---------------------------------------------------------------- collecting

// Asks the port for the request's next field.
bool engine::collect(img_grab *request) {
    const bool whole = hw_config.image_sensors || request->operation == IMG_GRAB_COMPRESSED;
    const bool second = std::exchange(open_, false);
    // The second field alone comes in the place that the first one had.
    const std::size_t place = second || request->fields == IMG_GRAB_SECOND_FIELD ? 1 : 0;
    std::byte *const buffer = request->buffers[whole ? 0 : place];
    const int status =
        request->operation == IMG_GRAB_COMPRESSED
            ? vi_start_linear_collect(0, buffer,
                                      static_cast<std::size_t>(request->line_bytes) *
                                          static_cast<std::size_t>(request->lines))
            : vi_start_collect(0, buffer, request->line_bytes, request->lines, request->pixels);
    if (status != 0) return give_up(request, IMG_GRAB_BAD_REQUEST);
    open_ = !whole && !second && request->fields != IMG_GRAB_FIRST_FIELD;
    if (port_.empty()) last_news_ = chip::hw_ticks();
    port_.push_back({request, second, !open_});
    expects_second_ = !whole && !second;
    watch_signal();
    return true;
}

void engine::field_arrived(const arrival &field) {
    if (port_.empty()) return;
    const collection done = port_.front();
    port_.pop_front();
    last_news_ = chip::hw_ticks();
    if (done.dropped) return;
    img_grab &request = *done.request;
    if (field.status != 0) {
        give_up(&request, IMG_GRAB_NO_SIGNAL);
        return;
    }
    const bool fits = hw_config.image_sensors || request.operation == IMG_GRAB_COMPRESSED ||
                      (((field.field & 1) != 0) == done.second &&
                       (!done.second || field.field == request.first_field + 1));
    if (!fits) {
        // The fields behind it are out of turn too: the port begins anew when it is empty.
        expects_second_ = true;
        if (++request.tries < most_tries) return serve_again();
        give_up(&request, IMG_GRAB_BAD_REQUEST);
        return;
    }
    if (!has_settled(field)) return serve_again();
    request.first_field = field.field;
    if (!done.last) return;
    std::erase(active_, &request);
    finish(&request, IMG_GRAB_DONE);
}

// The active requests begin once more; what the port still brings for them is dropped. It comes
// before anything that is asked for from now on.
void engine::serve_again() {
    for (collection &each : port_) each.dropped = true;
    waiting_.insert(waiting_.begin(), active_.begin(), active_.end());
    active_.clear();
    open_ = false;
}

// Afterwards nothing is written to anybody's buffer.
void engine::empty_port() {
    if (!port_.empty()) vi_abort_collect(0);
    arrivals.clear();
    serve_again();
    port_.clear();
}

// Always true.
bool engine::give_up(img_grab *request, int result) {
    empty_port();
    std::erase(waiting_, request);
    finish(request, result);
    return true;
}

// ---------------------------------------------------------------- lost signals

void engine::watch_signal() {
    if (watched_) return;
    const auto look = [](void *) {
        the_engine.watched_ = false;
        the_engine.signal_lost();
    };
    watched_ = timer_call_after(times_.timeout_ms, look, nullptr) == 0;
}

void engine::signal_lost() {
    if (port_.empty()) return;
    if (ms_since(last_news_) < static_cast<std::uint32_t>(times_.timeout_ms)) return watch_signal();
    empty_port();
    const int camera = std::exchange(camera_, 0);
    finish_all(IMG_GRAB_NO_SIGNAL,
               [camera](const img_grab &each) { return each.camera == camera; });
    serve();
}

// ---------------------------------------------------------------- tests of a camera

void time_is_over(void *) {
    the_engine.measured();
}

void engine::measure(const img_grab &request) {
    constexpr int second_ms = 1000;
    step_ = step::measuring;
    fields_seen = 0;
    dmsd_int_control(0, DMSD_FIELD, 1);
    timer_call_after(request.operation == IMG_GRAB_VIDEO_RATE ? second_ms : times_.timeout_ms,
                     time_is_over, nullptr);
}

void engine::stop_measuring() {
    timer_cancel_callback(time_is_over, nullptr);
    dmsd_int_control(0, DMSD_FIELD, 0);
    step_ = step::ready;
}

void engine::measured() {
    stop_measuring();
    img_grab *const request = waiting_.front();
    waiting_.pop_front();
    request->field_rate = fields_seen;
    finish(request, fields_seen > 0 ? IMG_GRAB_DONE : IMG_GRAB_NO_SIGNAL);
    serve();
}

} // namespace

bool start_engine(int standard) {
    return the_engine.start(standard);
}
void take_request(img_grab *request) {
    the_engine.take(request);
}
void withdraw_request(img_grab *request) {
    the_engine.withdraw(request);
}

} // namespace grabbing

void img_grab_watch(void (*watcher)(int camera, bool has_signal)) {
    grabbing::signal_watcher = watcher;
}
