// Raw pictures as the coprocessor's code sees them, and the ways from one to another.
#pragma once

#include "platform/dsp/pictures.h"

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

struct SwsContext;

namespace dsp {

// The planes belong to somebody else.
struct picture {
    image_format format = image_format::ycc420;
    int width = 0;
    int height = 0;
    std::array<std::uint8_t *, 3> planes{};
    std::array<int, 3> strides{}; // in bytes
    bool all_levels = false;      // from 0 to 255, as some cameras send them

    std::uint8_t *line(int plane, int y) const { return planes[plane] + y * strides[plane]; }
};

// Both colours and luma in one plane.
bool is_interleaved(const picture &image);

// The picture that an image description tells of. Nothing when it is none, or when it doesn't lie
// whole in the memory that both processors see.
std::optional<picture> described_picture(const std::byte *description);

// A picture with planes of its own.
class own_picture {
  public:
    // As ycc420; what it held is lost when the size changes.
    const picture &resize(int width, int height);
    const picture &get() const { return view_; }

  private:
    std::vector<std::uint8_t> bytes_;
    picture view_;
};

// Brings pictures to other sizes and formats. The library works out how for each pair of pictures,
// which takes as long as scaling one, so that is kept.
class scaler {
  public:
    bool scale(const picture &from, const picture &to);

    // The picture as the encoders take it: itself, or a copy that is valid until the next one. Null
    // when that fails.
    const picture *as_planes(const picture &image);

  private:
    struct release {
        void operator()(SwsContext *context) const;
    };
    // Sizes and formats of both, and whether the first has all levels.
    using pair = std::array<int, 7>;
    SwsContext *context_for(const pair &wanted);

    std::map<pair, std::unique_ptr<SwsContext, release>> contexts_;
    own_picture planes_;
};

// Every pixel whose bit is set gets the colour: Cr Y Cb from bit 16 down.
void cover(const picture &image, const std::uint8_t *mask, int mask_stride, std::uint32_t colour);

// Brings `kept` closer to `fresh`: at once where the picture moves, slowly where it only flickers.
void filter_noise(const picture &fresh, const picture &kept);

} // namespace dsp
