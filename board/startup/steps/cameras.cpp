#include "board/startup/steps/steps.h"

#include "board/bootwords/bootwords.h"
#include "cameras/camfail/camfail.h"

// Creates the sticky boot variables first, then starts the camera failure handling.
void start_camera_detection() {
    boot_sticky_vars_create();
    failhand_start();
}
