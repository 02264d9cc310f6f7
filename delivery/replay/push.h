// The way of replayed pictures to the viewer: a task of its own sends them at the pace at which
// they were recorded, while the next ones are being read.
#pragma once

#include "capture/stills/stills.h"
#include "delivery/replay/run.h"
#include "delivery/replay/sessions.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"
#include "web/realms/realms.h"

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>

class replay_push {
  public:
    // `cameras` says how many pictures are read ahead.
    replay_push(const replay_request &wanted, const http_request &request, replay_session &session,
                std::unique_ptr<replay_sound> sound);
    // Waits until the task has ended.
    ~replay_push();
    replay_push(const replay_push &) = delete;
    replay_push &operator=(const replay_push &) = delete;

    // Sends the header and starts the task; from then on nobody else may use the socket. False when
    // it can't be done.
    bool begin(const replay_picture &first);
    // False once there is nobody who wants the picture.
    bool add(replay_picture picture);
    bool is_running() const { return is_running_; }
    // Waits until everything is sent.
    void finish();

  private:
    static void run_task(std::intptr_t, void *self);
    void run();
    bool take(replay_picture &into);
    bool is_done();
    bool announce(const replay_picture &first) const;
    void wait_for(const replay_picture &picture);
    int send(const replay_picture &picture);
    int send_still(const replay_picture &picture, const img_struct &video);
    bool must_end() const;
    void check_rights();
    void let_go() const;

    const replay_request &wanted_;
    const http_request &request_;
    replay_session &session_;
    const std::unique_ptr<replay_sound> sound_;
    const realm_visit visit_;
    std::int64_t next_check_ = 0;
    std::atomic<bool> may_see_{true};
    http_push_owner push_;
    picture_stream_owner stream_; // ends before the push
    replay_pacer pacer_;
    std::unique_ptr<video_stills> stills_; // of recorded video, for browsers
    int sent_ = 0;

    os_thread_record thread_;
    bool has_thread_ = false;
    std::atomic<bool> is_running_{false};
    std::atomic<bool> must_stop_{false};

    std::mutex lock_; // of the ring
    std::deque<replay_picture> ring_;
    os_sem room_;
    os_sem filled_;
    std::atomic<bool> is_complete_{false}; // nothing will be added
};
