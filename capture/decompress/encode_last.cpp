#include "capture/decompress/internal.h"

#include "pictures/jfif/jfif.h"
#include "platform/chip/chip.h"
#include "runtime/release/release.h"

#include <algorithm>

namespace {

// The entropy-coded data behind a header. What encode_decoded_picture returns, less the header.
int write_data(const decoded_picture &last, std::span<std::uint8_t> output, int q_factor) {
    const std::unique_ptr<std::byte, released_by<chip::arena_free>> data(
        static_cast<std::byte *>(chip::arena_allocate(output.size())));
    const std::unique_ptr<cw_encoder, released_by<cw_encoder_close>> encoder(
        cw_encoder_open(codec::jpeg, last.image->width, last.image->height, last.context));
    if (data == nullptr || encoder == nullptr) return -1;
    cw_frame frame = {.quality = q_factor};
    const int length =
        cw_encode_frame(encoder.get(), *last.image, data.get(), output.size(), frame);
    if (length > 0)
        std::copy_n(reinterpret_cast<const std::uint8_t *>(data.get()), length, output.begin());
    return length;
}

} // namespace

int encode_decoded_picture(std::span<std::uint8_t> output, int q_factor) {
    decoded_picture &last = last_picture();
    os_mutex_guard hold(last.lock);
    if (!last.valid) return -3;
    pic_struct header{};
    header.version = PIC_VERSION;
    header.camera = 1;
    header.vid_format = PIC_MODE_JPEG_411;
    header.q_factor = std::clamp(q_factor, 1, 255);
    header.width = static_cast<std::uint16_t>(last.image->width);
    header.height = static_cast<std::uint16_t>(last.image->height);
    const int header_length = jfif_write_qtable_header(header, output);
    if (header_length <= 0) return -1;
    const int length = write_data(last, output.subspan(header_length), header.q_factor);
    return length > 0 ? header_length + length : std::max(length, -2);
}
