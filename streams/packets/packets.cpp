#include "streams/packets/packets.h"

#include "cameras/vidfncs/vidfncs.h"
#include "capture/requests/imgrequest.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace {

void put(std::vector<std::uint8_t> &to, std::uint32_t word) {
    for (unsigned shift = 0; shift < 32; shift += 8)
        to.push_back(static_cast<std::uint8_t>(word >> shift));
}

std::uint32_t get(std::span<const std::uint8_t> from, std::size_t offset) {
    std::uint32_t word = 0;
    for (std::size_t n = 0; n < 4; ++n) word |= std::uint32_t{from[offset + n]} << (8 * n);
    return word;
}

void put_header(std::vector<std::uint8_t> &to, std::uint32_t type, std::uint32_t flags,
                int camera) {
    put(to, stream_packet_magic);
    put(to, 1);
    put(to, type);
    put(to, flags);
    put(to, static_cast<std::uint32_t>(camera));
}

// Of each camera; their pictures are counted from the start of the unit.
std::uint32_t next_number(int camera) {
    static std::array<std::atomic<std::uint32_t>, 64> counts;
    return ++counts[static_cast<std::size_t>(camera - 1) % counts.size()];
}

std::string unit_name() {
    const sv_guard held;
    return sys_unit_name();
}

struct described_picture {
    pic_struct header;
    std::string comment;
};

described_picture describe(const network_picture &picture) {
    described_picture made;
    pic_struct &header = made.header;
    header.camera = picture.camera;
    header.vid_format = picture.vid_format;
    header.type = pic_is_jpeg(header) ? std::uint32_t{PIC_WHOLE_JFIF} : 0;
    header.q_factor = -1;
    pic_header_stamp(&header, static_cast<std::int32_t>(picture.data.size()));
    time_ms(&header.time, &header.milliseconds);
    strncpy_term(header.title, vidfncs_get_camera_title(picture.camera));
    header.width = header.source_width = static_cast<std::uint16_t>(picture.width);
    header.height = header.source_height = static_cast<std::uint16_t>(picture.height);
    const std::string site = unit_name();
    made.comment = vidfncs_build_stream_comment(
        {.camera = picture.camera, .site_id = site, .frame_number = next_number(picture.camera)},
        &header.flags);
    header.comment_length = static_cast<std::int32_t>(made.comment.size());
    return made;
}

} // namespace

std::optional<stream_packet> stream_packet_parse(std::span<const std::uint8_t> record) {
    if (record.size() < stream_packet_header_size || get(record, 0) != stream_packet_magic)
        return std::nullopt;
    return stream_packet{.type = get(record, 8),
                         .flags = get(record, 12),
                         .camera = static_cast<int>(get(record, 16)),
                         .payload = record.subspan(stream_packet_header_size)};
}

std::vector<std::uint8_t> stream_packet_make(const stream_packet &packet) {
    std::vector<std::uint8_t> made;
    made.reserve(stream_packet_header_size + packet.payload.size());
    put_header(made, packet.type, packet.flags, packet.camera);
    made.insert(made.end(), packet.payload.begin(), packet.payload.end());
    return made;
}

std::vector<std::uint8_t> stream_picture_packet(std::uint32_t flags, const pic_struct &picture,
                                                std::string_view comment,
                                                std::span<const std::uint8_t> data,
                                                std::span<const std::uint8_t> masks) {
    std::vector<std::uint8_t> made;
    made.reserve(stream_packet_header_size + pic_header_size + comment.size() +
                 pic_mask_offset(data.size()) + masks.size());
    put_header(made, STREAM_PICTURE, flags, picture.camera);
    made.resize(stream_packet_header_size + pic_header_size);
    pic_header_store(std::span(made).subspan<stream_packet_header_size, pic_header_size>(),
                     picture);
    made.insert(made.end(), comment.begin(), comment.end());
    made.insert(made.end(), data.begin(), data.end());
    if (masks.empty()) return made;
    made.resize(made.size() + pic_mask_offset(data.size()) - data.size());
    made.insert(made.end(), masks.begin(), masks.end());
    return made;
}

std::vector<std::uint8_t> stream_network_packet(const network_picture &picture) {
    const described_picture made = describe(picture);
    return stream_picture_packet(STREAM_FOR_US, made.header, made.comment, picture.data);
}

int hand_out_network_picture(const network_picture &picture) {
    const described_picture made = describe(picture);
    img_struct *const img = imgrequest_alloc_image_structure();
    if (img == nullptr) return -1;
    const img_ref held(img);
    *img_header(img) = made.header;
    const std::span<std::uint8_t> room = img_make_room(img, made.comment, picture.data.size());
    if (room.empty()) return -1;
    std::ranges::copy(picture.data, room.begin());
    img->timestamp = made.header.milliseconds;
    imgrequest_distribute_img_struct(picture.camera, -1, 0, img);
    return 0;
}
