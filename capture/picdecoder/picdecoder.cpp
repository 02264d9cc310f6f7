#include "capture/picdecoder/picdecoder.h"

#include "pictures/jfif/jfif.h"
#include "platform/chip/chip.h"
#include "runtime/sync/guarded.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace {

codec codec_of(const pic_struct &picture) {
    if (pic_is_jpeg(picture)) return codec::jpeg;
    const bool is_h264 =
        picture.vid_format == PIC_MODE_H264_I || picture.vid_format == PIC_MODE_H264_P;
    return is_h264 ? codec::h264 : codec::mpeg4;
}

os_guarded<std::vector<visual_context>> &left_contexts() {
    static os_guarded<std::vector<visual_context>> left("contexts");
    return left;
}

} // namespace

visual_context take_visual_context() {
    {
        const auto left = left_contexts().lock();
        if (!left->empty()) {
            const visual_context found = left->back();
            left->pop_back();
            return found;
        }
    }
    return visualContextCreate();
}

void leave_visual_context(visual_context context) {
    if (context != 0) left_contexts().lock()->push_back(context);
}

std::optional<frame_size> find_picture_size(const img_struct &img) {
    const pic_struct &picture = *img.picture;
    if (picture.width > 0 && picture.height > 0) return frame_size{picture.width, picture.height};
    if (!is_key_picture(picture)) return std::nullopt;
    switch (codec_of(picture)) {
    case codec::h264: return h264_get_size(img.data);
    case codec::mpeg4: return mp4_parse_vol_size(img.data);
    case codec::jpeg: break;
    }
    pic_struct found;
    jfif_details details;
    if (parse_jfif_header_ext(img.data, &found, &details, false) < 0 || found.width == 0 ||
        found.height == 0)
        return std::nullopt;
    return frame_size{found.width, found.height};
}

frame_size shown_size(frame_size coded) {
    constexpr int most_pixels = 2048 * 1536;
    while (std::int64_t{coded.width} * coded.height > most_pixels)
        coded = {.width = coded.width / 2 & ~7, .height = coded.height / 2 & ~1};
    return coded;
}

bool picture_decoder::decode(const img_struct &img, const image_descriptor &output) {
    const pic_struct &picture = *img.picture;
    const codec kind = codec_of(picture);
    if (session_ != nullptr && kind != kind_) rest();
    if (waits_for_key_ && !is_key_picture(picture)) return false;
    if (!prepare(kind)) return false;
    std::byte *const data = shared_copy(img.data);
    if (data == nullptr) return false;
    const visual_data coded{.data = {data, img.data.size()},
                            .width = picture.width,
                            .height = picture.height,
                            .q_factor = picture.q_factor,
                            .chroma_lines_halved = picture.vid_format != PIC_MODE_JPEG_422};
    waits_for_key_ = visualDecoderDecode(session_, context_, coded, output) != 0;
    return !waits_for_key_;
}

bool picture_decoder::prepare(codec kind) {
    if (session_ != nullptr) return true;
    // A coprocessor that was too busy to answer is asked again with the next picture.
    if (context_ == 0) context_ = take_visual_context();
    session_ = context_ != 0 ? visual_session_create() : nullptr;
    if (session_ == nullptr) return false;
    kind_ = kind;
    if (visualDecoderSelect(session_, kind) == 0 && visualDecoderOpen(session_, context_) == 0)
        return true;
    visual_session_free(std::exchange(session_, nullptr));
    return false;
}

std::byte *picture_decoder::shared_copy(std::span<const std::uint8_t> data) {
    if (data.size() > room_size_) {
        chip::arena_free(room_);
        room_size_ = data.size() + data.size() / 2;
        room_ = static_cast<std::byte *>(chip::arena_allocate(room_size_));
        if (room_ == nullptr) room_size_ = 0;
    }
    if (room_ != nullptr) std::ranges::copy(std::as_bytes(data), room_);
    return room_;
}

void picture_decoder::rest() {
    waits_for_key_ = true;
    if (session_ != nullptr) {
        visualDecoderClose(session_, context_);
        visual_session_free(std::exchange(session_, nullptr));
    }
    leave_visual_context(std::exchange(context_, 0));
    chip::arena_free(std::exchange(room_, nullptr));
    room_size_ = 0;
}
