/*
 * Follows a changed setting to two viewers, one after the other, over real connections. It checks
 * that lines wait for the first picture, come once, and leave out settings from elsewhere.
 */
#include "analytics/changes/changes.h"

#include "delivery/live/live.h"
#include "platform/kernel/kernel.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/tcp_pair.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace {

sv_word own{0}, other{0};

TEST(Changes, ComeBehindThePictureOfEachWhoWatches) {
    const sv_definition in_analytics[] = {{"va_own", SV_UNSIGNED, &own, 4, 1, nullptr, ""}};
    const sv_definition elsewhere[] = {{"other", SV_UNSIGNED, &other, 4, 1, nullptr, ""}};
    sv_register(SV_ANALYTICS, in_analytics);
    sv_register(SV_SYSTEM, elsewhere);
    va_changes_start();
    ASSERT_NE(live_calls.analytics, nullptr);
    // Stays throughout and never sends, so its text gathers lines beside those of the others.
    const auto gone = live_calls.analytics();
    for (int viewer = 0; viewer < 2; ++viewer) {
        const auto changes = live_calls.analytics();
        const tcp_pair ends;
        const http_push_owner push =
            http_begin_controlled_push(ends.server, {.suppress_boundaries = true});
        const auto stream = picture_stream_begin(*push, {.mode = tx_mode::binary});
        set_sysvar_changed("va_own", viewer == 0 ? "7" : "8");
        set_sysvar_changed("other", viewer == 0 ? "7" : "8");
        kernel::settle();
        // There is no picture yet, so nothing may be sent, but the line has to be kept for the
        // next call.
        EXPECT_EQ(changes->send(*stream), STREAM_SENT);
        EXPECT_EQ(ends.heard(), "");
        // Gives the stream its first bytes. What arrives is read away, so that only the line is
        // left to compare.
        picture_stream_send_info(*stream, 1, "x");
        ends.heard();
        EXPECT_EQ(changes->send(*stream), STREAM_SENT);
        // The second viewer came after the first change, so it gets only its own value.
        const std::string line = viewer == 0 ? "va_own=7\r\n" : "va_own=8\r\n";
        // The length counts the byte behind it as well: a line of 10 bytes gives 11.
        const std::string head{'\x0F', 0, 0, 0, 0, static_cast<char>(line.size() + 1), 1};
        EXPECT_EQ(ends.heard(), head + line);
        EXPECT_EQ(changes->send(*stream), STREAM_SENT);
        EXPECT_EQ(ends.heard(), "");
    }
}

} // namespace
