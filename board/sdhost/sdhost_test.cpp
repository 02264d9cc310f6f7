/*
 * Follows one card slot through a whole life: a card at start, an exchange, a removal, a slow
 * copy, and pulls in the middle of writing. An image file at the slot's path is the card, so
 * renaming files inserts and removes it. The first letter read back tells which image is in use.
 */
#include "board/sdhost/sdhost.h"

#include "fs/devices/devices.h"
#include "platform/kernel/kernel.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "tests/support/home.h"

#include <array>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <string>

#include <gtest/gtest.h>

namespace {

namespace fs = std::filesystem;

// The letter that the card's first block is filled with.
char first_letter() {
    std::array<char, 512> block{};
    dte *disk = fs_device_open("DM0");
    // '-' tells that there is no card to open, '!' that the read came short; no image is filled
    // with either.
    if (disk == nullptr) return '-';
    const std::int64_t count = fs_device_read(disk, 0, block.size(), block.data());
    fs_device_close(disk);
    return count == 512 ? block[0] : '!';
}

void write_image(const std::string &path, char letter, std::size_t size = 1 << 20) {
    std::ofstream(path, std::ios::binary) << std::string(size, letter);
}

std::atomic<bool> stop{false};
std::atomic<int> moved{0};

// As a recording does: it goes on with whatever card is there.
void use_card(std::intptr_t, void *) {
    std::array<char, 8192> data{};
    while (!stop) {
        if (dte *disk = fs_device_open("DM0")) {
            // A write that fails because the card has gone just isn't counted; the next round
            // opens the device anew.
            for (int i = 0; i < 50; ++i)
                if (fs_device_write(disk, 8192 * i, data.size(), data.data()) > 0) ++moved;
            fs_device_ioctl(disk, FS_DEV_FLUSH);
            fs_device_close(disk);
        }
        kernel::thread_sleep(50);
    }
}

// One test: the board has one controller.
TEST(SdHost, CardsComeAndGoWithTheirImages) {
    const test_home home("[drives]\nsd0 = 1M\nhdd0 = 1M\n");
    const std::string card = home.path() + "/sd0.img";
    const std::string other = home.path() + "/other";
    timer_init();
    write_image(card, 'a');
    ASSERT_EQ(sd_host_init(), 1);
    kernel::advance(4000);
    EXPECT_EQ(first_letter(), 'a');

    write_image(other, 'b');
    // The rename puts one image in place of the other with no gap between them, yet the old card
    // must go before the new one comes: 600 ms later there is none, and 4000 ms after that there
    // is 'b'.
    fs::rename(other, card);
    kernel::advance(600);
    EXPECT_EQ(first_letter(), '-');
    kernel::advance(4000);
    EXPECT_EQ(first_letter(), 'b');

    fs::rename(card, other);
    kernel::advance(4000);
    EXPECT_EQ(first_letter(), '-');

    // While somebody copies an image, its size can't be trusted.
    std::ofstream copy(card, std::ios::binary);
    // The file grows by 50,000 bytes every 500 ms, so its size never rests long enough to be taken
    // for a card. It ends at 1,000,000 bytes.
    for (int i = 0; i < 20; ++i) {
        copy << std::string(50'000, 'c') << std::flush;
        kernel::advance(500);
        ASSERT_EQ(first_letter(), '-');
    }
    kernel::advance(4000);
    EXPECT_EQ(first_letter(), 'c');

    for (int i = 0; i < 3; ++i) create_task("user", use_card, 0, nullptr, 0, 10);
    // Even rounds pull the card while three tasks write to it; odd rounds put it back and wait
    // 3100, 3300 and 3500 ms. Only then must the count of writes have grown.
    for (int i = 0; i < 6; ++i) {
        const int before = moved;
        fs::rename(i % 2 == 0 ? card : other, i % 2 == 0 ? other : card);
        kernel::advance(i % 2 == 0 ? 700 : 3000 + 100 * i);
        EXPECT_TRUE(i % 2 == 0 || moved > before);
    }
    stop = true;
    // The users sleep 50 ms between rounds, so this gives them time to see stop and leave before
    // the home is destroyed.
    kernel::advance(100);
}

} // namespace
