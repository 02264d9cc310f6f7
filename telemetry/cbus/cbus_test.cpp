/*
 * Tests the whole bus from outside: a simulated line stands at the chip's serial port, holds the
 * devices that a test plugs in, answers for them and records what the unit sends. The unit is
 * started once for the suite, so the tests share its state, the line and the event list, and
 * several of them put boards and relays back at their end. Time passes only when a test lets it,
 * through pass; ask delivers a message and collects what comes back without moving the clock.
 * Calls that wait for the bus run in a task of their own, while the test goes on driving the line.
 */
#include "telemetry/cbus/cbus.h"

#include "alarms/panel/panel.h"
#include "alarms/services/services.h"
#include "board/hwconfig/hwconfig.h"
#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "platform/busline/frame.h"
#include "platform/chip/map.h"
#include "platform/chip/uart.h"
#include "platform/kernel/kernel.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/sysevents/sysevents.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"

#include <algorithm>
#include <array>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using frame = std::vector<std::uint8_t>;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::uint8_t unit = 16;
constexpr std::uint8_t inputs = 96;
constexpr std::uint8_t relays = 160;
constexpr std::uint8_t early_keyboard = 40; // reports before the unit has an address

// A device that the test plugs in.
struct fake_device {
    std::uint8_t type;
    std::uint8_t flags;
    std::uint16_t contacts = 0xffff; // closed
    int outputs = 0;
    bool is_deaf = false; // to orders for its outputs
};

// The bus's line, with whatever is plugged in.
class bus_line {
  public:
    bus_line() {
        port_.connect([] {});
        chip::attach_device(chip::bus_uart_base, 0x100, port_);
    }

    std::map<std::uint8_t, fake_device> devices;
    std::vector<frame> sent; // by the unit, to others than the devices too

    // The port may take only a part at a time. The rest is offered again after the unit has had
    // its turn to read.
    void put(const std::string &bytes) {
        std::span rest(reinterpret_cast<const std::uint8_t *>(bytes.data()), bytes.size());
        while (!rest.empty()) {
            rest = rest.subspan(port_.give(rest));
            kernel::settle();
        }
    }
    void put(const frame &message) {
        const auto line = busline::encode(message);
        put(std::string(line.bytes.begin(), line.bytes.begin() + line.size));
    }
    // What the unit sends as an answer.
    std::vector<frame> ask(const frame &message) {
        // Forgets what was sent before, so that the result holds only what followed this message.
        sent.clear();
        put(message);
        serve();
        return sent;
    }
    // Goes in steps of 10 ms, and devices answer after each; pass(15) therefore lets 20 ms go by.
    void pass(std::int64_t ms) {
        for (; ms > 0; ms -= 10) {
            kernel::advance(10);
            serve();
        }
    }

  private:
    void serve() {
        std::array<std::uint8_t, 100> bytes;
        // Goes on until the unit has nothing more to send, since an answer given in here can make
        // it send again. The decoder is a member, so a frame may be spread over two reads.
        while (const std::size_t count = port_.take(bytes)) {
            for (std::size_t n = 0; n < count; ++n)
                if (decoder_.take(bytes[n]) == busline::decoder::result::frame) {
                    const auto heard = decoder_.frame();
                    sent.emplace_back(heard.begin(), heard.end());
                    answer(sent.back());
                }
            port_.sent();
            kernel::settle();
        }
    }
    void answer(const frame heard) {
        for (auto &[address, device] : devices) {
            // Destination 0 is everybody: each device that is plugged in answers.
            if (heard[3] != address && heard[3] != 0) continue;
            const auto reply = [&, from = address](unsigned type, const frame &payload) {
                // Bit 0x80 of a request asks for an answer, and 0x40 marks one. A status request
                // 0x86 thus brings 0x47, type 7 with the mark.
                const unsigned flag = (heard[0] & 0x80) != 0 ? 0x40U : 0U;
                frame message{static_cast<std::uint8_t>(type | flag), from, 0, heard[1], 0};
                message.insert(message.end(), payload.begin(), payload.end());
                put(message);
            };
            // The low six bits are the type: 2 writes outputs, 3 asks for the inputs, 6 asks for
            // the status.
            switch (heard[0] & 0x3f) {
            case 2:
                if (device.is_deaf) break;
                // The low byte comes first; an order with a single byte leaves the upper eight
                // outputs off.
                device.outputs = heard[5] | (heard.size() > 6 ? heard[6] << 8 : 0);
                reply(0, {});
                break;
            case 3:
                reply(4, {static_cast<std::uint8_t>(device.contacts),
                          static_cast<std::uint8_t>(device.contacts >> 8)});
                break;
            case 6: {
                // The payload follows five bytes of header, so the flags are byte 5 of the whole
                // message and the type is byte 39.
                frame status(36);
                status[0] = device.flags;
                status[34] = device.type;
                reply(7, status);
            }
            }
        }
    }

    chip::uart port_{chip::bus_uart_vector};
    busline::decoder decoder_;
};

class Cbus : public testing::Test {
  protected:
    // The order matters. The settings are registered before the start that reads them; the rival
    // asks after 100 ms, while the unit is still trying its address; the keyboard reports before
    // the unit has one. The six seconds after that let the claim come to its end, on which all the
    // tests build.
    static void SetUpTestSuite() {
        static const test_home home;
        fs_init();
        sysevent_init(100);
        cbus_settings_init();
        line = new bus_line;
        line->devices = {{inputs, {1, 0x60}}, {relays, {2, 0x44}}};
        cbus_start();
        line->pass(100);
        // A status request from 255, a unit without an address, for the address that this unit is
        // trying.
        told_rival = line->ask({0x86, 255, 0, unit, 0});
        line->devices[early_keyboard] = {3, 0};
        frame report{7, early_keyboard, 0, 0, 0};
        report.resize(5 + 36);
        report[5 + 34] = 3;
        line->put(report);
        line->pass(6000);
        sent_at_start = line->sent;
    }
    void SetUp() override { line->sent.clear(); }

    // Empties the list as it reads, so tests also call it just to drop older events. What stands
    // before the first comma is cut off; without a comma, npos + 1 wraps to 0 and the whole text
    // stays.
    static std::vector<std::string> events() {
        std::vector<std::string> all;
        std::array<char, 100> text;
        while (sysevent_read(text.data(), text.size(), 0) > 0) {
            const std::string event = text.data();
            all.push_back(event.substr(event.find(',') + 1));
        }
        return all;
    }

    static inline bus_line *line;
    static inline std::vector<frame> told_rival, sent_at_start;
};

// Two recorders on the bus, and one switch for the power of both.
TEST_F(Cbus, AnswersForTheAddressThatItIsAboutToTake) {
    ASSERT_EQ(told_rival.size(), 1u);
    EXPECT_EQ(frame(told_rival[0].begin(), told_rival[0].begin() + 5),
              (frame{0x47, unit, 0, 255, 0}));
}

TEST_F(Cbus, AKeyboardThatWasThereFirstIsAttached) {
    // 0x11 accepts an attachment. The keyboard had asked for none; its report alone led to the
    // offer.
    EXPECT_THAT(sent_at_start, Contains(frame{0x11, unit, 0, early_keyboard, 0}));
    // While a keyboard is attached another one is refused, so staying would spoil the test of the
    // keys.
    line->ask({0x12, early_keyboard, 0, unit, 0}); // and leaves
}

TEST_F(Cbus, AnswersAsTheMasterAtItsAddress) {
    const frame status = line->ask({0x86, 50, 0, unit, 0}).at(0);
    EXPECT_EQ(frame(status.begin(), status.begin() + 6), (frame{0x47, unit, 0, 50, 0, 1}));
    EXPECT_EQ(std::string(status.begin() + 6, status.begin() + 25), "DVTR CBUS 1.0 (001)");
    // A recorder has its type, 39, at byte 37, which is 32 in the payload, where boards have it at
    // 34. The version follows it.
    EXPECT_EQ(frame(status.begin() + 36, status.end()), (frame{0, 39, 1, 0, 0}));

    // An empty answer means that the unit must stay silent. The refusal is type 1 with the mark
    // for an answer, 0x41, and the reason 3.
    const struct {
        const char *what;
        frame asked, answer;
    } cases[] = {
        {"an unknown message", {0x80 | 40, 50, 0, unit, 0}, {0x41, unit, 0, 50, 0, 3}},
        {"nobody waits for an answer", {40, 50, 0, unit, 0}, {}},
        {"a mode", {0x88, 50, 0, unit, 0, 1}, {0x40, unit, 0, 50, 0}},
        {"for everybody", {0x88, 50, 0, 0, 0, 1}, {0x40, unit, 0, 50, 0}},
        {"for another unit", {0x88, 50, 0, 17, 0, 1}, {}},
    };
    for (const auto &each : cases) {
        const auto answers = line->ask(each.asked);
        if (each.answer.empty())
            EXPECT_THAT(answers, IsEmpty()) << each.what;
        else
            EXPECT_THAT(answers, ElementsAre(each.answer)) << each.what;
    }
}

TEST_F(Cbus, FramesOnTheLine) {
    using namespace std::string_literals;
    // The address 16 is also the escape byte 0x10, so it stands twice on the line. The literal
    // needs its s suffix: without it the text would end at the first zero.
    const std::string mode = "\x10\x02\x88\x32\0\x10\x10\0\x01"s; // without sum and end
    // The sum makes all bytes add up to 0 modulo 256, with the doubled escape counted once: 0x88 +
    // 0x32 + 0x10 + 0x01 = 0xCB, and 0xCB + 0x35 = 0x100.
    const std::string good = mode + "\x35\x10\x03";
    const struct {
        const char *what;
        std::string bytes;
        int answers;
    } cases[] = {
        {"whole", good, 1},
        {"wrong sum", mode + "\x36\x10\x03", 0},
        {"cut off, then whole", mode + good, 1},
        {"a stray escape", "\x10\x02\x88\x10\x04" + good, 1},
        {"too short", "\x10\x02\x88\x78\x10\x03"s, 0},
        {"too long", "\x10\x02" + std::string(5000, 'x') + "\x10\x03" + good, 1},
        {"noise", std::string(300, '\x10') + good, 1},
    };
    for (const auto &each : cases) {
        line->sent.clear();
        line->put(each.bytes);
        line->pass(10);
        const frame answer{0x40, unit, 0, 50, 0};
        // Counts this one answer instead of comparing everything, as other messages may pass in
        // the same 10 ms.
        EXPECT_EQ(std::ranges::count(line->sent, answer), each.answers) << each.what;
    }
}

TEST_F(Cbus, ContactsOfABoard) {
    // Static because the callback is a plain function pointer, which can't capture, and because it
    // stays registered after the test has ended.
    static std::vector<int> told;
    cbus_input_change_register(inputs, 0x4, [](int, int, int word, int changed) {
        told.push_back(word);
        told.push_back(changed);
    });
    EXPECT_THAT(told, ElementsAre(0xffff, 0xffff)) << "what is known already";
    told.clear();
    // Clears the latches and events left from the start, so that only the change below shows.
    for (int bit = 0; bit < 16; ++bit) cbus_input_latch_clear(inputs, bit);
    events();

    EXPECT_EQ(cbus_sense_input(inputs, 2), 0);
    // The low byte comes first: 0xfb, 0xff is the word 0xfffb, in which bit 2 is 0 and its contact
    // open. The changed bits are 0xffff ^ 0xfffb = 4, which touches the mask.
    EXPECT_THAT(line->ask({0x85, inputs, 0, 0, 0, 0xfb, 0xff}),
                ElementsAre(frame{0x40, unit, 0, inputs, 0}));
    EXPECT_NE(cbus_sense_input(inputs, 2), 0);
    EXPECT_EQ(cbus_sense_input(inputs, 3), 0);
    EXPECT_EQ(cbus_inputs_get(inputs), 0xfffb);
    EXPECT_EQ(cbus_input_latch_clear(inputs, 2), 1);
    EXPECT_EQ(cbus_input_latch_clear(inputs, 2), 0);
    EXPECT_THAT(told, ElementsAre(0xfffb, 4));
    EXPECT_THAT(events(), ElementsAre("0,96,2,0"));
    // A single byte replaces the lower eight contacts only; had the upper ones been cleared, the
    // word would be 0x00ff.
    line->put(frame{5, inputs, 0, 0, 0, 0xff}); // eight of them
    EXPECT_EQ(cbus_inputs_get(inputs), 0xffff);

    // Unplugged so shortly that nobody noticed, and opened meanwhile.
    fake_device &board = line->devices.at(inputs);
    board.contacts = 0xff7f;
    // A status that nobody asked for makes the unit ask for the inputs again, which is how it
    // learns of bit 7, open in 0xff7f.
    frame status{7, inputs, 0, 0, 0};
    status.resize(41);
    status[39] = board.type;
    line->put(status);
    line->pass(10);
    EXPECT_NE(cbus_sense_input(inputs, 7), 0);
    // Closes the contact again, since later tests count on a board at rest.
    board.contacts = 0xffff;
    line->put(status);
    line->pass(10);
}

TEST_F(Cbus, RelaysStayAsTheyShallBe) {
    fake_device &board = line->devices.at(relays);
    events();
    cbus_drive_output(relays, 9, 1);
    line->pass(10);
    // Output 9 is bit 9, 1 << 9 = 0x200, so it travels in the second byte of the order.
    EXPECT_EQ(board.outputs, 0x200);
    EXPECT_THAT(events(), ElementsAre("1,160,9,1"));
    cbus_drive_output(relays, 9, 1);
    line->pass(10);
    EXPECT_EQ(line->sent.size(), 1u) << "it is on already";

    // An order that got lost on the line.
    board.is_deaf = true;
    // The deaf board doesn't acknowledge, and the unit repeats the order within the 1100 ms that
    // follow.
    cbus_relays_write(relays, 3);
    line->pass(10);
    EXPECT_EQ(board.outputs, 0x200);
    board.is_deaf = false;
    line->pass(1100);
    EXPECT_EQ(board.outputs, 3);

    // Without power all relays open, and the board tells when it is back.
    board.outputs = 0;
    frame status{7, relays, 0, 0, 0};
    status.resize(41);
    status[5] = 0x44;
    status[39] = 2;
    line->put(status);
    line->pass(10);
    EXPECT_EQ(board.outputs, 3);
    EXPECT_EQ(cbus_relay_state_get(relays, 1), 1);
    // Leaves the relays open, as the test of the links compares the whole word.
    cbus_relays_write(relays, 0);
    line->pass(10);
}

TEST_F(Cbus, TonesHaveTheirLoudness) {
    static std::pair<int, int> played;
    hw_config.front_end = "mt9d131"; // has no panel board: its own sound plays them
    alarm_calls.play_tone = [](int tone, int level) {
        played = {tone, level};
        return 0;
    };
    // For the panel's sound the bit is the tone and the state its loudness, so 20 must arrive as
    // it is and not be reduced to 1.
    cbus_drive_output(PANEL_AUDIO, 4, 20);
    EXPECT_EQ(played, std::pair(4, 20));
}

TEST_F(Cbus, NothingIsSentToWhatIsntThere) {
    // Nothing is known of 161, so the order isn't sent; the unit asks for its status instead,
    // which is the only frame.
    EXPECT_EQ(cbus_relays_write(161, 5), 0);
    line->pass(10);
    EXPECT_THAT(line->sent, ElementsAre(frame{0x86, unit, 0, 161, 0}));
    line->sent.clear();
    // Programs name whatever they like.
    for (const int device : {-1, 0, 255, 256, 1000, 1016, 100000, +relays})
        for (const int bit : {-1, 16, 70}) {
            cbus_drive_output(device, bit, 1);
            cbus_input_latch_clear(device, bit);
            EXPECT_EQ(cbus_sense_input(device, bit), 0);
            EXPECT_EQ(cbus_relay_state_get(device, bit), 0);
            // A link is refused for a bad end on either side, the output here and the source in
            // the next line.
            EXPECT_EQ(cbus_link_set(device, bit, inputs, 0, 0), -1);
            EXPECT_EQ(cbus_link_set(relays, 0, device, bit, 0), -1);
        }
    line->pass(10);
    EXPECT_THAT(line->sent, IsEmpty());
}

TEST_F(Cbus, ADeadBoardIsReportedAndComesBack) {
    static std::vector<std::string> told;
    cbus_device_change_register([](int device, int, const cbus_device_change *change) {
        told.push_back(std::to_string(device) + (change->state != 0 ? " there" : " gone"));
    });
    // Takes the board off the line but keeps its data, so that the same one can come back.
    const fake_device board = line->devices.extract(inputs).mapped();
    // Long enough for the unit to notice the silence and report the board as gone, once.
    line->pass(150'000);
    EXPECT_THAT(told, ElementsAre("96 gone"));
    EXPECT_EQ(cbus_device_status_get(inputs), 0);
    EXPECT_NE(cbus_sense_input(inputs, 5), 0) << "a cut line is an alarm";

    line->devices.insert({inputs, board});
    line->pass(60'000);
    EXPECT_THAT(told, ElementsAre("96 gone", "96 there"));
    EXPECT_EQ(cbus_sense_input(inputs, 5), 0);
}

TEST_F(Cbus, ADeviceIsAskedAtOnce) {
    int found = -1;
    line->devices[170] = {144, 0x40};
    // The check waits for an answer that arrives only while this thread drives the line, so it
    // can't be called directly.
    in_task([&] { found = cbus_device_check(170); });
    line->pass(100);
    EXPECT_EQ(found, 1);
    line->devices.erase(170);
    in_task([&] { found = cbus_device_check(170); });
    // found is still 1 from before, so the 0 also shows that the check ended within 900 ms. It has
    // to, as the task writes into a local variable.
    line->pass(900);
    EXPECT_EQ(found, 0) << "though it was there before";
    // A unit like this one has its type before the end of its status.
    frame status{7, 20, 0, unit, 0};
    status.resize(41);
    status[5 + 32] = 39;
    line->put(status);
    EXPECT_EQ(cbus_device_status_get(20), 1);
    line->put(frame{7, 21, 0, unit, 0, 9});
    EXPECT_EQ(cbus_device_status_get(21), 0) << "a status without a type";
}

TEST_F(Cbus, OutputsFollowInputs) {
    fake_device &board = line->devices.at(relays);
    EXPECT_EQ(cbus_connect(inputs, 0, relays, 4, 0), 0);
    EXPECT_EQ(cbus_connect(inputs, 0, relays, 5, 1), 0);
    EXPECT_EQ(cbus_connect(230, 1, relays, 6, 0), 0);
    line->pass(10);
    // Input 0 is closed, hence inactive: relay 4 follows it and is off, relay 5 takes the opposite
    // and is on, 1 << 5 = 0x20.
    EXPECT_EQ(board.outputs, 0x20);
    line->put(frame{5, inputs, 0, 0, 0, 0xfe, 0xff});
    cbus_drive_output(230, 1, 1);
    EXPECT_EQ(cbus_input_latch_clear(230, 1), 1);
    line->pass(1100);
    // Opening input 0 swaps relays 4 and 5, and virtual device 230 switches relay 6 on: 0x10 +
    // 0x40 = 0x50.
    EXPECT_EQ(board.outputs, 0x50);
    for (const int bit : {4, 5, 6}) EXPECT_EQ(cbus_disconnect(relays, bit), 0);
    line->put(frame{5, inputs, 0, 0, 0, 0xff, 0xff});
    line->pass(1100);
    // With the links still in place, closing input 0 would have given 0x60.
    EXPECT_EQ(board.outputs, 0x50);
    cbus_relays_write(relays, 0);
    line->pass(10);
}

TEST_F(Cbus, EachOfSixteenPulsesEnds) {
    const auto outputs = [] { return cbus_inputs_get(PANEL_VIRTUAL); };
    for (int bit = 0; bit < 16; ++bit)
        EXPECT_EQ(cbus_drive_pulse(PANEL_VIRTUAL, bit, 1, bit == 3 ? 900 : 500), 1);
    // Replaces the pulse of 500 ms that is running on this bit, so nothing switches it off any
    // more.
    EXPECT_EQ(cbus_drive_pulse(PANEL_VIRTUAL, 4, 1, 0), 0) << "it stays";
    EXPECT_EQ(outputs(), 0xffff);
    line->pass(490);
    EXPECT_EQ(outputs(), 0xffff);
    line->pass(30);
    // After 520 ms the short pulses are over; bit 3 with its 900 ms and bit 4 without an end
    // remain, 0x08 + 0x10.
    EXPECT_EQ(outputs(), 0x18);
    EXPECT_EQ(cbus_drive_pulse(PANEL_VIRTUAL, 3, 1, 900), 1) << "begins anew";
    line->pass(800);
    // The second pulse began at 520 ms and ends at 1420. Now it is 1320, past the 900 at which the
    // first would have ended.
    EXPECT_EQ(outputs(), 0x18);
    line->pass(120);
    EXPECT_EQ(outputs(), 0x10);
    EXPECT_EQ(cbus_drive_pulse(relays, 1, 1, 10), -1);
    EXPECT_EQ(cbus_drive_pulse(PANEL_VIRTUAL, 16, 1, 10), -1);
}

TEST_F(Cbus, WhatPassedCanBeReadLater) {
    memfs::mount("/hdd0");
    line->ask({0x88, 50, 0, unit, 0, 1});
    ASSERT_EQ(cbus_log_to_file("/hdd0/bus.txt"), 0);
    const std::string text = fs_read_text("/hdd0/bus.txt").value_or("");
    // 0x88 is shown as type 8 that wants an answer, with its payload 01, and 0x40 as type 0 with
    // the mark. The answer has to be the last line of the log.
    EXPECT_THAT(text, testing::ContainsRegex("<  50.0 ->  16.0 Device Mode  * REQACK 01\n.*"
                                             ">  16.0 ->  50.0 NULL  * ACK\n$"));
    EXPECT_EQ(cbus_log_to_file("/nowhere/bus.txt"), -1);
}

TEST_F(Cbus, KeysComeFromTheAttachedKeyboard) {
    const int keys = posix::open("/tool/pipe/tlm", posix::RDONLY);
    const frame press{0x82, 33, 0, unit, 0, '*', '2', '0', '1', '~', 7};
    // Nobody is attached yet, so the keys are refused, and the pipe gets nothing from this first
    // press.
    EXPECT_THAT(line->ask(press), Contains(frame{0x41, unit, 0, 33, 0, 3}));
    EXPECT_THAT(line->ask({0x90, 33, 0, unit, 0}), ElementsAre(frame{0x51, unit, 0, 33, 0}));
    EXPECT_THAT(line->ask({0x90, 34, 0, unit, 0}), ElementsAre(frame{0x41, unit, 0, 34, 0, 3}));
    EXPECT_THAT(line->ask(press), ElementsAre(frame{0x40, unit, 0, 33, 0}));
    // Zeroed, and read one byte short, so the text has its end in any case.
    std::array<char, 100> lines{};
    posix::read(keys, lines.data(), lines.size() - 1);
    // One line for each key, beginning with its character code: 42 is the asterisk and 126 the
    // tilde. The final 7 brings no line.
    EXPECT_STREQ(lines.data(), "42,0,0,-1\n50,0,0,-1\n48,0,0,-1\n49,0,0,-1\n126,0,0,-1\n");
    // What it moves stops when it leaves.
    line->ask({0x92, 33, 0, unit, 0});
    EXPECT_THAT(line->ask({0x90, 34, 0, unit, 0}), ElementsAre(frame{0x51, unit, 0, 34, 0}));
    line->ask({0x82, 34, 0, unit, 0, '5'});
    lines = {};
    posix::read(keys, lines.data(), lines.size() - 1);
    // 53 is the 5 that was pressed; the line before it comes from the change of keyboards.
    EXPECT_STREQ(lines.data(), "4,0,0,-1\n53,0,0,-1\n");
    posix::close(keys);
}

TEST_F(Cbus, RelaysOfOtherRecordersAreLeftAlone) {
    fake_device &board = line->devices[161];
    // The last number is what the relays are set to before the unit first hears of the board.
    board = {2, 0x44, 0xffff, 5};
    in_task([] { cbus_device_check(161); });
    line->pass(100);
    EXPECT_EQ(board.outputs, 0) << "closed since before the start";
    // Stands for relays that somebody else has closed. Asking for the status must not make the
    // unit write its own word over them.
    board.outputs = 5;
    line->pass(130'000); // it is asked for signs of life
    EXPECT_EQ(board.outputs, 5);
}

} // namespace
