// From enqueued pictures to what the monitor shows.
#include "vout/display/display.h"

#include "board/dma/dma.h"
#include "board/i2c/i2c.h"
#include "fs/testing/memfs.h"
#include "platform/chip/chip.h"
#include "platform/dma/dma.h"
#include "platform/transmitter/transmitter.h"
#include "platform/videoout/videoout.h"
#include "runtime/commands/commands.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/converse.h"
#include "tests/support/coprocessor.h"
#include "tests/support/in_task.h"
#include "vout/config/config.h"
#include "vout/osd/osd.h"

#include <atomic>
#include <cstring>
#include <functional>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr int width = 720;
constexpr int height = 576;
constexpr int frame_ms = 40;
// The luma of black in video levels.
constexpr int black = 16;

std::uint32_t gray(int luma) {
    // In memory, lowest byte first, these are Cb, Y, Cr, Y: luma 200 gives 80 c8 80 c8, two pixels
    // without colour.
    return 0x00800080 | static_cast<std::uint32_t>(luma) << 8 |
           static_cast<std::uint32_t>(luma) << 24;
}

// A picture of one level of gray.
DISP_BUFF *make_picture(int columns, int lines, const disp_area &where, int luma) {
    // Bytes, at two for each pixel.
    const int stride = 2 * columns;
    DISP_BUFF *const buffer = dispbuff_allocate_size(static_cast<std::size_t>(stride) * lines);
    const std::uint32_t pair = gray(luma);
    for (int n = 0; n < stride * lines; n += 4) std::memcpy(buffer->img_buff + n, &pair, 4);
    buffer->width = columns;
    buffer->lines = lines;
    buffer->stride = stride;
    // Both areas are the same here, so the picture fills its segment.
    buffer->shown = buffer->segment = where;
    return buffer;
}

// A board's time, by hand and beside other work: KARTO_REAL_CLOCK=1.
void pass(int ms) {
    // The manual clock moves just by what is asked for, which makes the waiting quick and
    // repeatable; with the real one the thread sleeps.
    kernel::clock_is_manual() ? kernel::advance(ms) : kernel::thread_sleep(ms);
}

int buffers_in_use() {
    int used = 0;
    dispbuff_get_stats(nullptr, &used, nullptr);
    return used;
}

// Gives back what the command printed, and expects that it was found and returned 0.
std::string type(const char *line) {
    return converse("", [line] { EXPECT_EQ(tn_cmd_run_line(line), 0); });
}

class Display : public testing::Test {
  protected:
    // The simulated chip comes first, then its devices, then the drivers that use them. The
    // display's task stays for the whole suite, so the tests share its settings and its raster.
    static void SetUpTestSuite() {
        timer_init();
        chip::power_on();
        dma::attach();
        videoout::attach();
        transmitter::attach("AD7523");
        i2c_setup(1);
        i2c_start_queue(1);
        ASSERT_EQ(dma_exec_init(), 0);
        ASSERT_EQ(start_coprocessor(), 0);
        ASSERT_EQ(dispbuff_init(400), 0);
        // Refused because the task isn't running yet; the display frees the picture nevertheless.
        EXPECT_EQ(display_enqueue(0, make_picture(16, 16, {}, 16), 0, DISPLAY_ANY_FIELD), -1)
            << "before the start";
        // Static, as the task's function captures nothing. It begins with -2, which display_init()
        // doesn't return, to tell waiting from failure. Time must pass in the loop, at most 1000
        // ms, for the output to start.
        static std::atomic<int> started{-2};
        in_task([] { started = display_init(0, {.standard = VOUT_SAFE}); });
        for (int n = 0; started == -2 && n < 100; ++n) pass(10);
        ASSERT_EQ(started, 0);
    }

    void SetUp() override { show_black(); }
    void TearDown() override {
        // Replaces the last pictures, so that a buffer still in use after it has been lost by
        // someone.
        show_black();
        EXPECT_EQ(buffers_in_use(), 0);
    }

    void show_black() {
        // All segments, since a test may have left a picture in any of them.
        for (int segment = 0; segment < display_segments; ++segment) {
            // A clear carries no picture, so it needs no bytes, but it still takes a record that
            // the display has to free.
            DISP_BUFF *const nothing = dispbuff_allocate_size(0);
            nothing->display_mode = DISPLAY_CLEAR;
            nothing->shown = {0, 0, width, height};
            EXPECT_EQ(display_enqueue(0, nothing, segment, DISPLAY_ANY_FIELD), 0);
        }
        see();
    }

    // What was enqueued until now is on the monitor afterwards.
    void see() { pass(4 * frame_ms); }
    // The first component of a pixel is its luma.
    int luma(int x, int y) const { return monitor.latest()->pixel(x, y)[0]; }

    videoout::viewer monitor;
};

TEST_F(Display, PicturesFillTheirPlaces) {
    // Without a size, the picture keeps its own. Beyond the frame it is cut: from 620, 100 of its
    // 200 columns fit into 720, and from 500, 76 of its 160 lines into 576. A negative place shows
    // nothing, not even the part that would lie within the frame.
    struct {
        const char *what;
        int columns, lines;
        disp_area where;
        disp_area seen; // no width: nothing
    } const cases[] = {
        {"as it is", 100, 80, {40, 60, 100, 80}, {40, 60, 100, 80}},
        {"scaled", 50, 40, {200, 100, 300, 200}, {200, 100, 300, 200}},
        {"without a size", 100, 80, {40, 60, 0, 0}, {40, 60, 100, 80}},
        {"beyond the frame", 200, 160, {620, 500, 200, 160}, {620, 500, 100, 76}},
        {"far away", 100, 80, {900, 800, 100, 80}, {}},
        {"at a negative place", 100, 80, {-10, 0, 100, 80}, {}},
    };
    for (const auto &[what, columns, lines, where, seen] : cases) {
        SCOPED_TRACE(what);
        ASSERT_EQ(
            display_enqueue(0, make_picture(columns, lines, where, 200), 3, DISPLAY_ANY_FIELD), 0);
        see();
        // The steps of 7 and 9 visit odd and even lines and columns, thus both fields and both
        // pixels of a pair, without reading each pixel.
        for (int y = 2; y < height; y += 7)
            for (int x = 3; x < width; x += 9) {
                const bool inside = x >= seen.x && x < seen.x + seen.width && y >= seen.y &&
                                    y < seen.y + seen.lines;
                // Scaling and conversion may round by one level.
                ASSERT_NEAR(luma(x, y), inside ? 200 : black, 1) << x << ' ' << y;
            }
        show_black();
    }
}

// A monitor turns black before its next layout, whatever still waits there.
TEST_F(Display, ClearsDontMeetWhatCameAfterThem) {
    // The second is due 90 ms after the first, so it can still be waiting when the clear arrives.
    // If the clear left it in the queue, it would show up at 50, 40 during the 320 ms below.
    for (const std::uint32_t timestamp : {1000, 1090}) {
        DISP_BUFF *const timed = make_picture(100, 80, {0, 0, 100, 80}, 100);
        timed->timestamp = timestamp;
        EXPECT_EQ(display_enqueue(0, timed, 2, DISPLAY_ANY_FIELD), 0);
    }
    DISP_BUFF *const clear = dispbuff_allocate_size(0);
    clear->display_mode = DISPLAY_CLEAR;
    clear->shown = {0, 0, width, height};
    EXPECT_EQ(display_enqueue(0, clear, 2, DISPLAY_ANY_FIELD), 0);
    // Goes to another segment after the clear, which covers the whole frame, and has to survive
    // it.
    EXPECT_EQ(display_enqueue(0, make_picture(100, 80, {200, 0, 100, 80}, 200), 1, 2), 0);
    see();
    see();
    EXPECT_NEAR(luma(50, 40), black, 1);
    EXPECT_NEAR(luma(250, 40), 200, 1);
}

TEST_F(Display, AStillPictureComesAlsoAfterThePortWasHeldUp) {
    // Without its interrupt, the port can't go on to another frame for a second. A single picture
    // is given meanwhile, and none follows that could push it out later.
    kernel::vector_mask(chip::video_out_vector);
    display_enqueue(0, make_picture(100, 80, {0, 0, 100, 80}, 200), 0, DISPLAY_ANY_FIELD);
    pass(1000);
    kernel::vector_unmask(chip::video_out_vector);
    pass(1000);
    EXPECT_EQ(luma(50, 40), 200);
}

TEST_F(Display, ASmallPictureStaysInFrontOfALargeOne) {
    const auto show_large = [](int luma) {
        DISP_BUFF *const large = make_picture(400, 300, {0, 0, 400, 300}, luma);
        // A higher plane lies further back; the small picture keeps the default.
        large->plane = 1;
        display_enqueue(0, large, 0, DISPLAY_ANY_FIELD);
    };
    display_enqueue(0, make_picture(100, 80, {0, 0, 100, 80}, 200), 1, DISPLAY_ANY_FIELD);
    see();
    // The small picture is sent once. Each new large one is drawn over the same place, so the
    // small one has to be drawn again in front of it.
    for (const int large : {110, 120}) {
        show_large(large);
        see();
        EXPECT_NEAR(luma(50, 40), 200, 1);
        EXPECT_NEAR(luma(300, 40), large, 1);
    }
}

TEST_F(Display, TheConsoleSavesWhatIsShown) {
    // Luma 235 becomes 254, or fe, in each colour of the file.
    display_enqueue(0, make_picture(100, 80, {0, 0, 100, 80}, 235), 0, DISPLAY_ANY_FIELD);
    see();
    ASSERT_EQ(memfs::mount("/hdd0"), 0);
    EXPECT_EQ(type("SAVEDISPLAY /hdd0/now.tga"),
              "Wrote 18 bytes of TGA header, image size 720 x 576\r\n");
    const std::string &file = memfs::the_volume().nodes.at("/now.tga")->data;
    ASSERT_EQ(file.size(), 18U + 4 * width * height);
    // The length is given because the text contains zeros. The sizes stand with the low byte
    // first: d0 02 is 720, and 40 02 is 576.
    EXPECT_EQ(file.substr(0, 18), std::string("\0\0\2\0\0\0\0\0\0\0\0\0\xd0\2\x40\2\x20\x20", 18));
    EXPECT_EQ(file.substr(18, 4), "\xfe\xfe\xfe\xff");
    // Pixel 100 of the first line is the first one beside the picture, and luma 16 becomes 0.
    EXPECT_EQ(file.substr(18 + 4 * 100, 4), std::string("\0\0\0\xff", 4));
    // The highest method is 4, so 5 is the first one beyond the range.
    EXPECT_EQ(type("DMETHOD 5"), "Bad deinterlace method 5\r\n");
}

TEST_F(Display, WhatIsRefusedIsLetGo) {
    EXPECT_EQ(display_enqueue(1, make_picture(16, 16, {}, 99), 0, DISPLAY_ANY_FIELD), -1);
    // The fields end with DISPLAY_ANY_FIELD, which is 2, and the segments with 31: both calls try
    // the first value beyond.
    EXPECT_EQ(display_enqueue(0, make_picture(16, 16, {}, 99), 0, 3), -1);
    EXPECT_EQ(display_enqueue(0, make_picture(16, 16, {}, 99), display_segments, 0), -1);
    // Checked without waiting, as a refusal frees the record within the call.
    EXPECT_EQ(buffers_in_use(), 0);
}

// Looks at every picture that the monitor shows, in a thread of its own.
class onlooker {
  public:
    using look = std::function<void(const videoout::picture &picture)>;
    explicit onlooker(look each)
        : look_(std::move(each)), monitor_([this] { changed_.post(); }),
          thread_(kernel::thread_create(
              "onlooker", [](void *self) { static_cast<onlooker *>(self)->run(); }, this, 0, 21)) {}
    ~onlooker() {
        // Set before the post, so that the thread finds it when it wakes; the join keeps the
        // members alive until run() has returned.
        over_ = true;
        changed_.post();
        kernel::thread_join(thread_);
    }

  private:
    void run() {
        // Waits first and then looks at the flag, so the last post ends the loop without another
        // look. There may be no picture yet, which gives null.
        while (changed_.wait(), !over_)
            if (const auto picture = monitor_.latest()) look_(*picture);
    }

    const look look_;
    // The order of the members matters. The monitor posts this semaphore and the thread waits for
    // it, so it is made before both, and the thread starts when everything it uses exists. The
    // monitor is also gone before the semaphore is.
    kernel::semaphore changed_;
    std::atomic<bool> over_{false};
    const videoout::viewer monitor_;
    kernel::thread *const thread_;
};

TEST_F(Display, PrivateAreasAreNeverSeen) {
    struct {
        const char *features, *how;
        // With feature "4", the ways must give black, the mean (80 + 200) / 2 = 140, the 80 of one
        // stripe over the other, or the untouched 200. With feature "0", way "1" has no effect.
        int luma; // where the area has stripes of 80 and 200
    } const cases[] = {
        {"4", "1", black}, {"4", "2", 140}, {"4", "3", 80}, {"4", "0", 200}, {"0", "1", 200}};
    const disp_area place = {100, 100, 160, 160};
    for (const auto &[features, how, expected] : cases) {
        SCOPED_TRACE(how);
        set_sysvar("web_features", features);
        set_sysvar("priv_zones_enabled", how);
        std::atomic<int> seen{0};
        const onlooker every([&, wanted = expected](const videoout::picture &now) {
            // This pixel belongs to the picture but not to its area, so while it is black there is
            // nothing to judge. Every later look is judged, the first one with the picture
            // included: an area that is covered a frame too late would fail.
            if (now.pixel(101, 101)[0] == black) return; // not there yet
            ++seen;
            EXPECT_NEAR(now.pixel(166, 166)[0], wanted, 1);
            // Two pixels left of the area, where nothing may be covered.
            EXPECT_EQ(now.pixel(130, 166)[0], 200);
        });
        for (int n = 0; n < 3; ++n) {
            DISP_BUFF *const picture = make_picture(160, 160, place, 200);
            for (int y = 32; y < 96; ++y)
                for (int x = 32; x < 96; x += 4)
                    for (const int each : {x, x + 1})
                        picture->img_buff[y * picture->stride + 2 * each + 1] = std::byte{80};
            // Counted from the corner of the frame, not of the picture: 100 + 32.
            picture->private_area = {132, 132, 64, 64};
            display_enqueue(0, picture, 1, DISPLAY_ANY_FIELD);
            see();
        }
        EXPECT_GT(seen, 2);
        show_black();
    }
    set_sysvar("web_features", "4");
    set_sysvar("priv_zones_enabled", "1");

    // A picture that stays gets covered, too.
    display_enqueue(0, make_picture(160, 160, place, 200), 1, DISPLAY_ANY_FIELD);
    see();
    // No new picture follows, so the display has to draw the old one again by itself. This zone
    // counts from the segment's corner: its 20 pixels cover 100 to 119 on the screen.
    display_set_privacy_zone(1, {0, 0, 20, 20});
    see();
    EXPECT_EQ(luma(100, 100), black);
    EXPECT_EQ(luma(122, 122), 200);
    // The zone would otherwise cover the pictures of later tests in this segment.
    display_set_privacy_zone(1, {});
}

TEST_F(Display, EveryPictureIsShownWholeAndInOrder) {
    const int pictures = kernel::clock_is_manual() ? 400 : 4000;
    std::atomic<int> seen{0}, mixed{0}, last{0};
    const onlooker every([&](const videoout::picture &now) {
        ++seen;
        // Each picture is one gray over the whole frame, so a word that differs from the first one
        // means that two pictures were mixed.
        const std::uint32_t first = now.words.front();
        for (const std::uint32_t word : now.words)
            if (word != first) {
                ++mixed;
                break;
            }
        // The second byte of a word is a luma.
        last = static_cast<int>(first >> 8 & 0xff);
    });
    for (int n = 0; n < pictures; ++n) {
        display_enqueue(0, make_picture(width, height, {0, 0, width, height}, 20 + n % 200), 0,
                        DISPLAY_ANY_FIELD);
        // On average 39 ms, a little faster than the frames of 40 ms, and uneven: pictures arrive
        // at changing moments of a frame, and now and then one too many.
        pass(n % 3 == 0 ? 31 : 43);
    }
    EXPECT_EQ(mixed, 0);
    // A tenth may be missing, since more pictures come than frames can show.
    EXPECT_GT(seen, pictures * 9 / 10);
    // The last level is 219 for both counts; the margin allows the final looks to lag a little.
    EXPECT_NEAR(last, 20 + (pictures - 1) % 200, 4);
}

TEST_F(Display, TimedPicturesKeepTheirDistances) {
    constexpr int distance = 80;
    std::vector<std::int64_t> changes;
    // The test begins on a black screen, so the first picture counts as a change, too.
    int last = black;
    const onlooker every([&](const videoout::picture &now) {
        const int level = now.pixel(10, 10)[0];
        if (std::exchange(last, level) != level) changes.push_back(kernel::now_ms());
    });
    // The network brings five at a time.
    for (int n = 0; n < 40; ++n) {
        // Neighbours differ by one level, so each picture makes exactly one change, and 40 changes
        // mean that none was left out.
        DISP_BUFF *const picture = make_picture(64, 64, {0, 0, 64, 64}, 100 + n);
        // The large start has nothing to do with the clock of the board: the distances are what
        // has to be kept.
        picture->timestamp = 1'000'000 + distance * n;
        display_enqueue(0, picture, 2, DISPLAY_ANY_FIELD);
        // Five arrive at once and then nothing for 400 ms, which is the time that they fill.
        if (n % 5 == 4) pass(5 * distance);
    }
    pass(1000);
    ASSERT_EQ(changes.size(), 40U);
    // A change can happen only with a frame, hence a margin of one frame.
    for (std::size_t n = 1; n < changes.size(); ++n)
        EXPECT_NEAR(changes[n] - changes[n - 1], distance, frame_ms) << n;
}

// ---------------------------------------------------------------- rasters

void choose(int standard) {
    // The task runs already, so this just leaves the wish and returns; the time after it is for
    // closing the old output, settling and opening the new one.
    in_task([standard] { EXPECT_EQ(display_init(0, {.standard = standard}), 0); });
    pass(300);
}

TEST_F(Display, EveryStandardShowsPicturesAndText) {
    struct {
        int standard;
        unsigned columns, lines;
        int got; // where it isn't the same
    } const cases[] = {{VOUT_NTSC, 720, 480, VOUT_NTSC},
                       {VOUT_480P, 720, 480, VOUT_480P},
                       {VOUT_720P, 1280, 720, VOUT_720P},
                       {VOUT_1080I, 1920, 1080, VOUT_1080I},
                       {VOUT_1080P, 1920, 1080, VOUT_1080P},
                       {VOUT_VGA_800, 800, 600, VOUT_VGA_800},
                       {VOUT_VGA_1280, 1280, 1024, VOUT_VGA_1280},
                       {VOUT_VGA_640, 720, 576, VOUT_PAL}, // has no raster
                       {VOUT_SAFE, 720, 576, VOUT_PAL}};
    for (const auto &[standard, columns, lines, got] : cases) {
        SCOPED_TRACE(standard);
        choose(standard);
        const display_size size = display_current_size();
        EXPECT_EQ(size.standard, got);
        EXPECT_EQ(size.width, static_cast<int>(columns));
        EXPECT_EQ(size.lines, static_cast<int>(lines));
        display_enqueue(0, make_picture(300, 300, {0, 0, 300, 300}, 235), 0, DISPLAY_ANY_FIELD);
        osd_clear(0);
        // A blank on a black ground turns one cell dark. It lies at 60, 80 and is 12 by 16, well
        // within the bright square.
        const char32_t text[] = U" ";
        osd_draw_text(0, {.x = 5, .row = 5, .bg = OSD_BLACK, .count = 1, .text = text});
        see();
        see();
        const auto now = monitor.latest();
        ASSERT_NE(now, nullptr);
        ASSERT_EQ(now->width, columns);
        ASSERT_EQ(now->height, lines);
        int dark = 0, bright = 0;
        for (unsigned y = 0; y < 300; ++y)
            for (unsigned x = 0; x < 300; ++x) (now->pixel(x, y)[0] >= 230 ? bright : dark) += 1;
        // 192 dark pixels and no more: the text is there, in its size, and the picture is whole
        // around it in each raster.
        EXPECT_EQ(dark, 12 * 16);
        EXPECT_EQ(bright, 300 * 300 - 12 * 16);
        osd_clear(0);
    }
}

// The picture stays while its monitor goes, and nothing is left behind.
TEST_F(Display, FollowsThePluggedMonitor) {
    // Without a monitor on HDMI, the safe choice is PAL here; each plugging makes it 576P.
    choose(VOUT_SAFE);
    constexpr std::array<std::byte, 128> edid{};
    // Sent once before the rounds, so it has to be carried from raster to raster. A buffer lost on
    // the way would be counted in TearDown().
    display_enqueue(0, make_picture(64, 64, {0, 0, 64, 64}, 200), 0, DISPLAY_ANY_FIELD);
    for (int round = 0; round < 10; ++round) {
        transmitter::plug_monitor(edid);
        pass(300);
        ASSERT_EQ(display_current_size().standard, VOUT_576P);
        ASSERT_EQ(luma(10, 10), 200);
        transmitter::plug_monitor({});
        pass(300);
        ASSERT_EQ(display_current_size().standard, VOUT_PAL);
        ASSERT_EQ(luma(10, 10), 200);
    }
}

// A picture whose second field was taken later.
DISP_BUFF *make_moving_picture(int lines) {
    // The place has 64 lines in any case, so a picture of 128 lines is shown at half its height.
    DISP_BUFF *const picture = make_picture(64, lines, {0, 100, 64, 64}, 200);
    const std::uint32_t later = gray(80);
    // The odd lines are the second field: 80 there, and 200 in the even ones.
    for (int y = 1; y < lines; y += 2)
        for (int x = 0; x < picture->stride; x += 4)
            std::memcpy(picture->img_buff + y * picture->stride + x, &later, 4);
    picture->display_mode = DISPLAY_DEINTERLACE;
    return picture;
}

TEST_F(Display, FieldsStayApartOnlyWhereTheMonitorHasTwo) {
    // The rows build on each other, since a command stays in force: "DMETHOD 1" still works in
    // mode 0 of the row before. Interlaced output keeps both fields, 200 over 80. On 576P, method
    // 4 gives their mean 140, method 1 gives 200 twice, modes 2 and 3 repeat the upper or the
    // lower field, and mode 1 leaves both as they are.
    struct {
        int standard, lines;
        const char *command;
        int upper, lower; // luma of a line and the one below it
    } const cases[] = {{VOUT_PAL, 64, "DMODE 0", 200, 80},   {VOUT_PAL, 128, "DMODE 0", 200, 80},
                       {VOUT_576P, 64, "DMODE 0", 140, 140}, {VOUT_576P, 64, "DMETHOD 1", 200, 200},
                       {VOUT_576P, 64, "DMODE 3", 80, 80},   {VOUT_576P, 128, "DMODE 2", 200, 200},
                       {VOUT_576P, 64, "DMODE 1", 200, 80}};
    int standard = VOUT_SAFE;
    for (const auto &[wanted, lines, command, upper, lower] : cases) {
        SCOPED_TRACE(command);
        // The output is opened again just where the standard differs from the row before.
        if (std::exchange(standard, wanted) != wanted) choose(wanted);
        type(command);
        display_enqueue(0, make_moving_picture(lines), 0, DISPLAY_ANY_FIELD);
        see();
        EXPECT_NEAR(luma(10, 130), upper, 2);
        EXPECT_NEAR(luma(10, 131), lower, 2);
        show_black();
    }
    // Settings outlive the test, so the modes and methods of the table are taken back before the
    // next picture.
    type("DMODE 0");
    type("DMETHOD 4");
    choose(VOUT_SAFE);
    // A picture for field 1 alone fills the odd lines; the even ones stay black.
    display_enqueue(0, make_picture(64, 64, {0, 0, 64, 64}, 200), 0, DISPLAY_FIELD_1);
    see();
    EXPECT_EQ(luma(10, 10), black);
    EXPECT_EQ(luma(10, 11), 200);
}

// Names wait for their pictures.
TEST_F(Display, TellsWhenAPictureIsThere) {
    // Starts at 0, 7 and so on up to 35 ms, so the request meets different moments of a frame.
    for (int moment = 0; moment < frame_ms; moment += 7) {
        // Static, because the task's function captures nothing, and therefore reset in every
        // round.
        static std::atomic<bool> is_there;
        is_there = false;
        pass(moment);
        display_enqueue(0, make_picture(100, 80, {0, 0, 100, 80}, 200), 0, DISPLAY_ANY_FIELD);
        // Waits in a task of its own, as the test has to move the clock meanwhile: with the manual
        // one, no frame would begin otherwise.
        in_task([] {
            display_wait_shown();
            is_there = true;
        });
        for (int n = 0; !is_there && n < 4 * frame_ms; ++n) pass(1);
        EXPECT_TRUE(is_there);
        pass(frame_ms); // until the monitor has read it
        EXPECT_EQ(luma(50, 40), 200) << moment;
        show_black();
    }
}

} // namespace
