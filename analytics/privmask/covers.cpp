// The masks in the sizes of the cameras' pictures.
#include "analytics/privmask/internal.h"

#include "platform/chip/chip.h"
#include "runtime/logger/logger.h"
#include "runtime/release/release.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <vector>

namespace privacy_masks {

namespace {

// A mask in the size of a camera's pictures. Only "imgcollp" has these, which is done with the one
// it got when it asks for the next.
struct fitted_mask {
    int width = 0;
    int height = 0;
    std::size_t stride = 0;
    std::unique_ptr<std::byte, released_by<chip::arena_free>> bits;
};
// All sizes are made from `sources` and are worthless once these change.
struct fitted_masks {
    present_masks sources;
    std::vector<fitted_mask> sizes; // single fields and whole frames
};

// Every pixel that touches a private one is private. `from` pixels fill `to`.
struct span_of_source {
    int first;
    int end;
};
// Rounds the start down and the end up, so a source pixel that is only partly covered is included.
// From 704 to 352, place 1 gives 2 to 4; from 100 to 352, place 3 straddles a border and gives 0
// to 2.
span_of_source source_of(int place, int from, int to) {
    return {place * from / to, ((place + 1) * from + to - 1) / to};
}

void add_row(std::span<std::byte> to, int width, const char *row, int source_width) {
    // The leftmost pixel is the highest bit of its byte: pixel 10 is 0x20 in byte 1. Bits are set
    // and not cleared, so several source rows and both masks add up in one target.
    for (int x = 0; x < width; ++x) {
        const auto [first, end] = source_of(x, source_width, width);
        for (int from = first; from < end; ++from)
            if ((row[from / 8] & 0x80 >> from % 8) != 0)
                to[static_cast<std::size_t>(x / 8)] |= std::byte{0x80} >> x % 8;
    }
}

void add_mask(const fitted_mask &to, const pbm_bitmap &source) {
    for (int y = 0; y < to.height; ++y) {
        const std::span row(to.bits.get() + to.stride * static_cast<std::size_t>(y), to.stride);
        const auto [first, end] = source_of(y, source.height, to.height);
        for (int from = first; from < end; ++from)
            add_row(row, to.width, &source.rows[source.stride() * static_cast<std::size_t>(from)],
                    source.width);
    }
}

fitted_mask fit(const present_masks &sources, int width, int height) {
    // Rows are padded to whole groups of 32 pixels: 352 take 44 bytes, 360 take 48.
    fitted_mask fitted{width, height, (static_cast<std::size_t>(width) + 31) / 32 * 4, nullptr};
    const std::size_t size = fitted.stride * static_cast<std::size_t>(height);
    fitted.bits.reset(static_cast<std::byte *>(chip::arena_allocate(size)));
    if (fitted.bits == nullptr) {
        log_printf(LOG_ERROR, "PRIV_MASK: no memory for a mask of %d x %d\n", width, height);
        return fitted;
    }
    // Needed because add_mask() only sets bits: what was in the memory before would show up as
    // covered.
    std::memset(fitted.bits.get(), 0, size);
    for (const shared_mask &each : {sources.own, sources.brought})
        if (each != nullptr) add_mask(fitted, *each);
    return fitted;
}

} // namespace

// An empty result means that nothing is to be covered, has_failed that a cover exists but couldn't
// be made. The pointer belongs to the store here and ends when the sizes of its camera are
// cleared, which a later call can do.
image_cover_mask cover_of(int camera, int width, int height) {
    constexpr std::size_t most_sizes = 4;
    static std::array<fitted_masks, most_masks> all;
    if (camera < 1 || camera > most_masks || width < 1 || height < 1) return {};
    fitted_masks &one = all[static_cast<std::size_t>(camera - 1)];
    // Compares the pointers, not the bitmaps. As one.sources keeps the old bitmaps alive, a new
    // one can't turn up at the same address and be missed.
    if (present_masks now = present(camera); now != one.sources) {
        one.sizes.clear();
        one.sources = std::move(now);
    }
    if (one.sources == present_masks{}) return {};
    const auto found = std::ranges::find_if(one.sizes, [&](const fitted_mask &each) {
        return each.width == width && each.height == height;
    });
    if (found != one.sizes.end()) return {found->bits.get(), static_cast<int>(found->stride)};
    // A fifth size drops the other four, which are made again when they are asked for.
    if (one.sizes.size() == most_sizes) one.sizes.clear();
    fitted_mask fitted = fit(one.sources, width, height);
    // The failure isn't kept, so the next picture tries again.
    if (fitted.bits == nullptr) return {.has_failed = true};
    // The vector may move its elements when it grows, but the bits themselves stay where they are.
    const fitted_mask &kept = one.sizes.emplace_back(std::move(fitted));
    return {kept.bits.get(), static_cast<int>(kept.stride)};
}

} // namespace privacy_masks
