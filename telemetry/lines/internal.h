#pragma once

#include "runtime/sync/guarded.h"
#include "sysvars/serialset/serialset.h"
#include "telemetry/lines/lines.h"
#include "telemetry/protocols/protocols.h"

#include <array>
#include <atomic>
#include <deque>
#include <optional>

namespace telemetry_lines {

bool is_telemetry(int port);

// A serial port while it is used: opened when something has to go out, closed after some silence,
// so that another service may have it once its `port_type` says so.
class device {
  public:
    explicit device(int port) : port_(port) {}
    bool is_open() const { return handle_ >= 0; }
    void close();

    // Returns when the bytes are out. A tlm_result.
    int write(std::span<const std::uint8_t> bytes);
    void drop_input();
    void read(std::vector<std::uint8_t> &bytes); // appends what is there

  private:
    bool open();
    int tell(int result);

    const int port_;
    std::atomic<int> handle_{-1};
    int last_result_ = 0;
};

struct waiting_script {
    int camera;
    tlm_script script;
    bool ends_motion;
    std::int64_t due_ms = 0;
};

struct repeated_frame {
    int camera;
    tlm_script::step step;
    std::int64_t due_ms;
};

class line {
  public:
    explicit line(int port) : port_(port), device_(port) {}

    int queue(waiting_script &&script);
    int exchange(std::span<const std::uint8_t> frame, std::uint32_t timeout_ms,
                 const tlm_answer_reader &is_whole, std::vector<std::uint8_t> &answer,
                 std::span<const std::uint8_t> name);

  private:
    int ask(std::span<const std::uint8_t> frame, std::uint32_t timeout_ms,
            const tlm_answer_reader &is_whole, std::vector<std::uint8_t> &answer,
            std::span<const std::uint8_t> name);

    struct choice {
        std::size_t place;
        std::int64_t due_ms;
    };

    void wake_sender();
    void start_sender();
    void run();
    std::optional<choice> choose(const std::deque<waiting_script> &scripts) const;
    std::int64_t time_to_wait();
    bool take(waiting_script &next);
    void send(const waiting_script &next);
    bool repeat();
    void put(int camera, const tlm_script::step &step);
    bool name_camera(const std::vector<std::uint8_t> &name);
    void close_if_idle();

    const int port_;
    os_mutex wire_{"TLM_WIRE"}; // held by whoever uses the device; taken before the queue's lock
    device device_;
    std::vector<std::uint8_t> named_; // whom it speaks to, where it has to be told; as `wire_`
    os_guarded<std::deque<waiting_script>> waiting_{"TLM_LINE"};
    kernel::semaphore work_{0};
    std::atomic<bool> has_sender_{false};

    // The sender's own.
    std::vector<repeated_frame> repeated_;
    std::array<std::int64_t, tlm_cameras> next_ms_{}; // when the camera takes another script
};

} // namespace telemetry_lines
