// Inside store/record: the task of one record domain.
#pragma once

#include "capture/sequence/seqcam.h"
#include "runtime/sync/guarded.h"
#include "store/record/minute.h"
#include "store/record/record.h"
#include "store/writer/writer.h"

#include <array>
#include <atomic>

class recorder {
  public:
    explicit recorder(rec_domain domain);

    // Records until the unit stops. False when it can't record at all.
    bool run();

    // ------------------------------------------------ from any thread

    rec_domain domain() const { return domain_; }
    bool is_running() const { return is_running_; }
    bool has_partition() const { return has_partition_; } // that must be closed
    mask64 cameras() const { return cameras_; }
    bool signal(std::uint32_t events);
    int add(const img_struct *img);
    int take_picture(int camera, int resolution, std::string_view text);
    int move_on();

    // Cameras of which no pictures come any more; and those of which not even failures do.
    mask64 silent_cameras() const { return silent_since(latest_); }
    mask64 stuck_cameras() const { return silent_since(answered_); }
    struct counts {
        int stored = 0;
        int failed = 0; // they came without a picture
        int lost = 0;   // they couldn't be written although there is room
        int without_room = 0;
    };
    counts take_counts();
    minute_count &minute() { return minute_; }
    void log_state() const;

  private:
    // A camera's way into the queue.
    struct feed {
        int requester = -1;
        imgrequest_attachment *attachment = nullptr;
    };

    using camera_times = std::array<std::atomic<std::uint32_t>, 64>;
    mask64 silent_since(const camera_times &times) const;

    bool open();
    void close();
    void follow_cameras();
    void attach(int index);
    void detach(int index);
    void store_queued();
    void store(const img_struct &img);
    void store_other(const img_struct &img);
    void store_picture(const img_struct &img);
    bool write(std::span<const std::uint8_t> picture);
    void note_failure(const pic_struct &picture);
    void serve(std::uint32_t events);

    const rec_domain domain_;
    fs_write_control *writer_ = nullptr;
    std::array<feed, 64> feeds_{};
    mask64 failed_ = 0;

    os_guarded<seqcam_context *> context_{"record"};
    seqcam_context *own_context_ = nullptr; // the same, for the task itself
    std::atomic<bool> is_running_{false};
    std::atomic<bool> has_partition_{false};
    std::atomic<mask64> cameras_{0};
    camera_times latest_{};   // of each camera's pictures
    camera_times answered_{}; // with failures
    std::atomic<int> stored_{0};
    std::atomic<int> failed_count_{0};
    std::atomic<int> lost_{0};
    std::atomic<int> without_room_{0};
    minute_count minute_;

    // Who waits for the next partition.
    os_mutex moving_{"rec_move"};
    std::atomic<bool> must_move_{false};
    os_sem moved_;
    std::atomic<int> move_status_{0};
};

// Those that were started; null for the others.
recorder *recorder_of(int domain);

// Cameras that have an event.
mask64 record_alarm_cameras();
// After the cameras of a domain have changed: tells "record_active".
void record_tell_cameras();
void record_alarms_init();
void record_monitor_start();
