// Pictures in the image store that only their owner can read.
#include "delivery/ciphers/internal.h"

#include "runtime/bytes/bytes.h"

#include <optional>

namespace {

constexpr unsigned cipher_shift = 24;

struct stored_picture {
    pic_struct header;
    pic_parts parts;
};

std::optional<stored_picture> parse(std::span<const std::uint8_t> stored) {
    if (stored.size() < pic_header_size) return {};
    const pic_struct header = pic_header_load(stored.first<pic_header_size>());
    const auto parts = pic_find_parts(header, stored.subspan(pic_header_size));
    if (!parts) return {};
    return stored_picture{header, *parts};
}

// The picture with other data, whose size it tells. Empty when the cipher fails.
std::string convert(const stored_picture &picture, const picture_cipher &with,
                    cipher_direction direction, std::uint32_t place) {
    std::string output(pic_header_size, '\0');
    output.append(bytes::as_text(picture.parts.comment));
    const std::size_t begin = output.size();
    const std::span<const std::uint8_t> data[] = {picture.parts.data};
    // The starting value comes from time, milliseconds and camera, which the new header keeps, so
    // deciphering later begins with the same one.
    if (!append_ciphered(output, picture.header, data, with, direction)) return {};

    pic_struct header = picture.header;
    const std::size_t size = output.size() - begin;
    header.size = static_cast<std::int32_t>(size);
    header.flags = (header.flags & ~PIC_CIPHER) | place << cipher_shift;
    // Padding can change the size of the data, so the masks get an offset worked out from the new
    // size; resize() fills the gap with zeros. Masks and comment are copied as they are.
    if (!picture.parts.masks.empty()) output.resize(begin + pic_mask_offset(size));
    output.append(bytes::as_text(picture.parts.masks));
    pic_header_store(std::span<std::uint8_t, pic_header_size>(
                         reinterpret_cast<std::uint8_t *>(output.data()), pic_header_size),
                     header);
    return output;
}

} // namespace

bool record_encrypt(std::span<const std::uint8_t> stored, std::string *enciphered) {
    const cipher_ref cipher = cipher_for_recording();
    if (cipher == nullptr) return false;
    enciphered->clear();
    // Works only because entry refers into the table itself; a copy of it would have no place
    // there. DES-CBC is at place 25, which convert() stores as 0x19000000.
    const auto place = static_cast<std::uint32_t>(&cipher->entry - cipher_table().data());
    const auto picture = parse(stored);
    // When parsing or the cipher fails, the text stays empty but the answer is still true: the
    // picture is to be left out, not stored as it came.
    if (picture) *enciphered = convert(*picture, *cipher, cipher_direction::encipher, place);
    return true;
}

std::string record_decrypt(std::span<const std::uint8_t> stored) {
    const auto picture = parse(stored);
    if (!picture) return {};
    const std::uint32_t place = picture->header.flags >> cipher_shift;
    if (place == 0) return std::string(bytes::as_text(stored));
    if (place >= cipher_table().size()) return {};
    // The temporary cipher_ref lives to the end of this statement, so the cipher outlasts the
    // conversion even if the key is changed meanwhile.
    return convert(*picture, *recording_cipher(cipher_table()[place]), cipher_direction::decipher,
                   0);
}
