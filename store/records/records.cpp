#include "store/records/records.h"

#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <array>

namespace {

// The headers are rows of 32-bit words.
template <typename header, std::size_t count>
header load_words(const std::uint8_t *from, const std::array<std::uint32_t header::*, count> &row) {
    header loaded;
    for (std::size_t i = 0; i < count; ++i) loaded.*row[i] = bytes::load_le32(from + 4 * i);
    return loaded;
}
template <typename header, std::size_t count>
void store_words(const header &stored, std::uint8_t *to,
                 const std::array<std::uint32_t header::*, count> &row) {
    for (std::size_t i = 0; i < count; ++i) bytes::store_le32(to + 4 * i, stored.*row[i]);
}

constexpr std::array aud_words{&aud_header::version,      &aud_header::type,   &aud_header::channel,
                               &aud_header::first_length, &aud_header::length, &aud_header::seconds,
                               &aud_header::milliseconds};
constexpr std::array layout_words{&layout_header::version, &layout_header::monitor,
                                  &layout_header::size, &layout_header::seconds,
                                  &layout_header::milliseconds};

// Stored numbers count from 1, and may be anything.
int index_of(std::uint32_t number) {
    return static_cast<int>(number - 1);
}

int picture_kind(std::int32_t format) {
    switch (format) {
    case PIC_MODE_MPEG4_I:
    case PIC_MODE_MPEG4_GOV_I: return 2;
    case PIC_MODE_MPEG4_P:
    case PIC_MODE_MPEG4_GOV_P: return 3;
    case PIC_MODE_H264_I: return 10;
    case PIC_MODE_H264_P: return 11;
    case PIC_MODE_XML:
    case PIC_MODE_XML_ALL_CAMS: return 12;
    case PIC_MODE_SVARS:
    case PIC_MODE_SVARS_ALL_CAMS: return 15;
    case 13: return 16;
    default: return 0;
    }
}

int audio_kind(std::uint32_t type) {
    return type == 1 || type == 11 || (type >= 100 && type <= 105) ? 5 : 4;
}

// What a picture's header says, with its whole length: blocks behind the image tell theirs
// themselves.
std::optional<record_info> examine_picture(const record_reader &read, std::uint64_t limit) {
    const std::uint8_t *const head = limit < pic_header_size ? nullptr : read(0, pic_header_size);
    if (head == nullptr) return {};
    const pic_struct picture =
        pic_header_load(std::span<const std::uint8_t, pic_header_size>(head, pic_header_size));
    if (picture.comment_length < 0 || picture.size < 0) return {};
    const auto size = static_cast<std::uint64_t>(picture.size);
    const std::uint64_t image =
        pic_header_size + static_cast<std::uint64_t>(picture.comment_length);
    std::uint64_t end = image + size;
    const bool has_block = (picture.flags & PIC_HAS_BLOCK) != 0;
    if (has_block || (picture.flags & PIC_HAS_MASKS) != 0) {
        const std::uint64_t at =
            image + (has_block ? (size + 64) & ~std::uint64_t{31} : pic_mask_offset(size));
        const std::uint8_t *const word = at + 4 > limit ? nullptr : read(at, 4);
        if (word == nullptr) return {};
        end = at + bytes::load_le32(word) + (has_block ? 4U : 0U);
    }
    if (end > limit) return {};
    return record_info{.type = record_type::picture,
                       .camera = index_of(static_cast<std::uint32_t>(picture.camera)),
                       .kind = picture_kind(picture.vid_format),
                       .length = static_cast<std::uint32_t>(end),
                       .seconds = picture.time,
                       .milliseconds = picture.milliseconds % 1000,
                       .comment_length = static_cast<std::uint32_t>(picture.comment_length)};
}

std::optional<record_info> examine_audio(const record_reader &read, std::uint64_t limit) {
    const std::uint8_t *const head = limit < aud_header_size ? nullptr : read(0, aud_header_size);
    if (head == nullptr) return {};
    const aud_header audio = aud_header_load(head);
    const std::uint64_t end = aud_header_size + std::uint64_t{audio.first_length} + audio.length;
    if (end > limit) return {};
    return record_info{.type = record_type::audio,
                       .camera = index_of(audio.channel),
                       .kind = audio_kind(audio.type),
                       .length = static_cast<std::uint32_t>(end),
                       .seconds = audio.seconds,
                       .milliseconds = audio.milliseconds % 1000};
}

std::optional<record_info> examine_layout(const record_reader &read, std::uint64_t limit) {
    const std::uint8_t *const head =
        limit < layout_header_size ? nullptr : read(0, layout_header_size);
    if (head == nullptr) return {};
    const layout_header layout = layout_header_load(head);
    const std::uint64_t end = layout_header_size + std::uint64_t{layout.size};
    if (end > limit || layout.monitor < 1 || layout.monitor > most_layout_monitors) return {};
    return record_info{.type = record_type::layout,
                       .camera = index_of(layout.monitor),
                       .kind = 1,
                       .length = static_cast<std::uint32_t>(end),
                       .seconds = layout.seconds,
                       .milliseconds = layout.milliseconds % 1000};
}

} // namespace

aud_header aud_header_load(const std::uint8_t *from) {
    return load_words(from, aud_words);
}
void aud_header_store(const aud_header &header, std::uint8_t *to) {
    store_words(header, to, aud_words);
}
layout_header layout_header_load(const std::uint8_t *from) {
    return load_words(from, layout_words);
}
void layout_header_store(const layout_header &header, std::uint8_t *to) {
    store_words(header, to, layout_words);
}

std::optional<record_info> record_examine(const record_reader &read, std::uint64_t limit) {
    limit = std::min<std::uint64_t>(limit, 0xFFFFFFFF);
    const std::uint8_t *const version = limit < 4 ? nullptr : read(0, 4);
    if (version == nullptr) return {};
    switch (bytes::load_le32(version)) {
    case PIC_VERSION:
    case PIC_OLD_VERSION: return examine_picture(read, limit);
    case aud_version: return examine_audio(read, limit);
    case layout_version: return examine_layout(read, limit);
    default: return {};
    }
}

std::optional<record_info> record_examine(std::span<const std::uint8_t> data) {
    return record_examine([&](std::uint64_t offset, std::size_t) { return data.data() + offset; },
                          data.size());
}
