/*
 * Runs the card manager against a simulated host whose `between` hook sits between the manager and
 * the card and can replace, spoil or translate answers. The first part inserts one card for each
 * row of a table and checks the log and whether a usable disk appears. The second follows cards in
 * use: retried, sharing a bus, exchanged and losing their state. The simulated clock moves only as
 * far as a test needs, so the manager's pauses are part of what is checked.
 */
#include "fs/devices/devices.h"
#include "fs/testing/card_host.h"
#include "tests/support/in_task.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::HasSubstr;
using namespace sdcard;

// ---------------------------------------------------------------- all kinds of cards

// A card that answers the `count` first questions of that kind in its own way.
auto first(int count, unsigned index, std::function<void(mmc_command &)> answer) {
    // The card doesn't see a command answered here. With a count of 1 the first such command gets
    // the made-up answer and the second reaches the card.
    return [=](mmc_command &command, const card_host::line &card) mutable {
        if (command.index == index && count > 0 && count-- > 0) return answer(command);
        card(command);
    };
}

// The card heard it, and its answer got lost on the way back.
auto spoiled(int count, unsigned index, int value) {
    return [=](mmc_command &command, const card_host::line &card) mutable {
        // The card acts before the status is changed, so its state moves on although the manager
        // sees a failure. That is the difference from `first`.
        card(command);
        if (command.index == index && count > 0 && count-- > 0) command.status = value;
    };
}

// Leaves the answer at 0. With MMC_DONE that makes a successful reply without content, which the
// table uses to offer address 0.
auto status(int value) {
    return [=](mmc_command &command) { command.status = value; };
}

// An SD card that speaks as an MMC card does.
class mmc_translator {
  public:
    void operator()(mmc_command &command, const card_host::line &card) {
        // send_if_cond and mmc_send_ext_csd are both command 8. Only the second moves data, so the
        // length tells them apart.
        const bool is_question = command.length == 0;
        if (command.index == application_command ||
            (command.index == send_if_cond && is_question) || command.index == stop_transmission) {
            command.status = MMC_NO_ANSWER;
        } else if (command.index == mmc_send_op_cond) {
            // The card behind takes the question for its voltage only after the application
            // prefix, which an MMC host doesn't send.
            mmc_command hello{.index = application_command};
            card(hello);
            command.index = app_send_op_cond;
            card(command);
        } else if (command.index == relative_address) {
            card(command);
            if (command.status != MMC_DONE) return;
            // The manager believes that its own address was accepted, while the SD card has chosen
            // another. Both are kept, already in the upper half, to be exchanged in later
            // commands.
            given_ = command.argument;
            own_ = command.answer;
            // The state starts at bit 9 of a card's status, and identify_mmc_card accepts the
            // address only with this state.
            command.answer = static_cast<std::uint32_t>(card_state::identification) << 9;
        } else if (command.index == mmc_send_ext_csd || command.index == mmc_set_block_count) {
            command.status = MMC_DONE;
            command.moved = command.length;
        } else {
            // Deselecting has no address and passes unchanged.
            if (command.has_address && command.argument == given_) command.argument = own_;
            card(command);
            if (command.index == send_csd) set_field(command.bits, csd_mmc_version, 4);
        }
    }

  private:
    std::uint32_t given_ = 0;
    std::uint32_t own_ = 0;
};

// A row without `card` uses the simulated card as it is. `type` is the device type expected of the
// disk, and the default suits the SD rows.
struct behaviour {
    const char *name;
    std::function<void(mmc_command &, const card_host::line &)> card;
    bool becomes_a_disk;
    const char *logged;
    std::uint32_t host_flags = 0;
    std::uint32_t type = 0x12090107;
};

void PrintTo(const behaviour &each, std::ostream *out) {
    *out << each.name;
}

class Identification : public testing::TestWithParam<behaviour> {};

TEST_P(Identification, EndsWithADiskOrAClearReason) {
    const behaviour &expected = GetParam();
    card_host host(expected.host_flags);
    // Set before the insertion, since identification begins with it.
    if (expected.card) host.between = expected.card;
    host.insert(0);
    EXPECT_THAT(host.log(), HasSubstr(expected.logged));
    dte *disk = fs_device_open(host.device(0).c_str());
    EXPECT_EQ(disk != nullptr, expected.becomes_a_disk);
    if (disk == nullptr) return;
    EXPECT_EQ(disk->info.type, expected.type);
    // Eight blocks of 512 bytes, written from the second block on.
    std::string text(4096, 'x');
    EXPECT_EQ(fs_device_write(disk, 512, text.size(), text.data()), 4096);
    fs_device_close(disk);
}

// The counts are chosen against the manager's limits. One spoiled CSD is read again, two use up
// both attempts of describe_card. A count of 1000 outlasts the 100 tries for an address and the
// roughly 100 questions that fit into four seconds, while 5 are over after some 200 ms.
const behaviour behaviours[] = {
    {"plain", nullptr, true, "High speed modes disabled, using standard speed = 25 MHz"},
    {"plain", nullptr, true, "bus width set at 4 bits"},
    {"one_bit", nullptr, true, "bus width set at 1 bits", MMC_HOST_ONE_BIT},
    {"slow_interface", spoiled(9, app_send_scr, MMC_CRC_ERROR), true,
     "standard speed only interface", MMC_HOST_STANDARD_SPEED},
    {"no_configuration", spoiled(9, app_send_scr, MMC_CRC_ERROR), true,
     "Defaulting to standard speed = 25 MHz"},
    {"slow_to_wake",
     first(5, app_send_op_cond, [](mmc_command &each) { each.answer = op_cond_voltages; }), true,
     "1 SD cards (re)identified"},
    {"never_ready", first(1000, app_send_op_cond, status(MMC_STILL_BUSY)), false,
     "SD card(s) failed to become ready"},
    {"dead", first(1000, application_command, status(MMC_NO_ANSWER)), false,
     "No identification of card 0, powering down"},
    {"old",
     first(1, application_command,
           [](mmc_command &each) {
               each.status = MMC_CARD_ERROR;
               // No other error bit is set, so ask_sd_cards takes it for the leftover complaint
               // and repeats the chain.
               each.answer = illegal_command;
           }),
     true, "1 SD cards (re)identified"},
    {"address_0", first(1, relative_address, status(MMC_DONE)), true, "1 SD cards (re)identified"},
    {"only_address_0", first(1000, relative_address, status(MMC_DONE)), false, "powering down"},
    {"noise", spoiled(1, send_csd, MMC_CRC_ERROR), true, "CRC error reading CSD"},
    {"more_noise", spoiled(2, send_csd, MMC_CRC_ERROR), false, "CRC error reading CSD"},
    {"mmc", mmc_translator(), true, "1 MMC cards (re)identified", 0, 0x14090106},
};
INSTANTIATE_TEST_SUITE_P(Cards, Identification, testing::ValuesIn(behaviours),
                         [](const auto &each) {
                             // Two rows are called "plain", and test names must differ, so the
                             // index goes in front: 0plain, 1plain.
                             return std::to_string(each.index) + each.param.name;
                         });

// ---------------------------------------------------------------- in use

std::string read_start(const std::string &name) {
    std::string text(512, '\0');
    dte *disk = fs_device_open(name.c_str());
    if (disk == nullptr) return "no disk";
    const std::int64_t count = fs_device_read(disk, 0, text.size(), text.data());
    fs_device_close(disk);
    // Text up to the first zero, so a blank card gives an empty string. A failed or short read
    // gives its result as digits, which no expected text equals.
    return count == 512 ? text.substr(0, text.find('\0')) : std::to_string(count);
}

std::int64_t write_start(dte *disk, std::string text) {
    // Fills the text up to one whole block with zeros, at which read_start cuts it off again.
    text.resize(512);
    return fs_device_write(disk, 0, text.size(), text.data());
}

// The application card would be missing until somebody comes.
TEST(Cards, ThatCantBeReadAtFirstAreTriedAgain) {
    card_host host;
    host.between = first(2, read_single, status(MMC_CRC_ERROR));
    host.insert(0);
    EXPECT_EQ(read_start(host.device(0)), "no disk");
    // Ten seconds is the manager's pause before it tries a failing card again; no new event is
    // sent.
    kernel::advance(10'000);
    EXPECT_EQ(read_start(host.device(0)), "");
}

TEST(Cards, ShareABusAndKeepTheirSlots) {
    card_host host;
    host.insert(1);
    dte *second = fs_device_open(host.device(1).c_str());
    ASSERT_NE(second, nullptr);
    EXPECT_EQ(write_start(second, "second"), 512);
    // Identifying the new card resets the one in slot 1 as well. That one has to find its slot
    // again by its CID while its disk is open.
    host.insert(0);
    EXPECT_THAT(host.log(), HasSubstr("2 SD cards (re)identified"));
    dte *one = fs_device_open(host.device(0).c_str());
    ASSERT_NE(one, nullptr);
    EXPECT_EQ(write_start(one, "first"), 512);
    // Each disk reads back its own text, so the addresses weren't swapped between the slots.
    EXPECT_EQ(read_start(host.device(1)), "second");
    EXPECT_EQ(read_start(host.device(0)), "first");
    fs_device_close(one);
    fs_device_close(second);
}

// The disk stays open, as under a mounted volume, while the card is exchanged.
TEST(Cards, AnExchangedOneIsNotWrittenByTheOldOnesUsers) {
    card_host host;
    host.insert(0);
    dte *old = fs_device_open(host.device(0).c_str());
    ASSERT_NE(old, nullptr);
    EXPECT_EQ(write_start(old, "old"), 512);
    host.pull(0);
    EXPECT_EQ(read_start(host.device(0)), "no disk");
    host.insert(0);
    // The old disk's handle has the insertion number from before the removal, so the write is
    // refused although a working card is in the slot.
    EXPECT_LT(write_start(old, "lost"), 0);
    EXPECT_EQ(read_start(host.device(0)), "");
    fs_device_close(old);
    // Closing the last use of the old disk must not take the new card's disk along.
    EXPECT_EQ(read_start(host.device(0)), "");
}

TEST(Cards, ThatLoseTheirStateAreIdentifiedAgain) {
    card_host host;
    host.insert(0);
    dte *disk = fs_device_open(host.device(0).c_str());
    ASSERT_NE(disk, nullptr);
    host.between = first(1, select_card, status(MMC_STATE_LOST));
    std::atomic<std::int64_t> written{0};
    // Runs in its own task because the restart sleeps for more than a second, and time passes only
    // when this test advances it. Hence nothing is written yet at the first check.
    in_task([&] { written = write_start(disk, "whole"); });
    EXPECT_EQ(written, 0);
    kernel::advance(2000);
    EXPECT_EQ(written, 512);
    EXPECT_EQ(read_start(host.device(0)), "whole");

    // Now the state is lost again after the restart. The manager doesn't try a third round, and
    // the failure has to reach the writer.
    host.between = first(1000, select_card, status(MMC_STATE_LOST));
    in_task([&] { written = write_start(disk, "lost"); });
    kernel::advance(15'000);
    EXPECT_LT(written, 0);
    fs_device_close(disk);
}

} // namespace
