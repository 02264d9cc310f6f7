#include "delivery/formats/formats.h"

#include "pictures/jfif/jfif.h"
#include "runtime/bytes/bytes.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"
#include "tests/support/tcp_pair.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using namespace std::string_literals;

img_ref picture(pic_format format, std::string_view data) {
    img_struct *const img = imgrequest_alloc_image_structure();
    pic_struct &header = *img_header(img);
    header.type = format <= PIC_MODE_JPEG_411 ? std::uint32_t{PIC_BARE_JPEG} : 0;
    header.camera = 3;
    header.vid_format = format;
    header.width = 352;
    header.height = 256;
    header.q_factor = 40;
    header.time = 0x01020304;
    header.milliseconds = 5006;
    std::ranges::copy(data, img_make_room(img, "Note: x\r\n", data.size()).begin());
    return img_ref(img);
}

std::string header_of(const img_ref &img) {
    const auto bytes = img_network_header(img.get());
    return {bytes.begin(), bytes.end()};
}

// What a viewer gets of the pictures.
std::string sent(const picture_stream_settings &settings, std::initializer_list<img_ref> images) {
    const tcp_pair viewer;
    const http_push_owner push =
        http_begin_controlled_push(viewer.server, {.suppress_boundaries = true});
    const auto stream = picture_stream_begin(*push, settings);
    for (const img_ref &each : images) picture_stream_send(*stream, each.get());
    return viewer.heard();
}

// The blocks of that type in a stream of blocks.
std::string block(std::string_view stream, int type) {
    std::string found;
    while (stream.size() >= stream_block_header_size) {
        const std::size_t length = bytes::load_be32(&stream[2]);
        if (stream[0] == type && stream[1] == 2)
            found += stream.substr(stream_block_header_size, length);
        stream.remove_prefix(std::min(stream.size(), stream_block_header_size + length));
    }
    EXPECT_TRUE(stream.empty());
    return found;
}

TEST(Formats, JpegPicturesComeAsFilesOrAsTheUnitHasThem) {
    const img_ref img = picture(PIC_MODE_JPEG_411, "data");
    std::array<std::uint8_t, 4096> room;
    const auto file = [&](bool with_maker_segment) {
        const int length =
            jfif_make_image(*img->picture, img->comment, img->data, room, with_maker_segment);
        return std::string(room.begin(), room.begin() + length);
    };
    const std::string part = sent({}, {img});
    EXPECT_THAT(part, HasSubstr("Content-type: image/jpeg\r\nContent-length: 00"));
    EXPECT_TRUE(part.ends_with("\r\n\r\n" + file(true)));
    EXPECT_TRUE(sent({.mode = tx_mode::mimenv}, {img}).ends_with("\r\n\r\n" + file(false)));
    EXPECT_EQ(block(sent({.mode = tx_mode::binary}, {img}), BLOCK_JFIF), file(true));

    const std::string record = header_of(img) + "Note: x\r\ndata";
    const picture_format jpeg = picture_format::jpeg;
    EXPECT_TRUE(sent({.format = jpeg}, {img}).ends_with("\r\n\r\n" + record));
    EXPECT_EQ(block(sent({.format = jpeg, .mode = tx_mode::binary}, {img}), BLOCK_PICTURE), record);
}

// It is the camera's file, with its own comment, but what was recorded of it comes first.
TEST(Formats, AFileOfANetworkCameraTellsWhenAndWhere) {
    const img_ref img = picture(PIC_MODE_JPEG_411, "\xFF\xD8\xFF\xE0\0\2\xFF\xFE\0\5own\xFF\xD9"s);
    img_header(const_cast<img_struct *>(img.get()))->type = 0;
    const std::string part = sent({}, {img});
    const std::string file = part.substr(part.find("\xFF\xD8"));
    EXPECT_THAT(part, HasSubstr(str_printf("Content-length: %06zu", file.size())));
    EXPECT_THAT(file, StartsWith("\xFF\xD8\xFF\xE0\0\2\xFF\xFE"s));
    const auto texts =
        jfif_comments({reinterpret_cast<const std::uint8_t *>(file.data()), file.size()});
    ASSERT_EQ(texts.size(), 2U);
    pic_struct told;
    parse_jfif_text_header(texts[0], &told, nullptr);
    EXPECT_EQ(told.time, 0x01020304U);
    EXPECT_EQ(told.camera, 3);
    EXPECT_THAT(std::string(texts[0]), HasSubstr("Note: x\r\n"));
    EXPECT_EQ(texts[1], "own");
}

TEST(Formats, VideoBeginsWithTheHeadersThatDecodersNeed) {
    const img_ref key = picture(PIC_MODE_MPEG4_GOV_I, "\0\0\1\xB3key"s);
    const img_ref other = picture(PIC_MODE_MPEG4_P, "other");
    const picture_format mp4 = picture_format::mp4;

    const std::string minimal = sent({.format = mp4, .mode = tx_mode::minimal}, {key, other});
    const std::string time = "\1\2\3\4\0\6"s;
    const std::string pictures = block(minimal, BLOCK_MINIMAL_PICTURE);
    EXPECT_THAT(pictures, StartsWith(time + "\0\0\1\xB0"s));
    EXPECT_TRUE(pictures.ends_with("\0\0\1\xB3key"s + time + "other"));

    const std::string binary = sent({.format = mp4, .mode = tx_mode::binary}, {key, other});
    const std::string record = block(binary, BLOCK_MP4_KEY);
    pic_struct header = pic_header_load(
        std::span(reinterpret_cast<const std::uint8_t *>(record.data()), record.size())
            .first<pic_header_size>());
    pic_header_ntoh(&header);
    EXPECT_EQ(header.vid_format, PIC_MODE_MPEG4_I);
    EXPECT_EQ(pic_header_size + header.comment_length + header.size, record.size());
    EXPECT_EQ(block(binary, BLOCK_MP4_OTHER), header_of(other) + "Note: x\r\nother");

    const std::string parts = sent({.format = mp4}, {key, other});
    EXPECT_THAT(parts, HasSubstr("Content-type: image/zrmp4; xres=352; yres=256\r\n"));
    EXPECT_THAT(parts, HasSubstr("Content-type: image/zrmp4\r\n"));
    EXPECT_THAT(parts, HasSubstr("Content-type: text/plain\r\n"));
    EXPECT_THAT(sent({.format = mp4, .key_pictures_only = true}, {key, other}),
                Not(HasSubstr("other")));

    const img_ref h264 = picture(PIC_MODE_H264_P, "other");
    EXPECT_EQ(block(sent({.format = mp4, .mode = tx_mode::binary}, {h264}), BLOCK_H264_OTHER),
              header_of(h264) + "Note: x\r\nother");
}

TEST(Formats, PlayersGetNothingButTheVideo) {
    const img_ref jpeg = picture(PIC_MODE_JPEG_411, "of a failure");
    const img_ref key = picture(PIC_MODE_H264_I, "key");
    const img_ref other = picture(PIC_MODE_H264_P, "other");
    for (const tx_mode mode : {tx_mode::mime, tx_mode::binary})
        EXPECT_EQ(sent({.format = picture_format::asf, .mode = mode}, {key, jpeg, other}),
                  "keyother");
}

TEST(Formats, ChangesAreToldBeforeThePicture) {
    const img_ref first = picture(PIC_MODE_JPEG_411, "1");
    const img_ref second = picture(PIC_MODE_JPEG_411, "2");
    const img_ref third = picture(PIC_MODE_JPEG_411, "3");
    img_header(const_cast<img_struct *>(third.get()))->width = 704;
    img_header(const_cast<img_struct *>(third.get()))->flags = 0x20;
    const std::string told = block(
        sent({.mode = tx_mode::binary, .tells_titles = true}, {first, second, third}), BLOCK_INFO);
    EXPECT_EQ(told, "SITE ;CAM 3:;(JPEG)TARGSIZE 0:(JPEG)TARGSIZE 40;IMAGESIZE 0,0:352,256;\0"
                    "RECMODE 0:1;IMAGESIZE 352,256:704,256;\0"s);
}

TEST(Formats, AudioAndTextHaveTheirPlaceInEveryMode) {
    aud_header header{.type = 5, .channel = 3, .length = 3, .seconds = 1, .milliseconds = 2};
    const std::uint8_t sound[] = {'a', 'b', 'c'};
    const auto stream_of = [&](tx_mode mode) {
        const tcp_pair viewer;
        const auto push = http_begin_controlled_push(viewer.server, {.suppress_boundaries = true});
        const auto stream = picture_stream_begin(*push, {.mode = mode});
        picture_stream_send_audio(*stream, header, sound);
        picture_stream_send_xml(*stream, 3, "<a>");
        return viewer.heard();
    };
    const std::string binary = stream_of(tx_mode::binary);
    EXPECT_EQ(block(binary, BLOCK_AUDIO),
              "\x00\xAB\xCD\xEF\0\0\0\5\0\0\0\3\0\0\0\0\0\0\0\3\0\0\0\1\0\0\0\2"
              "abc"s);
    EXPECT_EQ(block(binary, BLOCK_XML), "<a>\0"s);
    EXPECT_EQ(block(stream_of(tx_mode::minimal), BLOCK_MINIMAL_AUDIO), "\0\0\0\1\0\2\0\5abc"s);
    EXPECT_THAT(stream_of(tx_mode::mime), HasSubstr("Content-type: audio/adpcm; rate=8000\r\n"));
    header.type = 98;
    EXPECT_THAT(stream_of(tx_mode::mime), HasSubstr("Content-type: audio/adpcm; rate=48000\r\n"));
}

TEST(Formats, WithACipherNothingTravelsInTheClear) {
    const img_ref img = picture(PIC_MODE_JPEG_411, "a secret");
    const std::string stream = sent({.format = picture_format::jpeg,
                                     .mode = tx_mode::binary,
                                     .cipher = rep_cipher_select(cipher_table()[1])},
                                    {img});
    const std::string record = block(stream, BLOCK_PICTURE);
    EXPECT_THAT(stream, Not(HasSubstr("secret")));
    EXPECT_EQ(record.size(), pic_header_size + img->comment.size() + img->data.size());
    EXPECT_EQ(record[40], 93) << "the cipher's code";
}

TEST(Formats, AStreamAnnouncesItselfInOneLine) {
    strncpy_term(safe_config.unit_name, "Gate\"\r\nX: y");
    EXPECT_EQ(stream_content_type({.resolution = "CIF", .width = 352, .height = 256, .kbps = 90}),
              "video/zrkbinary ; resolution=CIF (352x256); compression=JPEG;rate=90 kbps per "
              "camera; utc_offset=0; site_id=GateX: y ");
}

} // namespace
