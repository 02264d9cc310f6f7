/*
 * Checks the index code with records and entries built in memory. Picture records are examined,
 * turned into entries, stored and loaded again, so that both directions of the latest layout have
 * to agree. Other tests set bytes at fixed places to imitate older layouts, insert entries out of
 * time order, and cut records one byte short.
 */
#include "store/index/index.h"

#include "runtime/bytes/bytes.h"

#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace {

// The comment's length is set here, whatever the caller gave. Behind the comment come
// `header.size` zero bytes in place of an image.
std::vector<std::uint8_t> picture(const std::string &comment, pic_struct header = {}) {
    header.version = PIC_VERSION;
    header.comment_length = static_cast<std::int32_t>(comment.size());
    std::vector<std::uint8_t> made(pic_header_size);
    pic_header_store(std::span<std::uint8_t>(made).first<pic_header_size>(), header);
    made.insert(made.end(), comment.begin(), comment.end());
    made.resize(made.size() + static_cast<std::size_t>(header.size));
    return made;
}

TEST(Index, KeepsWhatAPictureSays) {
    std::string comment = "Actmask:0x0001,0x00A0";
    // Groups 2 to 15 complete the sixteen, since a line with fewer is ignored as a whole.
    for (int group = 2; group < 16; ++group) comment += ",0x0000";
    comment += "\r\nFrameNum: 123456789\r\n";
    pic_struct header{};
    header.camera = 3;
    header.vid_format = PIC_MODE_H264_I;
    header.size = 100;
    header.time = 5000;
    // More than a second: the entry keeps the 234, and its seconds stay 5000.
    header.milliseconds = 61'234;
    // In the entry these three move up: 0x20 to 0x100, 0x100 to 0x800 and 0x800 to 0x10000.
    header.flags = 0x20 | 0x100 | 0x800;
    std::strcpy(header.alarm_text, "door");
    const auto bytes = picture(comment, header);
    const auto info = record_examine(bytes);
    ASSERT_TRUE(info);
    std::array<std::uint8_t, idx_stored_size> stored{};
    idx_store(idx_make(*info, bytes, 777), stored.data());
    const idx_entry entry = idx_init(IDX_IN_ORDER)->load(stored.data());
    EXPECT_EQ(entry.offset, 777U);
    EXPECT_EQ(entry.length, bytes.size());
    // The header counts cameras from 1, the entry from 0.
    EXPECT_EQ(entry.camera, 2U);
    EXPECT_EQ(entry.seconds, 5000U);
    EXPECT_EQ(entry.milliseconds, 234);
    EXPECT_EQ(entry.flags, IDX_ALARM | IDX_I_FRAME | 0x100U | 0x800U | 0x10000U);
    EXPECT_EQ(entry.activity[0], 0x0001);
    EXPECT_EQ(entry.activity[1], 0x00A0);
    EXPECT_EQ(entry.frame, 123'456'789U);
}

TEST(Index, KeepsTheOrderOfTime) {
    std::vector<idx_entry> index;
    std::uint32_t offset = 0;
    // The offsets number the entries as they come, so the three of second 7 must stay in the order
    // 1, 2, 5.
    for (const std::uint32_t seconds : {5, 7, 7, 6, 4, 7})
        idx_insert(index, {.offset = offset++, .seconds = seconds});
    std::vector<std::uint32_t> order;
    for (const idx_entry &each : index) order.push_back(each.offset);
    EXPECT_EQ(order, (std::vector<std::uint32_t>{4, 0, 3, 1, 2, 5}));
}

TEST(Index, ReadsOlderEntries) {
    std::array<std::uint8_t, 64> stored{};
    bytes::store_le32(&stored[0], 512);
    bytes::store_le32(&stored[8], 1000);
    bytes::store_le16(&stored[12], 250);
    bytes::store_le16(&stored[14], 4);
    bytes::store_le16(&stored[16], 1);
    EXPECT_EQ(idx_init(IDXDEC)->load(stored.data()).camera, 0x104U);
    // Camera 5 in six bits, then two bits that become 0x200, and the low eight flags in the upper
    // byte.
    bytes::store_le16(&stored[14], 5 | 2 << 6 | 0x41 << 8);
    bytes::store_le32(&stored[52], 99);
    const idx_entry entry = idx_init(IDXACT2)->load(stored.data());
    EXPECT_EQ(entry.camera, 5U);
    EXPECT_EQ(entry.flags, 0x200U | IDX_MPEG4_P | IDX_ALARM);
    EXPECT_EQ(entry.frame, 99U);
    EXPECT_EQ(idx_init(0), nullptr);
    EXPECT_EQ(idx_init(6), nullptr);
}

// The rules by which a record's end is found.
TEST(Records, TellTheirLength) {
    struct sample {
        const char *what;
        std::uint32_t flags;
        std::size_t word_at; // of an appended block's length; 0: none
        std::uint32_t word;
        std::uint32_t length;
    };
    // The two length words count differently: the appended block's 40 leaves out its own four
    // bytes, the masks' 60 includes them, so the third record ends at 1228.
    constexpr sample samples[]{
        {"plain", 0, 0, 0, 1168},
        {"with an appended block", 0x10, 168 + 1056, 40, 168 + 1056 + 4 + 40},
        {"with masks", 0x10000, 168 + 1000, 60, 168 + 1000 + 60},
    };
    for (const sample &each : samples) {
        SCOPED_TRACE(each.what);
        pic_struct header{};
        header.camera = 1;
        header.size = 1000;
        header.flags = each.flags;
        auto bytes = picture("", header);
        // Longer than the samples, so the length must come from the record itself and not from the
        // buffer.
        bytes.resize(1400);
        if (each.word_at != 0) bytes::store_le32(&bytes[each.word_at], each.word);
        const auto info = record_examine(bytes);
        ASSERT_TRUE(info);
        EXPECT_EQ(info->length, each.length);
        EXPECT_FALSE(record_examine(std::span(bytes).first(each.length - 1)));
    }
}

} // namespace
