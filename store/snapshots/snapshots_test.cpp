/*
 * Captures from one camera with its mode at 2 and then at 0, on a simulated clock, and expects a
 * picture only from the first.
 */
#include "store/snapshots/snapshots.h"

#include "fs/testing/memfs.h"
#include "store/profiles/profiles.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"

#include <gtest/gtest.h>

namespace {

TEST(Snapshots, ShowNoCameraThatIsSwitchedOff) {
    const test_home home;
    start_cameras();
    memfs::mount("/hdd0");
    in_task([] {
        vidfncs_set_live_cameras(15);
        rec_profile_init();
    });
    for (const char *const mode : {"2", "0"}) {
        // The index counts from 0, so this is camera 2.
        set_sysvar("cam_mode[1]", mode);
        static int result = 1;
        in_task([] { result = record_alarm_pic_capture(2, "/hdd0/door.jpg", "CIF", "Door"); });
        // Longer than the five seconds for which a capture waits at most.
        kernel::advance(6000);
        EXPECT_EQ(result, *mode == '0' ? -1 : 0) << mode;
    }
}

} // namespace
