#include "fs/testing/cut_disk.h"
#include "store/testing/recording.h"
#include "sysvars/core/core.h"
#include "tests/support/in_task.h"
#include "vout/connections/internal.h"
#include "vout/connections/testing/monitors.h"

#include <gmock/gmock.h>

namespace {

using testing::Contains;
using testing::ElementsAre;

// A second between its pictures, which are of cameras 1 and 2 in turn.
class Recording : public Monitors {
  protected:
    void SetUp() override {
        ASSERT_TRUE(testing_store::start_new_store());
        fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
        for (std::uint32_t i = 0; i < 20; ++i)
            EXPECT_EQ(
                fs_write_pic(wc, testing_store::make_picture(i, testing_store::start + i,
                                                             static_cast<int>(i % 2) + 1, 500)),
                FS_WRITTEN);
        EXPECT_EQ(fs_flush_write(wc), 0);
        fs_close_write(wc);
        changes(2000); // what the tests before have left
    }
    void TearDown() override {
        Monitors::TearDown();
        fs_umount("/HDD0");
    }

    // Until it ends or has to wait.
    void replay(const std::string &how, mask64 cameras) {
        connection_ = std::make_shared<vout_connection>();
        connection_->type = VOUT2_LOCAL_REPLAY;
        connection_->url = "127.0.0.1/replay_pic.cgi?" + how;
        connection_->cameras = cameras;
        connection_->routes = {{0, 0, 1}, {0, 1, 2}};
        has_ended_ = false;
        in_task([this, own = connection_] {
            connection_run(*own);
            has_ended_ = true;
        });
    }

    testing_fat::cut_disk disk_{8 << 20};
    std::shared_ptr<vout_connection> connection_;
    std::atomic<bool> has_ended_{false};
};

TEST_F(Recording, IsShownAsFastAsItWasMade) {
    const std::string begin = "time=" + std::to_string(testing_store::start);
    replay("control=play&duration=4&" + begin, 3);
    EXPECT_THAT(changes(100), ElementsAre("picture 0: camera 1"));
    EXPECT_THAT(changes(1000), ElementsAre("picture 1: camera 2"));
    EXPECT_THAT(changes(2000), ElementsAre("picture 0: camera 1", "picture 1: camera 2"));
    EXPECT_TRUE(has_ended_);

    // With a number the next one goes on from there.
    replay("id=5&control=play&duration=2&" + begin, 3);
    changes(3000);
    EXPECT_TRUE(has_ended_);
    replay("id=5&control=play&fields=1", 2);
    EXPECT_THAT(changes(0), ElementsAre("picture 1: camera 2"));

    replay("control=play&" + begin, 1);
    changes(1000);
    EXPECT_FALSE(has_ended_);
    connection_->is_stopped = true;
    os_event_flag_set(&connection_->events, connection_wake, OS_EVENT_OR);
    kernel::settle();
    EXPECT_TRUE(has_ended_);
}

TEST_F(Recording, ComesAgainWhenTheLayoutChangesAfterItsEnd) {
    connect(0, "127.0.0.1/replay_pic.cgi?cam=1&time=" + std::to_string(testing_store::start));
    EXPECT_THAT(changes(), Contains("picture 0: camera 1"));
    set_sysvar("layouts", "1");
    EXPECT_THAT(changes(), ElementsAre("layout 1", "picture 0: camera 1"));
}

} // namespace
