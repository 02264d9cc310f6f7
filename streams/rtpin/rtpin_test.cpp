/*
 * Feeds receivers with packets, partly from the sender's own packetiser and partly built by hand,
 * and compares the pictures that come out with those that went in. The tests cover lost and
 * repeated packets, what may be shown after a loss, parameter sets from elsewhere, packed units,
 * rebuilt JPEG headers and random bytes. Results arrive through the callback while packet() runs,
 * so what it refers to is declared before the receiver.
 */
#include "streams/rtpin/rtpin.h"

#include "pictures/jfif/jfif.h"
#include "streams/rtp/packets.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

namespace {

using data = std::vector<std::uint8_t>;

// 640 x 480
const data parameters = {0,    0,    0,    1, 0x67, 0x42, 0xC0, 0x1E, 0xDA, 0x02, 0x80,
                         0xF6, 0x84, 0x80, 0, 0,    0,    1,    0x68, 0xCE, 0x3C, 0x80};

// Its number stands in every byte, so that a torn one shows.
data picture(int number, bool is_key, bool with_parameters = true) {
    data made = is_key && with_parameters ? parameters : data{};
    // 0x65 heads a key slice, 0x41 another one to which later pictures refer.
    made.insert(made.end(), {0, 0, 0, 1, static_cast<std::uint8_t>(is_key ? 0x65 : 0x41),
                             static_cast<std::uint8_t>(is_key ? 0x88 : 0xC0)});
    // The values go from 1 to 250. As none is 0, no start code can appear within the data.
    made.insert(made.end(), 5000, static_cast<std::uint8_t>(number % 250 + 1));
    return made;
}

// Pictures are 40 ms apart, and a packet carries the time in steps of 1/90 ms. Number 3 is sent at
// 120 ms with timestamp 10800, from which the test gets back 10800 / 90 / 40 = 3. Head and payload
// arrive apart and are joined to one packet, as a socket would deliver them.
std::vector<data> packets_of(rtp_packetiser &sender, const data &picture, int number) {
    std::vector<data> packets;
    sender.send(picture, static_cast<std::uint32_t>(number * 40), 0, 0,
                [&](std::span<const std::uint8_t> head, std::span<const std::uint8_t> payload) {
                    packets.emplace_back(head.begin(), head.end());
                    packets.back().insert(packets.back().end(), payload.begin(), payload.end());
                    return true;
                });
    return packets;
}

// Every twentieth packet is lost, some come late or twice; a key picture comes every ten.
TEST(RtpReceiver, NoTornPictureHoweverBadTheLine) {
    std::vector<data> sent;
    int shown = 0, last = -1;
    bool has_gap = true;
    rtp_receiver receiver({}, [&](const rtp_picture &got) {
        const int number = static_cast<int>(got.timestamp / 90 / 40);
        ++shown;
        EXPECT_EQ(data(got.data.begin(), got.data.end()), sent[static_cast<std::size_t>(number)]);
        EXPECT_EQ(got.width, 640);
        // A picture that isn't a key one may be shown only if the one right before it was shown
        // too.
        EXPECT_TRUE(got.is_key || number == last + 1) << number << " follows " << last;
        last = number;
        has_gap = false;
    });
    rtp_packetiser sender(rtp_codec::h264, 77);
    // A fixed seed, so each run loses the same packets.
    std::mt19937 random(3);
    constexpr int pictures = 2000;
    for (int number = 0; number < pictures; ++number) {
        // Stored before its packets go out, because the callback looks it up while they are
        // received.
        sent.push_back(picture(number, number % 10 == 0));
        for (const data &each : packets_of(sender, sent.back(), number)) {
            if (random() % 20 == 0) continue;
            receiver.packet(each);
            // The copy comes directly behind its original, which is what the receiver counts as a
            // duplicate; any older packet counts as out of order.
            if (random() % 50 == 0) receiver.packet(each);
        }
    }
    EXPECT_FALSE(has_gap);
    EXPECT_GT(shown, pictures / 10);
    EXPECT_GT(receiver.counts().lost, 100U);
    EXPECT_GT(receiver.counts().duplicate, 10U);
}

// Each letter is a picture of three slices: "I" a key picture, "i" one of an open group, to which
// the "B" behind it belong only in part. Of those with a "*" the second slice is lost.
TEST(RtpReceiver, OnlyWhatRefersToALostPictureIsLeftOut) {
    // In "IP*BiBBPBI" the lost P makes the receiver wait, so the B behind it is dropped. It begins
    // again with "i", leaves out the two B that lean on what was before, and goes on with the P:
    // "IiPBI". In "IPB*PBI" the lost B alone costs the next P and B, as this camera's pictures may
    // not go on after it.
    const struct {
        const char *sent, *shown;
        bool goes_on_after_lost_b;
    } cases[] = {
        {"PBIPBP", "IPBP", true},      {"IPB*PBP", "IPPBP", true}, {"IPB*PBI", "IPI", false},
        {"IP*PBIP", "IIP", true},      {"I*PPI", "I", true},       {"IPiBBPBI", "IPiBBPBI", true},
        {"IP*BiBBPBI", "IiPBI", true},
    };
    for (const auto &each : cases) {
        std::string shown;
        // The slices below bring no parameter sets. Without these the size would stay unknown and
        // no picture would be shown.
        rtp_receiver receiver(
            {.begin = parameters, .goes_on_after_lost_b = each.goes_on_after_lost_b},
            [&shown](const rtp_picture &got) {
                // Each slice ends with its letter, so the last byte names the picture.
                shown += static_cast<char>(got.data.back());
                EXPECT_EQ(got.is_key, shown.back() == 'I' || shown.back() == 'i');
            });
        std::uint8_t sequence = 0, time = 0;
        const auto send = [&](bool is_last, data unit) {
            data packet = {0x80, static_cast<std::uint8_t>(is_last ? 0x80 | 97 : 97),
                           0,    ++sequence,
                           0,    0,
                           0,    time,
                           0,    0,
                           0,    1};
            packet.insert(packet.end(), unit.begin(), unit.end());
            receiver.packet(packet);
        };
        for (const char *at = each.sent; *at != 0; ++at) {
            // The star was dealt with at the letter before it.
            if (*at == '*') continue;
            ++time;
            const auto letter = static_cast<std::uint8_t>(*at);
            // 0x01 has no reference bits: nobody needs a B, and so its loss can be passed over.
            const std::uint8_t head = *at == 'I' ? 0x65 : *at == 'B' ? 0x01 : 0x41;
            // The bits after the leading 1 give the kind of slice: 010 in 0xA0 is 1, a B; 1 in
            // 0xC0 is 0, a P; 011 in 0xB0 is 2, made of itself alone.
            const std::uint8_t kind = *at == 'B' ? 0xA0 : *at == 'P' ? 0xC0 : 0xB0;
            if (*at == 'i') send(false, {0x06, 6, 1, 0x84, 0x80}); // receivers may begin here
            send(false, {head, kind, letter});
            if (at[1] == '*')
                ++sequence;
            else
                send(false, {head, 0x40, letter});
            // This and the second slice begin with a 0 bit, as they don't start at the picture's
            // first block. The receiver judges the picture by its first slice only.
            send(true, {head, 0x41, letter});
        }
        EXPECT_EQ(shown, each.shown) << each.sent;
    }
}

TEST(RtpReceiver, TakesPicturesAsCamerasSendThem) {
    data got;
    int count = 0;
    const auto take = [&](const rtp_picture &each) {
        got.assign(each.data.begin(), each.data.end());
        ++count;
    };
    // The parameter sets were only told beforehand.
    rtp_receiver told({.begin = rtp_begin_of(rtp_payload::h264, "Z0LAHtoCgPaEgA==,aM48gA==")},
                      take);
    rtp_packetiser sender(rtp_codec::h264, 5);
    // The packets carry the slice alone, yet the result must have the sets in front, put there
    // from what was told.
    for (const data &each : packets_of(sender, picture(1, true, false), 1)) told.packet(each);
    EXPECT_EQ(got, picture(1, true));

    // Several units in one packet, with an extension, a list of sources and padding around them.
    rtp_receiver plain({}, take);
    // 0xB1 is version 2 with padding, an extension and one further source. The payload begins at
    // 12 + 4 + 4 + 4 = 24, where 0x78 announces several units in one packet.
    data packet = {0xB1, 0x80 | 97, 0, 9, 0, 0, 0, 1, 0, 0, 0, 8,   1,
                   2,    3,         4, 0, 0, 0, 1, 9, 9, 9, 9, 0x78};
    for (const data &unit : {data(parameters.begin() + 4, parameters.begin() + 14),
                             data{0x68, 0xCE}, data{0x65, 0x88, 7}}) {
        // Each unit has its length in two bytes before it and no start code; the receiver adds
        // that.
        packet.insert(packet.end(), {0, static_cast<std::uint8_t>(unit.size())});
        packet.insert(packet.end(), unit.begin(), unit.end());
    }
    // Three bytes of padding, the last of which tells their number. If they were left in, they
    // would be read as another unit.
    packet.insert(packet.end(), {0, 0, 3});
    plain.packet(packet);
    // Both receivers share the callback, so this is one picture from each.
    EXPECT_EQ(count, 2);
    EXPECT_EQ(data(got.end() - 7, got.end()), (data{0, 0, 0, 1, 0x65, 0x88, 7}));

    // Reading stops at the "x", which has no second digit.
    EXPECT_EQ(rtp_begin_of(rtp_payload::mpeg4, "000001B0x"), (data{0, 0, 1, 0xB0}));
}

// A file of another coder, cut as cameras cut theirs, is the same picture again.
TEST(RtpReceiver, JpegPicturesGetTheirHeadersBack) {
    const auto file = jfif_paint(320, 240, [](int x, int y) {
        return jfif_colour{static_cast<std::uint8_t>(x), static_cast<std::uint8_t>(y), 90};
    });
    pic_struct picture;
    jfif_details details;
    // The position behind the headers; only what follows it is sent.
    const int begin = parse_jfif_header_ext(file, &picture, &details, false);
    ASSERT_GT(begin, 0);
    data got;
    rtp_receiver receiver({.codec = rtp_payload::jpeg, .payload_type = 26},
                          [&got](const rtp_picture &each) {
                              got.assign(each.data.begin(), each.data.end());
                              EXPECT_EQ(each.width, 320);
                          });
    const auto coded = std::span(file).subspan(static_cast<std::size_t>(begin));
    std::uint8_t sequence = 0;
    for (std::size_t at = 0; at < coded.size(); at += 1000) {
        const auto part = coded.subspan(at, std::min<std::size_t>(1000, coded.size() - at));
        // Behind the 12 bytes of RTP come a 0, the offset in three bytes, the type, the quality
        // and the sides in blocks of 8: 40 and 30 are 320 x 240. Offset 2000 is written as 0, 7,
        // 208.
        data packet = {0x80,
                       static_cast<std::uint8_t>(at + part.size() == coded.size() ? 0x80 | 26 : 26),
                       0,
                       sequence++,
                       0,
                       0,
                       0,
                       9,
                       0,
                       0,
                       0,
                       1,
                       0,
                       static_cast<std::uint8_t>(at >> 16),
                       static_cast<std::uint8_t>(at >> 8),
                       static_cast<std::uint8_t>(at),
                       static_cast<std::uint8_t>(picture.vid_format == PIC_MODE_JPEG_411 ? 1 : 0),
                       255,
                       40,
                       30};
        // A quality of 255 promises tables, and these stand in the first packet only: 128 bytes,
        // 64 for each of the two.
        if (at == 0) {
            packet.insert(packet.end(), {0, 0, 0, 128});
            packet.insert(packet.end(), details.luminance.begin(), details.luminance.end());
            packet.insert(packet.end(), details.chrominance.begin(), details.chrominance.end());
        }
        packet.insert(packet.end(), part.begin(), part.end());
        receiver.packet(packet);
    }
    pic_struct again;
    jfif_details told;
    const int data_begin = parse_jfif_header_ext(got, &again, &told, false);
    ASSERT_GT(data_begin, 0);
    // The coded data runs to the end of the file, so this also shows that no second end mark was
    // added.
    EXPECT_TRUE(
        std::ranges::equal(std::span(got).subspan(static_cast<std::size_t>(data_begin)), coded));
    EXPECT_TRUE(std::ranges::equal(told.luminance, details.luminance));
    EXPECT_EQ(again.vid_format, picture.vid_format);
}

// There is no expectation here: the test fails only by a crash or by what a memory checker
// reports.
TEST(RtpReceiver, HostilePacketsStayWithinTheirBounds) {
    std::mt19937 random(11);
    for (const rtp_payload codec : {rtp_payload::h264, rtp_payload::mpeg4, rtp_payload::jpeg}) {
        rtp_receiver receiver({.codec = codec}, [](const rtp_picture &) {});
        for (int i = 0; i < 100'000; ++i) {
            data packet(random() % 60);
            for (std::uint8_t &each : packet) each = static_cast<std::uint8_t>(random());
            // Random heads would mostly be dropped at once. Version, type and source are put right
            // so that the payloads reach the codecs, while the bits for padding, extension and
            // sources stay random. Packets of up to 12 bytes are left as they are and try the
            // first checks.
            if (packet.size() > 12) {
                packet[0] = static_cast<std::uint8_t>(0x80 | (packet[0] & 0x3f));
                packet[1] = static_cast<std::uint8_t>((packet[1] & 0x80) | 97);
                std::fill(packet.begin() + 8, packet.begin() + 12, std::uint8_t{1});
            }
            receiver.packet(packet);
        }
    }
}

} // namespace
