/*
 * Tests the network disks through the device calls, against a shelf simulated in the same process.
 * The driver's frames go into far_shelf::send(), and the shelf's task answers them from memory,
 * lets the current alteration spoil the answers and hands them to aoe::take_frame(). The same task
 * calls look_after_disks() when a second has passed, and the tests move the time on with
 * kernel::advance(). One shelf serves all tests: SetUp() resets the alteration and waits for the
 * disk, but the shelf's data and string stay as the test before left them.
 */
#include "drives/aoe/aoe.h"

#include "drives/aoe/initiator.h"
#include "fs/devices/devices.h"
#include "runtime/bytes/bytes.h"
#include "runtime/timers/timers.h"
#include "tests/support/in_task.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <random>
#include <utility>

#include <gtest/gtest.h>

namespace {

using aoe::frame;
constexpr lan::mac shelf_address{2, 0, 0, 0, 0, 7};
// Made as device_name() does it: "AOE", the six bytes of shelf_address, shelf 10 as 000A and slot
// 3 as 003. The shelf and slot come from answer_to().
constexpr const char *device = "AOE020000000007000A003";
constexpr std::size_t sectors = 2048;

// What happens to an answer on its way: at first it comes alone and whole.
using alteration = void (*)(std::vector<frame> &arriving);
void unaltered(std::vector<frame> &) {}
void lost(std::vector<frame> &arriving) {
    arriving.clear();
}

// A port with a shelf at the far end, which serves one disk.
class far_shelf : public aoe::port {
  public:
    far_shelf() : port("eth0", 0) {
        create_task(
            "far shelf", [](std::intptr_t, void *self) { static_cast<far_shelf *>(self)->serve(); },
            0, this, 0, 7);
    }
    // Only queues the frame, so the answer comes from the shelf's own task and not from within the
    // driver's call to send().
    bool send(const frame &wanted, const lan::mac &) override {
        {
            const std::lock_guard hold(lock_);
            asked_.push_back(wanted);
        }
        has_question_.post();
        return true;
    }
    // Leaves room for a header and two sectors of 512 bytes, but not for three.
    std::size_t longest_frame() const override { return 1500; }

    std::string data = std::string(sectors * aoe::sector, '.');
    std::string text;
    // Atomic because the tests change it while the shelf's task reads it.
    std::atomic<alteration> alter{unaltered};
    std::size_t most_at_once = 0; // questions that waited

  private:
    void serve() {
        // The end of the wait is a fixed time, so questions don't put it off: one that comes after
        // 300 ms leaves 700 to wait. When the time has passed already, max() makes the wait 0
        // instead of negative.
        for (std::int64_t second = kernel::now_ms() + 1000;;) {
            if (has_question_.wait(std::max<std::int64_t>(second - kernel::now_ms(), 0))) {
                std::vector<frame> arriving{answer_to(next_question())};
                alter.load()(arriving);
                for (const frame &each : arriving) aoe::take_frame(*this, each, shelf_address);
            } else {
                // Counts on from the planned time and not from now, so seconds missed by a late
                // round are made up.
                second += 1000;
                aoe::look_after_disks(*this);
            }
        }
    }

    frame next_question() {
        const std::lock_guard hold(lock_);
        // Measured before the question is taken out, so that it counts as well.
        most_at_once = std::max(most_at_once, asked_.size());
        frame next = std::move(asked_.front());
        asked_.pop_front();
        return next;
    }

    frame answer_to(frame question) {
        // The question becomes its own answer: the tag stays, by which the driver finds the
        // exchange, and the flag is set without which parse_answer() drops the frame. Shelf and
        // slot are filled in because a question to everybody doesn't name them.
        question[0] |= 0x08;
        bytes::store_be16(&question[2], 10);
        question[4] = 3;
        return question[5] == 0 ? answer_of_disk(std::move(question))
                                : answer_about_string(std::move(question));
    }

    frame answer_about_string(frame answer) {
        constexpr std::size_t header = 18;
        // A new string is stored before the answer is put together, so the answer already carries
        // it.
        if ((answer[15] & 0xf) == 4) text.assign(answer.begin() + header, answer.end());
        answer.resize(header);
        // get_to_know() takes half of these as its window, which gives the 8 that the first test
        // checks.
        answer[11] = 16; // buffers
        answer[14] = 2;  // sectors in a frame
        bytes::store_be16(&answer[16], static_cast<std::uint16_t>(text.size()));
        answer.insert(answer.end(), text.begin(), text.end());
        return answer;
    }

    frame answer_of_disk(frame answer) {
        const unsigned command = answer[13];
        // In a 28-bit command the upper half of the fourth address byte belongs to the device
        // register, so only 28 bits are used. The small addresses of this disk lose nothing by it.
        const std::size_t place = bytes::load_le32(&answer[14]) % (1U << 28) * aoe::sector;
        const std::size_t count = std::size_t{answer[12]} * aoe::sector;
        if (command == ATA_WRITE_48) {
            std::copy_n(answer.begin() + aoe::ata_header, count, data.begin() + place);
            answer.resize(aoe::ata_header);
        } else if (command == ATA_READ || command == ATA_READ_48) {
            answer.insert(answer.end(), data.begin() + place, data.begin() + place + count);
        } else if (command == ATA_IDENTIFY) {
            // Word 83 announces the 48-bit commands with bit 10, and the number of sectors starts
            // at word 100.
            std::array<std::uint8_t, 512> about{};
            bytes::store_le16(&about[83 * 2], 0x400);
            bytes::store_le32(&about[100 * 2],
                              static_cast<std::uint32_t>(data.size() / aoe::sector));
            answer.insert(answer.end(), about.begin(), about.end());
        }
        answer[13] = 0x40; // ready
        return answer;
    }

    std::mutex lock_;
    std::deque<frame> asked_;
    kernel::semaphore has_question_;
};

far_shelf &shelf() {
    // Never destroyed, because its task goes on using it until the process ends.
    static far_shelf &only = *new far_shelf;
    return only;
}

// What the work returns, with as much time as it takes.
template <typename Work> std::int64_t result_of(Work work) {
    std::int64_t result = 0;
    bool is_over = false;
    // The work runs in a task of its own so that the caller can move the time on while it waits
    // for timeouts. Work that is answered without that can be called directly.
    in_task([&] {
        result = work();
        is_over = true;
    });
    while (!is_over) kernel::advance(100);
    return result;
}

bool comes_within(int seconds, bool (*condition)()) {
    // Ten steps of 100 ms make a second. The condition is tested before each step, so one that
    // holds already costs no time.
    for (int i = 0; i < seconds * 10 && !condition(); ++i) kernel::advance(100);
    return condition();
}

bool is_there() {
    const fs_open_device disk(fs_device_open(device));
    return disk != nullptr;
}
// A disk that is away can still be opened, so opening alone doesn't show that it answers.
bool is_ready() {
    const fs_open_device disk(fs_device_open(device));
    return disk != nullptr && fs_device_ioctl(disk.get(), FS_DEV_READY) == 0;
}

int news = 0;

class NetworkDisks : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        timer_init();
        aoe::start_recognition();
        aoe_watch_strings([](const std::string &name) { news += name == device; });
    }
    void SetUp() override {
        shelf().alter = unaltered;
        aoe::ask_everybody(shelf());
        ASSERT_TRUE(comes_within(60, is_ready));
        disk.reset(fs_device_open(device));
        // Cleared only after the disk is ready, so what was told while it was being found doesn't
        // count.
        news = 0;
    }
    fs_open_device disk;
};

TEST_F(NetworkDisks, ReadsWhatWasWrittenWhateverArrives) {
    // In frames of two sectors this takes 150 exchanges, enough for "one in twenty lost" to lose
    // several.
    constexpr std::size_t size = 300 * aoe::sector;
    static std::minstd_rand random(1);
    const struct {
        const char *what;
        alteration alter;
        std::int64_t result;
    } cases[] = {
        {"as it should", unaltered, size},
        {"every answer twice", [](auto &all) { all.push_back(frame(all[0])); }, size},
        {"one in twenty lost",
         [](auto &all) {
             static int count = 0;
             if (++count % 20 == 0) all.clear();
         },
         size},
        {"more than asked for", [](auto &all) { all[0].resize(9000, 'x'); }, size},
        {"noise before the answers",
         [](auto &all) {
             // The real answer stays last, since the noise is put in front of it, so all.back() is
             // the frame to imitate.
             for (int i = 0; i < 20; ++i) {
                 frame noise(random() % 1500);
                 for (auto &each : noise) each = static_cast<std::uint8_t>(random());
                 // The shelf could have sent it, but for the tag.
                 std::copy_n(all.back().begin(), std::min<std::size_t>(noise.size(), 6),
                             noise.begin());
                 all.insert(all.begin(), std::move(noise));
             }
         },
         size},
        {"half of the data",
         [](auto &all) {
             // An answer with two sectors is cut in the middle of its data. Answers without data
             // are shorter than 600 bytes and pass as they are.
             if (all[0].size() > 600) all[0].resize(600);
         },
         -OS_EIO},
        {"a refusal",
         [](auto &all) {
             all[0][0] |= 0x04;
             all[0][1] = 2;
         },
         -OS_EIO},
        {"an error of the drive", [](auto &all) { all[0][13] = 0x41; }, -OS_EIO},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.what);
        std::string written(size, '\0');
        // Each case writes new bytes while nothing is altered, so what an earlier case left on the
        // disk can't pass for a good read.
        for (char &byte : written) byte = static_cast<char>(random());
        shelf().alter = unaltered;
        EXPECT_EQ(fs_device_write(disk.get(), 5 * aoe::sector, size, written.data()), size);
        shelf().alter = each.alter;
        // The 1000 bytes behind the buffer show whether an answer that is too long was copied past
        // its end.
        std::string read(size + 1000, 'g');
        EXPECT_EQ(result_of([&] {
                      return fs_device_read(disk.get(), 5 * aoe::sector, size, read.data());
                  }),
                  each.result);
        EXPECT_EQ(read.substr(size), std::string(1000, 'g'));
        EXPECT_EQ(read.compare(0, size, written) == 0, each.result == size);
    }
    EXPECT_LE(shelf().most_at_once, 8U); // half of its buffers
}

TEST_F(NetworkDisks, ADiskIsAwayUntilItAnswersAgain) {
    // Without a buffer the frames carry zeros, since ata_frame() copies nothing into the cleared
    // frame.
    const auto write = [&] { return fs_device_write(disk.get(), 0, 512 * 40, nullptr); };
    shelf().alter = lost;
    const std::int64_t begin = kernel::now_ms();
    EXPECT_LT(result_of(write), 0);
    // A frame is sent three times with at most 2 s of patience, and overdue ones are looked for
    // once a second, which makes about 9 s at most.
    EXPECT_LT(kernel::now_ms() - begin, 10'000);
    EXPECT_EQ(write(), -OS_ENXIO); // at once

    shelf().alter = unaltered;
    EXPECT_TRUE(comes_within(3, is_ready));
    EXPECT_EQ(write(), 512 * 40);
    fs_media_info media;
    EXPECT_EQ(fs_device_ioctl(disk.get(), FS_DEV_MEDIA, &media), 0);
    EXPECT_EQ(media.changes, 1); // others may have written to it

    shelf().alter = lost;
    result_of(write);
    // is_lost() gives a disk 300 s. It is still there after 290, and 20 more are enough for it to
    // go.
    kernel::advance(290'000);
    EXPECT_TRUE(is_there());
    EXPECT_TRUE(comes_within(20, [] { return !is_there(); }));
}

TEST_F(NetworkDisks, AnotherDiskInTheSlotIsNotTakenForTheOldOne) {
    shelf().alter = lost;
    result_of([&] { return fs_device_write(disk.get(), 0, 512, nullptr); });
    // Half as many sectors under the same shelf and slot are enough to make it another disk.
    shelf().data.resize(sectors / 2 * aoe::sector);
    shelf().alter = unaltered;
    kernel::advance(3000);
    EXPECT_EQ(fs_device_write(disk.get(), 0, 512, nullptr), -OS_EACCES);
}

TEST_F(NetworkDisks, TellsWhenOthersChangeItsString) {
    // write_string() remembers what it wrote, so the same string coming back in an answer is no
    // news.
    for (const std::string text : {"a claim", "another one, longer", ""}) {
        EXPECT_EQ(
            fs_device_ioctl(disk.get(), FS_DEV_WRITE_CONFIG, const_cast<std::string *>(&text)), 0);
        aoe::ask_everybody(shelf());
        kernel::advance(500);
        EXPECT_EQ(news, 0) << text;
    }
    shelf().text = "a claim of somebody else";
    // The foreign string is told once: get_to_know() remembers it, and the next two rounds find
    // nothing new.
    for (int i = 0; i < 3; ++i) {
        aoe::ask_everybody(shelf());
        kernel::advance(500);
        EXPECT_EQ(news, 1);
    }
    std::string text;
    EXPECT_EQ(fs_device_ioctl(disk.get(), FS_DEV_READ_CONFIG, &text), 0);
    EXPECT_EQ(text, shelf().text);
}

} // namespace
