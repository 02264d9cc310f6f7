#include "cmd/debugconsole/debugconsole.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/tooldev/tooldev.h"
#include "platform/kernel/kernel.h"
#include "runtime/commands/commands.h"
#include "runtime/timers/timers.h"

#include <atomic>
#include <cstring>

#include <gtest/gtest.h>

namespace {

TEST(CommandPipe, RunsCommandsAfterAQuitAndWithoutADebugLine) {
    static std::atomic<int> runs{0};
    timer_init();
    tool_mount();
    tn_cmd_add(
        "COUNT", [](tn_session *) { return ++runs; }, nullptr);
    hw_config.debug_port = 0;
    eeprom_boot.console_access = 1; // open
    debug_console_start();
    kernel::settle();
    const int pipe = posix::open("/tool/spipe/cmdinpipe", posix::WRONLY);
    ASSERT_GE(pipe, 0);
    for (const char *line : {"count\r\n", "quit\r\n", "count\r\n"}) {
        EXPECT_GT(posix::write(pipe, line, std::strlen(line)), 0);
        kernel::advance(1000);
    }
    EXPECT_EQ(runs, 2);
    posix::close(pipe);
}

} // namespace
