/*
 * Decodes video pictures and codes those to be shown as JPEG. next decodes into raw_, and code
 * compresses that into room_ and copies the result into a new picture structure. prepare keeps
 * encoder, image and buffer for as long as the size stays the same.
 */
#include "capture/stills/stills.h"

#include "platform/chip/chip.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <utility>

static constexpr int good_quality = 20; // as encoders count it

video_stills::~video_stills() {
    end();
}

void video_stills::end() {
    // The encoder is closed before the context it was opened with. Each exchange leaves the member
    // empty, so a second end gives nothing back twice.
    if (encoder_ != nullptr) cw_encoder_close(std::exchange(encoder_, nullptr));
    leave_visual_context(std::exchange(context_, 0));
    chip::arena_free(std::exchange(room_, nullptr));
    raw_.reset();
    size_ = {};
}

bool video_stills::prepare(frame_size size) {
    if (encoder_ != nullptr && size.width == size_.width && size.height == size_.height)
        return true;
    // A failure below leaves encoder_ null, so the next call starts afresh.
    end();
    context_ = take_visual_context();
    raw_.reset(image_create(size.width, size.height, 0, image_format::ycc420));
    if (context_ == 0 || raw_ == nullptr) return false;
    // No coded picture is larger than the raw one.
    room_size_ = 2 * static_cast<std::size_t>(size.width) * static_cast<std::size_t>(size.height);
    room_ = static_cast<std::byte *>(chip::arena_allocate(room_size_));
    if (room_ != nullptr)
        encoder_ = cw_encoder_open(codec::jpeg, size.width, size.height, context_);
    size_ = size;
    return encoder_ != nullptr;
}

img_ref video_stills::next(const img_struct &video, bool is_shown) {
    // Of several cameras in one stream only key pictures stand for themselves.
    if (std::exchange(camera_, video.picture->camera) != video.picture->camera) decoder_.rest();
    const auto size = is_shown ? find_picture_size(video) : std::nullopt;
    const bool has_room = size && prepare(shown_size(*size));
    // Decoded even without an image to fill, since later pictures build on this one.
    if (!decoder_.decode(video, has_room ? *raw_ : image_descriptor{}) || !has_room) return {};
    return code(video);
}

img_ref video_stills::code(const img_struct &video) {
    cw_frame frame{.quality = good_quality};
    const int length = cw_encode_frame(encoder_, *raw_, room_, room_size_, frame);
    img_struct *const img = length > 0 ? imgrequest_alloc_image_structure() : nullptr;
    if (img == nullptr) return {};
    // Owns the structure, so the early return below drops it.
    img_ref made(img);
    pic_struct &header = *img_header(img);
    // Camera and times are taken over from the video; the lines below replace only what coding
    // changed.
    header = *video.picture;
    header.type = PIC_BARE_JPEG;
    header.vid_format = PIC_MODE_JPEG_411;
    header.q_factor = frame.quality;
    header.width = static_cast<std::uint16_t>(size_.width);
    header.height = static_cast<std::uint16_t>(size_.height);
    const auto room = img_make_room(img, bytes::as_text(video.comment),
                                    static_cast<std::size_t>(length), video.masks);
    if (room.empty()) return {};
    const auto *const data = reinterpret_cast<const std::uint8_t *>(room_);
    std::copy_n(data, length, room.begin());
    return made;
}
