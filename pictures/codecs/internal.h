// What the files of this module share.
#pragma once

#include "pictures/codecs/codecs.h"
#include "platform/chip/chip.h"
#include "runtime/release/release.h"

#include <cstddef>
#include <memory>

using shared_block = std::unique_ptr<std::byte, released_by<chip::arena_free>>;

inline shared_block make_shared_block(std::size_t size) {
    return shared_block(static_cast<std::byte *>(chip::arena_allocate(size)));
}

// Writes an image description with the addresses that the coprocessor knows.
void describe_image(const image_descriptor &image, std::byte *description);

struct visual_session {
    shared_block record;
};

// As the decoder's calls. An encode returns the bytes written, -1 or -2.
int visualEncoderSelect(visual_session *session, codec kind);
int visualEncoderOpen(visual_session *session, visual_context context);
int visualEncoderEncode(visual_session *session, visual_context context);
int visualEncoderClose(visual_session *session, visual_context context);
