// Decodes what one camera sends, picture by picture.
#pragma once

#include "pictures/bitstream/bitstream.h"
#include "pictures/codecs/codecs.h"
#include "pictures/images/images.h"

#include <cstddef>

namespace netpictures {

class decoder {
  public:
    decoder() = default;
    ~decoder() { rest(); }
    decoder(const decoder &) = delete;
    decoder &operator=(const decoder &) = delete;

    // The picture fills `output`; without a width it is only decoded for those that build on it.
    // False when it is damaged, or builds on one that is missing.
    bool decode(const img_struct &img, const image_descriptor &output);
    // Gives back what it holds. It goes on with a key picture.
    void rest();

  private:
    bool prepare(codec kind);
    std::byte *shared_copy(std::span<const std::uint8_t> data);

    visual_context context_ = 0; // there are only so many: it is kept
    visual_session *session_ = nullptr;
    codec kind_ = codec::jpeg;
    bool waits_for_key_ = true;
    std::byte *room_ = nullptr; // that the coprocessor reads
    std::size_t room_size_ = 0;
};

// As the picture says, or the headers in it; nothing when neither does.
std::optional<frame_size> find_size(const img_struct &img);

} // namespace netpictures
