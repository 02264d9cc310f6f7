#include "cmd/builtin/builtin.h"

#include "board/systemstate/systemstate.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "runtime/commands/commands.h"
#include "runtime/pools/pools.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "tests/support/converse.h"

#include <string>

#include <gtest/gtest.h>

namespace {

class BuiltInCommands : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        timer_init();
        builtin_commands_init();
    }
    // What the unit answers to the line, and to the answers to its questions. Without any its peer
    // has gone.
    static std::string run(const std::string &line, const std::string &answers = "") {
        return converse(answers, [&] {
            if (answers.empty()) OS_THREAD_STDIN_SET(nullptr);
            tn_session session;
            std::snprintf(session.line, sizeof session.line, "%s", line.c_str());
            EXPECT_EQ(tn_cmd_dispatch(line.c_str(), &session), 0);
        });
    }
};

TEST_F(BuiltInCommands, NothingIsDeletedForSomebodyWhoHasGone) {
    set_system_up_state(SYSTEM_UP);
    EXPECT_EQ(run("default"), "Reset network settings?");
    EXPECT_EQ(run("clearvideo", "n\r").find("Re-init"), std::string::npos);
    EXPECT_EQ(system_up_state(), SYSTEM_UP);
}

TEST_F(BuiltInCommands, AMistypedDriveStopsNoRecording) {
    set_system_up_state(SYSTEM_UP);
    EXPECT_EQ(run("rebuild nope"), "There are no recordings on /nope\r\n");
    EXPECT_EQ(system_up_state(), SYSTEM_UP);
}

TEST_F(BuiltInCommands, TheRunningTimeIsClearedAfterAYes) {
    safe_config.total_secs = 90061;
    const std::string time = "Total elapsed runtime 1 days, 1 hours, 1 minutes\r\n";
    EXPECT_EQ(run("runtime"), time);
    EXPECT_EQ(run("clear runtime", "n\r").find("reset."), std::string::npos);
    EXPECT_EQ(run("runtime"), time);
    EXPECT_NE(run("clear runtime", "y\r").find("reset."), std::string::npos);
    EXPECT_EQ(safe_config.total_secs, 0U);
}

TEST_F(BuiltInCommands, MemoryThatShrinksIsNoHugeGrowth) {
    run("heap");
    EXPECT_EQ(run("heap").find("rate"), std::string::npos); // no second has passed
    kernel::advance(5000);
    void *const taken = pool_malloc(5 << 20);
    EXPECT_NE(run("heap").find("change in 5s: Free= -5120 kB"), std::string::npos);
    pool_free(taken);
}

TEST_F(BuiltInCommands, SizesAreClipped) {
    ASSERT_EQ(memfs::mount("/HDD0"), 0);
    ASSERT_EQ(fs_store_text("/hdd0/a", std::string(1000, 'x')), 0);
    for (const char *size : {"", "7", "0", "-1", "99999999999999999999"}) {
        const std::string answer = run("fsread /hdd0/a " + std::string(size), "\r");
        EXPECT_NE(answer.find("File size 1000 bytes"), std::string::npos) << size << answer;
    }
}

} // namespace
