/*
 * Gives the servant its way to close files before it starts, and seeds both random generators from
 * the clock and the chip's ticks.
 */
#include "board/startup/steps/steps.h"

#include "fs/posix/posix.h"
#include "platform/chip/chip.h"
#include "runtime/numbers/numbers.h"
#include "runtime/servant/servant.h"
#include "runtime/timers/timers.h"

void start_servant() {
    servant_close_files_with(posix::close);
    servant_start();
}

void seed_random_numbers() {
    const std::uint32_t time = timer_wall_seconds();
    const std::uint32_t ticks = chip::hw_ticks();
    const auto later = static_cast<std::int32_t>(chip::hw_ticks()) >> 16;
    // The 15-bit generator gets only the low 16 bits of the mix.
    random15_seed(static_cast<std::uint16_t>(time ^ ticks));
    random32_seed(time ^ (~(ticks << 16) | static_cast<std::uint32_t>(later)));
}
