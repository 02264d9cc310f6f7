// The drivers of the camera front ends.
#pragma once

#include "cameras/frontend/driver.h"

struct front_end_driver {
    const char *name; // as the board's description has it
    int board_type;
    const dmsd_ops *ops;
    const autoiris_ops *lens = nullptr; // of a sensor
};

extern const dmsd_ops tw9910_operations;
extern const dmsd_ops mt9v136_operations;
extern const dmsd_ops mt9d131_operations;
extern const dmsd_ops ov10633_operations;
extern const autoiris_ops mt9v136_lens;
extern const autoiris_ops mt9d131_lens;
extern const autoiris_ops ov10633_lens;

inline constexpr front_end_driver front_end_drivers[] = {
    {"tw9910", DMSD_BOARD_TW9910, &tw9910_operations},
    {"mt9v136", DMSD_BOARD_MT9V136, &mt9v136_operations, &mt9v136_lens},
    {"mt9d131", DMSD_BOARD_MT9D131, &mt9d131_operations, &mt9d131_lens},
    {"ov10633", DMSD_BOARD_OV10633, &ov10633_operations, &ov10633_lens},
};
