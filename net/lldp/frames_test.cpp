#include "net/lldp/frames.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using bytes_of_frame = std::vector<std::uint8_t>;

bytes_of_frame from(std::uint8_t machine, int seconds = 120) {
    return lldp::make_frame(
        {{2, 0, 0, 0, 0, machine}, "eth0", "switch", "Switch 1.0", {10, 0, 0, 1}, seconds});
}

TEST(Lldp, NeighboursStayAsLongAsTheySay) {
    lldp::neighbours known;
    known.hear(from(1), 1000);
    ASSERT_EQ(known.port.neighbours.size(), 1U);
    const lldp_neighbour first = known.port.neighbours[0];
    EXPECT_EQ(lldp::chassis_text(first), "02:00:00:00:00:01");
    EXPECT_EQ(lldp::port_text(first), "eth0");
    EXPECT_EQ(first.system_name, "switch");
    EXPECT_EQ(first.system_description, "Switch 1.0");
    EXPECT_EQ(first.capabilities, 0x80);
    ASSERT_EQ(first.addresses.size(), 1U);
    EXPECT_EQ(lldp::address_text(first.addresses[0]), "10.0.0.1");

    known.hear(from(2), 2000);
    known.hear(from(1), 100'000); // the same once more
    EXPECT_EQ(known.port.neighbours[0], first);
    known.forget_old(122'000);
    ASSERT_EQ(known.port.neighbours.size(), 1U);
    EXPECT_EQ(known.port.neighbours[0], first);
    EXPECT_EQ(known.totals.ageouts, 1U);
    known.hear(from(1, 0), 130'000); // takes its leave
    EXPECT_TRUE(known.port.neighbours.empty());
    EXPECT_EQ(known.totals.deletes, 2U);
}

TEST(Lldp, NobodyFillsTheMemoryWithNeighbours) {
    lldp::neighbours known;
    for (int i = 0; i < 250; ++i) known.hear(from(static_cast<std::uint8_t>(i)), 0);
    EXPECT_EQ(known.port.neighbours.size(), 100U);
    EXPECT_EQ(known.totals.drops, 150U);
}

// Every frame that is cut or has a wrong byte is refused or read, but never read beyond its end.
TEST(Lldp, BrokenFrames) {
    lldp::neighbours known;
    const bytes_of_frame whole = from(1);
    for (std::size_t i = 0; i < whole.size(); ++i) {
        known.hear(bytes_of_frame(whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(i)),
                   0);
        for (const int wrong : {0x00, 0x01, 0x7f, 0xff}) {
            bytes_of_frame changed = whole;
            changed[i] = static_cast<std::uint8_t>(wrong);
            known.hear(changed, 0);
        }
    }
    EXPECT_GT(known.port.frames_bad, whole.size());
    EXPECT_EQ(lldp::printable("a\x1b[2J\xc2\x9b\r\n"), "a.[2J....");
}

} // namespace
