/*
 * Copies picture headers to and from bytes, changes their byte order, stamps them with the present
 * state, and finds the parts behind them. Lengths must be in the machine's own order when
 * pic_find_parts() reads them, so a header from another unit goes through pic_header_ntoh() first.
 * The alarm and detector masks are shared: their setters store them and pic_header_stamp() copies
 * them into each header it stamps.
 */
#include "pictures/picture/picture.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <atomic>
#include <cstring>
#include <type_traits>

// Plain memcpy needs the second condition; the unconditional swap gives network order only under
// the first.
static_assert(std::endian::native == std::endian::little &&
              std::is_trivially_copyable_v<pic_struct>);

namespace {

// Atomic each by itself; a stamp may combine a new alarm mask with an older detector mask.
std::atomic<std::uint32_t> alarms_now{0};
std::atomic<std::uint32_t> detectors_now{0};

template <typename T> void swap_in_place(T &value) {
    value = static_cast<T>(bytes::swapped(static_cast<std::make_unsigned_t<T>>(value)));
}

// Swapping is its own inverse, so both directions use this, and a second call undoes the first: a
// height of 0x0240 becomes 0x4002 and then 0x0240 again. A number added to pic_struct must be
// listed here too; character arrays stay as they are.
void swap_numbers(pic_struct &picture) {
    for (auto *word : {&picture.version, &picture.type, &picture.active_detectors, &picture.flags,
                       &picture.time, &picture.milliseconds, &picture.active_alarms})
        swap_in_place(*word);
    for (auto *word :
         {&picture.camera, &picture.vid_format, &picture.comment_length, &picture.size,
          &picture.capacity, &picture.request_tag, &picture.q_factor, &picture.utc_offset})
        swap_in_place(*word);
    for (auto *word : {&picture.source_width, &picture.source_height, &picture.width,
                       &picture.height, &picture.geometry[0], &picture.geometry[1]})
        swap_in_place(*word);
}

} // namespace

// memcpy lets the bytes lie at any address. The values are taken unchecked; pic_find_parts() tests
// the lengths.
pic_struct pic_header_load(std::span<const std::uint8_t, pic_header_size> bytes) {
    pic_struct picture;
    std::memcpy(&picture, bytes.data(), bytes.size());
    return picture;
}

void pic_header_store(std::span<std::uint8_t, pic_header_size> bytes, const pic_struct &picture) {
    std::memcpy(bytes.data(), &picture, bytes.size());
}

void pic_header_hton(pic_struct *picture) {
    swap_numbers(*picture);
}

void pic_header_ntoh(pic_struct *picture) {
    swap_numbers(*picture);
}

void pic_header_stamp(pic_struct *picture, std::int32_t size) {
    picture->size = size;
    time_ms(&picture->time, &picture->milliseconds);
    // Seconds to the header's minutes: 7200 becomes 120.
    picture->utc_offset = sys_utc_offset() / 60;
    // Clears what a longer locale may have left behind, since the whole field is stored with the
    // header.
    std::memset(picture->locale, 0, sizeof picture->locale);
    {
        // Held while the locale's text is copied.
        const sv_guard held;
        strncpy_term(picture->locale, sys_locale());
    }
    picture->active_alarms = alarms_now;
    picture->active_detectors = detectors_now;
}

void pic_set_active_alarms(std::uint32_t alarms) {
    alarms_now = alarms;
}

void pic_set_active_detectors(std::uint32_t detectors) {
    detectors_now = detectors;
}

int vid_format_to_codec_class(std::int32_t vid_format) {
    switch (vid_format) {
    case PIC_MODE_JPEG_422:
    case PIC_MODE_JPEG_411: return 0;
    case PIC_MODE_MPEG4_P:
    case PIC_MODE_MPEG4_I: return 1;
    case PIC_MODE_MPEG4_GOV_P:
    case PIC_MODE_MPEG4_GOV_I: return 3;
    case PIC_MODE_H264_I:
    case PIC_MODE_H264_P: return 4;
    case 13: return 5;
    // Raw, XML and SVARS formats end here too, so asking pic_is_jpeg() or pic_is_video() about
    // them logs a line and gives false.
    default: log_printf(16, "COMMON_COMPRESS: Bad vid_format %d\n", vid_format); return -1;
    }
}

bool is_key_picture(const pic_struct &picture) {
    switch (picture.vid_format) {
    case PIC_MODE_MPEG4_P:
    case PIC_MODE_MPEG4_GOV_P:
    case PIC_MODE_H264_P: return false;
    // Formats without a codec count as key pictures as well.
    default: return true;
    }
}

std::optional<pic_parts> pic_find_parts(const pic_struct &picture,
                                        std::span<const std::uint8_t> behind) {
    // A negative length would turn into a huge one in the casts below.
    if (picture.comment_length < 0 || picture.size < 0) return std::nullopt;
    const auto comment = static_cast<std::size_t>(picture.comment_length);
    const auto size = static_cast<std::size_t>(picture.size);
    // The first test keeps the subtraction in the second from wrapping.
    if (comment > behind.size() || size > behind.size() - comment) return std::nullopt;

    pic_parts parts{behind.first(comment), behind.subspan(comment, size), {}};
    // Rounded up from the start of the data, not of the comment: a comment of 10 and data of 5 put
    // the masks at 10 + 8 = 18. If `behind` ends before that, the masks stay empty.
    const std::size_t masks = comment + pic_mask_offset(size);
    if ((picture.flags & PIC_HAS_MASKS) != 0 && masks <= behind.size())
        parts.masks = behind.subspan(masks);
    return parts;
}
