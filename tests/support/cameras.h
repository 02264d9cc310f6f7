// For tests of what needs pictures of cameras: starts the services up to coded pictures, as the
// unit does.
#pragma once

#include "cameras/grab/img_grab.h"
#include "cameras/privacy/privacy.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/decompress/decompress.h"
#include "capture/local_compress/local_compress.h"
#include "capture/requests/imgrequest.h"
#include "pictures/jfif/jfif.h"
#include "tests/support/coprocessor.h"
#include "tests/support/in_task.h"
#include "tests/support/power.h"

// Once in a test program, on the machine that is open. The default one has four numbered scenes.
inline void start_cameras() {
    power_cameras_on();
    hw_config.cameras = hw_config.camera_inputs;
    start_coprocessor();
    static bool started = false;
    in_task([] {
        imgrequest_init();
        vidfncs_init();
        privacy_init();
        jfif_init();
        img_grab_init(0);
        local_compress_init(false);
        decomp_start(7);
        started = true;
    });
    while (!started) kernel::advance(100);
}
