// What the files of this module share.
#pragma once

#include "capture/decompress/decompress.h"
#include "runtime/sync/sync.h"

#include <cstdint>
#include <vector>

// Where pictures are decoded in their own size, before they are scaled. It keeps the last one for
// encode_decoded_picture, and grows with the pictures.
struct decoded_picture {
    os_mutex lock{"decomp"}; // while the coprocessor reads or writes the picture
    visual_context context = 0;
    owned_image image;
    bool valid = false;

    // False when there is no memory.
    bool resize(int width, int height);
};
decoded_picture &last_picture();

// A decoder and whether it can go on. For "DECOMP" only, like everything below.
class decoder_session {
  public:
    explicit decoder_session(codec kind) : kind_(kind) {}
    ~decoder_session() { visual_session_free(session_); }
    decoder_session(const decoder_session &) = delete;
    decoder_session &operator=(const decoder_session &) = delete;

    bool is_open() const { return open_; }
    // 0, or the coprocessor's error.
    int open(visual_context context);
    int close(visual_context context);
    int decode(visual_context context, const visual_data &data, const image_descriptor &output);

  private:
    codec kind_;
    visual_session *session_ = nullptr;
    bool open_ = false;
};

// A stream's MPEG-4 or H.264 decoder. It is opened anew when the headers of a sequence change, and
// after an error it skips what builds on the lost picture.
struct stream_decoder {
    explicit stream_decoder(codec kind) : session(kind) {}
    decoder_session session;
    bool skip_until_key = false;
    std::vector<std::uint8_t> headers; // of the open session's sequence
};

// The headers that the data begins with, as far as they stay the same throughout a sequence, and
// whether a picture follows.
struct sequence_start {
    std::span<const std::uint8_t> headers;
    bool has_picture = false;
};
sequence_start find_sequence_start(codec kind, std::span<const std::uint8_t> data);

// Decodes into `output`; what decomp_request::result says.
int decode_jpeg(const decomp_request &request, visual_context context,
                const image_descriptor &output);
int decode_stream(const decomp_request &request, visual_context context,
                  const image_descriptor &output);
