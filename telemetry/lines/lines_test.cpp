/*
 * Runs the lines against a simulated far end, with a clock that moves only when a test advances
 * it. The tests queue scripts or ask questions, let time pass, and compare the bytes that arrived,
 * in their order. All of them share one unit, one port and its sender, so what a test leaves
 * queued, moving or set up reaches the next one.
 */
#include "telemetry/lines/lines.h"

#include "runtime/logger/logger.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "telemetry/protocols/protocols.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"

#include <string>

#include <gtest/gtest.h>

namespace {

constexpr int port = 2;

// One unit for all tests, with Pelco domes on COM3.
class Lines : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home;
        log_init("/tool/nil");
        end = start_serial_ports()[port];
        ser_init();
        ASSERT_EQ(set_sysvar("port_type[2]", "3"), 0);
        tlm_set_port_protocol(port, TLM_PELCO_D);
    }
    void SetUp() override {
        // The frame ends what camera 0 or a nameless byte repeats; the second that follows lets it
        // go out before the far end is emptied.
        send(0, "!", true); // nobody moves any more
        kernel::advance(1000);
        end->take();
    }

    static int send(int camera, const char *frame, bool ends_motion = false, int repeat_ms = 0,
                    tlm_script::waiting how = tlm_script::waiting::in_turn) {
        tlm_script script;
        const std::string_view text = frame;
        const std::span bytes(reinterpret_cast<const std::uint8_t *>(text.data()), text.size());
        if (repeat_ms != 0)
            script.repeat(bytes, repeat_ms);
        else
            script.send(bytes);
        // Each script keeps its camera's next one back for 40 ms, which gives the tests a time in
        // which scripts wait together.
        script.paced(how, 40);
        return tlm_send(TLM_PELCO_D, camera, script, ends_motion);
    }
    static std::string hear(int ms) {
        std::string heard;
        // Small steps let the sender and the far end take turns, as they would in real time.
        for (; ms > 0; ms -= 10) {
            kernel::advance(10);
            heard += end->take();
        }
        return heard;
    }

    static inline far_end *end = nullptr;
};

TEST_F(Lines, RepeatWhatMovesUntilItStops) {
    send(0, "a", false, 500);
    send(1, "b", false, 500);
    // Both go out at 0, 500 and 1000 ms.
    EXPECT_EQ(hear(1200), "ababab");
    send(0, "c", false, 500);
    // The new frame goes out at once in place of "a". The other camera is due 300 ms later, and
    // "c" again after 500.
    EXPECT_EQ(hear(600), "cbc");
    send(1, "#", true);
    EXPECT_EQ(hear(1000), "#cc") << "only one has stopped";

    tlm_script slowed_down; // to nothing
    slowed_down.send({'0'});
    slowed_down.replace_repeated();
    tlm_send(TLM_PELCO_D, 0, slowed_down, false);
    EXPECT_EQ(hear(1000), "0");

    tlm_script nameless;
    nameless.repeat_for_line('!', 100);
    tlm_send(TLM_PELCO_D, 2, nameless, false);
    // Sent at 0, 100 and 200 ms.
    EXPECT_EQ(hear(250), "!!!");
    send(3, "x");
    EXPECT_EQ(hear(250).find('!'), std::string::npos);
}

TEST_F(Lines, LeaveOutWhatIsOutOfDate) {
    using enum tlm_script::waiting;
    send(1, "1", false, 0, newest_motion);
    // Lets "1" go out first, so that the rest has to wait for the camera's gap.
    kernel::settle();
    send(1, "2", false, 0, newest_motion);
    send(1, "3", true, 0, newest_motion); // a stop
    send(1, "p", true, 0, newest_position);
    send(1, "q", true, 0, newest_position);
    send(1, "s", false, 0, in_turn);
    send(2, "o");
    // "3" drops "2" and "q" drops "p", but a position doesn't drop the stop, and "s" drops
    // nothing. "o" is for another camera, which has no gap to wait for.
    EXPECT_EQ(hear(300), "1o3qs");

    // The iris opens while the stop still waits.
    send(1, "m", false, 500, newest_motion);
    EXPECT_EQ(hear(10), "m");
    send(1, "#", true, 0, newest_motion);
    send(1, "i", false, 0, newest_motion);
    // "i" drops the waiting stop but takes over its ending of the motion, so "m" isn't repeated
    // either.
    EXPECT_EQ(hear(1000), "i");
}

// Frames for a camera that isn't named any more would turn another one.
TEST_F(Lines, NameACameraWhenItIsAnotherOne) {
    const auto press = [](const char *name, const char *key) {
        tlm_script script;
        script.name_camera(std::span(reinterpret_cast<const std::uint8_t *>(name), 2));
        script.send({std::uint8_t(*key)});
        return tlm_send(TLM_PELCO_D, 0, script, false);
    };
    press("@1", "a");
    press("@1", "b");
    press("@2", "c");
    EXPECT_EQ(hear(100), "@1ab@2c");
    for (int n = 0; n < 100; ++n) send(1, "x");
    EXPECT_EQ(press("@1", "d"), TLM_OUT_QUEUE_FULL);
    // 64 scripts at 40 ms take about 2560 ms. The port is still open afterwards, so it is the
    // nameless frames that make the name necessary again.
    hear(5000);
    press("@2", "e");
    EXPECT_EQ(hear(100), "@2e") << "others have spoken";
    // Longer than the 5000 ms of silence after which the port is closed and the name forgotten.
    hear(6000);
    press("@2", "f");
    EXPECT_EQ(hear(100), "@2f") << "somebody else may have had the port";
}

TEST_F(Lines, HaveRoomForStopsWhenTheyAreFull) {
    for (int n = 0; n < 100; ++n) send(1, "x");
    EXPECT_EQ(send(1, "x"), TLM_OUT_QUEUE_FULL);
    EXPECT_EQ(send(1, "#", true), TLM_SUCCESS);
    // The stop waits in turn here, so it comes after all the frames queued before it.
    EXPECT_EQ(hear(5000).back(), '#');

    EXPECT_EQ(tlm_send(TLM_PELCO_P, 0, {}, false), TLM_NO_PORT);
}

// Whoever talks all the time doesn't keep the line.
TEST_F(Lines, WaitForAnAnswerOnlySoLong) {
    const auto ask = [](const tlm_answer_reader &is_whole) {
        std::vector<std::uint8_t> answer;
        const std::uint8_t question[] = {'?'};
        const int result = tlm_exchange(port, question, 500, is_whole, answer);
        return std::to_string(result) + std::string(answer.begin(), answer.end());
    };
    static std::string result;
    end->give("old");
    // The exchange blocks its caller, so it runs in a task of its own while the test moves the
    // clock.
    in_task([&] { result = ask([](auto &answer) { return answer.back() == '.'; }); });
    EXPECT_EQ(hear(50), "?");
    end->give("yes.");
    kernel::advance(20);
    // The result code and then the answer; "old" was there before the question and has been
    // dropped.
    EXPECT_EQ(result, "0yes.");

    in_task([&] { result = ask([](auto &) { return false; }); });
    // Bytes come every 10 ms for longer than the timeout of 500 ms, so the exchange must end
    // although the line is never silent.
    for (int ms = 0; ms < 600; ms += 10) {
        end->give("blah");
        kernel::advance(10);
    }
    EXPECT_EQ(result.substr(0, 7), "-12blah");
}

// Cameras of both models may share a line, or have one each, with the same numbers on both.
TEST_F(Lines, OfTheNewerPanasonicsTakeTheOlderOnesToo) {
    ASSERT_EQ(set_sysvar("port_type[1]", "3"), 0);
    tlm_set_port_protocol(port, TLM_PANASONIC_CS850);
    // Without a line of its own the newer model uses the older one's; once it has port 1, the two
    // are kept apart.
    EXPECT_EQ(tlm_ports_of(TLM_PANASONIC_CS600), mask64{1} << port);
    tlm_set_port_protocol(1, TLM_PANASONIC_CS600);
    EXPECT_EQ(tlm_ports_of(TLM_PANASONIC_CS600), mask64{1} << 1);
    EXPECT_EQ(tlm_ports_of(TLM_PANASONIC_CS850), mask64{1} << port);
    // The unit is shared, so the protocols are put back for other tests.
    tlm_set_port_protocol(1, 0);
    tlm_set_port_protocol(port, TLM_PELCO_D);
}

} // namespace
