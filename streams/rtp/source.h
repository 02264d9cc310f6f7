// Coded pictures of cameras for RTP, at the highest quality that viewers get.
#pragma once

#include "pictures/images/images.h"
#include "runtime/numbers/numbers.h"
#include "runtime/sync/sync.h"
#include "store/profiles/profiles.h"

class rtp_source {
  public:
    // `sender` names who reads, whose figures are in the log once a minute.
    explicit rtp_source(mask64 cameras, const char *sender = nullptr);
    ~rtp_source();
    rtp_source(const rtp_source &) = delete;
    rtp_source &operator=(const rtp_source &) = delete;

    explicit operator bool() const { return session_ != nullptr; }
    // Empty when none comes within `ticks`.
    img_ref read(int ticks);
    // The camera's next picture is one that receivers can begin with.
    void begin_anew(int camera) { profile_restart_live(session_, camera); }

  private:
    void count(const img_struct &img);

    const mask64 cameras_;
    const char *const sender_;
    std::uint32_t pictures_ = 0, last_report_ = 0;
    std::uint64_t bytes_ = 0;

    int queue_ = -1;
    os_event_flags events_;
    profile_session *session_ = nullptr;
    std::uint32_t last_look_ = 0;
};
