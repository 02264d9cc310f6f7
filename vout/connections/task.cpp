// A connection's task: round after round, with pauses that grow.
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "vout/connections/rounds.h"
#include "web/server/target.h"

#include <algorithm>
#include <utility>

namespace {

// What the guard sees meanwhile; the last picture stays for a while.
const char *status_picture(round_end end) {
    switch (end) {
    case round_end::refused: return "failedcon.jpg";
    case round_end::closed: return "slaveclosed.jpg";
    case round_end::lost: return "lostcon.jpg";
    default: return "noimage.jpg";
    }
}

class retry_time {
  public:
    // Seconds until the next round.
    int after(round_end end, std::int64_t round_ms) {
        constexpr std::int64_t good_round_ms = 60'000;
        if (round_ms >= good_round_ms) *this = {};
        // Video goes on with the next key picture, which a new round gets at once.
        if (end == round_end::undecodable && !std::exchange(was_undecodable_, true)) return 0;
        if (end != round_end::undecodable) was_undecodable_ = false;
        return std::exchange(seconds_, std::min(2 * seconds_, longest));
    }

  private:
    static constexpr int longest = 16;
    int seconds_ = 1;
    bool was_undecodable_ = false;
};

void pause(vout_connection &connection, int seconds) {
    log_printf(LOG_DEBUG, "VOUTPUT2: connection_task, %s, retry_time = %d\n",
               loggable(connection.url).c_str(), seconds);
    OS_EVENT_FLAG_TIMEDWAIT(&connection.events, connection_wake, OS_EVENT_ANY | OS_EVENT_CONSUME,
                            nullptr, seconds * os_ticks_per_second());
}

} // namespace

void connection_run(vout_connection &connection) {
    const bool is_recording = connection.type == VOUT2_LOCAL_REPLAY;
    retry_time retry;
    while (!connection.is_stopped) {
        const std::int64_t begin = kernel::now_ms();
        const round_end end = is_recording ? read_recording(connection) : read_remote(connection);
        connection_wait_decoded(connection);
        if (connection.is_stopped || end == round_end::complete) return;
        const int seconds = retry.after(end, kernel::now_ms() - begin);
        if (seconds == 0) continue;
        connection_show_status(connection, status_picture(end));
        pause(connection, seconds);
    }
}
