#include "streams/rtp/packets.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

struct received {
    std::vector<std::vector<std::uint8_t>> units;
    std::vector<bool> marks;
    std::vector<std::uint16_t> sequence;
    std::size_t largest = 0;
};

// What a receiver makes of the packets.
received take(rtp_packetiser &packets, const std::vector<std::uint8_t> &picture) {
    received found;
    packets.send(picture, 1000, 352, 288,
                 [&](std::span<const std::uint8_t> head, std::span<const std::uint8_t> payload) {
                     found.marks.push_back((head[1] & 0x80) != 0);
                     found.sequence.push_back(static_cast<std::uint16_t>(head[2] << 8 | head[3]));
                     found.largest = std::max(found.largest, head.size() + payload.size());
                     if (head.size() == 12) found.units.emplace_back();
                     if (head.size() == 14 && (head[13] & 0x80) != 0)
                         found.units.push_back(
                             {static_cast<std::uint8_t>((head[12] & 0xe0) | (head[13] & 0x1f))});
                     found.units.back().insert(found.units.back().end(), payload.begin(),
                                               payload.end());
                     return true;
                 });
    return found;
}

TEST(RtpPackets, UnitsArriveWhole) {
    const std::vector<std::uint8_t> parameters = {0x67, 66, 0, 30}, more = {0x68, 1};
    for (const std::size_t size : {10, 1460, 1461, 1459 + 1458, 5000}) {
        std::vector<std::uint8_t> slice(size, 7);
        slice[0] = 0x65;
        std::vector<std::uint8_t> picture;
        for (const auto &unit : {parameters, more, slice}) {
            picture.insert(picture.end(), {0, 0, 0, 1});
            picture.insert(picture.end(), unit.begin(), unit.end());
        }
        rtp_packetiser packets(rtp_codec::h264, 5);
        const received found = take(packets, picture);
        ASSERT_EQ(found.units.size(), 3U) << size;
        EXPECT_EQ(found.units[0], parameters);
        EXPECT_EQ(found.units[2], slice);
        EXPECT_LE(found.largest, 1472U);
        for (std::size_t i = 0; i < found.marks.size(); ++i) {
            EXPECT_EQ(found.marks[i], i + 1 == found.marks.size()) << "the last one has the mark";
            EXPECT_EQ(found.sequence[i], static_cast<std::uint16_t>(found.sequence[0] + i));
        }
    }
    rtp_packetiser packets(rtp_codec::h264, 5);
    EXPECT_TRUE(take(packets, {}).units.empty());
    EXPECT_TRUE(take(packets, {0, 0, 1}).units.empty());
}

} // namespace
