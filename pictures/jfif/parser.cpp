#include "pictures/jfif/jfif.h"
#include "pictures/jfif/segments.h"
#include "pictures/jfif/text.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <atomic>

using namespace jfif;

namespace {

using byte_view = std::span<const std::uint8_t>;

constexpr std::size_t table_size = 64;

void read_frame(byte_view body, pic_struct &picture) {
    if (body.size() < 8) return;
    picture.height = bytes::load_be16(&body[1]);
    picture.width = bytes::load_be16(&body[3]);
    switch (body[7]) {
    case sampling_2x2: picture.vid_format = PIC_MODE_JPEG_411; break;
    case sampling_2x1: picture.vid_format = PIC_MODE_JPEG_422; break;
    default:
        // A network camera has it in each of its pictures.
        static std::atomic<std::uint8_t> told = 0;
        if (told.exchange(body[7]) != body[7])
            log_printf(LOG_DEBUG, "JFIF_IMG: Unknown format byte 0x%02X\n", body[7]);
    }
}

// A segment may hold several tables, each behind its number.
void read_quantisation(byte_view body, pic_struct &picture, jfif_details &details) {
    while (body.size() > table_size) {
        const int precision = body[0] >> 4;
        const int table = body[0] & 0xF;
        if (precision != 0) return; // values of two bytes are no factor's
        const auto values = body.subspan(1).first<table_size>();
        if (table == 0) {
            details.luminance = values;
            picture.q_factor = jfif_match_q_factor(values);
        } else if (table == 1) {
            details.chrominance = values;
        }
        body = body.subspan(1 + table_size);
    }
}

bool is_passed_over(std::uint8_t mark) {
    return mark == huffman_mark || mark == restart_mark || is_application(mark);
}

void tell_unknown(byte_view file, const segment &unknown) {
    log_printf(LOG_DEBUG,
               "JFIF_IMG: Unknown marker 0x%04X at %08X, next byte = 0x%02X, length = %d\n",
               0xFF00 | unknown.mark, static_cast<unsigned>(unknown.whole.data() - file.data()),
               unknown.whole[2], static_cast<int>(file.size()));
}

} // namespace

namespace jfif {

std::optional<segment> segment_walk::next() {
    if (rest_.empty() || rest_[0] != 0xFF) return std::nullopt;
    while (rest_.size() > 1 && rest_[1] == 0xFF) rest_ = rest_.subspan(1); // fill bytes
    if (rest_.size() < 4) return std::nullopt;
    const std::size_t length = bytes::load_be16(&rest_[2]);
    if (length < 2 || length > rest_.size() - 2) return std::nullopt;
    const segment found{rest_[1], rest_.subspan(4, length - 2), rest_.first(length + 2)};
    rest_ = rest_.subspan(length + 2);
    return found;
}

byte_view find_file(byte_view bytes) {
    const auto begin = std::ranges::find(bytes, std::uint8_t{0xFF});
    const auto junk = static_cast<std::size_t>(begin - bytes.begin());
    if (junk > 0)
        log_printf(LOG_DEBUG, "JFIF_IMG: parse_jfif_header, %d leading bytes\n",
                   static_cast<int>(junk));
    const byte_view file = bytes.subspan(junk);
    if (file.size() >= 2 && file[1] == start_mark) return file;
    log_printf(LOG_DEBUG, "JFIF_IMG: parse_jfif_header, incorrect SOI 0xff%02x\n",
               file.size() >= 2 ? file[1] : 0);
    return {};
}

} // namespace jfif

int parse_jfif_header_ext(byte_view file, pic_struct *picture, jfif_details *details,
                          bool with_text) {
    constexpr std::size_t end_size = 2;
    *picture = {.type = PIC_BARE_JPEG, .q_factor = -1};
    jfif_details found;
    const byte_view start = find_file(file);
    if (start.empty()) return -1;

    segment_walk walk(start.subspan(2));
    while (const auto each = walk.next()) {
        if (each->mark == scan_mark) {
            const std::size_t left = walk.rest().size();
            picture->size = static_cast<std::int32_t>(left - std::min(left, end_size));
            if (details != nullptr) *details = std::move(found);
            return static_cast<int>(file.size() - left);
        }
        if (each->mark == frame_mark) {
            read_frame(each->body, *picture);
        } else if (each->mark == quantisation_mark) {
            read_quantisation(each->body, *picture, found);
        } else if (each->mark == comment_mark) {
            if (with_text)
                parse_jfif_text_header(bytes::as_text(each->body), picture, &found.site_id);
        } else if (!is_passed_over(each->mark)) {
            tell_unknown(file, *each);
            return -1;
        }
    }
    return -1;
}

byte_view jfif_find_eoi(byte_view data) {
    const auto is_end = [&](std::size_t at) {
        return data[at] == 0xFF && data[at + 1] == end_mark;
    };
    for (std::size_t at = data.size(); at-- > 1;) {
        if (!is_end(at - 1)) continue;
        std::size_t end = at - 1;
        while (end >= 2 && is_end(end - 2)) end -= 2; // some encoders repeat it
        return data.first(end);
    }
    log_printf(LOG_DEBUG, "JFIF_IMG: No EOI marker found, size = %d\n",
               static_cast<int>(data.size()));
    return data;
}

std::vector<std::string_view> jfif_comments(byte_view file) {
    std::vector<std::string_view> texts;
    if (file.size() < 2 || file[0] != 0xFF || file[1] != start_mark) return texts;
    segment_walk walk(file.subspan(2));
    for (auto each = walk.next(); each && each->mark != scan_mark; each = walk.next())
        if (each->mark == comment_mark) texts.push_back(bytes::as_text(each->body));
    return texts;
}

int jfif_add_text_header(byte_view jpeg, const jfif_label &label, std::span<std::uint8_t> output) {
    const byte_view file = find_file(jpeg);
    if (file.empty()) return 0;
    const std::string text = describe(label);
    std::vector<std::uint8_t> comment = {0xFF, comment_mark};
    comment.push_back(static_cast<std::uint8_t>((text.size() + 2) >> 8));
    comment.push_back(static_cast<std::uint8_t>(text.size() + 2));
    comment.insert(comment.end(), text.begin(), text.end());

    std::size_t used = 0;
    const auto put = [&](byte_view bytes) {
        if (bytes.size() > output.size() - used) return false;
        std::ranges::copy(bytes, output.subspan(used).begin());
        used += bytes.size();
        return true;
    };
    if (!put(file.first(2))) return 0;
    bool has_label = false;
    segment_walk walk(file.subspan(2));
    while (const auto each = walk.next()) {
        if (!has_label && each->mark != application_mark) has_label = put(comment);
        if (each->mark != comment_mark && !put(each->whole)) return 0;
        if (each->mark != scan_mark) continue;
        constexpr std::array<std::uint8_t, 2> end = {0xFF, end_mark};
        return has_label && put(jfif_find_eoi(walk.rest())) && put(end) ? static_cast<int>(used)
                                                                        : 0;
    }
    return 0;
}
