#include "platform/dsp/calls/calls.h"

#include "platform/dsp/contexts.h"

namespace dsp {

void image_scale(std::span<std::byte> request) {
    const std::optional<picture> from = picture_argument(request, 0);
    const std::optional<picture> to = picture_argument(request, 1);
    context &here = *find_context(argument(request, 2));
    set_success(request, 3, from && to && here.pictures.scale(*from, *to));
}

void image_cover(std::span<std::byte> request) {
    const std::optional<picture> image = picture_argument(request, 0);
    const std::uint32_t stride = argument(request, 2);
    const std::byte *mask = nullptr;
    if (image && std::uint64_t{stride} * 8 >= static_cast<std::uint64_t>(image->width) &&
        stride <= 0x10000)
        mask = shared_record(argument(request, 1),
                             std::size_t{stride} * static_cast<std::size_t>(image->height));
    if (mask != nullptr)
        cover(*image, reinterpret_cast<const std::uint8_t *>(mask), static_cast<int>(stride),
              argument(request, 3));
    set_success(request, 5, mask != nullptr);
}

void image_filter(std::span<std::byte> request) {
    const std::optional<picture> fresh = picture_argument(request, 0);
    const std::optional<picture> kept = picture_argument(request, 1);
    const bool alike = fresh && kept && is_interleaved(*fresh) == is_interleaved(*kept);
    if (alike) filter_noise(*fresh, *kept);
    set_success(request, 3, alike);
}

} // namespace dsp
