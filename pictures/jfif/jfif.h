// JPEG files made of pictures, and pictures read from JPEG files. Codecs deliver bare entropy-coded
// data; its quantisation tables follow from the picture's Q factor, and a comment segment tells in
// text lines what the picture shows.
//
// Data from outside may be anything: parsers never read beyond what they are given. For threads.
#pragma once

#include "pictures/picture/picture.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Registers the setting `img_status_msg`, a text that every picture carries.
void jfif_init();
// The cameras' settings know by which number users call a camera; 0 when it has none.
void jfif_set_camera_alias(int (*alias)(int camera));

// ---------------------------------------------------------------- writing
//
// Into `output`: the bytes written, or 0 when there isn't enough room. `comment` is the picture's
// own text, which follows the lines made from its header.

inline constexpr std::size_t jfif_header_room = 2048; // for a header, beside the comment's length

int jfif_write_header_ext(const pic_struct &picture, std::span<const std::uint8_t> comment,
                          std::span<std::uint8_t> output, bool with_maker_segment);
int jfif_write_header_text(const pic_struct &picture, std::span<const std::uint8_t> comment,
                           std::span<std::uint8_t> output);
// Without any text.
int jfif_write_qtable_header(const pic_struct &picture, std::span<std::uint8_t> output);
// A whole file: header, data and end mark. Data that is a file already only gets the text.
int jfif_make_image(const pic_struct &picture, std::span<const std::uint8_t> comment,
                    std::span<const std::uint8_t> data, std::span<std::uint8_t> output,
                    bool with_maker_segment);
// The text as a segment for a file that came from elsewhere, and where in that it belongs: before
// its own comments. 0 when it is no file.
std::string jfif_text_segment(const pic_struct &picture, std::span<const std::uint8_t> comment);
std::size_t jfif_text_place(std::span<const std::uint8_t> file);
// A file without a picture, for its text.
int jfif_write_text_picture(const pic_struct &picture, std::span<const std::uint8_t> comment,
                            std::span<std::uint8_t> output);
// Only the text lines.
int jfif_format_text_header(const pic_struct &picture, std::span<std::uint8_t> output);

// A new label for a JPEG file that came from elsewhere, in place of the one it has.
struct jfif_label {
    std::string_view site_id;
    int camera = 0;
    std::string_view title;
    std::int64_t time = 0; // UTC seconds
    int frame_number = -1; // below 0 none
};
int jfif_add_text_header(std::span<const std::uint8_t> jpeg, const jfif_label &label,
                         std::span<std::uint8_t> output);

// A whole file of a picture that is painted pixel by pixel.
using jfif_colour = std::array<std::uint8_t, 3>; // red, green, blue
using jfif_painter = std::function<jfif_colour(int x, int y)>;
std::vector<std::uint8_t> jfif_paint(int width, int height, const jfif_painter &paint,
                                     int quality = 75);

// ---------------------------------------------------------------- reading

struct jfif_details {
    std::string site_id;
    std::span<const std::uint8_t> luminance;   // quantisation tables of 64 bytes in zigzag order,
    std::span<const std::uint8_t> chrominance; // within the file; empty when it has none
};

// The offset of the entropy-coded data, or -1. Fills in the header; its text only when `with_text`.
int parse_jfif_header_ext(std::span<const std::uint8_t> file, pic_struct *picture,
                          jfif_details *details, bool with_text);
// The keys of a comment segment.
void parse_jfif_text_header(std::string_view text, pic_struct *picture, std::string *site_id);

// The texts of the comment segments, within the file; none for data that is no file.
std::vector<std::string_view> jfif_comments(std::span<const std::uint8_t> file);

// A picture as it is stored: header, comment, data. Files with tables or restarts of their own are
// rewritten without loss. 0 or -1.
int jfif_load_file(const char *path, std::vector<std::uint8_t> *stored);
int jfif_load(std::span<const std::uint8_t> file, std::vector<std::uint8_t> *stored);

// ---------------------------------------------------------------- pieces

// Up to the last end mark; all of it when there is none.
std::span<const std::uint8_t> jfif_find_eoi(std::span<const std::uint8_t> data);

using jfif_table = std::array<std::uint8_t, 64>; // in zigzag order
struct jfif_tables {
    jfif_table luminance;
    jfif_table chrominance;
};
const jfif_tables &jfif_quality_tables(int q_factor); // 0 to 255
// The standard's tables at a quality of 1 to 99, as other makers use them.
jfif_tables jfif_standard_tables(int quality);

// What stands before the data of a file with tables of its own.
struct jfif_layout {
    int width = 0, height = 0;
    bool is_411 = false;      // else 4:2:2
    int restart_interval = 0; // 0: none
};
int jfif_write_plain_header(const jfif_tables &tables, const jfif_layout &layout,
                            std::span<std::uint8_t> output);
// The Q factor, 1 to 255, whose luminance table is this one or comes closest.
int jfif_match_q_factor(std::span<const std::uint8_t, 64> luminance);
