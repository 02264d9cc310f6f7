// One decoder of the front end, its video-input port and the requests for its cameras.
//
// The engines work in deferred routines only, which run one at a time: nothing here needs a lock,
// except what the port and the front end tell from their interrupts.
#pragma once

#include "board/videoin/videoin.h"
#include "cameras/frontend/frontend.h"
#include "cameras/grab/internal.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>

namespace grabbing {

inline constexpr std::size_t port_places = 2;

// A field that the port was asked for.
struct collection {
    img_grab *request = nullptr;
    bool second = false;  // of its frame
    bool last = false;    // of its request
    bool dropped = false; // only its memory is still in use
};

// What the port's interrupt leaves for the engine.
class arrived_fields {
  public:
    void put(const vi_result &field);
    std::optional<vi_result> take();
    void clear();

  private:
    std::array<vi_result, port_places + 1> fields_{};
    std::size_t count_ = 0;
};

class engine {
  public:
    // False when the decoder or its port can't be used.
    bool start(int decoder, int standard);

    void take(img_grab *request);
    void withdraw(img_grab *request);
    // Ends all its requests as abandoned.
    void halt();
    // Hears what the port and the front end have told, and goes on.
    void attend();

  private:
    enum class step { ready, selecting, formatting, measuring };

    void serve();
    bool serve_next();

    static void front_end_done(void *self, int status);
    void prepare(const img_grab &request);
    void set_window(const img_grab &request);
    void prepared(int status);
    bool shows_camera_of(const img_grab &request) const { return camera_ == request.camera; }
    bool shows_window_of(const img_grab &request) const;

    bool collect(img_grab *request);
    void field_arrived(const vi_result &field);
    bool has_settled(const vi_result &field);
    void serve_again();
    void empty_port();
    bool give_up(img_grab *request, int result);

    bool waits_in_vain() const;
    void watch_signal();
    void look_for_signal();

    void measure(const img_grab &request);
    static void time_is_over(void *self);
    void stop_measuring();
    void measured();

    template <typename Test> void finish_all(int result, Test which);

    int decoder_ = -1; // also its port's number
    int standard_ = 0;
    dmsd_settling times_;

    // Told in interrupts.
    arrived_fields arrivals_;
    static constexpr int no_answer = 1;
    std::atomic<int> front_end_answer_{no_answer};
    std::atomic<int> fields_seen_{0};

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
    std::uint32_t last_news_ = 0; // of the signal: the port's count of fields then
    bool is_watched_ = false;
};

// The one of that decoder.
engine &engine_at(int decoder);

// Has all of them attend.
void wake_engines();

// Gives the request back to its owner. In a deferred routine.
void finish(img_grab *request, int result);

} // namespace grabbing
