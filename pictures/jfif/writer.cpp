/*
 * Assembles JPEG headers, comment segments and whole files from a picture's header fields, in a
 * buffer of the caller. The pieces go in file order through a `writer`, which stops at the first
 * one that doesn't fit, so a single look at result() is enough, and 0 means too little room. The
 * full header is file start, maker's segment if wanted, comment, tables and scan header, directly
 * behind which the image data belongs. jfif_make_image() either puts such a header before bare
 * data or inserts a comment into data that is a whole file already.
 */
#include "pictures/jfif/jfif.h"
#include "pictures/jfif/markers.h"
#include "pictures/jfif/segments.h"
#include "pictures/jfif/text.h"
#include "runtime/bytes/bytes.h"
#include "runtime/times/times.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include <jpeglib.h>

using namespace jfif;

namespace {

using byte = std::uint8_t;
using byte_view = std::span<const byte>;

constexpr std::array<byte, 20> file_begin = {
    0xFF, start_mark, 0xFF, application_mark, 0, 16, 'J', 'F', 'I', 'F', 0, 1, 2, 2, 0, 0x32, 0,
    0x19, 0,          0};
constexpr std::array<byte, 14> scan_header = {0xFF, scan_mark, 0, 12,   3, 1,  0,
                                              2,    0x11,      3, 0x11, 0, 63, 0};
constexpr std::array<byte, 2> file_end = {0xFF, end_mark};
// The 16-bit length of a segment counts its own two bytes, which leaves 65535 - 2.
constexpr std::size_t most_in_segment = 65533;

byte_view bytes_of(std::string_view text) {
    return {reinterpret_cast<const byte *>(text.data()), text.size()};
}

// Writes as long as there is room, and says at the end whether there was.
class writer {
  public:
    explicit writer(std::span<byte> output) : output_(output) {}

    // A piece goes in whole or not at all, and after a refused one smaller ones are refused too,
    // so the output has no gaps. used_ never exceeds the output's size, hence the subtraction
    // can't wrap.
    void put(byte_view bytes) {
        fits_ = fits_ && bytes.size() <= output_.size() - used_;
        if (!fits_) return;
        std::ranges::copy(bytes, output_.subspan(used_).begin());
        used_ += bytes.size();
    }
    void put(std::initializer_list<byte> bytes) { put(byte_view(bytes.begin(), bytes.size())); }
    // Writes just the mark and the length; the caller must put exactly `size` bytes next. For 65
    // bytes the length is 67, stored as 0x00 0x43.
    void put_segment(marker mark, std::size_t size) {
        const std::size_t length = size + 2;
        put({0xFF, mark, static_cast<byte>(length >> 8), static_cast<byte>(length)});
    }
    std::size_t used() const { return used_; }
    int result() const { return fits_ ? static_cast<int>(used_) : 0; }

  private:
    std::span<byte> output_;
    std::size_t used_ = 0;
    bool fits_ = true;
};

// The standard's tables for luminance and chrominance, which every codec of the unit uses.
std::vector<byte> make_huffman_tables() {
    jpeg_error_mgr errors;
    jpeg_compress_struct encoder;
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    encoder.input_components = 3;
    encoder.in_color_space = JCS_YCbCr;
    // libjpeg chooses its defaults by the input colour space, which therefore has to be set
    // before. The call also installs the standard Huffman tables read below.
    jpeg_set_defaults(&encoder);
    std::vector<byte> tables;
    for (int table = 0; table < 2; ++table)
        for (int is_ac = 0; is_ac < 2; ++is_ac) {
            const JHUFF_TBL &source =
                *(is_ac != 0 ? encoder.ac_huff_tbl_ptrs : encoder.dc_huff_tbl_ptrs)[table];
            // libjpeg leaves bits[0] unused; entries 1 to 16 count the codes of each length, and
            // their sum is the number of values.
            const auto lengths = std::span(source.bits).subspan(1, 16);
            int values = 0;
            for (const byte count : lengths) values += count;
            // 19 is two bytes of length, one for the table's class and number, and 16 counts. The
            // largest standard table has 162 values, so its length of 181 still fits the low byte.
            tables.insert(tables.end(), {0xFF, huffman_mark, 0, static_cast<byte>(19 + values),
                                         static_cast<byte>(is_ac << 4 | table)});
            tables.insert(tables.end(), lengths.begin(), lengths.end());
            tables.insert(tables.end(), source.huffval, source.huffval + values);
        }
    // This frees the source tables too, so they must have been copied by now.
    jpeg_destroy_compress(&encoder);
    return tables;
}

// What a decoder needs, up to the image data.
void put_tables(writer &file, const jfif_tables &tables, const jfif_layout &layout) {
    // Built on the first call and shared by later ones; C++ runs this initialisation once even
    // when several threads arrive together.
    static const std::vector<byte> huffman_tables = make_huffman_tables();
    file.put_segment(quantisation_mark, 65);
    file.put({0});
    file.put(tables.luminance);
    file.put_segment(quantisation_mark, 65);
    file.put({1});
    file.put(tables.chrominance);

    const byte sampling = layout.is_411 ? sampling_2x2 : sampling_2x1;
    // 15 bytes: the precision, two each for height and width, the number of components, and three
    // for each of the 3 components.
    file.put_segment(frame_mark, 15);
    file.put({8, static_cast<byte>(layout.height >> 8), static_cast<byte>(layout.height),
              static_cast<byte>(layout.width >> 8), static_cast<byte>(layout.width), 3, 1, sampling,
              0, 2, 0x11, 1, 3, 0x11, 1});
    file.put(huffman_tables);
    if (layout.restart_interval != 0) {
        file.put_segment(restart_mark, 2);
        file.put({static_cast<byte>(layout.restart_interval >> 8),
                  static_cast<byte>(layout.restart_interval)});
    }
    file.put(scan_header);
}

// The restart interval of 0 leaves that segment out, so a picture's tables have a fixed length, on
// which the blanks in put_comment() depend.
void put_tables(writer &file, const pic_struct &picture) {
    put_tables(file, jfif_quality_tables(picture.q_factor),
               {picture.width, picture.height, picture.vid_format == PIC_MODE_JPEG_411, 0});
}

// The maker's segment: the picture's data for programs that don't read the text.
void put_maker_segment(writer &file, const pic_struct &picture) {
    constexpr std::size_t at = 20; // of the segment, from which its offsets are told
    // Zeroed, since the fields set below leave gaps between them.
    std::array<byte, 116> segment{};
    // Offset 24 is segment[4], the first byte behind mark and length.
    const auto field = [&](std::size_t offset) { return &segment[offset - at]; };
    std::ranges::copy(std::array<byte, 4>{0xFF, application_mark, 0, 114}, segment.begin());
    std::memcpy(field(24), "Vantrel", 8);
    bytes::store_le32(field(44), picture.time);
    bytes::store_le32(field(48), picture.milliseconds % 1000);
    time_record zone;
    time_record_set(&zone, 0, picture.utc_offset * 60);
    *field(52) = static_cast<byte>(zone.zone & 0x7F);
    bytes::store_le16(field(56), static_cast<std::uint16_t>(picture.camera));
    bytes::store_le16(field(74), static_cast<std::uint16_t>(picture.q_factor));
    bytes::store_le16(field(76), picture.height);
    bytes::store_le16(field(78), picture.width);
    bytes::store_le16(field(80), 2);
    // 24 of the title's 31 bytes go in, up to the alarm text at 110; a title that long has no NUL
    // here.
    std::copy_n(picture.title, 24, field(86));
    std::copy_n(picture.alarm_text, 24, field(110));
    file.put(segment);
}

// The picture's own text loses its last lines where the segment can't hold it.
byte_view whole_lines(byte_view text, std::size_t room) {
    // With room for 6 bytes of "ab\r\ncd\r\n" the cut goes back to 4, behind the first line. If
    // that room holds no line end, nothing is left of the text.
    if (text.size() <= room) return text;
    while (room > 0 && text[room - 1] != '\n') --room;
    return text.first(room);
}

// Ends such that the image data, behind the tables, begins at a multiple of four.
void put_comment(writer &file, const pic_struct &picture, byte_view comment) {
    const std::string lines = describe(picture);
    // The 3 keeps room for the blanks added below.
    comment = whole_lines(comment, most_in_segment - 3 - lines.size());
    const std::size_t size = lines.size() + comment.size();
    const std::size_t end = file.used() + 4 + size;
    // put_tables() writes 603 bytes for a picture, so the comment has to end one past a multiple
    // of four: an end of 324 gets one blank, and 325 + 603 = 928. If the length of the tables
    // changes, the 5 must change with it.
    const std::string blanks((5 - end % 4) % 4, ' ');
    file.put_segment(comment_mark, size + blanks.size());
    file.put(bytes_of(lines));
    file.put(comment);
    file.put(bytes_of(blanks));
}

} // namespace

int jfif_write_header_ext(const pic_struct &picture, byte_view comment, std::span<byte> output,
                          bool with_maker_segment) {
    writer file(output);
    file.put(file_begin);
    if (with_maker_segment) put_maker_segment(file, picture);
    put_comment(file, picture, comment);
    put_tables(file, picture);
    return file.result();
}

int jfif_write_header_text(const pic_struct &picture, byte_view comment, std::span<byte> output) {
    return jfif_write_header_ext(picture, comment, output, false);
}

int jfif_write_qtable_header(const pic_struct &picture, std::span<byte> output) {
    writer file(output);
    file.put(file_begin);
    put_tables(file, picture);
    return file.result();
}

int jfif_make_image(const pic_struct &picture, byte_view comment, byte_view data,
                    std::span<byte> output, bool with_maker_segment) {
    constexpr std::size_t end_range = 6;
    // 0 means bare data, which needs a header first. Otherwise the comment goes in behind the
    // leading application segments.
    const std::size_t text_place = jfif_text_place(data);
    int header = 0;
    if (text_place == 0) {
        header = jfif_write_header_ext(picture, comment, output, with_maker_segment);
        if (header == 0) return 0;
    }
    // For a whole file `header` is still 0, so put_comment() counts its alignment from the real
    // beginning of the output.
    writer file(output.subspan(static_cast<std::size_t>(header)));
    file.put(data.first(text_place));
    if (text_place > 0) put_comment(file, picture, comment);
    file.put(data.subspan(text_place));
    // An end mark with up to four bytes behind it is still found, and no second one is added.
    const auto tail = data.last(std::min(data.size(), end_range));
    if (std::search(tail.begin(), tail.end(), file_end.begin(), file_end.end()) == tail.end())
        file.put(file_end);
    const int rest = file.result();
    return rest > 0 ? header + rest : 0;
}

std::string jfif_text_segment(const pic_struct &picture, byte_view comment) {
    std::string segment(comment.size() + jfif_header_room, '\0');
    writer file({reinterpret_cast<byte *>(segment.data()), segment.size()});
    put_comment(file, picture, comment);
    // If the text didn't fit, result() is 0 and the segment comes back empty.
    segment.resize(static_cast<std::size_t>(file.result()));
    return segment;
}

// Gives 0 when the bytes don't begin with a start mark. A real place is at least 2, so callers can
// tell the two apart.
std::size_t jfif_text_place(byte_view file) {
    if (file.size() < 2 || file[0] != 0xFF || file[1] != start_mark) return 0;
    std::size_t place = 2;
    segment_walk walk(file.subspan(place));
    // Every application segment passed moves the place to the first byte that the walk hasn't
    // taken yet; the first other segment ends the search.
    for (auto each = walk.next(); each && is_application(each->mark); each = walk.next())
        place = file.size() - walk.rest().size();
    return place;
}

// Holds no tables and no image, just an empty scan segment between the comment and the end mark.
int jfif_write_text_picture(const pic_struct &picture, byte_view comment, std::span<byte> output) {
    writer file(output);
    file.put(file_begin);
    put_comment(file, picture, comment);
    file.put_segment(scan_mark, 0);
    file.put(file_end);
    return file.result();
}

// The lines alone, without mark, length or closing NUL; the returned count tells where they end.
int jfif_format_text_header(const pic_struct &picture, std::span<byte> output) {
    writer text(output);
    text.put(bytes_of(describe(picture)));
    return text.result();
}

// Writes neither JFIF segment nor comment, so no blanks align the image data here. The caller's
// layout may ask for a restart interval.
int jfif_write_plain_header(const jfif_tables &tables, const jfif_layout &layout,
                            std::span<std::uint8_t> output) {
    writer file(output);
    file.put({0xFF, start_mark});
    put_tables(file, tables, layout);
    return file.result();
}
