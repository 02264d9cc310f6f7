/*
 * Checks encoders, decoders and image operations through their public functions, against a
 * coprocessor that is started once for all tests. Most tests paint a known scene, send it through
 * an operation and compare samples, sizes or the distance between two pictures. The class `stream`
 * joins an encoder and a decoder by one buffer, so a picture has to be encoded before it can be
 * decoded. Tests share a context and move the kernel's clock themselves; one that changes a
 * setting of the coprocessor puts it back.
 */
#include "pictures/codecs/codecs.h"

#include "platform/chip/chip.h"
#include "platform/dsp/codecs/sessions.h"
#include "runtime/release/release.h"
#include "tests/support/coprocessor.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

#include <gtest/gtest.h>
#include <jpeglib.h>

namespace {

owned_image make_image(int width, int height, image_format format = image_format::ycc420) {
    return owned_image(image_create(width, height, 0, format));
}

// Counts bytes from the start of the plane and leaves the picture's own x and y aside. In the
// planar format a byte is a sample; in the packed one a pixel has two bytes, so callers double
// both x and y.
std::uint8_t &sample(const image_descriptor &picture, std::size_t plane, int x, int y) {
    const int stride = plane == 0 ? picture.stride : picture.chroma_stride;
    return static_cast<std::uint8_t *>(picture.planes[plane])[y * stride + x];
}

// A scene with soft and hard edges, and grain; a square moves with `number`.
void paint(const image_descriptor &picture, int number) {
    // The number is also the seed, so the same number always paints the same picture. Tests that
    // compare the sizes of separate streams depend on it.
    auto random = static_cast<std::uint32_t>(number);
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x) {
            const bool square = std::abs(x - 40 - 4 * number) < 20 && std::abs(y - 60) < 20;
            random = random * 1664525 + 1013904223;
            // The top three bits give grain from 0 to 7. In the last corner of a 352 by 288
            // picture the slope gives 40 + 638 * 140 / 700 = 167, at most 174 with grain, well
            // below the square's 220.
            const auto grain = static_cast<int>(random >> 29);
            sample(picture, 0, x, y) =
                static_cast<std::uint8_t>(square ? 220 : 40 + (x + y) * 140 / 700 + grain);
            // The colour planes have half the width and height, so one sample is written for every
            // two by two pixels.
            if (x % 2 != 0 || y % 2 != 0) continue;
            sample(picture, 1, x / 2, y / 2) = static_cast<std::uint8_t>(square ? 90 : 100 + x / 8);
            sample(picture, 2, x / 2, y / 2) =
                static_cast<std::uint8_t>(square ? 200 : 160 - y / 8);
        }
}

// The lowest of the three planes'.
double psnr(const image_descriptor &one, const image_descriptor &other) {
    // 99 is the top of the scale and stands for equal planes, whose distance would otherwise be
    // infinite.
    double lowest = 99;
    for (std::size_t plane = 0; plane < 3; ++plane) {
        // The planes' sizes are those of ycc420, and the loops follow the first picture: both must
        // be planar and of the same size.
        const int width = one.width / (plane == 0 ? 1 : 2);
        const int height = one.height / (plane == 0 ? 1 : 2);
        double error = 0;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                error += std::pow(sample(one, plane, x, y) - sample(other, plane, x, y), 2);
        // From here on it is the mean square: a mean of 1 gives about 48 dB, one of 6.5 about 40
        // dB.
        error /= width * height;
        lowest = std::min(lowest, error == 0 ? 99 : 10 * std::log10(255 * 255 / error));
    }
    return lowest;
}

using shared_block = std::unique_ptr<std::byte, released_by<chip::arena_free>>;
// Coded data must lie where both processors see it, so a vector wouldn't do. The pointer gives the
// memory back to the arena.
shared_block shared_memory(std::size_t size) {
    return shared_block(static_cast<std::byte *>(chip::arena_allocate(size)));
}

constexpr int width = 352;
constexpr int height = 288;

class Codecs : public testing::Test {
  protected:
    // Runs once before the first test. The context is static because this function has no object
    // to keep it in.
    static void SetUpTestSuite() {
        ASSERT_EQ(start_coprocessor(), 0);
        context = visualContextCreate();
        ASSERT_EQ(visualContextInit(context), 0);
    }
    // Also runs after a failed test, so a rule that loses or delays answers can't reach the next
    // one.
    void TearDown() override { dsp::set_fate_rule(nullptr); }

    static visual_context context;
};
visual_context Codecs::context;

// Encodes the scene's pictures one after the other and decodes what came out.
class stream {
  public:
    // Expectations here don't end the function: googletest's fatal assertions need a function that
    // returns void, which a constructor isn't. The decoder must be selected before it is opened.
    stream(codec kind, visual_context context, int gov_length)
        : kind_(kind), context_(context),
          encoder_(cw_encoder_open(kind, width, height, context, gov_length)),
          decoder_(visual_session_create()) {
        EXPECT_NE(encoder_, nullptr);
        EXPECT_EQ(visualDecoderSelect(decoder_, kind), 0);
        EXPECT_EQ(visualDecoderOpen(decoder_, context), 0);
    }
    // Both sessions are closed before the decoder's memory goes, because closing still uses it.
    ~stream() {
        cw_encoder_close(encoder_);
        EXPECT_EQ(visualDecoderClose(decoder_, context_), 0);
        visual_session_free(decoder_);
    }

    // Every call paints the next picture, also when encoding then fails. `frame` goes in as the
    // wish and comes back as what was done, so callers set it anew for each picture.
    int encode(cw_frame &frame, std::size_t limit = room) {
        paint(*source_, number_++);
        length_ = cw_encode_frame(encoder_, *source_, output_.get(), limit, frame);
        return length_;
    }
    // A failed encode leaves a negative length, which would become a huge size; it counts as no
    // data instead. The Q factor matters for bare JPEG data, which doesn't bring its tables along.
    int decode(int q_factor = 0) {
        return visualDecoderDecode(
            decoder_, context_,
            {.data = {output_.get(), static_cast<std::size_t>(std::max(length_, 0))},
             .width = width,
             .height = height,
             .q_factor = q_factor},
            *decoded_);
    }
    // The file gets a buffer of its own, so the stream's last coded picture stays and can be
    // decoded again afterwards. Width, height and Q factor stay 0, as a whole file has them in its
    // markers.
    int decode_other(std::span<const std::uint8_t> file) {
        const auto data = shared_memory(file.size());
        std::memcpy(data.get(), file.data(), file.size());
        return visualDecoderDecode(decoder_, context_, {.data = {data.get(), file.size()}},
                                   *decoded_);
    }
    // One sample is enough for the pictures of a single level that this is used on.
    int level() const { return sample(*decoded_, 0, 10, 10); }
    int number() const { return number_; }
    // Overwrites 40 bytes from the middle on. The coded picture must have at least 80 bytes, or
    // the damage would reach past its end.
    void damage() { std::memset(output_.get() + length_ / 2, 0xff, 40); }
    void fill_output(int value) { std::memset(output_.get(), value, room); }
    // Looks at the whole buffer, not just at the coded length, so it also finds bytes written
    // behind a picture's end.
    bool output_holds(int value) const {
        return std::all_of(output_.get(), output_.get() + room,
                           [value](std::byte each) { return std::to_integer<int>(each) == value; });
    }
    double quality() const { return psnr(*source_, *decoded_); }
    // Only after an encode that succeeded: the length is taken as it is, and a negative one would
    // make a huge span.
    std::span<const std::uint8_t> coded() const {
        return {reinterpret_cast<const std::uint8_t *>(output_.get()),
                static_cast<std::size_t>(length_)};
    }

  private:
    static constexpr std::size_t room = 200'000;
    codec kind_;
    visual_context context_;
    cw_encoder *encoder_;
    visual_session *decoder_;
    owned_image source_ = make_image(width, height);
    owned_image decoded_ = make_image(width, height);
    shared_block output_ = shared_memory(room);
    // The last result of cw_encode_frame, so -1 or -2 after a failure.
    int length_ = 0;
    // The number of the picture that is painted next: before an encode it names the coming
    // picture, afterwards the one behind it.
    int number_ = 0;
};

TEST_F(Codecs, JpegIsBareDataWithTheTablesOfItsQFactor) {
    stream pictures(codec::jpeg, context, 1);
    int last = 0;
    // From coarse to fine: a lower Q factor must give more bytes than the one before, and a
    // picture closer to the source. The bounds are in dB.
    for (const auto &[q_factor, bound] :
         {std::pair(255, 35), std::pair(50, 39), std::pair(5, 43)}) {
        cw_frame frame = {.quality = q_factor};
        const int length = pictures.encode(frame);
        EXPECT_GT(length, last) << q_factor;
        last = length;
        EXPECT_EQ(pictures.decode(q_factor), 0);
        EXPECT_GT(pictures.quality(), bound) << q_factor;
        const auto coded = pictures.coded();
        // A JPEG file would begin with a marker, and so with 0xff. Of the markers only the end's
        // is there, whose second byte is 0xd9.
        EXPECT_NE(coded[0], 0xff);
        EXPECT_EQ(coded.back(), 0xd9);
    }
    // The same data that was just decoded with Q factor 5 is refused with 0.
    EXPECT_NE(pictures.decode(), 0) << "nobody knows its tables";
}

// A gray file, as other makers' cameras send them, with Huffman tables of its own.
std::vector<std::uint8_t> foreign_jpeg(int level) {
    jpeg_compress_struct library{};
    jpeg_error_mgr errors;
    library.err = jpeg_std_error(&errors);
    jpeg_create_compress(&library);
    std::uint8_t *file = nullptr;
    unsigned long length = 0;
    // Without a buffer the library allocates one, and the caller has to free it.
    jpeg_mem_dest(&library, &file, &length);
    library.image_width = library.image_height = 64;
    library.input_components = 1;
    library.in_color_space = JCS_GRAYSCALE;
    jpeg_set_defaults(&library);
    // Makes the library compute Huffman tables for this picture instead of using the standard
    // ones, so a decoder must take them from the file.
    library.optimize_coding = TRUE;
    jpeg_start_compress(&library, TRUE);
    // One line is enough, as the loop writes the same one 64 times.
    std::vector<std::uint8_t> pixels(64, static_cast<std::uint8_t>(level));
    for (JSAMPROW line = pixels.data(); library.next_scanline < 64;)
        jpeg_write_scanlines(&library, &line, 1);
    // Finishing writes out what is left and sets the final length, so the copy has to come after
    // it. Destroying the compressor leaves the buffer alone.
    jpeg_finish_compress(&library);
    jpeg_destroy_compress(&library);
    std::vector<std::uint8_t> result(file, file + length);
    std::free(file);
    return result;
}

TEST_F(Codecs, ForeignJpegFilesDontChangeHowTheNextPictureIsRead) {
    stream pictures(codec::jpeg, context, 1);
    cw_frame frame = {.quality = 20};
    ASSERT_GT(pictures.encode(frame), 0);
    EXPECT_EQ(pictures.decode(20), 0);
    EXPECT_EQ(pictures.decode_other(foreign_jpeg(255)), 0);
    // White in the file is 255 of the full range; in the range of video it is 16 + 255 * 219 / 255
    // = 235.
    EXPECT_EQ(pictures.level(), 235);
    // The first picture's data again, which now has to be read with its own tables and not with
    // those that the file brought.
    EXPECT_EQ(pictures.decode(20), 0);
    EXPECT_GT(pictures.quality(), 39);
}

// Whether the data begins with the parameters of a sequence.
bool begins_sequence(codec kind, std::span<const std::uint8_t> coded) {
    constexpr std::uint8_t h264[] = {0, 0, 0, 1, 0x67};
    constexpr std::uint8_t mpeg4[] = {0, 0, 1, 0xb0};
    // The data must be at least as long as the bytes compared, so this is for pictures that were
    // encoded without an error.
    return kind == codec::h264 ? std::ranges::equal(coded.first(5), h264)
                               : std::ranges::equal(coded.first(4), mpeg4);
}

constexpr std::array stream_codecs = {codec::h264, codec::mpeg4};

TEST_F(Codecs, StreamsHaveKeyPicturesWhereTheyAreDueOrWanted) {
    for (const codec kind : stream_codecs) {
        stream pictures(kind, context, 4);
        // One letter for each of 16 pictures. With groups of four, key pictures are due at 0 and
        // 4; the one asked for at 6 begins a new group, so the next ones come at 10 and 14, not at
        // 8 and 12.
        for (const char expected : std::string_view("K...K.K...K...K.")) {
            cw_frame frame = {.quality = 4, .second_quality = 6};
            // Read before the encode, so this is the number of the picture about to be painted.
            frame.key = pictures.number() == 6;
            ASSERT_GT(pictures.encode(frame), 0);
            // `key` has changed its meaning by now: it tells what the encoder made.
            EXPECT_EQ(frame.key, expected == 'K') << pictures.number();
            EXPECT_EQ(begins_sequence(kind, pictures.coded()), frame.key) << pictures.number();
            ASSERT_EQ(pictures.decode(), 0) << pictures.number();
            EXPECT_GT(pictures.quality(), 40) << pictures.number();
        }
    }
}

TEST_F(Codecs, DamagedPicturesAreTold) {
    for (const codec kind : {codec::jpeg, codec::h264, codec::mpeg4}) {
        stream pictures(kind, context, 4);
        cw_frame frame = {.quality = 4, .second_quality = 4};
        // More than 1000 bytes, so that the damage lies well inside the picture's data and not in
        // what stands before it.
        ASSERT_GT(pictures.encode(frame), 1000);
        // The intact picture has to be accepted first; otherwise the failure below would prove
        // nothing about the damage.
        EXPECT_EQ(pictures.decode(4), 0);
        pictures.damage();
        EXPECT_NE(pictures.decode(4), 0) << static_cast<int>(kind);
    }
}

// Of a stream's size nobody knows before it is decoded.
TEST_F(Codecs, PicturesLargerThanAnyCamerasAreRefused) {
    const owned_image output = make_image(width, height);
    constexpr std::size_t room = 1 << 20;
    const auto coded = shared_memory(room);
    // 4096 by 3072 is the largest size that is accepted, 16 lines more are too many. The encoder
    // takes both, so the refusal is the decoder's.
    for (const codec kind : {codec::jpeg, codec::h264, codec::mpeg4})
        for (const int lines : {3072, 3088}) {
            const owned_image large = make_image(4096, lines);
            cw_encoder *const encoder = cw_encoder_open(kind, 4096, lines, context);
            cw_frame frame = {.quality = 20, .second_quality = 20};
            const int length = cw_encode_frame(encoder, *large, coded.get(), room, frame);
            cw_encoder_close(encoder);
            ASSERT_GT(length, 0);
            visual_session *const decoder = visual_session_create();
            ASSERT_EQ(visualDecoderSelect(decoder, kind) | visualDecoderOpen(decoder, context), 0);
            const visual_data data = {.data = {coded.get(), static_cast<std::size_t>(length)},
                                      .width = 4096,
                                      .height = lines,
                                      .q_factor = 20};
            EXPECT_EQ(visualDecoderDecode(decoder, context, data, *output) == 0, lines == 3072)
                << static_cast<int>(kind) << " " << lines;
            visualDecoderClose(decoder, context);
            visual_session_free(decoder);
        }
}

TEST_F(Codecs, LargeVideosBeyondTheMemoryShowTheirKeyPictures) {
    constexpr int lines = 2160, pixels = 3840;
    constexpr std::size_t most = 1 << 20;
    const owned_image large = make_image(pixels, lines), output = make_image(width, height);
    const auto coded = shared_memory(most);
    // Groups of three: pictures 0, 3 and 6 are key pictures.
    cw_encoder *const encoder = cw_encoder_open(codec::h264, pixels, lines, context, 3);
    std::array<visual_session *, 2> decoders{};
    for (visual_session *&each : decoders) {
        each = visual_session_create();
        ASSERT_EQ(visualDecoderSelect(each, codec::h264) | visualDecoderOpen(each, context), 0);
    }
    // Leaves room for one large video while two decoders want it. The old value is kept, because
    // the setting holds for the whole coprocessor and not for this test's sessions.
    const int usual = dsp::most_large_videos.exchange(1);
    // A pair for each picture, the first decoder on the left: x is a picture shown, - a failure.
    std::string shown;
    for (int n = 0; n < 9; ++n) {
        cw_frame frame = {.quality = 20, .second_quality = 20};
        const int length = cw_encode_frame(encoder, *large, coded.get(), most, frame);
        ASSERT_GT(length, 0);
        const visual_data data = {.data = {coded.get(), static_cast<std::size_t>(length)},
                                  .width = pixels,
                                  .height = lines};
        for (visual_session *const each : decoders)
            shown += visualDecoderDecode(each, context, data, *output) == 0 ? 'x' : '-';
        shown += ' ';
        if (n == 5) visualDecoderClose(decoders[0], context); // the other one has its place
    }
    // Both show the key pictures 0 and 3, but only the first has the place that predicted pictures
    // need. After picture 5 it is closed; the second takes the place with key picture 6 and then
    // shows 7 and 8 too.
    EXPECT_EQ(shown, "xx x- x- xx x- x- -x -x -x ");
    dsp::most_large_videos = usual;
    // The first decoder was closed in the loop, so one is left to close; both are still to be
    // freed.
    visualDecoderClose(decoders[1], context);
    for (visual_session *const each : decoders) visual_session_free(each);
    cw_encoder_close(encoder);
}

// The first quality is that of key pictures, the second one that of the others.
TEST_F(Codecs, BothQualitiesCount) {
    struct {
        codec kind;
        int good, worse;
    } const cases[] = {{codec::h264, 15, 30}, {codec::mpeg4, 3, 12}};
    for (const auto &[kind, good, worse] : cases) {
        const auto sizes = [kind = kind](int quality, int second_quality) {
            // A new stream for each pair of qualities begins again with picture 0, so the sizes
            // differ by the qualities alone. Groups of 1000 leave the first picture as the only
            // key picture.
            stream pictures(kind, context, 1000);
            const auto encode = [&] {
                cw_frame frame = {.quality = quality, .second_quality = second_quality};
                return pictures.encode(frame);
            };
            const int key = encode();
            int others = 0;
            for (int n = 0; n < 5; ++n) others += encode();
            return std::pair(key, others);
        };
        const auto [good_key, good_others] = sizes(good, good);
        // One quality is made worse at a time: first that of key pictures, which must shrink the
        // key picture, then the other, which must shrink the sum of the five that follow.
        EXPECT_GT(good_key, 1.3 * sizes(worse, good).first);
        EXPECT_GT(good_others, 1.3 * sizes(good, worse).second);
    }
}

TEST_F(Codecs, ARateDecidesTheQualityOfSingleMpeg4Pictures) {
    stream pictures(codec::mpeg4, context, 2);
    constexpr int rate = 150'000;
    int bytes = 0;
    for (int n = 0; n < 75; ++n) {
        // The qualities are the coarsest that MPEG-4 has and would give far fewer choices than the
        // rate needs, so the size has to come from the rate.
        cw_frame frame = {.quality = 31, .second_quality = 31, .single = true, .bit_rate = rate};
        bytes += pictures.encode(frame);
        // The stream was opened with groups of two, but `single` leaves the first picture as the
        // only key picture.
        EXPECT_EQ(frame.key, n == 0);
    }
    // 75 pictures at the default 25 a second are 3 seconds: 3 * 150000 / 8 = 56250 bytes, give or
    // take 15000.
    EXPECT_NEAR(bytes, 3 * rate / 8.0, 0.1 * rate);
}

TEST_F(Codecs, APictureThatFindsNoRoomIsFollowedByAKeyPicture) {
    for (const codec kind : {codec::jpeg, codec::h264, codec::mpeg4}) {
        stream pictures(kind, context, 100);
        cw_frame frame = {.quality = 2, .second_quality = 2};
        // Shows that a picture of this quality needs more than the 500 bytes that the next one is
        // given.
        EXPECT_GT(pictures.encode(frame), 500);
        frame = {.quality = 2, .second_quality = 2, .key = true};
        EXPECT_EQ(pictures.encode(frame, 500), -2);
        // Set anew, because a `key` left over from the last picture would count as a request. None
        // is made here and the group of 100 is far from its end, so the key picture comes from the
        // failure alone.
        frame = {.quality = 2, .second_quality = 2};
        EXPECT_GT(pictures.encode(frame), 500);
        EXPECT_TRUE(frame.key);
    }
}

TEST_F(Codecs, SessionsThatRestedBeginAnewWithAKeyPicture) {
    for (const codec kind : stream_codecs) {
        // Groups of 100 keep regular key pictures out of the test, so one after the first comes
        // from a rest.
        stream pictures(kind, context, 100);
        const auto encode = [&] {
            cw_frame frame = {.quality = 10, .second_quality = 10};
            EXPECT_GT(pictures.encode(frame), 0);
            return frame.key;
        };
        EXPECT_TRUE(encode());
        EXPECT_EQ(pictures.decode(), 0);
        // 59 seconds are less than the minute after which a session begins anew, so the encoder
        // goes on with a predicted picture. That one is never given to the decoder.
        kernel::advance(59'000);
        EXPECT_FALSE(encode());
        kernel::advance(2'000); // only the decoder has had nothing to do for a minute
        EXPECT_FALSE(encode());
        // At 61 seconds the encoder has rested for 2, but the decoder since the start. It can't
        // build on what it had, and a predicted picture fails.
        EXPECT_NE(pictures.decode(), 0) << "the pictures before this one are missing";
        // Now the encoder has rested for over a minute too. Its key picture needs nothing before
        // it, so the decoder can begin again with it.
        kernel::advance(61'000);
        EXPECT_TRUE(encode());
        EXPECT_EQ(pictures.decode(), 0);
    }
}

TEST_F(Codecs, CameraPicturesKeepTheirColoursInEveryFormatAndSize) {
    const owned_image camera = make_image(width, height, image_format::ycc422i);
    const owned_image planes = make_image(width, height);
    paint(*planes, 0);
    // Scaling to the same size changes just the format, here from planes to the camera's packed
    // pixels; the next scaling goes back.
    ASSERT_EQ(image_scale(context, *planes, *camera), 0);
    const owned_image back = make_image(width, height);
    ASSERT_EQ(image_scale(context, *camera, *back), 0);
    EXPECT_GT(psnr(*planes, *back), 45);

    // Straight from the camera's format.
    const std::size_t room = 100'000;
    const auto output = shared_memory(room);
    for (const codec kind : {codec::jpeg, codec::h264}) {
        cw_encoder *const encoder = cw_encoder_open(kind, width, height, context);
        visual_session *const decoder = visual_session_create();
        ASSERT_EQ(visualDecoderSelect(decoder, kind) | visualDecoderOpen(decoder, context), 0);
        cw_frame frame = {.quality = 10, .second_quality = 10};
        const int length = cw_encode_frame(encoder, *camera, output.get(), room, frame);
        ASSERT_GT(length, 0);
        const visual_data coded = {.data = {output.get(), static_cast<std::size_t>(length)},
                                   .width = width,
                                   .height = height,
                                   .q_factor = 10};
        ASSERT_EQ(visualDecoderDecode(decoder, context, coded, *back), 0);
        // Compared with the planes that the camera's picture was made from, so the loss of the
        // conversion counts as well as that of the codec.
        EXPECT_GT(psnr(*planes, *back), 38);
        visualDecoderClose(decoder, context);
        visual_session_free(decoder);
        cw_encoder_close(encoder);
    }

    // A quarter of the picture, scaled up into the middle of another one.
    image_descriptor part = *planes;
    part.x = 80;
    part.y = 60;
    part.width = 40;
    part.height = 30;
    image_descriptor middle = *back;
    middle.x = 100;
    middle.y = 100;
    middle.width = 80;
    middle.height = 60;
    // The column just left of the target, remembered to show that the scaling stays inside its
    // rectangle.
    const int outside = sample(*back, 0, 99, 100);
    ASSERT_EQ(image_scale(context, part, middle), 0);
    // The target is twice as large as the part. (140, 130) lies 40 and 30 inside it, which is 20
    // and 15 inside the part, and so (100, 75) in the source.
    EXPECT_NEAR(sample(*back, 0, 140, 130), sample(*planes, 0, 100, 75), 8);
    EXPECT_EQ(sample(*back, 0, 99, 100), outside);

    // The same size and format: nothing beside it changes.
    std::memset(camera->planes[0], 77, std::size_t{2} * width * height);
    const owned_image small = make_image(40, 30, image_format::ycc422i);
    std::memset(small->planes[0], 99, std::size_t{2} * 40 * 30);
    // Two bytes a pixel make 2 * width bytes from one line to the next: the small picture goes
    // into the large one's memory.
    image_descriptor place = image_over(camera->planes[0], 40, 30, 2 * width);
    place.x = 20;
    ASSERT_EQ(image_scale(context, *small, place), 0);
    const auto *const line = static_cast<const std::uint8_t *>(camera->planes[0]);
    // The picture covers pixels 20 to 59 of the line. Pixel 59 begins at byte 118 and has changed,
    // pixel 60 at byte 120 hasn't.
    EXPECT_EQ(line[2 * 59], 99);
    EXPECT_EQ(line[2 * 60], 77);
}

TEST_F(Codecs, CoversWhatAMaskShows) {
    const owned_image planes = make_image(64, 32);
    const owned_image camera = make_image(64, 32, image_format::ycc422i);
    paint(*planes, 0);
    ASSERT_EQ(image_scale(context, *planes, *camera), 0);
    // One bit a pixel: 64 pixels are 8 bytes a line, for 32 lines.
    const auto mask = shared_memory(8 * 32);
    std::fill_n(mask.get(), 8 * 32, std::byte{});
    for (int y = 8; y < 16; ++y) mask.get()[8 * y + 2] = std::byte{0xff}; // pixels 16 to 23
    // Taken before the covering and through the same conversion as the result, so both are rounded
    // alike and uncovered pixels can be compared exactly.
    const owned_image before = make_image(64, 32);
    ASSERT_EQ(image_scale(context, *camera, *before), 0);
    // Cr 0x80, Y 0x10 and Cb 0x80 are black, so covered pixels must have luma 16.
    ASSERT_EQ(image_cover(context, *camera, mask.get(), 8, 0x801080), 0);
    ASSERT_EQ(image_scale(context, *camera, *planes), 0);
    for (int y = 0; y < 32; ++y)
        for (int x = 0; x < 64; ++x) {
            const bool covered = x / 8 == 2 && y / 8 == 1;
            EXPECT_EQ(sample(*planes, 0, x, y), covered ? 16 : sample(*before, 0, x, y));
        }
}

TEST_F(Codecs, TheFilterTakesNoiseAndLeavesMovement) {
    const owned_image fresh = make_image(64, 32, image_format::ycc422i);
    const owned_image kept = make_image(64, 32, image_format::ycc422i_601);
    const std::size_t size = 64 * 32 * 2;
    const auto fill = [&](const owned_image &picture, int level) {
        std::memset(picture->planes[0], level, size);
        return static_cast<const std::uint8_t *>(picture->planes[0]);
    };
    // Points into `kept`, where the filter leaves its result, so it shows the newest one after
    // each call.
    const std::uint8_t *const result = fill(kept, 100);
    fill(fresh, 104);
    ASSERT_EQ(image_filter_3d(context, *fresh, *kept), 0);
    // A small difference counts as noise: 100 and 104 meet at 102. The last byte is looked at, so
    // the filter has to reach the picture's end.
    EXPECT_EQ(result[size - 1], 102);
    fill(fresh, 200);
    ASSERT_EQ(image_filter_3d(context, *fresh, *kept), 0);
    // The step from 102 to 200 is too large for noise and is taken over at once, without a trail
    // of the old picture.
    EXPECT_EQ(result[size - 1], 200);
}

// ---------------------------------------------------------------- fields, text, maps

// A line's luma and colours.
void fill_line(const image_descriptor &picture, int y, int luma, int chroma) {
    for (int x = 0; x < 2 * picture.width; x += 2) {
        sample(picture, 0, x, 2 * y) = static_cast<std::uint8_t>(chroma);
        sample(picture, 0, x + 1, 2 * y) = static_cast<std::uint8_t>(luma);
    }
}
int luma_at(const image_descriptor &picture, int x, int y) {
    return sample(picture, 0, 2 * x + 1, 2 * y);
}

TEST_F(Codecs, FieldsOfDifferentTimesBecomeOnePictureWithoutCombs) {
    const owned_image from = make_image(64, 32, image_format::ycc422i);
    const owned_image to = make_image(64, 32, image_format::ycc422i);
    struct {
        deinterlace_method method;
        int luma; // of what was 200 in field 0 and 40 in field 1
    } const cases[] = {{deinterlace_method::repeat, 200},
                       {deinterlace_method::interpolate, 200},
                       {deinterlace_method::adaptive, 200},
                       {deinterlace_method::filter, 120}};
    // Field 0 is the one to trust. Three methods keep its 200 where the fields differ; the filter
    // mixes both to (200 + 40) / 2 = 120.
    for (const auto &[method, luma] : cases) {
        ASSERT_EQ(image_deinterlace_setup(context, {.method = method}), 0);
        // The upper half stands still and has a soft slope.
        for (int y = 0; y < 32; ++y)
            fill_line(*from, y, y < 16 ? 40 + 2 * y : y % 2 == 0 ? 200 : 40, 128);
        ASSERT_EQ(image_deinterlace(context, *from, *to, 0), 0);
        // Begins at 18, as the lines around 16 also see the still half above.
        for (int y = 18; y < 32; ++y) EXPECT_NEAR(luma_at(*to, 33, y), luma, 1) << y;
        // The slope rises by 2 a line, so a method that repeats the line above is off by 2, which
        // the tolerance allows.
        for (int y = 1; y < 15; ++y) EXPECT_NEAR(luma_at(*to, 33, y), 40 + 2 * y, 2) << y;
    }
    ASSERT_EQ(image_scale(context, image_field(*from, 1), *to), 0);
    EXPECT_EQ(luma_at(*to, 20, 30), 40);
    // One picture is packed and the other planar, which is refused.
    EXPECT_NE(image_deinterlace(context, *from, *make_image(64, 32), 0), 0);
}

TEST_F(Codecs, TextLiesOverPicturesAndMirrorsTurnThem) {
    const owned_image below = make_image(64, 32, image_format::ycc422i);
    const owned_image text = make_image(64, 32, image_format::ycc422i);
    const owned_image to = make_image(64, 32, image_format::ycc422i);
    for (int y = 0; y < 32; ++y) {
        fill_line(*below, y, 100, 128);
        // Both bytes 0, so the text shows nothing until a pixel is set.
        fill_line(*text, y, 0, 0);
    }
    sample(*text, 0, 2 * 10, 0) = 90;
    sample(*text, 0, 2 * 10 + 1, 0) = 235;
    ASSERT_EQ(image_overlay(context, *below, *text, *to), 0);
    EXPECT_EQ(luma_at(*to, 9, 0), 100);
    EXPECT_EQ(luma_at(*to, 10, 0), 235);
    EXPECT_EQ(luma_at(*to, 12, 0), 100);
    ASSERT_EQ(image_mirror(context, *to), 0);
    // In 64 columns, 10 becomes 63 - 10 = 53. Two pixels share their colours, so 10 and 11 become
    // 52 and 53, and the first colour of the pair is again found with the even pixel.
    EXPECT_EQ(luma_at(*to, 53, 0), 235);
    EXPECT_EQ(sample(*to, 0, 2 * 52, 0), 90);
    EXPECT_EQ(luma_at(*to, 10, 0), 100);
}

// The source's luma tells the column, its chroma the line.
TEST_F(Codecs, AViewIntoALensLooksWhereItIsTurned) {
    const owned_image from = make_image(200, 200, image_format::ycc422i);
    const owned_image to = make_image(64, 64, image_format::ycc422i);
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 200; ++x) {
            // The offset of 20 is taken off again when the result is read. The largest value is 20
            // + 199 = 219, which fits a byte.
            sample(*from, 0, 2 * x, 2 * y) = static_cast<std::uint8_t>(20 + y);
            sample(*from, 0, 2 * x + 1, 2 * y) = static_cast<std::uint8_t>(20 + x);
        }
    const auto points = shared_memory(image_map_size(64, 64));
    const image_map map = {points.get(), 64, 64};
    using enum dsp::lens_angles;
    struct {
        dsp::lens_angles angles;
        int pitch, pan, tilt;
        int x, y;     // that the view's middle shows
        int got_tilt; // where it differs
    } const cases[] = {
        {upright, 0, 0, 0, 100, 100, 0},
        {upright, 0, 450, 0, 145, 100, 0},
        {upright, 0, 0, -450, 100, 55, -450},
        {upright, -900, 900, -450, 145, 100, -450},
        {from_axis, 0, 0, 450, 145, 100, 450},
        {from_axis, 900, 900, 450, 100, 145, 450},
        {from_horizon, 0, 1800, 450, 55, 100, 450},
        {from_horizon, 0, 0, 1200, 100, 100, 900},
    };
    for (const auto &[angles, pitch, pan, tilt, x, y, got_tilt] : cases) {
        lens_view view = {.angles = angles,
                          .diameter = 180,
                          .centre_x = 100,
                          .centre_y = 100,
                          .pitch = pitch,
                          .pan = pan,
                          .tilt = tilt};
        ASSERT_EQ(image_map_lens(context, view, map), 0);
        // A tilt of 1200 from the horizon comes back as 900; the other tilts in the table are
        // kept.
        EXPECT_EQ(view.tilt, got_tilt);
        ASSERT_EQ(image_warp(context, *from, map, *to), 0);
        // Pixel (32, 32) is the middle of the view. Its luma less 20 is the source's column, its
        // chroma less 20 the line.
        EXPECT_NEAR(luma_at(*to, 32, 32) - 20, x, 2) << pitch << ' ' << pan << ' ' << tilt;
        EXPECT_NEAR(sample(*to, 0, 2 * 32, 2 * 32) - 20, y, 2)
            << pitch << ' ' << pan << ' ' << tilt;
    }
    // 90 degrees to the side, the middle of the view lies on the rim of the round picture, so its
    // right half looks past it.
    lens_view edge = {.diameter = 180, .centre_x = 100, .centre_y = 100, .pan = 900};
    ASSERT_EQ(image_map_lens(context, edge, map), 0);
    ASSERT_EQ(image_warp(context, *from, map, *to), 0);
    EXPECT_EQ(luma_at(*to, 63, 32), 16) << "the lens shows nothing behind itself";
    // The map was made for 64 by 64 pixels, and this output has 200 by 200.
    EXPECT_NE(image_warp(context, *from, map, *from), 0) << "of another size";
}

// ---------------------------------------------------------------- several callers, missing answers

// Encodes a few pictures in a context of its own.
struct caller {
    // Sizes stand for the pictures here: all callers paint the same scenes, so a session that
    // another one disturbed would show a different size.
    std::vector<int> lengths;
    void run() {
        const visual_context own = visualContextCreate();
        stream pictures(codec::h264, own, 5);
        for (int n = 0; n < 10; ++n) {
            cw_frame frame = {.quality = 20, .second_quality = 25};
            lengths.push_back(pictures.encode(frame));
        }
    }
};

TEST_F(Codecs, CallersSideBySideGetWhatOneAloneGets) {
    std::array<caller, 5> callers;
    // The first caller runs alone and gives the sizes to compare with; the other four then run at
    // the same time.
    callers[0].run();
    std::vector<kernel::thread *> threads;
    for (std::size_t n = 1; n < callers.size(); ++n)
        threads.push_back(kernel::thread_create(
            "caller", [](void *self) { static_cast<caller *>(self)->run(); }, &callers[n], 0, 21));
    // The lengths may be read only after all threads have ended.
    for (kernel::thread *each : threads) kernel::thread_join(each);
    for (const caller &each : callers) EXPECT_EQ(each.lengths, callers[0].lengths);
}

// Nobody writes into the caller's memory after the call has failed, and no late answer meets the
// next call.
TEST_F(Codecs, ALostOrLateAnswerIsAFailureThatLeavesNothingBehind) {
    stream pictures(codec::jpeg, context, 1);
    // Static, because the thread's function is a plain function pointer: a lambda becomes one only
    // when it captures nothing.
    static int length;
    static stream *shared;
    shared = &pictures;
    const auto encode_in_thread = [] {
        // Neither a failure nor the size of a picture, so it would show that the thread never
        // stored its result.
        length = 1;
        kernel::thread *const thread = kernel::thread_create(
            "caller",
            [](void *) {
                cw_frame frame = {.quality = 20};
                length = shared->encode(frame);
            },
            nullptr, 0, 21);
        // The encoding thread is blocked in its call, so this one moves the clock: 1.5 seconds are
        // beyond the second after which an unanswered call is given up.
        kernel::advance(1'500);
        kernel::thread_join(thread);
        return length;
    };
    const int usual = encode_in_thread();
    EXPECT_GT(usual, 1000);
    // One answer never comes; the other comes after 2 seconds, when the caller has given up
    // already.
    for (const dsp::fate_rule rule :
         {dsp::fate_rule{[](std::span<const std::byte>) { return dsp::fate{.lost = true}; }},
          dsp::fate_rule{
              [](std::span<const std::byte>) { return dsp::fate{.delay_ms = 2'000}; }}}) {
        dsp::set_fate_rule(rule);
        // A known pattern in the whole buffer, so that any later write would show.
        pictures.fill_output(0x55);
        EXPECT_EQ(encode_in_thread(), -1);
        dsp::set_fate_rule(nullptr);
        // Time for the delayed answer to arrive while no call is waiting, before the buffer is
        // checked.
        kernel::advance(3'000);
        EXPECT_TRUE(pictures.output_holds(0x55));
        // The next call gets an answer of its own. Its size is close to the usual one but not
        // equal, as the scene has moved on.
        EXPECT_NEAR(encode_in_thread(), usual, 200);
    }
    // The stream ends with this test, while the static pointer would stay.
    shared = nullptr;
}

// ---------------------------------------------------------------- small things

TEST_F(Codecs, RefusesWhatIsNoPicture) {
    // Copies of a good description with one thing wrong in each: a plane outside the shared
    // memory, lines closer together than they are wide, a height beyond the memory, and a format
    // that doesn't exist.
    const owned_image good = make_image(64, 32);
    image_descriptor elsewhere = *good;
    int local = 0;
    elsewhere.planes[1] = &local;
    image_descriptor narrow = *good;
    narrow.stride = 32;
    image_descriptor endless = *good;
    endless.height = 1 << 30;
    image_descriptor unknown = *good;
    unknown.format = static_cast<image_format>(3);
    for (const image_descriptor &bad : {elsewhere, narrow, endless, unknown}) {
        // As source and as target, since both descriptions have to be checked.
        EXPECT_NE(image_scale(context, bad, *good), 0);
        EXPECT_NE(image_scale(context, *good, bad), 0);
    }
    EXPECT_NE(image_scale(context + 100, *good, *good), 0);
    EXPECT_EQ(cw_encoder_open(static_cast<codec>(7), 64, 32, context), nullptr);
    EXPECT_EQ(image_create(64, 32, 0, static_cast<image_format>(3)), nullptr);
    // 2^40 pixels, a number that doesn't fit 32 bits: the size must be refused, not wrapped round
    // to a small one.
    EXPECT_EQ(image_create(1 << 20, 1 << 20, 0, image_format::ycc420), nullptr);
}

TEST_F(Codecs, QualityStepsTowardsATargetSize) {
    EXPECT_EQ(cw_jpeg_quality_step(50, 20'000, 20'000), 50);
    // Twice the target raises the Q factor, which makes the next picture smaller; half of it
    // lowers the factor by as much.
    EXPECT_EQ(cw_jpeg_quality_step(50, 40'000, 20'000), 60);
    EXPECT_EQ(cw_jpeg_quality_step(50, 10'000, 20'000), 40);
    // The size is far above the target, but the Q factor stops at 255, the end of its range.
    EXPECT_EQ(cw_jpeg_quality_step(250, 1'000'000, 1), 255);
    EXPECT_EQ(cw_jpeg_quality_step(2, 1, 1), 2);
}

} // namespace
