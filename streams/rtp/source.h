// Coded pictures of cameras for RTP, at the highest quality that viewers get.
#pragma once

#include "pictures/images/images.h"
#include "runtime/numbers/numbers.h"
#include "runtime/sync/sync.h"
#include "store/profiles/profiles.h"

class rtp_source {
  public:
    explicit rtp_source(mask64 cameras);
    ~rtp_source();
    rtp_source(const rtp_source &) = delete;
    rtp_source &operator=(const rtp_source &) = delete;

    explicit operator bool() const { return session_ != nullptr; }
    // Empty when none comes within `ticks`.
    img_ref read(int ticks);
    // The camera's next picture is one that receivers can begin with.
    void begin_anew(int camera) { profile_restart_live(session_, camera); }

  private:
    int queue_ = -1;
    os_event_flags events_;
    profile_session *session_ = nullptr;
    std::uint32_t last_look_ = 0;
};
