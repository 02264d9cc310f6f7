/*
 * Makes and checks the firmware image, four little-endian words of which the last is the sum of
 * the other three. Both ways use sum_of(), so they can't disagree about it.
 */
#include "platform/dsp/internal.h"
#include "runtime/bytes/bytes.h"

namespace dsp {

namespace {

constexpr std::uint32_t magic = 0x5053444b; // "KDSP"
enum image_field : std::size_t { at_magic = 0, at_length = 4, at_version = 8, at_sum = 12 };
static_assert(at_sum + 4 == firmware_size);

std::uint32_t sum_of(const std::uint8_t *image) {
    // Wraps at 32 bits. For version 1 it is 0x5053444b + 16 + 1 = 0x5053445c.
    std::uint32_t sum = 0;
    for (std::size_t at = 0; at < at_sum; at += 4) sum += bytes::load_le32(image + at);
    return sum;
}

} // namespace

firmware make_firmware(std::uint32_t version) {
    firmware image{};
    bytes::store_le32(&image[at_magic], magic);
    bytes::store_le32(&image[at_length], firmware_size);
    bytes::store_le32(&image[at_version], version);
    // Must come last, as it adds up the words stored above.
    bytes::store_le32(&image[at_sum], sum_of(image.data()));
    return image;
}

std::optional<std::uint32_t> check_firmware(std::uint32_t address) {
    const auto *const image = static_cast<const std::uint8_t *>(chip::host_pointer(address));
    if (image == nullptr || bytes::load_le32(image + at_magic) != magic ||
        bytes::load_le32(image + at_length) != firmware_size ||
        bytes::load_le32(image + at_sum) != sum_of(image))
        return std::nullopt;
    // The version is not judged here; the caller gets whichever one the image names.
    return bytes::load_le32(image + at_version);
}

} // namespace dsp
