#include "delivery/formats/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "pictures/bitstream/bitstream.h"
#include "pictures/jfif/jfif.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

using namespace std::string_view_literals;

namespace {

using byte_view = std::span<const std::uint8_t>;

constexpr std::string_view end_of_image = "\xFF\xD9"sv;

bool is_h264(const pic_struct &picture) {
    return vid_format_to_codec_class(picture.vid_format) == 4;
}

// ---------------------------------------------------------------- what goes before the data

// Decoders begin with the sequence's headers, which not every encoder repeats. Streams of other
// units bring their own.
std::string missing_sequence_header(const img_struct *img) {
    const pic_struct &picture = *img->picture;
    const bool is_key =
        picture.vid_format == PIC_MODE_MPEG4_I || picture.vid_format == PIC_MODE_MPEG4_GOV_I;
    if (!is_key || (picture.flags & PIC_CIPHER) != 0 || mp4_is_vos_start(img->data) ||
        vidfncs_camera_mode(picture.camera) == CAMERA_STREAM)
        return {};
    std::array<std::uint8_t, 64> header;
    const int length = mp4_write_vos_vol_header(header, picture.width, picture.height);
    return std::string(bytes::as_text(header).substr(0, static_cast<std::size_t>(length)));
}

std::string jfif_header(const img_struct *img, bool with_maker_segment) {
    std::string header(img->comment.size() + jfif_header_room, '\0');
    const int length = jfif_write_header_ext(
        *img->picture, img->comment,
        {reinterpret_cast<std::uint8_t *>(header.data()), header.size()}, with_maker_segment);
    if (length <= 0) log_printf(LOG_DEBUG, "DISP_PIC: build_jpeg failed\n");
    header.resize(static_cast<std::size_t>(std::max(length, 0)));
    return header;
}

// The picture's own header, in network order, and its comment.
std::string picture_header(const img_struct *img, std::string_view inserted) {
    if (inserted.empty())
        return std::string(bytes::as_text(img_network_header(img)))
            .append(bytes::as_text(img->comment));
    pic_struct header = *img->picture;
    header.vid_format = PIC_MODE_MPEG4_I;
    header.size += static_cast<std::int32_t>(inserted.size());
    pic_header_hton(&header);
    std::string text(pic_header_size, '\0');
    pic_header_store(std::span<std::uint8_t, pic_header_size>(
                         reinterpret_cast<std::uint8_t *>(text.data()), pic_header_size),
                     header);
    return text.append(bytes::as_text(img->comment)).append(inserted);
}

std::string minimal_header(const pic_struct &picture, std::string_view inserted) {
    std::array<char, 6> time;
    bytes::store_be32(time.data(), picture.time);
    bytes::store_be16(&time[4], static_cast<std::uint16_t>(picture.milliseconds % 1000));
    return std::string(time.data(), time.size()).append(inserted);
}

// A whole picture with enciphered data, header in network order.
std::string enciphered_picture(const img_struct *img, const picture_cipher &cipher) {
    const std::string inserted = missing_sequence_header(img);
    const byte_view data[] = {
        {reinterpret_cast<const std::uint8_t *>(inserted.data()), inserted.size()}, img->data};
    pic_struct picture = *img->picture;
    if (!inserted.empty()) picture.vid_format = PIC_MODE_MPEG4_I;
    std::string text = copy_image_data(picture, img->comment, data, cipher);
    if (text.empty()) return text;
    const std::span<std::uint8_t, pic_header_size> header(
        reinterpret_cast<std::uint8_t *>(text.data()), pic_header_size);
    picture = pic_header_load(header);
    pic_header_hton(&picture);
    pic_header_store(header, picture);
    return text;
}

// ---------------------------------------------------------------- the ways to send a picture

enum class wrapping { raw, jfif, whole_jfif, record, bare, minimal };

wrapping wrapping_for(const pic_struct &picture, const framing &how) {
    if (how.cipher != nullptr) return wrapping::record;
    if (how.format == picture_format::asf) return wrapping::raw;
    const bool is_plain = how.format == picture_format::jfif || how.format == picture_format::mp4;
    if (pic_is_jpeg(picture) && is_plain) {
        const bool has_blocks = is_block_mode(how.mode);
        const bool is_from_file = (picture.flags & PIC_FROM_FILE) != 0;
        if (pic_is_bare_jpeg(picture) && !(has_blocks && is_from_file)) return wrapping::jfif;
        if (!has_blocks) return wrapping::whole_jfif;
    }
    if (pic_is_jpeg(picture) || how.mode == tx_mode::binary) return wrapping::record;
    return how.mode == tx_mode::minimal ? wrapping::minimal : wrapping::bare;
}

stream_block_type block_type(const pic_struct &picture, wrapping wrapped) {
    if (wrapped == wrapping::minimal) return BLOCK_MINIMAL_PICTURE;
    if (wrapped == wrapping::jfif) return BLOCK_JFIF;
    if (pic_is_jpeg(picture)) return BLOCK_PICTURE;
    const bool is_key = is_key_picture(picture);
    if (is_h264(picture)) return is_key ? BLOCK_H264_KEY : BLOCK_H264_OTHER;
    return is_key ? BLOCK_MP4_KEY : BLOCK_MP4_OTHER;
}

std::string content_type(const pic_struct &picture, const framing &how) {
    if (pic_is_jpeg(picture)) return "image/jpeg";
    const std::string type = is_h264(picture) ? "image/zrh264" : "image/zrmp4";
    if (!how.tells_size) return type;
    return type + "; xres=" + std::to_string(picture.width) +
           "; yres=" + std::to_string(picture.height);
}

struct request {
    const framing &how;
    wrapping wrapped;
};

// Not every encoder writes the end mark.
std::string_view back_of(const img_struct *img, wrapping wrapped) {
    const bool is_missing = !bytes::as_text(img->data).ends_with(end_of_image);
    return wrapped == wrapping::jfif && is_missing ? end_of_image : std::string_view();
}

// Whole files get their text somewhere in their beginning, which then stands in front.
byte_view data_of(const img_struct *img, wrapping wrapped) {
    return wrapped == wrapping::whole_jfif ? img->data.subspan(jfif_text_place(img->data))
                                           : img->data;
}

std::string labelled_beginning(const img_struct *img) {
    const std::size_t place = jfif_text_place(img->data);
    if (place == 0) return {};
    return std::string(bytes::as_text(img->data.first(place)))
        .append(jfif_text_segment(*img->picture, img->comment));
}

std::string make_front(const img_struct *img, const request &what) {
    switch (what.wrapped) {
    case wrapping::raw: return {};
    case wrapping::whole_jfif: return labelled_beginning(img);
    case wrapping::jfif: return jfif_header(img, what.how.mode != tx_mode::mimenv);
    case wrapping::record: return picture_header(img, missing_sequence_header(img));
    case wrapping::bare: return missing_sequence_header(img);
    case wrapping::minimal: return minimal_header(*img->picture, missing_sequence_header(img));
    }
    return {};
}

// The header of a part or block with what follows it; empty when there is nothing to send. Its
// first four bytes tell where a part's header ends.
std::string make_shared(const img_struct *img, const void *context) {
    const request &what = *static_cast<const request *>(context);
    const pic_struct &picture = *img->picture;
    const framing &how = what.how;
    const bool is_enciphered = how.cipher != nullptr;
    const std::string front =
        is_enciphered ? enciphered_picture(img, *how.cipher) : make_front(img, what);
    if (front.empty() && (is_enciphered || what.wrapped == wrapping::jfif)) return {};
    const std::size_t length =
        front.size() +
        (is_enciphered ? 0 : data_of(img, what.wrapped).size() + back_of(img, what.wrapped).size());
    std::string header;
    if (what.wrapped != wrapping::raw)
        header = is_block_mode(how.mode)
                     ? stream_block_header(block_type(picture, what.wrapped),
                                           std::max(picture.camera - 1, 0), length)
                     : http_part_header(content_type(picture, how), length);
    std::string all(4, '\0');
    bytes::store_le32(all.data(), static_cast<std::uint32_t>(header.size()));
    return all.append(header).append(front);
}

std::uint64_t key_of(const request &what) {
    const framing &how = what.how;
    const std::uint64_t serial = how.cipher != nullptr ? cipher_serial(*how.cipher) : 0;
    return serial << 32 | static_cast<std::uint64_t>(how.mode) << 16 |
           static_cast<std::uint64_t>(how.tells_size) << 8 |
           static_cast<std::uint64_t>(what.wrapped);
}

} // namespace

picture_frame frame_picture(const img_struct *img, const framing &how) {
    const request what{how, wrapping_for(*img->picture, how)};
    const std::string_view shared = img_shared_bytes(img, key_of(what), make_shared, &what);
    if (shared.empty()) return {};
    const std::size_t header = bytes::load_le32(shared.data());
    return {.part_header = shared.substr(4, header),
            .front = shared.substr(4 + header),
            .data = how.cipher != nullptr ? byte_view() : data_of(img, what.wrapped),
            .back = how.cipher != nullptr ? std::string_view() : back_of(img, what.wrapped)};
}
