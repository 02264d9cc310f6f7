#include "streams/sound/output.h"

#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "streams/audio/audio.h"

#include <utility>

namespace sound {

bool once_a_second::is_due() {
    if (has_been_ && timer_ticks_since(last_) < 1000) return false;
    has_been_ = true;
    last_ = timer_get_ticks();
    return true;
}

bool output::open(int channel) {
    close();
    if (channel < 0) return false;
    channel_ = channel;
    const std::string path = str_printf("/tool/aud/out%d", channel);
    file_ = posix::open(path.c_str(), posix::WRONLY);
    log_printf(LOG_DEBUG, file_ >= 0 ? "AUDIO: opened output %s\n" : "AUDIO: failed open %s\n",
               path.c_str());
    return is_open();
}

void output::close() {
    if (file_ >= 0) posix::close(file_);
    file_ = -1;
    rate_ = 0;
}

void output::play(int rate, std::span<const std::int16_t> samples, int patience_ms) {
    constexpr int pause_ticks = 2;
    if (!is_open()) return;
    if (std::exchange(rate_, rate) != rate) {
        int late = rate / 10; // what comes over a network comes unevenly
        posix::ioctl(file_, AUDIO_SET_TEST_RATE, &rate);
        posix::ioctl(file_, AUDIO_SET_OUT_LEVEL, &late);
    }
    for (;;) {
        const int count = posix::write(file_, samples.data(), samples.size_bytes());
        if (count > 0)
            samples = samples.subspan(static_cast<std::size_t>(count) / sizeof samples[0]);
        if (samples.empty() || count < 0 || patience_ms <= 0) break;
        OS_SLEEP(pause_ticks);
        patience_ms -= pause_ticks * kernel::ms_per_tick;
    }
    if (!samples.empty() && told_.is_due())
        log_printf(LOG_DEBUG, "AUDIO: audio write error, %d samples lost\n",
                   static_cast<int>(samples.size()));
}

int output::waiting_ms() const {
    int count = 0;
    if (!is_open() || rate_ <= 0 || posix::ioctl(file_, AUDIO_COUNT, &count) != 0) return 0;
    return static_cast<int>(std::int64_t{count} * 1000 / rate_);
}

} // namespace sound
