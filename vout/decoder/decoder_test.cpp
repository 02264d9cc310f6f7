/*
 * Runs the decoder against a driver that notes each request as short text and holds pictures back
 * until the test answers them. A request goes from the decoder to `take`, and `answer` sends it
 * back through its callback, which ends in the `done` of the picture. The notes and waiting
 * requests sit in one global, and the decoder's channels outlive each test too, so SetUp brings
 * both to a known state. Calls that wait run in a task of their own, while the test moves the time
 * on with kernel::advance.
 */
#include "vout/decoder/decoder.h"

#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/in_task.h"
#include "vout/osd/osd.h"
#include "vout/port/testing/output.h"

#include <algorithm>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::ElementsAre;

// Plays the framestore: it notes what it is asked for, and answers when the test says so.
struct stand_in {
    // Live and decoded pictures without their last answer. Whoever answers one for good takes it
    // out first, or finish_all would answer it again.
    std::vector<fsto_request *> waiting;
    std::vector<std::string> asked;
    privacy_zone last_area{};
    fsto_display last{};
    fsto_lens lens{};
    // Anything but 0 makes `take` refuse, and then no callback follows.
    int answer = 0;
} framestore;

std::string describe(const fsto_display &display) {
    // Indexed by the operation's number; the empty names are operations that these tests don't
    // expect. Halting camera 3 in segment 1 reads "halt 1:3".
    const char *names[] = {"live", "decode", "clear", "halt all", "", "", "halt"};
    return std::string(names[display.operation]) + " " + std::to_string(display.segment) + ":" +
           std::to_string(display.camera);
}

// With is_last false the request stays open, as a live one does while its camera comes and goes.
void answer(fsto_request *request, int status, bool is_last = true) {
    request->status = status;
    request->is_last = is_last;
    request->callback(0, request);
}

int take(int, fsto_request *request, int repeats) {
    const fsto_display &display = request->display;
    // Noted before the refusal, so refused requests appear in the list as well.
    framestore.asked.push_back(describe(display));
    if (framestore.answer != 0) return framestore.answer;
    if (display.operation == FSTO_LIVE || display.operation == FSTO_DECOMPRESS) {
        EXPECT_EQ(repeats, display.operation == FSTO_LIVE ? fsto_endless : 1);
        framestore.last_area = request->private_area;
        framestore.last = display;
        framestore.waiting.push_back(request);
    } else {
        // Halts and black are answered at once, while the decoder is still inside submit.
        answer(request, 0);
    }
    return 0;
}

constexpr fsto_ops driver = {
    .submit = take,
    .set_lens =
        [](int, int, const fsto_lens &lens) {
            framestore.lens = lens;
            return 0;
        },
};

// A picture as connections bring it.
struct picture {
    explicit picture(int camera, std::string text = "") : comment(std::move(text)) {
        header.camera = camera;
        header.vid_format = PIC_MODE_JPEG_411;
        header.type = PIC_BARE_JPEG;
        header.comment_length = static_cast<int>(comment.size());
        // Matches the 100 bytes of data below; a size of 0 would make it a picture of text only.
        header.size = 100;
        header.time = 1000;
    }
    // `told` travels through the decoder as the plain `argument`, since the lambda can't capture
    // anything if it is to become a function pointer. The vector must live until the picture is
    // answered.
    int show(int segment, int source = 0, std::vector<int> *told = nullptr) {
        const auto done = [](int, int, int, void *argument, int status) {
            if (argument != nullptr) static_cast<std::vector<int> *>(argument)->push_back(status);
        };
        return decode_image_fstore(0, segment,
                                   {.header = &header,
                                    .comment = reinterpret_cast<const std::byte *>(comment.data()),
                                    .data = reinterpret_cast<const std::byte *>(data.data()),
                                    .source = source,
                                    .site = "Depot",
                                    .lens = lens},
                                   done, told);
    }

    pic_struct header;
    fsto_lens lens;
    std::string comment;
    std::string data = std::string(100, '\0');
};

class Decoder : public testing::Test {
  protected:
    static void SetUpTestSuite() { privacy_init(); }
    // The driver comes first, as the calls after it already send requests. decoder_set_layout does
    // nothing when the layout is already 1, hence the separate clearing. The notes are emptied
    // last, because clearing adds to them.
    void SetUp() override {
        fsto_channel_register(0, &driver);
        decoder_register_vars();
        decoder_set_layout(0, 1); // four segments
        decoder_clear_channel(0);
        finish_all();
        framestore.answer = 0;
        framestore.asked.clear();
    }
    void TearDown() override { finish_all(); }
    static void finish_all() {
        // The list is emptied before the first answer, since an answer can let a waiting task
        // submit another picture into it.
        for (fsto_request *each : std::exchange(framestore.waiting, {})) answer(each, -3);
    }
    static std::vector<std::string> asked() { return std::exchange(framestore.asked, {}); }
};

TEST_F(Decoder, BlackSeparatesWhatDoesntBelongTogether) {
    EXPECT_EQ(live_image_fstore(0, 1, 3), 0);
    // Two segments side by side share 640 pixels, so segment 1 begins at 320.
    EXPECT_EQ(framestore.last.width, 320);
    EXPECT_EQ(framestore.last.x, 320);
    EXPECT_THAT(asked(), ElementsAre("live 1:3"));
    EXPECT_EQ(live_image_fstore(0, 1, 4), 0);
    // Another camera in the same segment: the old one is halted, then black, then the new one.
    EXPECT_THAT(asked(), ElementsAre("halt 1:3", "clear 1:3", "live 1:4"));
    EXPECT_EQ(live_image_fstore(0, 2, 4), 0);
    // Camera 4 moves, so its old segment goes black. Segment 2 was empty and needs no black of its
    // own.
    EXPECT_THAT(asked(), ElementsAre("halt 1:4", "clear 1:4", "live 2:4"));

    picture from_elsewhere(4);
    EXPECT_EQ(from_elsewhere.show(1), 0);
    EXPECT_EQ(from_elsewhere.show(2), 0);
    // Segment 1 was cleared when camera 4 left it; segment 2 still had it live, and a decoded
    // picture of the same camera is something else.
    EXPECT_THAT(asked(), ElementsAre("decode 1:4", "halt 2:4", "clear 2:4", "decode 2:4"));
    // 18 channels x 32 segments.
    EXPECT_EQ(find_sysvar("last_seg_display_time")->n_elements, 576);
    // Both pictures came from source 0, which may have two under way; a third would wait.
    finish_all();
    EXPECT_EQ(from_elsewhere.show(2), 0);
    EXPECT_THAT(asked(), ElementsAre("decode 2:4"));

    decoder_set_layout(0, 0);
    // Decoded pictures need no halt. The last black is for the whole monitor, with camera 0
    // because nothing is left there.
    EXPECT_THAT(asked(), ElementsAre("clear 1:4", "clear 2:4", "clear 0:0"));
    EXPECT_EQ(live_image_fstore(0, 1, 3), -2);
    EXPECT_EQ(from_elsewhere.show(1), -2);
}

TEST_F(Decoder, EveryPictureIsCompletedOnce) {
    std::vector<int> told;
    picture one(1);
    // Layout 1 has segments 0 to 3, and sources end at 17.
    EXPECT_EQ(one.show(4, 0, &told), -2);
    EXPECT_EQ(one.show(0, 18, &told), -1);
    framestore.answer = -4;
    // Five are more than the two places of a source, so a place that wasn't given back would make
    // the third call wait.
    for (int n = 0; n < 5; ++n) EXPECT_EQ(one.show(0, 0, &told), -5); // and gives its place back
    framestore.answer = 0;
    // Two refused before the framestore and five by it make seven. `done` hears -1 for each,
    // whatever the call returned.
    EXPECT_THAT(told, ElementsAre(-1, -1, -1, -1, -1, -1, -1));
    told.clear();
    picture empty(1);
    empty.header.size = 0;
    EXPECT_EQ(empty.show(0, 0, &told), 0);
    EXPECT_THAT(told, ElementsAre(0));

    // It may be over, and the picture gone, before the framestore answers.
    static const fsto_ops quick = {.submit = [](int, fsto_request *request, int) {
        answer(request, 0);
        return 0;
    }};
    fsto_channel_register(0, &quick);
    // `forget` deletes the picture inside submit, so the decoder may not read it once it has been
    // handed over.
    auto *const brief = new picture(1);
    const auto forget = [](int, int, int, void *gone, int) { delete static_cast<picture *>(gone); };
    EXPECT_EQ(decode_image_fstore(0, 0,
                                  {.header = &brief->header,
                                   .comment = reinterpret_cast<std::byte *>(brief->comment.data()),
                                   .data = reinterpret_cast<std::byte *>(brief->data.data())},
                                  forget, brief),
              0);
    fsto_channel_register(0, &driver);

    told.clear();
    EXPECT_EQ(one.show(0, 0, &told), 0);
    EXPECT_EQ(one.show(0, 0, &told), 0);
    int third = 1;
    // In a task, because the third picture of source 0 waits; the value 1 shows that the call
    // hasn't returned.
    in_task([&] { third = one.show(0, 0, &told); });
    EXPECT_EQ(third, 1) << "two pictures of its source are under way";
    // Places are counted for each source, so source 1 isn't held up.
    EXPECT_EQ(one.show(0, 1, &told), 0);
    fsto_request *const first = framestore.waiting.front();
    framestore.waiting.erase(framestore.waiting.begin());
    answer(first, -4);
    kernel::settle();
    EXPECT_EQ(third, 0);
    // The second and third picture now hold both places, and nobody answers them: after ten
    // seconds the call gives up.
    in_task([&] { third = one.show(0, 0, &told); });
    kernel::advance(10'100);
    EXPECT_EQ(third, -1);
    finish_all();
    // In order: the first picture's answer, the call that gave up, then finish_all for the second,
    // the third and the one of source 1.
    EXPECT_THAT(told, ElementsAre(-4, -1, -3, -3, -3));
}

TEST_F(Decoder, AHaltIsAnsweredByItsOwnEnd) {
    static std::vector<fsto_request *> halts;
    static const fsto_ops slow = {
        .submit = [](int framestore_number, fsto_request *request, int repeats) {
            // Only halts of a camera are held back; everything else goes the usual way.
            if (request->display.operation != FSTO_HALT_CAMERA)
                return take(framestore_number, request, repeats);
            halts.push_back(request);
            return 0;
        }};
    // No live picture, so it returns without a request and needs no task.
    EXPECT_EQ(decoder_halt_segment(0, 0, 1), 0) << "nothing to halt";
    fsto_channel_register(0, &slow);
    int result = 1;
    const auto halt = [&] { result = decoder_halt_segment(0, 0, 1); };
    live_image_fstore(0, 0, 1);
    in_task(halt);
    kernel::advance(10'100);
    EXPECT_EQ(result, -1);

    // The same camera again, so no black and no further halt: halts[0] is the request that timed
    // out, halts[1] the one made next.
    live_image_fstore(0, 0, 1);
    result = 1;
    in_task(halt);
    answer(halts[0], 0); // ten seconds late
    kernel::settle();
    // Still waiting: the late answer went to the semaphore of the first call.
    EXPECT_EQ(result, 1);
    for (std::size_t i = 1; i < halts.size(); ++i) answer(halts[i], 0);
    kernel::settle();
    EXPECT_EQ(result, 0);
}

TEST_F(Decoder, AFailedCameraIsToldOnceUntilItWorksAgain) {
    // Static, because the hook is a plain function pointer and its lambda can't capture. Segment 2
    // with camera 7 is noted as 2 x 100 + 7 = 207.
    static std::vector<int> failed;
    decoder_set_camfail_hook(
        [](int, int segment, int camera) { failed.push_back(segment * 100 + camera); });
    live_image_fstore(0, 2, 7);
    fsto_request *const live = framestore.waiting.back();
    // Sends a status without ending the live request; settling lets the decoder's task call the
    // hook.
    const auto get = [&](int status) {
        answer(live, status, false);
        kernel::settle();
    };
    get(-2);
    get(-2);
    EXPECT_THAT(failed, ElementsAre(207));
    get(0);
    get(-2);
    // The good picture between the failures makes the next failure count as new.
    EXPECT_THAT(failed, ElementsAre(207, 207));

    asked();
    decoder_set_lens(0, 2, {.type = 1});
    picture why(7);
    // A picture from a file stands for the message shown over a failed camera: no halt, no black,
    // and no lens.
    why.header.flags = PIC_FROM_FILE;
    EXPECT_EQ(why.show(2), 0);
    EXPECT_THAT(asked(), ElementsAre("decode 2:7")) << "the camera comes back by itself";
    EXPECT_EQ(framestore.lens.type, 0);
    get(0);
    // The camera's next good picture brings back the lens that was set before the message.
    EXPECT_EQ(framestore.lens.type, 1);
    decoder_set_lens(0, 2, {});

    // The request of camera 7 still gets answers, but segment 2 now belongs to camera 8.
    live_image_fstore(0, 2, 8);
    get(0);
    get(-2);
    EXPECT_EQ(failed.size(), 2U) << "it isn't shown there any more";
    // The hook would otherwise stay for the tests that follow.
    decoder_set_camfail_hook(nullptr);
}

TEST_F(Decoder, PrivateAreasComeWithThePicture) {
    set_sysvar("privacy_zone_tlx[4]", "100");
    set_sysvar("privacy_zone_tly[4]", "200");
    set_sysvar("privacy_zone_brx[4]", "500");
    set_sysvar("privacy_zone_bry[4]", "1700");
    kernel::settle();
    live_image_fstore(0, 0, 5);
    // Index 4 belongs to camera 5, as cameras count from 1. The bottom of 1700 is cut to 1000.
    EXPECT_EQ(framestore.last_area, (privacy_zone{100, 200, 500, 1000}));
    set_sysvar("privacy_zone_brx[4]", "600");
    // No call asks for the picture again: the changed setting does so by itself.
    kernel::settle();
    EXPECT_EQ(framestore.last_area.right, 600);
    set_sysvar("privacy_zone_brx[4]", "100");
    kernel::settle();
    EXPECT_EQ(framestore.last_area, (privacy_zone{100, 200, 100, 1000}));

    constexpr std::uint32_t other_unit = PIC_FROM_OTHER_UNIT;
    constexpr std::uint32_t replay = PIC_FROM_REPLAY;
    // Only a line that begins with the word counts, so the first is passed over. The numbers are
    // taken times ten and cut to whole ones: 10.05 becomes 100, 70.00 becomes 700.
    const std::string line = "Title: PrivZone:1,1,2,2\r\nPrivZone:10.05,20.00,50.00,70.00\r\n";
    const struct {
        std::string text;
        std::uint32_t flags;
        privacy_zone area;
    } cases[] = {
        {line, 0, {100, 200, 500, 700}},
        {line, other_unit, {100, 200, 500, 700}},
        {line, replay, {}},
        {line, other_unit | replay, {}},
        {"PrivZone:90,80,-4,1e30\r\n", 0, {0, 800, 900, 1000}},
        {"PrivZone:1,2,3\r\n", 0, {0, 800, 900, 1000}}, // that of the picture before
        {"", 0, {}},
    };
    for (const auto &each : cases) {
        // The same camera each time, so no black comes between and the area of the picture before
        // remains known. Corners in the wrong order are swapped and limited to 0 to 1000: 90 and
        // -4 become left 0 and right 900.
        picture one(1, each.text);
        one.header.flags = each.flags;
        EXPECT_EQ(one.show(1), 0);
        EXPECT_EQ(framestore.last_area, each.area) << each.text << each.flags;
        finish_all();
    }

    // A whole JPEG file has its text within.
    picture file(1);
    file.header.type = PIC_WHOLE_JFIF;
    const std::string comment = "Name: x\r\nPrivZone:10,20,30,40\r\n";
    // The length is given as 5 because the text has a zero byte in it. The comment's own length
    // counts its two length bytes as well: 31 characters give 33.
    file.data = std::string("\xFF\xD8\xFF\xFE\0", 5) + static_cast<char>(comment.size() + 2) +
                comment + "\xFF\xDA" + std::string(50, '\0');
    file.header.size = static_cast<int>(file.data.size());
    EXPECT_EQ(file.show(1), 0);
    EXPECT_EQ(framestore.last_area, (privacy_zone{100, 200, 300, 400}));
}

// What is drawn into the text plane over a part of the monitor.
std::size_t ink_in(int left, int top, int width, int height) {
    std::size_t pixels = 0;
    for (int y = top; y < top + height; ++y) {
        // A line has 720 pixels of two bytes. Bytes other than 0 are counted, so one pixel can add
        // two.
        const std::byte *const line = osd_soft_buffer(0) + (y * 720 + left) * 2;
        pixels += static_cast<std::size_t>(width) * 2 -
                  static_cast<std::size_t>(std::count(line, line + width * 2, std::byte{}));
    }
    return pixels;
}

TEST_F(Decoder, NamesAndTimesStandOverThePictures) {
    prepare_output();
    ASSERT_EQ(osd_initialise(0), 0);
    // The picture begins at 40, 32, each segment has 320 x 256 pixels.
    const auto name = [](int x, int y) { return ink_in(40 + x, 32 + y, 320, 16); };
    // The last 16 of the segment's 256 lines, hence 240 further down than the name.
    const auto time = [](int x, int y) { return ink_in(40 + x, 32 + y + 240, 320, 16); };

    timer_set_wall_seconds(1'000'000);
    const auto come = [] { // the first pictures that were asked for
        for (fsto_request *each : std::exchange(framestore.waiting, {})) answer(each, 0);
        kernel::settle();
    };
    live_image_fstore(0, 1, 1);
    kernel::settle();
    EXPECT_EQ(name(320, 0), 0U) << "the picture before may still be seen";
    come();
    EXPECT_GT(name(320, 0), 0U);
    EXPECT_GT(time(320, 0), 0U);
    EXPECT_EQ(name(0, 256), 0U);
    picture one(2);
    one.show(2);
    come();
    EXPECT_GT(name(0, 256), 0U);
    one.header.flags = PIC_FROM_FILE;
    one.show(2);
    // The name and time go when the file's picture is submitted; nothing has been answered yet.
    EXPECT_EQ(name(0, 256) + time(0, 256), 0U);

    set_sysvar("output_title_y[0]", "10");
    set_sysvar("output_titles[0]", "Gate");
    kernel::settle();
    // Row 10 of 16 lines each begins 160 lines down.
    EXPECT_GT(ink_in(40, 32 + 160, 48, 8), 0U);
    const auto title_with = [](const char *text) {
        set_sysvar("output_titles[0]", text);
        kernel::settle();
        return std::vector(osd_soft_buffer(0) + 192 * 1440, osd_soft_buffer(0) + 208 * 1440);
    };
    const auto unknown = title_with("????");
    title_with("Gate");
    // Four characters that can't be drawn look like four question marks. "Gate" comes between, so
    // that the row has to be drawn anew.
    EXPECT_EQ(title_with("大門入口"), unknown) << "nothing is left of the old one";
    set_sysvar("output_titles[0]", "");
    kernel::settle();
    EXPECT_EQ(ink_in(40, 32 + 160, 48, 8), 0U);
    decoder_clear_channel(0);
    EXPECT_EQ(ink_in(0, 0, 720, 576), 0U);

    constexpr int picture_in_picture = 8;
    decoder_set_layout(0, picture_in_picture);
    live_image_fstore(0, 0, 1);
    come();
    EXPECT_GT(name(320, 0), 0U) << "beside the small picture";
    // The upper left corner is left to the small picture, whose name appears there once segment 1
    // shows something.
    EXPECT_EQ(name(0, 0), 0U);
    live_image_fstore(0, 1, 2);
    come();
    EXPECT_GT(name(0, 0), 0U);
    decoder_clear_channel(0);
}

TEST_F(Decoder, EachPictureIsShownThroughTheLensOfItsCamera) {
    const fsto_lens bent{1, -30, 1.25, 12, 11, 320, 240};
    // Nothing is shown there yet: the lens is stored, and the live picture that follows uses it.
    EXPECT_EQ(decoder_set_lens(0, 3, bent), 0);
    live_image_fstore(0, 3, 1);
    EXPECT_EQ(framestore.lens, bent);
    picture ordinary(2);
    ordinary.show(3);
    // A decoded picture brings its own lens, here none, in place of the one that was set.
    EXPECT_EQ(framestore.lens, fsto_lens());
    picture round(3);
    round.lens = bent;
    round.show(3);
    EXPECT_EQ(framestore.lens, bent);
    // Both places of source 0 are taken, so the next picture from it would wait.
    finish_all();
    picture from_file(3);
    from_file.header.flags = PIC_FROM_FILE;
    from_file.show(3);
    EXPECT_EQ(framestore.lens, fsto_lens());
    round.show(3, 1);
    EXPECT_EQ(framestore.lens, bent);
}

} // namespace
