/*
 * Plays answers of cameras to part_reader, picture_finder and fragment_joiner without a network.
 * Each painted JPEG has a width of its own, so a string of widths such as "32 48 " says which
 * pictures were found and in what order. The function hear() runs the reader to its end over a
 * stream cut into odd pieces; the last two tests call the finder and the joiner directly.
 */
#include "streams/ipcams/parts.h"

#include "pictures/jfif/jfif.h"
#include "pictures/picture/picture.h"
#include "runtime/bytes/bytes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace {

using namespace ipcams;
using namespace std::string_literals;

// The limit for one picture here; the painted ones stay below it.
constexpr std::size_t largest = 20'000;

std::string jpeg_of(int width) {
    const auto file = jfif_paint(width, 16, [](int x, int y) {
        return jfif_colour{std::uint8_t(x * 37), std::uint8_t(y * 91), std::uint8_t(x * y)};
    });
    return {file.begin(), file.end()};
}

// A file with a small picture of its own in front, as cameras of photographers make them.
std::string with_preview(const std::string &file) {
    const std::string preview = "Exif" + jpeg_of(16);
    // The segment's length includes its own two bytes. It goes in high byte first, right behind
    // the file's start mark, and the preview's end mark lies within it.
    const std::size_t length = preview.size() + 2;
    return file.substr(0, 2) + "\xFF\xE1" + char(length >> 8) + char(length) + preview +
           file.substr(2);
}

struct heard {
    std::string widths;   // of the pictures
    std::size_t most = 0; // bytes that one part took
    std::size_t read = 0;
};

// The stream comes in pieces of odd sizes, and goes on with `rest` for ever where there is one.
heard hear(const std::string &stream, bool is_raw = false, std::string rest = "") {
    heard found;
    // Returning 0 ends the stream. The size starts at 1 and is changed before its first use, so
    // the pieces have at most 8, 57, 400, 783 and so on bytes, never more than 1009.
    stream_input input([&, size = std::size_t{1}](std::span<std::uint8_t> room) mutable {
        if (found.read >= stream.size() && rest.empty()) return std::size_t{0};
        const std::string &from = found.read < stream.size() ? stream : rest;
        // Each piece of `rest` starts at its front again.
        const std::size_t at = found.read < stream.size() ? found.read : 0;
        size = size * 7 % 1009 + 1;
        const std::size_t count = std::min({size, room.size(), from.size() - at});
        std::copy_n(from.begin() + std::ptrdiff_t(at), count, room.begin());
        // Counts what was handed out, which shows how far the reader went before it gave up.
        found.read += count;
        return count;
    });
    part_reader parts(input, largest, is_raw);
    picture_finder finder;
    while (parts.next()) {
        found.most = std::max(found.most, parts.content().size());
        // A part that is no picture leaves no trace in the widths.
        if (const auto picture = finder.find(parts.content()))
            found.widths += std::to_string(picture->width) + " ";
    }
    return found;
}

// The line end behind the data isn't covered by a Content-Length; the reader has to skip it before
// the next boundary.
std::string part(const std::string &fields, const std::string &data) {
    return "--next\r\n" + fields + "\r\n" + data + "\r\n";
}

TEST(Parts, AreFoundHoweverTheCameraSendsThem) {
    const std::string head = "Server: x\r\nContent-Type: multipart/x-mixed-replace; boundary=";
    const std::string a = jpeg_of(32), b = jpeg_of(48);
    const auto length_of = [](const std::string &data) {
        return "Content-Type: image/jpeg\r\nContent-Length: " + std::to_string(data.size()) +
               "\r\n";
    };
    // Parts with a length need nothing behind them, those without need a following boundary. That
    // is why "a length of 0" finds 32 alone: the first part is read up to the next boundary, but
    // none comes after the second. The 70000 bytes exceed the limit and are passed over, and the
    // part behind them is still found.
    const struct {
        const char *what;
        std::string stream;
        std::string widths;
        bool is_raw = false;
    } cases[] = {
        {"with lengths", head + "next\r\n\r\n" + part(length_of(a), a) + part(length_of(b), b),
         "32 48 "},
        {"without", head + "\"--next\"\r\n\r\n" + part("X: y\r\n", a) + part("", b) + "--next--",
         "32 48 "},
        {"parts that nobody announced",
         "X: y\r\n\r\n" + part(length_of(a), a) + part("", b) + "--next--", "32 48 "},
        {"a length of 0", head + "next\r\n\r\n" + part("Content-Length: 0\r\n", a) + part("", b),
         "32 "},
        {"text between them",
         head + "next\r\n\r\n" + part(length_of(a), a) + part("Content-Length: 2\r\n", "hi") +
             part(length_of(b), b),
         "32 48 "},
        {"one too large",
         head + "next\r\n\r\n" + part("Content-Length: 70000\r\n", std::string(70000, 'x')) +
             part(length_of(b), b),
         "48 "},
        {"one picture", "\r\n" + a, "32 "},
        {"one picture with a preview", "Content-Type: image/jpeg\r\n\r\n" + with_preview(a), "32 "},
        {"one after the other", "\r\n" + a + with_preview(b) + a, "32 48 32 ", true},
        {"one that is cut off", "\r\n" + a.substr(0, a.size() - 9), ""},
        {"a page", "Content-Type: text/html\r\n\r\n<html>Log in</html>", ""},
    };
    for (const auto &each : cases)
        EXPECT_EQ(hear(each.stream, each.is_raw).widths, each.widths) << each.what;
}

TEST(Parts, EndlessOnesTakeLittleMemory) {
    const std::string head = "Content-Type: multipart/x-mixed-replace; boundary=next\r\n\r\n";
    // Each one gets past a different limit: the size of a part, the lines of a header, the length
    // of a line, and the size of a JPEG file. In the last, the scan's header has the length 2, so
    // it is empty and the picture's data begins at once.
    const struct {
        const char *what;
        std::string stream, rest;
    } cases[] = {
        {"no boundary comes", head + "--next\r\n\r\n", "x"},
        {"headers without an end", head, "a: b\r\n"},
        {"a line without an end", "", "x"},
        {"a picture without an end", "\r\n\xFF\xD8\xFF\xDA\0\x02"s, "x"},
    };
    for (const auto &each : cases) {
        const heard found = hear(each.stream, false, each.rest);
        EXPECT_EQ(found.widths, "") << each.what;
        // With a limit missing, the loop in hear() would never return. Three times the largest
        // picture leaves room for what is read ahead.
        EXPECT_LT(found.read, 3 * largest) << each.what;
    }
}

TEST(Parts, AVideoBeginsWithItsHeaders) {
    std::array<std::uint8_t, 64> buffer;
    const int length = mp4_write_vos_vol_header(buffer, 352, 288);
    const std::string header(buffer.begin(), buffer.begin() + length);
    // The top two bits of the byte behind 0xB6 tell the kind: 0x10 has 00, a key picture, and 0x50
    // has 01, one that builds on others.
    const std::string key = "\0\0\1\xB6\x10\1\2\3"s, other = "\0\0\1\xB6\x50\1\2\3"s;
    picture_finder finder;
    const auto find = [&](const std::string &text) -> std::string {
        const auto *const data = reinterpret_cast<const std::uint8_t *>(text.data());
        const auto found = finder.find({data, text.size()});
        if (!found) return "none";
        EXPECT_EQ(found->width, 352);
        EXPECT_EQ(found->vid_format,
                  text.find(other) == text.npos ? PIC_MODE_MPEG4_I : PIC_MODE_MPEG4_P);
        // Copied, as the data is valid only until the next call.
        return std::string(bytes::as_text(found->data));
    };
    EXPECT_EQ(find(other), "none");
    // Even a key picture is of no use before headers have told the size.
    EXPECT_EQ(find(key), "none");
    // Headers alone are no picture, but they are remembered for the next line.
    EXPECT_EQ(find(header), "none");
    EXPECT_EQ(find(key), header + key) << "some cameras send them once";
    EXPECT_EQ(find(other), other);
    // This one brings its own headers and must not get them twice.
    EXPECT_EQ(find(header + key), header + key);
}

// Each fragment has a header of the camera's own.
TEST(Parts, FragmentsAreJoined) {
    // Wide enough that the file has more than the 200 bytes that the first fragment takes.
    const std::string file = jpeg_of(320);
    const std::string video = "\0\0\1\xB6\x50\1\2\3"s;
    std::string pictures;
    fragment_joiner joiner(largest);
    const auto add = [&](const std::string &text) {
        joiner.add(
            {reinterpret_cast<const std::uint8_t *>(text.data()), text.size()}, [&](auto picture) {
                const std::string_view came = bytes::as_text(picture);
                pictures += came == file ? "file " : came == video + "more" ? "video " : "rubbish ";
            });
    };
    // Nothing has begun yet, so this is dropped.
    add("rest of one before");
    add("HEAD\1\2" + file.substr(0, 200));
    // The end mark completes the file at once, without waiting for the next one, and "pad" is cut
    // off.
    add(file.substr(200) + "pad");
    add("HEAD\3" + video);
    add("more");
    // A video's picture has no end mark; this beginning is what releases the one before.
    add("HEAD\4" + video);
    // The picture has 8 bytes, so the 20th piece makes it 20008, above the limit, and it is
    // dropped. The other 80 find no picture to join.
    for (int n = 0; n < 100; ++n) add(std::string(1000, 'x'));
    add("HEAD\5" + file);
    EXPECT_EQ(pictures, "file video file ");
}

} // namespace
