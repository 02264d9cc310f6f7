// The block of mask bitmaps behind the image data: its length, the number of masks, the length of
// each, then the masks themselves.
#include "pictures/picture/picture.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

namespace {

// Checks a mask block and fills a pic_masks with views into it; nothing is copied, so the block
// must outlive the result. pic_get_pbm_masks() looks at the picture's flag, pic_parse_mask_block()
// checks the two leading words, counted here in bytes, and split() walks the lengths and masks. A
// block is taken whole or not at all.
constexpr std::size_t words_before_lengths = 8;

bool split(std::span<const std::uint8_t> block, std::size_t count, pic_masks &found) {
    // The place of the next mask, at first behind the lengths: 16 for two masks. The caller has
    // limited `count`, so masks[i] stays in range.
    std::size_t sum = words_before_lengths + 4 * count;
    if (sum > block.size()) {
        log_printf(16, "PIC: size mismatch %d vs %d\n", static_cast<int>(sum),
                   static_cast<int>(block.size()));
        return false;
    }
    for (std::size_t i = 0; i < count; ++i) {
        const std::size_t length = bytes::load_le32(&block[words_before_lengths + 4 * i]);
        // Compared with what is left, as sum + length could wrap; sum never exceeds the block's
        // size.
        if (length > block.size() - sum) {
            log_printf(16, "PIC: size mismatch %d vs %d\n", static_cast<int>(sum + length),
                       static_cast<int>(block.size()));
            return false;
        }
        const auto mask = block.subspan(sum, length);
        if (length < 2 || mask[0] != 'P' || mask[1] != '4') {
            log_printf(16, "PIC: pbm %d has no magic number 0x%02X, 0x%02X\n", static_cast<int>(i),
                       length > 0 ? mask[0] : 0, length > 1 ? mask[1] : 0);
            return false;
        }
        found.masks[i] = mask;
        sum += length;
    }
    // The masks must fill the block exactly: with lengths 6 and 8, 16 + 6 + 8 must equal a total
    // of 30.
    if (sum == block.size()) return true;
    log_printf(16, "PIC: size mismatch %d vs %d\n", static_cast<int>(sum),
               static_cast<int>(block.size()));
    return false;
}

} // namespace

int pic_parse_mask_block(std::span<const std::uint8_t> block, pic_masks *found) {
    *found = {};
    if (block.size() < words_before_lengths) return 0;
    const std::size_t total = bytes::load_le32(&block[0]);
    const std::size_t count = bytes::load_le32(&block[4]);
    if (count > most_pic_masks) {
        log_printf(16, "PIC: too many PBMs %d\n", static_cast<int>(count));
        return 0;
    }
    // The block may be longer than its total; the bytes beyond are left out.
    if (total > block.size()) {
        log_printf(16, "PIC: size mismatch %d vs %d\n", static_cast<int>(block.size()),
                   static_cast<int>(total));
        return 0;
    }
    // split() stores masks as it goes, so a failure at a later one has to clear the earlier ones.
    if (!split(block.first(total), count, *found)) {
        *found = {};
        return 0;
    }
    found->total = total;
    found->count = count;
    return static_cast<int>(count);
}

int pic_get_pbm_masks(pic_struct *picture, std::span<const std::uint8_t> block, pic_masks *found) {
    *found = {};
    if ((picture->flags & PIC_HAS_MASKS) == 0) return 0;
    const int count = pic_parse_mask_block(block, found);
    // A block that holds no masks clears the flag as well.
    if (count == 0) picture->flags &= ~std::uint32_t{PIC_HAS_MASKS};
    return count;
}
