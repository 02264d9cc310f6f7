// On a board with a decoder for each camera; the program runs itself once more for one decoder that
// they share.
#include "cameras/grab/img_grab.h"

#include "cameras/iproc/iproc.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"
#include "tests/support/power.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <memory>
#include <set>
#include <vector>

#include <gtest/gtest.h>

namespace {

// 720 pixels of two bytes each.
constexpr int line_bytes = 1440;

// Names the number of decoders for which the program was started.
constexpr const char *variable = "KARTO_TEST_DECODERS";
int decoders() {
    const char *const chosen = std::getenv(variable);
    return chosen != nullptr ? std::atoi(chosen) : 4;
}

// A request with its memory, which counts its answers.
struct picture {
    img_grab request;
    // Room for both fields of 288 lines: 576 rows of 1440 bytes.
    std::byte *const memory =
        static_cast<std::byte *>(chip::arena_allocate(std::size_t{line_bytes} * 576));
    int answers = 0;

    picture(int camera, int fields = IMG_GRAB_BOTH_FIELDS) {
        request.camera = camera;
        request.fields = fields;
        request.lines = 288;
        request.pixels = 720;
        // The fields are interleaved: buffer 1 begins one row below buffer 0 and each field steps
        // two rows at a time, so the first field fills the even rows and the second the odd ones.
        request.buffers = {memory, memory + line_bytes};
        request.line_bytes = 2 * line_bytes;
        request.context = this;
        request.callback = [](img_grab *done) { ++static_cast<picture *>(done->context)->answers; };
    }
    ~picture() { chip::arena_free(memory); }
    // The request's context points to this very object and the destructor frees the memory, so a
    // copy would count its answers elsewhere and free the memory twice.
    picture(const picture &) = delete;
    picture &operator=(const picture &) = delete;

    // Here y counts rows of the whole frame, not lines of a field.
    const std::byte *pixel(int x, int y) const { return memory + y * line_bytes + 2 * x; }
    // Blue and red of the wall in this line.
    int wall(int y) const {
        // Bytes 0 and 2 of a pixel pair are Cb and Cr. Brightness is left out, and memory filled
        // with 0xee reads as 0xeeee.
        return std::to_integer<int>(pixel(0, y)[0]) << 8 | std::to_integer<int>(pixel(0, y)[2]);
    }
    // Expects exactly one answer within the given time, so `ms` must be long enough for the
    // request to end.
    int result_after(std::int64_t ms) {
        answers = 0;
        EXPECT_EQ(img_grab_request(&request, 1), 0);
        kernel::advance(ms);
        EXPECT_EQ(answers, 1);
        return request.result;
    }
};

class Grab : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home("[board]\ndecoders = " + std::to_string(decoders()) +
                              "\n[cameras]\ncamera1 = scene\ncamera2 = scene\ncamera3 = scene\n"
                              "camera4 = picture wall.ppm\n");
        photo = home.path() + "/wall.ppm";
        // A plain-text PPM of two by two red pixels. A test takes camera 4's signal away by
        // renaming this file.
        std::ofstream(photo) << "P3 2 2 255  250 0 0  250 0 0  250 0 0  250 0 0\n";
        power_cameras_on();
        // img_grab_init doesn't return 1, so the assertion below also fails when the task hasn't
        // got as far as storing its answer.
        static int started = 1;
        in_task([] { started = img_grab_init(0); });
        kernel::advance(100);
        ASSERT_EQ(started, 0);
    }
    static inline std::string photo;
};

TEST_F(Grab, EachPictureShowsItsCameraAlone) {
    std::vector<std::unique_ptr<picture>> pictures;
    // The order holds changes of camera as well as the same camera twice running, where a shared
    // decoder needn't switch.
    for (const int camera : {1, 2, 3, 4, 2, 2, 1, 4, 3, 1})
        pictures.push_back(std::make_unique<picture>(camera));
    for (const auto &each : pictures) {
        ASSERT_EQ(img_grab_request(&each->request, 1), 0);
        kernel::advance(each->request.camera * 7); // at any moment of a field
    }
    kernel::advance(1000);
    std::set<std::pair<int, int>> walls;
    for (const auto &each : pictures) {
        EXPECT_EQ(each->answers, 1);
        EXPECT_EQ(each->request.result, IMG_GRAB_DONE);
        // Rows alternate between the two fields, so a field that came from another camera, or from
        // the middle of a switch, would show as a different colour.
        for (int y = 0; y < 400; ++y) ASSERT_EQ(each->wall(y), each->wall(0)) << y;
        // The camera is part of the pair, so four entries mean that each camera kept its one
        // colour through all its pictures.
        walls.insert({each->request.camera, each->wall(0)});
    }
    EXPECT_EQ(walls.size(), 4u); // one colour a camera
}

TEST_F(Grab, APictureStandsStillHoweverLateItsFieldsAreServed) {
    static kernel::semaphore go_on;
    for (int n = 0; n < 115; ++n) {
        // Where the cameras share a decoder, this leaves it on camera 1, so that the next request
        // has to switch.
        EXPECT_EQ(picture(1).result_after(200), IMG_GRAB_DONE);
        picture next(2);
        ASSERT_EQ(img_grab_request(&next.request, 1), 0);
        // 7 and 60 have no common factor, so the first 60 rounds try each delay from 0 to 59 ms
        // once: round 8 waits 56 ms, round 9 waits 3.
        kernel::advance(7 * n % 60); // the engine is held up at any moment after the switch
        // Deferred routines run one at a time, so this waiting call holds up the engines too.
        // Three PAL fields of 20 ms go by before it is released.
        ASSERT_EQ(iproc_post([](void *) { go_on.wait(); }, nullptr), 0);
        kernel::advance(60);
        go_on.post();
        kernel::advance(400);
        EXPECT_EQ(next.request.result, IMG_GRAB_DONE);
        for (int y = 0; y < 400; ++y) ASSERT_EQ(next.wall(y), next.wall(0)) << n << ", " << y;
    }
}

// All at the same time, where they have decoders of their own.
TEST_F(Grab, CamerasAreGrabbedAtTheirSignalsPace) {
    for (const int fields : {IMG_GRAB_BOTH_FIELDS, IMG_GRAB_FIRST_FIELD, IMG_GRAB_SECOND_FIELD}) {
        std::deque<picture> pictures;
        for (int camera = 1; camera <= decoders(); ++camera) {
            // The first picture is taken beforehand, so that a camera with its own decoder is
            // already shown when the counting starts. The second keeps a request waiting while the
            // other is served.
            pictures.emplace_back(camera, fields).result_after(200);
            pictures.emplace_back(camera, fields);
        }
        for (picture &each : pictures) {
            each.answers = 0;
            each.request.callback = [](img_grab *done) {
                auto &self = *static_cast<picture *>(done->context);
                // The 50th answer ends the chain, as the right side is then not evaluated. Before
                // that the request is posted again from its own callback, where it is no longer in
                // use.
                EXPECT_TRUE(++self.answers == 50 || img_grab_request(done, 1) == 0);
            };
            EXPECT_EQ(img_grab_request(&each.request, 1), 0);
        }
        kernel::advance(1000);
        // Neighbours in the deque belong to the same camera. Together they get the 25 frames of a
        // PAL second, even when just one field of each is wanted.
        for (std::size_t n = 0; n < pictures.size(); n += 2)
            EXPECT_NEAR(pictures[n].answers + pictures[n + 1].answers, 25, 1) << fields;
        // Each pair gives 100 answers, which takes 4 seconds at 25 a second. All chains must have
        // ended before the deque and its buffers go.
        kernel::advance(4000);
    }
}

// A busy machine runs the port's thread late.
TEST_F(Grab, ACameraWhoseFieldsComeLateHasntFailed) {
    static std::atomic<bool> is_busy;
    static kernel::semaphore go_on;
    is_busy = true;
    videoin::plug(0, videoin::pal,
                  [](std::int64_t field, unsigned line, std::span<std::byte> pixels) {
                      // The exchange lets only the first call wait; the later ones draw at once.
                      if (is_busy.exchange(false)) go_on.wait();
                      videoin::test_picture(field, line, pixels);
                  });
    picture late(1);
    ASSERT_EQ(img_grab_request(&late.request, 1), 0);
    kernel::advance(1000);
    // A whole second without fields must bring no answer, not even IMG_GRAB_NO_SIGNAL, while the
    // port's thread is merely late.
    EXPECT_EQ(late.answers, 0);
    go_on.post();
    kernel::advance(200);
    EXPECT_EQ(late.answers, 1);
    EXPECT_EQ(late.request.result, IMG_GRAB_DONE);

    in_task([] { // the decoder is plugged in again
        constexpr unsigned standard = 0x1c;
        const std::uint8_t pal = 1;
        EXPECT_EQ(i2c_put_wait(chip::video_decoder_address[0], 1, standard, 1, &pal), 0);
    });
    kernel::advance(100);
}

TEST_F(Grab, AWindowIsThatPartOfThePicture) {
    picture whole(2);
    picture part(2);
    part.request.start_line = 20;
    part.request.lines = 60;
    part.request.start_pixel = 8;
    part.request.pixels = 704;
    EXPECT_EQ(whole.result_after(200), IMG_GRAB_DONE);
    EXPECT_EQ(part.result_after(200), IMG_GRAB_DONE);
    for (int y = 60; y < 120; ++y) // below the clock
        ASSERT_EQ(std::memcmp(part.pixel(0, y), whole.pixel(8, y + 40), 2 * 200), 0) << y;
}

TEST_F(Grab, ALostCameraFailsAloneAndComesBack) {
    picture lost(4);
    picture other(1);
    EXPECT_EQ(lost.result_after(200), IMG_GRAB_DONE);
    std::filesystem::rename(photo, photo + ".away");
    kernel::advance(300);
    other.answers = 0;
    // Posted just before the lost camera's request, so that both run during the same 400 ms.
    EXPECT_EQ(img_grab_request(&other.request, 1), 0);
    EXPECT_EQ(lost.result_after(400), IMG_GRAB_NO_SIGNAL);
    EXPECT_EQ(other.answers, 1);
    EXPECT_EQ(other.request.result, IMG_GRAB_DONE);
    other.request.operation = lost.request.operation = IMG_GRAB_CAMERA_TEST;
    EXPECT_EQ(lost.result_after(400), IMG_GRAB_NO_SIGNAL);
    EXPECT_EQ(other.result_after(400), IMG_GRAB_DONE);
    std::filesystem::rename(photo + ".away", photo);
    kernel::advance(300);
    EXPECT_EQ(lost.result_after(400), IMG_GRAB_DONE);
    lost.request.operation = IMG_GRAB_VIDEO_RATE;
    // Counting the fields takes a second by itself, hence the longer wait; PAL gives 50.
    EXPECT_EQ(lost.result_after(1200), IMG_GRAB_DONE);
    EXPECT_NEAR(lost.request.field_rate, 50, 1);
}

// Whatever happens to a request, its caller hears of it once, and its buffer is left alone then.
TEST_F(Grab, EveryRequestIsAnsweredOnce) {
    picture halt(1);
    halt.request.operation = IMG_GRAB_HALT;
    for (int ms = 0; ms < 200; ms += 7) {
        picture pictures[] = {{1}, {1}, {2}};
        for (picture &each : pictures) ASSERT_EQ(img_grab_request(&each.request, 1), 0);
        kernel::advance(ms);
        // As ms grows by 7, this goes through the three pictures in turn: 0, 7 and 14 ms choose
        // pictures 0, 1 and 2.
        picture &taken_back = pictures[ms % 3];
        const int before = taken_back.answers;
        // An answered request is no longer in use, so taking it back must fail.
        EXPECT_EQ(img_grab_set_run(&taken_back.request, 0), before == 0 ? 0 : -1);
        kernel::settle();
        // A request that had already begun may go on after the withdrawal, so its memory is
        // checked only after the halt below.
        if (taken_back.request.result == IMG_GRAB_ABANDONED) {
            std::memset(taken_back.memory, 0xee, 576 * line_bytes);
            kernel::advance(50);
            EXPECT_EQ(taken_back.wall(0), 0xeeee);
            EXPECT_EQ(taken_back.wall(1), 0xeeee);
        }
        // No time passes here: the halt must end the remaining requests and itself at once.
        EXPECT_EQ(halt.result_after(0), IMG_GRAB_DONE);
        for (picture &each : pictures) {
            EXPECT_EQ(each.answers, 1);
            std::memset(each.memory, 0xee, 576 * line_bytes);
        }
        // Long enough for three more fields. One still written to the old buffers would overwrite
        // the 0xee in row 0 or row 1, the first rows of the two fields.
        kernel::advance(60);
        for (picture &each : pictures) {
            EXPECT_EQ(each.answers, 1);
            EXPECT_EQ(each.wall(0), 0xeeee);
            EXPECT_EQ(each.wall(1), 0xeeee);
        }
    }
    // Ordinary memory, not from the chip's arena. The pointer isn't null, so the request is
    // accepted and the refusal arrives as its result.
    static std::byte unreachable[64];
    picture bad(3);
    bad.request.buffers[0] = unreachable;
    EXPECT_EQ(bad.result_after(200), IMG_GRAB_BAD_REQUEST);
    picture too_tall(3);
    // 400 lines are within the general limit of 1200 but more than the 288 of a PAL field, so this
    // too is refused only after it was queued.
    too_tall.request.lines = 400;
    too_tall.request.buffers[1] = too_tall.memory;
    too_tall.request.line_bytes = line_bytes;
    EXPECT_EQ(too_tall.result_after(5000), IMG_GRAB_BAD_REQUEST);
    EXPECT_EQ(img_grab_request(&too_tall.request, 1), 0);
    EXPECT_EQ(img_grab_request(&too_tall.request, 1), IMG_GRAB_BUSY);
    kernel::advance(5000);
    picture good(3);
    EXPECT_EQ(good.result_after(200), IMG_GRAB_DONE);
}

TEST_F(Grab, RefusesWhatItCannotQueue) {
    picture late(1);
    {
        // While interrupts are masked nothing empties the queue, so the loop fills it until
        // iproc_post refuses.
        const kernel::interrupt_mask nothing_is_served;
        while (iproc_post([](void *) {}, nullptr) == 0) {
        }
        EXPECT_EQ(img_grab_request(&late.request, 1), IMG_GRAB_BUSY);
    }
    kernel::advance(200);
    EXPECT_EQ(late.answers, 0);
    EXPECT_EQ(late.result_after(200), IMG_GRAB_DONE);
}

TEST_F(Grab, RefusesWhatMakesNoSense) {
    // Makes one change to a sound request and checks that an accepted request is answered once and
    // a refused one never.
    const auto status_with = [](auto change) {
        picture each(1);
        change(each.request);
        const int status = img_grab_request(&each.request, 1);
        kernel::advance(200);
        EXPECT_EQ(each.answers, status == 0 ? 1 : 0);
        return status;
    };
    EXPECT_EQ(status_with([](img_grab &) {}), 0);
    EXPECT_EQ(status_with([](img_grab &each) { each.camera = 0; }), IMG_GRAB_BAD_REQUEST);
    EXPECT_EQ(status_with([](img_grab &each) { each.camera = 5; }), IMG_GRAB_BAD_REQUEST);
    EXPECT_EQ(status_with([](img_grab &each) { each.start_line = 1200; }), IMG_GRAB_BAD_REQUEST);
    EXPECT_EQ(status_with([](img_grab &each) { each.lines = 1201; }), IMG_GRAB_BAD_REQUEST);
    EXPECT_EQ(status_with([](img_grab &each) { each.buffers[1] = nullptr; }), IMG_GRAB_BAD_REQUEST);
    EXPECT_EQ(status_with([](img_grab &each) { each.line_bytes = 0; }), IMG_GRAB_BAD_REQUEST);
    EXPECT_EQ(status_with([](img_grab &each) { each.callback = nullptr; }), IMG_GRAB_BAD_REQUEST);
    EXPECT_EQ(status_with([](img_grab &each) { each.operation = 5; }), IMG_GRAB_BAD_REQUEST);
    // The same null buffer that was refused above is fine when only the first field is wanted.
    EXPECT_EQ(status_with([](img_grab &each) {
                  each.fields = IMG_GRAB_FIRST_FIELD;
                  each.buffers[1] = nullptr;
              }),
              0);
}

// In the same run the signal's fields outgrow 32 bits, which they do after 994 days.
TEST(OneDecoder, DoesTheSame) {
    // The program started below has the variable set and must stop here, or it would start itself
    // again without end.
    if (std::getenv(variable) != nullptr) return;
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    // 2^32 fields of 20 ms, less 500 ms: the count passes 32 bits 25 fields after the start, while
    // the tests run.
    const std::int64_t start_ms = (std::int64_t{1} << 32) * 20 - 500;
    const std::string command =
        "KARTO_UPTIME_MS=" + std::to_string(start_ms) + " " + variable + "=1 '" + program + "' >&2";
    const kernel::outside_kernel it_may_take_a_while;
    EXPECT_EQ(std::system(command.c_str()), 0);
}

} // namespace
