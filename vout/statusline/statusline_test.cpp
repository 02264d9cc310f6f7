#include "vout/statusline/statusline.h"

#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"

#include <gtest/gtest.h>

#include <string>

namespace {

std::string shown; // each text that came onto the line

void seconds(int count) {
    while (count-- > 0) {
        kernel::advance(1000);
        kernel::settle();
    }
}

TEST(StatusLine, MessagesTakeTurns) {
    timer_init();
    timer_set_wall_seconds(1000);
    status_line_set_output([](const char *text) { shown += std::string(text) + "|"; });
    status_line_init();

    const int stays = status_line_add_message("Stays", -1);
    seconds(3);
    EXPECT_EQ(shown, "Stays|") << "alone it's shown once";
    status_line_add_message("Three", 3);
    status_line_add_message("Two", 2);
    seconds(5);
    EXPECT_EQ(shown, "Stays|Two|Three|Stays|");
    status_line_remove_message(stays);
    EXPECT_EQ(shown, "Stays|Two|Three|Stays||");
    status_line_remove_message(stays);
    seconds(1);
    EXPECT_EQ(shown, "Stays|Two|Three|Stays||");
    timer_set_wall_seconds(0);
}

} // namespace
