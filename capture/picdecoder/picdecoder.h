// Decodes coded pictures one after the other, as they come from a camera or a recording. Each
// decoder belongs to one thread, and runs beside all others.
#pragma once

#include "pictures/bitstream/bitstream.h"
#include "pictures/codecs/codecs.h"
#include "pictures/images/images.h"

#include <cstddef>

class picture_decoder {
  public:
    picture_decoder() = default;
    ~picture_decoder() { rest(); }
    picture_decoder(const picture_decoder &) = delete;
    picture_decoder &operator=(const picture_decoder &) = delete;

    // The picture fills `output`; without a width it is only decoded for those that build on it.
    // False when it is damaged, or builds on one that is missing.
    bool decode(const img_struct &img, const image_descriptor &output);
    // Gives back what it holds. It goes on with a key picture.
    void rest();

  private:
    bool prepare(codec kind);
    std::byte *shared_copy(std::span<const std::uint8_t> data);

    visual_context context_ = 0;
    visual_session *session_ = nullptr;
    codec kind_ = codec::jpeg;
    bool waits_for_key_ = true;
    std::byte *room_ = nullptr; // that the coprocessor reads
    std::size_t room_size_ = 0;
};

// As the picture says, or the headers in it; nothing when neither does.
std::optional<frame_size> find_picture_size(const img_struct &img);

// The size in which pictures are decoded that nobody wants in a certain one. Those of the largest
// cameras would take memory that the others need, and more pixels than anybody is shown.
frame_size shown_size(frame_size coded);

// There are only so many contexts, which can't be given back to the coprocessor: here one finds one
// that others have left. 0 when there is none.
visual_context take_visual_context();
void leave_visual_context(visual_context context);
