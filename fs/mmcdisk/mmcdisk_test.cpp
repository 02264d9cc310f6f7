/*
 * Drives a card's disk through the device table, as its users do, on a host whose cards keep their
 * data in image files. The fixture plugs a card into slot 0 and opens its device; the tests then
 * compare what the calls return with the image, the counters and the log. To make a card fail, a
 * test sets the host's "between", which sees each command before the card does and can pass it on,
 * answer it or change the answer.
 */
#include "fs/devices/devices.h"
#include "fs/qos/qos.h"
#include "fs/testing/card_host.h"

#include <cstring>
#include <fstream>
#include <vector>

#include <gtest/gtest.h>

namespace {

using bytes = std::vector<char>;

// Each block begins with its number.
bytes pattern(std::size_t size) {
    bytes data(size, 'x');
    // What is written is the offset in bytes: 0, 512, 1024 and so on. A block that lands in
    // another's place is noticed by it. The size has to be a multiple of 512.
    for (std::size_t i = 0; i < size; i += 512) std::memcpy(&data[i], &i, sizeof i);
    return data;
}

class MmcDisk : public testing::Test {
  protected:
    void plug(std::uint64_t size) {
        host.insert(0, size);
        disk = fs_device_open(host.device(0).c_str());
        ASSERT_NE(disk, nullptr);
    }
    void TearDown() override {
        // Null when the card couldn't be opened, or when the test has closed it itself.
        if (disk != nullptr) fs_device_close(disk);
    }
    std::int64_t write(std::int64_t offset, const bytes &data) {
        return fs_device_write(disk, offset, data.size(), data.data());
    }
    bytes read(std::int64_t offset, std::size_t count) {
        bytes data(count, 'x');
        const std::int64_t got = fs_device_read(disk, offset, count, data.data());
        // Cut to what was moved: an error gives an empty vector and a short read a short one, so
        // neither equals the expected data.
        data.resize(got < 0 ? 0 : static_cast<std::size_t>(got));
        return data;
    }
    // Goes past the driver to the image, so a wrong address can't hide by being wrong in both the
    // write and the read.
    bytes stored(std::int64_t offset, std::size_t count) {
        bytes data(count);
        std::ifstream(host.image(0), std::ios::binary)
            .seekg(offset)
            .read(data.data(), static_cast<std::streamsize>(count));
        return data;
    }

    card_host host;
    dte *disk = nullptr;
};

constexpr std::int64_t mib = 1024 * 1024;

// Small cards count bytes, large ones blocks; a command names at most 65535 blocks.
TEST_F(MmcDisk, MovesBlocksToTheirPlaceInTheImage) {
    // Two sizes on each side of 2 GiB, where addresses change from bytes to blocks.
    for (const std::int64_t size : {64 * mib, 1500 * mib, 3000 * mib, 16384 * mib}) {
        SCOPED_TRACE(size / mib);
        plug(static_cast<std::uint64_t>(size));
        fs_media_info media;
        ASSERT_EQ(fs_device_ioctl(disk, FS_DEV_MEDIA, &media), 0);
        EXPECT_EQ(media.capacity, size);
        EXPECT_EQ(media.alignment, size == 64 * mib     ? mib / 2
                                   : size <= 8192 * mib ? 4 * mib
                                                        : 8 * mib);
        // 33 MiB are 67584 blocks, more than one command can name, so that transfer has to be
        // split. The small card alone gets it.
        for (const std::size_t length :
             {std::size_t{512}, std::size_t{5 * 512},
              size > 64 * mib ? std::size_t{mib} : std::size_t{33 * mib}}) {
            const bytes data = pattern(length);
            // Each transfer ends with the card's last byte, where the addresses are largest.
            const std::int64_t place = size - static_cast<std::int64_t>(length);
            ASSERT_EQ(write(place, data), data.size());
            EXPECT_TRUE(stored(place, length) == data);
            EXPECT_TRUE(read(place, length) == data);
        }
        // A write across the end is cut to what fits, one that starts at the end moves nothing,
        // and one that doesn't start on a block is an error.
        EXPECT_EQ(write(size - 512, pattern(1024)), 512);
        EXPECT_EQ(write(size, pattern(512)), 0);
        EXPECT_EQ(write(100, pattern(512)), -OS_EINVAL);
        // Without a buffer, zeros are written. The block right after them must still hold its
        // pattern, which shows that the write stopped in time.
        EXPECT_EQ(fs_device_write(disk, size - 20'480, 10'240, nullptr), 10'240);
        EXPECT_TRUE(stored(size - 20'480, 10'240) == bytes(10'240));
        EXPECT_TRUE(stored(size - 10'240, 512) != bytes(512));
        EXPECT_EQ(fs_device_ioctl(disk, FS_DEV_FLUSH), 0);
        fs_device_close(disk);
        // Keeps TearDown from closing it a second time. The slot is then emptied for the next
        // size.
        disk = nullptr;
        host.pull(0);
    }
}

TEST_F(MmcDisk, CountsWhatItMoved) {
    plug(64 * mib);
    write(0, pattern(10'240));
    read(0, 512);
    disk_qos_report report;
    ASSERT_EQ(fs_device_ioctl(disk, FS_DEV_QOS, &report), 0);
    EXPECT_EQ(report.bytes_written, 10'240U);
    // Installing the card read its last block, too. That goes past the counters, so just the 512
    // bytes asked for here are expected.
    EXPECT_EQ(report.bytes_read, 512U);
}

TEST_F(MmcDisk, SaysWhyATransferFailed) {
    plug(64 * mib);
    const struct {
        int status;
        std::uint32_t answer;
        int error;
    } cases[] = {
        {MMC_CARD_ERROR, sdcard::out_of_range, OS_EINVAL},
        {MMC_CARD_ERROR, sdcard::write_protected, OS_EACCES},
        {MMC_CARD_ERROR, sdcard::ecc_failed, OS_EIO},
        {MMC_NO_ANSWER, 0, OS_ENXIO},
        {MMC_STILL_BUSY, 0, OS_EAGAIN},
        {MMC_CRC_ERROR, 0, OS_EIO},
        {MMC_DONE, 0, OS_EIO}, // nothing moved
    };
    for (const auto &each : cases) {
        host.between = [&](mmc_command &command, const card_host::line &card) {
            // Other commands reach the card, so the failure can come from nowhere but the write.
            if (command.index != sdcard::write_multiple) return card(command);
            command.status = each.status;
            command.answer = each.answer;
        };
        EXPECT_EQ(write(0, pattern(1024)), -each.error) << each.status << " " << each.answer;
    }
}

// A silent card is offline until somebody asks and it answers.
TEST_F(MmcDisk, ComesBackOnline) {
    plug(64 * mib);
    host.between = [](mmc_command &command, const card_host::line &) {
        command.status = MMC_NO_ANSWER;
    };
    fs_window window;
    // This is the call that notices the silence and marks the disk offline. The next one is
    // refused because of that mark.
    EXPECT_EQ(fs_device_ioctl(disk, FS_DEV_READY), -OS_ENXIO);
    EXPECT_EQ(fs_device_ioctl(disk, FS_DEV_GET_WINDOW, &window), -OS_ENXIO);
    // The card answers again, but the disk stays offline until the ready call below has asked it.
    host.between = [](mmc_command &command, const card_host::line &card) { card(command); };
    EXPECT_EQ(fs_device_ioctl(disk, FS_DEV_READY), 0);
    EXPECT_EQ(fs_device_ioctl(disk, FS_DEV_GET_WINDOW, &window), 0);
}

TEST_F(MmcDisk, RefusesCardsThatItCannotUse) {
    const struct {
        sdcard::register_field field;
        std::uint32_t value;
        const char *why;
    } cases[] = {
        {sdcard::csd_read_block_length, 8, "block lengths incompatible (read = 256/write = 512)"},
        {sdcard::csd_command_classes, 0x5, "required command set not supported"},
        {sdcard::csd_size, 4095, "READ_SINGLE command failed"}, // smaller than it says
    };
    for (const auto &each : cases) {
        host.between = [&](mmc_command &command, const card_host::line &card) {
            // The card answers first, and its CSD is changed afterwards on the way back.
            card(command);
            if (command.index != sdcard::send_csd) return;
            for (unsigned bit = 0; bit < each.field.width; ++bit) {
                const unsigned place = each.field.low + bit;
                // Bit 0 is the lowest bit of the last byte, so bit 47 is in byte 10, as its
                // highest. The old value is cleared before the new one is set.
                command.bits[15 - place / 8] &= static_cast<std::uint8_t>(~(1U << place % 8));
            }
            sdcard::set_field(command.bits, each.field, each.value);
        };
        host.insert(0, 1 * mib);
        // The wrong block length leaves a device that can't be opened, and the other two leave
        // none. Both look the same here, so the log has to tell the reason.
        EXPECT_EQ(fs_device_open(host.device(0).c_str()), nullptr);
        EXPECT_NE(host.log().find(each.why), std::string::npos) << each.why;
        host.pull(0);
    }
}

} // namespace
