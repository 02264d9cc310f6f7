// For tests that look at what the monitor shows: a video output in PAL's raster, which doesn't run
// yet.
#pragma once

#include "platform/dma/dma.h"
#include "platform/videoout/videoout.h"
#include "vout/config/config.h"
#include "vout/port/port.h"

#include <gtest/gtest.h>

inline void prepare_output() {
    dma::attach();
    videoout::attach();
    vo_register_ops(0, &enc422_vo_ops);
    ASSERT_EQ(vo_initialise(0, VOUT_PAL), 0);
}
