/*
 * Checks the stream reader with input from two sources: pictures sent over a TCP connection by the
 * sending code for picture streams, and streams put together by hand from parts and blocks. Both
 * go through hear(), which feeds them in uneven pieces and gathers pictures and sounds until the
 * reader reports closed or lost. The tests compare what was gathered, and the event at the end,
 * with what went in.
 */
#include "vout/connections/stream.h"

#include "delivery/formats/formats.h"
#include "pictures/bitstream/bitstream.h"
#include "runtime/bytes/bytes.h"
#include "sysvars/core/core.h"
#include "tests/support/tcp_pair.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace {

using namespace std::string_literals;
using testing::ElementsAre;

// Comes in pieces of odd sizes, as from a network.
stream_input::source pieces_of(std::string text) {
    return [text, at = std::size_t{0}, size = std::size_t{1}](auto room) mutable {
        // The sizes go 8, 57, 400, 783 and so on, from 1 to 1009, so cuts fall inside headers as
        // well as data. Once the text is used up the count is 0, which is the end of the stream.
        size = size * 7 % 1009 + 1;
        const std::size_t count = std::min({size, room.size(), text.size() - at});
        std::copy_n(text.begin() + static_cast<std::ptrdiff_t>(at), count, room.begin());
        at += count;
        return count;
    };
}

// Holds copies, because the reader's own picture and content are valid only until its next call.
struct heard_picture {
    pic_struct header;
    std::string content;
    std::string site;
};
struct heard {
    std::vector<heard_picture> pictures;
    std::vector<std::string> sounds; // coding and data
    // The first event that is neither picture nor sound, thus closed or lost.
    stream_event end;
};

heard hear(const std::string &stream) {
    stream_input input(pieces_of(stream));
    stream_reader reader(input);
    heard all;
    for (;;) {
        all.end = reader.next();
        if (all.end == stream_event::picture)
            all.pictures.push_back(
                {reader.picture(), std::string(bytes::as_text(reader.content())), reader.site()});
        else if (all.end == stream_event::sound)
            all.sounds.push_back(std::to_string(reader.sound().type) + " " +
                                 std::string(bytes::as_text(reader.coded_sound())));
        else
            return all;
    }
}

// The s at the end is needed here and below: these texts begin with a zero byte, at which a plain
// literal would end.
const std::string h264_key = "\0\0\0\1\x67\x42\0\x1E\x95\xA8\x58\x20\x47\xE5\0\0\0\1\x65\x88\x84"s;
const std::string h264_other = "\0\0\0\1\x41\x9A\x02\x05\x10"s;
const std::string mpeg4_other = "\0\0\1\xB6\x50\1\2\3"s;

std::string mpeg4_key() {
    std::array<std::uint8_t, 64> header;
    // The size is written into the data itself, so the reader can find 352 by 256 even where no
    // header tells it.
    const int length = mp4_write_vos_vol_header(header, 352, 256);
    return std::string(header.begin(), header.begin() + length) + "\0\0\1\xB6\x10\1\2\3"s;
}

// Camera, time, title and size are the same in all images, so the tests can look for fixed values
// after the journey.
img_ref picture(pic_format format, std::string_view data) {
    img_struct *const img = imgrequest_alloc_image_structure();
    pic_struct &header = *img_header(img);
    // Relies on the JPEG formats standing no later than PIC_MODE_JPEG_411 in their enumeration.
    header = {.type = format <= PIC_MODE_JPEG_411 ? std::uint32_t{PIC_BARE_JPEG} : 0,
              .camera = 3,
              .vid_format = format,
              .q_factor = 40,
              .time = 0x01020304,
              .milliseconds = 5006,
              .title = "Gate",
              .width = 352,
              .height = 256};
    std::ranges::copy(data, img_make_room(img, "Site-Id: Depot \r\n", data.size()).begin());
    return img_ref(img);
}

// What another unit sends.
std::string sent(const picture_stream_settings &settings, std::initializer_list<img_ref> images) {
    const tcp_pair viewer;
    const bool has_boundaries = !suppresses_boundaries(settings.format, settings.mode);
    // Block modes need this header ahead of everything else: its content type is what makes the
    // reader change over to blocks.
    if (is_block_mode(settings.mode))
        http_send_header(viewer.server, {.content_type = stream_content_type({})});
    {
        // The braces end the stream and then the push before heard() is called, so whatever they
        // still send on ending is heard too.
        const auto push =
            http_begin_controlled_push(viewer.server, {.suppress_boundaries = !has_boundaries});
        const auto stream = picture_stream_begin(*push, settings);
        for (const img_ref &each : images) picture_stream_send(*stream, each.get());
    }
    return viewer.heard();
}

// Each row sends two pictures. Where it names one kind, front and back are the same and that kind
// goes twice; video starts with a key picture.
TEST(Stream, PicturesOfAnotherUnitArriveHoweverTheyAreSent) {
    const struct {
        picture_format format;
        tx_mode mode;
        std::vector<pic_format> kinds;
    } table[] = {
        {picture_format::jfif, tx_mode::mime, {PIC_MODE_JPEG_411}},
        {picture_format::jfif, tx_mode::mimenv, {PIC_MODE_JPEG_422}},
        {picture_format::jfif, tx_mode::binary, {PIC_MODE_JPEG_411}},
        {picture_format::jpeg, tx_mode::mime, {PIC_MODE_JPEG_411}},
        {picture_format::jpeg, tx_mode::binary, {PIC_MODE_JPEG_411}},
        {picture_format::mp4, tx_mode::mime, {PIC_MODE_H264_I, PIC_MODE_H264_P}},
        {picture_format::mp4, tx_mode::binary, {PIC_MODE_H264_I, PIC_MODE_H264_P}},
        {picture_format::mp4, tx_mode::minimal, {PIC_MODE_H264_I, PIC_MODE_H264_P}},
        {picture_format::mp4, tx_mode::mime, {PIC_MODE_MPEG4_I, PIC_MODE_MPEG4_P}},
        {picture_format::mp4, tx_mode::binary, {PIC_MODE_MPEG4_I, PIC_MODE_MPEG4_P}},
        {picture_format::mp4, tx_mode::minimal, {PIC_MODE_MPEG4_I, PIC_MODE_MPEG4_P}},
    };
    const std::string unit = sys_unit_name();
    for (const auto &[format, mode, kinds] : table) {
        SCOPED_TRACE(testing::Message() << int(format) << " " << int(mode) << " " << kinds[0]);
        const auto data_of = [](pic_format kind) {
            switch (kind) {
            case PIC_MODE_H264_I: return h264_key;
            case PIC_MODE_H264_P: return h264_other;
            case PIC_MODE_MPEG4_I: return mpeg4_key();
            case PIC_MODE_MPEG4_P: return mpeg4_other;
            // The end mark FF D9 matters: read_body looks for it when a JPEG comes with neither
            // length nor boundary.
            default: return "entropy-coded \xFF\xD9"s;
            }
        };
        const heard all = hear(sent({.format = format, .mode = mode, .tells_titles = true},
                                    {picture(kinds.front(), data_of(kinds.front())),
                                     picture(kinds.back(), data_of(kinds.back()))}));
        EXPECT_EQ(all.end, stream_event::closed);
        ASSERT_EQ(all.pictures.size(), 2U);
        for (std::size_t i = 0; i < 2; ++i) {
            const auto &[header, content, site] = all.pictures[i];
            const pic_format kind = i == 0 ? kinds.front() : kinds.back();
            EXPECT_EQ(header.vid_format, kind);
            EXPECT_EQ(header.camera, 3);
            EXPECT_EQ(header.time, 0x01020304);
            // 5006 went in. The remainder accepts both a form that keeps the 5006 and one that
            // sends only 6.
            EXPECT_EQ(header.milliseconds % 1000, 6U);
            EXPECT_STREQ(header.title, "Gate");
            // The H.264 data is fixed bytes, not made for the header's 352 by 256, so no size is
            // expected of it.
            if (kind == PIC_MODE_JPEG_411 || kind == PIC_MODE_MPEG4_I) {
                EXPECT_EQ(header.width, 352);
                EXPECT_EQ(header.height, 256);
            }
            EXPECT_EQ(header.comment_length + header.size, int(content.size()));
            // Only the end is compared, as a comment or the headers of a JPEG file may stand in
            // front.
            EXPECT_TRUE(content.ends_with(data_of(kind)));
            // A minimal picture has no comment to carry "Site-Id: Depot", so the name of the
            // sending unit is expected there.
            EXPECT_EQ(site, mode == tx_mode::minimal ? unit : "Depot");
        }
    }
}

// Takes the length by itself, so a test can announce another one than the content has. The
// overload below tells the true one.
std::string block(int type, int channel, std::string_view content, std::size_t length) {
    return stream_block_header(static_cast<stream_block_type>(type), channel, length)
        .append(content);
}
std::string block(int type, int channel, std::string_view content) {
    return block(type, channel, content, content.size());
}

// The blank before the semicolon and the parameter behind it check that the type is cut out and
// trimmed before it is compared.
const std::string blocks = "Content-type: video/zrkbinary ; resolution=4CF\r\n\r\n";

TEST(Stream, SoundAndTextsComeBetweenThePictures) {
    std::string record(28, '\0'); // in network order
    // The first word is the version that the reader insists on, the second the type, 5, which
    // comes back in "5 adpcm".
    record.replace(0, 8, "\0\xAB\xCD\xEF\0\0\0\5"s);
    // The info text begins with a zero byte, as from older units, and its site contains "CAM 3:x",
    // which must not become a title. Channel 2 is camera 3, so the picture after it is called
    // "Dock". Type 77 is unknown and has to be skipped without harm to the XML behind it.
    const heard all = hear(blocks + block(9, 0, "\0SITE WEBCAM 3:x;CAM 3:Dock;"s) +
                           block(6, 2, "\1\2\3\4\0\7"s + h264_key) + block(4, 0, record + "adpcm") +
                           block(7, 0, "\0\0\0\1\0\2\0\6minimal"s) + block(77, 0, "later types") +
                           block(12, 0, "<id3>"));
    ASSERT_EQ(all.pictures.size(), 2U);
    EXPECT_STREQ(all.pictures[0].header.title, "Dock");
    EXPECT_EQ(all.pictures[0].site, "WEBCAM 3:x");
    EXPECT_EQ(all.pictures[1].header.vid_format, PIC_MODE_XML);
    EXPECT_EQ(all.pictures[1].content, "<id3>");
    EXPECT_THAT(all.sounds, ElementsAre("5 adpcm", "6 minimal"));

    const std::string parts = "Content-Type: multipart/x-mixed-replace; boundary=\"cut\"\r\n\r\n";
    const std::string jpeg = sent({.mode = tx_mode::mimenv}, {picture(PIC_MODE_JPEG_411, "data")});
    // Cuts the file out of the answer, from FF D8 to FF D9; the 2 takes in the end mark itself.
    const std::string file =
        jpeg.substr(jpeg.find("\xFF\xD8"), jpeg.find("\xFF\xD9") + 2 - jpeg.find("\xFF\xD8"));
    // The picture has no length, so the boundary ends it. One sound writes "Content-length :" with
    // a blank, which must be trimmed off the name. The rates 11025 and 48000 become the types 16
    // and 98, and the closing "--cut--" has to give closed, not lost.
    const heard without_length = hear(
        parts + "--cut\r\nContent-type: image/jpeg\r\n\r\n" + file + "\r\n--cut\r\n" +
        "Content-type: audio/adpcm; rate=11025\r\nContent-length : 5\r\n\r\nsound\r\n--cut\r\n" +
        "Content-type: audio/adpcm; rate=48000\r\nContent-length: 5\r\n\r\nclear\r\n--cut--\r\n");
    ASSERT_EQ(without_length.pictures.size(), 1U);
    EXPECT_EQ(without_length.pictures[0].header.width, 352);
    EXPECT_THAT(without_length.sounds, ElementsAre("16 sound", "98 clear"));
    EXPECT_EQ(without_length.end, stream_event::closed);
}

TEST(Stream, WhatIsNoStreamOfPicturesEndsIt) {
    const img_ref img = picture(PIC_MODE_JPEG_411, "data");
    // This header also counts the image's comment. The row that uses it sends only "data" behind
    // it, so the sizes don't add up.
    const std::string header(bytes::as_text(img_network_header(img.get())));
    // Closed is expected only where nothing was left half read: a lone text is read whole and
    // ignored. The 17 MiB record is 1 MiB over the limit and is refused by its length alone. The
    // page gives neither length nor boundary, so its end can't be found.
    const struct {
        const char *what;
        std::string stream;
        stream_event end;
    } table[] = {
        {"a picture is cut off", blocks + block(1, 0, "\xFF\xD8", 1000), stream_event::lost},
        {"a record of 4 GiB", blocks + block(0, 0, "x", 0xFFFFFFFF), stream_event::lost},
        {"more than any picture has", blocks + block(13, 0, std::string(17 << 20, 'x')),
         stream_event::lost},
        {"a record without its header", blocks + block(0, 0, "x"), stream_event::lost},
        {"a header that tells another size", blocks + block(0, 0, header + "data"),
         stream_event::lost},
        {"sound without its header", blocks + block(4, 0, "x"), stream_event::lost},
        {"a picture without its time", blocks + block(6, 0, "x"), stream_event::lost},
        {"no JPEG file", "Content-type: image/jpeg\r\nContent-length: 3\r\n\r\nabc",
         stream_event::lost},
        {"a negative length", "Content-length: -3\r\nContent-type: image/jpeg\r\n\r\nabc",
         stream_event::lost},
        {"a line without end", "Content-type: " + std::string(2000, 'x'), stream_event::lost},
        {"half a block's header", blocks + "\1", stream_event::lost},
        {"a page", "Content-type: text/html\r\n\r\n<html>", stream_event::lost},
        {"nothing", "", stream_event::closed},
        {"no picture at all", blocks, stream_event::closed},
        {"text without a picture", "Content-type: text/plain\r\nContent-length: 1\r\n\r\nx",
         stream_event::closed},
    };
    for (const auto &[what, stream, end] : table) {
        const heard all = hear(stream);
        EXPECT_TRUE(all.pictures.empty()) << what;
        EXPECT_EQ(all.end, end) << what;
    }
}

} // namespace
