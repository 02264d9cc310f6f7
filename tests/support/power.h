// Switches the board of the open machine on as far as its cameras need it.
#pragma once

#include "board/hwconfig/hwconfig.h"
#include "board/i2c/i2c.h"
#include "platform/chip/chip.h"
#include "platform/dma/dma.h"
#include "platform/imagers/imagers.h"
#include "platform/videoin/videoin.h"
#include "runtime/timers/timers.h"

// Once in a test program.
inline void power_cameras_on() {
    hw_config_detect();
    timer_init();
    chip::power_on();
    dma::attach();
    videoin::attach();
    imagers::attach();
    i2c_setup(1);
    i2c_start_queue(1);
}
