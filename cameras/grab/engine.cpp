// The port takes two collections at a time, so that the next field has a place before the present
// one is complete. What arrives too early after a switch, or out of turn, is dropped, and its
// request is served anew.
#include "cameras/grab/engine.h"

#include "board/hwconfig/hwconfig.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <utility>

namespace grabbing {

namespace {

// A request that asks for more lines than a field has would never get them.
constexpr int most_tries = 25;

constexpr std::uint32_t ticks_per_ms = 1000 * chip::ticks_per_us;

} // namespace

void arrived_fields::put(const vi_result &field) {
    kernel::interrupt_mask masked;
    if (count_ < fields_.size()) fields_[count_++] = field;
}

std::optional<vi_result> arrived_fields::take() {
    kernel::interrupt_mask masked;
    if (count_ == 0) return {};
    const vi_result first = fields_[0];
    std::move(fields_.begin() + 1, fields_.end(), fields_.begin());
    --count_;
    return first;
}

void arrived_fields::clear() {
    kernel::interrupt_mask masked;
    count_ = 0;
}

// ---------------------------------------------------------------- requests

bool engine::start(int decoder, int standard) {
    if (decoder_ >= 0) return true;
    if (dmsd_probe(decoder, standard) != 0) {
        log_printf(LOG_DEBUG, "IMG_GRAB: dmsd_init failed\n");
        return false;
    }
    dmsd_decoder_output_enable(decoder, 1);
    dmsd_get_settling_details(&times_);
    if (vi_setup_port(decoder) != 0) return false;
    standard_ = standard;
    decoder_ = decoder;
    vi_set_callback(decoder, [](int port, const vi_result &result) {
        engine_at(port).arrivals_.put(result);
        wake_engines();
    });
    dmsd_int_attach(decoder, DMSD_FIELD, [](int shown) { ++engine_at(shown).fields_seen_; });
    return true;
}

void engine::take(img_grab *request) {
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

// Of those that wait.
template <typename Test> void engine::finish_all(int result, Test which) {
    std::deque<img_grab *> rest;
    std::deque<img_grab *> ended;
    for (img_grab *each : waiting_) (which(*each) ? ended : rest).push_back(each);
    waiting_ = std::move(rest);
    for (img_grab *each : ended) finish(each, result);
}

void engine::halt() {
    empty_port();
    if (step_ == step::measuring) stop_measuring();
    finish_all(IMG_GRAB_ABANDONED, [](const img_grab &) { return true; });
}

// ---------------------------------------------------------------- what is done next

void engine::attend() {
    while (const auto field = arrivals_.take()) field_arrived(*field);
    if (const int status = front_end_answer_.exchange(no_answer); status != no_answer)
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

void engine::front_end_done(void *self, int status) {
    static_cast<engine *>(self)->front_end_answer_ = status != 0 ? -1 : 0;
    wake_engines();
}

void engine::prepare(const img_grab &request) {
    next_camera_ = request.camera;
    settle_ms_ = 0;
    if (shows_camera_of(request)) return set_window(request);
    step_ = step::selecting;
    dmsd_select_input_cb(decoder_, request.camera - 1, front_end_done, this);
}

// With it the decoder gets the levels of its input.
void engine::set_window(const img_grab &request) {
    step_ = step::formatting;
    window_ = window_of(request);
    dmsd_set_image_format_cb(decoder_, standard_, request.camera - 1, &window_, front_end_done,
                             this);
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
bool engine::has_settled(const vi_result &field) {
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
    const int status = request->operation == IMG_GRAB_COMPRESSED
                           ? vi_start_linear_collect(decoder_, buffer,
                                                     static_cast<std::size_t>(request->line_bytes) *
                                                         static_cast<std::size_t>(request->lines))
                           : vi_start_collect(decoder_, buffer, request->line_bytes, request->lines,
                                              request->pixels);
    if (status != 0) return give_up(request, IMG_GRAB_BAD_REQUEST);
    open_ = !whole && !second && request->fields != IMG_GRAB_FIRST_FIELD;
    if (port_.empty()) last_news_ = vi_fields_passed(decoder_);
    port_.push_back({request, second, !open_});
    expects_second_ = !whole && !second;
    watch_signal();
    return true;
}

void engine::field_arrived(const vi_result &field) {
    if (port_.empty()) return;
    const collection done = port_.front();
    port_.pop_front();
    last_news_ = vi_fields_passed(decoder_);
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
    if (!port_.empty()) vi_abort_collect(decoder_);
    arrivals_.clear();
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

// By the port's own count: on a busy machine fields come late, and nothing is wrong with the
// camera.
bool engine::waits_in_vain() const {
    const auto patience = static_cast<std::uint32_t>(times_.timeout_ms / times_.field_ms);
    return vi_fields_passed(decoder_) - last_news_ >= patience;
}

void engine::watch_signal() {
    if (is_watched_) return;
    const auto look = [](void *self) { static_cast<engine *>(self)->look_for_signal(); };
    is_watched_ = timer_call_after(times_.timeout_ms, look, this) == 0;
}

void engine::look_for_signal() {
    is_watched_ = false;
    attend(); // what has come may not have been heard yet
    if (port_.empty()) return;
    if (!waits_in_vain()) return watch_signal();
    empty_port();
    const int camera = std::exchange(camera_, 0);
    finish_all(IMG_GRAB_NO_SIGNAL,
               [camera](const img_grab &each) { return each.camera == camera; });
    serve();
}

// ---------------------------------------------------------------- tests of a camera

void engine::measure(const img_grab &request) {
    constexpr int second_ms = 1000;
    step_ = step::measuring;
    fields_seen_ = 0;
    last_news_ = vi_fields_passed(decoder_);
    dmsd_int_control(decoder_, DMSD_FIELD, 1);
    timer_call_after(request.operation == IMG_GRAB_VIDEO_RATE ? second_ms : times_.timeout_ms,
                     time_is_over, this);
}

void engine::time_is_over(void *self) {
    static_cast<engine *>(self)->measured();
}

void engine::stop_measuring() {
    timer_cancel_callback(time_is_over, this);
    dmsd_int_control(decoder_, DMSD_FIELD, 0);
    step_ = step::ready;
}

void engine::measured() {
    if (fields_seen_ == 0 && !waits_in_vain()) {
        timer_call_after(times_.timeout_ms, time_is_over, this);
        return;
    }
    stop_measuring();
    img_grab *const request = waiting_.front();
    waiting_.pop_front();
    request->field_rate = fields_seen_;
    finish(request, fields_seen_ > 0 ? IMG_GRAB_DONE : IMG_GRAB_NO_SIGNAL);
    serve();
}

} // namespace grabbing
