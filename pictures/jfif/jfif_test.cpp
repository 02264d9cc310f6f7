#include "pictures/jfif/jfif.h"

#include "runtime/text/text.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include <jpeglib.h>

namespace {

using bytes = std::vector<std::uint8_t>;

struct picture_file {
    int width = 64;
    int height = 48;
    int quality = 100;       // percent: Q factor 50
    bool own_tables = false; // for Huffman codes
    bool progressive = false;
    int restarts = 0;
    int vertical_sampling = 2;
    std::string comment = {};
};

// As some other program writes it.
bytes encode(const picture_file &wanted) {
    jpeg_error_mgr errors;
    jpeg_compress_struct encoder;
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    unsigned char *output = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&encoder, &output, &size);
    encoder.image_width = static_cast<JDIMENSION>(wanted.width);
    encoder.image_height = static_cast<JDIMENSION>(wanted.height);
    encoder.input_components = 3;
    encoder.in_color_space = JCS_YCbCr;
    jpeg_set_defaults(&encoder);
    jpeg_set_linear_quality(&encoder, wanted.quality, TRUE);
    encoder.comp_info[0].v_samp_factor = wanted.vertical_sampling;
    encoder.optimize_coding = wanted.own_tables ? TRUE : FALSE;
    encoder.restart_in_rows = wanted.restarts;
    if (wanted.progressive) jpeg_simple_progression(&encoder);
    jpeg_start_compress(&encoder, TRUE);
    if (!wanted.comment.empty())
        jpeg_write_marker(&encoder, JPEG_COM,
                          reinterpret_cast<const JOCTET *>(wanted.comment.data()),
                          static_cast<unsigned>(wanted.comment.size()));
    bytes line(static_cast<std::size_t>(wanted.width) * 3);
    while (encoder.next_scanline < encoder.image_height) {
        for (std::size_t i = 0; i < line.size(); ++i)
            line[i] = static_cast<std::uint8_t>(i * 7 + encoder.next_scanline * 5 % 90);
        JSAMPROW row = line.data();
        jpeg_write_scanlines(&encoder, &row, 1);
    }
    jpeg_finish_compress(&encoder);
    jpeg_destroy_compress(&encoder);
    const bytes file(output, output + size);
    std::free(output);
    return file;
}

// The pixels, or nothing when the library has a complaint.
bytes decode(std::span<const std::uint8_t> file) {
    jpeg_error_mgr errors;
    jpeg_decompress_struct decoder;
    decoder.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&decoder);
    jpeg_mem_src(&decoder, file.data(), file.size());
    jpeg_read_header(&decoder, TRUE);
    decoder.out_color_space = JCS_YCbCr;
    jpeg_start_decompress(&decoder);
    bytes pixels;
    bytes line(decoder.output_width * 3);
    while (decoder.output_scanline < decoder.output_height) {
        JSAMPROW row = line.data();
        jpeg_read_scanlines(&decoder, &row, 1);
        pixels.insert(pixels.end(), line.begin(), line.end());
    }
    jpeg_finish_decompress(&decoder);
    const bool is_clean = errors.num_warnings == 0;
    jpeg_destroy_decompress(&decoder);
    return is_clean ? pixels : bytes();
}

pic_struct some_picture() {
    pic_struct picture{.type = PIC_BARE_JPEG, .camera = 3, .vid_format = PIC_MODE_JPEG_411};
    picture.q_factor = 50;
    picture.width = 64;
    picture.height = 48;
    picture.time = 1'700'000'000;
    picture.milliseconds = 12'345;
    picture.utc_offset = 330;
    std::snprintf(picture.title, sizeof picture.title, "Gate");
    std::snprintf(picture.locale, sizeof picture.locale, "en");
    return picture;
}

std::string text_of(std::span<const std::uint8_t> data) {
    return {data.begin(), data.end()};
}

TEST(Jfif, WritesFilesThatEveryoneReads) {
    const bytes original = encode({});
    pic_struct parsed;
    const int data_at = parse_jfif_header_ext(original, &parsed, nullptr, true);
    ASSERT_GT(data_at, 0);
    EXPECT_EQ(parsed.q_factor, 50);
    const std::span data(original.data() + data_at,
                         original.size() - static_cast<std::size_t>(data_at));

    const std::string comment = "Site-Id: Depot\r\n";
    const std::span comment_bytes(reinterpret_cast<const std::uint8_t *>(comment.data()),
                                  comment.size());
    for (const bool with_maker_segment : {false, true}) {
        bytes file(20000);
        const int size = jfif_make_image(some_picture(), comment_bytes, jfif_find_eoi(data), file,
                                         with_maker_segment);
        ASSERT_GT(size, 0);
        file.resize(static_cast<std::size_t>(size));
        EXPECT_EQ(decode(file), decode(original));

        pic_struct back;
        jfif_details details;
        const int back_at = parse_jfif_header_ext(file, &back, &details, true);
        EXPECT_EQ(back_at % 4, 0);
        EXPECT_STREQ(back.title, "Gate");
        EXPECT_EQ(back.camera, 3);
        EXPECT_EQ(back.time, 1'700'000'000);
        EXPECT_EQ(back.milliseconds, 345U);
        EXPECT_EQ(back.utc_offset, 330);
        EXPECT_EQ(details.site_id, "Depot");
        EXPECT_EQ(back.size, size - back_at - 2);
        EXPECT_TRUE(!with_maker_segment || file[52] == (5 | 0x40)) << "five and a half hours";

        for (std::size_t room = 0; room < static_cast<std::size_t>(back_at); room += 13)
            EXPECT_EQ(jfif_write_header_ext(some_picture(), comment_bytes,
                                            std::span(file).first(room), with_maker_segment),
                      0);
    }
}

TEST(Jfif, TellsWhatThePictureShows) {
    bytes output(1000);
    output.resize(static_cast<std::size_t>(jfif_format_text_header(some_picture(), output)));
    EXPECT_EQ(text_of(output), "Version: 00.02\r\nNumber: 3\r\nName: Gate\r\nDate: 14/11/2023\r\n"
                               "Time: 22:13:20\r\nMSec: 345\r\nLocale: en\r\nUTCoffset: 330\r\n");

    pic_struct picture = some_picture();
    strncpy_term(picture.title, "A\r\nDate: 1/1/2000");
    output.resize(1000);
    output.resize(static_cast<std::size_t>(jfif_format_text_header(picture, output)));
    EXPECT_NE(text_of(output).find("Name: A  Date: 1/1/2000\r\n"), std::string::npos);

    parse_jfif_text_header("Name: Number: 9\r\nNumber: 4\r\nActive-alarms: 0000000F\r\n"
                           "Date: 01/01/1900\r\nTime: 00:00:00\r\n",
                           &picture, nullptr);
    EXPECT_EQ(picture.camera, 4) << "a title that looks like a key is a title";
    EXPECT_EQ(picture.active_alarms, 15U);
    EXPECT_EQ(picture.time, 0U) << "nobody knows";

    picture.time = 2'300'000'000; // 2042
    output.resize(1000);
    output.resize(static_cast<std::size_t>(jfif_format_text_header(picture, output)));
    EXPECT_NE(text_of(output).find("Date: 19/11/2042\r\n"), std::string::npos);
    picture.time = 0;
    parse_jfif_text_header(text_of(output), &picture, nullptr);
    EXPECT_EQ(picture.time, 2'300'000'000);
}

TEST(Jfif, FindsTheQFactorOfATable) {
    for (int factor = 1; factor <= 255; ++factor) {
        const int found = jfif_match_q_factor(jfif_quality_tables(factor).luminance);
        EXPECT_EQ(jfif_quality_tables(found).luminance, jfif_quality_tables(factor).luminance);
    }
    jfif_table foreign = jfif_quality_tables(80).luminance;
    foreign[23] = 1; // some encoders change this one
    EXPECT_EQ(jfif_match_q_factor(foreign), 80);
    foreign[40] += 3;
    EXPECT_EQ(jfif_match_q_factor(foreign), 80);
    foreign.fill(255);
    EXPECT_EQ(jfif_match_q_factor(foreign), 255);
}

TEST(Jfif, LoadsFilesOfAnyOriginWithoutLoss) {
    const struct {
        const char *what;
        picture_file file;
    } cases[] = {
        {"plain", {}},
        {"tables of its own", {.own_tables = true}},
        {"restarts", {.restarts = 1}},
        {"progressive", {.progressive = true}},
        {"two by one", {.own_tables = true, .vertical_sampling = 1, .comment = "Name: Yard\r\n"}},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.what);
        bytes original = encode(each.file);
        const bytes pixels = decode(original);
        original.insert(original.begin(), {0, 0}); // junk
        bytes stored;
        ASSERT_EQ(jfif_load(original, &stored), 0);
        const std::span whole(stored);
        const pic_struct picture = pic_header_load(whole.first<pic_header_size>());
        EXPECT_EQ(picture.flags, PIC_FROM_FILE);
        EXPECT_STREQ(picture.title, each.file.comment.empty() ? "" : "Yard");
        bytes file(20000);
        file.resize(static_cast<std::size_t>(
            jfif_make_image(picture, {}, whole.subspan(pic_header_size), file, false)));
        EXPECT_EQ(decode(file), pixels);
    }
    bytes stored;
    const bytes file = encode({});
    EXPECT_EQ(jfif_load(std::span(file).first(300), &stored), -1);
}

TEST(Jfif, LabelsFilesAnew) {
    const bytes original = encode({.comment = "Name: Old\r\n"});
    bytes output(original.size() + 1000);
    const int size = jfif_add_text_header(
        original, {.site_id = "Depot", .camera = 2, .title = "New", .frame_number = 7}, output);
    ASSERT_GT(size, 0);
    output.resize(static_cast<std::size_t>(size));
    pic_struct picture;
    EXPECT_GT(parse_jfif_header_ext(output, &picture, nullptr, true), 0);
    EXPECT_STREQ(picture.title, "New");
    EXPECT_EQ(text_of(output).find("Old"), std::string::npos);
    EXPECT_EQ(decode(output), decode(original));
}

} // namespace
