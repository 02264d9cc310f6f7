#include "sysvars/sysevents/sysevents.h"

#include "runtime/timers/timers.h"
#include "tests/support/in_task.h"

#include <array>
#include <string>

#include <gtest/gtest.h>

namespace {

TEST(SystemEvents, WaitForTheirReader) {
    std::array<char, 20> text{};
    EXPECT_EQ(sysevent_post(sysevent_kind::input, 1, 2, 3), -1); // nobody has made room yet
    ASSERT_EQ(sysevent_init(1), 0);
    timer_set_wall_seconds(1000);
    int length = 0;
    in_task([&] { length = sysevent_read(text.data(), text.size(), 100); });
    EXPECT_EQ(length, 0);
    EXPECT_EQ(sysevent_post(sysevent_kind::camera_fail, 5, 0, 1), 0);
    EXPECT_EQ(sysevent_post(sysevent_kind::output, 6, -1, 0), 0);
    kernel::settle();
    EXPECT_EQ(length, 12);
    EXPECT_STREQ(text.data(), "1000,3,5,0,1");
    EXPECT_EQ(sysevent_read(text.data(), 7, 0), 6);
    EXPECT_STREQ(text.data(), "1000,1");
    EXPECT_EQ(sysevent_read(text.data(), text.size(), 0), -1);

    // A script that begins after months hears the latest ones.
    for (int event = 1; event <= 1000; ++event) sysevent_post(sysevent_kind::input, event, 0, 1);
    std::string first, last;
    while (sysevent_read(text.data(), text.size(), 0) > 0) {
        last = text.data();
        if (first.empty()) first = last;
    }
    EXPECT_EQ(first, "1000,0,989,0,1");
    EXPECT_EQ(last, "1000,0,1000,0,1");
    timer_set_wall_seconds(0);
}

} // namespace
