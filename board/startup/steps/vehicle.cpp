#include "board/startup/steps/steps.h"

#include "board/hwconfig/hwconfig.h"
#include "vehicle/gps/gps.h"

// Starts GPS on its named pipe, except in safe mode.
void start_gps() {
    if (safe_mode == SAFE_MODE_NONE) gps_init("/tool/spipe/GPS");
}
