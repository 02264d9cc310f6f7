// The drivers of the camera front ends.
#pragma once

#include "capture/frontend/driver.h"

struct front_end_driver {
    const char *name; // as the board's description has it
    int board_type;
    const dmsd_ops *ops;
};

extern const dmsd_ops tw9910_operations;

inline constexpr front_end_driver front_end_drivers[] = {
    {"tw9910", DMSD_BOARD_TW9910, &tw9910_operations},
};
